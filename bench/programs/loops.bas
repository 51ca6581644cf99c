Function Count() As Integer
  Dim i, j, sum As Integer
  For i = 1 To 4000
    For j = 1 To 4000
      sum = (sum + i * j) Mod 10007
    Next
  Next
  Return sum
End Function

Print Str(Count())
