/*
 * Gives scripts one field, either as a mere declaration or bound to a kernel field. While bound,
 * the name, flags and method text are read from the kernel and changed there; otherwise the
 * members here hold them. KeepDefinition copies them back before the kernel field goes, so the
 * declaration can be used for the next database. Values exist in the kernel alone: unbound,
 * reading gives an empty answer and setting does nothing.
 */
#include "db/binding/kit/field.h"

#include <algorithm>
#include <string>
#include <tuple>
#include <vector>

#include "db/binding/kit/base_object.h"
#include "db/binding/kit/kit_database.h"
#include "db/kernel/base/error.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/object/object_pointer.h"

namespace {

constexpr u32 kMaxDeclaredName = 32;

// Types with the same number have values of the same form.
u8 GetValueForm(u8 type) {
  switch (type) {
    case kTypeVarChar:
      return kTypeString;
    case kTypeUShort:
      return kTypeShort;
    case kTypeUMedium:
      return kTypeMedium;
    case kTypeULong:
    case kTypeRecID:
      return kTypeLong;
    case kTypeULLong:
      return kTypeLLong;
    default:
      return type;
  }
}

bool HasValueForm(u8 kitType, u8 kernelType) {
  // Works one way: a field declared as BLOB fits stored text or pictures, but one declared as text
  // doesn't fit a stored BLOB.
  const bool isAnyBlob =
      kitType == kTypeBLOB && (kernelType == kTypeText || kernelType == kTypePicture);
  return isAnyBlob || GetValueForm(kitType) == GetValueForm(kernelType);
}

YDK_FieldSettings ReadSettings(const FBL_BaseField& field, const YDK_DataBase& database) {
  const auto settings = OBL_BaseObject::GetSettings(field);
  const OBL_BaseObject* const target = settings.target;
  return {settings.size, settings.language,
          target ? database.FindBaseObject(target->GetName().CString()) : nullptr,
          settings.control};
}

}  // namespace

YDK_Field::YDK_Field(const char* name, u8 type, u16 flags, const YDK_FieldSettings& settings)
    : mSettings(settings), mName(name, kMaxDeclaredName), mType(type), mFlags(flags) {}

void YDK_Field::Bind(FBL_BaseField& kernel) {
  mKernel = &kernel;
  mKernelType = kernel.GetTypeCode();
  // The declared type can differ from the stored one. kTypeULong over kTypeLong still has the same
  // form, kTypeLong over kTypeString has not.
  mHasValueForm = HasValueForm(mType, mKernelType);
}

void YDK_Field::KeepDefinition() {
  if (!mKernel) return;
  mName = mKernel->GetName();
  mFlags = mKernel->GetFlags();
  const FBL_String* const method = mKernel->GetProperties().methodText.get();
  mMethodText = method ? std::make_unique<FBL_String>(*method) : nullptr;
  mSettings = ReadSettings(*mKernel, mOwner->GetDataBase());
}

// ---- The definition

void YDK_Field::ChangeDefinition(const std::function<void()>& change) {
  // In a read-only database the definition is compared before and after, and an error comes only
  // if it differs. Setting a flag that is already set thus passes.
  YDK_DataBase& database = mOwner->GetDataBase();
  if (!database.GetKernel().IsReadOnly()) return change();
  const auto describe = [&] {
    const char* const formula = GetMethodText();
    // Copies the text, as the kernel may replace its own during the change. No method and an empty
    // one count as equal.
    return std::tuple(mKernel->GetFlags(), std::string(formula ? formula : ""),
                      ReadSettings(*mKernel, database));
  };
  const auto before = describe();
  change();
  if (describe() != before) database.RequireWritable();
}

const char* YDK_Field::GetName() const {
  return (mKernel ? mKernel->GetName() : mName).CString();
}

void YDK_Field::SetName(const char* name) {
  if (!name) return;
  // Others find it by its name.
  if (mKernel && mKernel->GetTypeCode() == kTypeRecID) throw xFBL_FieldError();
  // A field that no table has taken yet can have any name; AddField checks it later.
  const YDK_Field* const other = mOwner ? mOwner->GetFieldByName(name) : nullptr;
  if (other && other != this) throw xFBL_Exception(kErrorFieldNameNotUnique);
  if (mKernel) {
    if (mKernel->GetName() != name) mOwner->GetDataBase().RequireWritable();
    mKernel->SetName(name, true);
  }
  mName.Assign(name);
}

bool YDK_Field::HasFlags(u16 mask) const {
  // All flags of the mask must be set: kIndexed | kUnique is false for a field that is just
  // indexed. An empty mask gives true.
  return ((mKernel ? mKernel->GetFlags() : mFlags) & mask) == mask;
}

void YDK_Field::SetFlags(u16 mask) {
  if (mKernel) {
    ChangeDefinition([&] { mKernel->SetFlag(mask, true); });
  } else {
    mFlags |= mask;
  }
}

void YDK_Field::ClearFlags(u16 mask) {
  if (mKernel) {
    ChangeDefinition([&] { mKernel->ClearFlag(mask, true); });
  } else {
    mFlags &= static_cast<u16>(~mask);
  }
}

const char* YDK_Field::GetMethodText() const {
  const FBL_String* const text =
      mKernel ? mKernel->GetProperties().methodText.get() : mMethodText.get();
  return text ? text->CString() : nullptr;
}

void YDK_Field::SetMethodText(const char* text) {
  if (mKernel && mKernel->GetTypeCode() == kTypeRecID) throw xFBL_FieldError();
  if (mKernel) {
    ChangeDefinition([&] { mKernel->SetMethodText(text, true, true); });
  } else {
    // Kept until CreateKernelFields passes it to the kernel.
    mMethodText = std::make_unique<FBL_String>(text);
  }
}

// ---- The current value

void YDK_Field::SetBlank() {
  if (mKernel) mKernel->SetBlank();
}

bool YDK_Field::IsNull() const {
  if (!mKernel) return false;
  // A calculated field may hold an outdated value, so it is worked out before the test.
  mKernel->UpdateCalculatedValue();
  return mKernel->IsNull();
}

FBL_String YDK_Field::GetText() const {
  if (!mKernel) return {};
  // A number's text can be longer than its value: -2147483648 fits in 4 bytes but takes 11
  // characters. Hence the lower limit.
  std::vector<char> text(std::max(mKernel->GetValueSize() + 1, kMaxNumberText));
  const char* const end = mKernel->ValueToText(text.data(), static_cast<u32>(text.size()));
  return std::string_view(text.data(), end - text.data());
}

void YDK_Field::SetString(const char* text) {
  if (mKernel) mKernel->SetFromText(text);
}

// ---- Keys

void YDK_Field::SetEncryption(const FBL_KeyHandle& key) {
  // As for tables, a key set while unbound is not remembered.
  if (mKernel) mKernel->GetFiles().SetEncryption(key);
}

void YDK_Field::ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (mKernel) mKernel->GetFiles().ChangeEncryption(oldKey, newKey);
}
