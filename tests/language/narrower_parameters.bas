// A method that stands in for another may name a class of its own for an object parameter. It is
// called with whatever the other one takes, and gets an exception if that isn't of its class.

Interface Feeding
  Sub Feed(x As Animal)
End Interface

Class Animal
  Dim name As String
End Class

Class Dog
  Inherits Animal
  Dim toy As String
End Class

Class Feeder
  New Event Fed(x As Animal)

  Sub Feed(x As Animal)
    Print "feeding " + x.name
    Fed x
  End Sub
End Class

Class DogFeeder
  Inherits Feeder
  Implements Feeding

  Sub Feed(x As Dog)
    Print "a dog with a " + x.toy
  Exception e As IllegalCastException
    If x = Nil Then
      Print "not a dog"
    End If
  End Sub
End Class

Class Watcher
  WithEvents feeder As Feeder

  Sub Saw(x As Dog) Handles feeder.Fed
    Print "saw a " + x.toy
  Exception e As IllegalCastException
    Print "saw no dog"
  End Sub
End Class

Dim rex As Dog
Dim tom As Animal
Dim f As Feeder
Dim d As DogFeeder
Dim feeding As Feeding
Dim w As Watcher

rex = New Dog
rex.name = "Rex"
rex.toy = "ball"
tom = New Animal
tom.name = "Tom"

d = New DogFeeder
f = d
f.Feed rex              // expect: a dog with a ball
f.Feed tom              // expect: not a dog
feeding = d
feeding.Feed rex        // expect: a dog with a ball
feeding.Feed tom        // expect: not a dog

f = New Feeder
w = New Watcher
w.feeder = f
f.Feed rex              // expect: feeding Rex | saw a ball
f.Feed tom              // expect: feeding Tom | saw no dog
