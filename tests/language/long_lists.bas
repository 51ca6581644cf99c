// Objects that hold each other. Dropping the first of a long list drops them all, however long it
// is; those that form a ring stay until the program ends.

Dim gone As Integer

Class Item
  Dim following As Item
  Dim text As String

  Sub ~Item()
    gone = gone + 1
  End Sub
End Class

Dim first, made As Item
Dim i As Integer

For i = 1 To 500
  made = New Item
  made.text = Str(i)
  made.following = first
  first = made
Next
made = Item(Nil)
Print Str(gone)                 // expect: 0
first = Item(Nil)
Print Str(gone)                 // expect: 500

first = New Item
first.text = "ring"
first.following = New Item
first.following.following = first       // left: 2
first = Item(Nil)
Print Str(gone)                 // expect: 500
