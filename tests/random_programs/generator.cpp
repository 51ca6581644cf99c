/*
 * Builds a random program as a tree of statements and typed expressions, with each choice drawn
 * from one seeded engine. Make sets up the globals, then generates the destructor and method of
 * the class, then the procedures one after another, and lastly main, which calls them. The
 * expression makers return a tree of the type asked for and hand a growing depth to their operands
 * until only simple leaves are left. They share the current procedure, the class flag and the loop
 * depth, so these must be set before statements are made.
 */
#include <random>

#include "random_programs/program.h"

namespace {

// Expressions stop growing at depth 3. Blocks open only below kDeepest - 1, so at depths 0 and 1.
// MakeProcedure also declares this many loop counters.
constexpr int kDeepest = 3;  // blocks and expressions

ExpressionRef Make(Expression::Kind kind, Type type) {
  auto expression = std::make_unique<Expression>();
  expression->kind = kind;
  expression->type = type;
  return expression;
}

ExpressionRef Constant(int number) {
  ExpressionRef constant = Make(Expression::kConstant, Type::kNumber);
  constant->number = number;
  return constant;
}

ExpressionRef Use(VariablePlace place, Type type) {
  ExpressionRef variable = Make(Expression::kVariable, type);
  variable->place = place;
  return variable;
}

class Generator {
 public:
  explicit Generator(unsigned seed) : mRandom(seed) {}

  Program Make() {
    // Both are fixed, so Choose never offers them as a target or by-reference argument, and only
    // main assigns them. MakeMain reaches them by index through kFuel and kFuse, so their places
    // in this list matter.
    mProgram.globals = {{"fuel", Type::kNumber, false, true}, {"fuse", Type::kNumber, false, true}};
    AddVariables(mProgram.globals, "num", Type::kNumber, 2);
    AddVariables(mProgram.globals, "txt", Type::kText, 2);
    AddVariables(mProgram.globals, "obj", Type::kNode, 3);

    // While this is set, FindFunction gives -1 and MakeNumber makes no method call, so the
    // destructor and the method call neither a procedure nor each other.
    mIsInClass = true;
    MakeProcedure(mProgram.destructor, Type::kNone, 0, 2);
    MakeProcedure(mProgram.method, Type::kNumber, 1, 3);
    mIsInClass = false;
    const int count = Below(4) + 2;
    for (int i = 0; i < count; i++) {
      Procedure procedure;
      const Type result = Chance(2) ? Type::kNone : static_cast<Type>(Below(3) + 1);
      MakeProcedure(procedure, result, Below(4), Below(6) + 2);
      // Added only when finished, so FindFunction can pick just the earlier procedures and none
      // can call itself, directly or in a ring. The third, for example, can call only the first
      // two.
      mProgram.procedures.push_back(std::move(procedure));
    }
    MakeMain();
    // A member is not moved by a plain return, which would ask for a copy. The generator is spent
    // afterwards, so Make is good for one call.
    return std::move(mProgram);
  }

 private:
  // The count must be above 0, as it is the divisor. Below(3) gives 0, 1 or 2.
  int Below(int count) { return static_cast<int>(mRandom() % static_cast<unsigned>(count)); }
  bool Chance(int oneIn) { return Below(oneIn) == 0; }

  static void AddVariables(std::vector<Variable>& variables, const std::string& name, Type type,
                           int count) {
    for (int i = 0; i < count; i++) variables.push_back({name + std::to_string(i), type});
  }

  // The order of the variables is relied on elsewhere: Self and the parameters come first, so that
  // parameterCount separates them from the locals, and the loop counters come last, where kFor
  // finds them by counting back from the end.
  void MakeProcedure(Procedure& procedure, Type result, int parameterCount, int length) {
    mProcedure = &procedure;
    mLoopDepth = 0;
    procedure.result = result;
    std::vector<Variable>& variables = procedure.variables;
    if (mIsInClass) variables.push_back({"Self", Type::kNode, false, true});
    for (int i = 0; i < parameterCount; i++) {
      // MakeNumber passes the method a number expression, not necessarily a variable, so
      // parameters in the class are numbers and never by reference.
      const bool isByRef = !mIsInClass && Chance(3);
      variables.push_back({"arg" + std::to_string(i),
                           mIsInClass ? Type::kNumber : static_cast<Type>(Below(3) + 1), isByRef});
    }
    procedure.parameterCount = variables.size();
    AddVariables(variables, "n", Type::kNumber, 1);
    AddVariables(variables, "t", Type::kText, 1);
    AddVariables(variables, "o", Type::kNode, 2);
    for (int i = 0; i < kDeepest; i++) {
      variables.push_back({"count" + std::to_string(i), Type::kNumber, false, true});
    }
    // The variable list must be complete by now, since Choose draws from it and kFor relies on its
    // size.
    procedure.statements = MakeStatements(length, 0);
    // Outside the class, about three in four local nodes get a first value. Each is inserted at
    // the front, so the later variable is assigned earlier: o1 comes before o0 if both are set.
    for (std::size_t i = procedure.parameterCount; i < variables.size(); i++) {
      if (mIsInClass || variables[i].type != Type::kNode || Chance(4)) continue;
      Statement first;
      first.kind = Statement::kAssign;
      first.place = {false, i};
      first.parts.push_back(MakeNode(0));
      procedure.statements.insert(procedure.statements.begin(), std::move(first));
    }
    // Placed after the whole body, so that a function reaching its end still gives a result.
    if (result != Type::kNone) procedure.statements.push_back(MakeReturn());
    if (!mIsInClass) {
      // Adds clauses for as long as a coin toss allows, possibly none. Nothing follows a kAny
      // clause, as it would leave a later one nothing to take.
      while (Chance(2)) {
        Clause clause;
        clause.taken = static_cast<Failure>(Below(5));
        clause.statements = MakeStatements(Below(3), 1);
        const bool takesAll = clause.taken == Failure::kAny;
        procedure.clauses.push_back(std::move(clause));
        if (takesAll) break;
      }
    }
  }

  void MakeMain() {
    // Must come first: Choose compares this pointer to restrict main to globals, and until now it
    // refers to the last procedure's local object in Make, which is gone.
    mProcedure = &mProgram.main;
    const auto set = [&](std::size_t place, int number) {
      Statement statement;
      statement.kind = Statement::kAssign;
      statement.place = {true, place};
      statement.parts.push_back(Constant(number));
      mProgram.main.statements.push_back(std::move(statement));
    };
    set(kFuel, Below(12));
    // Sixteen rounds, with a refill before rounds 0 and 8. A round that picks a procedure with a
    // result makes no call, so main can have fewer than 16 calls, but a fuse assignment from that
    // round remains.
    for (int i = 0; i < 16; i++) {
      if (i % 8 == 0) FillGlobals();
      if (Chance(4)) set(kFuse, 1);
      const int number = Below(static_cast<int>(mProgram.procedures.size()));
      if (mProgram.procedures[number].result != Type::kNone) continue;
      Statement call;
      call.kind = Statement::kCall;
      // At this depth arguments are only variables, constants, literals or Nil, so no function is
      // called inside them.
      call.parts.push_back(MakeCall(number, kDeepest));
      mProgram.main.statements.push_back(std::move(call));
    }
  }

  void FillGlobals() {
    for (std::size_t i = 0; i < mProgram.globals.size(); i++) {
      if (mProgram.globals[i].type != Type::kNode) continue;
      Statement statement;
      statement.kind = Statement::kAssign;
      statement.place = {true, i};
      statement.parts.push_back(MakeNew(Constant(Below(900))));
      mProgram.main.statements.push_back(std::move(statement));
    }
    // Appends three elements of each type in turn: i = 0, 1, 2 give the type values 1, 2, 3, and i
    // = 3 starts again. Nodes are made new here because MakeExpression could give Nil at this
    // depth.
    for (int i = 0; i < 9; i++) {
      Statement statement;
      statement.kind = Statement::kAppend;
      statement.elementType = static_cast<Type>(i % 3 + 1);
      statement.parts.push_back(statement.elementType == Type::kNode
                                    ? MakeNew(Constant(Below(900)))
                                    : MakeExpression(statement.elementType, kDeepest));
      mProgram.main.statements.push_back(std::move(statement));
    }
  }

  ExpressionRef MakeNew(ExpressionRef id) {
    ExpressionRef made = Unary(Expression::kNew, Type::kNode, std::move(id));
    made->nodeClass = static_cast<NodeClass>(Below(3));
    return made;
  }

  // A variable of the type, which can be assigned to if wanted. There always is one.
  VariablePlace Choose(Type type, bool isAssignable) {
    // Draws until a variable fits, picking globals or locals afresh on each pass. This ends
    // because the globals alone include assignable numbers, texts and nodes, whatever the locals
    // hold.
    while (true) {
      const bool isGlobal = mProcedure == &mProgram.main || Chance(2);
      const std::vector<Variable>& variables = isGlobal ? mProgram.globals : mProcedure->variables;
      const auto index = static_cast<std::size_t>(Below(static_cast<int>(variables.size())));
      const Variable& variable = variables[index];
      if (variable.type == type && !(isAssignable && variable.isFixed)) return {isGlobal, index};
    }
  }

  ExpressionRef AnyVariable(Type type) { return Use(Choose(type, false), type); }

  ExpressionRef Binary(Expression::Kind kind, Type type, const char* sign, ExpressionRef a,
                       ExpressionRef b) {
    // The qualifier is needed, since the member Make hides the free function inside the class.
    ExpressionRef expression = ::Make(kind, type);
    expression->text = sign;
    expression->parts.push_back(std::move(a));
    expression->parts.push_back(std::move(b));
    return expression;
  }
  ExpressionRef Unary(Expression::Kind kind, Type type, ExpressionRef a) {
    ExpressionRef expression = ::Make(kind, type);
    expression->parts.push_back(std::move(a));
    return expression;
  }

  ExpressionRef MakeExpression(Type type, int depth) {
    if (type == Type::kNumber) return MakeNumber(depth);
    return type == Type::kText ? MakeText(depth) : MakeNode(depth);
  }

  // The number of a procedure that gives the type, or -1.
  int FindFunction(Type type) {
    // Tries one procedure only, so -1 does not prove that none gives the type. Callers must have
    // something else to fall back on.
    if (mIsInClass || mProgram.procedures.empty()) return -1;
    const int number = Below(static_cast<int>(mProgram.procedures.size()));
    return mProgram.procedures[number].result == type ? number : -1;
  }

  ExpressionRef MakeCall(int number, int depth) {
    const Procedure& called = mProgram.procedures[number];
    ExpressionRef call = ::Make(Expression::kCall, called.result);
    call->number = number;
    for (std::size_t i = 0; i < called.parameterCount; i++) {
      const Variable& parameter = called.variables[i];
      // A by-reference argument must be an assignable variable of the parameter's type. This keeps
      // loop counters, fuel and fuse from being changed through a reference.
      call->parts.push_back(parameter.isByRef ? Use(Choose(parameter.type, true), parameter.type)
                                              : MakeExpression(parameter.type, depth));
    }
    return call;
  }

  // Constants of 0 to 2 stay close to the three elements of each type that FillGlobals appends,
  // while a variable can hold a number far outside.
  ExpressionRef MakeIndex() { return Chance(6) ? AnyVariable(Type::kNumber) : Constant(Below(3)); }

  ExpressionRef MakeElement(Type type, int depth) {
    ExpressionRef index = depth < kDeepest && Chance(3) ? MakeNumber(depth + 1) : MakeIndex();
    ExpressionRef element = Unary(Expression::kElement, type, std::move(index));
    element->elementType = type;
    return element;
  }

  // The field of a variable, or of an object that nobody else may have.
  ExpressionRef MakeField(Type type, Field field, int depth) {
    // Only a call or an element is kept as a computed owner. Anything else from MakeNode, such as
    // a New or Nil, is dropped for a freshly drawn variable, as is the null left when no owner was
    // tried.
    ExpressionRef owner = Chance(3) && depth < kDeepest ? MakeNode(depth + 1) : nullptr;
    const bool isOwn =
        owner && (owner->kind == Expression::kCall || owner->kind == Expression::kElement);
    if (!isOwn) owner = AnyVariable(Type::kNode);
    ExpressionRef expression = Unary(Expression::kField, type, std::move(owner));
    expression->field = field;
    return expression;
  }

  ExpressionRef MakeNumber(int depth) {
    // Ends the recursion: a leaf has no operands to go deeper.
    if (depth >= kDeepest) return Chance(2) ? AnyVariable(Type::kNumber) : Constant(Below(9));
    switch (Below(9)) {
      case 0:
      case 1:
      case 2: {
        static constexpr const char* kSigns[] = {"+", "-", "*", "\\", "Mod"};
        // The right operand is not kept away from 0, even for the division signs.
        return Binary(Expression::kArithmetic, Type::kNumber, kSigns[Below(5)],
                      MakeNumber(depth + 1), MakeNumber(depth + 1));
      }
      case 3: {
        ExpressionRef bound = ::Make(Expression::kUbound, Type::kNumber);
        bound->elementType = static_cast<Type>(Below(3) + 1);
        return bound;
      }
      case 4:
        return Unary(Expression::kLength, Type::kNumber, MakeText(depth + 1));
      case 5:
        return MakeElement(Type::kNumber, depth);
      case 6:
        return MakeField(Type::kNumber, Field::kId, depth);
      case 7:
        if (mIsInClass) return AnyVariable(Type::kNumber);
        return Binary(Expression::kMethod, Type::kNumber, "", AnyVariable(Type::kNode),
                      MakeNumber(kDeepest));
      default:
        const int number = FindFunction(Type::kNumber);
        return number < 0 ? AnyVariable(Type::kNumber) : MakeCall(number, depth + 1);
    }
  }

  ExpressionRef MakeText(int depth) {
    if (depth >= kDeepest || Chance(3)) {
      if (Chance(2)) return AnyVariable(Type::kText);
      ExpressionRef literal = ::Make(Expression::kLiteral, Type::kText);
      // Repeats one letter 0 to 2 times: a length of 2 with 'c' gives "cc", and a length of 0
      // gives an empty text.
      literal->text = std::string(Below(3), static_cast<char>('a' + Below(26)));
      return literal;
    }
    switch (Below(6)) {
      case 0:
        return Binary(Expression::kJoin, Type::kText, "", MakeText(depth + 1), MakeText(depth + 1));
      case 1:
        return Unary(Expression::kStr, Type::kText, MakeNumber(depth + 1));
      case 2:
        return MakeElement(Type::kText, depth);
      case 3:
        return MakeField(Type::kText, Field::kText, depth);
      case 4:
        return Binary(Expression::kLetter, Type::kText, "", MakeText(depth + 1),
                      MakeNumber(depth + 1));
      default:
        const int number = FindFunction(Type::kText);
        return number < 0 ? AnyVariable(Type::kText) : MakeCall(number, depth + 1);
    }
  }

  ExpressionRef MakeNode(int depth) {
    // At the limit only cases 0 to 2 remain. They give a variable or Nil and recurse no further.
    switch (Below(depth >= kDeepest ? 3 : 9)) {
      case 0:
      case 1:
        return AnyVariable(Type::kNode);
      case 2:
        return Chance(3) ? ::Make(Expression::kNil, Type::kNode) : AnyVariable(Type::kNode);
      case 3:
        return MakeElement(Type::kNode, depth);
      case 4:
        return MakeField(Type::kNode, Field::kLink, depth);
      case 5:
        return ::Make(Expression::kPop, Type::kNode);
      case 6: {
        const int number = FindFunction(Type::kNode);
        if (number >= 0) return MakeCall(number, depth + 1);
        ExpressionRef cast = Unary(Expression::kCast, Type::kNode, AnyVariable(Type::kNode));
        cast->nodeClass = static_cast<NodeClass>(Below(3));
        return cast;
      }
      default:
        return MakeNew(Chance(4) ? MakeNumber(depth + 1) : Constant(Below(900)));
    }
  }

  // Conditions carry Type::kNone, as they are not values that a variable could hold. At the limit
  // only the first three cases remain, which make no nested condition.
  ExpressionRef MakeCondition(int depth) {
    static constexpr const char* kSigns[] = {"=", "<>", "<", "<=", ">", ">="};
    switch (Below(depth >= kDeepest ? 3 : 6)) {
      case 0:
        // Below(2) reaches only "=" and "<>". The ordering signs are left to number comparisons,
        // which draw from all six.
        return Binary(Expression::kCompare, Type::kNone, kSigns[Below(2)], MakeText(depth),
                      MakeText(depth));
      case 1: {
        ExpressionRef test = Unary(Expression::kIsA, Type::kNone, AnyVariable(Type::kNode));
        test->nodeClass = static_cast<NodeClass>(Below(3));
        return test;
      }
      case 2:
        return Binary(Expression::kCompare, Type::kNone, kSigns[Below(2)], AnyVariable(Type::kNode),
                      AnyVariable(Type::kNode));
      case 3:
        return Binary(Chance(2) ? Expression::kAnd : Expression::kOr, Type::kNone, "",
                      MakeCondition(depth + 1), MakeCondition(depth + 1));
      case 4:
        return Unary(Expression::kNot, Type::kNone, MakeCondition(depth + 1));
      default:
        return Binary(Expression::kCompare, Type::kNone, kSigns[Below(6)], MakeNumber(depth + 1),
                      MakeNumber(depth + 1));
    }
  }

  std::vector<Statement> MakeStatements(int count, int depth) {
    std::vector<Statement> statements;
    for (int i = 0; i < count; i++) statements.push_back(MakeStatement(depth));
    return statements;
  }

  Statement MakeReturn() {
    Statement statement;
    statement.kind = Statement::kReturn;
    // The result must not be kNone, for which MakeExpression would make a node. Both callers check
    // this first.
    statement.parts.push_back(MakeExpression(mProcedure->result, 1));
    return statement;
  }

  Statement MakeStatement(int depth) {
    // Repeated entries make a kind more likely. The order matters too: the first 14 hold no block
    // and no return, and at depth 2 only those are drawn.
    static constexpr Statement::Kind kKinds[] = {
        Statement::kAssign,        Statement::kAssign, Statement::kAssign, Statement::kAssignField,
        Statement::kAssignElement, Statement::kAppend, Statement::kAppend, Statement::kInsert,
        Statement::kRemove,        Statement::kRedim,  Statement::kPrint,  Statement::kPrint,
        Statement::kCall,          Statement::kRaise,  Statement::kIf,     Statement::kFor,
        Statement::kForEach,       Statement::kReturn, Statement::kAssign};
    Statement s;
    s.kind = kKinds[Below(depth < kDeepest - 1 ? 19 : 14)];
    s.elementType = static_cast<Type>(Below(3) + 1);
    switch (s.kind) {
      case Statement::kAssign: {
        s.place = Choose(s.elementType, true);
        s.parts.push_back(MakeExpression(s.elementType, 0));
        break;
      }
      case Statement::kAssignField:
        s.place = Choose(Type::kNode, false);
        s.field = static_cast<Field>(Below(3));
        // Relies on Field and Type listing matching kinds in the same order, one apart: kId goes
        // with a number, kText with a text and kLink with a node.
        s.parts.push_back(MakeExpression(static_cast<Type>(static_cast<int>(s.field) + 1), 0));
        break;
      case Statement::kAssignElement:
      case Statement::kInsert:
        // The index is the first part and the value the second.
        s.parts.push_back(MakeIndex());
        s.parts.push_back(MakeExpression(s.elementType, 0));
        break;
      case Statement::kAppend:
        s.parts.push_back(MakeExpression(s.elementType, 0));
        break;
      case Statement::kRemove:
        s.parts.push_back(MakeIndex());
        break;
      case Statement::kRedim:
        s.number = Below(5) - 1;
        break;
      case Statement::kPrint:
        s.parts.push_back(MakeText(0));
        break;
      case Statement::kCall: {
        const int number = FindFunction(Type::kNone);
        // Draws another kind at the same depth. In the class this happens each time, as
        // FindFunction finds nothing there.
        if (number < 0) return MakeStatement(depth);
        s.parts.push_back(MakeCall(number, 0));
        break;
      }
      case Statement::kRaise:
        // Keeps one raise in three, so that failures do not cut most procedures short.
        if (!Chance(3)) return MakeStatement(depth);
        break;
      case Statement::kIf:
        s.parts.push_back(MakeCondition(0));
        s.first = MakeStatements(Below(2) + 1, depth + 1);
        s.second = MakeStatements(Below(2), depth + 1);
        break;
      case Statement::kFor:
        // Counts back to the loop counters. With two parameters there are 9 variables, so an outer
        // loop uses index 9 - 3 + 0 = 6, which is count0, and a loop inside it uses 7. Counters
        // are fixed, so the body cannot assign them.
        s.place = {false, mProcedure->variables.size() - kDeepest + mLoopDepth};
        s.number = Below(4);
        // Raised only while the body is made, so that an inner kFor takes another counter and a
        // following one reuses this. A kForEach leaves it alone, as it runs over a chosen
        // variable.
        mLoopDepth++;
        s.first = MakeStatements(Below(2) + 1, depth + 1);
        mLoopDepth--;
        break;
      case Statement::kForEach:
        s.place = Choose(s.elementType, true);
        s.first = MakeStatements(Below(2) + 1, depth + 1);
        break;
      case Statement::kReturn:
        if (mProcedure->result == Type::kNone) return MakeStatement(depth);
        return MakeReturn();
    }
    return s;
  }

  std::mt19937 mRandom;
  Program mProgram;
  // Not owned. Choose and kFor read its variables, and returns take their type from it.
  Procedure* mProcedure = nullptr;
  bool mIsInClass = false;
  std::size_t mLoopDepth = 0;
};

}  // namespace

Program MakeRandomProgram(unsigned seed) {
  // A new generator for each call, so no state carries over from one seed to the next.
  return Generator(seed).Make();
}
