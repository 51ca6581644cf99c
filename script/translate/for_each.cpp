#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/translators.h"

// For Each variable In array    array; place := 0; Label TOP
//   ...                         Ubound array -> last; last < place: END
// Next                          variable := array(place); place := place + 1
//                               statements; yield; Jump TOP; Label END
//
// The upper bound is asked for again in each pass: the statements may change the array.
SemRef TranslateForEach(const SemRef& variable, const SemRef& array, SemRef statements) {
  SemRef loop = MakeRef<SemCode>();
  SemCode& code = *loop->AsCode();
  const SemRef element = LookupIdentifier(variable);
  const TypeDescriptor type = array ? array->GetType() : TypeDescriptor();
  const std::uint8_t error = !element                     ? kErrorUnknownName
                             : !type.Is(TypeKind::kArray) ? kErrorNotAnArray
                             : type.dimensionCount != 1   ? kErrorTooManyIndexes
                                                          : 0;
  if (error) {
    ReportCompileError(error);
    return loop;
  }
  const SemRef elements = TakeOperand(array, code);
  const SemRef place = NewTemporary(TypeKind::kInteger, "place");
  const IROperand counter = place->GetOperand();
  const IROperand last = NewTemporary(TypeKind::kInteger, "last")->GetOperand();
  const IROperand top = NewLabel();
  const IROperand end = NewLabel();

  code.Emit(IROpcode::Store, OperandZero, EmptyOperand, counter);
  code.Emit(IROpcode::Label, top);
  code.CallRoutine(RuntimeRoutine::RuntimeUbound, {elements->GetOperand()}, last);
  code.Emit(IROpcode::IfLTi, last, counter, end);
  AssignValue(element, TranslateArrayElement(elements, place), code);
  code.Emit(IROpcode::AddI, counter, OperandOne, counter);
  code.Append(std::move(statements));
  code.CallRoutine(RuntimeRoutine::KeskYieldToKS);
  code.Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, top);
  code.Emit(IROpcode::Label, end);
  PatchExitJumps(code.GetInstructions(), end);
  ReleaseArrayOwner(elements, code);
  return loop;
}
