// If, loops and Exit. Every line ends a statement; there is no form on one line.

Dim i, j, total, limit As Integer
Dim d As Double
Dim s As String
Dim v As Variant

Function Chatty(text As String, answer As Boolean) As Boolean
  Print text
  Return answer
End Function

Sub Grade(points As Integer)
  If points > 90 Then
    Print "excellent"
  ElseIf points > 50 Then
    Print "passed"
  ElseIf points > 40 Then
    Print "nearly"
  Else
    Print "failed"
  End If
End Sub

Function FirstDivisor(n As Integer) As Integer
  Dim k As Integer
  For k = 2 To n
    If n Mod k = 0 Then
      Return k
    End If
  Next
End Function

Sub ExitOutsideLoops()
  Exit
  Print "goes on"
End Sub

// Clauses for exceptions are passed over when nothing fails; see exceptions.bas.
Function Average(sum As Integer, count As Integer) As Integer
  If Chatty("dividing", True) Then
    Return sum \ count
  End If
  Print "never"
Exception e As NilObjectException
  Print "nil"
Exception
  Return 0
End Function

Grade(95)  // expect: excellent
Grade(51)  // expect: passed
Grade(45)  // expect: nearly
Grade(0)   // expect: failed

// Conditions are computed one after the other, until one is true.
If Chatty("a", False) Then   // expect: a
  Print "never"
ElseIf Chatty("b", True) Then  // expect: b
  Print "taken"  // expect: taken
ElseIf Chatty("c", True) Then
  Print "never"
End

v = True
If v Then
  Print "a Variant can be a condition"  // expect: a Variant can be a condition
End If

// For counts up with To and down with DownTo. Behind the loop, the counter has passed the end.
For i = 1 To 3
  Print Str(i)  // expect: 1 | 2 | 3
Next
Print Str(i)  // expect: 4
For i = 3 DownTo 1
  Print Str(i)  // expect: 3 | 2 | 1
Next
Print Str(i)  // expect: 0
For i = 1 To 10 Step 4
  Print Str(i)  // expect: 1 | 5 | 9
Next
For i = 10 DownTo 1 Step 4
  Print Str(i)  // expect: 10 | 6 | 2
Next
For i = 1 To 0
  Print "never"
Next
For d = 0 To 1 Step 0.5
  Print Str(d)  // expect: 0 | 0.5 | 1
Next
For d = 2.5 DownTo 0
  Print Str(d)  // expect: 2.5 | 1.5 | 0.5
Next

// The end is computed again for each pass.
limit = 5
For i = 1 To limit
  limit = limit - 1
  Print Str(i)  // expect: 1 | 2 | 3
Next

i = 0
While i < 3
  i = i + 1
  Print Str(i)  // expect: 1 | 2 | 3
Wend
While i < 3
  Print "never"
Wend

Do Until i = 0
  i = i - 1
  Print Str(i)  // expect: 2 | 1 | 0
Loop
Do
  Print "at least once"  // expect: at least once
Loop Until True
Do Until i > 5
  i = i + 4
  Print Str(i)  // expect: 4
Loop Until i = 4

// Exit leaves the innermost loop.
For i = 1 To 2
  j = 0
  Do
    j = j + 1
    If j > i Then
      Exit
    End If
    total = total + 1
  Loop
Next
Print Str(total)  // expect: 3
Print Str(i)      // expect: 3

// In an ElseIf clause it leaves only the If.
For i = 1 To 2
  If i > 5 Then
    Exit
  ElseIf i > 0 Then
    Exit
    Print "never"
  End If
  Print "still in the loop"  // expect: still in the loop | still in the loop
Next
ExitOutsideLoops  // expect: goes on

Print Str(FirstDivisor(35))  // expect: 5
Print Str(FirstDivisor(1))   // expect: 0
Print Str(Average(7, 2))     // expect: dividing | 3

// A text that each pass makes anew is gone with the next.
s = ""
For i = 1 To 1000
  s = Str(i) + "!"
Next
Print s  // expect: 1000!

For missing = 1 To 2            // error 11
Next                            // with it
For s = "a" To "b"              // error 2
Next                            // with it
While 1                         // error 2
Wend                            // with it
Do Until "text"                 // error 2
Loop                            // with it
If i Then                       // error 2
End If                          // with it
Exit For                        // error 5
Next i                          // error 5
Do While i < 3                  // error 5
If 1 = 1 Then Print "one line"  // error 5

// At the level of the program, Exit ends it.
Exit
Print "never"
