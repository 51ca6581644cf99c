// Long loops keep their variables in registers. Calls, exceptions and changes while a value is in
// use must not be noticed.

Dim numbers(3), table(2, 3, 1), i, j, depth, total As Integer
Dim scale, sum As Double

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

// Where an exception arrives, the variables have their latest values.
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
Dim chain As Link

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

// Exceptions come last, since not every processor's programs go on after one.
chain = New Link
chain.number = 3
chain.following = New Link
chain.following.number = 4
Print Str(AddLinks(chain, 2)) + " " + Str(AddLinks(chain, 3))  // expect: 7 -7
Print CountUntil(20)  // expect: 8 7 44
Print Str(Leave(-1)) + " " + Str(Leave(4)) + " " + Str(Leave(0))  // expect: 1 1 1
