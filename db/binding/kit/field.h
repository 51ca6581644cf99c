// A field as scripts see it.
#pragma once

#include <functional>
#include <memory>

#include "db/binding/kit/script_link.h"
#include "db/kernel/base/language.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/object/link.h"

class YDK_BaseObject;

// What the kinds need beyond a name.
struct YDK_FieldSettings {
  u32 size = 0;  // maximum length, or segment size of the BLOB kinds; 0: default
  FBL_Language* language = nullptr;  // null: the default one
  YDK_BaseObject* target = nullptr;  // of an object pointer
  OBL_Link::DeletionControl control = OBL_Link::kSetNull;

  bool operator==(const YDK_FieldSettings&) const = default;
};

// Stands for one column of a base object. It is only declared while its database is closed: then it
// has no kernel field, but keeps the definition of one. Its value is that of the kernel field.
//
// Operations on a value do nothing and answer 0, empty or false while there is no kernel field.
// Searches and formulas are asked of the kernel field itself.
class YDK_Field {
 public:
  YDK_Field(const char* name, u8 type, u16 flags, const YDK_FieldSettings& settings = {});
  YDK_Field(const YDK_Field&) = delete;
  YDK_Field& operator=(const YDK_Field&) = delete;
  virtual ~YDK_Field() = default;

  u8 GetType() const { return mType; }
  YDK_BaseObject* GetOwner() const { return mOwner; }  // null until it joins one
  FBL_BaseField* GetKernel() const { return mKernel; }

  // ---- The definition
  const char* GetName() const;
  void SetName(const char* name);  // 346 when another field of the owner has it, 303 for RecID
  bool HasFlags(u16 mask) const;   // all of them
  void SetFlags(u16 mask);
  void ClearFlags(u16 mask);
  const char* GetMethodText() const;                                  // null when there is none
  void SetMethodText(const char* text);                               // 303 for RecID
  const YDK_FieldSettings& GetSettings() const { return mSettings; }  // while it is only declared

  // ---- The current value
  RecID GetRecID() const { return mKernel ? mKernel->GetCurrentRecID() : 0; }
  bool IsNull() const;  // a calculated value is computed first
  void SetBlank();
  FBL_String GetText() const;  // empty for NULL; binary values as they are
  void SetString(const char* text);

  // ---- Keys
  bool IsEncrypted() const { return mKernel && mKernel->GetFiles().IsEncrypted(); }
  void SetEncryption(const FBL_KeyHandle& key);
  void ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey);

  YDK_ScriptLink script;

 protected:
  // Runs a change of the kernel field's definition. A read-only database keeps one only until it
  // closes: 605 in the end, if anything is different then.
  void ChangeDefinition(const std::function<void()>& change);

  // The kernel field, when its values have the form that this kind expects: fields are bound by
  // their names, and a script can declare another kind than the one that was stored.
  FBL_BaseField* GetValueField() const { return mHasValueForm ? mKernel : nullptr; }

  YDK_FieldSettings mSettings;

 private:
  friend class YDK_BaseObject;

  void Bind(FBL_BaseField& kernel);
  void KeepDefinition();  // that of the kernel field, which will go

  YDK_BaseObject* mOwner = nullptr;
  FBL_BaseField* mKernel = nullptr;
  FBL_String mName;
  u8 mType;
  u16 mFlags;
  std::unique_ptr<FBL_String> mMethodText;
  u8 mKernelType = 0;  // scripts can have declared another kind
  bool mHasValueForm = false;
  bool mIsDeclared = true;  // by a script, rather than found in a database
};
