// Objects are made with New, tested with IsA, and cast with the name of a class. The last variable
// that lets go of an object ends it.

Dim hut As Hermit

Interface Speaker
  Function Speak() As String
End Interface

Class Animal
  Public Name As String

  Sub Animal()
    Name = "somebody"
  End Sub

  Sub Animal(aName As String)
    Name = aName
  End Sub

  Sub ~Animal()
    Print Name + " is gone"
  End Sub
End Class

// Its object lives on until the method ends.
Class Hermit
  Inherits Animal

  Sub Leave()
    hut = Hermit(Nil)
    Print Name + " left"
  End Sub
End Class

Class Dog
  Inherits Animal
  Implements Speaker

  Function Speak() As String
    Return Name + " barks"
  End Function
End Class

Class Cat
  Inherits Animal

  Sub Cat(lives As Integer)
    Name = "cat with " + Str(lives)
  End Sub
End Class

Function NewDog(name As String) As Animal
  Return New Dog(name)
End Function

Sub Hear(speaker As Speaker)
  Print speaker.Speak
End Sub

Sub Greet(animal As Animal)
  Print "hello, " + animal.Name
End Sub

// A variable doesn't hide the cast of the same name.
Sub Take(animal As Object)
  If animal IsA Animal Then
    Print "took " + Animal(animal).Name
  End If
End Sub

Dim pet, other As Animal
Dim rex As Dog
Dim anything As Object
Dim voice As Speaker
Dim i As Integer

pet = New Animal
Print pet.Name                           // expect: somebody
pet = Nil                                // error 2
pet = Animal(Nil)                        // expect: somebody is gone
pet = New Dog("Rex")
other = pet
If pet = other And pet IsA Dog And pet IsA Animal And pet IsA Speaker And pet IsA Object Then
  Print "a dog"                          // expect: a dog
End If
If pet IsA Cat Or i IsA Animal Or Nil IsA Animal Then
  Print "never"
End If
other = New Cat(9)
Print other.Name                         // expect: cat with 9
If pet <> other Then
  Print "two"                            // expect: two
End If

If Nil = Animal(Nil) And Nil <> NewDog("Eve") Then
  Print "made"                           // expect: Eve is gone | made
End If

rex = Dog(pet)
Hear(rex)                                // expect: Rex barks
voice = rex
Print voice.Speak                        // expect: Rex barks
anything = voice
Print Dog(anything).Speak                // expect: Rex barks
anything = Object(rex)                   // error 5
Take(rex)                                // expect: took Rex

// What is made for a call ends with it.
Greet(New Animal("Ann"))                 // expect: hello, Ann | Ann is gone
Hear(Dog(NewDog("Bob")))                 // expect: Bob barks | Bob is gone
Print NewDog("Cid").Name                 // expect: Cid is gone | Cid

rex = pet                                // error 2
rex = New Animal                         // error 2
Hear(pet)                                // error 9
Greet(Nil)                               // error 9
pet = New Speaker                        // error 26
pet = New Animal(1)                      // error 9
pet = New Gadget                         // error 11
pet = pet + pet                          // error 12
i = pet = 5                              // error 12
anything = Dog(pet, other)               // error 6
anything = Dog()                         // error 11
Dog(pet)                                 // error 31

other = Animal(Nil)                      // expect: cat with 9 is gone
rex = Dog(Nil)
voice = Speaker(Nil)
anything = Nil
pet = Animal(Nil)                        // expect: Rex is gone
Print "end"                              // expect: end

hut = New Hermit("Tom")
hut.Leave                                // expect: Tom left | Tom is gone
