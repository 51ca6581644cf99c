// A class declares events and raises them like calls of its own. An object that holds the raising one
// in a WithEvents member handles them with its methods.

Class Button
  New Event Pressed(times As Integer)
  New Event Asked(question As String) As Boolean
  Dim label As String

  Sub Button(label As String)
    Self.label = label
  End Sub

  Sub Press(times As Integer)
    Pressed(times)
  End Sub

  Sub Ask()
    If Asked("sure?") Then
      Print "yes"
    Else
      Print "no"
    End If
  End Sub
End Class

Class Window
  Dim name As String
  WithEvents ok As Button
  WithEvents cancel As Button
  Private count As Integer

  Sub Window(name As String)
    Self.name = name
  End Sub

  // Me is the object that raises the event, Self the one that handles it.
  Sub Presses(times As Integer) Handles ok.Pressed
    count = count + times
    Print name + ", " + Me.label + ": " + Str(count)
  End Sub

  Sub CancelPressed(times As Integer) Handles Cancel.Pressed
    Print "cancelled"
  End Sub

  Function Answer(question As String) As Boolean Handles ok.Asked
    Print question
    Return True
  End Function
End Class

// A subclass can handle an event of its superclass by itself.
Class LoudButton
  Inherits Button

  Sub Pressed(times As Integer) Handles Event
    Print label + " was pressed " + Str(times)
  End Sub
End Class

// A handler may let go of the object that raises the event, and of its own.
Dim lastListener As Listener

Class Listener
  WithEvents b As Button
  Dim name As String

  Sub BPressed(times As Integer) Handles b.Pressed
    b = Button(Nil)
    lastListener = Listener(Nil)
    Print "still " + name
  End Sub

  Sub ~Listener()
    Print "gone"
  End Sub
End Class

// A handler has the parameters and the result of its event.
Class Mistaken
  WithEvents b As Button
  WithEvents number As Integer        // error 38
  Dim plain As Button

  Sub A() Handles plain.Pressed       // error 37
  End Sub                             // with it
  Sub A() Handles missing.Pressed     // error 11
  End Sub                             // with it
  Sub A() Handles Pressed             // error 5
End Class

Class Mismatch                            // error 39
  Sub Pressed() Handles Event             // with it
  End Sub                                 // with it
End Class                                 // with it
Class Mismatch                            // error 39
  WithEvents b As Button                  // with it
  Sub A() Handles b.Pressed               // with it
  End Sub                                 // with it
End Class                                 // with it
Class Mismatch                            // error 39
  WithEvents b As Button                  // with it
  Sub A(text As String) Handles b.Asked   // with it
  End Sub                                 // with it
End Class                                 // with it
Class Mismatch                            // error 39
  WithEvents b As Button                  // with it
  Sub A() Handles b.Missing               // with it
  End Sub                                 // with it
End Class                                 // with it
Sub Outside() Handles b.Pressed           // error 30
End Sub                                   // with it

Dim w, second As Window
Dim b, old As Button

b = New Button("alone")
b.Press(1)
b.Ask                 // expect: no

w = New Window("main")
w.ok = New Button("OK")
w.cancel = New Button("Cancel")
w.ok.Press(2)         // expect: main, OK: 2
w.ok.Press(3)         // expect: main, OK: 5
w.cancel.Press(1)     // expect: cancelled
w.ok.Ask              // expect: sure? | yes
w.cancel.Ask          // expect: no

// Only the object that the member holds at the moment counts.
old = w.ok
w.ok = New Button("Yes")
old.Press(1)
w.ok.Press(1)         // expect: main, Yes: 6
w.ok = Button(Nil)
If w.ok = Nil Then
  Print "none"        // expect: none
End If

// An event has one handler. Who comes second gets the object, but not the event.
w.ok = b
second = New Window("second")
second.ok = b
b.Press(1)            // expect: main, alone: 7
Print second.ok.label  // expect: alone
second.ok = Button(Nil)
b.Press(1)            // expect: main, alone: 8

// With the window, its handlers are gone.
w = Window(Nil)
b.Press(1)

lastListener = New Listener
lastListener.name = "here"
lastListener.b = New Button("any")
lastListener.b.Press(1)  // expect: still here | gone

b = New LoudButton("Bell")
b.Press(2)            // expect: Bell was pressed 2
second.ok = b
b.Press(3)            // expect: Bell was pressed 3
b.Ask                 // expect: sure? | yes
