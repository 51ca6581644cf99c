/*
 * Turns the tree of a program into source text for the script engine. One pass appends line after
 * line: the global variables and arrays, the classes, the numbered procedures, and last the
 * statements of main, which stand outside of any procedure. Statements become lines of their own,
 * while expressions are put together as strings that go into those lines. Local variables are
 * looked up by index in the procedure that is being written, so that has to be set before its
 * statements are.
 */
#include "random_programs/program.h"

namespace {

// Indexed by the enums, so the order has to stay that of the enumerators. The empty names stand
// for kNone, which has neither a declaration nor an array.
const char* const kTypeNames[] = {"", "Integer", "String", "Node"};
const char* const kArrayNames[] = {"", "numbers", "texts", "nodes"};
const char* const kClassNames[] = {"Node", "Leaf", "Bomb"};
const char* const kFieldNames[] = {"id", "text", "link"};
// The first entry keeps the others at their index; a clause for kAny is written as a bare
// Exception instead.
const char* const kFailureNames[] = {"RuntimeException", "NilObjectException",
                                     "OutOfBoundsException", "IllegalCastException", "Oops"};

template <class Enum>
int Index(Enum value) {
  return static_cast<int>(value);
}

class SourceWriter {
 public:
  explicit SourceWriter(const Program& program) : mProgram(program) {}

  // To be called once, since the text is appended to mText and not cleared first.
  std::string Write() {
    for (const Variable& global : mProgram.globals) Line("Dim " + Declaration(global));
    for (int type = 1; type <= 3; type++) {
      Line(std::string("Dim ") + kArrayNames[type] + "() As " + kTypeNames[type]);
    }
    WriteClasses();
    // The name comes from the position, and calls are written with the same number, so the order
    // of the procedures must not change here.
    for (std::size_t i = 0; i < mProgram.procedures.size(); i++) {
      WriteProcedure("P" + std::to_string(i), mProgram.procedures[i]);
    }
    // No Dim is written for variables of main, so its statements have to get by with global ones.
    mProcedure = &mProgram.main;
    WriteStatements(mProgram.main.statements);
    return mText;
  }

 private:
  // Indents just the start of the text. Texts with several lines bring the indentation of the
  // later ones along.
  void Line(const std::string& text) { mText += std::string(2 * mDepth, ' ') + text + "\n"; }

  static std::string Declaration(const Variable& variable) {
    return variable.name + " As " + kTypeNames[Index(variable.type)];
  }

  // Much of what the classes do is fixed text here and not in the tree. As the test compares the
  // output with that of Evaluate, a change to what is printed or counted here needs the same
  // change there.
  void WriteClasses() {
    Line("Class Oops\n  Inherits RuntimeException\nEnd Class");
    Line("Class Node\n  id As Integer\n  text As String\n  link As Node");
    Line("  Sub Node(number As Integer)\n    id = number\n    text = \"n\"\n  End Sub");
    // The 1 passes over Self, which is variable 0 of the method and of the destructor.
    WriteProcedure("Value", mProgram.method, 1);
    WriteHead("Sub ~Node()", mProgram.destructor, 1);
    // Stands before the check of the fuel, so the destructor prints even if there is none left.
    Line("Print \"~\" + Str(id Mod 1000)");
    // The statements can make and drop further nodes, whose destructors come here again. Taking
    // the fuel away first lets those see the lower number, which keeps the chain from going on for
    // ever.
    Line("If fuel > 0 Then\n  fuel = fuel - 1");
    WriteStatements(mProgram.destructor.statements);
    Line("End If");
    // The clause has to stand at the level of the Sub, not in the If. It takes what the statements
    // above raise, and is written in place of any clauses of the destructor's Procedure.
    mDepth = 0;
    Line("Exception\n  Print \"~failed\"\nEnd Sub\nEnd Class");
    Line("Class Leaf\n  Inherits Node\n  Sub Leaf(number As Integer)\n    id = number");
    Line("  End Sub\n  Sub ~Leaf()\n    Print \"leaf\"\n  End Sub\nEnd Class");
    Line("Class Bomb\n  Inherits Node\n  Sub Bomb(number As Integer)\n    id = number\n  End Sub");
    // The fuse is cleared before the exception is raised, so that one lit fuse makes one Bomb fail
    // and not all that follow.
    Line("  Sub ~Bomb()\n    If fuse = 1 Then\n      fuse = 0\n      Raise New Oops");
    Line("    End If\n  End Sub\nEnd Class");
  }

  // Makes the procedure the one in which Name looks up local variables, and leaves the depth at 1
  // for the statements. The callers set it back to 0.
  void WriteHead(const std::string& head, const Procedure& procedure, std::size_t firstLocal) {
    mProcedure = &procedure;
    Line(head);
    mDepth = 1;
    for (std::size_t i = firstLocal; i < procedure.variables.size(); i++) {
      Line("Dim " + Declaration(procedure.variables[i]));
    }
  }

  // Self isn't declared.
  void WriteProcedure(const std::string& name, const Procedure& procedure, std::size_t first = 0) {
    const std::string word = procedure.result == Type::kNone ? "Sub" : "Function";
    std::string head = word + " " + name + "(";
    // parameterCount includes Self. For a method with Self and one number it is 2, and the loop
    // from 1 writes one parameter.
    for (std::size_t i = first; i < procedure.parameterCount; i++) {
      const Variable& parameter = procedure.variables[i];
      head += (i > first ? ", " : "") + std::string(parameter.isByRef ? "ByRef " : "") +
              Declaration(parameter);
    }
    head += ")";
    if (word == "Function") head += std::string(" As ") + kTypeNames[Index(procedure.result)];
    // The parameters are declared in the head already, so the Dim lines begin after them.
    WriteHead(head, procedure, procedure.parameterCount);
    WriteStatements(procedure.statements);
    for (const Clause& clause : procedure.clauses) {
      mDepth = 0;
      // The clause is an element of the vector itself, so the difference of the addresses is its
      // index: the second clause gets caught1. The names differ even if two clauses follow each
      // other.
      const std::string caught = "caught" + std::to_string(&clause - procedure.clauses.data());
      Line(clause.taken == Failure::kAny
               ? "Exception"
               : "Catch " + caught + " As " + kFailureNames[Index(clause.taken)]);
      mDepth = 1;
      WriteStatements(clause.statements);
    }
    mDepth = 0;
    Line("End " + word);
  }

  void WriteStatements(const std::vector<Statement>& statements) {
    for (const Statement& statement : statements) WriteStatement(statement);
  }

  // Leaves the depth as it was, so blocks can be nested.
  void WriteBlock(const std::vector<Statement>& statements) {
    mDepth++;
    WriteStatements(statements);
    mDepth--;
  }

  void WriteStatement(const Statement& s) {
    // Looked up for all kinds of statement; those without an array have the default type, which is
    // a valid index.
    const std::string array = kArrayNames[Index(s.elementType)];
    // Makes the text when it is asked for. Statements without parts, such as kRaise, thus don't
    // reach into an empty vector.
    const auto part = [&](std::size_t i) { return Text(*s.parts[i]); };
    switch (s.kind) {
      case Statement::kAssign:
        return Line(Name(s.place) + " = " + part(0));
      case Statement::kAssignField:
        return Line(Name(s.place) + "." + kFieldNames[Index(s.field)] + " = " + part(0));
      case Statement::kAssignElement:
        return Line(array + "(" + part(0) + ") = " + part(1));
      case Statement::kAppend:
        return Line(array + ".Append " + part(0));
      case Statement::kInsert:
        return Line(array + ".Insert " + part(0) + ", " + part(1));
      case Statement::kRemove:
        return Line(array + ".Remove " + part(0));
      case Statement::kRedim:
        return Line("Redim " + array + "(" + std::to_string(s.number) + ")");
      case Statement::kIf:
        Line("If " + part(0) + " Then");
        WriteBlock(s.first);
        // Without a second branch there is no Else, and the block after it writes nothing.
        if (!s.second.empty()) Line("Else");
        WriteBlock(s.second);
        return Line("End If");
      case Statement::kFor:
        // Both ends are included: with number 2 the block runs for 0, 1 and 2.
        Line("For " + Name(s.place) + " = 0 To " + std::to_string(s.number));
        WriteBlock(s.first);
        return Line("Next");
      case Statement::kForEach:
        Line("For Each " + Name(s.place) + " In " + array);
        WriteBlock(s.first);
        return Line("Next");
      case Statement::kCall:
        return Line(part(0));
      case Statement::kPrint:
        return Line("Print " + part(0));
      case Statement::kRaise:
        return Line("Raise New Oops");
      case Statement::kReturn:
        return Line("Return " + part(0));
    }
  }

  std::string Name(const VariablePlace& place) const {
    return (place.isGlobal ? mProgram.globals : mProcedure->variables)[place.index].name;
  }

  // For a method call, part 0 is the node before the dot, so its arguments begin at 1.
  std::string Arguments(const Expression& e, std::size_t first) const {
    std::string text = "(";
    for (std::size_t i = first; i < e.parts.size(); i++) {
      text += (i > first ? ", " : "") + Text(*e.parts[i]);
    }
    return text + ")";
  }

  // Operators are put in parentheses with their operands, so the text keeps the shape of the tree
  // whatever their precedence: a product of a sum and 3 becomes ((1 + 2) * 3).
  std::string Text(const Expression& e) const {
    const auto part = [&](std::size_t i) { return Text(*e.parts[i]); };
    const std::string array = kArrayNames[Index(e.elementType)];
    const std::string className = kClassNames[Index(e.nodeClass)];
    switch (e.kind) {
      case Expression::kConstant:
        return std::to_string(e.number);
      case Expression::kLiteral:
        // Nothing is escaped, so the text must not contain a quote or a line break.
        return "\"" + e.text + "\"";
      case Expression::kVariable:
        return Name(e.place);
      case Expression::kArithmetic:
      case Expression::kCompare:
        return "(" + part(0) + " " + e.text + " " + part(1) + ")";
      case Expression::kJoin:
        return "(" + part(0) + " + " + part(1) + ")";
      case Expression::kUbound:
        return "Ubound(" + array + ")";
      case Expression::kLength:
        return "Len(" + part(0) + ")";
      case Expression::kElement:
        return array + "(" + part(0) + ")";
      case Expression::kField:
        return part(0) + "." + kFieldNames[Index(e.field)];
      case Expression::kCall:
        return "P" + std::to_string(e.number) + Arguments(e, 0);
      case Expression::kMethod:
        return part(0) + ".Value" + Arguments(e, 1);
      case Expression::kLetter:
        return "Mid(" + part(0) + ", " + part(1) + " Mod 4, 1)";
      case Expression::kStr:
        return "Str(" + part(0) + " Mod 1000)";
      case Expression::kNew:
        return "New " + className + Arguments(e, 0);
      case Expression::kNil:
        // The cast gives Nil the type Node, so it can stand where a node is expected, even before
        // a dot.
        return "Node(Nil)";
      case Expression::kPop:
        return "nodes.Pop";
      case Expression::kCast:
        // A cast looks like a call with one argument, as in Leaf(x).
        return className + Arguments(e, 0);
      case Expression::kIsA:
        return "(" + part(0) + " IsA " + className + ")";
      case Expression::kAnd:
        return "(" + part(0) + " And " + part(1) + ")";
      case Expression::kOr:
        return "(" + part(0) + " Or " + part(1) + ")";
      case Expression::kNot:
        return "(Not " + part(0) + ")";
    }
    // All kinds return above; this is for the compiler, which can't rely on that.
    return "";
  }

  // Kept as a reference, so the program has to outlive the writer.
  const Program& mProgram;
  // Null until the first head is written; the global declarations before it don't need it.
  const Procedure* mProcedure = nullptr;
  std::string mText;
  int mDepth = 0;
};

}  // namespace

std::string WriteSource(const Program& program) {
  return SourceWriter(program).Write();
}
