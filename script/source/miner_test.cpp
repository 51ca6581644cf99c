/*
 * Writes small programs as text, has the miner read them, and compares the declarations it found
 * with a compact printed form. Mine fills a new module; Functions and Layout turn its functions or
 * one class into text by way of the Describe overloads, which build on each other from types up to
 * whole functions. The expected strings therefore depend on the miner's name mangling as well as
 * on the notation made here. Host declarations go through their own two parsers, without a module.
 * Behind each test the fixture also checks that no assertion has failed on the way.
 */
#include "script/source/miner.h"

#include <gtest/gtest.h>

#include <sstream>

#include "script/base/check.h"

namespace {

// The table is indexed by the number of the TypeKind, so it must follow the order of that enum. An
// array shows its element type and dimension count, such as Foo(1), and a class name takes the
// place of the word Object.
std::string Describe(const TypeDescriptor& type) {
  const char* const names[] = {"None",  "Boolean", "Integer", "Single",  "Double",        "String",
                               "Color", "Object",  "",        "Address", "ClassReference"};
  std::string text =
      names[static_cast<int>(type.Is(TypeKind::kArray) ? type.elementKind : type.ValueKind())];
  if (!type.GetClassName().IsEmpty()) text = type.GetClassName().View();
  if (type.Is(TypeKind::kArray)) text += "(" + std::to_string(type.dimensionCount) + ")";
  if (type.Is(TypeKind::kByRef)) text = "ByRef " + text;
  return text;
}

// Nothing for public, a minus for private, # for the rest, which is kOwn here. Protected members
// print a minus too, since the miner stores them as private. A hidden event field has a # in its
// name already, hence ##w.
const char* Describe(Visibility visibility) {
  return visibility == Visibility::kPublic ? "" : visibility == Visibility::kPrivate ? "-" : "#";
}

// F%i(x Integer = 5) String
std::string Describe(const FunctionInfo& function) {
  std::string text = Describe(function.visibility) + std::string(function.GetName().View()) + "(";
  for (const SmartRef<ParameterInfo>& parameter : function.GetParameters()) {
    // The text ends with the opening bracket only before the first parameter, so that one gets no
    // comma.
    if (!text.ends_with('(')) text += ", ";
    text += std::string(parameter->GetName().View()) + " " + Describe(parameter->GetType());
    if (parameter->mode == ParameterMode::kOptional) {
      text += " = " + std::string(parameter->GetValue().ToString(parameter->GetType()).View());
    }
  }
  text += ")";
  if (!function.GetType().Is(TypeKind::kNone)) text += " " + Describe(function.GetType());
  return text;
}

class MinerTest : public testing::Test {
 protected:
  // Runs after the test's body, when its local modules are gone, so a failed assertion while they
  // are destroyed counts as well.
  ~MinerTest() override { EXPECT_EQ(CountFailedAssertions(), mFailedAssertions); }

  // The module starts out empty, without the built-in declarations, so a class such as Foo is
  // unknown unless the text declares it.
  SmartRef<ModuleInfo> Mine(const std::string& text) {
    auto module = MakeRef<ModuleInfo>();
    MineDeclarations(text.c_str(), *module);
    return module;
  }
  std::string Functions(const std::string& text) {
    const SmartRef<ModuleInfo> module = Mine(text);
    std::string functions;
    for (const FunctionRef& function : module->GetFunctions()) {
      functions += (functions.empty() ? "" : "; ") + Describe(*function);
    }
    return functions;
  }
  // Fields at their offsets, methods and events at their slots.
  std::string Layout(const ModuleInfo& module, const char* className) {
    const ClassRef info = module.FindClass(className);
    if (!info) return "no class";
    std::ostringstream text;
    for (const SmartRef<VariableInfo>& field : info->GetFields()) {
      text << field->offset << " " << Describe(field->visibility) << field->GetName().View() << " "
           << Describe(field->GetType()) << "; ";
    }
    text << "size " << info->dataSize;
    for (const FunctionRef& method : info->GetMethods()) {
      // Leaves out __Lookup, which has no virtual call kind.
      if (method->callKind == CallKind::kVirtual) {
        text << "; " << method->slot << " " << Describe(*method);
      }
    }
    for (const FunctionRef& event : info->GetEvents()) {
      text << "; event " << event->slot << " " << Describe(*event);
    }
    return text.str();
  }

 private:
  // The count at the start of the test, so that failures in earlier tests don't count against this
  // one.
  const std::uint32_t mFailedAssertions = CountFailedAssertions();
};

// Behind the % stands a code for each typed parameter. ByRef leaves no trace there, and a
// parameter without a type adds nothing, so F(a, b As Integer) is F%i. A default value is cut to
// the type, 2.7 to 2 for an Integer; one that doesn't fit, such as a string for an Integer, is
// dropped and the parameter stays a required one.
TEST_F(MinerTest, Headers) {
  const std::pair<const char*, const char*> cases[] = {
      {"Sub F()", "F()"},
      {"Function F() As Foo", "F() Foo"},
      {"Sub F(x As Integer, ByVal s As String, ByRef y As Double)",
       "F%isd(x Integer, s String, y ByRef Double)"},
      {"Sub F(ByRef o As Foo, a() As Foo, b() As Object)",
       "F%o<Foo>Ao<Foo>Ao<Object>(o ByRef Foo, a Foo(1), b Object(1))"},
      {"Sub F(i As Integer = -5, j As Integer = 2.7, d As Double = 3, f As Single = -.5)",
       "F%iidf(i Integer = -5, j Integer = 2, d Double = 3, f Single = -0.5)"},
      {"Sub F(b As Boolean = True, s As String = \"),\", c As Color = 1, x As Integer = \"\")",
       "F%bsci(b Boolean = True, s String = \"),\", c Color, x Integer)"},
      {"Sub F(a, b As Integer)", "F%i(a None, b Integer)"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Functions(text), expected) << text;
}

TEST_F(MinerTest, BodiesArePassedOver) {
  // The first two End Sub don't end F: one lies in a string that runs over three lines, the other
  // in a comment. End If and a bare End are passed over.
  EXPECT_EQ(
      Functions("x = 1\nSub F()\nIf a Then\nEnd If\nEnd\ns = \"\nEnd Sub\n\"\n' \" End Sub\n"
                "End Sub\nFunction G() As Integer\nSelect Case 1\nEnd Select\nEnd Function\n"),
      "F(); G() Integer");
  // Without its own end, it goes on to the next declaration, or to the end of what is around it.
  EXPECT_EQ(Functions("Module M\nSub F()\nIf a Then\nPrivate Sub G()\nEnd Function\n"
                      "Function H() As Integer\nEnd Module\nSub I()\nSub J()\n"),
            "M.F(); M.H() Integer; I(); J()");
  // Without its end, a block goes on to that of the text.
  for (const char* const text :
       {"Sub", "Sub F(", "Sub F(x As", "Function F(x =", "Class", "Class C\n(",
        "Class C\nWithEvents w(", "Module", "Interface I\nSub", "End"}) {
    // The result doesn't matter. The texts break off inside headers, brackets and blocks, where
    // the loops must stop at the end of the text too, and the fixture sees whether an assertion
    // failed.
    Mine(text);
  }
}

TEST_F(MinerTest, Modules) {
  const SmartRef<ModuleInfo> module = Mine(
      "Module M\nDim a, b(2, 3) As Integer, c As Foo\nPrivate d As Double\nSub F(x As Integer)\n"
      "End Sub\nProtected Sub G()\nEnd Sub\nEnd Module\nSub H()\nEnd Sub\n");
  // F and H. The program takes over only a module's public functions, and G is Protected.
  ASSERT_EQ(module->GetFunctions().Count(), 2);
  EXPECT_EQ(Describe(*module->GetFunctions()[0]), "M.F%i(x Integer)");
  const SmartRef<ModuleInfo> inner = module->FindModule("m");
  ASSERT_TRUE(inner);
  EXPECT_EQ(Describe(*inner->GetFunctions()[1]), "-M.G()");
  std::string variables;
  for (const SmartRef<VariableInfo>& variable : inner->GetVariables()) {
    variables += Describe(variable->GetType()) + " ";
  }
  // The first As gives its type to both a and b, and the one comma in b(2, 3) makes two
  // dimensions.
  EXPECT_EQ(variables, "Integer Integer(2) Foo Double ");
}

TEST_F(MinerTest, ClassMembers) {
  const SmartRef<ModuleInfo> module = Mine(
      "Class C\nDim a As Integer\nProtected b, d As Double\nImplements I\n"
      "Private WithEvents w As Foo\nNew Event Changed(v As Integer) As Boolean\n"
      "Private Sub Hide()\nEnd Sub\nSub Show() Handles Event\nEnd Sub\n"
      "Sub Click(v As Integer) Handles w.Action\nEnd Sub\nEnd Class\n");
  EXPECT_EQ(
      Layout(*module, "c"),
      "0 a Integer; 4 -b Double; 12 -d Double; 20 I.__altBase ByRef None; "
      "24 I.__interfaceVtable ByRef None; 28 I.__interfaceClassPtr ByRef None; 32 ##w Foo; size "
      "36; "
      "0 -C.w%o<C>(self C) Foo; 1 -C.w%o<C>o<Foo>(self C, value Foo); 2 -C.Hide%o<C>(self C); "
      "3 C.Show%o<C>(self C); 4 C.w#Action(self C, v Integer); "
      "event 0 #Changed%i(me C, v Integer) Boolean");
  const ClassRef info = module->FindClass("C");
  EXPECT_EQ(Describe(*info->GetMethods().Top()), "#C.__Lookup() ClassReference");
  EXPECT_TRUE(info->ContainsName("W"));
  std::string bindings;
  for (const auto& [event, handler, source] : info->GetBindings()) {
    for (const ScriptString& part : {event, handler, source}) {
      bindings += std::string(part.View()) + ",";
    }
  }
  // Each binding is event, handler, source. Handles Event has no source and takes the method's own
  // name for the event, which leaves the third part empty.
  EXPECT_EQ(bindings, "Show,C.Show%o<C>,,Action,C.w#Action,w,");
}

// In whatever order the classes stand.
TEST_F(MinerTest, Inheritance) {
  const char* const base =
      "Class A\nx As Double\nPrivate y As Integer\nWithEvents w As A\n"
      "New Event E()\nSub F()\nEnd Sub\nSub F(v As Integer)\nEnd Sub\n"
      "Function G() As A\nEnd Function\nEnd Class\n";
  // f(v As Integer) replaces the F of A with the same parameters, whatever the case, and keeps
  // slot 3. F(v As String) has no counterpart there and gets the new slot 6. G may keep slot 4
  // because a C is also an A.
  const char* const middle =
      "Class B\nInherits A\nz As Integer\nNew Event E2()\nSub H()\nEnd Sub\n"
      "Sub f(v As Integer)\nEnd Sub\nFunction G() As C\nEnd Function\n"
      "Sub F(v As String)\nEnd Sub\nEnd Class\n";
  const char* const last =
      "Class C\nInherits b\nSub H()\nEnd Sub\nFunction G() As A\n"
      "End Function\nEnd Class\n";
  // In the second text the subclasses come first, so offsets and slots can be settled only once
  // the whole program has been read.
  for (const std::string& text :
       {std::string(base) + middle + last, std::string(last) + middle + base}) {
    const SmartRef<ModuleInfo> module = Mine(text);
    // Own members come first, then the inherited ones that weren't replaced. The hidden field of w
    // isn't listed, but it keeps its place: y ends at 12, w takes 4 bytes, and z begins at 16.
    EXPECT_EQ(Layout(*module, "B"),
              "16 z Integer; 0 x Double; 8 -y Integer; size 20; 5 B.H%o<B>(self B); "
              "3 B.f%o<B>i(self B, v Integer); 4 B.G%o<B>(self B) C; "
              "6 B.F%o<B>s(self B, v String); 0 A.w%o<A>(self A) A; "
              "1 A.w%o<A>o<A>(self A, value A); 2 A.F%o<A>(self A); event 1 #E2(me B)");
    // Its G gives less than that of B, whose callers expect a C.
    EXPECT_EQ(Layout(*module, "C"),
              "16 z Integer; 0 x Double; 8 -y Integer; size 20; 5 C.H%o<C>(self C); "
              "7 C.G%o<C>(self C) A; 3 B.f%o<B>i(self B, v Integer); 4 B.G%o<B>(self B) C; "
              "6 B.F%o<B>s(self B, v String); 0 A.w%o<A>(self A) A; "
              "1 A.w%o<A>o<A>(self A, value A); 2 A.F%o<A>(self A)");
  }
}

TEST_F(MinerTest, InheritanceInACircleOpensAtTheFirstClass) {
  const SmartRef<ModuleInfo> module = Mine(
      "Class X\nInherits B\nEnd Class\nClass A\nInherits C\nInherits X\nEnd Class\n"
      "Class B\nInherits A\nEnd Class\nClass C\nInherits B\nEnd Class\n"
      "Class D\nInherits D\nEnd Class\nClass E\nInherits Unknown\nEnd Class\n");
  std::string superclasses;
  for (const ClassRef& info : module->GetClasses()) {
    const ClassRef& superclass = info->GetSuperclass();
    superclasses += superclass ? superclass->GetName().View() : "-";
  }
  // One character for each of X, A, B, C, D and E. A goes to C, as only its first Inherits counts,
  // C to B and B to A, so the link of A is cut. X stands earlier but only leads into the circle,
  // and keeps B. D inherits itself and E an unknown class, so neither has a superclass.
  EXPECT_EQ(superclasses, "B-AB--");
}

TEST_F(MinerTest, EndlessInheritanceEnds) {
  std::string text;
  for (int i = 0; i < 3000; i++) {
    text += "Class C" + std::to_string(i) + "\nInherits C" + std::to_string(i + 1) + "\nSub F" +
            std::to_string(i) + "()\nEnd Sub\nEnd Class\n";
  }
  // Each class names the next one as its superclass, up to C3000, which doesn't exist. However
  // long the chain, the classes themselves must stay in the module.
  EXPECT_EQ(Mine(text)->GetClasses().Count(), 3000);

  // Each class needs code for each interface that it has inherited.
  text = "Class Base\n";
  for (int i = 0; i < 1000; i++) text += "Implements I" + std::to_string(i) + "\n";
  text += "End Class\n";
  for (int i = 0; i < 200; i++) {
    text += "Class C" + std::to_string(i) + "\nInherits Base\nEnd Class\n";
  }
  const SmartRef<ModuleInfo> module = Mine(text);
  // With 1000 interfaces in Base, 200 subclasses would need 200000 such pieces of code. The first
  // class still gets its superclass, the last one goes without.
  EXPECT_TRUE(module->FindClass("C0")->GetSuperclass());
  EXPECT_FALSE(module->FindClass("C199")->GetSuperclass());
}

TEST_F(MinerTest, HostDeclarations) {
  // A private method prints #, not the minus of a private property: the two parsers store
  // different visibilities. Sub Beep shows that the brackets may be missing.
  const std::pair<const char*, const char*> methods[] = {
      {"Sub Beep()", "Beep()"},
      {"Sub Beep", "Beep()"},
      {"Private Function Count() As Integer", "#Count() Integer"},
      {"Public Sub Log(msg As String)", "Log%s(msg String)"},
      {"Shared Sub X()", ""},
      {"Event E()", ""},
      {"", ""},
  };
  for (const auto& [text, expected] : methods) {
    const FunctionRef method = ParseHostMethodDeclaration(text);
    EXPECT_EQ(method ? Describe(*method) : "", expected) << text;
  }
  // Only the first variable is returned, A of A, B. Name has no As and so no type, which gives an
  // empty handle.
  const std::pair<const char*, const char*> properties[] = {
      {"Count As Integer", "Count Integer"},
      {"Private Count As Integer", "-Count Integer"},
      {"Dim A, B As Integer", "A Integer"},
      {"Values(5) As Foo", "Values Foo(1)"},
      {"Name", ""},
      {"", ""},
  };
  for (const auto& [text, expected] : properties) {
    const SmartRef<VariableInfo> property = ParseHostPropertyDeclaration(text);
    EXPECT_EQ(property ? Describe(property->visibility) + std::string(property->GetName().View()) +
                             " " + Describe(property->GetType())
                       : "",
              expected)
        << text;
  }
}

}  // namespace
