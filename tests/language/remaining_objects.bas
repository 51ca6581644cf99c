// What is left when the program ends goes without a destructor: objects that hold each other. Nor
// does a destructor run again for an object that it has saved.

Dim saved As Object

Class Item
  Dim name As String
  Dim other As Item

  Sub ~Item()
    Print name + other.name
  End Sub
End Class

Class Ghost
  Dim last As String

  Sub ~Ghost()
    saved = Self
    last = "boo"
    Print last
  End Sub
End Class

Dim a As Item
Dim ghost As Object

a = New Item
a.name = "a"
a.other = New Item
a.other.name = "b"
a.other.other = a       // left: 2

ghost = New Ghost
ghost = Nil             // expect: boo
