// What can be assigned to what. Numbers change into each other, classes into those above them, and
// everything but an array goes into a Variant. All else needs a function or a cast.

Interface Named
  Function Name() As String
End Interface

Class Animal
  Implements Named
  Dim title As String

  Function Name() As String
    Return title
  End Function

  Sub ~Animal()
    Print "~" + title
  End Sub
End Class

Class Cat
  Inherits Animal

  Sub Cat(title As String)
    Self.title = title
  End Sub
End Class

Class Box
  Dim inside As Object
  Dim text As String
  Dim number As Double
  Private secret As Integer

  // There are no properties: assigning to a method calls it with the value behind its arguments.
  Sub Size(value As Integer)
    text = "size " + Str(value)
  End Sub

  Sub Side(which As Integer, value As Integer)
    text = "side " + Str(which) + " is " + Str(value)
  End Sub

  Sub SetOwn()
    Size = 3
    number = 0.5
    secret = 1
  End Sub
End Class

Dim i As Integer
Dim s As Single
Dim d As Double
Dim b As Boolean
Dim c As Color
Dim t, u As String
Dim v, w As Variant
Dim o As Object
Dim a As Animal
Dim k As Cat
Dim n As Named
Dim x, y As Box

Sub Total(which As Integer, value As Integer)
  Print "total " + Str(which) + ": " + Str(value)
End Sub

Sub Change(ByRef number As Integer, ByRef text As String, ByRef thing As Animal)
  number = number + 1
  text = text + "!"
  thing = New Cat(text)
End Sub

Function Shorten(ByRef text As String) As String
  text = "short"
  Return "cut"
End Function

Sub Forward(ByRef text As String)
  Dim number As Integer
  Dim thing As Animal
  Change number, text, thing
End Sub

Function Replace(ByRef box As Box) As String
  box = New Box
  box.text = "new"
  Return "value"
End Function

// Numbers change into each other; see also rounding.bas.
i = 2.7
Print Str(i)                            // expect: 2
d = 2
i = d
Print Str(i)                            // expect: 2
s = 0.1
d = s
If d = 0.1 Then
  Print "same"
Else
  Print "a Single is less exact"        // expect: a Single is less exact
End If
s = i
Print Str(s)                            // expect: 2
d = 7
Print Str(d / 2)                        // expect: 3.5

// A Variant remembers what it holds.
v = 5
i = v
d = v
Print Str(i + d)                        // expect: 10
s = 1.5
v = s
d = v
s = v
Print Str(d + s)                        // expect: 3
v = "12"
t = v
i = v
Print t + Str(i)                        // expect: 1212
v = True
b = v
If b Then
  Print "true"                          // expect: true
End If
w = v
v = RGB(255, 128, 0)
c = v
Print Str(Red(c))                       // expect: 255
v = New Cat("boxed")
o = v
v = 1
Print Cat(o).Name                       // expect: boxed
o = Nil                                 // expect: ~boxed

// Objects fit the classes above theirs, and the interfaces of these.
k = New Cat("Tom")
a = k
n = a
o = n
Print n.Name + a.Name + Animal(o).Name  // expect: TomTomTom
a = Animal(Nil)
k = Cat(Nil)
o = Nil
n = Named(Nil)                          // expect: ~Tom

// Texts are values: a change to one leaves the others alone.
t = "one"
u = t
t = t + t
Print u + t                             // expect: oneoneone
For i = 1 To 3
  t = t + Str(i) + Left(t, 1)
  u = t
  t = t + "-"
Next
Print t                                 // expect: oneone1o-2o-3o-
Print u                                 // expect: oneone1o-2o-3o
t = t + Shorten(t)                      // a variable is read after the calls beside it
Print t                                 // expect: shortcut

// What is given for a ByRef parameter must be a variable of just that type.
t = "Kim"
Change i, t, a
Print t + Str(i)                        // expect: Kim!5
Forward t                               // expect: ~Kim!!
Print t                                 // expect: Kim!!
a = Animal(Nil)                         // expect: ~Kim!

// Setters.
Total(1) = 5                            // expect: total 1: 5
x = New Box
x.Size = 2
Print x.text                            // expect: size 2
x.Side(1) = 4
Print x.text                            // expect: side 1 is 4
x.SetOwn
Print x.text + Str(x.number)            // expect: size 30.5
x.inside = New Cat("inner")
x.inside = New Cat("next")              // expect: ~inner

// The object is chosen before the value is computed.
y = x
x.text = Replace(x)
Print x.text + " " + y.text             // expect: new value
y = Box(Nil)                            // expect: ~next

i = "5"                                 // error 2
t = 5                                   // error 2
b = 1                                   // error 2
i = True                                // error 2
c = 255                                 // error 2
k = a                                   // error 2
a = o                                   // error 2
a = v                                   // error 2
k = n                                   // error 2
n = o                                   // error 2
a = Nil                                 // error 2
x.secret = 1                            // error 11
x.missing = 1                           // error 11
missing = 1                             // error 11
Total(1) = "5"                          // error 11
Change i + 1, t, a                      // error 21
Change i, t, k                          // error 2
