// More arguments than registers can hold, of all sizes.
Function Mix(a As Integer, b As Double, c As Single, d As Integer, e As Double, f As Integer, g As Single, h As Integer, i As Double, j As Integer, k As String) As Double
  Return a + 2 * b + 3 * c + 4 * d + 5 * e + 6 * f + 7 * g + 8 * h + 9 * i + 10 * j + 11 * Len(k)
End Function

Function Ends(a As Double, b As Double, c As Double, d As Double, e As Double, f As Double, g As Double, h As Double, i As Double, j As Double, k As Double, l As Double, m As Double, n As Single, o As Double, p As Integer) As String
  Return Str(a) + " " + Str(m) + " " + Str(n) + " " + Str(o) + " " + Str(p)
End Function

Function Sum(a As Integer, b As Integer, c As Integer, d As Integer, e As Integer, f As Integer, g As Integer, h As Integer, i As Integer, j As Integer) As Integer
  Dim total As Integer  // 0 in each call
  total = total + a + b + c + d + e + f + g + h + i + j
  If total < 1000 Then
    total = total + Sum(total, b, c, d, e, f, g, h, i, j)
  End If
  Return total
End Function

Print Str(Mix(1, 0.5, 0.25, 2, 1.5, 3, 0.125, 4, 2.5, 5, "six"))        // expect: 174.625
Print Ends(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14.5, 15.25, 16)  // expect: 1 13 14.5 15.25 16
Print Str(Sum(1, 2, 3, 4, 5, 6, 7, 8, 9, 100))                          // expect: 4039
