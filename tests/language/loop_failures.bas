// Exceptions end loops that keep their variables in registers. Where one arrives, the variables have
// their latest values.

Dim numbers(3), table(2, 3, 1) As Integer

// Uses the same registers as its callers. Only the first of these calls succeeds.
Function Fail(n As Integer) As Integer
  Dim a, b, c As Integer
  For a = 1 To 2
    For b = 1 To n
      c = c + a * b
    Next
  Next
  Return numbers(c)
End Function

Function CountUntil(last As Integer) As String
  Dim k, old, squares As Integer
  For k = 1 To last
    old = k
    k = k + 1
    squares = squares + k * old + Fail(k \ 4)
  Next
  Return "never"
Exception
  Return Str(k) + " " + Str(old) + " " + Str(squares)
End Function

Function Leave(index As Integer) As Integer
  Dim none(-1) As Integer
  Dim k As Integer
  For k = 1 To 2
    If index < 0 Then
      k = numbers(index)
    ElseIf index > 3 Then
      k = table(0, index, 0)
    Else
      k = none(index)
    End If
  Next
  Return 0
Exception
  Return k
End Function

Class Link
  Dim number As Integer
  Dim following As Link
End Class

// Each round wants an object, but not always the same one.
Function AddLinks(first As Link, count As Integer) As Integer
  Dim k, sum As Integer
  For k = 1 To count
    sum = sum + first.number
    first = first.following
  Next
  Return sum
Exception
  Return -sum
End Function

Dim chain As Link

chain = New Link
chain.number = 3
chain.following = New Link
chain.following.number = 4
Print Str(AddLinks(chain, 2)) + " " + Str(AddLinks(chain, 3))  // expect: 7 -7
Print CountUntil(20)  // expect: 8 7 44
Print Str(Leave(-1)) + " " + Str(Leave(4)) + " " + Str(Leave(0))  // expect: 1 1 1
