// YCursor: the result of a query, row by row.
#include "db/binding/script/cursor_class.h"

#include <iterator>
#include <utility>

#include "db/binding/script/member.h"
#include "db/kernel/base/error.h"

// Runs queries for scripts and lets them walk, change, import and export the rows. A script
// instance owns its kit cursor: the constructor or WrapCursor connects the two, and the destructor
// gives the cursor back to its database. In between, members reach the cursor through the instance
// and pass most row work on to the kernel cursor behind it. Calls that change rows first refuse a
// cursor that is read-only, while moves and exports don't ask.
void OpenScriptCursor(YDK_Cursor& cursor, const HostString* query) {
  Catch([&] {
    // Open reports failure by a number. Anything but 0 is raised as an exception, so that Catch
    // deals with both kinds of failure.
    if (const i32 error = cursor.Open(StatementOf(query))) throw xFBL_Exception(error);
  });
}

HostObject* WrapCursor(std::unique_ptr<YDK_Cursor> cursor) {
  HostObject* const instance = PluginNewInstance("YCursor");
  // Ownership passes to the instance only if there is one. If the host makes none, the unique_ptr
  // still holds the cursor and deletes it on return.
  if (instance) ConnectOwner(instance, *cursor.release());
  return instance;
}

namespace {

void Construct(HostObject* instance, HostObject* databaseInstance, HostString* query) {
  const MemberTrace trace("Cursor_Ctor...");
  LastErrorCode = 0;
  YDK_DataBase* const database = KitOf<YDK_DataBase>(databaseInstance);
  // Leaves the instance without a cursor and the error code at 0; Destroy allows for such an
  // instance.
  if (!instance || !database) return;
  Catch([&] {
    delete KitOf<YDK_Cursor>(instance);  // for a constructor that was called again
    auto cursor = std::make_unique<YDK_Cursor>(*database);
    OpenScriptCursor(*cursor, query);
    // Up to here the unique_ptr owns the cursor, so an exception above deletes it. From now on it
    // belongs to the instance, until Destroy takes it back.
    ConnectOwner(instance, *cursor.release());
  });
}

void Destroy(HostObject* instance) {
  const MemberTrace trace("Cursor_Destructor...");
  // Takes ownership back from the instance. The pointer is null if the constructor returned early.
  std::unique_ptr<YDK_Cursor> cursor(KitOf<YDK_Cursor>(instance));
  if (!cursor) return;
  try {
    // The database is fetched through the cursor before the cursor is moved away: since C++17 the
    // object of a call is evaluated ahead of its arguments. Splitting the statement must keep that
    // order, or the call would go through an emptied pointer.
    cursor->GetDataBase().ReleaseCursor(std::move(cursor));
  } catch (...) {  // the script would take it for the failure of what it has called
  }
}

// ---- Properties

HostObject* GetDataBase(HostObject* instance) {
  return Guarded<YDK_Cursor>("Cursor_GetDataBase...", instance, [](YDK_Cursor& cursor) {
    return ExistingTwin(&cursor.GetDataBase());
  });
}

HostString* GetSQLString(HostObject* instance) {
  return Guarded<YDK_Cursor>("Cursor_GetSQLString...", instance, [](YDK_Cursor& cursor) {
    return NewString(cursor.GetKernel().GetSQL());
  });
}

i32 GetFieldCount(HostObject* instance) {
  return Guarded<YDK_Cursor>("Cursor_GetFieldCount...", instance,
                             [](YDK_Cursor& cursor) { return cursor.GetFieldCount(); });
}

i32 GetRecordCount(HostObject* instance) {
  return Guarded<YDK_Cursor>("Cursor_GetRecordCount...", instance, [](YDK_Cursor& cursor) {
    return static_cast<i32>(cursor.GetKernel().GetRecordCount());
  });
}

void SetRecordCount(HostObject* instance, u32, i32 count) {
  Guarded<YDK_Cursor>("Cursor_SetRecordCount...", instance, [count](YDK_Cursor& cursor) {
    cursor.GetKernel().SetRecordCount(static_cast<u32>(count));
  });
}

i32 GetCurrentPosition(HostObject* instance) {
  return Guarded<YDK_Cursor>("Cursor_GetCurrentRecord...", instance, [](YDK_Cursor& cursor) {
    return static_cast<i32>(cursor.GetKernel().GetCurrentPosition());
  });
}

void SetCurrentPosition(HostObject* instance, u32, i32 position) {
  Guarded<YDK_Cursor>("Cursor_SetCurrentRecord...", instance, [position](YDK_Cursor& cursor) {
    // A setter returns nothing, so a script that wants to know where it has ended up must read
    // CurrentPosition again.
    cursor.GetKernel().GoToRecord(static_cast<u32>(position));
  });
}

HostBoolean GetReadOnly(HostObject* instance) {
  // The same test that RefuseReadOnly makes, so a script can ask before it tries a change.
  return Guarded<YDK_Cursor>("Cursor_GetReadOnly...", instance,
                             [](YDK_Cursor& cursor) { return cursor.GetKernel().IsReadOnly(); });
}

// ---- Columns

HostObject* FieldByIndex(HostObject* instance, i32 index) {
  return Guarded<YDK_Cursor>("Cursor_GetField...", instance, [index](YDK_Cursor& cursor) {
    // Cut to 16 bits as for tables: 65536 asks for field 0.
    return WrapField(cursor.GetField(static_cast<u16>(index)));
  });
}

HostObject* FieldByName(HostObject* instance, HostString* name) {
  return Guarded<YDK_Cursor>("Cursor_GetFieldByName...", instance, [name](YDK_Cursor& cursor) {
    return WrapField(cursor.FindField(HostStringText(name)));
  });
}

// ---- Rows

template <TraceText trace, auto operation>
auto Run(HostObject* instance) {
  // Like its namesake for tables, but the operation belongs to the kernel cursor and not to the
  // kit object. There is no read-only test, so the method table uses it for moves, SetBlank and
  // DropRecord; operations that change stored rows go through Change.
  return Guarded<YDK_Cursor>(trace.text, instance,
                             [](YDK_Cursor& cursor) { return (cursor.GetKernel().*operation)(); });
}

void RefuseReadOnly(YDK_Cursor& cursor) {
  // Throws instead of returning a result, so it has to be called inside a Guarded lambda, as
  // Change and ImportText do.
  if (cursor.GetKernel().IsReadOnly()) throw xFBL_Exception(kErrorCannotBeUpdated);
}

// For operations that change rows and answer with a boolean. The read-only test comes first, so a
// refused call doesn't reach the kernel at all.
template <TraceText trace, auto operation>
HostBoolean Change(HostObject* instance) {
  return Guarded<YDK_Cursor>(trace.text, instance, [](YDK_Cursor& cursor) {
    RefuseReadOnly(cursor);
    const bool isDone = (cursor.GetKernel().*operation)();
    // Asked only after a failure that came without an exception: if the database turns out not to
    // be writable, that can be reported as the reason. When this call returns normally, the script
    // gets a plain false.
    if (!isDone) cursor.GetDataBase().RequireWritable();
    return isDone;
  });
}

// ---- Delimited text

template <TraceText trace>
void ImportText(HostObject* instance, HostObject* file, char fieldDelimiter, char lineDelimiter) {
  Guarded<YDK_Cursor>(trace.text, instance, [&](YDK_Cursor& cursor) {
    const char* const path = PathOf(file);
    // Without a path nothing is imported and no error is raised here. As this comes before the
    // read-only test, such a call doesn't report a read-only cursor either.
    if (!path) return;
    RefuseReadOnly(cursor);
    cursor.ImportText(path, fieldDelimiter, lineDelimiter, "Importing...");
  });
}

template <TraceText trace>
void ExportText(HostObject* instance, HostObject* file, char fieldDelimiter, char lineDelimiter) {
  Guarded<YDK_Cursor>(trace.text, instance, [&](YDK_Cursor& cursor) {
    // No read-only test is needed, as exporting leaves the rows alone. A missing path ends the
    // call quietly, as in ImportText.
    if (const char* const path = PathOf(file)) {
      cursor.ExportText(path, fieldDelimiter, lineDelimiter, "Exporting...");
    }
  });
}

// The forms that scripts have: with both delimiters, with that of the fields, with none.
template <auto port>
void PortDelimited(HostObject* instance, HostObject* file, HostString* fieldDelimiter,
                   HostString* lineDelimiter) {
  // The port is an instance of ImportText or ExportText, so one template serves both directions.
  // Only the first character of each delimiter counts: a line delimiter of carriage return and
  // line feed works as a carriage return alone.
  port(instance, file, HostStringText(fieldDelimiter)[0], HostStringText(lineDelimiter)[0]);
}

// Lines end with a carriage return here; the field delimiter is again cut to its first character.
template <auto port>
void PortLines(HostObject* instance, HostObject* file, HostString* fieldDelimiter) {
  port(instance, file, HostStringText(fieldDelimiter)[0], '\r');
}

// Fields are separated by tabs and lines by carriage returns.
template <auto port>
void PortDefault(HostObject* instance, HostObject* file) {
  port(instance, file, '\t', '\r');
}

// ---- Registration

PluginPropertyRecord properties[] = {
    {.name = "DataBase", .typeName = "YDataBase", .getter = Entry(GetDataBase)},
    {.name = "SQLstring", .typeName = "String", .getter = Entry(GetSQLString)},
    {.name = "FieldCount", .typeName = "Integer", .getter = Entry(GetFieldCount)},
    {.name = "RecordCount",
     .typeName = "Integer",
     .getter = Entry(GetRecordCount),
     .setter = Entry(SetRecordCount)},
    {.name = "CurrentPosition",
     .typeName = "Integer",
     .getter = Entry(GetCurrentPosition),
     .setter = Entry(SetCurrentPosition)},
    {.name = "ReadOnly", .typeName = "Boolean", .getter = Entry(GetReadOnly)},
};

// The typed forms differ in their declaration alone, which tells scripts what type to expect; the
// function behind them is the same. A new typed form therefore needs a row in the table but no
// code.
PluginMethodRecord ByIndex(const char* declaration) {
  return {Entry(FieldByIndex), nullptr, declaration};
}

PluginMethodRecord ByName(const char* declaration) {
  return {Entry(FieldByName), nullptr, declaration};
}

// All typed forms give what Field gives, whatever the type of the column is.
PluginMethodRecord methods[] = {
    {Entry(Construct), nullptr, "YCursor(inDatabase as YDataBase, inSQLstr as string)"},
    ByIndex("Field(index as integer) as YField"),
    ByName("Field(name as string) as YField"),
    ByIndex("BooleanField(index as integer) as YBoolean"),
    ByName("BooleanField(name as string) as YBoolean"),
    ByIndex("ByteField(index as integer) as YByte"),
    ByName("ByteField(name as string) as YByte"),
    ByIndex("ShortField(index as integer) as YShort"),
    ByName("ShortField(name as string) as YShort"),
    ByIndex("UShortField(index as integer) as YUShort"),
    ByName("UShortField(name as string) as YUShort"),
    ByIndex("MediumField(index as integer) as YMedium"),
    ByName("UMedeiumField(name as string) as YMedium"),
    ByIndex("UMediumField(index as integer) as YUMedium"),
    ByName("UMediumField(name as string) as YUMedium"),
    ByIndex("LongField(index as integer) as YLong"),
    ByName("LongField(name as string) as YLong"),
    ByIndex("ULongField(index as integer) as YULong"),
    ByName("ULongField(name as string) as YULong"),
    ByIndex("LLongField(index as integer) as YLLong"),
    ByName("LLongField(name as string) as YLLong"),
    ByIndex("ULLongField(index as integer) as YULLong"),
    ByName("ULLongField(name as string) as YULLong"),
    ByIndex("FloatField(index as integer) as YFloat"),
    ByName("FloatField(name as string) as YFloat"),
    ByIndex("DoubleField(index as integer) as YDouble"),
    ByName("DoubleField(name as string) as YDouble"),
    ByIndex("DateField(index as integer) as YDate"),
    ByName("DateField(name as string) as YDate"),
    ByIndex("TimeField(index as integer) as YTime"),
    ByName("TimeField(name as string) as YTime"),
    ByIndex("DateTimeField(index as integer) as YDateTime"),
    ByName("DateTimeField(name as string) as YDateTime"),
    ByIndex("StringField(index as integer) as YString"),
    ByName("StringField(name as string) as YString"),
    ByIndex("VarCharField(index as integer) as YVarChar"),
    ByName("VarCharField(name as string) as YVarChar"),
    ByIndex("FixedBinaryField(index as integer) as YFixedBinary"),
    ByName("FixedBinaryField(name as string) as YFixedBinary"),
    ByIndex("VarBinaryField(index as integer) as YVarBinary"),
    ByName("VarBinaryField(name as string) as YVarBinary"),
    ByIndex("BlobField(index as integer) as YBlob"),
    ByName("BlobField(name as string) as YBlob"),
    ByIndex("TextField(index as integer) as YText"),
    ByName("TextField(name as string) as YText"),
    ByIndex("PictureField(index as integer) as YPicture"),
    ByName("PictureField(name as string) as YPicture"),
    ByIndex("ObjectPtrField(index as integer) as YObjectPtr"),
    ByName("ObjectPtrField(name as string) as YObjectPtr"),
    {Entry(Run<"Cursor_SetRecBlank...", &OBL_Cursor::SetBlank>), nullptr, "SetBlank"},
    {Entry(Change<"Cursor_AddRecord...", &OBL_Cursor::AddRecord>), nullptr, "Add as Boolean"},
    {Entry(Change<"Cursor_DeleteRecord...", &OBL_Cursor::DeleteRecord>), nullptr,
     "Delete as Boolean"},
    {Entry(Change<"Cursor_DeleteAllRecords...", &OBL_Cursor::DeleteAllRecords>), nullptr,
     "DeleteAll as Boolean"},
    {Entry(Run<"Cursor_DropRecord...", &OBL_Cursor::DropRecord>), nullptr, "DropRecord"},
    {Entry(Change<"Cursor_UpdateRecord...", &OBL_Cursor::UpdateRecord>), nullptr,
     "Update as Boolean"},
    {Entry(Change<"Cursor_UpdateAll...", &OBL_Cursor::UpdateAllRecords>), nullptr,
     "UpdateAll as Boolean"},
    {Entry(Run<"Cursor_FirstRecord...", &OBL_Cursor::First>), nullptr, "FirstRecord as Boolean"},
    {Entry(Run<"Cursor_LastRecord...", &OBL_Cursor::Last>), nullptr, "LastRecord as Boolean"},
    {Entry(Run<"Cursor_PrevRecord...", &OBL_Cursor::Prev>), nullptr, "PrevRecord as Boolean"},
    {Entry(Run<"Cursor_NextRecord...", &OBL_Cursor::Next>), nullptr, "NextRecord as Boolean"},
    {Entry(PortDelimited<ImportText<"Cursor_ImportASCII...">>), nullptr,
     "ImportText(File as FolderItem, FieldDelimeter as String, LineDelimeter as String)"},
    {Entry(PortDelimited<ExportText<"Cursor_ExportASCII...">>), nullptr,
     "ExportText(File as FolderItem, FieldDelimeter as String, LineDelimeter as String)"},
    {Entry(PortLines<ImportText<"Cursor_ImportASCII2...">>), nullptr,
     "ImportText(File as FolderItem, FieldDelimeter as String)"},
    {Entry(PortLines<ExportText<"Cursor_ExportASCII2...">>), nullptr,
     "ExportText(File as FolderItem, FieldDelimeter as String)"},
    {Entry(PortDefault<ImportText<"Cursor_ImportASCII1...">>), nullptr,
     "ImportText(File as FolderItem)"},
    {Entry(PortDefault<ExportText<"Cursor_ExportASCII1...">>), nullptr,
     "ExportText(File as FolderItem)"},
};

}  // namespace

// There is no constructor slot, unlike in YBaseObject: a new instance starts without a cursor, and
// WrapCursor can connect one without having to suppress anything. The single pointer of instance
// data is what KitOf reads and ConnectOwner sets.
PluginClassRecord& YCursorClass() {
  static PluginClassRecord record = {
      .name = "YCursor",
      .dataSize = sizeof(void*),
      .destructor = Destroy,
      .properties = properties,
      .propertyCount = std::size(properties),
      .methods = methods,
      .methodCount = std::size(methods),
  };
  return record;
}
