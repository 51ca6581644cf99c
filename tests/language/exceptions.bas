// Exceptions. A procedure may end with clauses for those that come from its statements. After a
// clause the procedure returns.

Class ParseError
  Inherits RuntimeException
  Dim place As Integer

  Sub ParseError(place As Integer)
    Self.place = place
  End Sub

  Sub ~ParseError()
    Print "(forgotten)"
  End Sub
End Class

Class DeepError
  Inherits ParseError
End Class

Class Guard
  Dim name As String

  Sub Guard(name As String)
    Self.name = name
  End Sub

  Sub ~Guard()
    Print "~" + name
  End Sub
End Class

// Its destructor fails.
Class Bomb
  Sub ~Bomb()
    Raise New ParseError(99)
  End Sub
End Class

Dim g As Guard
Dim empty As Guard
Dim i As Integer
Dim last As RuntimeException

Function Parse(place As Integer) As Integer
  Dim local As Guard
  local = New Guard("parse")
  If place > 0 Then
    Raise New ParseError(place)
  End If
  Return 1
End Function

// The first clause that fits takes the exception.
Sub Clauses(kind As Integer)
  Dim list(1) As Integer
  If kind = 1 Then
    Raise New DeepError(1)
  ElseIf kind = 2 Then
    Raise New ParseError(2)
  ElseIf kind = 3 Then
    list(2) = 1
  ElseIf kind = 4 Then
    Print empty.name
  End If
  Print "fine"
Catch deep As DeepError
  Print "deep " + Str(deep.place)
Catch parse As ParseError
  Print "parse " + Str(parse.place)
Catch bounds As OutOfBoundsException
  Print "bounds"
Exception
  Print "other"
End Sub

// What a clause raises goes to those below it.
Sub Chain()
  Raise New ParseError(1)
Catch e As ParseError
  Raise New DeepError(e.place + 1)
Catch e2 As ParseError
  Print "then " + Str(e2.place)
End Sub

// Nobody here takes it, so the variables are released and it goes on.
Sub PassOn()
  Dim local As Guard
  local = New Guard("pass")
  i = Parse(5)
  Print "never"
Catch e As NilObjectException
  Print "not this one"
End Sub

Sub TakeFromAfar()
  PassOn
Catch e As ParseError
  Print "from afar: " + Str(e.place)
End Sub

// A clause can give the result.
Function OrZero(place As Integer) As Integer
  Return Parse(place)
Exception
  Return 0
End Function

// What a destructor raises at the end of a procedure reaches the caller, and all is released.
Function Explosive() As Guard
  Dim before, after As Guard
  Dim b As Bomb
  before = New Guard("before")
  b = New Bomb
  after = New Guard("after")
  Return New Guard("result")
End Function

Function Count() As Integer
  Dim b As Bomb
  b = New Bomb
  Return 5
End Function

Function Measure() As Double
  Dim b As Bomb
  b = New Bomb
  Return 2.5
End Function

Sub Defuse()
  g = Explosive
  Print "never"
Catch e As ParseError
  Print "defused " + Str(e.place)
End Sub

// The same exception again.
Sub Again()
  Raise New ParseError(7)
Catch e As RuntimeException
  last = e
  Raise e
Exception
  Print "again"
End Sub

Sub RaiseNothing()
  Raise last
Catch e As NilObjectException
  Print "nothing to raise"
End Sub

Sub Divide(a As Integer, b As Integer)
  Print Str(a \ b)
Catch e As RuntimeException
  Print "by zero"
End Sub

// A loop may leave a clause and try again.
Sub Retry()
  Dim tries As Integer
  Dim local As Guard
again:
  tries = tries + 1
  local = New Guard("try " + Str(tries))
  i = Parse(3 - tries)
  Print "done"
Exception
  GoTo again
End Sub

// What follows the call begins with an address, and that isn't mistaken for a clause.
Sub Trip()
  Raise New ParseError(1)
End Sub
Sub Advance(ByRef n As Integer)
  n = n + 1
End Sub
Sub Stumble()
  Dim n As Integer
  Trip
  Advance n
  Print "on and on"
Exception
  Print "stumbled"
End Sub

Sub Misused()                   // error 35
Catch e As Guard                // with it
End Sub                         // with it

Clauses 0                       // expect: fine
Clauses 1                       // expect: deep 1 | (forgotten)
Clauses 2                       // expect: parse 2 | (forgotten)
Clauses 3                       // expect: bounds
Clauses 4                       // expect: other
Chain                           // expect: then 2 | (forgotten) | (forgotten)
TakeFromAfar                    // expect: ~parse | ~pass | from afar: 5 | (forgotten)
Print Str(OrZero(0))            // expect: ~parse | 1
Print Str(OrZero(4))            // expect: ~parse | (forgotten) | 0
Defuse                          // expect: ~before | ~after | ~result | defused 99 | (forgotten)
RaiseNothing                    // expect: nothing to raise
Again                           // expect: again
last = RuntimeException(Nil)    // expect: (forgotten)
Divide 7, 2                     // expect: 3
Divide 7, 0                     // expect: by zero
Retry                           // expect: ~parse | (forgotten) | ~try 1 | ~parse | (forgotten) | ~try 2 | ~parse | done | ~try 3
Stumble                         // expect: (forgotten) | stumbled

// In the main program, a function that was left by an exception gives 0, and what the program itself
// raises is passed over.
i = Parse(6)                    // expect: ~parse | (forgotten)
Print Str(i)                    // expect: 0
Print Str(Count())              // expect: (forgotten) | 0
Print Str(Measure())            // expect: (forgotten) | 0
Raise New ParseError(8)         // expect: (forgotten)
g = New Guard("last")
Print "nearly"                  // expect: nearly

// But a failure of its own ends it. Its variables are released.
Print empty.name                // expect: ~last
Print "never"

Raise g                         // error 2
Raise 5                         // error 2
