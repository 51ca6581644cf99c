// Methods of one name may differ in the classes of their parameters alone. A method stands in for the
// one that names the same classes, in whichever order they are written.

Interface Host
  Sub Greet(x As Guest)
  Sub Greet(x As Friend)
  Sub Rest()
  Sub Rest()  // nobody can call it here, but it's no error
End Interface

Class Guest
End Class

Class Friend
End Class

Class House
  Sub Greet(x As Guest)
    Print "Good evening"
  End Sub

  Sub Greet(x As Friend)
    Print "Hello"
  End Sub
End Class

Class Cottage
  Inherits House
  Implements Host

  Sub Greet(x As Friend)
    Print "Hi"
  End Sub

  Sub Greet(x As Guest)
    Print "Come in"
  End Sub

  Sub Rest()
    Print "Quiet"
  End Sub
End Class

// What it doesn't override, it inherits.
Class Castle
  Inherits House

  Sub Greet(x As Friend)
    Print "Hail"
  End Sub
End Class

// A name that the compiler uses, too, can be taken.
Class Atlas
  Function __Lookup() As String
    Return "page 7"
  End Function
End Class

Dim home As House
Dim host As Host
Dim castle As Castle
Dim atlas As Atlas

home = New Cottage
home.Greet New Guest      // expect: Come in
home.Greet New Friend     // expect: Hi
host = New Cottage
host.Greet New Guest      // expect: Come in
host.Greet New Friend     // expect: Hi

castle = New Castle
castle.Greet New Guest    // expect: Good evening
castle.Greet New Friend   // expect: Hail
home = castle
home.Greet New Guest      // expect: Good evening
home.Greet New Friend     // expect: Hail

atlas = New Atlas
Print atlas.__Lookup()    // expect: page 7
