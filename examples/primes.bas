// All prime numbers below a limit, found by crossing out the multiples of each.

Function FindPrimes(limit As Integer, primes() As Integer) As Integer
  Dim isCrossedOut(0) As Boolean
  Dim i, multiple As Integer

  Redim isCrossedOut(limit)
  For i = 2 To limit
    If Not isCrossedOut(i) Then
      primes.Append i
      multiple = i + i
      While multiple <= limit
        isCrossedOut(multiple) = True
        multiple = multiple + i
      Wend
    End If
  Next
  Return Ubound(primes) + 1
End Function

Dim primes(-1) As Integer
Dim line As String
Dim i, count As Integer

count = FindPrimes(200, primes)
Print Str(count) + " prime numbers up to 200:"
For i = 0 To Ubound(primes)
  line = line + Right("    " + Str(primes(i)), 4)
  If i Mod 12 = 11 Then
    Print line
    line = ""
  End If
Next
Print line
