// A module keeps variables and procedures together. Its public procedures can be used everywhere, its
// variables and private ones only inside.

Module Counter
  Dim count As Integer
  names() As String

  Sub Add(name As String)
    count = count + Weight()
    names.Append(name)
  End Sub

  Private Function Weight() As Integer
    Return 2
  End Function

  Function Total() As Integer
    Return count
  End Function

  Function LastName() As String
    Return names(Ubound(names))
  End Function
End Module

Module Other
  Dim count As Integer

  Function OtherTotal() As Integer
    count = count + 1
    Return count
  End Function
End Module

Dim count As Integer

count = 10
Add("one")
Add("two")
Print Str(Total())       // expect: 4
Print LastName()         // expect: two
Print Str(OtherTotal())  // expect: 1
Print Str(OtherTotal())  // expect: 2
Print Str(count)         // expect: 10
Print Str(Weight())      // error 11
Print names(0)           // error 11
