Function CountSteps(startX As Double, startY As Double) As Integer
  Dim x, y, nextX As Double
  Dim steps As Integer
  While steps < 200 And x * x + y * y < 4
    nextX = x * x - y * y + startX
    y = 2 * x * y + startY
    x = nextX
    steps = steps + 1
  Wend
  Return steps
End Function

Dim row, column, sum As Integer

For row = 0 To 299
  For column = 0 To 299
    sum = (sum + CountSteps(column / 100 - 2, row / 150 - 1)) Mod 10007
  Next
Next
Print Str(sum)
