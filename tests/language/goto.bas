// GoTo goes on at a label of the same procedure. A label stands on a line of its own.

Dim i As Integer

Sub Count(last As Integer)
  Dim n As Integer
again:
  n = n + 1
  Print Str(n)
  If n < last Then
    GoTo Again
  End If
End Sub

// Each procedure has labels of its own.
Sub Skip()
  GoTo again
  Print "never"
again:
  GoTo found      // error 11
skipped:
  Print "skipped"
End Sub

Count(3)  // expect: 1 | 2 | 3
Skip      // expect: skipped

// Out of a loop.
For i = 1 To 10
  Select Case i
  Case 3
    GoTo found
  End Select
Next
Print "never"
found:
Print Str(i)  // expect: 3

GoTo nowhere  // error 11
GoTo skipped  // error 11
GoTo 10       // error 5
found:        // error 22
GoTo finish
Print "never"
finish:
