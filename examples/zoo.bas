// Classes, an interface, inheritance, events and exceptions in one small world.

Interface Describable
  Function Describe() As String
End Interface

Class Animal
  Implements Describable
  Dim Name As String
  Dim Hunger As Integer
  New Event Hungry(amount As Integer)

  Sub Animal(theName As String)
    Name = theName
  End Sub

  Function Sound() As String
    Return "..."
  End Function

  Function Describe() As String
    Return Name + " says " + Sound()
  End Function

  Sub PassTime(hours As Integer)
    Hunger = Hunger + hours
    If Hunger > 5 Then
      Hungry Hunger
    End If
  End Sub
End Class

Class Lion
  Inherits Animal

  Sub Lion(theName As String)
    Name = theName
  End Sub

  Function Sound() As String
    Return "Roar!"
  End Function
End Class

Class EmptyLarderException
  Inherits RuntimeException
End Class

Class Keeper
  WithEvents Ward As Animal
  Dim Meat As Integer

  Sub Feed(amount As Integer) Handles Ward.Hungry
    If amount > Meat Then
      Raise New EmptyLarderException
    End If
    Meat = Meat - amount
    Me.Hunger = 0
    Print "The keeper feeds " + Me.Name + "; " + Str(Meat) + " kg of meat are left."
  End Sub
End Class

Sub SpendDays(beast As Animal, days As Integer)
  Dim day As Integer
  For day = 1 To days
    Print "Day " + Str(day)
    beast.PassTime 8
  Next

Exception problem As EmptyLarderException
  Print "There is no meat left. The zoo closes."
End Sub

Dim leo As Lion
Dim eve As Keeper
Dim thing As Describable

leo = New Lion("Leo")
eve = New Keeper
eve.Meat = 20
eve.Ward = leo

thing = Describable(leo)
Print thing.Describe
SpendDays leo, 5
