// Objects whose constructor or destructor fails, and those that are too large. See exceptions.bas.

Class Item
  Dim name As String
  Dim inner As Item

  Sub Item(name As String)
    Self.name = name
  End Sub

  Sub ~Item()
    Print "-" + name
  End Sub
End Class

// Its destructor fails. Its fields are released nevertheless.
Class Failing
  Dim inner As Item

  Sub ~Failing()
    Dim missing As Item
    Print missing.name
  End Sub
End Class

// Its constructor is left by an exception, so that nobody gets the object.
Class Unfinished
  Inherits Item

  Sub Unfinished()
    Dim missing As Item
    name = "unfinished"
    Print missing.name
  End Sub
End Class

Sub DropFailing()
  Dim f As Failing
  f = New Failing
  f.inner = New Item("inner")
  f = Failing(Nil)
  Print "never"
Exception e As NilObjectException
  Print "caught"
End Sub

Sub MakeUnfinished()
  Dim x As Item
  x = New Item("before")
  x.inner = New Unfinished
  Print "never"
End Sub

Sub TryUnfinished()
  MakeUnfinished
Exception e As NilObjectException
  Print "caught"
End Sub

// What doesn't fit into memory is never made.
Class Huge
  small(10) As Integer
  large(600000000) As Integer
End Class

Sub MakeHuge()
  Dim made As Huge
  made = New Huge
  Print "never"
Exception e As OutOfMemoryException
  Print "too large"
End Sub

DropFailing    // expect: -inner | caught
TryUnfinished  // expect: -unfinished | -before | caught
MakeHuge       // expect: too large
