// The kinds of fields: what each offers beside the things that all have.
#pragma once

#include <memory>

#include "db/binding/kit/field.h"
#include "db/kernel/base/number_types.h"
#include "db/kernel/field/binary_field.h"
#include "db/kernel/field/boolean_field.h"
#include "db/kernel/field/picture_field.h"
#include "db/kernel/field/text_field.h"

class F_ObjectPTR;

// The new field belongs to no base object yet. Null for a code without a kind.
std::unique_ptr<YDK_Field> MakeKitFieldByType(const char* name, u8 type);

// ---- Values of a fixed width

// Stored is the form that the value has in the kernel, T a number that the language knows. What
// doesn't fit is cut to its width.
template <class Stored, u8 Type = kNumberCode<Stored>, class T = FBL_PlainNumber<Stored>>
class YDK_Number : public YDK_Field {
 public:
  explicit YDK_Number(const char* name, u16 flags = 0, const YDK_FieldSettings& settings = {})
      : YDK_Field(name, Type, flags, settings) {}

  T GetValue() const {
    FBL_BaseField* const field = GetValueField();
    if (!field) return T{};
    field->UpdateCalculatedValue();
    Stored value{};
    field->GetValue(&value);
    return static_cast<T>(value);
  }
  void SetValue(T value) {
    const Stored stored = static_cast<Stored>(value);
    if (FBL_BaseField* const field = GetValueField()) field->SetValue(&stored);
  }
};

using YDK_Byte = YDK_Number<u8>;
using YDK_Short = YDK_Number<i16>;
using YDK_UShort = YDK_Number<u16>;
using YDK_Medium = YDK_Number<FBL_Medium<i32>>;
using YDK_UMedium = YDK_Number<FBL_Medium<u32>>;
using YDK_Long = YDK_Number<i32>;
using YDK_ULong = YDK_Number<u32>;
using YDK_LLong = YDK_Number<i64>;
using YDK_ULLong = YDK_Number<u64>;
using YDK_Float = YDK_Number<float>;
using YDK_Double = YDK_Number<double>;

// Packed as db/kernel/base/value_text.h tells.
using YDK_Date = YDK_Number<i32, kTypeDate>;
using YDK_Time = YDK_Number<u32, kTypeTime>;
using YDK_DateTime = YDK_Number<u64, kTypeDateTime>;

class YDK_Boolean : public YDK_Number<u8, kTypeBoolean, bool> {
 public:
  using YDK_Number::YDK_Number;
  BF_BOOL* GetBoolean() const { return dynamic_cast<BF_BOOL*>(GetValueField()); }
};

class YDK_ObjectPtr : public YDK_Number<u32, kTypeObjectPtr> {
 public:
  YDK_ObjectPtr(const char* name, YDK_BaseObject* target, u8 control);

  YDK_BaseObject* GetTarget() const;  // null: none
  // Another target than before clears every pointer. 391 for one of another database.
  void SetTarget(YDK_BaseObject* target, bool store);
  u8 GetDeletionControl() const;
  void SetDeletionControl(u8 control, bool store);

  // Points each record to the one whose primary key its foreign key holds. Nothing happens unless
  // all three fields have their kernel fields.
  void ConvertFromRDB(const YDK_Field& primaryKey, const YDK_Field& foreignKey);

 private:
  F_ObjectPTR* GetPointer() const;
};

// ---- Texts and bytes. The kernel field tells and takes the values; it is null when this field has
// none, or one of a kind that stores something else.

class YDK_SizedField : public YDK_Field {
 public:
  u32 GetMaxLength() const;
  void SetMaxLength(i32 length);  // 627 outside 1..65535; may cut what is stored

 protected:
  using YDK_Field::YDK_Field;
};

class YDK_String : public YDK_SizedField {
 public:
  // A null language name is the default language.
  explicit YDK_String(const char* name, u16 maxLength = 20, const char* language = nullptr,
                      u16 flags = 0)
      : YDK_String(name, kTypeString, maxLength, language, flags) {}

  BF_STRING* GetString() const { return dynamic_cast<BF_STRING*>(GetValueField()); }
  const FBL_Language* GetLanguage() const;
  void SetLanguage(const char* name);

 protected:
  YDK_String(const char* name, u8 type, u16 maxLength, const char* language, u16 flags)
      : YDK_SizedField(name, type, flags, {maxLength, FindOrAddLanguage(language)}) {}
};

class YDK_VarChar : public YDK_String {
 public:
  explicit YDK_VarChar(const char* name, u16 maxLength = 504, const char* language = nullptr,
                       u16 flags = 0)
      : YDK_String(name, kTypeVarChar, maxLength, language, flags) {}
};

template <u8 Type, class Kernel>
class YDK_Binary : public YDK_SizedField {
 public:
  explicit YDK_Binary(const char* name, u16 maxLength = 504, u16 flags = 0)
      : YDK_SizedField(name, Type, flags, {maxLength}) {}

  Kernel* GetBinary() const { return dynamic_cast<Kernel*>(GetValueField()); }
};

using YDK_FixedBinary = YDK_Binary<kTypeFixedBinary, BF_FixedBinary>;
using YDK_VarBinary = YDK_Binary<kTypeVarBinary, BF_VarBinary>;

class YDK_BLOB : public YDK_Field {
 public:
  explicit YDK_BLOB(const char* name, u32 segmentSize = 10240)
      : YDK_BLOB(name, kTypeBLOB, 0, {segmentSize}) {}

  BF_BLOB* GetBlob() const { return dynamic_cast<BF_BLOB*>(GetValueField()); }
  u32 GetSegmentSize() const;
  void SetSegmentSize(u32 size);

 protected:
  using YDK_Field::YDK_Field;
};

class YDK_Text : public YDK_BLOB {
 public:
  explicit YDK_Text(const char* name, u32 segmentSize = 10240, const char* language = nullptr,
                    u16 flags = 0)
      : YDK_BLOB(name, kTypeText, flags & kIndexByWords,
                 {segmentSize, FindOrAddLanguage(language)}) {}

  const FBL_Language* GetLanguage() const;
  void SetLanguage(const char* name);
};

class YDK_Picture : public YDK_BLOB {
 public:
  explicit YDK_Picture(const char* name, u32 segmentSize = 10240, u16 flags = 0)
      : YDK_BLOB(name, kTypePicture, flags, {segmentSize}) {}

  BF_Picture* GetPicture() const { return dynamic_cast<BF_Picture*>(GetValueField()); }
};
