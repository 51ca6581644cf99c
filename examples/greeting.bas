// Asks for a name and greets.

Dim name As String
Dim i As Integer

name = Trim(Input("What is your name? "))
If name = "" Then
  name = "whoever you are"
End If

For i = 1 To 3
  Print "Hello, " + name + "!"
Next
