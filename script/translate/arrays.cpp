// Arrays: their declaration, elements, Redim and end.
#include <algorithm>

#include "script/base/check.h"
#include "script/base/program_layout.h"
#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/references.h"
#include "script/translate/translators.h"

namespace {

// The library needs some stack for each.
constexpr std::int32_t kMostDimensions = 100;

IROperand ContentOperand(const TypeDescriptor& array) {
  const ArrayContent content = array.elementKind == TypeKind::kString   ? ArrayContent::kStrings
                               : array.elementKind == TypeKind::kObject ? ArrayContent::kObjects
                                                                        : ArrayContent::kPlain;
  return IntegerOperand(static_cast<std::int32_t>(content));
}

// `bounds` has one for each dimension, as Integers.
void EmitCreation(const TypeDescriptor& type, const SimpleVector<IROperand>& bounds,
                  const IROperand& array, SemCode& code) {
  const bool isOfBooleans = type.elementKind == TypeKind::kBoolean;  // a byte each
  code.Emit(IROpcode::PutP, IntegerOperand(bounds.Count()));
  code.Emit(IROpcode::PutP, IntegerOperand(isOfBooleans ? 1 : SizeOfType(type.elementKind)));
  for (const IROperand& bound : bounds) code.Emit(IROpcode::PutP, bound);
  code.CallRoutine(RuntimeRoutine::RuntimeCreateArray, {}, array);
}

// The indexes as Integers, or the bounds of a Redim. Error 17 or 18 unless there is one for each
// dimension.
SimpleVector<IROperand> ConvertIndexes(const TypeDescriptor& array, const SemRef& indexes,
                                       SemCode& code) {
  SimpleVector<IROperand> converted;
  for (const SemRef& index : Elements(indexes)) {
    converted.Append(ConvertValue(index, TypeKind::kInteger, code)->GetOperand());
  }
  const auto count = static_cast<std::uint32_t>(converted.Count());
  const std::uint32_t dimensions = array.Is(TypeKind::kArray) ? array.dimensionCount : 0;
  if (count == 0 || count < dimensions) ReportCompileError(kErrorTooFewIndexes);
  if (count > dimensions) ReportCompileError(kErrorTooManyIndexes);
  return converted;
}

void EmitElementSearch(const SemRef& array, const SimpleVector<IROperand>& indexes,
                       const IROperand& address, SemCode& code) {
  code.Emit(IROpcode::PutP, array->GetOperand());
  for (const IROperand& index : indexes) code.Emit(IROpcode::PutP, index);
  code.CallRoutine(RuntimeRoutine::RuntimeFindArrayElement, {}, address);
}

// The indexes as they are now, whatever happens to the variables that they came from.
void SaveIndexes(SimpleVector<IROperand>& indexes, SemCode& code) {
  for (IROperand& index : indexes) {
    if (index.IsConstant()) continue;
    const IROperand saved = NewTemporary(TypeKind::kInteger, "index")->GetOperand();
    code.Emit(IROpcode::Store, index, EmptyOperand, saved);
    index = saved;
  }
}

}  // namespace

// Dim name(bounds) As type
void TranslateArrayDeclaration(const SemRef& name, const SimpleVector<SemRef>& bounds,
                               const SemRef& type, SemCode& code) {
  if (bounds.Count() > kMostDimensions) ReportCompileError(kErrorTooManyIndexes);
  name->SetType(TypeDescriptor::Array(type->GetType(), static_cast<std::uint32_t>(bounds.Count())));
  DeclareUnique(name);
  const SemRef array = LookupIdentifier(name);
  if (!Check(array.IsValid(), "Arrays")) return;
  SimpleVector<IROperand> operands;
  for (const SemRef& bound : bounds) {
    if (!bound->GetType().Is(TypeKind::kInteger)) ReportCompileError(kErrorArrayBound);
    operands.Append(TakeOperand(bound, code)->GetOperand());
  }
  EmitCreation(name->GetType(), operands, array->GetOperand(), code);
}

// A parameter: name() As type
SemRef DeclareArrayVariable(const SemRef& name, const SemRef& type) {
  name->SetType(TypeDescriptor::Array(type->GetType(), 1));
  return DeclareUnique(name);
}

// array(indexes), for an array in a variable
//
//   indexes; PutP array; PutP each index; Intrn RuntimeFindArrayElement -> element
SemRef TranslateArrayElement(const SemRef& array, const SemRef& indexes) {
  SemRef element = MakeRef<SemCode>();
  SemCode& code = *element->AsCode();
  code.SetResult(TranslateArrayElement(TakeOperand(array, code), indexes, code));
  return element;
}

SemRef TranslateArrayElement(const SemRef& array, const SemRef& indexes, SemCode& code) {
  const TypeDescriptor type = array->GetType();
  if (!type.Is(TypeKind::kArray)) ReportCompileError(kErrorNotAnArray);
  const SimpleVector<IROperand> converted = ConvertIndexes(type, indexes, code);
  const SemRef address = NewTemporary(TypeDescriptor::ByRef(type.ElementType()), "element");
  if (type.GetClassName().IsEmpty()) {
    EmitElementSearch(array, converted, address->GetOperand(), code);
    return address;
  }
  const SemRef table = CallClassLookup(type.className, code);
  EmitElementSearch(array, converted, address->GetOperand(), code);
  const SemRef object = ReadObject(address, code);
  const SemRef element = NewTemporary(type.ElementType(), "object", Ownership::kBorrowed);
  code.CallRoutine(RuntimeRoutine::RuntimeCheckCast, {object->GetOperand(), table->GetOperand()},
                   element->GetOperand());
  return KeepReference(element->GetOperand(), code);
}

// array(indexes) = value
//
// The element is found before the value is computed, so that an index outside the array counts
// first, and once more if that could have moved it.
void AssignArrayElement(const SemRef& array, const SemRef& indexes, const SemRef& value,
                        SemCode& code) {
  const TypeDescriptor type = array->GetType();
  if (!type.Is(TypeKind::kArray)) ReportCompileError(kErrorNotAnArray);
  SimpleVector<IROperand> converted = ConvertIndexes(type, indexes, code);
  const SemRef address = NewTemporary(TypeDescriptor::ByRef(type.ElementType()), "element");

  SemRef computed = ComputeValue(value, type.ElementType());
  const bool mayMove = MayRunProgram(computed);
  if (mayMove) SaveIndexes(converted, code);
  EmitElementSearch(array, converted, address->GetOperand(), code);
  if (mayMove) {
    computed = TakeComputedValue(std::move(computed), code);
    EmitElementSearch(array, converted, address->GetOperand(), code);
  }
  if (!HasReportedError()) AssignValue(address, std::move(computed), code);
}

// Redim name(bounds)
//
//   bounds; Ubound name, for a nil array; Create -> resized; Move name, resized
//   Swap name, resized; Dispose resized
//
// The record of the array stays, since callers may hold it, too.
SemRef TranslateRedim(const SemRef& name, const SemRef& bounds) {
  SemRef statement = MakeRef<SemCode>();
  SemCode& code = *statement->AsCode();
  const SemRef array = LookupIdentifier(name);
  if (!array || !array->GetType().Is(TypeKind::kArray)) {
    ReportCompileError(array ? kErrorNotAnArray : kErrorUnknownName);
    return statement;
  }
  const TypeDescriptor type = array->GetType();
  const SimpleVector<IROperand> converted = ConvertIndexes(type, bounds, code);
  const SemRef resized = NewTemporary(type, "resized", Ownership::kBorrowed);
  const IROperand old = array->GetOperand();
  code.CallRoutine(RuntimeRoutine::RuntimeUbound, {old});
  EmitCreation(type, converted, resized->GetOperand(), code);
  code.CallRoutine(RuntimeRoutine::RuntimeMoveArrayElements, {old, resized->GetOperand()});
  code.CallRoutine(RuntimeRoutine::RuntimeSwapArrays, {old, resized->GetOperand()});
  EmitArrayDisposal(resized, code);
  return statement;
}

void EmitArrayDisposal(const SemRef& array, SemCode& code) {
  const IROperand variable = array->GetOperand();
  const IROperand disposed =
      NewTemporary(array->GetType(), "disposed", Ownership::kBorrowed)->GetOperand();
  code.Emit(IROpcode::Store, variable, EmptyOperand, disposed);
  code.Emit(IROpcode::Store, OperandZero, EmptyOperand, variable);
  code.CallRoutine(RuntimeRoutine::RuntimeDisposeArray,
                   {disposed, ContentOperand(array->GetType())});
}
