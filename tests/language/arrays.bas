// Arrays. The bounds in Dim are the last indexes; the first one is always 0.

Class Dog
  Dim name As String

  Sub Dog(name As String)
    Self.name = name
  End Sub

  Sub ~Dog()
    Print name + " leaves"
  End Sub

  Sub Bark()
    Print name + " barks"
  End Sub
End Class

Class Kennel
  Dim dogs() As Dog
  Dim places(1, 1) As Integer
End Class

Dim numbers(3) As Integer
Dim halves(2) As Double
Dim words() As String               // without a bound it is empty
Dim grid(1, 2) As Integer           // two by three
Dim dogs() As Dog
Dim mixed(2) As Variant
Dim twice(1) As Integer
Dim twice(1) As String              // error 22
Dim wrong(1.5) As Integer           // error 5
Dim i, j, sum As Integer
Dim word As String
Dim half As Double
Dim flags() As Boolean
Dim isSet As Boolean
Dim d As Dog
Dim k As Kennel

// An array parameter is the caller's own array.
Sub Fill(list() As Integer, value As Integer)
  Dim i As Integer
  For i = 0 To Ubound(list)
    list(i) = value
  Next
End Sub

Sub Grow(list() As String)
  Redim list(Ubound(list) + 2)
  list(Ubound(list)) = "last"
End Sub

Function Joined(list() As String) As String
  Dim word, all As String
  For Each word In list
    all = all + "[" + word + "]"
  Next
  Return all
End Function

// Booleans lie side by side.
flags.Append True
flags.Append False
flags.Insert 1, True
flags(0) = Not flags(1)
For Each isSet In flags
  word = word + Str(IntegerValue(isSet))
Next
Print word                          // expect: 010
word = ""

// Elements start as 0, "" and Nil.
Print Str(numbers(3)) + Str(Ubound(numbers))        // expect: 03
Print Str(Ubound(words)) + Str(Ubound(grid, 2)) + Str(Ubound(grid, -1))  // expect: -122

numbers(1) = 5
numbers(numbers(1) - 3) = 6
Print Str(numbers(1) + numbers(2))                  // expect: 11
Fill numbers, 4
Print Str(numbers(0) + numbers(3))                  // expect: 8
halves(1) = 1
halves(2) = halves(1) / 4
Print Str(halves(2))                                // expect: 0.25

For i = 0 To 1
  For j = 0 To 2
    grid(i, j) = 10 * i + j
  Next
Next
Print Str(grid(1, 0)) + " " + Str(grid(0, 1)) + " " + Str(grid(1, 2))    // expect: 10 1 12
Redim grid(2, 1)
Print Str(grid(1, 1)) + " " + Str(grid(2, 1)) + " " + Str(grid(0, 1))    // expect: 11 0 1

// The methods of arrays with one dimension.
words.Append "b"
words.Insert 0, "a"
words.Append "c"
Print Joined(words)                                 // expect: [a][b][c]
words.Remove 1
Print Joined(words) + words.Pop                     // expect: [a][c]c
words.Append(words.Pop)
words(0) = words(0) + words(0)
Grow words
Print Joined(words)                                 // expect: [aa][][last]
words.Sort                                          // does nothing
Redim words(-1)
Print Joined(words) + Str(Ubound(words))            // expect: -1
numbers.Insert 4, 1
Print Str(Ubound(numbers)) + Str(numbers.Pop)       // expect: 41
Redim numbers(-1)
numbers.Append 0

// For Each takes the elements as they are then.
For Each i In numbers
  sum = sum + 1
  If sum < 4 Then
    numbers.Append i + 10
  End If
Next
Print Str(sum) + " " + Str(i)                       // expect: 4 30

// An array of objects names their class, and keeps them.
dogs.Append New Dog("Rex")
dogs.Append New Dog("Ada")
dogs.Insert 0, New Dog("Bob")
dogs(0).Bark                                        // expect: Bob barks
Print dogs(2).name                                  // expect: Ada
dogs(1).name = "Max"
d = dogs(1)
For Each d In dogs
  d.Bark                                            // expect: Bob barks | Max barks | Ada barks
Next
d = Dog(Nil)
dogs.Remove 1                                       // expect: Max leaves
dogs(0) = New Dog("Tim")                            // expect: Bob leaves
dogs.Pop.Bark                                       // expect: Ada barks | Ada leaves
dogs.Append dogs(0)
Redim dogs(0)
dogs(0).Bark                                        // expect: Tim barks
Redim dogs(-1)                                      // expect: Tim leaves

// Each element of an array of Variants can be of another type.
mixed(0) = 1
mixed(1) = "two"
mixed(2) = 3.5
word = mixed(1)
half = mixed(2)
Print word + Str(half)                              // expect: two3.5

// Arrays in objects.
k = New Kennel
k.dogs.Append New Dog("Zoe")
k.dogs(0).Bark                                      // expect: Zoe barks
k.places(1, 0) = 3
k.places(0, 1) = k.places(1, 0) + 1
Print Str(k.places(0, 1)) + Str(Ubound(k.dogs))     // expect: 40
For Each d In k.dogs
  k = Kennel(Nil)                                   // the loop still has it
  d.Bark                                            // expect: Zoe barks
Next
d = Dog(Nil)                                        // expect: Zoe leaves
Print "end"                                         // expect: end

numbers = numbers                                   // error 19
i = numbers                                         // error 2
numbers(1, 2) = 3                                   // error 18
i = grid(1)                                         // error 17
i = i(1)                                            // error 16
i = numbers("1")                                    // error 2
numbers.Append "1"                                  // error 2
numbers.Append                                      // error 7
numbers.Append 1, 2                                 // error 6
numbers.Insert 1                                    // error 7
numbers.Remove                                      // error 7
i = numbers.Pop(1)                                  // error 6
grid.Append 1                                       // error 18
dogs.Bark                                           // error 11
dogs.Append k                                       // error 2
Redim i(3)                                          // error 16
Redim nothing(3)                                    // error 11
Redim grid(3)                                       // error 17
Redim numbers("3")                                  // error 2
For Each i In grid                                  // error 18
Next                                                // with it
For Each i In sum                                   // error 16
Next                                                // with it
For Each i In words                                 // error 2
Next                                                // with it
For Each nobody In words                            // error 11
Next                                                // with it
