// Long loops keep their variables in registers. Calls and changes while a value is in use must
// not be noticed.

Dim table(2, 3, 1), i, j, depth, total As Integer
Dim scale, sum As Double

// A variable that only one function names lives longer than its calls.
Function Deepen(n As Integer) As Integer
  Dim result As Integer
  depth = depth + 1
  result = depth
  If n > 0 Then
    result = result + Deepen(n - 1) * 10
  End If
  Return result + depth
End Function

Dim letters(3) As String
Dim chosen As Integer

// The counter is a field, so that the next value and the object both need a register.
Class Countdown
  Dim place As Integer

  Function Run() As Integer
    Dim stride, last As Integer
    stride = 2
    For place = 9 DownTo 1 Step stride
      last = Asc(letters(chosen) + "a")
      last = place
      chosen = stride
    Next
    Return last
  End Function
End Class

Dim down As Countdown

down = New Countdown
Print Str(down.Run()) + " " + Str(down.place)  // expect: 1 -1

Print Str(Deepen(2))  // expect: 654

// Doubles that go from round to round.
scale = 1
For i = 1 To 100000
  sum = sum + scale
  scale = 1.5 - scale
Next
Print Str(sum) + " " + Str(scale)  // expect: 75000 1

// Division by constants, and elements of several dimensions.
For i = 0 To 2
  For j = 0 To 3
    table(i, j, 1) = (i * 1000 - j * 777) \ 7
    total = total * 3 + table(i, j, 1) Mod 10 - (i - j) Mod 2 + (j - 2147483647 - 1) \ 641
  Next
Next
Print Str(total Mod 100003)  // expect: -56069
Print Str(table(2, 3, 1)) + " " + Str(table(0, 3, 1)) + " " + Str(table(2, 3, 0))  // expect: -47 -333 0
