// Draws the Mandelbrot set. Other places and a smaller width show other parts of it.

Const CentreX = -0.6
Const CentreY = 0
Const Width = 3.2
Const Columns = 78
Const Rows = 29
Const MostSteps = 2000
Const Shades = " .,:;=+*%#"

// How many steps a point takes to get away. Those of the set never do.
Function CountSteps(startX As Double, startY As Double) As Integer
  Dim x, y, xSquared, ySquared As Double
  Dim steps As Integer

  While steps < MostSteps And xSquared + ySquared < 4
    y = 2 * x * y + startY
    x = xSquared - ySquared + startX
    xSquared = x * x
    ySquared = y * y
    steps = steps + 1
  Wend
  Return steps
End Function

Function Shade(steps As Integer) As String
  If steps = MostSteps Then
    Return "@"
  End If
  Return Mid(Shades, Min(steps, Len(Shades)), 1)
End Function

Dim row, column As Integer
Dim pixel, y As Double
Dim picture As String

pixel = Width / Columns
For row = 0 To Rows - 1
  y = CentreY + (Rows \ 2 - row) * pixel * 2  // a letter is twice as high as wide
  picture = ""
  For column = 0 To Columns - 1
    picture = picture + Shade(CountSteps(CentreX + (column - Columns / 2) * pixel, y))
  Next
  Print picture
Next
