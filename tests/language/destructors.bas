// The destructor runs when the last reference to an object goes. Its name is that of the class behind
// a "~". Then the object's fields are released, and what it has from its superclass.

Dim lastGhost As Object

Class Item
  Dim name As String
  Dim inner As Item

  Sub Item(name As String)
    Self.name = name
  End Sub

  Sub ~Item()
    Print "-" + name
  End Sub
End Class

Class Special
  Inherits Item

  Sub ~Special()
    Print "special"
  End Sub
End Class

Class Keeper
  Dim kept As Item
  WithEvents watched As Item
  items() As Item

  Sub ~Keeper()
    Print "keeper"
  End Sub
End Class

// A new reference to an object that is going doesn't save it.
Class Ghost
  Sub ~Ghost()
    lastGhost = Self
    Print "boo"
  End Sub
End Class

Class Plain                 // error 40
  Sub ~Plain(x As Integer)  // with it
  End Sub                   // with it
End Class                   // with it

Dim a, b As Item
Dim k As Keeper

Sub Local()
  Dim x, y As Item
  x = New Item("x")
  y = New Item("y")
  Print "end"
End Sub

Function Pass(x As Item) As Item
  Return x
End Function

a = New Item("a")
b = a
a = Item(Nil)
Print "still there"     // expect: still there
b = Item(Nil)                 // expect: -a

Local                   // expect: end | -x | -y
Print Pass(New Item("p")).name  // expect: -p | p
a = New Item("next")

a = New Item("outer")   // expect: -next
a.inner = New Item("inner")
a = Item(Nil)                 // expect: -outer | -inner
a = New Special("s")
a = Item(Nil)                 // expect: special | -s

k = New Keeper
k.kept = New Item("kept")
k.watched = New Item("watched")
k.items.Append(New Item("0"))
k.items.Append(New Item("1"))
k = Keeper(Nil)                 // expect: keeper | -watched | -kept | -0 | -1
