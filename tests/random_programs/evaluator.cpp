// Runs a program as its tree, by the rules of the language:
//
// - A variable is read when an operator or a call uses it, so after all operands were computed.
// What
//   comes out of a ByRef parameter, a field or an element is read at its turn.
// - Operands are computed from left to right, but those of > and >= from right to left if they are
//   numbers.
// - An object's destructor runs as soon as nobody has it any more. An expression has the objects
// that
//   it made or read until they are stored, or until the call that they were made for is over. Those
//   that an exception leaves behind stay until the procedure ends.
// - An assignment lets go of what was there when everything else is done.
#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <optional>
#include <unordered_map>
#include <utility>

#include "random_programs/program.h"

namespace {

struct Object;

// One place for any type; the type of the variable or expression tells which member counts.
// Copying a slot doesn't add a reference to its object, so whoever copies one has to see to that.
struct Slot {
  std::int32_t number = 0;
  std::string text;
  Object* object = nullptr;
};

struct Object {
  NodeClass nodeClass;
  int references = 1;
  bool isFinalised = false;
  Slot fields = {};  // id, text and link
};

// What an expression gives: a variable that is still to be read, or a value.
struct Operand {
  Slot* variable = nullptr;
  Slot value;
  bool isBorrowed = false;

  // Reads as late as it is called. With a global a = 1 and a function f that sets it to 5 and
  // gives 2, a + f() is 7.
  Slot& Read() { return variable ? *variable : value; }
};

struct Raised {
  Failure failure;
};
// The handlers inside the evaluator take Raised alone, so this one passes through all frames and
// ends the evaluation.
struct TakesTooLong {};

// An object that an expression has, and the place of its variable among those of the procedure.
struct Temporary {
  Object* object;
  std::int64_t statement;
  int order;
};
constexpr int kLast = std::numeric_limits<int>::max();

// `variables` points to slots in `own` or, for ByRef parameters, to slots of the caller. A deque
// keeps those pointers valid while it grows at its end.
struct Frame {
  const Procedure* procedure = nullptr;
  std::vector<Slot*> variables;
  std::deque<Slot> own;
  std::vector<Temporary> temporaries;
  Slot result;
  std::int64_t statement = 0;  // the number of the current one
};

struct Array {
  // Becomes false when the program ends. Destructors that still run then get an exception when
  // they use the array.
  bool isThere = true;
  std::vector<Slot> elements;
};

// Run executes the main program; statements compute their operands with Evaluate and put them away
// with Store. mFrame is the procedure at work: a call replaces it and restores it before an
// exception goes on. References are counted by hand: what Lock adds must be taken off again, and
// each entry in `temporaries` stands for one reference.
class Evaluator {
 public:
  Evaluator(const Program& program, std::vector<std::string>& printed)
      : mProgram(program), mPrinted(printed), mGlobals(program.globals.size()) {}

  void Run() {
    Frame main;
    main.procedure = &mProgram.main;
    mFrame = &main;
    Execute(mProgram.main.statements);
    // The variable is Nil before its object goes, so a destructor can't find the object there.
    // Globals go first, in their order, then the arrays.
    for (Slot& global : mGlobals) Release(std::exchange(global.object, nullptr));
    for (int type = 1; type <= 3; type++) {
      mArrays[type].isThere = false;
      const std::vector<Slot> elements = std::exchange(mArrays[type].elements, {});
      for (const Slot& element : elements) Release(element.object);
    }
  }

 private:
  static constexpr int kMostSteps = 20000;
  static constexpr std::size_t kLongestText = 500;

  // In the main program, exceptions are passed over.
  static void PassOver(const std::function<void()>& action) {
    try {
      action();
    } catch (const Raised&) {
    }
  }

  bool IsMain() const { return mFrame->procedure == &mProgram.main; }

  // Counts statements, expressions, rounds of ForEach and destructions, so that endless loops and
  // recursion end in TakesTooLong.
  void Step() {
    if (++mSteps > kMostSteps) throw TakesTooLong();
  }

  // References.

  static void Lock(Object* object) {
    if (object) object->references++;
  }

  void Release(Object* object) {
    // `isFinalised` stops a second destruction. The destructor's own Self takes the count from 0
    // to 1 and back to 0, which would otherwise start it again.
    if (!object || --object->references != 0 || object->isFinalised) return;
    if (IsMain()) {
      PassOver([&] { Destroy(*object); });
    } else {
      Destroy(*object);
    }
  }

  void Destroy(Object& object) {
    Step();
    // The mark comes first, before anything can release the object again. The link is released
    // even if the destructor raised an exception, and of several exceptions the last one goes on
    // to the caller.
    object.isFinalised = true;
    std::optional<Raised> raised;
    if (object.nodeClass == NodeClass::kLeaf) mPrinted.push_back("leaf");
    if (object.nodeClass == NodeClass::kBomb && mGlobals[kFuse].number == 1) {
      mGlobals[kFuse].number = 0;
      raised = Raised{Failure::kOops};
    }
    const auto run = [&](const auto& action) {
      try {
        action();
      } catch (const Raised& other) {
        raised = other;
      }
    };
    run([&] { RunDestructor(object); });
    run([&] { Release(std::exchange(object.fields.object, nullptr)); });
    object.fields.text.clear();
    if (raised) throw *raised;
  }

  // ~Node, which takes all exceptions.
  void RunDestructor(Object& object) {
    Frame frame;
    Frame* const caller = std::exchange(mFrame, &frame);
    Open(mProgram.destructor, {}, &object);
    try {
      mPrinted.push_back("~" + std::to_string(object.fields.number % 1000));
      if (mGlobals[kFuel].number > 0) {
        // Taken off before the statements run, because these may destroy further objects, which
        // then find less fuel. At 0 a destructor just prints its number.
        mGlobals[kFuel].number--;
        Execute(mProgram.destructor.statements);
      }
    } catch (const Raised&) {
      mPrinted.push_back("~failed");
    }
    const std::optional<Raised> raised = Close({});
    mFrame = caller;
    if (raised) throw *raised;
  }

  // The expression has the object from now on, and lets go of it.
  void Have(Object* object, int order) {
    if (object) mFrame->temporaries.push_back({object, mFrame->statement, order});
  }
  void Forget(Object* object) {
    std::vector<Temporary>& all = mFrame->temporaries;
    // Removes one entry only, the latest, since the same object may be listed several times. The
    // count stays as it is.
    for (std::size_t i = all.size(); object && i > 0; i--) {
      if (all[i - 1].object != object) continue;
      all.erase(all.begin() + static_cast<std::ptrdiff_t>(i) - 1);
      return;
    }
  }
  void Drop(Object* object) {
    Forget(object);
    Release(object);
  }

  // place = operand
  void Store(Type type, Slot& place, Operand& operand) {
    Slot& value = operand.Read();
    if (type == Type::kNumber) place.number = value.number;
    if (type == Type::kText) place.text = value.text;
    if (place.text.size() > kLongestText) throw TakesTooLong();
    if (type != Type::kNode) return;
    // A variable keeps its object, so the place needs a reference of its own. A computed value
    // hands over the one that the expression had.
    if (operand.variable) {
      Lock(value.object);
    } else {
      Forget(value.object);
    }
    // The new object is in place before the old one goes, so the old one's destructor already sees
    // it. With a = a the count goes from 1 to 2 and back, and nothing is destroyed.
    Release(std::exchange(place.object, value.object));
  }

  // Variables.

  Slot& Place(const VariablePlace& place) {
    return place.isGlobal ? mGlobals[place.index] : *mFrame->variables[place.index];
  }
  const Variable& Declared(const VariablePlace& place) const {
    return (place.isGlobal ? mProgram.globals : mFrame->procedure->variables)[place.index];
  }
  bool IsSelf(const VariablePlace& place) const { return Declared(place).name == "Self"; }

  // An element that is there, or an exception.
  Slot& Element(Type type, std::int32_t index) {
    Array& array = mArrays[static_cast<int>(type)];
    if (!array.isThere || index < 0 || index >= static_cast<int>(array.elements.size())) {
      throw Raised{Failure::kOutOfBounds};
    }
    return array.elements[index];
  }
  Array& ExistingArray(Type type) {
    Array& array = mArrays[static_cast<int>(type)];
    if (!array.isThere) throw Raised{Failure::kNilObject};
    return array;
  }

  // Procedures.

  void Open(const Procedure& procedure, const std::vector<Slot*>& arguments, Object* self) {
    mFrame->procedure = &procedure;
    for (std::size_t i = 0; i < procedure.variables.size(); i++) {
      // Self is the first variable but isn't among the arguments: in a method, variable 1 takes
      // argument 0. For Self the subtraction wraps around, and the result isn't used as long as
      // Self isn't ByRef.
      const std::size_t argument = i - (self ? 1 : 0);
      if (procedure.variables[i].isByRef) {
        mFrame->variables.push_back(arguments[argument]);
        continue;
      }
      Slot& own = mFrame->own.emplace_back();
      if (self && i == 0) {
        own.object = self;
      } else if (i < procedure.parameterCount) {
        own = *arguments[argument];
      }
      Lock(own.object);
      mFrame->variables.push_back(&own);
    }
  }

  // Lets go of all that the procedure has. Gives the exception that goes on to the caller.
  std::optional<Raised> Close(std::optional<Raised> raised) {
    const auto release = [&](Object* object) {
      try {
        Release(object);
      } catch (const Raised& other) {
        raised = other;
      }
    };
    // Own variables go first, in the order of their declaration, then what the expressions left
    // behind. An exception doesn't stop this; a later one replaces an earlier one.
    for (const Slot& own : mFrame->own) release(own.object);
    std::vector<Temporary> left = std::exchange(mFrame->temporaries, {});
    std::stable_sort(left.begin(), left.end(), [](const Temporary& a, const Temporary& b) {
      return a.statement != b.statement ? a.statement < b.statement : a.order < b.order;
    });
    for (const Temporary& temporary : left) release(temporary.object);
    // The caller gets no result then. One may be there already when a Return was reached and a
    // destructor raised afterwards.
    if (raised) Release(std::exchange(mFrame->result.object, nullptr));
    return raised;
  }

  // Runs the statements, then, as long as there is an exception, the next clause that takes it.
  // `next` doesn't go back: if clause 0 raises one itself, the search goes on with clause 1. What
  // no clause takes reaches the caller after Close.
  Slot CallProcedure(const Procedure& procedure, const std::vector<Slot*>& arguments,
                     Object* self) {
    Frame frame;
    Frame* const caller = std::exchange(mFrame, &frame);
    Open(procedure, arguments, self);
    std::optional<Raised> raised;
    const std::vector<Statement>* statements = &procedure.statements;
    std::size_t next = 0;
    while (statements) {
      raised.reset();
      try {
        Execute(*statements);
      } catch (const Raised& failure) {
        raised = failure;
      }
      statements = nullptr;
      while (raised && next < procedure.clauses.size() && !statements) {
        const Clause& clause = procedure.clauses[next++];
        const bool takes = clause.taken == Failure::kAny || clause.taken == raised->failure;
        if (takes) statements = &clause.statements;
      }
    }
    // Has to happen before mFrame is restored: Close reads that frame, and in it IsMain is false,
    // so that exceptions of destructors aren't passed over.
    raised = Close(raised);
    mFrame = caller;
    if (raised) throw *raised;
    return frame.result;
  }

  // Expressions.

  // Objects that an exception has left behind go in the order in which the compiler met them: those
  // of the operands come before that of the whole. But a reference or the field of a variable is
  // read by whoever uses it.
  static bool IsReadLate(const Expression& e) {
    return e.kind == Expression::kVariable ||
           (e.kind == Expression::kField && e.parts[0]->kind == Expression::kVariable);
  }
  int Order(const Expression& e) { return mOrder[&e]; }

  // Numbers the parts, then the whole, then once more those parts that are read late. Counting
  // from 1, a call with a variable and a new object made from a constant gives 1 to the variable,
  // 2 to the constant, 3 to the new object and 4 to the call; then the variable gets 5.
  void SetOrder(const Expression& e) {
    for (const ExpressionRef& part : e.parts) SetOrder(*part);
    mOrder[&e] = mNextOrder++;
    for (const ExpressionRef& part : e.parts) {
      if (IsReadLate(*part)) mOrder[part.get()] = mNextOrder++;
    }
  }

  std::int32_t Number(const Expression& e) { return Evaluate(e).Read().number; }

  Operand OfNumber(std::int64_t number) {
    Operand operand;
    // Wraps around to 32 bits: 2147483647 + 1 gives -2147483648.
    operand.value.number = static_cast<std::int32_t>(number);
    return operand;
  }
  Operand OfText(std::string text) {
    if (text.size() > kLongestText) throw TakesTooLong();
    Operand operand;
    operand.value.text = std::move(text);
    return operand;
  }
  // A value that was read somewhere, at its turn.
  Operand Copy(const Slot& slot, Type type, int order) {
    Operand operand;
    operand.value = slot;
    // Without this, reading a number or a text from an object would add a reference to its link.
    if (type != Type::kNode) operand.value.object = nullptr;
    Lock(operand.value.object);
    Have(operand.value.object, order);
    return operand;
  }

  static std::int64_t Calculate(const std::string& sign, std::int64_t a, std::int64_t b) {
    if (sign == "+") return a + b;
    if (sign == "-") return a - b;
    if (sign == "*") return a * b;
    // Raised with kAny, a division by zero is taken by none but a catch-all clause.
    if (b == 0) throw Raised{Failure::kAny};
    // 64 bits have room for -2147483648 / -1. Rounds towards zero: -7 / 2 is -3 and -7 Mod 2 is
    // -1.
    return sign == "Mod" ? a % b : a / b;
  }

  static bool Holds(const std::string& sign, std::int64_t difference) {
    if (sign == "=") return difference == 0;
    if (sign == "<>") return difference != 0;
    if (sign == "<") return difference < 0;
    if (sign == "<=") return difference <= 0;
    return sign == ">" ? difference > 0 : difference >= 0;
  }

  static bool IsOfClass(const Object* object, NodeClass wanted) {
    return object && (wanted == NodeClass::kNode || object->nodeClass == wanted);
  }

  Operand ReadField(const Expression& e) {
    const Expression& owner = *e.parts[0];
    const bool isVariable = owner.kind == Expression::kVariable;
    Object* const object = isVariable ? Place(owner.place).object : Evaluate(owner).value.object;
    if (!object) throw Raised{Failure::kNilObject};
    // Takes its reference before the owner is dropped. If that destroys the owner, the count of
    // its link goes from 1 to 2 and back to 1, so the value survives.
    const Operand value = Copy(object->fields, e.type, Order(e));
    if (!isVariable) Drop(object);
    return value;
  }

  // Whether an argument is passed without a reference of its own: it is sure to be there until the
  // procedure takes one.
  static bool IsBorrowed(const Expression& call, std::size_t argument) {
    // Later arguments that may run code could take the object away, so then the reference stays: a
    // field of a variable is borrowed before a constant, but not before a call.
    return call.parts[argument]->type == Type::kNode && IsReadLate(*call.parts[argument]) &&
           std::none_of(
               call.parts.begin() + static_cast<std::ptrdiff_t>(argument) + 1, call.parts.end(),
               [](const ExpressionRef& later) { return !IsReadLate(*later) && MayRun(*later); });
  }
  void LetGo(Operand& operand) {
    Forget(operand.value.object);
    // Not Release: nothing may be destroyed here. The object's memory remains in any case, because
    // mObjects keeps it.
    if (operand.value.object) operand.value.object->references--;
    operand.isBorrowed = true;
  }

  Operand Call(const Expression& e) {
    const Procedure& procedure = mProgram.procedures[e.number];
    std::deque<Operand> operands;
    for (std::size_t i = 0; i < procedure.parameterCount; i++) {
      Operand operand;
      if (procedure.variables[i].isByRef) {
        operand.variable = &Place(e.parts[i]->place);
      } else {
        operand = Evaluate(*e.parts[i]);
        if (!operand.variable && IsBorrowed(e, i)) LetGo(operand);
      }
      operands.push_back(std::move(operand));
    }
    std::vector<Slot*> arguments;
    // Taken after all arguments are computed. A plain variable passed by value therefore arrives
    // with the value that later arguments gave it.
    for (Operand& operand : operands) arguments.push_back(&operand.Read());
    Operand result;
    const auto call = [&] { result.value = CallProcedure(procedure, arguments, nullptr); };
    // If the call raises in the main program, the result stays 0, empty or Nil, and the arguments
    // are dropped below as usual. In a procedure they stay in `temporaries` for Close.
    if (IsMain()) {
      PassOver(call);
    } else {
      call();
    }
    // Listed before the arguments are dropped, whose destructors may raise; Close then finds the
    // result.
    Have(result.value.object, Order(e));
    for (const Operand& operand : operands) {
      if (!operand.variable && !operand.isBorrowed) Drop(operand.value.object);
    }
    return result;
  }

  Operand CallMethod(const Expression& e) {
    Object* const self = Place(e.parts[0]->place).object;
    if (!self) throw Raised{Failure::kNilObject};
    Operand number = Evaluate(*e.parts[1]);
    Operand result;
    result.value = CallProcedure(mProgram.method, {&number.Read()}, self);
    return result;
  }

  Operand MakeObject(const Expression& e) {
    Operand made;
    mObjects.push_back({e.nodeClass});
    Object* const object = &mObjects.back();
    made.value.object = object;
    // Listed before the argument is computed, which may raise; the object is then still released.
    Have(object, Order(e));
    object->fields.number = Number(*e.parts[0]);
    if (e.nodeClass == NodeClass::kNode) object->fields.text = "n";
    return made;
  }

  Operand PopNode(int order) {
    std::vector<Slot>& elements = ExistingArray(Type::kNode).elements;
    if (elements.empty()) throw Raised{Failure::kOutOfBounds};
    Operand popped;
    popped.value = elements.back();
    elements.pop_back();
    Have(popped.value.object, order);
    return popped;
  }

  Operand Evaluate(const Expression& e) {
    Step();
    const auto part = [&](std::size_t i) -> const Expression& { return *e.parts[i]; };
    switch (e.kind) {
      case Expression::kConstant:
        return OfNumber(e.number);
      case Expression::kLiteral:
        return OfText(e.text);
      case Expression::kVariable: {
        if (Declared(e.place).isByRef) return Copy(Place(e.place), e.type, Order(e));
        Operand operand;
        operand.variable = &Place(e.place);
        return operand;
      }
      case Expression::kArithmetic: {
        Operand a = Evaluate(part(0));
        Operand b = Evaluate(part(1));
        return OfNumber(Calculate(e.text, a.Read().number, b.Read().number));
      }
      case Expression::kUbound:
        return OfNumber(static_cast<int>(ExistingArray(e.elementType).elements.size()) - 1);
      case Expression::kLength:
        return OfNumber(static_cast<int>(Evaluate(part(0)).Read().text.size()));
      case Expression::kElement:
        return Copy(Element(e.elementType, Number(part(0))), e.type, Order(e));
      case Expression::kField:
        return ReadField(e);
      case Expression::kCall:
        return Call(e);
      case Expression::kMethod:
        return CallMethod(e);
      case Expression::kJoin: {
        Operand a = Evaluate(part(0));
        Operand b = Evaluate(part(1));
        return OfText(a.Read().text + b.Read().text);
      }
      case Expression::kLetter: {
        Operand text = Evaluate(part(0));
        // Gives -3 to 3. With "abc", 7 becomes 3 and gives "c"; 0, negative positions and those
        // behind the end give an empty text.
        const std::int32_t position = Number(part(1)) % 4;
        const std::string& letters = text.Read().text;
        const bool isThere = position > 0 && position <= std::ssize(letters);
        return OfText(isThere ? letters.substr(position - 1, 1) : "");
      }
      case Expression::kStr:
        return OfText(std::to_string(Number(part(0)) % 1000));
      case Expression::kNew:
        return MakeObject(e);
      case Expression::kNil:
        return {};
      case Expression::kPop:
        return PopNode(Order(e));
      case Expression::kCast: {
        Operand cast = Evaluate(part(0));
        if (cast.Read().object && !IsOfClass(cast.Read().object, e.nodeClass)) {
          throw Raised{Failure::kIllegalCast};
        }
        return Copy(cast.Read(), Type::kNode, Order(e));
      }
      default:
        return OfNumber(Test(e));
    }
  }

  bool Test(const Expression& e) {
    switch (e.kind) {
      case Expression::kAnd:
        return Test(*e.parts[0]) && Test(*e.parts[1]);
      case Expression::kOr:
        return Test(*e.parts[0]) || Test(*e.parts[1]);
      case Expression::kNot:
        return !Test(*e.parts[0]);
      case Expression::kIsA:
        return IsOfClass(Place(e.parts[0]->place).object, e.nodeClass);
      default:
        break;
    }
    if (e.parts[0]->type == Type::kNode) {
      const bool isSame = Place(e.parts[0]->place).object == Place(e.parts[1]->place).object;
      return Holds(e.text, !isSame);
    }
    // The flag serves as an index: for 5 > 3, part 1 comes first and gives a = 3, b = 5; the swap
    // puts 5 on the left again. Variables are read after both in either case.
    const bool isRightFirst = e.parts[0]->type == Type::kNumber && e.text[0] == '>';
    Operand a = Evaluate(*e.parts[isRightFirst]);
    Operand b = Evaluate(*e.parts[!isRightFirst]);
    if (isRightFirst) std::swap(a, b);
    if (e.parts[0]->type == Type::kText) return Holds(e.text, a.Read().text != b.Read().text);
    // 64 bits keep 2147483647 - (-1) from overflowing.
    return Holds(e.text, std::int64_t{a.Read().number} - b.Read().number);
  }

  // Whether the program may run while this is computed. Then the object of an assignment to a field
  // is kept.
  static bool MayRun(const Expression& e) {
    const bool isNode = e.type == Type::kNode && e.kind != Expression::kVariable;
    return isNode || e.kind == Expression::kCall || e.kind == Expression::kMethod ||
           std::any_of(e.parts.begin(), e.parts.end(),
                       [](const ExpressionRef& part) { return MayRun(*part); });
  }

  // Statements.

  // True when they have reached a Return.
  bool Execute(const std::vector<Statement>& statements) {
    for (const Statement& statement : statements) {
      Step();
      // Unique over all frames, and new in each round of a loop.
      mFrame->statement = ++mStatementCount;
      for (const ExpressionRef& part : statement.parts) {
        if (!mOrder.contains(part.get())) SetOrder(*part);
      }
      // Statements inside this one change mFrame->statement, so the number is kept here.
      const std::int64_t number = mFrame->statement;
      if (Execute(statement)) return true;
      EndStatement(number);
    }
    return false;
  }

  // What was cast is still there.
  void EndStatement(std::int64_t number) {
    // Drop takes an entry off before it releases the object, so one whose destructor raises isn't
    // released again by Close.
    std::vector<Temporary>& all = mFrame->temporaries;
    while (!all.empty() && all.back().statement == number) Drop(all.back().object);
  }

  void AssignField(const Statement& s) {
    Object* const owner = Place(s.place).object;
    if (!owner) throw Raised{Failure::kNilObject};
    const Expression& source = *s.parts[0];
    const bool isByRef = Declared(s.place).isByRef ||
                         (source.kind == Expression::kVariable && Declared(source.place).isByRef);
    // The source may take away the last other reference to the owner: if a function sets a to Nil
    // during a.link = f(), the value still goes into the old object. Self needs nothing, since the
    // frame holds it.
    const bool isKept =
        !IsSelf(s.place) && (MayRun(source) || (isByRef && source.type == Type::kNode));
    if (isKept) {
      Lock(owner);
      Have(owner, kLast);
    }
    Operand value = Evaluate(*s.parts[0]);
    Store(s.parts[0]->type, owner->fields, value);
    if (isKept) Drop(owner);
  }

  void Redim(const Statement& s) {
    std::vector<Slot>& elements = ExistingArray(s.elementType).elements;
    std::vector<Slot> dropped;
    while (static_cast<int>(elements.size()) > s.number + 1) {
      // Collected in front, so that they are released from the lowest index up: five elements cut
      // down to two give 2, 3, 4. By then the array has its new size, which destructors see.
      dropped.insert(dropped.begin(), elements.back());
      elements.pop_back();
    }
    elements.resize(s.number + 1);
    std::optional<Raised> raised;
    for (const Slot& element : dropped) {
      try {
        Release(element.object);
      } catch (const Raised& other) {
        raised = other;
      }
    }
    if (raised) throw *raised;
  }

  bool ForEach(const Statement& s) {
    // The array is looked up and measured anew in each round, because the body may change it;
    // elements appended meanwhile are visited, too.
    for (std::size_t i = 0; i < ExistingArray(s.elementType).elements.size(); i++) {
      Operand element = Copy(ExistingArray(s.elementType).elements[i], s.elementType, 0);
      Store(s.elementType, Place(s.place), element);
      if (Execute(s.first)) return true;
      Step();
    }
    return false;
  }

  bool Execute(const Statement& s) {
    switch (s.kind) {
      case Statement::kAssign: {
        Operand value = Evaluate(*s.parts[0]);
        Store(s.parts[0]->type, Place(s.place), value);
        break;
      }
      case Statement::kAssignField:
        AssignField(s);
        break;
      case Statement::kAssignElement: {
        const std::int32_t index = Number(*s.parts[0]);
        // Tests the index before the value is computed. The value may change the array, so the
        // element is looked up again for the assignment, which can still raise.
        Element(s.elementType, index);
        Operand value = Evaluate(*s.parts[1]);
        Store(s.elementType, Element(s.elementType, index), value);
        break;
      }
      case Statement::kAppend: {
        Operand value = Evaluate(*s.parts[0]);
        Store(s.elementType, ExistingArray(s.elementType).elements.emplace_back(), value);
        break;
      }
      case Statement::kInsert: {
        // Kept as an operand: an index that is a plain variable is read after the value was
        // computed, unlike that of an assignment to an element.
        Operand index = Evaluate(*s.parts[0]);
        Operand value = Evaluate(*s.parts[1]);
        Array& array = mArrays[static_cast<int>(s.elementType)];
        const std::int32_t place = index.Read().number;
        if (!array.isThere || place < 0 || place > static_cast<int>(array.elements.size())) {
          throw Raised{Failure::kOutOfBounds};
        }
        Store(s.elementType, *array.elements.insert(array.elements.begin() + place, Slot()), value);
        break;
      }
      case Statement::kRemove: {
        const std::int32_t index = Number(*s.parts[0]);
        const Slot removed = Element(s.elementType, index);
        std::vector<Slot>& elements = mArrays[static_cast<int>(s.elementType)].elements;
        elements.erase(elements.begin() + index);
        Release(removed.object);
        break;
      }
      case Statement::kRedim:
        Redim(s);
        break;
      case Statement::kIf:
        return Execute(Test(*s.parts[0]) ? s.first : s.second);
      case Statement::kFor: {
        Slot& counter = Place(s.place);
        // The limit is included, so 2 gives three rounds and leaves 3 in the counter, unless the
        // body changes the counter itself.
        for (counter.number = 0; counter.number <= s.number; counter.number++) {
          if (Execute(s.first)) return true;
        }
        break;
      }
      case Statement::kForEach:
        return ForEach(s);
      case Statement::kCall:
        Evaluate(*s.parts[0]);
        break;
      case Statement::kPrint:
        mPrinted.push_back(Evaluate(*s.parts[0]).Read().text);
        break;
      case Statement::kRaise:
        throw Raised{Failure::kOops};
      case Statement::kReturn: {
        Operand value = Evaluate(*s.parts[0]);
        // A variable's object gets a second reference here, so it survives when Close lets go of
        // the variable: 1, 2, 1.
        Store(s.parts[0]->type, mFrame->result, value);
        return true;
      }
    }
    return false;
  }

  const Program& mProgram;
  std::vector<std::string>& mPrinted;
  std::vector<Slot> mGlobals;
  Array mArrays[4];
  std::deque<Object> mObjects;  // also those that nobody has any more
  Frame* mFrame = nullptr;
  std::int64_t mStatementCount = 0;
  std::unordered_map<const Expression*, int> mOrder;
  int mNextOrder = 1;
  int mSteps = 0;
};

}  // namespace

// False means that the program was given up as too long. `printed` then holds just the outputs up
// to that point.
bool Evaluate(const Program& program, std::vector<std::string>& printed) {
  try {
    Evaluator(program, printed).Run();
    return true;
  } catch (const TakesTooLong&) {
    return false;
  }
}
