// Select Case runs the first clause whose value equals the selector, or the Else part.

Class Box
End Class

Dim first, second As Box
Dim i As Integer
Dim c As Color

Function Noisy(n As Integer) As Integer
  Print "value " + Str(n)
  Return n
End Function

Function Describe(n As Integer) As String
  Select Case n
  Case 0
    Return "none"
  Case 1
    Return "one"
  Else
    Return "many"
  End Select
End Function

Sub Change(ByRef n As Integer)
  Select Case n
  Case 2
    n = 3
    Print "was two"
  Case 3
    Print "never"
  End Select
End Sub

Print Describe(0)  // expect: none
Print Describe(1)  // expect: one
Print Describe(7)  // expect: many

// The selector is computed once, and values only until one fits.
Select Case Noisy(2)  // expect: value 2
Case Noisy(1)         // expect: value 1
  Print "never"
Case Noisy(2)         // expect: value 2
  Print "two"         // expect: two
Case Noisy(3)
  Print "never"
End Select

// Texts are equal whatever the case of their letters; numbers whatever their type.
Select Case "Apple"
Case "pear"
  Print "never"
Case "APPLE"
  Print "an apple"  // expect: an apple
End
Select Case 2.0
Case 2
  Print "two"  // expect: two
End Select

// With True, each clause has a condition of its own.
i = 15
Select Case True
Case i > 100
  Print "large"
Case i > 10
  Print "medium"  // expect: medium
Case i > 1
  Print "small"
End Select

// Objects are compared by reference.
first = New Box
second = New Box
Select Case second
Case first
  Print "first"
Case second
  Print "second"  // expect: second
End Select

// One inside another, and Exit, which leaves the Select Case only.
For i = 1 To 2
  Select Case i
  Case 1
    Select Case "x"
    Case "x"
      Print "inner"  // expect: inner
      Exit
      Print "never"
    End Select
    Print "outer"  // expect: outer
  Case 2
    Print "last"   // expect: last
  End Select
Next

i = 2
Change(i)     // expect: was two
Print Str(i)  // expect: 3
Select Case i
End Select

Select Case Change(i)  // error 2
End Select             // with it
Select Case c  // error 12
Case c         // with it
End Select     // with it
Select Case i
Case 1, 2    // error 5
Case 1 To 2  // error 5
Case Else    // error 5
Case "text"  // error 2
End Select
