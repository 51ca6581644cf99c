// Arithmetic, comparisons, And, Or and Not.
#include <cmath>
#include <utility>

#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/translators.h"

namespace {

bool IsComparison(BinaryOperator operation) {
  return operation >= BinaryOperator::kEqual;
}

// The type in which the operands are computed, where it isn't the one that they share.
TypeDescriptor OperationType(BinaryOperator operation, const TypeDescriptor& common) {
  switch (operation) {
    case BinaryOperator::kDivide:
      return TypeKind::kDouble;
    case BinaryOperator::kIntegerDivide:
    case BinaryOperator::kModulo:
      return TypeKind::kInteger;
    default:
      return common;
  }
}

// An instruction that computes `left operation right`, its operands exchanged if need be. NoOp if
// there is none for the type.
struct Instruction {
  IROpcode opcode = IROpcode::NoOp;
  bool isExchanged = false;
};

Instruction InstructionFor(BinaryOperator operation, TypeKind kind) {
  // Booleans are only equal or not; texts are joined, and their order compared as a number; objects
  // are compared as the addresses that they are.
  const bool isFloating = IsFloatingKind(kind);
  const bool isEquality =
      operation == BinaryOperator::kEqual || operation == BinaryOperator::kNotEqual;
  const bool exists =
      isFloating || kind == TypeKind::kInteger || (kind == TypeKind::kBoolean && isEquality) ||
      (kind == TypeKind::kString && operation == BinaryOperator::kAdd) ||
      ((kind == TypeKind::kString || kind == TypeKind::kObject) && IsComparison(operation));
  if (!exists) return {};
  const auto choose = [&](IROpcode floating, IROpcode whole, bool isExchanged = false) {
    return Instruction{isFloating ? floating : whole, isExchanged};
  };
  switch (operation) {
    case BinaryOperator::kEqual:
      return choose(IROpcode::EQd, IROpcode::EQi);
    case BinaryOperator::kNotEqual:
      return choose(IROpcode::NEd, IROpcode::NEi);
    case BinaryOperator::kAdd:
      return choose(IROpcode::AddD, IROpcode::AddI);
    case BinaryOperator::kSubtract:
      return choose(IROpcode::SubD, IROpcode::SubI);
    case BinaryOperator::kMultiply:
      return choose(IROpcode::MulD, IROpcode::MulI);
    case BinaryOperator::kDivide:
      return {IROpcode::DivD};
    case BinaryOperator::kIntegerDivide:
      return {IROpcode::DivI};
    case BinaryOperator::kModulo:
      return {IROpcode::Mod};
    case BinaryOperator::kLess:
      return choose(IROpcode::LTd, IROpcode::LTi);
    case BinaryOperator::kGreater:
      return choose(IROpcode::LTd, IROpcode::LTi, true);
    case BinaryOperator::kLessOrEqual:
      return choose(IROpcode::LEd, IROpcode::LEi);
    default:
      return choose(IROpcode::LEd, IROpcode::LEi, true);
  }
}

// left + right     PutP left; PutP right; Intrn RuntimeAddString -> result
// left > right     PutP left; PutP right; Intrn RuntimeStringCompare -> order; LTi 0, order ->
// result
void EmitTextOperation(BinaryOperator operation, Instruction comparison, const IROperand& left,
                       const IROperand& right, const SemRef& result, SemCode& code) {
  if (operation == BinaryOperator::kAdd) {
    EmitReleaseValue(result, code);
    code.CallRoutine(RuntimeRoutine::RuntimeAddString, {left, right}, result->GetOperand());
    return;
  }
  const IROperand order = NewTemporary(TypeKind::kInteger, "order")->GetOperand();
  code.CallRoutine(RuntimeRoutine::RuntimeStringCompare, {left, right}, order);
  code.Emit(comparison.opcode, comparison.isExchanged ? OperandZero : order,
            comparison.isExchanged ? order : OperandZero, result->GetOperand());
}

// The result of two Integer constants. An empty operand where only the program can tell.
IROperand ComputeIntegers(IROpcode opcode, const IROperand& a, const IROperand& b) {
  const bool isKnown = a.IsConstant() && b.IsConstant() && a.GetType().Is(TypeKind::kInteger) &&
                       b.GetType().Is(TypeKind::kInteger);
  if (!isKnown) return EmptyOperand;
  const std::int64_t x = a.GetValue().GetInteger();
  const std::int64_t y = b.GetValue().GetInteger();
  const auto integer = [](std::int64_t value) {
    return IntegerOperand(static_cast<std::int32_t>(value));  // wraps, as the program does
  };
  const auto boolean = [](bool value) { return value ? OperandTrue : OperandFalse; };
  switch (opcode) {
    case IROpcode::AddI:
      return integer(x + y);
    case IROpcode::SubI:
      return integer(x - y);
    case IROpcode::MulI:
      return integer(x * y);
    case IROpcode::DivI:
      return y == 0 ? EmptyOperand : integer(x / y);
    case IROpcode::Mod:
      return y == 0 ? EmptyOperand : integer(x % y);
    case IROpcode::EQi:
      return boolean(x == y);
    case IROpcode::NEi:
      return boolean(x != y);
    case IROpcode::LTi:
      return boolean(x < y);
    case IROpcode::LEi:
      return boolean(x <= y);
    default:
      return EmptyOperand;
  }
}

struct Operands {
  SemRef left;
  SemRef right;
};

// Both in the type of the operation.
Operands ConvertOperands(SemRef left, SemRef right, const TypeDescriptor& type, SemCode& code) {
  Operands operands;
  operands.left = ConvertValue(std::move(left), type, code);
  operands.right = ConvertValue(std::move(right), type, code);
  return operands;
}

// Whether the value may be a reference to an interface, which leads into the object.
bool MayBeInterface(const SemRef& object) {
  if (object->GetType().className.IsEmpty()) return true;
  const ClassRef known = ClassOfValue(object);
  return known && known->isInterface;
}

// The object itself, for a reference to an interface.
//
//   Store reference -> object; IfEQi reference, 0 -> found
//   PeekO reference -> owner; IfEQi owner, 0 -> found; Store owner -> object
//   found:
SemRef FindWholeObject(const SemRef& reference, SemCode& code) {
  const SemRef object = NewTemporary(TypeKind::kObject, "object", Ownership::kBorrowed);
  const SemRef owner = NewTemporary(TypeKind::kObject, "owner", Ownership::kBorrowed);
  const IROperand isFound = NewLabel();
  code.Emit(IROpcode::Store, reference->GetOperand(), EmptyOperand, object->GetOperand());
  code.Emit(IROpcode::IfEQi, reference->GetOperand(), OperandZero, isFound);
  code.Emit(IROpcode::PeekO, reference->GetOperand(), EmptyOperand, owner->GetOperand());
  code.Emit(IROpcode::IfEQi, owner->GetOperand(), OperandZero, isFound);
  code.Emit(IROpcode::Store, owner->GetOperand(), EmptyOperand, object->GetOperand());
  code.Emit(IROpcode::Label, isFound);
  return object;
}

// object = other                  EQi object, other -> result
//
// References are compared, those to Variants, too.
SemRef CompareObjects(SemRef left, Instruction instruction, SemRef right) {
  const SemRef result = NewTemporary(TypeKind::kBoolean, "result");
  SemRef expression = MakeRef<SemCode>(result);
  SemCode& code = *expression->AsCode();
  if (instruction.isExchanged) std::swap(left, right);
  const bool mayGo = MayRunProgram(right);
  SemRef first = ReadObject(TakeOperand(left, code), code);
  // A new object could come to lie where this one was.
  const bool isNil = first->GetOperand().IsConstant();
  const bool isKept = mayGo && !isNil && first->GetOperand().GetSymbol()->IsBorrowed();
  if (isKept) first = KeepReference(first->GetOperand(), code);
  const SemRef second = ReadObject(TakeOperand(right, code), code);
  const bool isWithNil = isNil || second->GetOperand().IsConstant();
  const auto toCompare = [&](const SemRef& object) {
    return isWithNil || !MayBeInterface(object) ? object : FindWholeObject(object, code);
  };
  const SemRef a = toCompare(first);
  const SemRef b = toCompare(second);
  code.Emit(instruction.opcode, a->GetOperand(), b->GetOperand(), result->GetOperand());
  if (isKept) EmitReleaseValue(first, code);
  return expression;
}

}  // namespace

// a + b                           AddI a, b -> result
// a > b                           LTi b, a -> result
SemRef TranslateBinaryOperator(SemRef left, BinaryOperator operation, SemRef right) {
  const int objectCount = (left->GetType().ValueKind() == TypeKind::kObject) +
                          (right->GetType().ValueKind() == TypeKind::kObject);
  const TypeDescriptor common = CommonOperandType(left->GetType(), right->GetType());
  const TypeDescriptor type = objectCount > 0 ? common : OperationType(operation, common);
  const Instruction instruction = InstructionFor(operation, type.kind);
  if (objectCount == 1 || (!common.Is(TypeKind::kNone) && instruction.opcode == IROpcode::NoOp)) {
    ReportCompileError(kErrorOperator);
    return MakeRef<SemCode>();
  }
  if (common.Is(TypeKind::kNone)) {
    ReportCompileError(kErrorTypeMismatch);
    return MakeRef<SemCode>();
  }
  if (objectCount == 2) return CompareObjects(std::move(left), instruction, std::move(right));

  SemRef expression = MakeRef<SemCode>();
  SemCode& code = *expression->AsCode();
  const bool isExchanged = instruction.isExchanged && !type.Is(TypeKind::kString);
  if (isExchanged) std::swap(left, right);
  const Operands operands = ConvertOperands(std::move(left), std::move(right), type, code);
  const IROperand a = operands.left->GetOperand();
  const IROperand b = operands.right->GetOperand();
  if (const IROperand known = ComputeIntegers(instruction.opcode, a, b); !known.IsEmpty()) {
    return MakeRef<SemConstant>(known);
  }
  const SemRef result =
      NewTemporary(IsComparison(operation) ? TypeDescriptor(TypeKind::kBoolean) : type, "result");
  code.SetResult(result);
  if (type.Is(TypeKind::kString)) {
    EmitTextOperation(operation, instruction, a, b, result, code);
  } else {
    code.Emit(instruction.opcode, a, b, result->GetOperand());
  }
  return expression;
}

namespace {

// And: a result of True needs two operands that are True. Or: a result of False needs two that
// aren't.
//
//   left; IfNEi left, True -> shortcut      (Or: IfEQi)
//   right; IfNEi right, True -> shortcut
//   Store True -> result; Jump end          (Or: False)
//   shortcut: Store False -> result         (Or: True)
//   end:
SemRef TranslateLogical(SemRef left, SemRef right, bool isAnd) {
  const SemRef result = NewTemporary(TypeKind::kBoolean, "logical");
  SemRef expression = MakeRef<SemCode>(result);
  SemCode& code = *expression->AsCode();
  const IROperand shortcut = NewLabel();
  const IROperand end = NewLabel();
  for (SemRef* const side : {&left, &right}) {
    const SemRef operand = TakeOperand(*side, code);
    if (!operand->GetType().Is(TypeKind::kBoolean)) ReportCompileError(kErrorNotBoolean);
    code.Emit(isAnd ? IROpcode::IfNEi : IROpcode::IfEQi, operand->GetOperand(), OperandTrue,
              shortcut);
  }
  code.Emit(IROpcode::Store, isAnd ? OperandTrue : OperandFalse, EmptyOperand,
            result->GetOperand());
  code.Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, end);
  code.Emit(IROpcode::Label, shortcut);
  code.Emit(IROpcode::Store, isAnd ? OperandFalse : OperandTrue, EmptyOperand,
            result->GetOperand());
  code.Emit(IROpcode::Label, end);
  return expression;
}

// The value itself, where an address leads to it.
SemRef ReadValue(SemRef value, SemCode& code) {
  const SemRef operand = TakeOperand(value, code);
  const TypeDescriptor type = operand->GetType();
  return type.Is(TypeKind::kByRef) ? ConvertValue(operand, type.ElementType(), code) : operand;
}

}  // namespace

SemRef TranslateAnd(SemRef left, SemRef right) {
  return TranslateLogical(std::move(left), std::move(right), true);
}

SemRef TranslateOr(SemRef left, SemRef right) {
  return TranslateLogical(std::move(left), std::move(right), false);
}

// Not a                           EQi a, False -> result
SemRef TranslateNot(SemRef value) {
  const SemRef result = NewTemporary(TypeKind::kBoolean, "not");
  SemRef expression = MakeRef<SemCode>(result);
  SemCode& code = *expression->AsCode();
  const SemRef operand = ReadValue(std::move(value), code);
  if (!operand->GetType().Is(TypeKind::kBoolean)) ReportCompileError(kErrorNotBoolean);
  code.Emit(IROpcode::EQi, operand->GetOperand(), OperandFalse, result->GetOperand());
  return expression;
}

// -a                              NegI a -> result
SemRef TranslateNegate(SemRef value) {
  SemRef expression = MakeRef<SemCode>();
  SemCode& code = *expression->AsCode();
  const SemRef operand = ReadValue(std::move(value), code);
  const TypeKind kind = operand->GetType().kind;
  if (kind != TypeKind::kInteger && !IsFloatingKind(kind)) {
    ReportCompileError(kErrorOperator);
    return expression;
  }
  const IROperand known = ComputeIntegers(IROpcode::SubI, OperandZero, operand->GetOperand());
  if (!known.IsEmpty()) return MakeRef<SemConstant>(known);
  const SemRef result = NewTemporary(kind, "negated");
  code.Emit(kind == TypeKind::kInteger ? IROpcode::NegI : IROpcode::NegD, operand->GetOperand(),
            EmptyOperand, result->GetOperand());
  code.SetResult(result);
  return expression;
}
