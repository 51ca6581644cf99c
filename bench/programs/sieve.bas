Const Last = 2000000

Function CountPrimes() As Integer
  Dim isComposite() As Boolean
  Dim i, j, count As Integer
  Redim isComposite(Last)
  For i = 2 To Last
    If Not isComposite(i) Then
      count = count + 1
      For j = i + i To Last Step i
        isComposite(j) = True
      Next
    End If
  Next
  Return count
End Function

Print Str(CountPrimes())
