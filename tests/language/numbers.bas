// Numbers: Integer has 32 bits, Single and Double have a fraction. Str makes a text of any of them.

Dim i, j As Integer
Dim s As Single
Dim d As Double
Dim flag As Boolean
Dim colour As Color

Print Str(1 + 2 * 3)       // expect: 7
Print Str((1 + 2) * 3)     // expect: 9
Print Str(10 - 2 - 3)      // expect: 5
Print Str(-2 * 3 - -4)     // expect: -2

// "/" always gives a Double, "\" and Mod work on Integers. What is left over has the sign of the
// number that is divided.
Print Str(7 / 2)           // expect: 3.5
Print Str(7 \ 2)           // expect: 3
Print Str(-7 \ 2)          // expect: -3
Print Str(-7 Mod 3)        // expect: -1
Print Str(7 Mod -3)        // expect: 1
i = 17
j = 5
Print Str(i / j) + " " + Str(i \ j) + " " + Str(i Mod j)  // expect: 3.4 3 2

// An Integer that grows too large starts again at the other end.
i = 2147483647
i = i + 1
Print Hex(i)               // expect: 80000000
Print Hex(i \ -1)          // expect: 80000000
Print Str(i Mod -1)        // expect: 0
Print Hex(-i)              // expect: 80000000
Print Hex(i * 3)           // expect: 80000000

// A Single keeps about 7 digits, and is computed with as a Double.
s = 0.1
d = 0.1
Print Str(d)               // expect: 0.1
If s = d Then
  Print "same"
Else
  Print "differs"          // expect: differs
End If
s = d
Print Format(s * 1000000000, "#")  // expect: 100000001
s = 1.5
Print Str(-s * s)          // expect: -2.25

// Comparisons give a Boolean.
i = 3
flag = i > 2.5
If flag = (i >= 3) Then
  Print "yes"              // expect: yes
End If
flag = i <> 3 Or i < 3 Or i <= 2
If Not flag Then
  Print "no"               // expect: no
End If

i = flag                   // error 2
i = "5"                    // error 2
Print Str(i + flag)        // error 2
Print Str(i + "5")         // error 2
flag = flag < True         // error 12
flag = flag + flag         // error 12
flag = colour = colour     // error 12
flag = -flag               // error 12
i = flag \ flag            // error 2
