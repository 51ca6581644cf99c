// Names: letter case counts for nothing, and the nearest declaration is meant.

Const Limit = 100
Const Greeting = "Hi"
Const Below = -2.5

Dim count, Copies As Integer
Dim text As String
Dim changeOuter, show, half As Integer

Sub ShowLocal()
  Const Limit = 7
  Dim count As Integer
  count = count + 1
  Print Str(COUNT) + " " + Str(Limit) + " " + Str(copies)
End Sub

Sub ChangeOuter()
  count = count + 1
End Sub

Sub Show(text As String)
  Print text
End Sub

Function Area(width As Integer, height As Integer) As Integer
  Dim width As Integer     // error 22
  Return width * height
End Function

Function Half() As Integer
  Print "never"
End Function

Const Wrong = count        // error 11
Dim count As String        // error 22
Dim thing As Gadget        // error 11

copies = 3
ShowLocal()                // expect: 1 7 3
ShowLocal                  // expect: 1 7 3
ChangeOuter
Print Str(Count)           // expect: 1
Print Str(limit + Below)   // expect: 97.5
text = greeting
Print text + greeting      // expect: HiHi

count                      // does nothing
limit                      // this neither
half                       // a variable hides a function of its name, but no Sub
show = 1
Show "shown"               // expect: shown
Print "still here"         // expect: still here

// A function can also be called with a point behind its first argument.
Print text.Uppercase       // expect: HI
Print Str(count.Area(5))   // expect: 5

Print missing              // error 11
missing = 1                // error 11
Missing 1                  // error 11
Print text.Missing         // error 11
Area(1, 2)                 // error 31
count = Half(1)            // error 16
Limit = 5                  // error 11
