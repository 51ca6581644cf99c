// And, Or and Not take Booleans only. The right side is left out where the left one decides.

Function Say(text As String, answer As Boolean) As Boolean
  Print text
  Return answer
End Function

Function Either(ByRef flag As Boolean, other As Boolean) As Boolean
  Return flag Or other     // error 13
  If flag Then
    Return True
  End If
  Return other
End Function

Dim yes, no As Boolean
Dim count As Integer

yes = True
If yes And Not no Then
  Print "both"             // expect: both
End If

no = Say("a", False) And Say("b", True)                    // expect: a
no = Say("a", True) And Say("b", False)                    // expect: a | b
yes = Say("a", True) Or Say("b", True)                     // expect: a
yes = Say("a", False) Or Say("b", True)                    // expect: a | b

// And and Or stand on one level: from left to right.
If True Or Say("c", True) And False Then
  Print "never"
Else
  Print "left first"       // expect: left first
End If
If Either(yes, False) Then
  Print "either"           // expect: either
End If

no = yes And count         // error 13
no = count Or yes          // error 13
no = Not count             // error 13
