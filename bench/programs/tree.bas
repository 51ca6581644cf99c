Class Node
  Dim key As Integer
  Dim left, right As Node

  Sub Node(key As Integer)
    Self.key = key
  End Sub

  Sub Add(newKey As Integer)
    If newKey < key Then
      If left = Nil Then
        left = New Node(newKey)
      Else
        left.Add newKey
      End If
    ElseIf newKey > key Then
      If right = Nil Then
        right = New Node(newKey)
      Else
        right.Add newKey
      End If
    End If
  End Sub

  Function Count() As Integer
    Dim result As Integer
    result = 1
    If left <> Nil Then
      result = result + left.Count
    End If
    If right <> Nil Then
      result = result + right.Count
    End If
    Return result
  End Function
End Class

Dim root As Node
Dim i, number, sum As Integer

number = 1
root = New Node(5000)
For i = 1 To 50000
  number = (number * 7919 + 12345) Mod 100003
  root.Add number
Next
For i = 1 To 20
  sum = (sum + root.Count) Mod 10007
Next
Print Str(sum)
