// An interface lists methods. A variable of its type holds an object of any class that implements it,
// and the object's own method answers.

Interface Shape
  Function Area() As Double
  Sub Scale(factor As Double)
End Interface

Interface Named
  Function Title() As String
End Interface

Interface Comparable
  Function IsLike(other As Object) As Boolean
End Interface

Class Square
  Implements Shape
  Implements Named
  Implements Comparable   // error 29
  Implements Missing      // error 11
  Implements Circle       // error 27
  Dim side As Double

  Sub Square(side As Double)
    Self.side = side
  End Sub

  Function area() As Double
    Return side * side
  End Function

  Sub Scale(factor As Double)
    side = side * factor
  End Sub

  Function Title() As String
    Return "square"
  End Function
End Class

// What a class inherits counts, and what it overrides answers.
Class Tile
  Inherits Square

  Function Title() As String
    Return "tile, a " + Super.Title()
  End Function
End Class

Class Circle
  radius As Double
  Implements Shape
  label As String

  Function Area() As Double
    Return 3 * radius * radius
  End Function

  Sub Scale(factor As Double)
    radius = radius * factor
  End Sub
End Class

// A class can name again what it inherits.
Class BigCircle
  Inherits Circle
  Implements Shape

  Function Area() As Double
    Return 1000
  End Function
End Class

Dim s, other As Shape
Dim n As Named
Dim q As Square
Dim c As Circle
Dim o As Object

Function TotalArea(first As Shape, second As Shape) As Double
  Return first.Area() + second.Area()
End Function

Function MakeShape(isRound As Boolean) As Shape
  Dim made As Circle
  If isRound Then
    made = New Circle
    made.radius = 1
    Return made
  End If
  Return New Square(1)
End Function

q = New Square(2)
s = q
Print Str(s.Area())   // expect: 4
s.Scale(1.5)
Print Str(q.side)     // expect: 3

c = New Circle
c.radius = 2
c.label = "kept"
other = c
Print Str(TotalArea(s, other))        // expect: 21
Print Str(TotalArea(q, c))            // expect: 21
Print Str(MakeShape(True).Area())     // expect: 3
Print Str(MakeShape(False).Area())    // expect: 1
Print c.label                         // expect: kept

q = New Tile(5)
n = q
Print n.Title()       // expect: tile, a square
s = q
Print Str(s.Area())   // expect: 25
c = New BigCircle
s = c
Print Str(s.Area())   // expect: 1000
s = BigCircle(c)
Print Str(s.Area())   // expect: 1000

// From one interface to another, and back to the class.
s = New Tile(6)
If s IsA Named Then
  n = Named(s)
  Print n.Title()     // expect: tile, a square
End If
q = Square(s)
Print Str(q.side)     // expect: 6
o = s
If Not (o IsA Circle) Then
  Print "not a circle"  // expect: not a circle
End If

// However it is referred to, an object is the same.
n = q
If s = q And n = s And o = q And s <> c And Equals(s, q) Then
  Print "one"         // expect: one
End If
s = Shape(Nil)
If s = Nil Then
  Print "nothing"     // expect: nothing
End If

s = New Shape         // error 26
n = c                 // error 2
s.side = 1            // error 11
