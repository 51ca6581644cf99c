// Append, Insert, Remove, Pop and Sort.
#include <algorithm>

#include "script/base/check.h"
#include "script/translate/emitters.h"
#include "script/translate/references.h"
#include "script/translate/value_opcodes.h"

namespace {

enum class ArrayMethod : std::uint8_t { kNone, kAppend, kInsert, kRemove, kPop, kSort };

ArrayMethod FindArrayMethod(const ScriptString& name) {
  static constexpr struct {
    const char* name;
    ArrayMethod method;
  } kMethods[] = {{"Append", ArrayMethod::kAppend},
                  {"Insert", ArrayMethod::kInsert},
                  {"Remove", ArrayMethod::kRemove},
                  {"Pop", ArrayMethod::kPop},
                  {"Sort", ArrayMethod::kSort}};
  for (const auto& known : kMethods) {
    if (EqualNames(name.View(), known.name)) return known.method;
  }
  return ArrayMethod::kNone;
}

// Errors 6 and 7 for another number of arguments. Whether there are enough.
bool CheckArgumentCount(std::span<const SemRef> arguments, std::size_t wanted) {
  if (arguments.size() > wanted) ReportCompileError(kErrorTooManyArguments);
  if (arguments.size() < wanted) ReportCompileError(kErrorTooFewArguments);
  return arguments.size() >= wanted;
}

SemRef NewElementAddress(const SemRef& array) {
  return NewTemporary(TypeDescriptor::ByRef(array->GetType().ElementType()), "element");
}

// PutP array; PutP index; Intrn RuntimeInsertArrayElement -> element; element := value
void EmitInsertion(const SemRef& array, const IROperand& index, SemRef value, SemCode& code) {
  const SemRef element = NewElementAddress(array);
  code.CallRoutine(RuntimeRoutine::RuntimeInsertArrayElement, {array->GetOperand(), index},
                   element->GetOperand());
  if (!HasReportedError()) AssignValue(element, std::move(value), code);
}

// array.Append value
void TranslateAppend(const SemRef& array, std::span<const SemRef> arguments, SemCode& code) {
  if (!CheckArgumentCount(arguments, 1)) return;
  const SemRef value =
      TakeComputedValue(ComputeValue(arguments[0], array->GetType().ElementType()), code);
  const IROperand end = NewTemporary(TypeKind::kInteger, "end")->GetOperand();
  code.CallRoutine(RuntimeRoutine::RuntimeUbound, {array->GetOperand()}, end);
  code.Emit(IROpcode::AddI, end, OperandOne, end);
  EmitInsertion(array, end, value, code);
}

// array.Insert index, value
void TranslateInsert(const SemRef& array, std::span<const SemRef> arguments, SemCode& code) {
  if (!CheckArgumentCount(arguments, 2)) return;
  const SemRef index = ConvertValue(arguments[0], TypeKind::kInteger, code);
  const SemRef value =
      TakeComputedValue(ComputeValue(arguments[1], array->GetType().ElementType()), code);
  EmitInsertion(array, index->GetOperand(), value, code);
}

// Moves a text or object out of its place, which then holds nothing.
//
//   Intrn RuntimeFindArrayElement -> element; Peek element -> taken; Poke 0 -> element
void TakeElement(const SemRef& array, const IROperand& index, const IROperand& taken,
                 SemCode& code) {
  const TypeKind kind = taken.GetType().kind;
  const IROperand element = NewElementAddress(array)->GetOperand();
  code.CallRoutine(RuntimeRoutine::RuntimeFindArrayElement, {array->GetOperand(), index}, element);
  code.Emit(PeekOpcode(kind), element, EmptyOperand, taken);
  if (IsCounted(kind)) code.Emit(PokeOpcode(kind), OperandZero, EmptyOperand, element);
}

// array.Remove index
void TranslateRemove(const SemRef& array, std::span<const SemRef> arguments, SemCode& code) {
  if (!CheckArgumentCount(arguments, 1)) return;
  const IROperand index = ConvertValue(arguments[0], TypeKind::kInteger, code)->GetOperand();
  const TypeKind kind = array->GetType().elementKind;
  const SemRef removed = NewTemporary(kind, "removed", Ownership::kBorrowed);
  if (IsCounted(kind)) TakeElement(array, index, removed->GetOperand(), code);
  code.CallRoutine(RuntimeRoutine::RuntimeRemoveArrayElement, {array->GetOperand(), index});
  if (IsCounted(kind)) DropReference(removed->GetOperand(), code);
}

// The object as the type that the array names for its elements, or an exception. The reference goes
// over to the new variable.
SemRef CastPopped(const SemRef& popped, const TypeDescriptor& type, SemCode& code) {
  const SemRef result = NewTemporary(type, "popped");
  const SemRef cast = NewTemporary(type, "cast", Ownership::kBorrowed);
  EmitReleaseValue(result, code);
  const SemRef table = CallClassLookup(type.className, code);
  code.CallRoutine(RuntimeRoutine::RuntimeCheckCast, {popped->GetOperand(), table->GetOperand()},
                   cast->GetOperand());
  code.Emit(IROpcode::Store, cast->GetOperand(), EmptyOperand, result->GetOperand());
  code.Emit(IROpcode::Store, OperandZero, EmptyOperand, popped->GetOperand());
  return result;
}

// array.Pop
SemRef TranslatePop(const SemRef& array, std::span<const SemRef> arguments, SemCode& code) {
  CheckArgumentCount(arguments, 0);
  const TypeDescriptor type = array->GetType().ElementType();
  const SemRef popped = NewTemporary(type.kind, "popped");
  const IROperand last = NewTemporary(TypeKind::kInteger, "last")->GetOperand();
  EmitReleaseValue(popped, code);
  code.CallRoutine(RuntimeRoutine::RuntimeUbound, {array->GetOperand()}, last);
  TakeElement(array, last, popped->GetOperand(), code);
  code.CallRoutine(RuntimeRoutine::RuntimeRemoveArrayElement, {array->GetOperand(), last});
  return type.GetClassName().IsEmpty() ? popped : CastPopped(popped, type, code);
}

}  // namespace

bool IsArrayMethodName(const ScriptString& name) {
  return FindArrayMethod(name) != ArrayMethod::kNone;
}

SemRef TranslateArrayMethod(const SemRef& array, const ScriptString& name, const SemRef& arguments,
                            SemCode& code) {
  const std::span<const SemRef> values = Elements(arguments);
  switch (FindArrayMethod(name)) {
    case ArrayMethod::kAppend:
      TranslateAppend(array, values, code);
      break;
    case ArrayMethod::kInsert:
      TranslateInsert(array, values, code);
      break;
    case ArrayMethod::kRemove:
      TranslateRemove(array, values, code);
      break;
    case ArrayMethod::kPop:
      return TranslatePop(array, values, code);
    case ArrayMethod::kSort:  // there is no order to sort by
      break;
    case ArrayMethod::kNone:
      Check(false, "Arrays");
  }
  return {};
}
