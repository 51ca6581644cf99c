// The back end for PowerPC. It goes through the intermediate code once and writes the machine code
// of each instruction. There are no exceptions on this target: clauses are written, and the calls
// that they cover are marked, but nothing raises.
//
// Every variable has a home in memory: global ones in the data block, those of functions in the
// frame, fields in the object that SetMe named. A result goes to its home at once, and the register
// that it came from stands for it until something may have changed it.
//
// r0, f0       for a moment within one instruction's code, like the 8 bytes below r1
// r1           the frame
// r2           the data block; see powerpc_glue.h
// r3 to r10    arguments, and the result
// f1 to f13    Single and Double arguments, and the result
// r12          the function that is called through a descriptor
// r13 to r31, f14 to f31   values; each function leaves them as they were
//
// A function's frame, seen from r1:
//    0   the caller's r1
//    4   the condition register, as a function that is called saves it
//    8   the link register, likewise
//   20   the data block, while a call is outside the program
//   24   the arguments of calls, each at its place in the list, although most travel in registers
//        the result, if there is one; then the variables of its scope, all 0 at entry
//        the saved f14 to f31, then r13 to r31, as far as the function uses them
//
// What it leaves to the linker, always in the instruction that a relocation names:
//   kCall       a "bl". It leads to a function of the program, to kPointerGlueName, or, for a
//               routine of the library, to a stub that goes through the routine's slot. Behind it
//               stands kRestoreDataPointer, which isn't needed after a call within the program
//   kData       an instruction with a displacement from r2: that of a variable
//   kConstant   "lwz": that of the slot that holds the text's address
//   kAddress    "addi": that of the function's slot; for a routine of the library, or one of its
//               variables, it becomes an "lwz" from the slot with the address
#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "script/code/code_generator.h"
#include "script/code/powerpc_assembler.h"

class PPCCodeGenerator : public CodeGenerator, private PowerPCAssembler {
 public:
  // Null if a branch, the data, an object or a frame is too large for the fields of instructions.
  std::unique_ptr<CodeUnit> Generate(const IRCode& program,
                                     const SimpleVector<SmartRef<Scope>>& scopes) override;

 private:
  static constexpr int kRegisterCount = 32;
  static constexpr int kNoRegister = 0;             // r0 and f0 never hold values for longer
  static constexpr std::int32_t kLinkageArea = 24;  // what a frame begins with

  struct RegisterContents {
    std::vector<const IROperand*> operands;  // whose current value it has; constants, too
    std::int32_t lastUse = 0;
  };

  // The general registers or the floating ones.
  struct RegisterFile {
    int first;  // those below have other tasks
    int lowestUsed = kRegisterCount;
    std::array<RegisterContents, kRegisterCount> registers = {};
  };

  // Hands out the places of arguments, from the first one on. Each has one in memory, and nearly
  // all travel in a register instead.
  class ArgumentPlaces {
   public:
    struct Argument {
      int which;  // register, or kNoRegister
      std::int32_t offset;
    };
    Argument Next(const TypeDescriptor& type);
    std::int32_t GetSize() const { return mSize; }

   private:
    std::int32_t mSize = 0;
    int mFloatingCount = 0;
  };

  // In memory: so many bytes from the base, or as many as the index says.
  struct Place {
    int base;
    std::int32_t displacement;
    int index = kNoRegister;
  };

  // What a comparison asks for: that a bit which it has set is 1, or that it is 0.
  struct Condition {
    int bit;
    bool isZero;
  };
  static Condition ConditionOf(IROpcode comparison);

  struct Jump {
    std::uint32_t branch;
    std::int32_t label;
  };

  // What is known of the function that is being written.
  struct Function {
    const Scope* scope = nullptr;
    std::vector<const IROperand*> parameters;  // the last one first
    ArgumentPlaces arguments;                  // of the coming call
    std::int32_t argumentsSize = 8;            // of any call, at most
    std::int32_t resultSize = 0;               // 4, or 8 for Singles and Doubles
    const IROperand* self = nullptr;           // the object whose fields are named
    std::int32_t selfOffset = 0;               // where they start in it
    bool makesCalls = false;
    bool usesConditionRegister = false;

    std::unordered_map<std::int32_t, std::uint32_t> labels;
    std::vector<Jump> jumps;
    // Instructions that reach into the frame beyond the arguments and the result, whose sizes
    // aren't known yet.
    std::vector<std::uint32_t> frameAccesses;
    int catchesAhead = 0;
    std::vector<std::uint32_t> markers;  // that no clause has yet

    RegisterFile general = {13};
    RegisterFile floating = {14};
    std::int32_t uses = 0;
  };

  // powerpc_code_generator.cpp: functions, labels and the choice by opcode.
  void BeginFunction(const ScriptString& name);
  void EndFunction();
  void EmitFrame(const RelocatableCode& body);
  void EmitDiscardTest();
  void ClearVariables(std::int32_t start, std::int32_t size);
  void CopyParameters(std::int32_t variables, std::int32_t frameSize);
  void Translate(const IRInstruction& instruction);
  void TranslateLabel(const IROperand& label);
  void NoteJump(const IROperand& label);  // by the branch that follows

  // powerpc_registers.cpp: where values are.
  RegisterFile& FileOf(const IROperand& operand);
  // An empty register for a value of the operand's kind. It must be loaded or stored before
  // anything else is loaded.
  int Allocate(const IROperand& operand);
  // A register with the operand's value, to be read only.
  int Load(const IROperand& operand);
  void LoadConstant(int target, const IROperand& constant);
  void LoadWord(int target, std::uint32_t word);
  // The register's value is the variable's from now on.
  void Store(int source, const IROperand& variable);
  // A register with the value as it can be stored: the instruction that stores a Single would cut
  // off the bits that don't fit.
  int Rounded(TypeKind kind, int source);
  // For the instruction that follows.
  Place HomeOf(const IROperand& variable);
  void EmitLoad(TypeKind kind, int target, const Place& source);
  void EmitStore(TypeKind kind, int source, const Place& target);
  void Forget(const IROperand& variable);
  void ForgetAll();

  // powerpc_values.cpp: moves, memory, arithmetic, comparisons, conversions.
  void TranslateRef(const IROperand& variable, const IROperand& result);
  Place PlaceInMemory(const IROperand& address, const IROperand& offset);
  void TranslatePeek(const IRInstruction& instruction);
  void TranslatePoke(const IRInstruction& instruction);
  void TranslateArithmetic(const IRInstruction& instruction);
  void Compare(const IRInstruction& instruction);
  void StoreCondition(Condition condition, const IROperand& result);
  void TranslateComparison(const IRInstruction& instruction);
  void TranslateBranch(const IRInstruction& instruction);
  void TranslateIntegerToDouble(const IROperand& source, const IROperand& result);
  void TranslateDoubleToInteger(const IROperand& source, const IROperand& result);

  // powerpc_calls.cpp: calls, and the marks for exceptions.
  void PutArgument(const IROperand& argument);
  void TranslateCall(const IRInstruction& instruction);
  void EmitCallSiteMarker();
  void TranslateCatch(const IROperand& slot, const IROperand& end);
  void TranslateResult(const IROperand& result);

  const IRCode* mProgram = nullptr;
  std::int32_t mCurrent = 0;  // the instruction that is being translated
  const SimpleVector<SmartRef<Scope>>* mScopes = nullptr;
  std::unique_ptr<CodeUnit> mUnit;
  Function mFunction;
};
