// Arrays are asked for elements that they don't have.

Class Dog
  Sub Bark()
    Print "barks"
  End Sub
End Class

Class Kennel
End Class

Dim numbers(3) As Integer
Dim anything(1) As Object
Dim i As Integer

Function Shrink(list() As Integer) As Integer
  Redim list(0)
  Return 7
End Function

Sub TryIndex(list() As Integer, index As Integer)
  Print Str(list(index))
Exception e As OutOfBoundsException
  Print "no " + Str(index)
End Sub

Sub TryInsert(list() As Integer, index As Integer)
  list.Insert(index, 1)
Exception e As OutOfBoundsException
  Print "no place " + Str(index)
End Sub

Sub TryPop(list() As Integer)
  i = list.Pop
Exception e As OutOfBoundsException
  Print "empty"
End Sub

Sub TryHuge()
  Dim a(0) As Double
  Redim a(2147483647)
Exception e As OutOfMemoryException
  Print "too much, still " + Str(Ubound(a))
End Sub

Sub TryEmpty()
  Dim shape(0, 0) As Integer
  Redim shape(2147483647, -1)
  Print Str(Ubound(shape, 2))
  shape(9, 0) = 1
Exception e As OutOfBoundsException
  Print "nothing there"
End Sub

Sub TryShrink(list() As Integer)
  list(2) = Shrink(list)
Exception e As OutOfBoundsException
  Print "gone, only " + Str(Ubound(list))
End Sub

Sub TryPopInto(list() As Integer)
  list(0) = list.Pop
Exception e As OutOfBoundsException
  Print "popped away"
End Sub

Sub TryCast(list() As Dog)
  list(0).Bark
Exception e As IllegalCastException
  Print "no dog"
End Sub

TryIndex numbers, 4                    // expect: no 4
TryIndex numbers, -1                   // expect: no -1
TryHuge                                // expect: too much, still 0
TryEmpty                               // expect: -1 | nothing there
TryInsert numbers, 5                   // expect: no place 5
TryInsert numbers, 4
Print Str(Ubound(numbers))             // expect: 4
Redim numbers(-1)
TryPop numbers                         // expect: empty

// The element is found before the value is computed, and again after it.
Redim numbers(2)
TryShrink numbers                      // expect: gone, only 0
TryPopInto numbers                     // expect: popped away

// An array of objects goes where any such array is wanted, so its elements are looked at.
anything(0) = New Kennel
TryCast anything                       // expect: no dog
anything(0) = New Dog
TryCast anything                       // expect: barks
