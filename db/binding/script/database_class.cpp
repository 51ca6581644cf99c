// YDataBase: creates and opens databases, finds their tables and runs SQL.
#include <iterator>
#include <memory>
#include <vector>

#include "db/binding/script/cursor_class.h"
#include "db/binding/script/member.h"
#include "db/kernel/base/error.h"
#include "db/sql/text/dump.h"

namespace {

// Puts a YDK_DataBase behind a script object: Construct makes it and ties it to the instance, and
// Destroy deletes it. In between, the functions that need the database reach it through Plain or
// Guarded, which take a trace text, the instance and a lambda that works on the database. Files
// arrive as host objects that PathOf turns into paths, and a null path ends the call before the
// database is touched. Tables and cursors go back to the script wrapped in objects of their own.
// LastErrorCode is shared state outside the instance, which ErrNumber and ErrString read. The two
// tables at the end tie these functions to script names.
void Construct(HostObject* instance) {
  const MemberTrace trace("DataBase_Ctor...");
  Catch([instance] { ConnectOwner(instance, *new YDK_DataBase); });
}

// The instance owns the database that Construct made, so it ends here. Deleting null does nothing,
// so an instance that has no database needs no test.
void Destroy(HostObject* instance) {
  const MemberTrace trace("DataBase_Destructor...");
  delete KitOf<YDK_DataBase>(instance);
}

// ---- Properties

i32 GetSchemaVersion(HostObject* instance) {
  return Plain<YDK_DataBase>("DataBase_GetSchemaVersion...", instance, [](YDK_DataBase& database) {
    return database.GetKernel().GetSchemaVersion();
  });
}

void SetSchemaVersion(HostObject* instance, u32, i32 version) {
  Guarded<YDK_DataBase>("DataBase_SetSchemaVersion...", instance,
                        [version](YDK_DataBase& database) {
                          // Only the low 16 bits go on: 65537 arrives as 1, and -1 as 65535.
                          database.GetKernel().SetSchemaVersion(static_cast<u16>(version));
                        });
}

HostString* GetName(HostObject* instance) {
  return Plain<YDK_DataBase>("DataBase_GetName...", instance,
                             [](YDK_DataBase& database) { return NewString(database.GetName()); });
}

i32 GetBaseObjectsCount(HostObject* instance) {
  return Plain<YDK_DataBase>(
      "DataBase_GetBaseObjectCount...", instance,
      [](YDK_DataBase& database) { return static_cast<i32>(database.GetBaseObjectCount()); });
}

// Databases have no creator code; scripts may still ask for it.
HostString* GetCreator(HostObject*) {
  const MemberTrace trace("DataBase_GetCreator...");
  // Four spaces, whatever the script assigned before, because SetCreator keeps nothing.
  return NewString("    ");
}

void SetCreator(HostObject*, u32, HostString*) {
  const MemberTrace trace("DataBase_SetCreator...");
  // The text is dropped, yet the assignment counts as a success: ErrNumber gives 0 after it, even
  // when an earlier call had left an error there.
  LastErrorCode = 0;
}

HostBoolean GetEncrypted(HostObject* instance) {
  return Guarded<YDK_DataBase>("DataBase_GetIsEncrypted...", instance, [](YDK_DataBase& database) {
    return database.GetKernel().IsEncrypted();
  });
}

i32 GetErrNumber(HostObject*) {
  const MemberTrace trace("DataBase_GetErrNumber...");
  // The instance isn't used, because the code isn't kept per database. Reading doesn't reset it,
  // so a script can ask for ErrNumber first and for ErrString next and get both for the same
  // error.
  return LastErrorCode;
}

HostString* GetErrString(HostObject*) {
  const MemberTrace trace("DataBase_GetErrString...");
  return NewString(ErrorText(LastErrorCode));
}

i32 GetDateFormat(HostObject* instance) {
  return Plain<YDK_DataBase>("GetDateFormat...", instance, [](YDK_DataBase& database) {
    return database.GetKernel().GetDateSettings().order;
  });
}

void SetDateFormat(HostObject* instance, u32, i32 format) {
  Guarded<YDK_DataBase>("SetDateFormat...", instance, [format](YDK_DataBase& database) {
    // Cut to 8 bits without a range check here: 257 arrives as 1.
    database.GetKernel().SetDateFormat(static_cast<u8>(format));
  });
}

HostString* GetDateSep(HostObject* instance) {
  return Plain<YDK_DataBase>("DataBase_GetDateSep...", instance, [](YDK_DataBase& database) {
    // The separator is a single char inside the settings, with no terminator of its own, so the
    // length 1 has to be passed along with its address.
    return NewString({&database.GetKernel().GetDateSettings().dateSeparator, 1});
  });
}

void SetDateSep(HostObject* instance, u32, HostString* separator) {
  Guarded<YDK_DataBase>("DataBase_SetDateSep...", instance, [separator](YDK_DataBase& database) {
    // Only the first char of the text is used: "-/" sets '-'.
    database.GetKernel().SetDateSeparator(HostStringText(separator)[0]);
  });
}

HostString* GetTimeSep(HostObject* instance) {
  return Plain<YDK_DataBase>("DataBase_GetTimeSep...", instance, [](YDK_DataBase& database) {
    return NewString({&database.GetKernel().GetDateSettings().timeSeparator, 1});
  });
}

void SetTimeSep(HostObject* instance, u32, HostString* separator) {
  Guarded<YDK_DataBase>("DataBase_SetTimeSep...", instance, [separator](YDK_DataBase& database) {
    database.GetKernel().SetTimeSeparator(HostStringText(separator)[0]);
  });
}

i32 GetCenturyBound(HostObject* instance) {
  return Plain<YDK_DataBase>("GetBound...", instance, [](YDK_DataBase& database) {
    return database.GetKernel().GetDateSettings().pivot;
  });
}

void SetCenturyBound(HostObject* instance, u32, i32 bound) {
  Guarded<YDK_DataBase>("SetBound...", instance, [bound](YDK_DataBase& database) {
    // Cut to 16 bits, so 65536 arrives as 0. The getter reads the kernel's setting back, not the
    // number that the script passed.
    database.GetKernel().SetCenturyBound(static_cast<u16>(bound));
  });
}

// ---- Creating, opening and closing

HostBoolean CreateInOrder(HostObject* instance, HostObject* location, i32 mode, i32 segmentSize,
                          i32 byteOrder) {
  return Guarded<YDK_DataBase>("DataBase_Create...", instance, [&](YDK_DataBase& database) {
    const char* const path = PathOf(location);
    // Without a path the script gets False and nothing is created. True is reached only when
    // Create has come back without an exception.
    if (!path) return false;
    // Create takes the segment size before the mode, the reverse of the script's order. Mode and
    // byte order are cut to 8 bits, so a mode of 256 arrives as 0. The segment size keeps its 32
    // bits, so -1 arrives as 4294967295.
    database.Create(path, static_cast<u32>(segmentSize), static_cast<u8>(mode),
                    static_cast<u8>(byteOrder));
    return true;
  });
}

HostBoolean Create(HostObject* instance, HostObject* location, i32 mode, i32 segmentSize) {
  // The short form has no byte order argument and passes 0. All else, the trace text included, is
  // that of CreateInOrder.
  return CreateInOrder(instance, location, mode, segmentSize, 0);
}

HostBoolean Open(HostObject* instance, HostObject* location) {
  return Guarded<YDK_DataBase>("DataBase_Open...", instance, [location](YDK_DataBase& database) {
    const char* const path = PathOf(location);
    if (!path) return false;
    database.Open(path, nullptr);
    return true;
  });
}

void Close(HostObject* instance) {
  // Only the database is closed. Its YDK_DataBase stays with the instance until Destroy.
  Guarded<YDK_DataBase>("DataBase_Close...", instance,
                        [](YDK_DataBase& database) { database.Close(); });
}

void Flush(HostObject* instance) {
  Guarded<YDK_DataBase>("DataBase_Flush...", instance, [](YDK_DataBase& database) {
    // A database that isn't open is left alone, so Flush does nothing then and the kernel isn't
    // asked to write.
    if (database.IsOpen()) database.GetKernel().Flush();
  });
}

void Dump(HostObject* instance, HostObject* dumpFile, i32 kind) {
  Guarded<YDK_DataBase>("DataBase_Dump...", instance, [&](YDK_DataBase& database) {
    const char* const path = PathOf(dumpFile);
    // Dump returns nothing to the script, so a null path ends it without a dump and without a
    // result that says so.
    if (path) DumpDataBase(database.GetKernel(), path, static_cast<u8>(kind));
  });
}

void LoadDump(HostObject* instance, HostObject* dumpFile, HostObject* newDatabase, i32 kind) {
  Guarded<YDK_DataBase>("DataBase_LoadDump...", instance, [&](YDK_DataBase& database) {
    const char* const dumpPath = PathOf(dumpFile);
    const char* const newPath = PathOf(newDatabase);
    // Both files are needed. If either path is null, nothing is loaded and no new database is
    // started.
    if (dumpPath && newPath) database.LoadDump(dumpPath, newPath, static_cast<u8>(kind));
  });
}

// ---- Tables

HostObject* BaseObjectByIndex(HostObject* instance, i32 index) {
  return Guarded<YDK_DataBase>(
      "DataBase_GetBaseObject...", instance, [index](YDK_DataBase& database) {
        const auto& objects = database.GetBaseObjects();
        // Scripts count from 1: with three tables, 1 gives objects[0], 3 gives objects[2], and 0,
        // 4 or -1 give null. The lower bound needs its own test, because 0 would pass the size
        // test and then 0 - 1 would wrap to 4294967295 as an index.
        const bool exists = index >= 1 && static_cast<u32>(index) <= objects.size();
        return exists ? WrapBaseObject(objects[static_cast<u32>(index) - 1].get()) : nullptr;
      });
}

HostObject* BaseObjectByName(HostObject* instance, HostString* name) {
  return Guarded<YDK_DataBase>(
      "DataBase_GetBaseObjectByName...", instance, [name](YDK_DataBase& database) {
        return WrapBaseObject(database.FindBaseObject(HostStringText(name)));
      });
}

HostObject* CreateBaseObject(HostObject* instance, HostString* name) {
  return Guarded<YDK_DataBase>(
      "DataBase_NewBaseObject...", instance, [name](YDK_DataBase& database) {
        return WrapBaseObject(&database.CreateBaseObject(HostStringText(name)));
      });
}

// The script object shows nothing afterwards, also when the table couldn't be deleted.
void DeleteBaseObject(HostObject* instance, HostObject* baseObject) {
  Guarded<YDK_DataBase>("DataBase_DeleteBaseObject...", instance,
                        [baseObject](YDK_DataBase& database) {
                          YDK_BaseObject* const object = KitOf<YDK_BaseObject>(baseObject);
                          // A table of another database is left untouched, and so is the script
                          // object that shows it. The same early return covers an instance that
                          // has no table behind it.
                          if (!object || &object->GetDataBase() != &database) return;
                          // This inner Catch keeps a failed deletion from leaving the lambda, so
                          // that the step after it still runs.
                          Catch([&] { database.DeleteBaseObject(object); });
                          // After a deletion the pointer in object may no longer be valid, so the
                          // instance is asked again instead. If it still has a table, the deletion
                          // didn't get that far, and the link is cut by hand.
                          if (YDK_BaseObject* const left = KitOf<YDK_BaseObject>(baseObject))
                            left->script.Cut();
                        });
}

// ---- SQL

// A failed query gives a cursor, too: one without columns.
HostObject* SqlSelect(HostObject* instance, HostString* query) {
  return Guarded<YDK_DataBase>("DataBase_SqlSelect...", instance, [query](YDK_DataBase& database) {
    std::unique_ptr<YDK_Cursor> cursor;  // an old one, or one that tells what is wrong
    // An exception ends here and leaves cursor null, which is the same as finding no cursor to
    // resume: the query is then opened anew below.
    Catch([&] { cursor = database.ResumeCursor(StatementOf(query)); });
    if (!cursor) {
      // The cursor is made before the query runs, so there is something to hand back even if the
      // query fails.
      cursor = std::make_unique<YDK_Cursor>(database);
      OpenScriptCursor(*cursor, query);
    }
    // Ownership moves to the script object here. Nothing in this function may use the cursor
    // afterwards.
    return WrapCursor(std::move(cursor));
  });
}

i32 SqlExecute(HostObject* instance, HostString* query) {
  return Guarded<YDK_DataBase>("DataBase_SqlExecute...", instance, [query](YDK_DataBase& database) {
    return static_cast<i32>(database.ExecuteSqlCommand(StatementOf(query)));
  });
}

i32 SqlExecuteWithBinds(HostObject* instance, HostString* query, HostArray* binds) {
  // Lets unique_ptr unlock a string instead of deleting it. The strings read from the array are
  // thus released on each way out, also when the command throws. For a null pointer unique_ptr
  // doesn't call it.
  struct Unlock {
    void operator()(HostString* string) const { KeskUnlockString(string); }
  };
  return Guarded<YDK_DataBase>("DataBase_SqlExecute...", instance, [&](YDK_DataBase& database) {
    // The views in texts point into these strings, so the strings must stay locked until the
    // command has run. They are declared first and so are destroyed last. When the vector grows,
    // only the pointers move, not the strings, and earlier views stay valid.
    std::vector<std::unique_ptr<HostString, Unlock>> strings;
    std::vector<std::string_view> texts;
    // The upper bound is the last index, not the count: three binds give 2, and the loop runs for
    // 0, 1 and 2. An empty array gives -1, the value also used for a null one, so the loop is
    // skipped and the command gets an empty list.
    const i32 last = binds ? RuntimeUBound(binds) : -1;
    for (i32 i = 0; i <= last; ++i) {
      strings.emplace_back(RuntimeDirectReadStringArray(binds, i));
      texts.push_back(ViewOf(strings.back().get()));
    }
    return static_cast<i32>(database.ExecuteSqlCommand(StatementOf(query), texts));
  });
}

// ---- Keys

void SetStructureEncryption(HostObject* instance, HostString* key) {
  Guarded<YDK_DataBase>(
      "DataBase_SetStructureEncryption...", instance,
      [key](YDK_DataBase& database) { database.GetKernel().SetStructureEncryption(KeyOf(key)); });
}

void ChangeStructureEncryption(HostObject* instance, HostString* oldKey, HostString* newKey) {
  Guarded<YDK_DataBase>(
      "DataBase_ChangeStructureEncryption...", instance, [&](YDK_DataBase& database) {
        // The old key comes first in both the script's call and the kernel's. Both are plain
        // strings here, so the compiler wouldn't notice a swap.
        database.GetKernel().ChangeStructureEncryption(KeyOf(oldKey), KeyOf(newKey));
      });
}

void SetEncryption(HostObject* instance, HostString* key) {
  Guarded<YDK_DataBase>("DataBase_SetEncryption...", instance, [key](YDK_DataBase& database) {
    database.GetKernel().SetEncryption(KeyOf(key));
  });
}

void ChangeEncryption(HostObject* instance, HostString* oldKey, HostString* newKey) {
  Guarded<YDK_DataBase>("DataBase_ChangeEncryption...", instance, [&](YDK_DataBase& database) {
    database.GetKernel().ChangeEncryption(KeyOf(oldKey), KeyOf(newKey));
  });
}

// ---- Registration

PluginPropertyRecord properties[] = {
    {.name = "SchemaVersion",
     .typeName = "Integer",
     .getter = Entry(GetSchemaVersion),
     .setter = Entry(SetSchemaVersion)},
    {.name = "Name", .typeName = "String", .getter = Entry(GetName)},
    {.name = "BaseObjectsCount", .typeName = "Integer", .getter = Entry(GetBaseObjectsCount)},
    {.name = "Creator",
     .typeName = "String",
     .getter = Entry(GetCreator),
     .setter = Entry(SetCreator)},
    {.name = "Encrypted", .typeName = "Boolean", .getter = Entry(GetEncrypted)},
    {.name = "ErrNumber", .typeName = "Integer", .getter = Entry(GetErrNumber)},
    {.name = "ErrString", .typeName = "String", .getter = Entry(GetErrString)},
    {.name = "DateFormat",
     .typeName = "Integer",
     .getter = Entry(GetDateFormat),
     .setter = Entry(SetDateFormat)},
    {.name = "DateSep",
     .typeName = "String",
     .getter = Entry(GetDateSep),
     .setter = Entry(SetDateSep)},
    {.name = "TimeSep",
     .typeName = "String",
     .getter = Entry(GetTimeSep),
     .setter = Entry(SetTimeSep)},
    {.name = "CenturyBound",
     .typeName = "Integer",
     .getter = Entry(GetCenturyBound),
     .setter = Entry(SetCenturyBound)},
};

// Each text declares to scripts what the function beside it takes after the instance, so the
// parameters of both must change together, in type and in order. Create, BaseObject and SqlExecute
// appear twice. Their parameter lists tell the overloads apart, and each has its own C++ function.
PluginMethodRecord methods[] = {
    {Entry(Create), nullptr,
     "Create(location as FolderItem, Mode as integer, SegmentSize as integer ) As Boolean"},
    {Entry(CreateInOrder), nullptr,
     "Create(location as FolderItem, Mode as integer, SegmentSize as integer, inNativeOS as "
     "integer ) As Boolean"},
    {Entry(Open), nullptr, "Open(location as FolderItem) As Boolean"},
    {Entry(Close), nullptr, "Close"},
    {Entry(BaseObjectByIndex), nullptr, "BaseObject(index as integer) As YBaseObject"},
    {Entry(BaseObjectByName), nullptr, "BaseObject(name as string) As YBaseObject"},
    {Entry(SqlSelect), nullptr, "SqlSelect(Query as string) As YCursor"},
    {Entry(SqlExecute), nullptr, "SqlExecute(Query as string) as integer"},
    {Entry(Flush), nullptr, "Flush"},
    {Entry(CreateBaseObject), nullptr, "CreateBaseObject(inName as String) As YBaseObject"},
    {Entry(DeleteBaseObject), nullptr, "DeleteBaseObject(inBO as YBaseObject)"},
    {Entry(SetStructureEncryption), nullptr, "SetStructureEncryption(inKey as String)"},
    {Entry(ChangeStructureEncryption), nullptr,
     "ChangeStructureEncryption(inOldKey as String,inNewKey as String)"},
    {Entry(SetEncryption), nullptr, "SetEncryption(inKey as String)"},
    {Entry(ChangeEncryption), nullptr, "ChangeEncryption(inOldKey as String,inNewKey as String)"},
    {Entry(Dump), nullptr, "Dump( inDumpFile as FolderItem, inDumpType as Integer )"},
    {Entry(LoadDump), nullptr,
     "LoadDump( inDumpFile as FolderItem, inNewDb as FolderItem, inDumpType as Integer )"},
    {Entry(SqlExecuteWithBinds), nullptr,
     "SqlExecute(Query as string, Binds() as String) as integer"},
};

}  // namespace

// The record is a local static: it is built at the first call, and later calls return the same
// one, so its address can be kept. Properties listed without a setter, such as Name, can only be
// read.
PluginClassRecord& YDataBaseClass() {
  static PluginClassRecord record = {
      .name = "YDataBase",
      .dataSize = 2 * sizeof(void*),  // the second word is unused
      .constructor = Construct,
      .destructor = Destroy,
      .properties = properties,
      .propertyCount = std::size(properties),
      .methods = methods,
      .methodCount = std::size(methods),
  };
  return record;
}
