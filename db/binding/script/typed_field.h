// What the tables of the field classes are made of: constructors, and the members that several of
// them share.
#pragma once

#include <algorithm>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

#include "db/binding/kit/typed_fields.h"
#include "db/binding/script/member.h"
#include "db/kernel/base/error.h"

// The classes by what their values have in common; together they are TypedFieldClasses.
std::span<PluginClassRecord* const> NumberFieldClasses();
std::span<PluginClassRecord* const> TextFieldClasses();  // and those of bytes
std::span<PluginClassRecord* const> DateFieldClasses();
std::span<PluginClassRecord* const> BlobFieldClasses();
PluginClassRecord& YObjectPtrClass();

// The property Value of a YText.
HostString* GetLongText(HostObject* instance);
void SetLongText(HostObject* instance, u32, HostString* text);

// ---- Texts that are put together when this is compiled: kText<"Y", name, "(inName as String)">

template <TraceText... parts>
consteval auto Join() {
  char joined[(sizeof parts.text + ...) - sizeof...(parts) + 1] = {};
  char* end = joined;
  ((end = std::copy_n(parts.text, sizeof parts.text - 1, end)), ...);
  return TraceText(joined);
}

template <TraceText... parts>
inline constexpr auto kJoined = Join<parts...>();

template <TraceText... parts>
inline constexpr const char* kText = kJoined<parts...>.text;

// ---- Class records

inline PluginClassRecord FieldClass(const char* name, std::span<PluginPropertyRecord> properties,
                                    std::span<PluginMethodRecord> methods,
                                    const char* superName = "YField") {
  return {.name = name,
          .superName = superName,
          .dataSize = sizeof(void*),
          .properties = properties.data(),
          .propertyCount = static_cast<u32>(properties.size()),
          .methods = methods.data(),
          .methodCount = static_cast<u32>(methods.size())};
}

template <class Getter, class Setter>
PluginPropertyRecord Property(const char* name, const char* typeName, Getter* getter,
                              Setter* setter) {
  return {.name = name, .typeName = typeName, .getter = Entry(getter), .setter = Entry(setter)};
}

// ---- Constructors. They leave LastErrorCode as it is when all goes well

// A field that was only declared, and whose script object is constructed again.
void DropDeclaration(HostObject* instance);

// Adds make(name) to the table that is being declared. 303 when there is none.
template <class Make>
void ConstructField(const char* trace, HostObject* instance, const HostString* name, Make make) {
  const MemberTrace scope(trace);
  Catch([&] {
    if (!CurrentKitBaseObject) throw xFBL_FieldError();
    DropDeclaration(instance);
    ConnectTwin<YDK_Field>(instance, CurrentKitBaseObject->AddField(make(HostStringText(name))));
  });
}

// The kernel's flags for those of a script: Indexed 1, Unique 2, Nullable 4, IndexByWords 8,
// Compressed 16.
u16 FlagsFromScript(i32 flags);

template <TraceText name, class Kit>
void ConstructPlain(HostObject* instance, HostString* fieldName) {
  ConstructField(kText<name, "_Ctor...">, instance, fieldName,
                 [](const char* text) { return std::make_unique<Kit>(text); });
}

template <TraceText name, class Kit>
void ConstructWithFlags(HostObject* instance, HostString* fieldName, i32 flags) {
  ConstructField(kText<name, "_Ctor2...">, instance, fieldName, [flags](const char* text) {
    return std::make_unique<Kit>(text, FlagsFromScript(flags));
  });
}

// The constructors of the kinds that need no more than a name.
template <TraceText name, class Kit>
PluginMethodRecord PlainConstructor() {
  return {Entry(ConstructPlain<name, Kit>), nullptr, kText<"Y", name, "(inName as String)">};
}

template <TraceText name, class Kit>
PluginMethodRecord FlagsConstructor() {
  return {Entry(ConstructWithFlags<name, Kit>), nullptr,
          kText<"Y", name, "(inName as String, inFlags as integer)">};
}

// ---- The property Value of numbers

template <class T>
struct ScriptNumber {
  using Type = i32;
  static constexpr const char* kName = "Integer";
};
template <>
struct ScriptNumber<bool> {
  using Type = HostBoolean;
  static constexpr const char* kName = "Boolean";
};
template <>
struct ScriptNumber<float> {
  using Type = float;
  static constexpr const char* kName = "Single";
};
template <>
struct ScriptNumber<double> {
  using Type = double;
  static constexpr const char* kName = "Double";
};

template <class Kit>
using NumberOf = decltype(std::declval<const Kit&>().GetValue());
template <class Kit>
using ScriptNumberOf = typename ScriptNumber<NumberOf<Kit>>::Type;

template <TraceText name, class Kit>
ScriptNumberOf<Kit> GetNumber(HostObject* instance) {
  return Plain<Kit>(kText<name, "_GetValue...">, instance,
                    [](Kit& field) { return static_cast<ScriptNumberOf<Kit>>(field.GetValue()); });
}

// What doesn't fit is cut. An unsigned field takes the bits of an Integer as an unsigned number.
template <TraceText name, class Kit>
void SetNumber(HostObject* instance, u32, ScriptNumberOf<Kit> value) {
  Plain<Kit>(kText<name, "_SetValue...">, instance, [value](Kit& field) {
    if constexpr (std::is_same_v<NumberOf<Kit>, u64>) {
      field.SetValue(static_cast<u32>(value));
    } else {
      field.SetValue(static_cast<NumberOf<Kit>>(value));
    }
  });
}

template <TraceText name, class Kit>
PluginPropertyRecord NumberProperty() {
  return Property("Value", ScriptNumber<NumberOf<Kit>>::kName, GetNumber<name, Kit>,
                  SetNumber<name, Kit>);
}

// ---- Flags and languages as properties

template <TraceText trace, u16 flag>
HostBoolean HasFlag(HostObject* instance) {
  return Guarded<YDK_Field>(trace.text, instance,
                            [](YDK_Field& field) { return field.HasFlags(flag); });
}

template <TraceText trace, u16 flag>
void SetFlag(HostObject* instance, u32, HostBoolean isOn) {
  Guarded<YDK_Field>(trace.text, instance, [isOn](YDK_Field& field) {
    if (isOn) {
      field.SetFlags(flag);
    } else {
      field.ClearFlags(flag);
    }
  });
}

template <TraceText name>
HostBoolean IsIndexedByWords(HostObject* instance) {
  return Plain<YDK_Field>(kText<name, "_GetByWords...">, instance,
                          [](YDK_Field& field) { return field.HasFlags(kIndexByWords); });
}

template <TraceText name>
PluginPropertyRecord IndexByWordsProperty() {
  return Property("IndexByWords", "Boolean", IsIndexedByWords<name>,
                  SetFlag<kJoined<name, "_SetByWords...">, kIndexByWords>);
}

template <TraceText name, class Kit>
HostString* GetLanguage(HostObject* instance) {
  return Plain<Kit>(kText<name, "_GetLanguage...">, instance,
                    [](Kit& field) { return NewString(field.GetLanguage()->GetName().View()); });
}

// ---- Bytes

// A new string of `size` bytes, which read(buffer) writes; it returns how many there were. 38 when
// no string can be that long.
template <class Read>
HostString* ReadNewString(u32 size, Read read) {
  if (size > 0x7FFFFFFF) throw xFBL_Exception(kErrorBlobOffset);
  if (size == 0) return nullptr;
  std::unique_ptr<HostString, decltype(&KeskUnlockString)> string(
      KeskBuildString(nullptr, static_cast<i32>(size)), KeskUnlockString);
  if (!string) throw std::bad_alloc();
  string->length = static_cast<i32>(read(string->buffer + 1));
  return string.release();
}
