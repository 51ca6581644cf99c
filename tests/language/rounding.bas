// How numbers become Integers.

Dim i As Integer
Dim d As Double
Dim numbers(2) As Integer

// A number that is written in the program loses its fraction when it becomes an Integer. All others
// are rounded, halves to the even number.
i = 2.7
Print Str(i)               // expect: 2
d = 2.7
i = d
Print Str(i)               // expect: 3
d = 2.5
i = d
Print Str(i)               // expect: 2
d = 3.5
i = d
Print Str(i)               // expect: 4
d = 7.6
Print Str(d \ 2)           // expect: 4
Print Str(7.6 \ 2)         // expect: 3

// Indexes are Integers, too.
numbers(1.6) = 9
d = 1.6
numbers(d) = 8
Print Str(numbers(1)) + Str(numbers(2))  // expect: 98
