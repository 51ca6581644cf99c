Function Build() As String
  Dim i As Integer
  Dim text As String
  For i = 1 To 50000
    text = text + Str(i) + ","
  Next
  Return text
End Function

Function CountLetters(text As String, letter As String) As Integer
  Dim i, count As Integer
  For i = 1 To Len(text)
    If Mid(text, i, 1) = letter Then
      count = count + 1
    End If
  Next
  Return count
End Function

Dim text As String
Dim i, sum As Integer

text = Build()
sum = CountLetters(text, "7")
For i = 1 To 50000 Step 500
  sum = (sum + InStr(text, "," + Str(i + 1) + ",")) Mod 10007
Next
Print Str(sum)
