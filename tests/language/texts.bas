// Texts are joined with "+". A quote inside a text is written twice.

Function Twice(text As String) As String
  Return text + text
End Function

Function PlacesOf(letter As String, text As String) As String
  Dim i As Integer
  Dim places As String
  For i = -1 To Len(text) + 2
    If Mid(text, i, 1) = letter Then
      places = places + Str(i) + " "
    End If
  Next
  Return places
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

// Single letters, also outside of a text and of one that changes on the way.
Print PlacesOf("x", "aXxb") + "."                   // expect: 2 3 .
Print PlacesOf("", "ab") + "."                      // expect: -1 0 3 4 .
Print PlacesOf("", "") + "."                        // expect: -1 0 1 2 .
Print PlacesOf("7", Str(1727)) + "."                // expect: 2 4 .
Print PlacesOf(Chr(228), Chr(196) + "A" + Chr(228)) + "."// expect: 1 3 .
a = "abc"
For i = 1 To Len(a)
  If Mid(a, i, 1) <> "B" Then
    a = a + Mid("bbbbbb", i, 1)
  End If
Next
Print a                    // expect: abcbb

a = a - b                  // error 12
a = a * b                  // error 12
a = a + i                  // error 2
a = a / b                  // error 2
a = i                      // error 2
