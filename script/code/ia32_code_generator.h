// The back end for IA-32. It goes through the intermediate code once and writes the machine code
// of each instruction.
//
// Every variable has a home: global ones in the program's data, those of functions, and what only
// the main program names as long as its frame is small, in the frame, fields in the object that
// SetMe named. A result goes to its home at once, and the register that it came from stands for it
// until something may have changed it. Only transient variables stay out of memory, as long as
// there are registers, and those that a function uses most: each of them has a register for its
// home.
//
// A function's frame, seen from ebp:
//   +8   the arguments, the first one first: these are the parameters
//   +4   the return address
//    0   the caller's ebp
//   -4   the variables that are in memory, all 0 at entry
//        below them the saved ebx, esi and edi, as far as the function uses them
// The caller removes the arguments. Results travel in eax, those of type Single and Double in
// ST(0).
//
// A list of calls tells a raised exception which clause takes it; see script/base/call_site.h.
#pragma once

#include <array>
#include <optional>
#include <unordered_map>
#include <vector>

#include "script/code/code_generator.h"
#include "script/code/ia32_assembler.h"
#include "script/code/variable_uses.h"

// What a constant is as a word; 0 for those that aren't one, such as nil.
std::int32_t WordOf(const IROperand& constant);

class IA32CodeGenerator : public CodeGenerator, private Assembler {
 public:
  std::unique_ptr<CodeUnit> Generate(const IRCode& program,
                                     const SimpleVector<SmartRef<Scope>>& scopes) override;

 private:
  // A set of registers, a bit for each.
  using Registers = std::uint32_t;
  static constexpr Registers Only(Register which) { return 1u << which; }
  static constexpr Registers kGeneral = 0xCF;     // without esp and ebp
  static constexpr Registers kWithLowByte = 0xF;  // eax, ecx, edx, ebx
  static constexpr Registers kSaved = 0xC8;       // ebx, esi, edi: a call leaves them alone
  static constexpr Registers kDouble = 0xFF00;
  static constexpr int kRegisterCount = 16;
  // Functions that need more than this for their frame and arguments test for so much.
  static constexpr std::int32_t kLargeFrame = 4096;

  struct RegisterContents {
    std::vector<const Symbol*> variables;  // whose current value it has
    std::int32_t lastUse = 0;
  };

  // A variable whose value, which is also in memory, a register has at some place in the code.
  struct HeldDouble {
    Register holder;
    const Symbol* variable;
  };

  // Calls a routine for what rarely happens. It stands apart, so that the usual way doesn't jump,
  // and leaves all general registers as they are.
  struct Detour {
    std::vector<std::uint32_t> jumps;  // that lead to it
    ScriptString routine;
    Register argument = kNoRegister;
    std::uint32_t resumption = 0;
    Register divisor = kNoRegister;        // of a division
    std::vector<HeldDouble> doubles = {};  // that the call takes away
  };

  // The same for a text function, which gives a result.
  struct TextDetour {
    std::vector<std::uint32_t> jumps;
    const char* routine;
    std::array<Register, 2> arguments;
    bool isForOneLetter;  // a third argument, 1
    Register result;
    std::uint32_t resumption = 0;
  };

  // A conditional jump, taken when the condition is true, or when it isn't.
  struct Branch {
    const IROperand& label;
    bool isTaken;
  };

  struct Jump {
    std::uint32_t field;
    std::int32_t label;
  };

  // A loop whose first instruction decides whether it goes on. The jump at its end decides that
  // itself, and leads behind the first decision.
  struct Loop {
    const IRInstruction* comparison;
    const IROperand* end;
    bool endsWhenTrue;
    std::uint32_t body;
    std::vector<HeldDouble> doubles;  // where the body begins
    // The first thing in the body may be a test that this variable isn't nil. Rounds that haven't
    // changed it go on behind the test.
    const Symbol* tested = nullptr;
    std::uint32_t behindTest = 0;
  };

  // A Catch that normal flow passes, with what leads to it. Its code stands behind the function,
  // and so do the instructions from `begin` to `end`, which only exceptions need.
  struct Handler {
    std::vector<Detour> detours;
    std::vector<std::uint32_t> boundsJumps;
    std::vector<std::uint32_t> nilJumps;
    std::vector<std::uint32_t> calls;
    std::vector<std::uint32_t> discardJumps;
    const IROperand* slot;
    std::uint32_t resumption;
    std::int32_t begin;
    std::int32_t end;
  };

  // What is known of the function that is being written.
  struct Function {
    std::int32_t number = 0;  // in the order of the program
    bool isMain = false;
    bool isGenerated = false;  // by the compiler, not written in the script
    std::int32_t frameSize = 0;
    std::vector<const IROperand*> arguments;  // of the coming call
    std::int32_t mostArguments = 0;           // of any call, in bytes
    const IROperand* result = nullptr;
    const IROperand* self = nullptr;  // the object whose fields are named
    std::int32_t selfOffset = 0;      // where they start in it

    std::unordered_map<std::int32_t, std::uint32_t> labels;
    std::vector<Jump> jumps;
    std::vector<std::uint32_t> returns;            // jumps to the exit, with the result in eax
    std::unordered_map<std::int32_t, Loop> loops;  // by their labels
    Loop* newestLoop = nullptr;
    std::vector<Detour> detours;
    std::vector<TextDetour> textDetours;
    std::vector<std::uint32_t> boundsJumps;   // taken when an index lies outside its array
    std::vector<std::uint32_t> nilJumps;      // taken when an object is nil
    std::vector<std::uint32_t> calls;         // that no clause has yet
    std::vector<std::uint32_t> discardJumps;  // from clauses to the default handler
    std::vector<Handler> handlers;
    std::vector<std::uint32_t> stackPositions;  // fields that get the place of esp in the frame

    std::array<RegisterContents, kRegisterCount> registers;
    std::optional<Place> element;             // where the next access goes
    std::vector<const Symbol*> thereObjects;  // variables that aren't nil, as a test has shown
    Registers kept = 0;                       // the homes of variables
    Registers used = 0;                       // written anywhere in it
    Registers busy = 0;                       // in the current instruction
    std::int32_t uses = 0;
  };

  // ia32_code_generator.cpp: functions, labels and the choice by opcode.
  void TranslateRange(std::int32_t begin, std::int32_t end);
  void BeginFunction(const ScriptString& name, std::int32_t number);
  void EndFunction();
  void PatchJumps();
  std::vector<Register> SavedRegisters() const;
  void EmitEntry(const RelocatableCode& body);
  void EmitExit();
  void ClearFrame(std::int32_t size);
  void PlaceParameters();
  // The test of the stack at entry, and what follows where there isn't enough.
  std::uint32_t EmitStackTest(std::int32_t neededStack);
  void EmitStackDetour(std::uint32_t jump, std::uint32_t body, std::int32_t neededStack);
  void EmitResult();
  void Translate(const IRInstruction& instruction);
  void TranslateLabel(const IRInstruction& instruction);
  void EmitJumpTo(const IROperand& label);
  void EmitJumpTo(const IROperand& label, Condition condition);

  // ia32_registers.cpp: where values are.
  Register Allocate(Registers choice);
  Register Find(const IROperand& operand, Registers choice);
  void CountRead(const IROperand& operand);
  // A register with the operand's value, to be read only.
  Register Load(const IROperand& operand, Registers choice);
  Register Load(const IROperand& operand);
  // A register with the value that can be changed.
  Register LoadCopy(const IROperand& operand);
  void LoadCopyInto(Register target, const IROperand& operand);
  // Where an instruction can read the operand: its register, or else its place in memory.
  Place Read(const IROperand& operand);
  Place Home(const Symbol& variable);
  // Of a function's variable. It gets one when it first needs it.
  std::int32_t PlaceInFrame(const Symbol& variable);
  void Move(Register target, const Place& source);
  // The register's value is the variable's from now on.
  void Store(Register source, const IROperand& variable);
  // Straight into memory, if the constant is a word and the variable lies there.
  bool StoreConstant(const IROperand& constant, const IROperand& variable);
  void StoreFromX87(const IROperand& variable);
  void Forget(const Symbol& variable);
  // Makes the register free. What only it knows goes to memory.
  void Vacate(Register which);
  // Makes the register that is the variable's home ready for a new value.
  void Renew(const Symbol& variable);
  void VacateDoubles();
  // Gives the register the value of a variable, which is also in memory.
  void Hold(Register holder, const Symbol& variable);
  void VacateForCall();
  void ForgetShared();
  void ForgetAll();

  // ia32_values.cpp: moves, memory, arithmetic, comparisons, conversions.
  void TranslateRef(const IROperand& variable, const IROperand& result);
  Place PlaceInMemory(const IROperand& address, const IROperand& offset);
  void TranslatePeek(const IRInstruction& instruction);
  void TranslatePoke(const IRInstruction& instruction);
  bool IsRightBetter(const IRInstruction& instruction);
  void TranslateIntegerArithmetic(const IRInstruction& instruction);
  void TranslateDoubleArithmetic(const IRInstruction& instruction);
  void TranslateDivision(const IRInstruction& instruction);
  void DivideByConstant(const IRInstruction& instruction, std::int32_t divisor);
  void TranslateNegation(const IRInstruction& instruction);
  Condition CompareIntegers(const IRInstruction& instruction);
  void TranslateIntegerComparison(const IRInstruction& instruction);
  void TranslateDoubleComparison(const IRInstruction& instruction);
  void TranslateIntegerBranch(const IRInstruction& instruction, const IROperand& label,
                              bool isTaken);
  void TranslateDoubleBranch(const IRInstruction& instruction, const IROperand& label,
                             bool isTaken);
  std::optional<Branch> TakeBranch(const IROperand& condition);
  void TranslateConversion(const IRInstruction& instruction);

  // ia32_loops.cpp: what makes loops fast.
  void KeepMostUsed();
  Register FindChanged(const IROperand& changed, const IROperand& result);
  bool IsOnlyForNext(const IROperand& result);
  bool IsNext(const IROperand& label);
  void TranslateJump(const IROperand& label);
  void NoteLoop(const IRInstruction& comparison, const IROperand& end, bool endsWhenTrue);
  std::vector<HeldDouble> FindDoubles(const IROperand& label);

  // ia32_calls.cpp: calls and exceptions.
  void PushArgument(const IROperand& argument);
  bool TranslateReturn(const IRInstruction& store);
  void TranslateCall(const IRInstruction& instruction);
  // Directly behind a call.
  void NoteCall() { mFunction.calls.push_back(Size()); }
  void TranslateCatch(const IROperand& slot, const IROperand& end);
  void EmitHandler(Handler& handler);
  std::uint32_t EmitLandingPad(const IROperand& slot);

  // ia32_in_place.cpp: what a routine does in a few instructions, without calling it.
  bool TranslateInPlace(const IRInstruction& instruction);
  void TranslateSafePoint();
  void TranslateElementSearch(const IROperand& result);
  Register LoadCounted(const IROperand& counted);
  void LockText(const IROperand& text);
  void UnlockText(const IROperand& text);
  bool IsSelf(const IROperand& object) const;
  void LockObject(const IROperand& object);
  void UnlockObject(const IROperand& object);
  bool JoinWithAccess(const IROperand& address, const Place& place);
  void TranslateNilTest(const IROperand& object);
  bool IsThere(const Symbol* variable) const;
  void TestForNil(const IROperand& operand, const Place& place, std::vector<std::uint32_t>& jumps);
  bool HasDetours() const {
    return !mFunction.detours.empty() || !mFunction.boundsJumps.empty() ||
           !mFunction.nilJumps.empty();
  }
  void EmitDetours();
  void EmitFailure(std::vector<std::uint32_t>& jumps, const ScriptString& routine);
  void EmitDetour(const Detour& detour);

  // ia32_texts.cpp: the letters of texts.
  bool TranslateTextFunction(const IRInstruction& call);
  void TranslateTextLength(const IROperand& text, const IROperand& result);
  void TranslateLetter(const IROperand& text, const IROperand& position, const IROperand& result);
  bool TranslateTextEquality(const IROperand& result);
  void EndTextDetour(TextDetour detour);
  void EmitTextDetours();

  const IRCode* mProgram = nullptr;
  std::int32_t mCurrent = 0;  // the instruction that is being translated
  std::int32_t mNext = 0;     // the one after it
  std::unique_ptr<VariableUses> mUses;
  std::unique_ptr<CodeUnit> mUnit;
  Function mFunction;
};
