// Arguments, default values, ByRef and overloaded functions.

Const Limit = 5

Function Describe(name As String, count As Integer = 1, mark As String = "!") As String
  Return name + " " + Str(count) + mark
End Function

// The name of a constant is no default value.
Function Capped(n As Integer = Limit) As Integer
  Return Min(n, Limit)
End Function

Sub Swap(ByRef a As Integer, ByRef b As Integer)
  Dim old As Integer
  old = a
  a = b
  b = old
End Sub

Sub SwapTwice(ByRef a As Integer, ByRef b As Integer)
  Swap a, b
  Swap a, b
  Swap a, b
End Sub

Sub AddTo(ByRef text As String, more As String)
  text = text + more
End Sub

Function Kind(value As Integer) As String
  Return "number"
End Function

Function Kind(value As String) As String
  Return "text"
End Function

Function Kind(value As Integer, other As Integer) As String
  Return "two numbers"
End Function

Function Half(value As Integer) As Integer
  Return value \ 2
End Function

Function Half(value As Double) As Double
  Return value / 2
End Function

Function Sum(values() As Integer) As Integer
  Dim i, total As Integer
  For i = 0 To Ubound(values)
    total = total + values(i)
  Next
  Return total
End Function

Function Fibonacci(n As Integer) As Integer
  If n < 2 Then
    Return n
  End If
  Return Fibonacci(n - 1) + Fibonacci(n - 2)
End Function

Dim a, b As Integer
Dim d As Double
Dim flag As Boolean
Dim text As String
Dim list(3), grid(1, 1) As Integer
Dim names(3) As String

Print Describe("apple")               // expect: apple 1!
Print Describe("apple", 2)            // expect: apple 2!
Print Describe("apple", 2.9, "?")     // expect: apple 2?

// A ByRef parameter is the caller's variable under another name.
a = 1
b = 2
Swap a, b
Print Str(a) + Str(b)                 // expect: 21
SwapTwice(a, b)
Print Str(a) + Str(b)                 // expect: 12
text = "a"
AddTo text, text
AddTo text, "b" + text
Print text                            // expect: aabaa

// Overloaded functions are told apart by their arguments.
Print Kind(5) + ", " + Kind("5") + ", " + Kind(5, 6)  // expect: number, text, two numbers
Print Kind(2.5)                       // expect: number

list(0) = 5
list(3) = 6
Print Str(Sum(list))                  // expect: 11
Print Str(Fibonacci(20))              // expect: 6765

// Arguments are computed from left to right, and a call may stand in one.
Print Str(Max(Fibonacci(Fibonacci(6)), Half(3, 4)))   // error 9
Print Str(Fibonacci(Fibonacci(6)))    // expect: 21

Print Str(Capped(7))                  // expect: 5
a = Capped()                          // error 9
text = Describe()                     // error 9
text = Describe("a", 1, "b", 2)       // error 9
text = Kind(flag)                     // error 9
d = Half(3)                           // error 24
Swap a, 5                             // error 21
Swap a, list(0)                       // error 21
Swap a, d                             // error 2
a = Sum(grid)                         // error 9
a = Sum(names)                        // error 9
Fibonacci 5                           // error 31
text = Swap(a, b)                     // error 2
