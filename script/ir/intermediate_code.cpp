/*
 * Builds the operands of the intermediate code and keeps its instructions in segments. New
 * instructions go to the open last segment; joining two pieces of code moves whole segments, so
 * that longer pieces needn't be copied one instruction at a time. Jumps whose target isn't known
 * yet carry a marker, which PatchJumps later replaces by the label. The functions at the end
 * recognize patterns in finished code.
 */
#include "script/ir/intermediate_code.h"

#include "script/ir/scope.h"

IROperand::IROperand(SmartRef<Symbol> symbol, TypeDescriptor type)
    : mSymbol(std::move(symbol)), mType(std::move(type)) {}

IROperand IROperand::FromConstant(const ConstValue& value, const TypeDescriptor& type) {
  IROperand operand;
  operand.mValue = value;
  operand.mType = type;
  return operand;
}

bool operator==(const IROperand& a, const IROperand& b) {
  if (!a.IsConstant() || !b.IsConstant()) return a.mSymbol == b.mSymbol;
  const TypeKind kind = a.mType.kind;
  // Equal numbers aren't enough: OperandOne and OperandTrue both hold 1 but differ in kind.
  if (kind != b.mType.kind) return false;
  switch (kind) {
    case TypeKind::kNone:
      return true;
    case TypeKind::kString:
      return a.mValue.GetText() == b.mValue.GetText();
    default:
      return a.mValue.GetNumber(kind) == b.mValue.GetNumber(kind);
  }
}

IROperand IntegerOperand(std::int32_t value) {
  return IROperand::FromConstant(ConstValue::OfInteger(value), TypeKind::kInteger);
}

// One constant carries both: the link name as its text and the callee as its integer, which
// GetCallee reads back.
IROperand NameOperand(const ScriptString& linkName, Callee callee) {
  ConstValue name = ConstValue::OfInteger(static_cast<std::int32_t>(callee));
  name.SetText(linkName);
  return IROperand::FromConstant(name, TypeKind::kString);
}

Callee GetCallee(const IROperand& nameOperand) {
  return static_cast<Callee>(nameOperand.GetValue().GetInteger());
}

const IROperand EmptyOperand;
const IROperand OperandZero = IntegerOperand(0);
const IROperand OperandOne = IntegerOperand(1);
const IROperand OperandFalse =
    IROperand::FromConstant(ConstValue::OfInteger(0), TypeKind::kBoolean);
const IROperand OperandTrue = IROperand::FromConstant(ConstValue::OfInteger(1), TypeKind::kBoolean);

namespace {

constexpr std::size_t kShortCode = 16;     // is moved, so that segments don't get too small
constexpr std::size_t kSegmentSize = 256;  // is not exceeded by adding

// The marker stands where the label's number will be, so it must not be a number that a label can
// have.
bool IsJumpTo(std::int32_t marker, const IRInstruction& instruction) {
  return instruction.opcode == IROpcode::Jump && instruction.c.GetValue().GetInteger() == marker;
}

}  // namespace

IRCode::IRCode(IRCode&& other) noexcept {
  *this = std::move(other);
}

IRCode& IRCode::operator=(IRCode&& other) noexcept {
  mFull = std::move(other.mFull);
  mLast = std::move(other.mLast);
  mFullCount = std::exchange(other.mFullCount, 0);
  mHasExits = std::exchange(other.mHasExits, false);
  other.mFull.clear();
  other.mLast.clear();
  mFoundSegment = other.mFoundSegment = 0;
  mFoundStart = other.mFoundStart = 0;
  return *this;
}

void IRCode::Clear() {
  *this = IRCode();
}

// Segments may be closed at any size above zero, so a place can't be found by division. mFullCount
// is the sum of the sizes in mFull.
void IRCode::CloseLast() {
  if (mLast.empty()) return;
  mFullCount += static_cast<std::int32_t>(mLast.size());
  mFull.push_back(std::move(mLast));
  mLast.clear();
}

void IRCode::Append(IRInstruction instruction) {
  if (mLast.size() >= kSegmentSize) {
    CloseLast();
    mLast.reserve(kSegmentSize);
  }
  mHasExits |= IsJumpTo(kExitMarker, instruction);
  mLast.push_back(std::move(instruction));
}

// Leaves the other code empty. Up to 15 instructions in an open segment are moved singly; from 16
// on, or with closed segments, the segments are taken over whole.
void IRCode::Append(IRCode&& other) {
  if (IsEmpty()) {
    *this = std::move(other);
  } else if (other.mFull.empty() && other.mLast.size() < kShortCode) {
    for (IRInstruction& instruction : other.mLast) Append(std::move(instruction));
  } else {
    CloseLast();
    for (Segment& segment : other.mFull) mFull.push_back(std::move(segment));
    mFullCount += other.mFullCount;
    mHasExits |= other.mHasExits;
    mLast = std::move(other.mLast);
  }
  other.Clear();
}

void IRCode::PatchJumps(std::int32_t marker, const IROperand& label) {
  // Every loop asks for its exits. Most have none, and needn't look through all that they hold.
  if (marker == kExitMarker && !std::exchange(mHasExits, false)) return;
  // Patches every jump with this marker. A loop therefore has to do it before its code is joined
  // to that of an enclosing loop, or the exits of both would get the same label.
  for (IRInstruction& instruction : *this) {
    if (IsJumpTo(marker, instruction)) instruction.c = label;
  }
}

// Starts at the segment found last, which makes reading in order cheap. With segments of 256 and 3
// instructions, index 258 skips the first, as 258 is not below 256, and gives place 2 of the
// second. The index has to be below Count(), as the search has no other end. Even reading changes
// the remembered place, so two threads must not share the code.
const IRInstruction& IRCode::operator[](std::int32_t index) const {
  while (index < mFoundStart) {
    mFoundStart -= static_cast<std::int32_t>(GetSegment(--mFoundSegment).size());
  }
  for (;; mFoundSegment++) {
    const Segment& segment = GetSegment(mFoundSegment);
    const auto size = static_cast<std::int32_t>(segment.size());
    if (index - mFoundStart < size) return segment[index - mFoundStart];
    mFoundStart += size;
  }
}

// A function starts with a label that has a text, its link name, where other labels have a number.
// The count is tested first, so that code[0] exists.
bool IsFunctionBlock(const IRCode& code) {
  return code.Count() > 1 && code[0].opcode == IROpcode::Label && code[0].a.IsConstant() &&
         code[0].a.GetType().Is(TypeKind::kString);
}

// Matches three instructions in a row: a conditional jump on an object variable to, say, label 7,
// the call of RuntimeNilObject that it skips, and label 7 itself.
bool IsNilTest(const IRCode& program, std::int32_t index) {
  if (index + kNilTestLength > program.Count()) return false;
  const IRInstruction& test = program[index];
  const IRInstruction& call = program[index + 1];
  const IRInstruction& label = program[index + 2];
  return test.opcode == IROpcode::IfNEi && !test.a.IsConstant() &&
         test.a.GetType().Is(TypeKind::kObject) && call.opcode == IROpcode::Intrn &&
         call.a.GetValue().GetInteger() ==
             static_cast<std::int32_t>(RuntimeRoutine::RuntimeNilObject) &&
         label.opcode == IROpcode::Label &&
         label.a.GetValue().GetInteger() == test.c.GetValue().GetInteger();
}
