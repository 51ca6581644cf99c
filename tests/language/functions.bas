// The functions that every program has: for numbers, texts, colours and Variants. None of them fails
// because of a position or a count; what lies outside a text is left out.

Dim i As Integer
Dim s, accented As String
Dim c As Color
Dim v, w As Variant

// Numbers. Results that are whole numbers are exact.
Print Str(Round(2.5)) + " " + Str(Floor(-2.5)) + " " + Str(Ceil(2.1)) + " " + Str(Abs(-3))  // expect: 3 -3 3 3
Print Str(Max(2, 7)) + " " + Str(Min(2, 7))      // expect: 7 2
For i = 0 To 22
  If Pow(10, i) <> Val("1e" + Str(i)) Or Floor(Pow(2, i)) <> Pow(2, i) Then
    Print "never"
  End If
Next
If Pow(10, -2) = 0.01 And Exp(0) = 1 And Pow(3, 20) = 3486784401 Then
  Print "exact"                                  // expect: exact
End If
Print Str(Log(-1)) + " " + Str(Log(0))           // expect: nan -inf

// Numbers as text and back.
Print Hex(255) + " " + Oct(8) + " " + Bin(5)     // expect: FF 10 101
Print Str(Val("&hFF") + Val("12.5 km"))          // expect: 267.5
Print Format(1234.5, "#,##0.00")                 // expect: 1,234.50

// Parts of a text. Positions count from 1.
s = "red,green,,blue"
Print Left(s, 3) + " " + Mid(s, 5, 5) + " " + Right(s, 4)  // expect: red green blue
Print Mid("abc", -1, 3) + "." + Mid("abc", 3, 2147483647) + "." + Mid("abc", 4)  // expect: a.c.
Print Str(CountFields(s, ",")) + NthField(s, ",", 3) + NthField(s, ",", 4)  // expect: 4blue
Print Str(InStr(s, "GREEN")) + " " + Str(InStrB(s, "GREEN"))  // expect: 5 0
Print ReplaceAll("a-b-c", "-", "--") + " " + Replace("a-b-c", "-", "")  // expect: a--b--c ab-c
Print "[" + Trim("  x  ") + "]" + Titlecase("hello wORLD")  // expect: [x]Hello World

// Texts are equal when only the case of letters differs, and an accent stands beside its letter.
accented = Chr(228)                              // a with two dots
If accented = Chr(196) And accented > "a" And accented < "b" Then
  Print "in order"                               // expect: in order
End If
Print Str(StrComp("a", "A", 0))                  // expect: 1

c = RGB(300, 0, 128)
Print Str(Red(c)) + " " + Str(Green(c)) + " " + Str(Blue(c))  // expect: 255 0 128

v = "12 apples"
Print Str(IntegerValue(v)) + " " + Str(v.IntegerValue) + " " + Str(VarType(v))  // expect: 12 12 8

// Variants hold equal texts where "=" says so.
v = accented
w = Chr(196)
If Equals(v, w) Then
  Print "equal"                                  // expect: equal
End If
v = Chr(245)
w = "i"
If Equals(v, w) Then
  Print "never"
End If
