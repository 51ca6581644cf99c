/*
 * Creates field objects from type codes and gives access to the settings that only some kinds
 * have: pointer targets, lengths, languages and segment sizes. A field may exist before its kernel
 * field does. Until then its settings live in mSettings; afterwards the setters write to the
 * kernel field alone, so mSettings can be out of date and the getters ask the kernel field first.
 * The kernel field is reached through a dynamic_cast, and a setter does nothing when a kernel
 * field exists but is of another kind.
 */
#include "db/binding/kit/typed_fields.h"

#include "db/binding/kit/base_object.h"
#include "db/binding/kit/kit_database.h"
#include "db/kernel/base/error.h"
#include "db/kernel/object/object_pointer.h"

// The switch handles kinds with a class of their own; other codes drop out of it and are tried as
// numbers. A kTypeRecID field is made as YDK_ULong and so carries the type code of that class.
std::unique_ptr<YDK_Field> MakeKitFieldByType(const char* name, u8 type) {
  switch (type) {
    case kTypeBoolean:
      return std::make_unique<YDK_Boolean>(name);
    case kTypeRecID:
      return std::make_unique<YDK_ULong>(name);
    case kTypeDate:
      return std::make_unique<YDK_Date>(name);
    case kTypeTime:
      return std::make_unique<YDK_Time>(name);
    case kTypeDateTime:
      return std::make_unique<YDK_DateTime>(name);
    case kTypeObjectPtr:
      return std::make_unique<YDK_ObjectPtr>(name, nullptr, OBL_Link::kSetNull);
    case kTypeString:
      return std::make_unique<YDK_String>(name);
    case kTypeVarChar:
      return std::make_unique<YDK_VarChar>(name);
    case kTypeFixedBinary:
      return std::make_unique<YDK_FixedBinary>(name);
    case kTypeVarBinary:
      return std::make_unique<YDK_VarBinary>(name);
    case kTypeBLOB:
      return std::make_unique<YDK_BLOB>(name);
    case kTypeText:
      return std::make_unique<YDK_Text>(name);
    case kTypePicture:
      return std::make_unique<YDK_Picture>(name);
    default:
      break;
  }
  // Must stand before VisitNumberType, so that only codes of numbers get there.
  if (FormOf(type) != FBL_ValueForm::kNumber) return nullptr;
  // Only the type of the argument counts, not its value: for i16 this makes YDK_Number<i16>, which
  // is YDK_Short. The return type is spelled out because each T would otherwise give a different
  // one.
  return VisitNumberType(type, [name]<class T>(T) -> std::unique_ptr<YDK_Field> {
    return std::make_unique<YDK_Number<T>>(name);
  });
}

// ---- Object pointers

YDK_ObjectPtr::YDK_ObjectPtr(const char* name, YDK_BaseObject* target, u8 control)
    : YDK_Number(name, kIndexed,
                 {0, nullptr, target, static_cast<OBL_Link::DeletionControl>(control)}) {}

// Null as long as there is no kernel field; the methods below then use mSettings.
F_ObjectPTR* YDK_ObjectPtr::GetPointer() const {
  return dynamic_cast<F_ObjectPTR*>(GetValueField());
}

YDK_BaseObject* YDK_ObjectPtr::GetTarget() const {
  const F_ObjectPTR* const pointer = GetPointer();
  if (!pointer) return mSettings.target;
  // The kernel field knows only the kernel's table, so the database has to find the kit object
  // that stands for it.
  return GetOwner()->GetDataBase().FindBaseObjectFor(pointer->GetTarget());
}

void YDK_ObjectPtr::SetTarget(YDK_BaseObject* target, bool store) {
  // Without an owner there is no database to compare with, so a field that stands alone takes any
  // target. Null always passes and means no target.
  if (target && GetOwner() && !GetOwner()->GetDataBase().Owns(target)) {
    throw xFBL_Exception(kErrorWrongBaseObjectRef);
  }
  if (F_ObjectPTR* const pointer = GetPointer()) {
    pointer->SetTarget(target ? target->GetKernel() : nullptr, store);
  } else {
    mSettings.target = target;
  }
}

u8 YDK_ObjectPtr::GetDeletionControl() const {
  const F_ObjectPTR* const pointer = GetPointer();
  return pointer ? pointer->GetDeletionControl() : mSettings.control;
}

// The control must be a value of OBL_Link::DeletionControl, as the cast doesn't check it. Without
// a kernel field, store has no effect.
void YDK_ObjectPtr::SetDeletionControl(u8 control, bool store) {
  const auto value = static_cast<OBL_Link::DeletionControl>(control);
  if (F_ObjectPTR* const pointer = GetPointer()) {
    ChangeDefinition([&] { pointer->SetDeletionControl(value, store); });
  } else {
    mSettings.control = value;
  }
}

void YDK_ObjectPtr::ConvertFromRDB(const YDK_Field& primaryKey, const YDK_Field& foreignKey) {
  F_ObjectPTR* const pointer = GetPointer();
  if (!pointer || !primaryKey.GetKernel() || !foreignKey.GetKernel()) return;
  pointer->ConvertFromRDB(*primaryKey.GetKernel(), *foreignKey.GetKernel());
}

// ---- Texts and bytes

u32 YDK_SizedField::GetMaxLength() const {
  // Asks for the kernel field itself and not for a BF_STRING, so a kernel field of another kind
  // gives 0 and not the size in mSettings.
  if (!GetKernel()) return mSettings.size;
  const auto* const field = dynamic_cast<const BF_STRING*>(GetValueField());
  return field ? field->GetMaxLength() : 0;
}

void YDK_SizedField::SetMaxLength(i32 length) {
  // Checked while the length is still signed and wide: -1 is refused here, and 65536 would become
  // 0 in the cast to u16 below.
  if (length < 1 || length > 0xFFFF) throw xFBL_Exception(kErrorInvalidFieldLength);
  if (!GetKernel()) {
    mSettings.size = static_cast<u32>(length);
  } else if (auto* const field = dynamic_cast<BF_STRING*>(GetValueField())) {
    field->SetMaxLength(static_cast<u16>(length), true);
  }
}

const FBL_Language* YDK_String::GetLanguage() const {
  const BF_STRING* const field = GetString();
  return field ? &field->GetLanguage() : mSettings.language;
}

// Before there is a kernel field the name is resolved here; later the kernel field gets the name
// and resolves it itself.
void YDK_String::SetLanguage(const char* name) {
  if (!GetKernel()) {
    mSettings.language = FindOrAddLanguage(name);
  } else if (BF_STRING* const field = GetString()) {
    ChangeDefinition([&] { field->SetLanguageByName(name, true); });
  }
}

u32 YDK_BLOB::GetSegmentSize() const {
  const BF_BLOB* const field = GetBlob();
  return field ? field->GetSegmentSize() : mSettings.size;
}

void YDK_BLOB::SetSegmentSize(u32 size) {
  if (!GetKernel()) {
    mSettings.size = size;
  } else if (BF_BLOB* const field = GetBlob()) {
    ChangeDefinition([&] { field->SetSegmentSize(size, true); });
  }
}

const FBL_Language* YDK_Text::GetLanguage() const {
  // GetBlob gives any BF_BLOB, so a second cast is needed to reach the language, which is asked of
  // BF_TEXT.
  const auto* const field = dynamic_cast<const BF_TEXT*>(GetBlob());
  return field ? &field->GetLanguage() : mSettings.language;
}

void YDK_Text::SetLanguage(const char* name) {
  if (!GetKernel()) {
    mSettings.language = FindOrAddLanguage(name);
  } else if (auto* const field = dynamic_cast<BF_TEXT*>(GetBlob())) {
    ChangeDefinition([&] { field->SetLanguageByName(name, true); });
  }
}
