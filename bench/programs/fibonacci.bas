Function Fibonacci(n As Integer) As Integer
  If n < 2 Then
    Return n
  End If
  Return Fibonacci(n - 1) + Fibonacci(n - 2)
End Function

Print Str(Fibonacci(32) Mod 10007)
