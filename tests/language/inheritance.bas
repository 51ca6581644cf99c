// A subclass has all that its superclass has. A method of the same name and parameters takes the place
// of the inherited one, also where the object is known as one of the superclass.

Class Dog Inherits Animal  // error 5
Class Dog
  Inherits Animal
  Inherits Puppy          // error 25
  Dim tricks As Integer

  Function Sound() As String
    Return "woof"
  End Function

  Sub Learn()
    tricks = tricks + 1
    legs = 4
  End Sub

  Function OldSound() As String
    Return Super.Sound()
  End Function
End Class

Class Puppy
  Inherits Dog
  weight As Double

  Function Sound() As String
    Return "yip, not " + Super.Sound()
  End Function

  Function Sound(times As Integer) As String
    Return Str(times) + " yips"
  End Function
End Class

Class Animal
  Dim name As String
  Private legs As Integer

  Sub Animal(name As String)
    Self.name = name
  End Sub

  Function Sound() As String
    Return "..."
  End Function

  Function Speak() As String
    Return name + " says " + Sound()
  End Function

  Function CountLegs() As Integer
    Return legs
  End Function
End Class

Interface Walker
End Interface

Class Fault
  Inherits RuntimeException
  reason As String
End Class

Class Strange
  Inherits Walker   // error 28
  Inherits Missing  // error 11
End Class

Class Egg
  Inherits Hen  // error 25
End Class

Class Hen
  Inherits Egg
End Class

Dim anyone As Animal
Dim rex As Dog
Dim pup As Puppy
Dim failure As Fault

rex = New Dog("Rex")
anyone = rex
Print anyone.Speak()     // expect: Rex says woof
Print rex.OldSound()     // expect: ...
rex.Learn
Print Str(anyone.CountLegs())  // expect: 4

pup = New Puppy("Pip")
pup.weight = 1.5
pup.Learn
anyone = pup
Print anyone.Speak()     // expect: Pip says yip, not woof
Print pup.Sound(2)       // expect: 2 yips
Print pup.name + Str(pup.tricks) + Str(pup.weight) + Str(pup.CountLegs())  // expect: Pip11.54

// Back to the subclass only by a cast, which fails if the object isn't one.
If anyone IsA Puppy Then
  pup = Puppy(anyone)
  Print pup.name         // expect: Pip
End If
If Not (rex IsA Puppy) Then
  Print "just a dog"     // expect: just a dog
End If

failure = New Fault
failure.reason = "none"
Print failure.reason     // expect: none

pup = anyone             // error 2
anyone.Learn             // error 11
Print Str(rex.legs)      // error 11
