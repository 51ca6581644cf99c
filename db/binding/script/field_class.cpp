// YField: what all fields have, whatever their values are.
#include <iterator>
#include <string_view>
#include <vector>

#include "db/binding/script/typed_field.h"

namespace {

// A kind without a class of its own still shows its value as text.
const char* FindClassName(const FBL_ValueType& type) {
  for (const PluginClassRecord* const record : TypedFieldClasses()) {
    // Class and type are matched by name: the letter in front is skipped, so "YDate" serves the
    // type whose word is "Date". Renaming a class without regard to this sends its fields to the
    // fallback.
    if (std::string_view(record->name).substr(1) == type.word) return record->name;
  }
  return "YField";
}

// Every cursor asks for each of its columns.
const char* GetClassName(u8 type) {
  // The search through the classes is done once for each known type, at the first call. The names
  // stand in the order of kValueTypes, and the type number is the index, so that table has to be
  // ordered by type number.
  static const std::vector<const char*> names = [] {
    std::vector<const char*> found;
    for (const FBL_ValueType& known : kValueTypes) found.push_back(FindClassName(known));
    return found;
  }();
  // A type number beyond the table gets the general class instead of a read past the end.
  return type < names.size() ? names[type] : "YField";
}

void Destroy(HostObject* instance) {
  const MemberTrace trace("Field_Destructor...");
  ForgetTwin<YDK_Field>(instance);
}

// ---- Properties

HostString* GetName(HostObject* instance) {
  return Guarded<YDK_Field>("Field_GetName...", instance,
                            [](YDK_Field& field) { return NewString(field.GetName()); });
}

void SetName(HostObject* instance, u32, HostString* name) {
  Guarded<YDK_Field>("Field_SetName...", instance,
                     [name](YDK_Field& field) { field.SetName(HostStringText(name)); });
}

i32 GetType(HostObject* instance) {
  return Guarded<YDK_Field>("Field_GetType...", instance,
                            [](YDK_Field& field) { return field.GetType(); });
}

HostBoolean IsNull(HostObject* instance) {
  return Plain<YDK_Field>("Field_GetIsNull...", instance,
                          [](YDK_Field& field) { return field.IsNull(); });
}

HostObject* GetBaseObject(HostObject* instance) {
  return Plain<YDK_Field>("Field_GetBaseObject...", instance,
                          [](YDK_Field& field) { return WrapBaseObject(field.GetOwner()); });
}

HostBoolean IsEncrypted(HostObject* instance) {
  return Plain<YDK_Field>("Field_GetIsEncrypted...", instance,
                          [](YDK_Field& field) { return field.IsEncrypted(); });
}

i32 GetRecID(HostObject* instance) {
  return Plain<YDK_Field>("Field_GetRecID...", instance,
                          [](YDK_Field& field) { return static_cast<i32>(field.GetRecID()); });
}

// ---- Methods

// A field that stores its values goes on doing so: 347.
void SetMethod(HostObject* instance, HostString* text) {
  Guarded<YDK_Field>("Field_SetMethod...", instance, [text](YDK_Field& field) {
    field.SetMethodText(HostStringText(text));
    // This is tested after the text was handed over, because the flag then tells whether the field
    // took it. A field without a kernel is still a declaration and isn't refused. An empty text
    // isn't an error on a field that stores its values, as there is no method to lose.
    const bool isRefused = field.GetKernel() && !field.HasFlags(kIsMethod);
    if (isRefused && HostStringLength(text) != 0) throw xFBL_Exception(kErrorFieldNotMethod);
  });
}

HostString* GetMethod(HostObject* instance) {
  return Guarded<YDK_Field>("Field_GetMethod...", instance, [](YDK_Field& field) {
    // A field that stores its values raises the error, while a method field without a text gives
    // an empty string. A script can thus tell the two apart.
    if (!field.HasFlags(kIsMethod)) throw xFBL_Exception(kErrorFieldNotMethod);
    const char* const text = field.GetMethodText();
    return NewString(text ? text : "");
  });
}

void SetBlank(HostObject* instance) {
  Guarded<YDK_Field>("Field_SetBlank...", instance, [](YDK_Field& field) { field.SetBlank(); });
}

HostString* GetString(HostObject* instance) {
  return Guarded<YDK_Field>("Field_GetString...", instance, [instance](YDK_Field& field) {
    // Fields of this type are read through the function for long texts, which takes the script
    // instance and not the field. SetString makes the same choice, so the two must change
    // together.
    if (field.GetType() == kTypeText) return GetLongText(instance);
    return NewString(field.GetText().View());
  });
}

void SetString(HostObject* instance, HostString* text) {
  Guarded<YDK_Field>("Field_SetString...", instance, [instance, text](YDK_Field& field) {
    // The 0 fills the extra u32 parameter that property setters have and that the setters here
    // leave unnamed. The return also keeps SetString below from running as well.
    if (field.GetType() == kTypeText) return SetLongText(instance, 0, text);
    field.SetString(HostStringText(text));
  });
}

void SetEncryption(HostObject* instance, HostString* key) {
  Guarded<YDK_Field>("Field_SetEncryption...", instance,
                     [key](YDK_Field& field) { field.SetEncryption(KeyOf(key)); });
}

void ChangeEncryption(HostObject* instance, HostString* oldKey, HostString* newKey) {
  Guarded<YDK_Field>("Field_ChangeEncryption...", instance, [oldKey, newKey](YDK_Field& field) {
    field.ChangeEncryption(KeyOf(oldKey), KeyOf(newKey));
  });
}

// ---- Registration

PluginPropertyRecord properties[] = {
    Property("Name", "String", GetName, SetName),
    {.name = "Type", .typeName = "Integer", .getter = Entry(GetType)},
    Property("Indexed", "Boolean", HasFlag<"Field_GetIsIndexed...", kIndexed>,
             SetFlag<"Field_SetIsIndexed...", kIndexed>),
    Property("Unique", "Boolean", HasFlag<"Field_GetIsUnique...", kUnique>,
             SetFlag<"Field_SetIsUnique...", kUnique>),
    Property("Nullable", "Boolean", HasFlag<"Field_GetIsNullable...", kNullable>,
             SetFlag<"Field_SetIsNullable...", kNullable>),
    {.name = "IsMethod",
     .typeName = "Boolean",
     .getter = Entry(HasFlag<"Field_GetIsMethod...", kIsMethod>)},
    {.name = "IsNull", .typeName = "Boolean", .getter = Entry(IsNull)},
    {.name = "BaseObject", .typeName = "YBaseObject", .getter = Entry(GetBaseObject)},
    {.name = "Encrypted", .typeName = "Boolean", .getter = Entry(IsEncrypted)},
    {.name = "RecID", .typeName = "Integer", .getter = Entry(GetRecID)},
};

PluginMethodRecord methods[] = {
    {Entry(SetMethod), nullptr, "SetMethod(inText as String)"},
    {Entry(GetMethod), nullptr, "GetMethod as String"},
    {Entry(SetBlank), nullptr, "SetBlank"},
    {Entry(GetString), nullptr, "GetString as String"},
    {Entry(SetString), nullptr, "SetString(inStr as string)"},
    {Entry(SetEncryption), nullptr, "SetEncryption(inKey as String)"},
    {Entry(ChangeEncryption), nullptr, "ChangeEncryption(inOldKey as String,inNewKey as String)"},
};

}  // namespace

HostObject* WrapField(YDK_Field* field) {
  // A field that already has a script object gives that same one back, so two requests for it
  // yield one object and not two that would have to be kept in step.
  if (HostObject* const twin = ExistingTwin(field)) return twin;
  if (!field) return nullptr;
  // The type of the field picks the class, so a script gets the typed object with its own
  // properties.
  HostObject* const instance = PluginNewInstance(GetClassName(field->GetType()));
  // The host may make no instance. Then nothing is connected, and the caller gets null.
  if (instance) ConnectTwin(instance, *field);
  return instance;
}

void DropDeclaration(HostObject* instance) {
  YDK_Field* const field = KitOf<YDK_Field>(instance);
  // Only a declaration is removed: a field that has a kernel stays in its table, and one without
  // an owner has no table to leave. The field isn't used after RemoveField, which may end it.
  if (field && !field->GetKernel() && field->GetOwner()) field->GetOwner()->RemoveField(*field);
}

// Translates the script's own bit numbers into the field flags: bit n stands for kFlags[n], so the
// order of that array is part of what scripts rely on. 5 is binary 101 and gives kIndexed and
// kNullable. Bits from 5 upwards are ignored, so 32 gives 0.
u16 FlagsFromScript(i32 flags) {
  constexpr u16 kFlags[] = {kIndexed, kUnique, kNullable, kIndexByWords, kCompressed};
  u16 result = 0;
  for (u32 bit = 0; bit < std::size(kFlags); ++bit) {
    if (flags >> bit & 1) result |= kFlags[bit];
  }
  return result;
}

// There is no constructor in this record: WrapField has the host make the instance and connects
// the field afterwards. The single data word compares with the two of YDataBase.
PluginClassRecord& YFieldClass() {
  static PluginClassRecord record = {
      .name = "YField",
      .dataSize = sizeof(void*),
      .destructor = Destroy,
      .properties = properties,
      .propertyCount = std::size(properties),
      .methods = methods,
      .methodCount = std::size(methods),
  };
  return record;
}

std::span<PluginClassRecord* const> TypedFieldClasses() {
  // Collected at the first call and not changed afterwards, so the span returned below stays
  // valid. FindClassName takes the first match, so the order of the families would decide between
  // two classes of the same name.
  static const std::vector<PluginClassRecord*> classes = [] {
    std::vector<PluginClassRecord*> all;
    for (const auto family :
         {NumberFieldClasses(), TextFieldClasses(), DateFieldClasses(), BlobFieldClasses()}) {
      all.insert(all.end(), family.begin(), family.end());
    }
    all.push_back(&YObjectPtrClass());
    return all;
  }();
  return classes;
}
