// Small programs in intermediate code, written as the translators would, that are generated, linked
// and run. They report through the routine "Note".
#include "code/ia32_code_generator.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <string>
#include <thread>

#include "code/linker.h"
#include "runtime/exceptions.h"
#include "runtime/objects.h"
#include "runtime/program_gate.h"
#include "runtime/program_support.h"
#include "runtime/stack_limit.h"
#include "runtime/time_slices.h"
#include "script_base/check.h"

namespace {

std::string notes;
std::int32_t TakeNote(std::int32_t number) {
  notes += std::to_string(number) + " ";
  return number;
}

// As generated code calls it: with arguments of both sizes, and a result in ST(0).
double Scale(double value, std::int32_t factor, double more) {
  return value * factor + more;
}

void FailWith(std::int32_t exceptionClass) {
  RaiseNewException(static_cast<BuiltInClass>(exceptionClass));
}

// Calls back into the program, as the end of an object does.
std::int32_t CallBack(const void* function, void* argument) {
  const std::string ownedHere = "back ";
  const std::uint32_t result = EnterProgram(function, argument);
  notes += ownedHere;
  return static_cast<std::int32_t>(result);
}

class Program : public RuntimeServices {
 public:
  using Code = std::function<void()>;

  Program() {
    mScopes.Append(mScope);
    AddProgramSupport(mSymbols);
    AddRoutine("Note", &TakeNote);
    AddRoutine("Scale", &Scale);
    AddRoutine("FailWith", &FailWith);
    AddRoutine("CallBack", &CallBack);
    AddRoutine("KeskYieldToKS", &KeskYieldToKS);
    AddRoutine("RuntimeRaiseException", &RaiseException);
    AddRoutine("RuntimeReraiseException", &ReraiseException);
    AddRoutine("RuntimeUnlockObject", &RuntimeUnlockObject);
  }

  // A new variable of the main program, or of the function that is being written.
  IROperand Variable(const char* name, const TypeDescriptor& type = TypeKind::kInteger) {
    return {mScope->Declare(name, type), type};
  }
  IROperand Label() { return IntegerOperand(mNextLabel++); }

  void Emit(IROpcode opcode, const IROperand& a = EmptyOperand, const IROperand& b = EmptyOperand,
            const IROperand& c = EmptyOperand) {
    mCode.Append({opcode, a, b, c, 0});
  }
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
    const IROperand address = Variable(function);
    Emit(IROpcode::FuncAddr, NameOperand(function), EmptyOperand, address);
    CallLibrary("CallBack", {address, OperandOne});
  }
  void Note(std::int32_t number) { CallLibrary("Note", {IntegerOperand(number)}); }
  void Note(const IROperand& value) { CallLibrary("Note", {value}); }
  void SafePoint() {
    Emit(IROpcode::Intrn, IntegerOperand(static_cast<int>(RuntimeRoutine::KeskYieldToKS)));
  }

  void EndMain(const Code& release = [] {}) {
    Emit(IROpcode::Catch);
    release();
    Emit(IROpcode::Stop);
  }

  void BeginFunction(const char* name, bool isGenerated = false) {
    mScope = MakeRef<Scope>(ScopeKind::kFunction, name, mScopes[0]);
    mScopes.Append(mScope);
    mScope->exceptionSlot =
        mScope->DeclareHidden("exception", TypeKind::kObject, Ownership::kBorrowed);
    Emit(IROpcode::Label, NameOperand(name), isGenerated ? OperandTrue : OperandFalse);
    Emit(IROpcode::Symbl, IntegerOperand(mScopes.Count() - 1));
  }
  // A clause that takes every exception.
  void Clause(const Code& body) {
    const IROperand slot(mScope->exceptionSlot, TypeKind::kObject);
    const IROperand end = Label();
    Emit(IROpcode::Catch, slot, EmptyOperand, end);
    CallLibrary("RuntimeUnlockObject", {slot});
    Emit(IROpcode::Store, OperandZero, EmptyOperand, slot);
    body();
    Emit(IROpcode::Label, end);
  }
  // The clean-up also runs when an exception passes through the function.
  void EndFunction(
      const IROperand& result = EmptyOperand, const Code& cleanUp = [] {}) {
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
    mSymbols.Add(name, static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(routine)));
  }

  std::unique_ptr<LinkedProgram> Link() {
    return ::Link(*IA32CodeGenerator().Generate(mCode, mScopes), mSymbols);
  }
  // What the program notes, and behind a stroke how many errors it reports.
  std::string Run() {
    notes.clear();
    const std::unique_ptr<LinkedProgram> program = Link();
    if (!program) return "not linked";
    program->Run(*this);
    return TakeNotes();
  }
  std::string TakeNotes() {
    return std::exchange(notes, "") + "| " + std::to_string(std::exchange(mErrors, 0));
  }

  void ReportRuntimeError(std::uint8_t, std::int32_t) override { mErrors++; }

 private:
  IRCode mCode;
  SmartRef<Scope> mScope = MakeRef<Scope>(ScopeKind::kGlobal, "", nullptr);
  SimpleVector<SmartRef<Scope>> mScopes;
  StringMap mSymbols;
  std::int32_t mNextLabel = 1;
  int mErrors = 0;
};

IROperand DoubleOperand(double value) {
  return IROperand::FromConstant(ConstValue::OfDouble(value), TypeKind::kDouble);
}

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
  for (int run = 0; run < 2; run++) {
    linked->Run(program);
    EXPECT_EQ(program.TakeNotes(), "10 5 | 0");
  }
}

}  // namespace
