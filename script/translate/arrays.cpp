#include "script_base/program_layout.h"
#include "translate/emitters.h"

namespace {

IROperand ContentOperand(const TypeDescriptor& array) {
  const ArrayContent content = array.elementKind == TypeKind::kString   ? ArrayContent::kStrings
                               : array.elementKind == TypeKind::kObject ? ArrayContent::kObjects
                                                                        : ArrayContent::kPlain;
  return IntegerOperand(static_cast<std::int32_t>(content));
}

}  // namespace

void EmitArrayDisposal(const SemRef& array, SemCode& code) {
  const IROperand variable = array->GetOperand();
  const IROperand disposed =
      NewTemporary(array->GetType(), "disposed", Ownership::kBorrowed)->GetOperand();
  code.Emit(IROpcode::Store, variable, EmptyOperand, disposed);
  code.Emit(IROpcode::Store, OperandZero, EmptyOperand, variable);
  code.CallRoutine(RuntimeRoutine::RuntimeDisposeArray,
                   {disposed, ContentOperand(array->GetType())});
}
