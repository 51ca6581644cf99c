// Values of a bounded length: the texts YString and YVarChar, and the bytes YFixedBinary and
// YVarBinary.
#include <algorithm>
#include <iterator>

#include "db/binding/script/typed_field.h"

namespace {

// 627 for a length that no field can have.
template <class Kit, class... Settings>
std::unique_ptr<Kit> MakeSized(const char* name, i32 maxLength, Settings... settings) {
  // The script's length goes through SetMaxLength just as it came, negative numbers included,
  // because that call can refuse it. When it throws, the unique_ptr frees the field before any
  // table has it.
  auto field = std::make_unique<Kit>(name, 0, settings...);
  field->SetMaxLength(maxLength);
  return field;
}

// This accessor and the next serve all kinds with a bounded length through YDK_SizedField; the
// instantiations differ only in their trace text. A field of another kind reads as 0.
template <TraceText trace>
i32 GetMaxLength(HostObject* instance) {
  return Plain<YDK_SizedField>(trace.text, instance, [](YDK_SizedField& field) {
    return static_cast<i32>(field.GetMaxLength());
  });
}

template <TraceText trace>
void SetMaxLength(HostObject* instance, u32, i32 length) {
  // Guarded, so that a script can tell from LastErrorCode whether the length was taken: 0 after
  // success, the code of the failure otherwise.
  Guarded<YDK_SizedField>(trace.text, instance,
                          [length](YDK_SizedField& field) { field.SetMaxLength(length); });
}

// ---- Texts

template <TraceText name, class Kit>
void Construct(HostObject* instance, HostString* fieldName, i32 maxLength) {
  ConstructField(kText<name, "_Ctor...">, instance, fieldName,
                 [=](const char* text) { return MakeSized<Kit>(text, maxLength); });
}

template <TraceText name, class Kit>
void ConstructWithLanguage(HostObject* instance, HostString* fieldName, i32 maxLength,
                           HostString* language) {
  // The lambda captures the bare string pointer. That is enough, because ConstructField calls it
  // before it returns and doesn't keep it.
  ConstructField(kText<name, "_Ctor2...">, instance, fieldName, [=](const char* text) {
    return MakeSized<Kit>(text, maxLength, HostStringText(language));
  });
}

template <TraceText name, class Kit>
void ConstructWithAll(HostObject* instance, HostString* fieldName, i32 maxLength,
                      HostString* language, i32 flags) {
  ConstructField(kText<name, "_Ctor22...">, instance, fieldName, [=](const char* text) {
    // A script's flags are numbered differently from the kernel's: its 3 means Indexed and Unique,
    // and has to be translated before the kit class gets it.
    return MakeSized<Kit>(text, maxLength, HostStringText(language), FlagsFromScript(flags));
  });
}

HostString* GetValue(HostObject* instance) {
  return Plain<YDK_String>("String_GetValue...", instance, [](YDK_String& field) -> HostString* {
    BF_STRING* const kernel = field.GetString();
    if (!kernel) return nullptr;
    // Brings a calculated field up to date; without this the pointer below could show an old
    // value.
    kernel->UpdateCalculatedValue();
    // Made from a C text, so the result ends at the first zero byte. ReadRawData takes its length
    // from the kernel instead.
    return NewString(static_cast<const char*>(kernel->GetValuePointer()));
  });
}

void SetValue(HostObject* instance, u32, HostString* text) {
  Plain<YDK_String>("String_SetValue...", instance, [text](YDK_String& field) {
    // Passes the length along with the bytes, so a zero byte doesn't end the text here.
    if (BF_STRING* const kernel = field.GetString()) kernel->SetText(ViewOf(text));
  });
}

void SetLanguage(HostObject* instance, u32, HostString* name) {
  Guarded<YDK_String>("String_SetLanguage...", instance,
                      [name](YDK_String& field) { field.SetLanguage(HostStringText(name)); });
}

HostString* ReadRawData(HostObject* instance) {
  return Plain<YDK_String>("String_ReadRawData...", instance, [](YDK_String& field) -> HostString* {
    BF_STRING* const kernel = field.GetString();
    if (!kernel) return nullptr;
    // The maximum is both the room in the new string and the limit for the kernel. With a maximum
    // of 20 and 5 bytes read, 20 are allocated and the length is then set to 5. A maximum of 0
    // gives null.
    const u16 maxLength = kernel->GetMaxLength();
    return ReadNewString(maxLength,
                         [&](char* buffer) { return kernel->GetString(buffer, maxLength); });
  });
}

void WriteRawData(HostObject* instance, HostString* data) {
  Plain<YDK_String>("String_WriteRawData...", instance, [data](YDK_String& field) {
    const std::string_view bytes = ViewOf(data);
    BF_STRING* const kernel = field.GetString();
    // At most 65535 bytes are passed on: of 70000 the last 4465 are dropped, and no failure is
    // recorded.
    if (kernel) kernel->SetString(bytes.data(), std::min<std::size_t>(bytes.size(), 0xFFFF));
  });
}

PluginClassRecord& StringClass() {
  static PluginPropertyRecord properties[] = {
      Property("MaxLength", "Integer", GetMaxLength<"String_GetLength...">,
               SetMaxLength<"String_SetLength...">),
      Property("Language", "String", GetLanguage<"String", YDK_String>, SetLanguage),
      IndexByWordsProperty<"String">(),
      Property("Value", "String", GetValue, SetValue),
  };
  static PluginMethodRecord methods[] = {
      {Entry(Construct<"String", YDK_String>), nullptr,
       "YString(inName as String, inMaxLength as integer)"},
      {Entry(ConstructWithLanguage<"String", YDK_String>), nullptr,
       "YString(inName as String, inMaxLength as integer, inLanguage as String)"},
      {Entry(ConstructWithAll<"String", YDK_String>), nullptr,
       "YString(inName as String, inMaxLength as integer, inLanguage as String, inFlags as "
       "integer)"},
      {Entry(ReadRawData), nullptr, "ReadRawData as String"},
      {Entry(WriteRawData), nullptr, "WriteRawData(inData as String)"},
  };
  static PluginClassRecord record = FieldClass("YString", properties, methods);
  return record;
}

PluginClassRecord& VarCharClass() {
  // VarChar has constructors of its own, since these decide which kit class is made. Its property
  // list is empty: Value, Language and the others come from YString. Their accessors look for a
  // YDK_String by dynamic_cast, so YDK_VarChar has to be derived from that.
  static PluginMethodRecord methods[] = {
      {Entry(Construct<"VarChar", YDK_VarChar>), nullptr,
       "YVarChar(inName as String, inMaxLength as integer)"},
      {Entry(ConstructWithLanguage<"VarChar", YDK_VarChar>), nullptr,
       "YVarChar(inName as String, inMaxLength as integer, inLanguage as String)"},
      {Entry(ConstructWithAll<"VarChar", YDK_VarChar>), nullptr,
       "YVarChar(inName as String, inMaxLength as integer, inLanguage as String, inFlags as "
       "integer)"},
  };
  static PluginClassRecord record = FieldClass("YVarChar", {}, methods, "YString");
  return record;
}

// ---- Bytes

template <TraceText trace, class Kit>
HostString* GetBytes(HostObject* instance) {
  return Plain<Kit>(trace.text, instance, [](Kit& field) -> HostString* {
    auto* const kernel = field.GetBinary();
    if (!kernel) return nullptr;
    // As with texts, a calculated value is refreshed before its bytes are taken.
    kernel->UpdateCalculatedValue();
    const std::span<const u8> bytes = kernel->GetData();
    // The size is given explicitly, so zero bytes within the data are kept.
    return NewString({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  });
}

template <TraceText trace, class Kit>
void SetBytes(HostObject* instance, const HostString* data) {
  Plain<Kit>(trace.text, instance, [data](Kit& field) {
    const std::string_view bytes = ViewOf(data);
    auto* const kernel = field.GetBinary();
    // A nil or empty string sets a value of no bytes.
    if (kernel) kernel->SetData(bytes.data(), static_cast<u32>(bytes.size()));
  });
}

// Adapts SetBytes to the signature of a property setter by dropping the u32. The method SetString
// uses SetBytes directly.
template <TraceText name, class Kit>
void SetBytesValue(HostObject* instance, u32, HostString* data) {
  SetBytes<kJoined<name, "_SetValue...">, Kit>(instance, data);
}

// kJoined gives a TraceText, which can be a template argument; kText gives the plain pointer that
// the records need. For "VarBinary" the first makes "VarBinary_GetValue..." and the second
// "YVarBinary". The property Value and the methods GetString and SetString do the same work under
// different trace texts.
template <TraceText name, class Kit>
PluginClassRecord& BinaryClass() {
  static PluginPropertyRecord properties[] = {
      Property("MaxLength", "Integer", GetMaxLength<kJoined<name, "_GetMaxLength...">>,
               SetMaxLength<kJoined<name, "_SetMaxLength...">>),
      Property("Value", "String", GetBytes<kJoined<name, "_GetValue...">, Kit>,
               SetBytesValue<name, Kit>),
  };
  static PluginMethodRecord methods[] = {
      {Entry(Construct<name, Kit>), nullptr,
       kText<"Y", name, "(inName as String, inMaxLength as integer)">},
      {Entry(GetBytes<kJoined<name, "_GetString...">, Kit>), nullptr, "GetString as String"},
      {Entry(SetBytes<kJoined<name, "_SetString...">, Kit>), nullptr, "SetString(inStr as string)"},
  };
  static PluginClassRecord record = FieldClass(kText<"Y", name>, properties, methods);
  return record;
}

}  // namespace

// YString stands before YVarChar, which names it as its superclass; keep this order, as classes
// are registered one after the other.
std::span<PluginClassRecord* const> TextFieldClasses() {
  static PluginClassRecord* const classes[] = {
      &StringClass(),
      &VarCharClass(),
      &BinaryClass<"FixedBinary", YDK_FixedBinary>(),
      &BinaryClass<"VarBinary", YDK_VarBinary>(),
  };
  return classes;
}
