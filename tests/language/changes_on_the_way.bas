// An expression may change what it uses: a function that is called in it assigns to the very
// variables that stand there. Objects last as long as they are needed.

Class Node
  Public Name As String
  Public Child As Node
  Public Flag As Boolean
  Public Values(2) As Integer
  Public Names(1) As String
  Public Children(1) As Node

  Sub Node(aName As String)
    Name = aName
    Values(1) = 7
    Names(1) = aName + "!"
    Flag = True
  End Sub

  Sub ~Node()
    Print "-" + Name
  End Sub

  Function Join(text As String, other As Integer) As String
    Return Name + text + Str(other)
  End Function

  Function Itself() As Node
    Return Self
  End Function
End Class

Dim root As Node

// Methods that call themselves hold their object only where that is needed.
Dim first As Link

Class Link
  Public Following As Link
  Public Value As Integer

  Function Total() As Integer
    If Following = Nil Then
      Return Value
    End If
    Return Following.Total + Value
  End Function

  Function CutOff(depth As Integer) As Integer
    If depth = 0 Then
      first = Link(Nil)
      Return Value
    End If
    Return Following.CutOff(depth - 1) + Value
  End Function

  Sub ~Link()
    Print "-" + Str(Value)
  End Sub
End Class

Function Clear() As Integer
  root = Node(Nil)
  Return 1
End Function

Function ClearChild() As Integer
  root.Child = Node(Nil)
  Return 1
End Function

Function ClearChildren() As Integer
  root.Children(1) = Node(Nil)
  Return 1
End Function

Function NameOf(node As Node, count As Integer) As String
  If node = Nil Then
    Return "nil"
  End If
  Return node.Name + Str(count)
End Function

Function Total(values() As Integer, other As Integer) As Integer
  Dim unused As Integer
  unused = Clear()
  Return values(1) + other
End Function

Sub Fill()
  root = New Node("root")
  root.Child = New Node("child")
  root.Children(1) = New Node("other")
End Sub

Fill
Print root.Join("-", Clear())             // expect: -root | -child | -other | root-1
Fill
Print root.Child.Join("-", ClearChild())  // expect: -child | child-1
Print NameOf(root.Child, ClearChild())    // expect: nil
root.Child = New Node("new")
Print NameOf(root.Child, ClearChild())    // expect: -new | new1
Print NameOf(root.Children(1), ClearChildren())  // expect: -other | other1
Print NameOf(root, Clear())               // expect: -root | nil
Fill
Print Str(Total(root.Values, 1))          // expect: -root | -child | -other | 8
Fill
Print Str(root.Values(Clear()))           // expect: -root | -child | -other | 7
Fill
Print root.Names(Clear()) + "?"           // expect: -root | -child | -other | root!?
Fill
Print root.Name + Str(Clear())            // expect: -root | -child | -other | root1
Fill
If root.Child = Node(Nil) Or Clear() = 1 And root = Nil Then
  Print "gone"                            // expect: -root | -child | -other | gone
End If
Print New Node("a").Name                  // error 5
Fill
If root.Itself.Flag Then
  Print Str(root.Itself.Values(1)) + root.Itself.Child.Itself.Name  // expect: 7child
End If
root = Node(Nil)                          // expect: -root | -child | -other
Print "end"                               // expect: end
first = New Link
first.Value = 1
first.Following = New Link
first.Following.Value = 2
Print Str(first.Total)                    // expect: 3
Print Str(first.CutOff(1))                // expect: -1 | -2 | 3
