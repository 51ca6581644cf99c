// Fields and methods of objects.

Class Counter
  Public Value As Integer
  Private Secret As Integer
  Public History(2) As Integer
  Public Partner As Counter

  Sub Add(amount As Integer)
    Value = Value + amount
    Self.Secret = Secret + 1
    Note(amount)
  End Sub

  Private Sub Note(amount As Integer)
    History(0) = amount
  End Sub

  Function Calls() As Integer
    Return Secret
  End Function

  Function CallsOf(other As Counter) As Integer
    Return other.Secret
  End Function

  Function Itself() As Counter
    Return Self
  End Function
End Class

Class LoudCounter
  Inherits Counter

  Sub Add(amount As Integer)
    Print "adding"
    Super.Add(amount)
    Counter.Add(amount)
  End Sub
End Class

Sub ShowTwice(text As String)
  Print text + text
End Sub

Sub Test()
  Dim a As Counter
  Dim loud As LoudCounter
  Dim text As String
  a = New Counter
  a.Add(5)
  a.Add 6
  Print Str(a.Value) + " " + Str(a.Calls) + " " + Str(a.History(0))
  a.Partner = New Counter
  a.Partner.Partner = a
  a.Partner.Value = 40
  a.Partner.Partner.Value = 2
  Print Str(a.Value + a.Partner.Value)
  Print Str(a.Itself.Itself.CallsOf(a)) + Str(Ubound(a.History))
  a.Partner = Counter(Nil)

  loud = New LoudCounter
  loud.Add(3)
  Print Str(loud.Value)
  a = loud
  a.Add(1)
  text = "ha"
  text.ShowTwice
  a.Secret = 1             // error 11
  a.Note(1)                // error 11
  Print Str(a.Secret)      // error 11
  Print Str(a.Missing)     // error 11
  a.Calls                  // error 31
  Print Str(a.Calls(1))    // error 11
  Print Str(text.Value)    // error 9
  Super.Add(1)             // error 41
  Print Str(Self.Value)    // error 32
  Me.Add(1)                // error 33
End Sub

Test  // expect: 11 2 6 | 42 | 22 | adding | 6 | adding | haha
