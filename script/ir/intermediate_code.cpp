#include "ir/intermediate_code.h"

#include "ir/scope.h"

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

bool IsFunctionBlock(const IRCode& code) {
  return code.Count() > 1 && code[0].opcode == IROpcode::Label && code[0].a.IsConstant() &&
         code[0].a.GetType().Is(TypeKind::kString);
}
