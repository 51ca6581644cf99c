// The global functions, and the registration of all that scripts see.
#include <iterator>

#include "db/binding/script/member.h"
#include "db/kernel/storage/cache.h"

namespace {

// The main cache itself tells whether the engine runs; there is no separate flag that could
// disagree with it.
bool IsEngineStarted() {
  return GetMainCache() != nullptr;
}

i32 YolvaneInit(i32 cacheSize) {
  {
    const MemberTrace trace("Y4KS_Init...");
    Catch([cacheSize] {
      // A second start is ignored, so the cache size given first stays in force.
      if (IsEngineStarted()) return;
      InitCaches(static_cast<u32>(cacheSize));
      InitDatabaseList();
    });
  }
  return LastErrorCode;
}

void YolvaneShutDown() {
  const MemberTrace trace("Y4KS_ShutDown...");
  if (!IsEngineStarted()) return;
  // The databases go before the caches, the reverse of the start. Catch isn't used here, so a
  // failure leaves LastErrorCode alone.
  try {
    FreeDatabaseList();
    FreeCaches();
  } catch (...) {  // whoever needs to know has closed the databases before
  }
}

HostString* YolvaneVersion() {
  return NewString("1.9.5");
}

i32 YolvaneDebugON(i32 level) {
  // The entry line follows the old level and the exit line the new one: going from 0 to 2 writes
  // only the exit.
  const MemberTrace trace("YolvaneDebugON...");
  // Only 16 bits are kept, so -1 becomes 65535 and traces everything.
  DebugTraceLevel = static_cast<u16>(level);
  return LastErrorCode;
}

void YolvaneDebugOFF() {
  const MemberTrace trace("YolvaneDebugOFF...");
  DebugTraceLevel = 0;
}

void YolvaneSetExtensions(HostString* description, HostString* data, HostString* blob,
                          HostString* index) {
  constexpr std::size_t kMaxExtension = 30;
  const MemberTrace trace("YolvaneSetExtensions...");
  // Scripts leave out the dot: "dat" becomes ".dat", and an empty text gives "." alone. What goes
  // beyond 30 characters is dropped.
  const auto set = [](FBL_String& extension, const HostString* text) {
    const std::string_view name = HostStringText(text);
    extension.Assign(".").Append(name.substr(0, kMaxExtension));
  };
  Catch([&] {
    FBL_FileExtensions& extensions = GetFileExtensions();
    set(extensions.description, description);
    set(extensions.data, data);
    set(extensions.blob, blob);
    set(extensions.index, index);
  });
}

PluginMethodRecord globalFunctions[] = {
    {Entry(YolvaneInit), nullptr, "YolvaneInit(CacheSize as integer) as integer"},
    {Entry(YolvaneShutDown), nullptr, "YolvaneShutDown"},
    {Entry(YolvaneVersion), nullptr, "YolvaneVersion as string"},
    {Entry(YolvaneDebugON), nullptr, "YolvaneDebugON(inLevel as integer) as Integer"},
    {Entry(YolvaneDebugOFF), nullptr, "YolvaneDebugOFF"},
    {Entry(YolvaneSetExtensions), nullptr,
     "YolvaneSetExtensions(Desc as string, Dat as string, Blb as string, Ind as string)"},
};

}  // namespace

void RegisterScriptClasses() {
  // Older hosts can't pass arrays, which only the last method of YDataBase takes.
  constexpr double kFirstHostWithArrays = 4.0;
  // This has to come before YDataBase is registered, and must run only once: the record is static,
  // so another run would take away one more method. The method with arrays must stay last in its
  // table.
  if (KeskGetKSVersion() < kFirstHostWithArrays) --YDataBaseClass().methodCount;

  PluginRegisterClass(&YDataBaseClass());
  PluginRegisterClass(&YBaseObjectClass());
  PluginRegisterClass(&YCursorClass());
  PluginRegisterClass(&YFieldClass());
  // These come after YField because the field records name it, or a class derived from it, as
  // their superclass.
  for (PluginClassRecord* const record : TypedFieldClasses()) PluginRegisterClass(record);
  for (PluginMethodRecord& record : globalFunctions) PluginRegisterMethod(&record);
}
