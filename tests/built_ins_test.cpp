// Every function of the library must take whatever a script can give it. One program calls each of
// them with all combinations of extreme values; checked builds notice what goes wrong inside.

#include "script/runtime/built_ins.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/locale_profile.h"
#include "script/base/check.h"
#include "script/engine/script_engine.h"
#include "script/runtime/floating_point_modes.h"

namespace {

// The variables that hold the values for each type of the functions' table.
constexpr const char* kValues = R"(
Class Thing
End Class

Dim b(1) As Boolean
Dim i(8) As Integer
Dim d(12) As Double
Dim s(9) As String
Dim c(2) As Color
Dim o(1) As Object
Dim v(20) As Variant
Dim a() As Integer
Dim n0, n1, n2 As Integer
Dim zero As Double

Sub Fill()
  Dim n As Integer
  b(1) = True
  i(1) = 1
  i(2) = -1
  i(3) = 2
  i(4) = 255
  i(5) = 2147483647
  i(6) = -2147483647
  i(7) = i(6) - 1
  i(8) = 65536
  d(1) = 1
  d(2) = -1
  d(3) = 0.5
  d(4) = 1e308
  d(5) = -1e308
  d(6) = 5e-324
  d(7) = 1 / zero
  d(8) = -1 / zero
  d(9) = zero / zero
  d(10) = 2147483648
  d(11) = -2147483649
  d(12) = -1 / d(7)
  s(1) = "a"
  s(2) = "A, a, B"
  s(3) = Chr(0)
  s(4) = "x" + Chr(0) + "a" + Chr(255)
  s(5) = "&hFFFFFFFFFF"
  s(6) = "-12.5e999"
  s(7) = "#,##0.00e+;(%0);\"
  s(8) = "  "
  s(9) = "0"
  For n = 1 To 12
    s(9) = s(9) + s(9)
  Next
  c(1) = RGB(255, 255, 255)
  c(2) = RGB(1, 2, 3)
  o(1) = New Thing
  For n = 1 To 5
    v(n) = i(n + 2)
    v(n + 5) = d(n + 4)
    v(n + 10) = s(n + 1)
  Next
  v(16) = True
  v(17) = c(1)
  v(18) = o(0)
  v(19) = o(1)
  v(20) = v(19)
End Sub
)";

// One letter stands for a type and is also the name of the array in kValues that holds its values.
// A letter without a case of its own counts as Object.
std::string TypeName(char type) {
  switch (type) {
    case 'b':
      return "Boolean";
    case 'i':
      return "Integer";
    case 'd':
      return "Double";
    case 's':
      return "String";
    case 'c':
      return "Color";
    case 'v':
      return "Variant";
    default:
      return "Object";
  }
}

// Kept apart because the procedures of all functions go before the first statement of the program.
struct Calls {
  std::string procedure;   // Sub Call7(n0 As Integer): result = Len(s(n0))
  std::string statements;  // For n0 = 0 To Ubound(s): Call7 n0
};

// The first letter of types is the result, with '-' for none, and the arguments begin at the
// third. With "sv" from there on, the procedure takes n0 and n1 and calls the function with s(n0)
// and v(n1), and two nested loops run through both arrays.
Calls MakeCalls(const BuiltInFunction& function, const std::string& name) {
  const std::string types = function.types;
  std::string parameters;
  std::string indexes;
  std::string arguments;
  std::string loops;
  std::string ends;
  for (std::size_t i = 2; i < types.size(); i++) {
    const std::string index = "n" + std::to_string(i - 2);
    const std::string comma = i > 2 ? ", " : "";
    const std::string array(1, types[i]);
    parameters += comma + index + " As Integer";
    indexes += comma + index;
    // An array goes in whole, the other arguments as one element each.
    arguments += comma + (array == "a" ? "a" : array + "(" + index + ")");
    // Fill sets elements from 1 on, so element 0 brings in the value that a variable has before it
    // is assigned.
    loops += "For " + index + " = 0 To Ubound(" + array + ")\n";
    ends += "Next\n";
  }
  const std::string call = std::string(function.scriptName) + "(" + arguments + ")\n";
  const std::string body =
      types[0] == '-' ? call : "Dim result As " + TypeName(types[0]) + "\nresult = " + call;
  // The Exception part takes what the function raises, so a refused value ends one call and the
  // loops go on.
  return {"Sub " + name + "(" + parameters + ")\n" + body + "Exception\nEnd Sub\n",
          loops + name + " " + indexes + "\n" + ends};
}

class SilentEngine : public ScriptEngine {
 public:
  void CompilerError(std::uint8_t number, std::int32_t line) override {
    ADD_FAILURE() << "error " << static_cast<int>(number) << " in line " << line + 1;
  }
  // Errors at run time are an expected answer to extreme values, unlike errors of the compiler.
  void RuntimeError(std::uint8_t, std::int32_t) override {}
  void Print(const char* text, std::int32_t length) override {
    last.assign(text, length);
    modes = GetFloatingPointModes();
  }

  std::string last;
  FloatingPointModes modes = {};
};

void CallAllFunctions() {
  std::string declarations = kValues;
  std::string statements = "Fill\n";
  for (const BuiltInFunction& function : GetBuiltInFunctions()) {
    if (!function.scriptName) continue;
    // The statements grow with each function, so their length makes a new name each time: "Fill"
    // and its line end give Call5 first.
    const Calls calls = MakeCalls(function, "Call" + std::to_string(statements.size()));
    declarations += calls.procedure;
    statements += calls.statements;
  }
  SilentEngine engine;
  const std::string source = declarations + statements + "Print \"end\"";
  engine.SetSource(source);
  engine.Run();
  // Only a program that got through all calls prints this.
  EXPECT_EQ(engine.last, "end");
  EXPECT_EQ(CountFailedAssertions(), 0u);
  // Compiler errors name lines of this generated text.
  if (testing::Test::HasFailure()) std::cout << source;
}

TEST(BuiltInsTest, TakeAnyArguments) {
  CallAllFunctions();
}

TEST(BuiltInsTest, TakeAnyArgumentsInADoubleByteCodePage) {
  const platform::LocaleProfile old = platform::GetLocaleProfile();
  platform::CodePage page = platform::kWesternCodePage;
  page.isDoubleByte = true;
  // These characters occur in the strings of Fill, so "a" becomes a lead byte with nothing behind
  // it, and s(9) a row of 4096 lead bytes.
  for (const char lead : {'a', 'x', '0', ',', '#', '\xFF'}) {
    page.isLeadByte[static_cast<std::uint8_t>(lead)] = true;
  }
  platform::LocaleProfile profile = old;
  profile.codePage = &page;
  platform::SetLocaleProfile(profile);
  CallAllFunctions();
  // The profile points to the local page, so the old one must be back before this function ends.
  platform::SetLocaleProfile(old);
}

TEST(BuiltInsTest, ReachTheHostInItsOwnModes) {
  constexpr FloatingPointModes kHostModes = {0x037F, 0x9FC0};
  SilentEngine engine;
  engine.SetSource("Print \"end\"");
  const FloatingPointScope modes(kHostModes);
  engine.Run();
  // These were noted inside Print, while the script was running, not after Run.
  EXPECT_EQ(engine.modes.x87, kHostModes.x87);
  EXPECT_EQ(engine.modes.sse, kHostModes.sse);
}

class StackTestingEngine : public SilentEngine {
 public:
  void RuntimeError(std::uint8_t, std::int32_t) override {
    errors++;
    // A function that finds an aligned stack pushes its return address and ebp.
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) % 16, 8u);
  }

  int errors = 0;
};

// Programs align theirs to 4 bytes only: each argument moves it. No text can be as long as those
// that they want here.
TEST(BuiltInsTest, ReachTheHostWithAnAlignedStack) {
  // None to three arguments of 4 bytes give all four places that a stack can have within 16 bytes.
  // Replacing each of 65536 letters by 65536 would take 2 to the 32nd characters, so each of the
  // four calls fails and reaches RuntimeError.
  StackTestingEngine engine;
  engine.SetSource(R"(
Dim text As String
Sub With0()
  text = ReplaceAll(text, "a", text)
Exception
End Sub
Sub With1(a As Integer)
  With0
End Sub
Sub With2(a As Integer, b As Integer)
  With0
End Sub
Sub With3(a As Integer, b As Integer, c As Integer)
  With0
End Sub
text = "a"
While Len(text) < 65536
  text = text + text
Wend
With0
With1 1
With2 1, 2
With3 1, 2, 3
Print Str(Len(text)))");
  engine.Run();
  EXPECT_EQ(engine.errors, 4);
  // The failed assignments leave the text as it was.
  EXPECT_EQ(engine.last, "65536");
}

}  // namespace
