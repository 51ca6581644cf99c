// YBaseObject: declares a table, or shows a stored one, with its fields and records.
#include <iterator>
#include <string>
#include <utility>

#include "db/binding/script/typed_field.h"
#include "db/kernel/base/error.h"

namespace {

// Off while an instance is made for a kit object that is there already.
bool ConstructKitObject = true;

// Serves both constructors. Without an instance or a current database it returns quietly: the
// instance then has no kit object, and members such as DeleteRecord and CreateField meet that case
// later, through KitOf.
void Declare(HostObject* instance, const char* name) {
  if (!instance || !CurrentKitDataBase) return;
  // The argument is evaluated first, so the table exists before the instance is tied to it. If
  // MakeBaseObject throws, ConnectTwin isn't reached and the instance stays unconnected.
  Catch([&] { ConnectTwin(instance, CurrentKitDataBase->MakeBaseObject(name)); });
}

// The host runs this for a plain new instance, and also from within PluginNewInstance when
// WrapBaseObject asks for one. In the second case the flag is off and nothing may be declared,
// because the instance is about to get a table that exists already.
void Construct(HostObject* instance) {
  const MemberTrace trace("BaseObject_Ctor...");
  if (ConstructKitObject) Declare(instance, "");
}

void ConstructNamed(HostObject* instance, HostString* name) {
  const MemberTrace trace("BaseObject_Ctor2...");
  Declare(instance, HostStringText(name));
}

void Destroy(HostObject* instance) {
  const MemberTrace trace("BaseObject_Destructor...");
  ForgetTwin<YDK_BaseObject>(instance);
}

// ---- Properties

HostString* GetName(HostObject* instance) {
  return Guarded<YDK_BaseObject>("BaseObject_GetName...", instance, [](YDK_BaseObject& object) {
    return NewString(object.GetName());
  });
}

// The host passes setters a number between the instance and the value. It isn't used, but without
// the parameter the name would arrive in the wrong place.
void SetName(HostObject* instance, u32, HostString* name) {
  Guarded<YDK_BaseObject>("BaseObject_SetName...", instance,
                          [name](YDK_BaseObject& object) { object.SetName(HostStringText(name)); });
}

HostObject* GetDataBase(HostObject* instance) {
  return Plain<YDK_BaseObject>("BaseObject_GetDataBase...", instance, [](YDK_BaseObject& object) {
    // Looks up the script object that the database has already and makes none, so the answer is
    // null when no script object is connected to it.
    return ExistingTwin(&object.GetDataBase());
  });
}

HostBoolean GetEncrypted(HostObject* instance) {
  return Plain<YDK_BaseObject>("BaseObject_GetIsEncrypted...", instance,
                               [](YDK_BaseObject& object) { return object.IsEncrypted(); });
}

// ---- Records, and other things that take no argument

template <TraceText trace, auto operation>
auto Run(HostObject* instance) {
  // The operation is a template argument, so each instantiation is a plain function whose address
  // can go into the tables below, and the lambda needs no capture. The result type follows from
  // the kit method; it has to suit the declaration text in the table, which the compiler doesn't
  // compare.
  return Guarded<YDK_BaseObject>(trace.text, instance,
                                 [](YDK_BaseObject& object) { return (object.*operation)(); });
}

// Traces its end only when it fails: readers of traces expect that.
HostBoolean DeleteRecord(HostObject* instance) {
  MemberTrace trace("BaseObject_DeleteRecord...");
  // Cleared ahead of the test below, so without a kit object a script gets false together with a
  // code of 0, not with the code of an earlier call.
  LastErrorCode = 0;
  YDK_BaseObject* const object = KitOf<YDK_BaseObject>(instance);
  if (!object) return false;
  return Catch([&] {
    const bool isDeleted = object->DeleteRecord();
    // Reached only if DeleteRecord came back without an exception; a plain false counts as that
    // too. Moved above the call, it would hide the end of failing calls as well.
    trace.SkipExit();
    return isDeleted;
  });
}

HostBoolean GoToRecID(HostObject* instance, i32 record) {
  return Guarded<YDK_BaseObject>(
      "BaseObject_SetRecID...", instance,
      [record](YDK_BaseObject& object) { return object.GoToRecID(static_cast<RecID>(record)); });
}

// ---- Fields

HostObject* FieldByIndex(HostObject* instance, i32 index) {
  return Guarded<YDK_BaseObject>("BaseObject_GetField...", instance,
                                 [index](YDK_BaseObject& object) {
                                   // The index is cut to its low 16 bits: 65537 asks for field 1,
                                   // and -1 for field 65535.
                                   return WrapField(object.GetField(static_cast<u16>(index)));
                                 });
}

HostObject* FieldByName(HostObject* instance, HostString* name) {
  return Guarded<YDK_BaseObject>(
      "BaseObject_GetFieldByName...", instance, [name](YDK_BaseObject& object) {
        // A missing name is answered with null here, before any text is taken from it and without
        // asking the table.
        return name ? WrapField(object.GetFieldByName(HostStringText(name))) : nullptr;
      });
}

// Counts up from the number of fields until the table has no field of that name. Without fields
// the first try is "Field 1". If "Field 1" to "Field 4" were made and "Field 2" was deleted, the
// count is 3, "Field 4" is taken, and the result is "Field 5".
std::string MakeFieldName(const YDK_BaseObject& object) {
  u32 number = object.GetFieldCount();
  std::string name;
  do {
    name = "Field " + std::to_string(++number);
  } while (object.GetFieldByName(name.c_str()));
  return name;
}

// Only the low byte of the type counts. No method: null.
HostObject* CreateField(const char* trace, HostObject* instance, const HostString* name, i32 type,
                        const YDK_FieldSettings& settings, const HostString* method) {
  // Creating calls that get past their own checks end up here, so that trace, error code and
  // result are handled in one place. Callers must not open a trace for the same call as well.
  const MemberTrace scope(trace);
  LastErrorCode = 0;
  return Catch([&] {
    YDK_BaseObject* const object = KitOf<YDK_BaseObject>(instance);
    // Thrown inside Catch, so that a missing table is reported in the same way and with the same
    // code as a field that the kit doesn't make.
    if (!object) throw xFBL_Exception(kErrorCannotCreateField);
    // Held in a string of its own, since MakeFieldName returns a temporary whose text must last
    // until CreateField has finished. Only a null name is replaced; a name that is there is passed
    // on as it is.
    const std::string given = name ? HostStringText(name) : MakeFieldName(*object);
    YDK_Field* const field = object->CreateField(given.c_str(), static_cast<u8>(type), settings,
                                                 method ? HostStringText(method) : nullptr);
    // The kit can answer with null instead of an exception. Turning that into one keeps a script
    // from getting null while the error code is still 0.
    if (!field) throw xFBL_Exception(kErrorCannotCreateField);
    return WrapField(field);
  });
}

FBL_Language* LanguageOf(const HostString* name) {
  return FindOrAddLanguage(HostStringText(name));
}

// The kinds that need nothing but a name.
template <u8 type, TraceText word>
HostObject* CreateSimple(HostObject* instance, HostString* name, HostString* method) {
  return CreateField(kText<"BaseObject_Create", word, "Field...">, instance, name, type, {},
                     method);
}

// Builds a row of the method table from one word, so that trace, declared name and declared type
// can't drift apart. The pieces are joined at compile time: "Short" gives the trace
// "BaseObject_CreateShortField..." and the declaration "CreateShortField(inName as string,
// inMethod as String ) as YShort".
template <u8 type, TraceText word>
PluginMethodRecord SimpleCreator() {
  return {Entry(CreateSimple<type, word>), nullptr,
          kText<"Create", word, "Field(inName as string, inMethod as String ) as Y", word>};
}

// Those with a maximum length or a segment size.
template <u8 type, TraceText trace>
HostObject* CreateSized(HostObject* instance, HostString* name, i32 size) {
  // The sign of the size isn't checked: -1 goes to the kit as 4294967295. The script forms of
  // these kinds have no method argument, hence the null at the end.
  return CreateField(trace.text, instance, name, type, {.size = static_cast<u32>(size)}, nullptr);
}

// For YString and YVarChar the size is the maximum length, for YText that of a segment, as the
// declarations in the method table say; the code treats both alike.
template <u8 type, TraceText trace>
HostObject* CreateTextual(HostObject* instance, HostString* name, i32 size, HostString* language,
                          HostString* method) {
  return CreateField(trace.text, instance, name, type,
                     {.size = static_cast<u32>(size), .language = LanguageOf(language)}, method);
}

// ---- The same with the type as an argument. What its parameters mean depends on it.

constexpr i32 kErrorWrongFieldParameters = 1001;  // known to scripts only, has no text

// Writes the code directly instead of throwing, and opens the trace itself because CreateField
// isn't reached. Returning null lets callers refuse and leave in one statement.
HostObject* RefuseParameters(const char* trace) {
  const MemberTrace scope(trace);
  LastErrorCode = kErrorWrongFieldParameters;
  return nullptr;
}

HostObject* CreatePointer(HostObject* instance, HostString* name, i32 type, HostObject* target,
                          i32 control) {
  constexpr const char* kTrace = "BaseObject_CreateObjectPtrField...";
  // Compares the whole number, while CreateWithSettings looks at the low byte: kTypeObjectPtr +
  // 256 is refused here with 1001 but counts as a pointer there.
  if (type != kTypeObjectPtr) return RefuseParameters(kTrace);
  // Without a table this form answers null with code 0, where CreateField would report
  // kErrorCannotCreateField, so the test has to come before that call.
  if (!KitOf<YDK_BaseObject>(instance)) {
    // Opened on this path alone: RefuseParameters and CreateField open their own, and one at the
    // top would trace the call twice.
    const MemberTrace scope(kTrace);
    LastErrorCode = 0;
    return nullptr;
  }
  // A target without a kit object becomes a null table here and isn't refused. The control is cut
  // to its low byte before it becomes an enum value, so 257 counts as 1.
  const YDK_FieldSettings settings{
      .target = KitOf<YDK_BaseObject>(target),
      .control = static_cast<OBL_Link::DeletionControl>(static_cast<u8>(control))};
  return CreateField(kTrace, instance, name, type, settings, nullptr);
}

HostObject* CreateObjectPtrField(HostObject* instance, HostString* name, HostObject* target,
                                 i32 control) {
  return CreatePointer(instance, name, kTypeObjectPtr, target, control);
}

HostObject* CreateWithoutParameter(HostObject* instance, HostString* name, i32 type) {
  constexpr const char* kTrace = "BaseObject_CreateField2...";
  switch (type) {
    // These kinds need a length, a segment size or a target, for which this form has no argument.
    // They are refused with 1001 before the table is looked at, even if the instance has none.
    case kTypeString:
    case kTypeObjectPtr:
    case kTypeText:
    case kTypePicture:
    case kTypeBLOB:
    case kTypeVarChar:
      return RefuseParameters(kTrace);
    default:
      return CreateField(kTrace, instance, name, type, {}, nullptr);
  }
}

// A table can't be given as a number: then the pointer has no target, and the size must be 0.
HostObject* CreateWithSettings(const char* trace, HostObject* instance, HostString* name, i32 type,
                               const YDK_FieldSettings& settings, HostString* method) {
  // Cut to the low byte as in CreateField, so that the test is made on the type that will be
  // created.
  const bool isPointer = static_cast<u8>(type) == kTypeObjectPtr;
  if (isPointer && settings.size != 0) return RefuseParameters(trace);
  return CreateField(trace, instance, name, type, settings, method);
}

HostObject* CreateWithSize(HostObject* instance, HostString* name, i32 type, i32 size) {
  return CreateWithSettings("BaseObject_CreateField3...", instance, name, type,
                            {.size = static_cast<u32>(size)}, nullptr);
}

// The second number means something for pointers only.
YDK_FieldSettings SizeAndControl(i32 size, i32 control) {
  return {.size = static_cast<u32>(size),
          .control = static_cast<OBL_Link::DeletionControl>(static_cast<u8>(control))};
}

HostObject* CreateWithControl(HostObject* instance, HostString* name, i32 type, i32 size,
                              i32 control) {
  return CreateWithSettings("BaseObject_CreateField4...", instance, name, type,
                            SizeAndControl(size, control), nullptr);
}

HostObject* CreateWithControlAndMethod(HostObject* instance, HostString* name, i32 type, i32 size,
                                       i32 control, HostString* method) {
  return CreateWithSettings("BaseObject_CreateField5...", instance, name, type,
                            SizeAndControl(size, control), method);
}

// The s in the trace marks the forms whose fourth argument is a string; scripts call them
// CreateField like the others. The language is looked up while the settings are built, so this
// happens even for a pointer that is then refused because of its size.
HostObject* CreateWithLanguage(HostObject* instance, HostString* name, i32 type, i32 size,
                               HostString* language) {
  return CreateWithSettings("BaseObject_CreateField4s...", instance, name, type,
                            {.size = static_cast<u32>(size), .language = LanguageOf(language)},
                            nullptr);
}

HostObject* CreateWithLanguageAndMethod(HostObject* instance, HostString* name, i32 type, i32 size,
                                        HostString* language, HostString* method) {
  return CreateWithSettings("BaseObject_CreateField5s...", instance, name, type,
                            {.size = static_cast<u32>(size), .language = LanguageOf(language)},
                            method);
}

// ---- Changing fields. The given script object shows nothing afterwards.

void DeleteField(HostObject* instance, HostObject* fieldInstance) {
  Guarded<YDK_BaseObject>("BaseObject_DeleteField...", instance, [&](YDK_BaseObject& object) {
    // A script object without a kit field, such as one whose field was deleted before, is passed
    // over and no error is raised here.
    if (YDK_Field* const field = KitOf<YDK_Field>(fieldInstance)) object.DeleteField(*field);
  });
}

HostObject* ChangeType(HostObject* instance, HostObject* fieldInstance, i32 type, i32 size) {
  // The result type is spelled out because the returns differ, nullptr and HostObject*, and no
  // common type could be deduced from them.
  return Guarded<YDK_BaseObject>(
      "BaseObject_ChangeType...", instance, [&](YDK_BaseObject& object) -> HostObject* {
        YDK_Field* const field = KitOf<YDK_Field>(fieldInstance);
        if (!field) return nullptr;
        // Wraps the field that the kit hands back, so the script has to go on with this result and
        // not with the object it passed in.
        return WrapField(object.ChangeType(*field, static_cast<u8>(type), static_cast<u32>(size)));
      });
}

// ---- Keys

void SetEncryption(HostObject* instance, HostString* key) {
  Guarded<YDK_BaseObject>("BaseObject_SetEncryption...", instance,
                          [key](YDK_BaseObject& object) { object.SetEncryption(KeyOf(key)); });
}

void ChangeEncryption(HostObject* instance, HostString* oldKey, HostString* newKey) {
  Guarded<YDK_BaseObject>("BaseObject_ChangeEncryption...", instance, [&](YDK_BaseObject& object) {
    // Old key first, as in the script declaration. Both have the same type, so a swap would
    // compile unnoticed.
    object.ChangeEncryption(KeyOf(oldKey), KeyOf(newKey));
  });
}

// ---- Registration

PluginPropertyRecord properties[] = {
    {.name = "Name", .typeName = "String", .getter = Entry(GetName), .setter = Entry(SetName)},
    {.name = "FieldCount",
     .typeName = "Integer",
     .getter = Entry(Run<"BaseObject_GetFieldCount...", &YDK_BaseObject::GetFieldCount>)},
    {.name = "RecordCount",
     .typeName = "Integer",
     .getter = Entry(Run<"BaseObject_GetRecordCount...", &YDK_BaseObject::GetRecordCount>)},
    {.name = "DataBase", .typeName = "YDataBase", .getter = Entry(GetDataBase)},
    {.name = "Encrypted", .typeName = "Boolean", .getter = Entry(GetEncrypted)},
    {.name = "PhysicalRecordCount",
     .typeName = "Integer",
     .getter = Entry(
         Run<"BaseObject_GetPhysicalRecordCount...", &YDK_BaseObject::GetPhysicalRecordCount>)},
};

// Each declaration is the contract with the host: its parameters must match those of the function
// beside it in number, order and type, which the compiler can't check. The rows named CreateField
// differ in their parameters alone, so these decide which function a call reaches.
PluginMethodRecord methods[] = {
    {Entry(ConstructNamed), nullptr, "YBaseObject(inName as String)"},
    {Entry(FieldByIndex), nullptr, "Field(index as integer) as YField"},
    {Entry(FieldByName), nullptr, "Field(name as string) as YField"},
    {Entry(Run<"BaseObject_SetBlank...", &YDK_BaseObject::SetBlank>), nullptr, "SetBlank"},
    {Entry(Run<"BaseObject_AddRecord...", &YDK_BaseObject::AddRecord>), nullptr, "AddRecord"},
    {Entry(Run<"BaseObject_UpdateRecord...", &YDK_BaseObject::UpdateRecord>), nullptr,
     "UpdateRecord"},
    {Entry(DeleteRecord), nullptr, "DeleteRecord as Boolean"},
    {Entry(Run<"BaseObject_DeleteAllRecords...", &YDK_BaseObject::DeleteAllRecords>), nullptr,
     "DeleteAllRecords"},
    {Entry(Run<"BaseObject_FirstRecord...", &YDK_BaseObject::FirstRecord>), nullptr,
     "FirstRecord as Boolean"},
    {Entry(Run<"BaseObject_LastRecord...", &YDK_BaseObject::LastRecord>), nullptr,
     "LastRecord as Boolean"},
    {Entry(Run<"BaseObject_PrevRecord...", &YDK_BaseObject::PrevRecord>), nullptr,
     "PrevRecord as Boolean"},
    {Entry(Run<"BaseObject_NextRecord...", &YDK_BaseObject::NextRecord>), nullptr,
     "NextRecord as Boolean"},
    {Entry(Run<"BaseObject_GetRecID...", &YDK_BaseObject::GetRecID>), nullptr,
     "GetRecID as Integer"},
    {Entry(GoToRecID), nullptr, "GoToRecID(RecID as integer) as Boolean"},
    {Entry(Run<"BaseObject_Flush...", &YDK_BaseObject::Flush>), nullptr, "Flush"},
    SimpleCreator<kTypeBoolean, "Boolean">(),
    SimpleCreator<kTypeByte, "Byte">(),
    SimpleCreator<kTypeShort, "Short">(),
    SimpleCreator<kTypeUShort, "UShort">(),
    SimpleCreator<kTypeMedium, "Medium">(),
    SimpleCreator<kTypeUMedium, "UMedium">(),
    SimpleCreator<kTypeLong, "Long">(),
    SimpleCreator<kTypeULong, "ULong">(),
    SimpleCreator<kTypeLLong, "LLong">(),
    SimpleCreator<kTypeULLong, "ULLong">(),
    SimpleCreator<kTypeFloat, "Float">(),
    SimpleCreator<kTypeDouble, "Double">(),
    SimpleCreator<kTypeDate, "Date">(),
    SimpleCreator<kTypeTime, "Time">(),
    SimpleCreator<kTypeDateTime, "DateTime">(),
    {Entry(CreateTextual<kTypeString, "BaseObject_CreateStringField...">), nullptr,
     "CreateStringField(inName as string, inMaxLength as integer, inLanguage as String, inMethod "
     "as String ) as YString"},
    {Entry(CreateTextual<kTypeVarChar, "BaseObject_CreateVarCharField...">), nullptr,
     "CreateVarCharField(inName as string, inMaxLength as integer, inLanguage as String, inMethod "
     "as String ) as YVarChar"},
    {Entry(CreateSized<kTypeFixedBinary, "BaseObject_CreateFixedBinaryField...">), nullptr,
     "CreateFixedBinaryField(inName as string, inMaxLength as integer) as YFixedBinary"},
    {Entry(CreateSized<kTypeVarBinary, "BaseObject_CreateVarBinaryField...">), nullptr,
     "CreateVarBinaryField(inName as string, inMaxLength as integer) as YVarBinary"},
    {Entry(CreateSized<kTypeBLOB, "BaseObject_CreateBLOBField...">), nullptr,
     "CreateBLOBField(inName as string, inSegmentSize as integer) as YBLOB"},
    {Entry(CreateTextual<kTypeText, "BaseObject_CreateTextField...">), nullptr,
     "CreateTextField(inName as string, inSegmentSize as integer, inLanguage as String, inMethod "
     "as String) as YText"},
    {Entry(CreateSized<kTypePicture, "BaseObject_CreatePictureField...">), nullptr,
     "CreatePictureField(inName as string, inSegmentSize as integer) as YPicture"},
    {Entry(CreateObjectPtrField), nullptr,
     "CreateObjectPtrField(inName as string, inTarget as YBaseObject, inDeletionControl as "
     "integer) as YObjectPtr"},
    {Entry(CreateWithoutParameter), nullptr,
     "CreateField(inName as string, type as integer ) as YField"},
    {Entry(CreateWithSize), nullptr,
     "CreateField(inName as string, type as integer, Param as integer ) as YField"},
    {Entry(CreateWithControl), nullptr,
     "CreateField(inName as string, type as integer, Param as integer, Param2 as integer ) as "
     "YField"},
    {Entry(CreateWithLanguage), nullptr,
     "CreateField(inName as string, type as integer, Param as integer, Param2 as String ) as "
     "YField"},
    {Entry(CreateWithControlAndMethod), nullptr,
     "CreateField(inName as string, type as integer, Param as integer, Param2 as integer, inMethod "
     "as String ) as YField"},
    {Entry(CreateWithLanguageAndMethod), nullptr,
     "CreateField(inName as string, type as integer, Param as integer, Param2 as String, inMethod "
     "as String ) as YField"},
    {Entry(CreatePointer), nullptr,
     "CreateField(inName as string, type as integer, Pointed as YBaseObject, Control as integer ) "
     "as YField"},
    {Entry(DeleteField), nullptr, "DeleteField(inFld as YField)"},
    {Entry(ChangeType), nullptr,
     "ChangeType(inFld as YField, NewType as integer, Param1 as Integer ) as YField"},
    {Entry(SetEncryption), nullptr, "SetEncryption(inKey as String)"},
    {Entry(ChangeEncryption), nullptr, "ChangeEncryption(inOldKey as String,inNewKey as String)"},
};

}  // namespace

// Keeps one script object per table: asked again for a table that has one, it returns that
// instance. The answer is null for a null table, or if the host makes no instance.
HostObject* WrapBaseObject(YDK_BaseObject* object) {
  if (HostObject* const twin = ExistingTwin(object)) return twin;
  if (!object) return nullptr;
  // The old value is kept rather than assumed to be true, so a call nested in another can't switch
  // declaring on too early. With the flag left on, Construct would declare a further table in the
  // current database.
  const bool before = std::exchange(ConstructKitObject, false);
  HostObject* const instance = PluginNewInstance("YBaseObject");
  ConstructKitObject = before;
  if (instance) ConnectTwin(instance, *object);
  return instance;
}

// The record is built on the first call and shared by later ones, so what the host has written
// into it is kept. Each instance gets room for a single pointer.
PluginClassRecord& YBaseObjectClass() {
  static PluginClassRecord record = {
      .name = "YBaseObject",
      .dataSize = sizeof(void*),
      .constructor = Construct,
      .destructor = Destroy,
      .properties = properties,
      .propertyCount = std::size(properties),
      .methods = methods,
      .methodCount = std::size(methods),
  };
  return record;
}
