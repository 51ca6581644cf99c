// A class describes objects: fields, methods, and constructors, which are named like the class.
// Variables hold references to objects.

Class Account
  Dim owner As String
  Private balance As Integer
  rates(2) As Double

  Sub Account(owner As String)
    Self.owner = owner
  End Sub

  Sub Account(owner As String, start As Integer)
    Self.owner = owner
    balance = start
  End Sub

  Sub Deposit(amount As Integer)
    balance = balance + amount
    Note("in")
  End Sub

  Function GetBalance() As Integer
    Return balance
  End Function

  // Both can see the private field of the other.
  Function IsRicherThan(other As Account) As Boolean
    Return balance > other.balance
  End Function

  Private Sub Note(text As String)
    Print owner + ": " + text
  End Sub
End Class

// Classes can be used before they are declared.
Class Chain
  Dim head As Link
  Dim length As Integer

  Sub Add(text As String)
    Dim added As Link
    added = New Link
    added.text = text
    added.nextLink = head
    head = added
    length = length + 1
  End Sub
End Class

Class Link
  text As String
  nextLink As Link
End Class

Dim a, b, same As Account
Dim list As Chain
Dim step As Link  // error 5

a = New Account("Ann")
b = New Account("Bob", 50)
a.Deposit(20)                // expect: Ann: in
Print Str(a.GetBalance())    // expect: 20
Print Str(b.GetBalance())    // expect: 50
If b.IsRicherThan(a) Then
  Print b.owner              // expect: Bob
End If

same = a
same.Deposit(100)            // expect: Ann: in
Print Str(a.GetBalance())    // expect: 120
same = Account(Nil)          // of that class, but no object
Print a.owner                // expect: Ann

a.rates(1) = 2.5
Print Str(a.rates(1))        // expect: 2.5
Print Str(b.rates(1))        // expect: 0

list = New Chain
list.Add("one")
list.Add("two")
Print list.head.text + list.head.nextLink.text  // expect: twoone
Print Str(list.length)                          // expect: 2

same = Nil               // error 2

Print Str(a.balance)     // error 11
a.Note("text")           // error 11
a = New Account          // error 9
a = New Missing          // error 11
a.missing = 1            // error 11
Print Self.owner         // error 32
