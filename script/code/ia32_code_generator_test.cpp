// Small programs in intermediate code, written as the translators would, that are generated, linked
// and run. They report through the routine "Note".
#include "script/code/ia32_code_generator.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <string>
#include <thread>

#include "script/code/linker.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/objects.h"
#include "script/runtime/program_gate.h"
#include "script/runtime/program_support.h"
#include "script/runtime/stack_limit.h"
#include "script/runtime/time_slices.h"

namespace {

// Shared by the routines below, which generated code calls as plain functions with no object to
// hold state. The text keeps the order in which things ran. Whoever runs a LinkedProgram directly
// must empty it through TakeNotes, or the old notes turn up in the next result.
std::string notes;
std::int32_t TakeNote(std::int32_t number) {
  notes += std::to_string(number) + " ";
  return number;
}

// As generated code calls it: with arguments of both sizes, and a result in ST(0).
double Scale(double value, std::int32_t factor, double more) {
  // The integer lies between the two doubles, so a wrong size or order in passing any of them
  // changes the result: 2.5, 4 and 0.5 give 10.5.
  return value * factor + more;
}

void FailWith(std::int32_t exceptionClass) {
  RaiseNewException(static_cast<BuiltInClass>(exceptionClass));
}

// Calls back into the program, as the end of an object does.
std::int32_t CallBack(const void* function, void* argument) {
  // The text is added only after EnterProgram has returned. "back " in the expected notes
  // therefore shows that control came back here even when the function called had raised an
  // exception.
  const std::string ownedHere = "back ";
  const std::uint32_t result = EnterProgram(function, argument);
  notes += ownedHere;
  return static_cast<std::int32_t>(result);
}

// Collects intermediate code, scopes and routine addresses, then generates, links and runs them,
// and serves as the running program's RuntimeServices. Code goes to whichever scope is current, so
// a test writes the main program first, closes it with EndMain, and then writes each function
// between BeginFunction and EndFunction.
class Program : public RuntimeServices {
 public:
  using Code = std::function<void()>;

  Program() {
    // The global scope must be at index 0, where BeginFunction looks for the parent of a
    // function's scope.
    mScopes.Append(mScope);
    AddProgramSupport(mSymbols);
    AddRoutine("Note", &TakeNote);
    AddRoutine("Scale", &Scale);
    AddRoutine("FailWith", &FailWith);
    AddRoutine("CallBack", &CallBack);
    AddRoutine("KeskYieldToKS", &YieldToHost);
    AddRoutine("RuntimeRaiseException", &RaiseException);
    AddRoutine("RuntimeReraiseException", &ReraiseException);
    AddRoutine("RuntimeUnlockObject", &RuntimeUnlockObject);
  }

  // A new variable of the main program, or of the function that is being written.
  IROperand Variable(const char* name, const TypeDescriptor& type = TypeKind::kInteger) {
    // Keep the operand that is returned: tests declare the same name more than once, as with "z"
    // and "filler", so a name is not enough to find a variable again.
    return {mScope->Declare(name, type), type};
  }
  // Numbers run on through the whole program and don't restart in a function, so a label is unique
  // everywhere. Functions are labelled by name instead.
  IROperand Label() { return IntegerOperand(mNextLabel++); }

  // The third operand is the destination: the variable that gets the result, the label to jump to,
  // or, for the Poke operations, the address to write to.
  void Emit(IROpcode opcode, const IROperand& a = EmptyOperand, const IROperand& b = EmptyOperand,
            const IROperand& c = EmptyOperand) {
    mCode.Append({opcode, a, b, c, 0});
  }
  // Arguments are put in the order written, directly before the call. The callee kind decides
  // whether the name means a function of this program or a routine in the symbols.
  void Call(const char* name, std::initializer_list<IROperand> arguments,
            const IROperand& result = EmptyOperand, Callee callee = Callee::kProgram) {
    for (const IROperand& argument : arguments) Emit(IROpcode::PutP, argument);
    Emit(IROpcode::Call, NameOperand(name, callee), EmptyOperand, result);
  }
  void CallLibrary(const char* name, std::initializer_list<IROperand> arguments,
                   const IROperand& result = EmptyOperand) {
    Call(name, arguments, result, Callee::kLibrary);
  }
  void CallBackInto(const char* function) {
    // The address is fetched by the program itself at run time and handed to CallBack, which
    // enters the function with the argument 1. Calls thus go from program to C++ and back into the
    // program.
    const IROperand address = Variable(function);
    Emit(IROpcode::FuncAddr, NameOperand(function), EmptyOperand, address);
    CallLibrary("CallBack", {address, OperandOne});
  }
  void Note(std::int32_t number) { CallLibrary("Note", {IntegerOperand(number)}); }
  void Note(const IROperand& value) { CallLibrary("Note", {value}); }
  void SafePoint() {
    Emit(IROpcode::Intrn, IntegerOperand(static_cast<int>(RuntimeRoutine::KeskYieldToKS)));
  }

  // A Catch without operands starts the closing part of the main program. It is reached in the
  // normal course and also after a failure, so the release code must cope with variables that were
  // never set.
  void EndMain(const Code& release = [] {}) {
    Emit(IROpcode::Catch);
    release();
    Emit(IROpcode::Stop);
  }

  // Makes the new function's scope current and never goes back to the former one. Main program
  // code emitted after this would use the wrong scope.
  void BeginFunction(const char* name, bool isGenerated = false) {
    mScope = MakeRef<Scope>(ScopeKind::kFunction, name, mScopes[0]);
    mScopes.Append(mScope);
    // The slot holds the exception that has reached this function, or 0. It is borrowed, so the
    // code written by Clause and EndFunction unlocks the object explicitly.
    mScope->exceptionSlot =
        mScope->DeclareHidden("exception", TypeKind::kObject, Ownership::kBorrowed);
    Emit(IROpcode::Label, NameOperand(name), isGenerated ? OperandTrue : OperandFalse);
    // Refers to the scope by its index, so the scope must have been appended before. The first
    // function gets 1, because 0 is the global scope.
    Emit(IROpcode::Symbl, IntegerOperand(mScopes.Count() - 1));
  }
  // A clause that takes every exception.
  void Clause(const Code& body) {
    const IROperand slot(mScope->exceptionSlot, TypeKind::kObject);
    const IROperand end = Label();
    // With a slot and a label, Catch is a clause: code that arrives without an exception goes on
    // at the label. With the slot alone, as in EndFunction, both paths run what follows.
    Emit(IROpcode::Catch, slot, EmptyOperand, end);
    // The object is unlocked while the slot still refers to it. Clearing the slot then marks the
    // exception as handled; otherwise EndFunction would find it and raise it again.
    CallLibrary("RuntimeUnlockObject", {slot});
    Emit(IROpcode::Store, OperandZero, EmptyOperand, slot);
    body();
    Emit(IROpcode::Label, end);
  }
  // The clean-up also runs when an exception passes through the function.
  void EndFunction(
      const IROperand& result = EmptyOperand, const Code& cleanUp = [] {}) {
    // After the clean-up the slot decides: 0 skips to the end, anything else is raised again for
    // the caller. The object is unlocked only after that, since raising it needs it. Both paths
    // then meet at the same return, so a function left by an exception also executes Rval and
    // Retrn.
    const IROperand slot(mScope->exceptionSlot, TypeKind::kObject);
    const IROperand end = Label();
    Emit(IROpcode::Catch, slot);
    cleanUp();
    Emit(IROpcode::IfEQi, slot, OperandZero, end);
    CallLibrary("RuntimeReraiseException", {slot});
    CallLibrary("RuntimeUnlockObject", {slot});
    Emit(IROpcode::Label, end);
    if (!result.IsEmpty()) Emit(IROpcode::Rval, result);
    Emit(IROpcode::Retrn);
  }

  template <class Routine>
  void AddRoutine(const char* name, Routine* routine) {
    // Addresses are kept in 32 bits, so this works only where pointers are that size. The
    // signature is not recorded, and the arguments a test emits have to match it by themselves.
    mSymbols.Add(name, static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(routine)));
  }

  std::unique_ptr<LinkedProgram> Link() {
    // Generates afresh from the collected code, so a program can be linked several times. The
    // generated unit is a temporary that lives until the linker returns. The result is null when a
    // name can't be resolved.
    return ::Link(*IA32CodeGenerator().Generate(mCode, mScopes), mSymbols);
  }
  // What the program notes, and behind a stroke how many errors it reports.
  std::string Run() {
    // Drops what an earlier direct run may have left, so that the result belongs to this run
    // alone.
    notes.clear();
    const std::unique_ptr<LinkedProgram> program = Link();
    if (!program) return "not linked";
    program->Run(*this);
    return TakeNotes();
  }
  std::string TakeNotes() {
    // Reads and resets both values in one go, so consecutive runs of the same program can be
    // checked separately. A run without notes or errors gives "| 0".
    return std::exchange(notes, "") + "| " + std::to_string(std::exchange(mErrors, 0));
  }

  // Only the number of reports matters here; their kind and code are ignored.
  void ReportRuntimeError(std::uint8_t, std::int32_t) override { mErrors++; }

 private:
  IRCode mCode;
  SmartRef<Scope> mScope = MakeRef<Scope>(ScopeKind::kGlobal, "", nullptr);
  // The position in this list is the number by which Symbl names a scope.
  SimpleVector<SmartRef<Scope>> mScopes;
  StringMap mSymbols;
  std::int32_t mNextLabel = 1;
  int mErrors = 0;
};

IROperand DoubleOperand(double value) {
  return IROperand::FromConstant(ConstValue::OfDouble(value), TypeKind::kDouble);
}

constexpr std::int32_t kSmallest = std::numeric_limits<std::int32_t>::min();

// Nothing is stored in i or sum beforehand, so the result depends on variables starting at 0. The
// loop adds 0, 1, 2, 3 and 4 to get 10 and stops with i at 5, which the closing part notes.
TEST(IA32CodeGeneratorTest, AMainProgramLoopsAndCallsRoutines) {
  Program program;
  const IROperand i = program.Variable("i");
  const IROperand sum = program.Variable("sum");
  const IROperand isLess = program.Variable("isLess", TypeKind::kBoolean);
  const IROperand next = program.Variable("next");
  const IROperand loop = program.Label();
  const IROperand end = program.Label();
  program.Emit(IROpcode::Label, loop);
  program.Emit(IROpcode::LTi, i, IntegerOperand(5), isLess);
  program.Emit(IROpcode::IfEQi, isLess, OperandFalse, end);
  program.Emit(IROpcode::AddI, sum, i, sum);
  program.Emit(IROpcode::AddI, i, OperandOne, next);
  program.Emit(IROpcode::Store, next, EmptyOperand, i);
  program.SafePoint();
  program.Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, loop);
  program.Emit(IROpcode::Label, end);
  program.Note(sum);
  program.EndMain([&] { program.Note(i); });
  const std::unique_ptr<LinkedProgram> linked = program.Link();
  ASSERT_TRUE(linked);
  for (int run = 0; run < 2; run++) {  // the second one begins with cleared variables, too
    linked->Run(program);
    EXPECT_EQ(program.TakeNotes(), "10 5 | 0");
  }
}

// Each operation with variables, with a constant on either side, and in the comparisons also as a
// condition for a jump.
TEST(IA32CodeGeneratorTest, IntegersAreComputedAndCompared) {
  // Results wrap to 32 bits: 65536 * 65537 is 2^32 + 65536, which leaves 65536. Division truncates
  // towards zero, so -7 / 2 is -3, and a remainder has the sign of the dividend. The smallest
  // integer divided by -1 has a quotient that doesn't fit; the processor's own division would
  // fault there, but the quotient must wrap and the remainder be 0.
  const struct {
    IROpcode opcode;
    std::int32_t a, b, result;
  } cases[] = {
      {IROpcode::AddI, 2147483647, 1, kSmallest},
      {IROpcode::SubI, 3, 5, -2},
      {IROpcode::MulI, 65536, 65537, 65536},
      {IROpcode::DivI, -7, 2, -3},
      {IROpcode::DivI, kSmallest, -1, kSmallest},
      {IROpcode::DivI, 7, -1, -7},
      {IROpcode::Mod, -7, 3, -1},
      {IROpcode::Mod, 7, -3, 1},
      {IROpcode::Mod, kSmallest, -1, 0},
      {IROpcode::EQi, 4, 4, 1},
      {IROpcode::EQi, 4, 5, 0},
      {IROpcode::NEi, 4, 5, 1},
      {IROpcode::LTi, -1, 1, 1},
      {IROpcode::LTi, 1, 1, 0},
      {IROpcode::LEi, 1, 1, 1},
      {IROpcode::LEi, 0, -1, 0},
  };
  for (const auto& [opcode, a, b, result] : cases) {
    Program program;
    const IROperand x = program.Variable("x");
    const IROperand y = program.Variable("y");
    // Both variables are set again in each round, even when a constant takes the place of one, so
    // the four rounds differ only in the operands.
    const auto compute = [&](const IROperand& left, const IROperand& right) {
      const IROperand z = program.Variable("z");
      program.Emit(IROpcode::Store, IntegerOperand(a), EmptyOperand, x);
      program.Emit(IROpcode::Store, IntegerOperand(b), EmptyOperand, y);
      program.Emit(opcode, left, right, z);
      program.Note(z);
      // No jump leads here. The label makes the next round start at a place that code could in
      // general reach from elsewhere.
      program.Emit(IROpcode::Label, program.Label());
    };
    compute(x, y);
    compute(x, IntegerOperand(b));
    compute(IntegerOperand(a), y);
    compute(IntegerOperand(a), IntegerOperand(b));
    program.EndMain();
    const std::string one = std::to_string(result) + " ";
    EXPECT_EQ(program.Run(), one + one + one + one + "| 0") << a << " " << b;
  }
}

TEST(IA32CodeGeneratorTest, DoublesAreComparedAsTheLanguageSays) {
  // A NaN is unequal to everything, itself included, and 1 < NaN is false. NaN <= 1 is
  // nevertheless expected to be true, as if it were computed as "not greater than", so an ordinary
  // IEEE comparison would not do for LEd.
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const struct {
    IROpcode opcode;
    double a, b;
    bool result;
  } cases[] = {
      {IROpcode::EQd, 1.5, 1.5, true}, {IROpcode::EQd, -0.0, 0.0, true},
      {IROpcode::EQd, 1, 2, false},    {IROpcode::EQd, nan, nan, false},
      {IROpcode::NEd, 1, 2, true},     {IROpcode::NEd, 1, 1, false},
      {IROpcode::NEd, nan, 1, true},   {IROpcode::LTd, 1, 2, true},
      {IROpcode::LTd, 2, 2, false},    {IROpcode::LTd, 1, nan, false},
      {IROpcode::LEd, 2, 2, true},     {IROpcode::LEd, 3, 2, false},
      {IROpcode::LEd, nan, 1, true},
  };
  for (const auto& [opcode, a, b, result] : cases) {
    Program program;
    const IROperand x = program.Variable("x", TypeKind::kDouble);
    program.Emit(IROpcode::Store, DoubleOperand(a), EmptyOperand, x);
    const IROperand value = program.Variable("value", TypeKind::kBoolean);
    program.Emit(opcode, x, DoubleOperand(b), value);
    program.Note(value);
    // The same as a jump, taken when the comparison holds and when it doesn't.
    for (const IROperand& wanted : {OperandTrue, OperandFalse}) {
      const IROperand condition = program.Variable("condition", TypeKind::kBoolean);
      const IROperand end = program.Label();
      program.Emit(opcode, x, DoubleOperand(b), condition);
      // With true wanted, the jump skips the note when the comparison holds; with false wanted,
      // when it fails. Exactly one 7 must remain in either case. None or two would mean that the
      // two jumps disagree about the comparison.
      program.Emit(IROpcode::IfEQi, condition, wanted, end);
      program.Note(7);
      program.Emit(IROpcode::Label, end);
    }
    program.EndMain();
    EXPECT_EQ(program.Run(), result ? "1 7 | 0" : "0 7 | 0") << a << " " << b;
  }
}

TEST(IA32CodeGeneratorTest, DoublesAndSinglesTravelThroughCallsAndMemory) {
  Program program;
  const IROperand x = program.Variable("x", TypeKind::kDouble);
  const IROperand single = program.Variable("single", TypeKind::kSingle);
  const IROperand rounded = program.Variable("rounded");
  const IROperand address = program.Variable("address");
  program.CallLibrary("Scale", {DoubleOperand(2.5), IntegerOperand(4), DoubleOperand(0.5)}, x);
  // Halves go to the even neighbour: 10.5 becomes 10, and the -11.5 computed below becomes -12.
  // Truncating would give -11 there, and rounding halves away from zero would give 11 here.
  program.Emit(IROpcode::DtoI, x, EmptyOperand, rounded);
  program.Note(rounded);  // 10.5
  program.Emit(IROpcode::NegD, x, EmptyOperand, x);
  program.Emit(IROpcode::AddD, x, DoubleOperand(-1), x);
  program.Emit(IROpcode::DtoI, x, EmptyOperand, rounded);
  program.Note(rounded);  // -11.5

  // A Single has lost the small part when it is read again, through its address, too.
  program.Emit(IROpcode::Store, DoubleOperand(16777217), EmptyOperand, single);
  // 16777217 is 2^24 + 1, which needs one bit more than a Single has, so 16777216 is stored and
  // the difference is 216. A value kept in a register at full precision would give 217.
  program.Emit(IROpcode::SubD, single, DoubleOperand(16777000), x);
  program.Emit(IROpcode::DtoI, x, EmptyOperand, rounded);
  program.Note(rounded);
  program.Emit(IROpcode::Ref, single, EmptyOperand, address);
  // Writes the variable through its address and reads it back the same way; 3.5 then rounds to the
  // even 4.
  program.Emit(IROpcode::PokeF, DoubleOperand(3.5), EmptyOperand, address);
  program.Emit(IROpcode::PeekF, address, OperandZero, single);
  program.Emit(IROpcode::DtoI, single, EmptyOperand, rounded);
  program.Note(rounded);

  // The function is written further down, as names are resolved later. 9 / 2 is 4.5, which rounds
  // to 4.
  program.Call("Half%d", {DoubleOperand(9)}, x);
  program.Emit(IROpcode::DtoI, x, EmptyOperand, rounded);
  program.Note(rounded);
  program.EndMain();

  program.BeginFunction("Half%d");
  const IROperand parameter = program.Variable("parameter", TypeKind::kDouble);
  program.Emit(IROpcode::GetP, EmptyOperand, EmptyOperand, parameter);
  program.Emit(IROpcode::DivD, parameter, DoubleOperand(2), parameter);
  program.EndFunction(parameter);
  EXPECT_EQ(program.Run(), "10 -12 216 4 4 | 0");
}

// Whatever holds a variable's value, a store through the variable's address is seen.
TEST(IA32CodeGeneratorTest, StoresThroughAddressesAreSeen) {
  Program program;
  const IROperand x = program.Variable("x");
  const IROperand address = program.Variable("address");
  program.Emit(IROpcode::Store, OperandOne, EmptyOperand, x);
  program.Emit(IROpcode::Ref, x, EmptyOperand, address);
  // The generator must not go on using a copy of x from before this store: the next note has to
  // show 2, not 1.
  program.Emit(IROpcode::PokeI, IntegerOperand(2), EmptyOperand, address);
  program.Note(x);
  program.Emit(IROpcode::PokeI, IntegerOperand(512), EmptyOperand, address);
  // 512 is 0x200, and replacing its lowest byte by 1 gives 0x201, or 513. Writing four bytes would
  // leave 1. Reading one byte back afterwards gives 1.
  program.Emit(IROpcode::PokeB, OperandOne, OperandZero, address);  // one byte
  program.Note(x);
  program.Emit(IROpcode::PeekB, address, OperandZero, x);
  program.Note(x);
  program.EndMain();
  EXPECT_EQ(program.Run(), "2 513 1 | 0");
}

// A routine fails in Thrower, whose clean-up runs. Catcher takes the exception, and its caller goes
// on with the result.
TEST(IA32CodeGeneratorTest, AClauseTakesAnException) {
  Program program;
  const IROperand result = program.Variable("result");
  program.Call("Catcher", {}, result);
  program.Note(result);
  program.EndMain();

  program.BeginFunction("Thrower");
  // FailWith takes one argument, and Thrower, called below with two, takes none. The surplus ones
  // are on the stack when the exception comes, and the clean-up and the clause must still find
  // their variables.
  program.CallLibrary("FailWith", {OperandZero, OperandZero, OperandZero});
  program.Note(-1);
  program.EndFunction(OperandOne, [&] { program.Note(1); });

  program.BeginFunction("Catcher");
  const IROperand answer = program.Variable("answer");
  program.Call("Thrower", {OperandOne, OperandOne});
  program.Note(-2);
  program.Clause([&] {
    program.Note(2);
    program.Emit(IROpcode::Store, IntegerOperand(42), EmptyOperand, answer);
  });
  // The clean-up runs here without an exception, because the clause has cleared the slot, so 42 is
  // returned as usual.
  program.EndFunction(answer, [&] { program.Note(3); });
  EXPECT_EQ(program.Run(), "1 2 3 42 | 2");
}

// A function that lets an exception out gives 0, whatever it has computed, and leaves the x87
// registers empty: there are only eight.
TEST(IA32CodeGeneratorTest, AFunctionLeftByAnExceptionGivesZero) {
  Program program;
  const IROperand x = program.Variable("x", TypeKind::kDouble);
  const IROperand number = program.Variable("number");
  // The calls are written out ten times. If one x87 register stayed occupied after each, the eight
  // would be used up before the last call, which needs a register for its result.
  for (int i = 0; i < 10; i++) program.Call("Catcher%", {});
  program.Call("Thrower%", {}, x);
  // Adding 3 to the result shows that it is a usable 0 and not just something that rounds to it.
  program.Emit(IROpcode::AddD, x, DoubleOperand(3), x);
  program.Emit(IROpcode::DtoI, x, EmptyOperand, number);
  program.Note(number);
  program.EndMain();

  program.BeginFunction("Thrower%");
  const IROperand result = program.Variable("result", TypeKind::kDouble);
  program.CallLibrary("FailWith", {OperandZero});
  program.Emit(IROpcode::Store, DoubleOperand(5), EmptyOperand, result);
  program.EndFunction(result);

  program.BeginFunction("Catcher%");
  const IROperand unused = program.Variable("unused", TypeKind::kDouble);
  program.Call("Thrower%", {}, unused);
  program.Clause([] {});
  program.EndFunction();
  EXPECT_EQ(program.Run(), "3 | 22");
}

// The program calls the library, which calls the program back, where an exception is raised. The
// C++ function between them ends in order.
TEST(IA32CodeGeneratorTest, ExceptionsPassCppFrames) {
  Program program;
  program.Call("Outer", {});
  program.EndMain();

  program.BeginFunction("Inner");
  program.CallLibrary("FailWith", {OperandZero});
  program.Note(-1);
  program.EndFunction(EmptyOperand, [&] { program.Note(1); });

  program.BeginFunction("Outer");
  // CallBack returns before the clause of this function is entered, hence "1 back 2". The -2
  // behind the call is skipped.
  program.CallBackInto("Inner");
  program.Note(-2);
  program.Clause([&] { program.Note(2); });
  program.EndFunction();
  EXPECT_EQ(program.Run(), "1 back 2 | 2");
}

// What a clean-up raises goes to the caller, and not also to the caller's caller.
TEST(IA32CodeGeneratorTest, ACleanUpMayRaise) {
  Program program;
  program.Call("Outer", {});
  program.EndMain();

  program.BeginFunction("Inner");
  program.CallLibrary("FailWith", {OperandZero});
  // The exception raised here doesn't cut the clean-up short: the 1 behind it is still noted, and
  // the function leaves with an exception only at its end.
  program.EndFunction(EmptyOperand, [&] {
    program.CallLibrary("FailWith", {OperandOne});
    program.Note(1);
  });

  program.BeginFunction("Middle");
  program.Call("Inner", {});
  program.Note(-1);
  program.Clause([&] { program.Note(2); });
  program.EndFunction();

  program.BeginFunction("Outer");
  program.Call("Middle", {});
  // Reached because Middle has dealt with everything. A -2 from the clause below would mean that
  // one of the two exceptions was still pending.
  program.Note(3);
  program.Clause([&] { program.Note(-2); });
  program.EndFunction();
  EXPECT_EQ(program.Run(), "1 2 3 | 3");
}

TEST(IA32CodeGeneratorTest, TheMainProgramEndsWhenARoutineFails) {
  Program program;
  const IROperand zero = program.Variable("zero");
  program.CallLibrary("RuntimeRaiseException", {OperandZero});
  program.Note(1);
  program.Call("Thrower", {});
  program.Note(2);
  // The divisor is a variable that is still 0, while Thrower uses a constant 0, so both forms of
  // the check are covered. Notes 1 and 2 show that the main program went on after the earlier
  // failures; this division leads straight to the closing part.
  program.Emit(IROpcode::DivI, OperandOne, zero, zero);
  program.Note(-1);
  program.EndMain([&] {
    // A failure in the closing part doesn't end it, so 3 is noted.
    program.CallLibrary("FailWith", {OperandZero});
    program.Note(3);
  });

  program.BeginFunction("Thrower");
  program.Emit(IROpcode::Mod, OperandOne, OperandZero, program.Variable("rest"));
  program.Note(-2);
  program.EndFunction();
  EXPECT_EQ(program.Run(), "1 2 3 | 5");
}

TEST(IA32CodeGeneratorTest, EndlessRecursionIsAnException) {
  Program program;
  program.Call("Catcher", {});
  program.EndMain();

  program.BeginFunction("Recursion");
  program.Call("Recursion", {});
  program.EndFunction();

  program.BeginFunction("LargeFrames");
  // 2000 doubles take 16,000 bytes, several memory pages. Such a frame can step far past the end
  // of the stack at once, so the check has to allow for the frame's size.
  for (int i = 0; i < 2000; i++) program.Variable("filler", TypeKind::kDouble);
  program.Call("LargeFrames", {});
  program.EndFunction();

  program.BeginFunction("Catcher");
  program.Call("Recursion", {});
  program.Clause([&] { program.Note(1); });
  // The second overflow happens in the same run, so the first must have left the stack usable and
  // the check in force. The clause after it covers only the code since the previous clause.
  program.Call("LargeFrames", {});
  program.Clause([&] { program.Note(2); });
  program.EndFunction();
  EXPECT_EQ(program.Run(), "1 2 | 2");

  // Another thread has a stack elsewhere in memory, so the limit has to be that of the running
  // thread. Joining before the comparison also keeps the shared notes free of concurrent use.
  std::string notesOfThread;
  std::thread([&] { notesOfThread = program.Run(); }).join();
  EXPECT_EQ(notesOfThread, "1 2 | 2");
}

// A program that counts for ever, in a function that the library has called back.
class EndlessProgram : public Program {
 public:
  // It pauses in its loop, or where it calls a function.
  explicit EndlessProgram(bool inLoop) {
    CallBackInto("Endless");
    Note(-1);
    EndMain([this] { Note(3); });

    BeginFunction("Nothing");
    EndFunction();

    BeginFunction("Endless");
    const IROperand loop = Label();
    Emit(IROpcode::Label, loop);
    // The two ways of pausing are tried separately: an explicit safe point, or a call to an empty
    // function, with no safe point written in either function.
    if (inLoop) {
      SafePoint();
    } else {
      Call("Nothing", {});
    }
    Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, loop);
    // Discarding the program must not be caught here, although this clause takes exceptions of any
    // kind.
    Clause([this] { Note(-2); });
    // Clean-ups do run when the program is discarded, and they may call functions and even go
    // through the library again.
    EndFunction(EmptyOperand, [this] {
      Note(1);
      Call("Nothing", {});
      CallBackInto("Generated");
    });

    // The only function marked as generated. Its note of 2 shows that it still does its work while
    // the program is being discarded.
    BeginFunction("Generated", true);
    Note(2);
    EndFunction(OperandOne);
  }
};

TEST(IA32CodeGeneratorTest, ProgramsPauseAndCanBeDiscarded) {
  using std::chrono::milliseconds;
  for (const bool inLoop : {true, false}) {
    EndlessProgram program(inLoop);
    const std::unique_ptr<LinkedProgram> endless = program.Link();

    Program other;
    other.Call("Thrower", {});
    other.Note(9);
    other.EndMain();
    other.BeginFunction("Thrower");
    other.CallLibrary("FailWith", {OperandZero});
    other.EndFunction();
    const std::unique_ptr<LinkedProgram> whole = other.Link();

    TimeSlices slices;
    std::thread thread([&] {
      // End tells the other side that the program is over, and so comes only after Run has
      // returned, with the closing part done.
      endless->Run(program, &slices);
      slices.End();
    });
    for (int i = 0; i < 20; i++) {
      // False means the program has not ended, which it never does by itself. The lengths cycle
      // through 0, 1 and 2 milliseconds.
      EXPECT_FALSE(slices.RunFor(milliseconds(i % 3)));
      // A second program raises and passes on an exception in this thread between two slices, and
      // neither program may disturb the other.
      whole->Run(other);
      EXPECT_EQ(other.TakeNotes(), "9 | 2");
    }
    slices.Discard();
    // The notes are complete only once the thread has finished. Endless notes 1, Generated 2, then
    // the inner and the outer CallBack return, and the main program notes 3 without reaching its
    // -1.
    thread.join();
    EXPECT_EQ(program.TakeNotes(), "1 2 back back 3 | 0");
  }
}

// An event handler may run the program that has called it. Each run has variables of its own.
Program* nestedProgram;
LinkedProgram* nestedLinked;
// Ends the nesting at the third level. It is a plain function, so the program to run comes from
// the two globals, which must be set before the first run.
void RunAgain(std::int32_t depth) {
  if (depth < 3) nestedLinked->Run(*nestedProgram);
}

TEST(IA32CodeGeneratorTest, RunsNest) {
  Program program;
  // Static, so that the lambda below can use it without a capture and still convert to a function
  // pointer. It is reset because it would keep its value if the test were repeated.
  static std::int32_t depth;
  depth = 0;
  const IROperand own = program.Variable("own");
  program.AddRoutine("RunAgain", &RunAgain);
  program.AddRoutine(
      "NextDepth", +[] { return ++depth; });
  program.CallLibrary("NextDepth", {}, own);
  program.CallLibrary("RunAgain", {own});
  program.Note(own);
  program.CallLibrary("FailWith", {OperandZero});
  program.EndMain([&] { program.Note(own); });
  const std::unique_ptr<LinkedProgram> linked = program.Link();
  nestedProgram = &program;
  nestedLinked = linked.get();
  linked->Run(program);
  // The innermost run finishes first. Each notes its own number twice, before its failure and in
  // its closing part; shared variables would give 3 throughout.
  EXPECT_EQ(program.TakeNotes(), "3 3 2 2 1 1 | 3");
}

// The host's functions find the stack and the processor as the host's own code has them.
FloatingPointModes modesInHost;
std::int32_t HostFunction(std::int32_t number) {
  // The compiler may place this array on the assumption that the caller aligned the stack. If the
  // generated call did not, the remainder shows it and the result is 0 instead of 42.
  alignas(16) volatile char aligned[16] = {};
  modesInHost = GetFloatingPointModes();
  return reinterpret_cast<std::uintptr_t>(aligned) % 16 == 0 ? number + 1 : 0;
}

TEST(IA32CodeGeneratorTest, HostFunctionsHaveTheirOwnModes) {
  constexpr FloatingPointModes kHostModes = {0x037F, 0x9FC0};
  Program program;
  const IROperand result = program.Variable("result");
  const auto address = static_cast<std::int32_t>(reinterpret_cast<std::uintptr_t>(&HostFunction));
  program.Emit(IROpcode::PutP, IntegerOperand(41));
  program.Emit(IROpcode::CallInd, IntegerOperand(address), EmptyOperand, result);
  program.Note(result);
  program.EndMain();
  // Must be in force before the program starts, since these are the modes the host function has to
  // find and the x87 mode that must be back after the run.
  const FloatingPointScope modes(kHostModes);
  EXPECT_EQ(program.Run(), "42 | 0");
  EXPECT_EQ(modesInHost.x87, kHostModes.x87);
  EXPECT_EQ(modesInHost.sse, kHostModes.sse);
  EXPECT_EQ(GetFloatingPointModes().x87, kHostModes.x87);
}

TEST(IA32CodeGeneratorTest, AnEmptyProgramIsAFrame) {
  IRCode code;
  code.Append({IROpcode::Catch, EmptyOperand, EmptyOperand, EmptyOperand, 0});
  code.Append({IROpcode::Stop, EmptyOperand, EmptyOperand, EmptyOperand, 0});
  const std::unique_ptr<CodeUnit> unit = IA32CodeGenerator().Generate(code, {});
  // The bytes are compared exactly, so a deliberate change to how a frame is set up or left has to
  // be repeated here.
  const std::vector<std::uint8_t> expected = {0x55, 0x8B, 0xEC, 0xC9, 0xC3};
  EXPECT_EQ(unit->functions[0].Bytes(), expected);
}

TEST(IA32CodeGeneratorTest, AnUnknownNameIsNotLinked) {
  // "Note" exists only as a library routine and "Own" only as a function of the program. Each is
  // called as the other kind, and linking must fail rather than fall back on the namesake.
  for (const Callee callee : {Callee::kProgram, Callee::kLibrary}) {
    Program program;
    // Each side has such a function, but the other one is meant.
    program.Call(callee == Callee::kProgram ? "Note" : "Own", {}, EmptyOperand, callee);
    program.EndMain();
    program.BeginFunction("Own");
    program.EndFunction();
    EXPECT_FALSE(program.Link());
  }
}

}  // namespace
