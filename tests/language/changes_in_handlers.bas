// A handler may let go of the object that raises its event, and even of its own. Both stay until
// nobody works in them any more. Variants keep what they hold in the same way.

Dim w As Watcher

Class Source
  New Event Fired(number As Integer)
  Dim name As String

  Sub Fire(number As Integer)
    Fired number
    Print "after " + name
  End Sub

  Sub ~Source()
    Print "~" + name
  End Sub
End Class

Class Watcher
  WithEvents origin As Source
  Dim name As String

  Sub Answer(number As Integer) Handles origin.Fired
    Print name + " got " + Str(number)
    If number = 1 Then
      origin = Source(Nil)
    ElseIf number = 2 Then
      w = Watcher(Nil)
      Print "still " + name
    ElseIf number = 3 Then
      origin = New Source
      origin.name = "other"
    End If
  End Sub

  Sub ~Watcher()
    Print "~" + name
  End Sub
End Class

Dim v, each1 As Variant
Dim list(2) As Variant
Dim o As Object

Sub Watch(name As String)
  w = New Watcher
  w.name = name
  w.origin = New Source
  w.origin.name = name + "'s source"
End Sub

Sub Choose()
  Select Case w.origin
  Case Source(Nil)
    Print "none"
  Case w.origin
    w = Watcher(Nil)
    Print "chosen"
  End Select
End Sub

Function Forget(x As Object) As Integer
  o = Nil
  v = Nil
  Return 1
End Function

Watch "Ann"
w.origin.Fire 1             // expect: Ann got 1 | after Ann's source | ~Ann's source
Watch "Bob"                 // expect: ~Ann
w.origin.Fire 2             // expect: Bob got 2 | still Bob | ~Bob | after Bob's source | ~Bob's source
Watch "Cid"
w.origin.Fire 3             // expect: Cid got 3 | after Cid's source | ~Cid's source
w.origin.Fire 4             // expect: Cid got 4 | after other
Choose                      // expect: ~Cid | chosen | ~other

Watch "Dan"
v = w
w = Watcher(Nil)
o = v
list(0) = o
list(1) = v
list(2) = "text"
For Each each1 In list
  v = each1
Next
Print v                     // expect: text
o = list(1)
list(0) = Forget(o) + Forget(list(0))
Print list(0)               // expect: 2
list(1) = Nil               // expect: ~Dan | ~Dan's source
