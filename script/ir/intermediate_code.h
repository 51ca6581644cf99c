// The intermediate code: what translators write and code generators read, from the first
// instruction to the last.
//
// An instruction has an opcode and three operands. As a rule A and B are read and C is written. A
// function begins with a Label that carries its link name and ends with Retrn; the main program is
// what stands before the first function, up to Stop. A call takes all arguments that PutP has put
// since the last one, the first one first. GetP names the variables of the parameters, the last
// one first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

#include "script/base/runtime_routines.h"
#include "script/base/simple_vector.h"
#include "script/base/smart_ref.h"
#include "script/ir/types.h"

class Symbol;

enum class IROpcode : std::uint8_t {
  NoOp,
  Debug,  // the value A of a DebugPrint statement; no code is made for it
  Store,  // C := A
  Ref,    // C := the address of the variable A
  PeekI,  // C := the word at address A + B
  PeekB,  // C := 1 if the word at A + B isn't 0, else 0
  PeekF,  // C := the Single at A + B
  PeekD,  // C := the Double at A + B
  PeekS,  // C := the String at A + B
  PeekO,  // C := the Object at A + B
  PokeI,  // the word at address C + B := A
  PokeB,
  PokeF,
  PokeD,
  PokeS,
  PokeO,
  AddI,  // C := A + B; I: 32 bits, wrapping; D: Doubles
  AddD,
  SubI,
  SubD,
  MulI,
  MulD,
  DivI,  // truncated
  DivD,
  Mod,   // with the sign of A
  NegI,  // C := -A
  NegD,
  EQd,  // C := A = B as a Boolean
  EQi,
  NEd,
  NEi,
  LTd,
  LTi,
  LEd,
  LEi,
  ItoD,   // C := A converted
  DtoI,   // rounded to the nearest, halves to the even
  Label,  // A: the number of a place to jump to, or the link name of a function that begins here. B
          // is OperandTrue for a function that the compiler makes itself, such as __Exit: it runs
          // also when the stack is nearly used up, and in a program that is being discarded
  Jump,   // to label C
  IfEQd,  // to label C if A = B
  IfEQi,
  IfNEd,
  IfNEi,
  IfLTd,
  IfLTi,
  IfLEd,
  IfLEi,
  PutP,      // A is the next argument of the coming call
  GetP,      // C receives a parameter
  Intrn,     // C := run-time routine number A
  Call,      // C := the function with link name A
  CallInd,   // C := the function at address A
  FuncAddr,  // C := the address of the function with link name A
  Symbl,     // A: the number of the scope whose variables form the frame
  SetMe,     // A: the object whose fields follow, from byte B on
  Retrn,     // the end of a function
  Rval,      // A is the function's result
  Catch,  // exceptions from the calls since the last Catch go on here, with the object in A; normal
          // flow jumps to label C
  Stop,   // the end of the main program
};

// A variable, or a constant. Without either, it is the empty operand, which fills the places that
// an opcode doesn't use.
class IROperand {
 public:
  IROperand() = default;
  // The type is the one under which this instruction uses the variable.
  IROperand(SmartRef<Symbol> symbol, TypeDescriptor type);
  static IROperand FromConstant(const ConstValue& value, const TypeDescriptor& type);

  bool IsConstant() const { return !mSymbol.IsValid(); }
  bool IsEmpty() const { return IsConstant() && mType.Is(TypeKind::kNone); }
  const SmartRef<Symbol>& GetSymbol() const { return mSymbol; }
  const ConstValue& GetValue() const { return mValue; }
  const TypeDescriptor& GetType() const { return mType; }
  void SetType(const TypeDescriptor& type) { mType = type; }

  // The same variable, or constants of one type and value. Text constants are told apart by their
  // exact bytes.
  friend bool operator==(const IROperand& a, const IROperand& b);

 private:
  SmartRef<Symbol> mSymbol;
  ConstValue mValue;
  TypeDescriptor mType;
};

IROperand IntegerOperand(std::int32_t value);

// Whose function a link name means. Names of the two sides never replace each other.
enum class Callee : std::uint8_t { kProgram, kLibrary };

// A function by its link name, for Label, Call and FuncAddr.
IROperand NameOperand(const ScriptString& linkName, Callee callee = Callee::kProgram);
// Of such an operand.
Callee GetCallee(const IROperand& nameOperand);

extern const IROperand EmptyOperand;
extern const IROperand OperandZero;  // Integers
extern const IROperand OperandOne;
extern const IROperand OperandFalse;  // Booleans
extern const IROperand OperandTrue;

struct IRInstruction {
  IROpcode opcode = IROpcode::NoOp;
  IROperand a;
  IROperand b;
  IROperand c;
  std::int32_t line = 0;  // line ends that had been read when it was made
};

// Exit and Return jump to a marker until the construct around them is closed, which then points
// these jumps at its end.
inline constexpr std::int32_t kExitMarker = -1;
inline constexpr std::int32_t kReturnMarker = -2;

// Instructions in order. Joining two of them moves hardly any: a procedure is put together from its
// innermost blocks outwards, and each level would move them all again.
class IRCode {
 public:
  IRCode() = default;
  IRCode(const IRCode&) = default;
  IRCode(IRCode&& other) noexcept;
  IRCode& operator=(const IRCode&) = default;
  IRCode& operator=(IRCode&& other) noexcept;  // leaves the other one empty

  std::int32_t Count() const { return mFullCount + static_cast<std::int32_t>(mLast.size()); }
  bool IsEmpty() const { return mLast.empty(); }
  void Clear();

  void Append(IRInstruction instruction);
  void Append(IRCode&& other);  // leaves it empty

  // Points the jumps to a marker at a label.
  void PatchJumps(std::int32_t marker, const IROperand& label);

  // Fast for neighbours of the last one.
  const IRInstruction& operator[](std::int32_t index) const;
  IRInstruction& operator[](std::int32_t index) {
    return const_cast<IRInstruction&>(std::as_const(*this)[index]);
  }

  template <class Code, class Instruction>
  class Iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = IRInstruction;
    using difference_type = std::ptrdiff_t;
    using pointer = Instruction*;
    using reference = Instruction&;

    Iterator(Code* code, std::size_t segment) : mCode(code), mSegment(segment) {}
    Instruction& operator*() const { return mCode->GetSegment(mSegment)[mIndex]; }
    Iterator& operator++() {
      if (++mIndex == mCode->GetSegment(mSegment).size()) {
        mSegment++;
        mIndex = 0;
      }
      return *this;
    }
    bool operator==(const Iterator&) const = default;

   private:
    Code* mCode;
    std::size_t mSegment;
    std::size_t mIndex = 0;
  };
  auto begin() { return Iterator<IRCode, IRInstruction>(this, 0); }
  auto end() { return Iterator<IRCode, IRInstruction>(this, SegmentCount()); }
  auto begin() const { return Iterator<const IRCode, const IRInstruction>(this, 0); }
  auto end() const { return Iterator<const IRCode, const IRInstruction>(this, SegmentCount()); }

 private:
  using Segment = std::vector<IRInstruction>;

  std::size_t SegmentCount() const { return mFull.size() + !mLast.empty(); }
  Segment& GetSegment(std::size_t index) { return index < mFull.size() ? mFull[index] : mLast; }
  const Segment& GetSegment(std::size_t index) const {
    return index < mFull.size() ? mFull[index] : mLast;
  }
  void CloseLast();

  std::vector<Segment> mFull;  // none is empty
  std::int32_t mFullCount = 0;
  Segment mLast;           // where instructions are added; empty only when there are none at all
  bool mHasExits = false;  // jumps to kExitMarker
  // Where the last index was found.
  mutable std::size_t mFoundSegment = 0;
  mutable std::int32_t mFoundStart = 0;
};

// Whether this is the code of a function, not of the main program.
bool IsFunctionBlock(const IRCode& code);

// Whether a test for nil begins with this instruction:
//   IfNEi object, 0 -> there; Intrn RuntimeNilObject; there:
// Nothing else jumps there, so that the three are one step and not the end of a block.
bool IsNilTest(const IRCode& program, std::int32_t index);
inline constexpr std::int32_t kNilTestLength = 3;
