/*
 * Runs short program texts through the lexer and yyparse and compares what the parser asked its
 * translators for with an expected text. The translators only record their calls, so a case shows
 * grouping, order and left-out parts rather than generated code. Parse makes a new context for
 * each text, points the lexer at it, runs the parser and returns either RecordedProgram or the
 * errors gathered in the context. The lexer and RecordedProgram are global, so texts have to be
 * parsed one after another.
 */
#include "script/source/parser.h"

#include <gtest/gtest.h>

#include "grammar/recorded_translators.h"
#include "script/ir/source_context.h"
#include "script/source/lexer.h"

namespace {

// What the text becomes, or its errors as "error <number> line <line>".
std::string Parse(const std::string& text) {
  SrcContext context;
  context.programModule = MakeRef<ModuleInfo>();
  BeginParse(context);
  // The lexer keeps this pointer and reads through it during yyparse, so the text must outlive
  // that call. The reset also puts the line number back to 0.
  ResetLexer(text.c_str());
  // Otherwise a parse that returned 0 without reaching FinishProgram would show the text of the
  // case before.
  RecordedProgram.clear();
  const int result = yyparse();
  if (context.errors.IsEmpty()) return result ? "no error, but no program" : RecordedProgram;
  std::string errors;
  for (const auto& [number, line] : context.errors) {
    errors += (errors.empty() ? "error " : ", ") + std::to_string(number) + " line " +
              std::to_string(line);
  }
  return errors;
}

TEST(ParserTest, Expressions) {
  const std::pair<const char*, const char*> cases[] = {
      {"a Or b And c", "((a Or b) And c)"},
      {"a And b = c + d * -e", "(a And (b = (c + (d * -e))))"},
      {"1 - 2 - 3", "((1 - 2) - 3)"},
      {"7 Mod 4 * 2 \\ 3 / 5", "((((7 Mod 4) * 2) \\ 3) / 5)"},
      {"-a * b", "(-a * b)"},
      {"Not a = b", "(Not a = b)"},
      {"a + b IsA C", "(a + (b IsA C))"},
      {"Not x IsA Object", "Not (x IsA -)"},
      {"a.b.c(1, 2).d()", "a.b.c([1, 2]).d"},
      {"New Foo(1)", "New Foo(1)"},
      {"Class Foo", "Class Foo"},
      {"Super.Init(Self, Me, Nil)", "Super.Init([Self, Me, ])"},
      {"()", "[]"},
      {"f(())", "f([[]])"},
      {"(a)", "a"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(Parse("Return " + std::string(text) + "\n"), "{return " + std::string(expected) + "}")
        << text;
  }
}

// In a(i).b = y = 1 the lexer makes the first = an ASSIGN and leaves the second a comparison,
// hence the value (y = 1). A missing part prints as "-", which keeps the others in their places.
TEST(ParserTest, Statements) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "-"},
      {"x = 1\nx(1) = 2\na(i).b = y = 1\nMe.x = 3\n",
       "{let x - 1; let x 1 2; let a(i) b - (y = 1); let Me x - 3}"},
      {"Foo\nFoo 1, 2\nFoo(1, 2)\nFoo (1), 2\nFoo ()\na.Foo ()\n",
       "{call Foo -; call Foo [1, 2]; call Foo [1, 2]; call Foo [1, 2]; call Foo -; "
       "call a Foo -}"},
      {"If (a + b) = c Then\nx = 1\nElseIf d Then\nElse\ny = 2\nEnd\n",
       "{if ((a + b) = c) {let x - 1} {elseif d -} {let y - 2}}"},
      {"Select Case a\nCase 1\nx = 1\nElse\ny = 2\nEnd Select\n",
       "{end {select a} {case 1 {let x - 1}} {let y - 2}}"},
      {"For i = 1 To 9 Step 2\nNext\nFor i = 9 DownTo 1\nExit\nNext\nFor Each e In a\nNext\n",
       "{for i 1 9 2 -; for down i 9 1 - {exit}; each e a -}"},
      {"While a\nWend\nDo Until a\nLoop Until b\nDo\nLoop\n", "{while a -; do a - b; do - - -}"},
      {"x:\nGoTo x\nRaise e\nRedim a(1)\nDebugPrint 1\n",
       "{label x; goto x; raise e; redim a 1; debug 1}"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Parse(text), expected) << text;
}

// In a Dim, bounds follow their name in one flat list, and empty parentheses count as the bound
// -1, so c() gives c, -1. The final "-" stands for the program's statements, which these texts
// don't have.
TEST(ParserTest, Declarations) {
  const std::pair<const char*, const char*> cases[] = {
      {"Dim a, b(3, 4) As Integer, s As String\nDim c(), d(-1) As Integer\n",
       "[{dim [a, b, 3, 4] Integer; dim s String}, {dim [c, -1, d, -1] Integer}] -"},
      {"Sub F(a As Integer, ByVal b As Integer = -2, ByRef c As String, d() As Integer)\n"
       "Dim x As Integer\nConst k = 1\nDim y As Integer\nx = 1\nCatch\nx = 2\nCatch e\nx = 3\n"
       "Exception e As C\nEnd Sub\n",
       "{procedure F [a, b, -2, c, d] - {dim x Integer; dim y Integer} {let x - 1} "
       "{catch - - {let x - 2}; catch e - {let x - 3}; catch e C -}} -"},
      {"Class C\nInherits B\nImplements I\nPrivate Dim x As Integer\ny As Integer\n"
       "Private WithEvents w As C\nNew Event E(v As Integer) As Integer\n"
       "Protected Function F() As Integer Handles w.E\nReturn 1\nEnd Function\n"
       "Sub G() Handles Event\nEnd Sub\nEnd Class\n",
       "{class C [{implements I}, {dim x Integer}, {dim y Integer}, {withevents w C}, "
       "{procedure F - [{}, w, E] - {return 1} -}, {procedure G - - - - -}]} -"},
      {"Interface I\nSub A(x As Integer)\nFunction B() As Integer\nEnd Interface\n"
       "Module M\nDim x As Integer\nSub A()\nEnd Sub\nEnd Module\n",
       "[{interface I}, {module [{dim x Integer}, {procedure A - - - - -}]}] -"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Parse(text), expected) << text;
}

// Lines are counted from 0; what is translated behind a line end has the next line's number.
TEST(ParserTest, Errors) {
  const std::pair<const char*, const char*> cases[] = {
      // A parse ends at the first error.
      {"x = 1\n1 = x\ny = = 2\n", "error 5 line 1"},
      {"x = 1", "error 5 line 0"},
      {"x = 1\nDim a As Integer\n", "error 5 line 1"},
      {"x = 1\n)\n", "error 5 line 1"},
      {"x = bad + 1\nx = bad\n", "error 11 line 0"},
      {"x = bad\ny = )\n", "error 11 line 1"},
      {"x = f(bad, bad)\ny = bad\n", "error 11 line 0"},
      {"While a\nbad\nWend\ny = bad\n", "error 11 line 2"},
      // Each name stands for one thing.
      {"Class A\nEnd Class\nModule a\nEnd Module\nInterface A\nEnd Interface\n",
       "error 22 line 3, 22 line 5"},
      {"Sub F()\nEnd Sub\nSub F(x As Integer)\nEnd Sub\nSub f(y As Integer)\nEnd Sub\n",
       "error 22 line 5"},
      {"Class A\nSub F()\nEnd Sub\nEnd Class\nModule M\nSub F()\nEnd Sub\nEnd Module\n"
       "Sub F()\nEnd Sub\nClass B\nWithEvents F As A\nFunction F() As A\nEnd Function\n"
       "Sub F(x As A)\nEnd Sub\nEnd Class\n",
       "error 22 line 13, 22 line 15"},
      {"Module M\nWithEvents w As Object\nEnd Module\n", "error 30 line 2"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Parse(text), expected) << text;

  // Each of these is parsed by itself, because the first syntax error would hide those behind it.
  const char* const notAccepted[] = {
      "Next i",
      "Exit For",
      "Do While c",
      "If c Then x = 1",
      "Return",
      "x: y = 1",
      "x = 2 ^ 3",
      "Try",
      "a(1) 2",
      "#if x",
      "Sub Main",
      "x = \"a\" & b",
      "Static x",
      "Dim a(1, -2) As Integer",
      "Const c = 1 + 1",
      "Class A\nConst c = 1\nEnd Class",
      "Select Case a\nCase Else\nEnd Select",
  };
  for (const char* const text : notAccepted) {
    EXPECT_TRUE(Parse(std::string(text) + "\n").starts_with("error 5")) << text;
  }
}

// Parentheses 9000 deep still parse, but 18000 end in error 1, as do 5000 open loops. For the
// loops only the start is compared, which leaves open the line where the limit is met.
TEST(ParserTest, NestingEndsInAnError) {
  const std::string open(9000, '(');
  EXPECT_EQ(Parse("Return " + open + "1" + std::string(9000, ')') + "\n"), "{return 1}");
  EXPECT_EQ(Parse("Return " + open + open), "error 1 line 0");
  std::string loops;
  for (int i = 0; i < 5000; i++) loops += "While a\n";
  EXPECT_TRUE(Parse(loops).starts_with("error 1"));
}

}  // namespace
