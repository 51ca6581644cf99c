// The lighthouse, an adventure. The world is built at the end of the file: add places and things
// there. What a thing does is its Use, and each command has a Case in Obey.

Class Thing
  Dim name, text As String

  Sub Thing(name As String, text As String)
    Self.name = name
    Self.text = text
  End Sub

  Sub Use()
    Print "You turn the " + name + " over in your hands. Nothing happens."
  End Sub
End Class

Class Door
  Dim direction As String
  Dim target As Place
  Dim isLocked As Boolean

  Sub Door(direction As String, target As Place)
    Self.direction = direction
    Self.target = target
  End Sub
End Class

Class Place
  Dim name, text As String
  Dim isDark As Boolean
  Dim things() As Thing
  Dim doors() As Door

  Sub Place(name As String, text As String)
    Self.name = name
    Self.text = text
  End Sub

  Function FindDoor(direction As String) As Door
    Dim way As Door
    For Each way In doors
      If way.direction = direction Then
        Return way
      End If
    Next
    Return Door(Nil)
  End Function

  Sub Connect(direction As String, other As Place, wayBack As String)
    doors.Append New Door(direction, other)
    other.doors.Append New Door(wayBack, Self)
  End Sub
End Class

// ---- The player

Dim here, tower, lampRoom As Place
Dim bag() As Thing
Dim lamp As Lantern
Dim isOver As Boolean

Function IndexOf(things() As Thing, name As String) As Integer
  Dim i As Integer
  For i = 0 To Ubound(things)
    If things(i).name = name Then
      Return i
    End If
  Next
  Return -1
End Function

Function CanSee() As Boolean
  If here.isDark Then
    Return lamp.isLit
  End If
  Return True
End Function

Sub Look()
  Dim item As Thing
  Dim way As Door
  Dim ways As String

  Print ""
  If Not CanSee() Then
    Print "It is pitch dark. You can feel the way up."
  Else
    Print Uppercase(here.name)
    Print here.text
    For Each item In here.things
      Print "There is a " + item.name + " here."
    Next
    For Each way In here.doors
      ways = ways + " " + way.direction
    Next
    Print "You can go:" + ways + "."
  End If
End Sub

Sub Go(direction As String)
  Dim way As Door
  way = here.FindDoor(direction)
  If way = Nil Then
    Print "You can't go there."
  ElseIf way.isLocked Then
    Print "The door is locked."
  Else
    here = way.target
    Look
  End If
End Sub

Sub Take(name As String)
  Dim i As Integer
  i = IndexOf(here.things, name)
  If i < 0 Or Not CanSee() Then
    Print "You see no " + name + " here."
  Else
    bag.Append here.things(i)
    here.things.Remove i
    Print "Taken."
  End If
End Sub

Sub Drop(name As String)
  Dim i As Integer
  i = IndexOf(bag, name)
  If i < 0 Then
    Print "You don't have that."
  Else
    here.things.Append bag(i)
    bag.Remove i
    Print "Dropped."
  End If
End Sub

Sub ListBag()
  Dim item As Thing
  If Ubound(bag) < 0 Then
    Print "Your hands are empty."
  End If
  For Each item In bag
    Print "A " + item.name + ": " + item.text
  Next
End Sub

Sub Use(name As String)
  Dim i As Integer
  i = IndexOf(bag, name)
  If i < 0 Then
    Print "You don't have that."
  Else
    bag(i).Use
  End If
End Sub

// ---- Things that do something

Class Lantern
  Inherits Thing
  Dim isLit As Boolean

  Sub Use()
    isLit = Not isLit
    If isLit Then
      Print "The lantern burns with a small, steady flame."
    Else
      Print "You put the lantern out."
    End If
    If here.isDark Then
      Look
    End If
  End Sub
End Class

Class Key
  Inherits Thing

  Sub Use()
    Dim way As Door
    For Each way In here.doors
      If way.isLocked Then
        way.isLocked = False
        Print "The lock gives way, and the door is open: " + way.direction
      End If
    Next
  End Sub
End Class

Class Oil
  Inherits Thing

  Sub Use()
    If here <> lampRoom Then
      Print "The lamp that needs it isn't here."
    ElseIf Not lamp.isLit Then
      Print "You fill the great lamp. Now you need a flame."
    Else
      Print "You fill the great lamp and light it at your lantern. Far out, a ship turns away"
      Print "from the rocks. You have saved it!"
      isOver = True
    End If
  End Sub
End Class

// ---- The commands

Sub Obey(command As String)
  Dim verb, noun As String
  verb = NthField(command, " ", 1)
  noun = Trim(Mid(command, Len(verb) + 1))
  Select Case verb
  Case "look"
    Look
  Case "take"
    Take noun
  Case "drop"
    Drop noun
  Case "use"
    Use noun
  Case "bag"
    ListBag
  Case "go"
    Go noun
  Case "quit"
    isOver = True
  Case "help"
    Print "look, go, take, drop, use, bag, quit. A direction alone will do as well: north"
  Else
    If here.FindDoor(verb) = Nil Then
      Print "I don't know how to " + verb + ". Try help."
    Else
      Go verb
    End If
  End Select
End Sub

// ---- The world

Dim beach, cottage, cellar As Place
Dim command As String

beach = New Place("The beach", "Waves break on the shore. It is getting dark, and the lighthouse is dark, too.")
cottage = New Place("The keeper's cottage", "Nobody has lived here for weeks. A hatch leads down.")
cellar = New Place("The cellar", "Barrels, ropes and spiders.")
tower = New Place("The tower", "Stairs wind up along the wall.")
lampRoom = New Place("The lamp room", "The great lamp is empty and cold. On the horizon you see a ship.")

beach.Connect "north", cottage, "south"
cottage.Connect "down", cellar, "up"
cottage.Connect "east", tower, "west"
tower.Connect "up", lampRoom, "down"
cottage.FindDoor("east").isLocked = True
cellar.isDark = True

lamp = New Lantern("lantern", "it has seen many storms.")
beach.things.Append New Thing("shell", "you can hear the sea in it.")
cottage.things.Append lamp
cellar.things.Append New Key("key", "heavy and rusty.")
cellar.things.Append New Oil("can", "full of lamp oil.")

Print "A storm is coming, and the lighthouse of your island is dark. Type help if you need it."
here = beach
Look
While Not isOver
  command = Trim(Input("> "))
  If command = "" Then
    command = "quit"
  End If
  Obey command
Wend
