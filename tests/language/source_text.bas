// How a program is written: line by line, declarations first, then statements. Capital letters don't
// matter, and blank lines and comments mean nothing.

Const Limit = 10
Const Depth = -3
Const Smallest = -&H80000000
Const Greeting = "Hello"
DIM x As integer, parts(2, 1) As String
dim ratio As Double

rem This is a comment, too. It needs no "end.
' So is this.
x = LIMIT                     ' a comment ends the line
Print Str(X)                  // expect: 10
Print Str(depth)              // expect: -3

// Whole numbers can be written in three other ways.
Print Str(&HFF) + " " + Str(&b101) + " " + Str(&O17)  // expect: 255 5 15
If Smallest + 1 = -2147483647 Then
  Print "no opposite"         // expect: no opposite
End If
// What has a point or an exponent, or is too large for an Integer, is a Double.
ratio = 1.5e3
Print Str(ratio)              // expect: 1500
ratio = .25
Print Str(ratio)              // expect: 0.25
ratio = 3000000000
Print Str(ratio / 1000000)    // expect: 3000
ratio = 3
If ratio / 10 = 0.3 Then
  Print "the nearest number"  // expect: the nearest number
End If

// Inside a text, two quotes stand for one.
Print Greeting + ", ""you"""  // expect: Hello, "you"
parts(2, 1) = "// no comment"
Print parts(2, 1)             // expect: // no comment

// The first "=" of a line that begins with a name assigns. All others compare.
If (x + 1) = 11 Then
  Print "equal"               // expect: equal
End

// A call that stands alone needs no brackets.
Print("with")                 // expect: with
Print "without"               // expect: without

x = 1 y = 2                   // error 5
x = 2 ^ 3                     // error 5
If x = 1 Then x = 2           // error 5
Dim late As Integer           // error 5
1 = x                         // error 5
Print ()                      // error 9
x = ()                        // error 2
