/*
 * Implements the values that pass between grammar actions, above all how they are joined.
 * Instructions are moved from one value to another and never copied, so each piece ends up in one
 * place. Lists copy their handles when somebody else still holds the list, but share the members.
 */
#include "script/ir/semantic_value.h"

#include <iterator>

#include "script/base/check.h"
#include "script/base/integers.h"
#include "script/ir/source_context.h"

void SemConstant::SetType(const TypeDescriptor& type) {
  // The number must be read under the old type, so this comes before mType changes: a Double 2.7
  // becomes the Integer 2.
  if (type.Is(TypeKind::kInteger) && IsFloatingKind(mType.kind)) {
    mValue = ConstValue::OfInteger(TruncateToInteger(mValue.GetNumber(mType.kind)));
  }
  mType = type;
}

void SemIdentifier::SetType(const TypeDescriptor& type) {
  if (mSymbol) mSymbol->SetType(type);
  mType = type;
}

void SemCode::Emit(IROpcode opcode, const IROperand& a, const IROperand& b, const IROperand& c) {
  mInstructions.Append({opcode, a, b, c, CurrentLine()});
}

void SemCode::Append(const SemRef& other) {
  SemCode* const code = other ? other->AsCode() : nullptr;
  // Code appended to itself would be moved from while it is being extended, so that case does
  // nothing, like a value without code.
  if (code && code != this) mInstructions.Append(std::move(code->mInstructions));
}

void SemCode::CallRoutine(RuntimeRoutine routine, std::initializer_list<IROperand> arguments,
                          const IROperand& result) {
  // Arguments go out in the order given, directly before the call that takes them.
  for (const IROperand& argument : arguments) Emit(IROpcode::PutP, argument);
  Emit(IROpcode::Intrn, IntegerOperand(static_cast<std::int32_t>(routine)), EmptyOperand, result);
}

ScriptString SemList::ToString() const {
  ScriptString text = "[";
  for (const SemRef& member : mMembers) {
    // Asks whether anything follows the bracket. An empty member at the front therefore leaves no
    // comma, while one between 1 and 2 gives [1,,2].
    if (text.Length() > 1) text.Append(",");
    if (member) text.Append(member->ToString().View());
  }
  text.Append("]");
  return text;
}

void SemList::SetType(const TypeDescriptor& type) {
  for (const SemRef& member : mMembers) {
    if (member) member->SetType(type);
  }
}

std::span<const SemRef> Elements(const SemRef& value) {
  if (!value) return {};
  if (!value->IsList()) return {&value, 1};
  const SimpleVector<SemRef>& members = static_cast<const SemList&>(*value).GetMembers();
  return {members.begin(), members.end()};
}

SemRef ValueListAppend(SemRef a, SemRef b) {
  if (!a) return b;
  if (!b) return a;
  if (!a->IsList() || !a.IsOnlyOne()) {
    const std::span<const SemRef> members = Elements(a);
    SimpleVector<SemRef> copy;
    for (const SemRef& member : members) copy.Append(member);
    a = MakeRef<SemList>(std::move(copy));
  }
  auto& list = static_cast<SemList&>(*a);
  // This can't be the list being extended: if b were the same one, a would have had a second
  // handle and been copied above.
  for (const SemRef& member : Elements(b)) list.Append(member);
  return a;
}

SemRef CodeOrValueListAppend(SemRef a, SemRef b) {
  SemCode* const code = a ? a->AsCode() : nullptr;
  if (!code || !b) return ValueListAppend(std::move(a), std::move(b));
  if (b->IsList()) {
    // Members without code add nothing here, as only instructions are taken over.
    for (const SemRef& member : Elements(b)) code->Append(member);
  } else {
    code->Append(b);
  }
  return a;
}

SemRef AppendValue(SemRef a, SemRef b) {
  if (!a) return b;
  if (!b) return a;
  // The first value has to be code; a list or constant there fails the check.
  if (SemCode* const code = a->AsCode(); Check(code, "SemBase")) code->Append(b);
  return a;
}
