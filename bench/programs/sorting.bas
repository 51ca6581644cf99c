Const Last = 199999

Sub Sort(numbers() As Integer, low As Integer, high As Integer)
  Dim i, j, middle, old As Integer
  i = low
  j = high
  middle = numbers((low + high) \ 2)
  While i <= j
    While numbers(i) < middle
      i = i + 1
    Wend
    While numbers(j) > middle
      j = j - 1
    Wend
    If i <= j Then
      old = numbers(i)
      numbers(i) = numbers(j)
      numbers(j) = old
      i = i + 1
      j = j - 1
    End If
  Wend
  If low < j Then
    Sort numbers, low, j
  End If
  If i < high Then
    Sort numbers, i, high
  End If
End Sub

Dim numbers() As Integer
Dim i, number, sum As Integer

Redim numbers(Last)
number = 1
For i = 0 To Last
  number = (number * 7919 + 12345) Mod 100003
  numbers(i) = number
Next
Sort numbers, 0, Last
For i = 0 To Last
  sum = (sum * 3 + numbers(i)) Mod 10007
Next
Print Str(sum)
