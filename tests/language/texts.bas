// Texts are joined with "+". A quote inside a text is written twice.

Function Twice(text As String) As String
  Return text + text
End Function

Dim a, b As String
Dim i As Integer

Print "He said ""Hi"""     // expect: He said "Hi"
Print a                    // expect:
a = "Hello"
b = a
a = a + ", " + "world"
Print a                    // expect: Hello, world
Print b                    // expect: Hello
Print Twice(Twice("ab") + "-") + "!"  // expect: abab-abab-!
Print a + b + a + ""       // expect: Hello, worldHelloHello, world

// Comparisons follow the alphabet; capital letters count for nothing.
If "apple" < "Banana" And "apple" = "APPLE" And "b" >= "A" And "b" > "a" Then
  Print "sorted"           // expect: sorted
End If
If "a" <> "A" Or "b" <= "a" Then
  Print "never"
End If
If "" = b Then
  Print "never"
End If

a = ""
For i = 1 To 5
  a = a + Str(i) + " "
Next
Print a + "."              // expect: 1 2 3 4 5 .

a = a - b                  // error 12
a = a * b                  // error 12
a = a + i                  // error 2
a = a / b                  // error 2
a = i                      // error 2
