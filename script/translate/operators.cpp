// Arithmetic, comparisons, And, Or and Not.
#include <cmath>
#include <utility>

#include "translate/emitters.h"
#include "translate/operands.h"
#include "translate/translators.h"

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
  const bool isFloating = IsFloatingKind(kind);
  const bool isNumber = isFloating || kind == TypeKind::kInteger;
  const auto choose = [&](IROpcode floating, IROpcode whole, bool isExchanged = false) {
    return Instruction{isFloating ? floating : whole, isExchanged};
  };
  // Booleans are only equal or not; objects are compared as the addresses that they are.
  if (operation == BinaryOperator::kEqual || operation == BinaryOperator::kNotEqual) {
    if (!isNumber && kind != TypeKind::kBoolean && kind != TypeKind::kObject) return {};
    return operation == BinaryOperator::kEqual ? choose(IROpcode::EQd, IROpcode::EQi)
                                               : choose(IROpcode::NEd, IROpcode::NEi);
  }
  if (!isNumber && !(kind == TypeKind::kObject && IsComparison(operation))) return {};
  switch (operation) {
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

// left + right, left = right and so on, for texts
//
//   PutP left; PutP right; Intrn RuntimeAddString -> result
//   PutP left; PutP right; Intrn RuntimeStringCompare -> order; EQi order, 0 -> result
void EmitTextOperation(BinaryOperator operation, const SemRef& left, const SemRef& right,
                       const SemRef& result, SemCode& code) {
  if (operation == BinaryOperator::kAdd) {
    EmitReleaseValue(result, code);
    code.CallRoutine(RuntimeRoutine::RuntimeAddString, {left->GetOperand(), right->GetOperand()},
                     result->GetOperand());
    return;
  }
  const IROperand order = NewTemporary(TypeKind::kInteger, "order")->GetOperand();
  code.CallRoutine(RuntimeRoutine::RuntimeStringCompare, {left->GetOperand(), right->GetOperand()},
                   order);
  const Instruction compare = InstructionFor(operation, TypeKind::kInteger);
  code.Emit(compare.opcode, compare.isExchanged ? OperandZero : order,
            compare.isExchanged ? order : OperandZero, result->GetOperand());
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

// Both operands in the type of the operation.
struct Operands {
  SemRef left;
  SemRef right;
};

Operands ConvertOperands(SemRef left, SemRef right, const TypeDescriptor& type, SemCode& code) {
  const bool rightMayRunProgram = MayRunProgram(right);
  // Variants are compared as the objects that they are, too, not by what they hold.
  const auto convert = [&](SemRef value) {
    const SemRef operand = TakeOperand(std::move(value), code);
    return type.Is(TypeKind::kObject) ? ReadObject(operand, code)
                                      : ConvertValue(operand, type, code);
  };
  Operands operands;
  operands.left = convert(std::move(left));
  // Otherwise an object that the right operand lets go of could look like a new one there.
  if (rightMayRunProgram && IsBorrowedObject(operands.left)) {
    operands.left = HoldObject(operands.left, code);
  }
  operands.right = convert(std::move(right));
  return operands;
}

}  // namespace

// a + b                           AddI a, b -> result
// a > b                           LTi b, a -> result
//
// Objects are compared by reference, texts as EmitTextOperation shows.
SemRef TranslateBinaryOperator(SemRef left, BinaryOperator operation, SemRef right) {
  SemRef expression = MakeRef<SemCode>();
  SemCode& code = *expression->AsCode();
  const bool isLeftObject = left->GetType().ValueKind() == TypeKind::kObject;
  const bool isRightObject = right->GetType().ValueKind() == TypeKind::kObject;
  const TypeDescriptor common = isLeftObject && isRightObject
                                    ? TypeDescriptor(TypeKind::kObject)
                                    : CommonOperandType(left->GetType(), right->GetType());
  if (common.Is(TypeKind::kNone)) {
    ReportCompileError(isLeftObject || isRightObject ? kErrorOperator : kErrorTypeMismatch);
    return expression;
  }
  const TypeDescriptor type = isLeftObject ? common : OperationType(operation, common);
  const TypeDescriptor resultType = IsComparison(operation) ? TypeKind::kBoolean : type;

  if (type.Is(TypeKind::kString)) {
    if (!IsComparison(operation) && operation != BinaryOperator::kAdd) {
      ReportCompileError(kErrorOperator);
      return expression;
    }
    const SemRef result = NewTemporary(resultType, "text");
    const Operands operands = ConvertOperands(std::move(left), std::move(right), type, code);
    EmitTextOperation(operation, operands.left, operands.right, result, code);
    code.SetResult(result);
    return expression;
  }

  const Instruction instruction = InstructionFor(operation, type.kind);
  if (instruction.opcode == IROpcode::NoOp) {
    ReportCompileError(kErrorOperator);
    return expression;
  }
  if (instruction.isExchanged) std::swap(left, right);
  const Operands operands = ConvertOperands(std::move(left), std::move(right), type, code);
  const IROperand a = operands.left->GetOperand();
  const IROperand b = operands.right->GetOperand();
  if (const IROperand known = ComputeIntegers(instruction.opcode, a, b); !known.IsEmpty()) {
    code.SetResult(MakeRef<SemConstant>(known));
    return expression;
  }
  const SemRef result = NewTemporary(resultType, "result");
  code.Emit(instruction.opcode, a, b, result->GetOperand());
  code.SetResult(result);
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
    const SemRef operand = TakeOperand(std::move(*side), code);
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
  const SemRef operand = TakeOperand(std::move(value), code);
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
