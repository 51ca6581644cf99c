// What stands behind a point: methods, fields, and the methods that arrays have.
#include "script/translate/members.h"

#include <algorithm>

#include "script/base/program_layout.h"
#include "script/translate/emitters.h"
#include "script/translate/operands.h"
#include "script/translate/translators.h"

// Public passes at once. Anything else needs a current class, so code outside classes gets false.
// The walk goes up from the current class and compares names with the owner: with Dog below
// Animal, code in Dog reaches an Animal member on the second step, unless it is kOwn.
bool IsMemberAccessible(const ClassRef& owner, Visibility visibility) {
  if (visibility == Visibility::kPublic) return true;
  const ClassRef& current = CurrentContext->currentClass;
  for (ClassRef user = current; user; user = user->GetSuperclass()) {
    if (EqualNames(user->GetName().View(), owner->GetName().View())) return true;
    // This stands after the comparison, so a kOwn member is still granted to the very class that
    // owns it, and the walk ends before any superclass is tried.
    if (visibility == Visibility::kOwn) return false;
  }
  return false;
}

namespace {

template <class List, class Member>
bool Contains(const List& list, const Member& member) {
  return std::find(list.begin(), list.end(), member) != list.end();
}

// Whether the code being translated may use this member of the class, which it may have inherited.
template <class Member>
bool CanUse(const Member& member, ClassRef owner,
            const SimpleVector<Member>& (ClassInfo::*getMembers)() const) {
  // Climbs to the highest class that still lists the member, since visibility is judged against
  // that one. Judged against the class of the object, a kOwn member that Dog inherits from Animal
  // would pass as Dog's own.
  while (owner->GetSuperclass() && Contains((*owner->GetSuperclass().*getMembers)(), member)) {
    owner = owner->GetSuperclass();
  }
  return IsMemberAccessible(owner, member->visibility);
}

}  // namespace

// object.field
//
//   IfNEi object, 0 -> there; Intrn RuntimeNilObject
//   there: AddI object, 20 + offset -> address
SemRef TranslateFieldAccess(const SemRef& object, const SmartRef<VariableInfo>& field,
                            SemCode& code) {
  const SemRef owner = ReadObject(TakeOperand(object, code), code);
  if (!IsSelfOrMe(owner)) EmitNilTest(owner, code);
  // The result is an address, not a value, so it can be stored to as well as read. It is good only
  // while the object lives; callers that hold an owned temporary must read through it before they
  // release that.
  const SemRef address = NewTemporary(TypeDescriptor::ByRef(field->GetType()), "field");
  code.Emit(IROpcode::AddI, owner->GetOperand(), IntegerOperand(kObjectHeadSize + field->offset),
            address->GetOperand());
  return address;
}

SmartRef<FieldArray> ReadArrayField(const SemRef& object, const SmartRef<VariableInfo>& field,
                                    bool isAtRisk, SemCode& code) {
  SemRef owner = ReadObject(object, code);
  SemRef kept;
  // An owned temporary already carries a reference, which is handed on. Another object gets a
  // reference of its own only when at risk, and Self and Me need none. Otherwise kept stays empty,
  // which tells callers that there is nothing to release.
  if (IsOwnedTemporary(owner)) {
    kept = owner;
  } else if (isAtRisk && !IsSelfOrMe(owner)) {
    kept = owner = KeepReference(owner->GetOperand(), code);
  }
  const SemRef address = TranslateFieldAccess(owner, field, code);
  // Borrowed, because the field goes on holding the array; it is the kept object that protects it.
  const SemRef array = NewTemporary(field->GetType(), "array", Ownership::kBorrowed);
  code.Emit(IROpcode::PeekI, address->GetOperand(), EmptyOperand, array->GetOperand());
  return MakeRef<FieldArray>(array, kept);
}

FunctionRef FindUsableMethod(const ClassRef& owner, const ScriptString& name,
                             const SemRef& arguments) {
  // The arguments must begin with the object itself. Visibility is tested after the match, so a
  // matching method that may not be used gives an empty handle, and no other overload is tried.
  const FunctionList methods = owner->FindMethods(name.View());
  const FunctionRef method = methods.IsEmpty() ? FunctionRef() : MatchSignature(methods, arguments);
  return method && CanUse(method, owner, &ClassInfo::GetMethods) ? method : FunctionRef();
}

SmartRef<VariableInfo> FindUsableField(const ClassRef& owner, const ScriptString& name) {
  const SmartRef<VariableInfo> field = owner->FindField(name.View());
  return field && CanUse(field, owner, &ClassInfo::GetFields) ? field : SmartRef<VariableInfo>();
}

namespace {

// The value of a field or element whose object is let go of right after.
SemRef ReadAtOnce(const SemRef& address, SemCode& code) {
  const TypeDescriptor type = address->GetType().ValueType();
  const SemRef value = ConvertValue(address, type, code);
  if (!type.Is(TypeKind::kBoolean)) return value;
  // And, Or and Not tell a Boolean from the address of one.
  const SemRef place = NewTemporary(TypeDescriptor::ByRef(type), "place");
  // The address is that of the temporary with the value, not of the field, so it outlasts the
  // object.
  code.Emit(IROpcode::Ref, value->GetOperand(), EmptyOperand, place->GetOperand());
  return place;
}

// object.list, or object.list(indexes)
SemRef TranslateArrayField(const SemRef& object, const SmartRef<VariableInfo>& field,
                           const SemRef& indexes, SemCode& code) {
  // Without indexes the array leaves here for a use that isn't known yet, and indexes that run
  // program code could let go of the object before the element is read.
  const SmartRef<FieldArray> array =
      ReadArrayField(object, field, !indexes || MayRunProgram(indexes), code);
  if (!indexes) return array;
  const SemRef element = TranslateArrayElement(array, indexes, code);
  // With no owner to release, the element's address can be returned as it is and may be assigned
  // to.
  if (!array->GetOwner()) return element;
  const SemRef value = ReadAtOnce(element, code);
  ReleaseArrayOwner(array, code);
  return value;
}

// object.field, or object.field(indexes)
SemRef TranslateField(const SemRef& object, const SmartRef<VariableInfo>& field,
                      const SemRef& indexes) {
  SemRef access = MakeRef<SemCode>();
  SemCode& code = *access->AsCode();
  const SemRef owner = TakeOperand(object, code);
  if (field->GetType().Is(TypeKind::kArray)) {
    code.SetResult(TranslateArrayField(owner, field, indexes, code));
    return access;
  }
  SemRef value = TranslateFieldAccess(owner, field, code);
  if (indexes) value = TranslateArrayElement(value, indexes, code);  // an error
  // An object that only this expression holds, such as the result of a call, is released here. The
  // field has to be read first, or its address would point into a released object.
  if (IsOwnedTemporary(owner)) {
    value = ReadAtOnce(value, code);
    EmitReleaseValue(owner, code);
  }
  code.SetResult(value);
  return access;
}

// array.Append(x) and the like
SemRef TranslateMethodOfArray(SemRef array, const ScriptString& name, const SemRef& arguments) {
  const std::uint32_t dimensions = array->GetType().dimensionCount;
  if (dimensions > 1) ReportCompileError(kErrorTooManyIndexes);
  if (dimensions < 1) ReportCompileError(kErrorTooFewIndexes);
  SemRef call = MakeRef<SemCode>();
  SemCode& code = *call->AsCode();
  array = TakeOperand(array, code);
  code.SetResult(TranslateArrayMethod(array, name, arguments, code));
  ReleaseArrayOwner(array, code);
  return call;
}

// The class above the current one that the name means: Super gives it, too.
ClassRef FindAncestor(const SemRef& name) {
  if (!name->IsIdentifier() || !CurrentContext->currentClass) return {};
  // The search begins above the current class, so that class's own name finds nothing.
  ClassRef ancestor = CurrentContext->currentClass->GetSuperclass();
  while (ancestor && !EqualNames(ancestor->GetName().View(), name->ToString().View())) {
    ancestor = ancestor->GetSuperclass();
  }
  return ancestor;
}

void CheckResultIsUsed(const FunctionRef& function, bool valueUsed) {
  if (!valueUsed && !function->GetType().Is(TypeKind::kNone)) {
    ReportCompileError(kErrorUnusedResult);
  }
}

}  // namespace

// object.Member, or object.Member(arguments). Where the object has no such member, this means
// Member(object, arguments).
SemRef TranslateMemberCall(SemRef object, const SemRef& member, const SemRef& arguments,
                           bool valueUsed) {
  const ScriptString name = member->ToString();
  if (const ClassRef owner = ClassOfValue(object)) {
    // The object goes first among the arguments, so pet.Feed(3) is matched as (pet, 3).
    const SemRef all = ValueListAppend(object, arguments);
    if (const FunctionRef method = FindUsableMethod(owner, name, all)) {
      CheckResultIsUsed(method, valueUsed);
      SemRef call = MakeRef<SemCode>();
      call->AsCode()->SetResult(EmitCall(method, all, *call->AsCode()));
      return call;
    }
    if (const SmartRef<VariableInfo> field = FindUsableField(owner, name)) {
      return TranslateField(object, field, arguments);
    }
  }
  if (object->GetType().Is(TypeKind::kArray) && IsArrayMethodName(name)) {
    return TranslateMethodOfArray(std::move(object), name, arguments);
  }
  if (const ClassRef ancestor = FindAncestor(object)) {
    const SemRef all = ValueListAppend(SelfValue(), arguments);
    if (const FunctionRef method = FindUsableMethod(ancestor, name, all)) {
      CheckResultIsUsed(method, valueUsed);
      SemRef call = MakeRef<SemCode>();
      // The call is static because Self may be of a class that overrides the method: Super.Speak
      // inside Speak would otherwise lead back to itself.
      call->AsCode()->SetResult(EmitStaticCall(method, all, *call->AsCode()));
      return call;
    }
  }
  // Members that weren't found or may not be used end here too, and an unknown name is reported
  // there.
  return TranslateIdentifier(member, ValueListAppend(object, arguments), valueUsed);
}
