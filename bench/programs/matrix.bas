Const Last = 149

Function Multiply() As Integer
  Dim a(0, 0), b(0, 0), c(0, 0) As Double
  Dim i, j, k As Integer
  Dim sum As Double
  Redim a(Last, Last)
  Redim b(Last, Last)
  Redim c(Last, Last)
  For i = 0 To Last
    For j = 0 To Last
      a(i, j) = i + j
      b(i, j) = i - j
    Next
  Next
  For i = 0 To Last
    For j = 0 To Last
      sum = 0
      For k = 0 To Last
        sum = sum + a(i, k) * b(k, j)
      Next
      c(i, j) = sum
    Next
  Next
  sum = 0
  For i = 0 To Last
    sum = sum + c(i, Last - i)
  Next
  i = sum
  Return i Mod 10007
End Function

Print Str(Multiply())
