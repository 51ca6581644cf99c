// What fails while a program runs raises an exception. A clause at the end of a procedure takes it;
// see exceptions.bas.

Class Ticket
  Dim name As String

  Sub Ticket(name As String)
    Self.name = name
  End Sub

  Sub ~Ticket()
    Print "-" + name
  End Sub
End Class

// Dividing an Integer by 0 fails, dividing a Double doesn't.
Function Quotient(a As Integer, b As Integer) As Integer
  Return a \ b
  Exception
    Return -1
End Function

Function Rest(a As Integer, b As Integer) As Integer
  Return a Mod b
  Exception
    Return -1
End Function

// What a procedure holds is released when an exception leaves it. It gives 0, whatever it would have
// returned.
Function Failing() As Integer
  Dim t As Ticket
  Dim list(2) As Integer
  t = New Ticket("lost")
  list(3) = 1
  Print "never"
  Return 5
End Function

// An exception from a destructor, while a procedure ends, goes to the caller. The result is lost.
Class Bomb
  Sub ~Bomb()
    Raise New RuntimeException
  End Sub
End Class

Function Answer() As String
  Dim b As Bomb
  b = New Bomb
  Return "forty-" + "two"
End Function

Function Ask() As String
  Return Answer()
  Exception
    Return "no answer"
End Function

Function Careful() As String
  Dim n As Integer
  n = Failing()
  Return "no exception"
  Exception e As NilObjectException
    Return "nil"
  Exception e2 As OutOfBoundsException
    Return "out of bounds"
End Function

// An object is looked at again once somebody may have taken it away.
Class Link
  Dim value As Integer
  Dim behind As Link
End Class

Sub Drop(ByRef l As Link)
  l = Link(Nil)
End Sub

Function UseAfterDrop(l As Link) As Integer
  Dim sum As Integer
  sum = l.value + l.value
  Drop l
  Return sum + l.value
  Exception e As NilObjectException
    Return -1
End Function

Function UseAfterCut(l As Link) As Integer
  Dim sum As Integer
  sum = l.behind.value
  l.behind = Link(Nil)
  Return sum + l.behind.value
  Exception e As NilObjectException
    Return -2
End Function

Dim i As Integer
Dim d As Double
Dim t As Ticket
Dim l As Link

Print Str(Quotient(7, 2)) + " " + Str(Quotient(7, 0))  // expect: 3 -1
Print Str(Rest(-7, 2)) + " " + Str(Rest(7, 0))         // expect: -1 -1
i = -2147483647 - 1
If Quotient(i, -1) = i And Rest(i, -1) = 0 Then
  Print "the smallest Integer has no opposite"         // expect: the smallest Integer has no opposite
End If

l = New Link
l.behind = New Link
Print Str(UseAfterDrop(l)) + Str(UseAfterCut(l))       // expect: -1-2
Print Careful()                                        // expect: -lost | out of bounds

Print Ask()                                            // expect: no answer

// The main program goes on behind a procedure that has failed, and behind its own Raise.
i = 3 + Failing()                                      // expect: -lost
Print Str(i)                                           // expect: 3
Raise New RuntimeException
Print "still here"                                     // expect: still here

// When it fails itself, it ends, and its variables are released.
t = New Ticket("main")
i = 1 \ (i - 3)                                        // expect: -main
Print "never"
