// The database as a plug-in.
#include "db/binding/script/classes.h"
#include "glue/host_services.h"
#include "glue/plugin_main.h"
#include "platform/debug_output.h"

void RegisterPlugin() {
  platform::SetDebugSink(KeskDebugOutput);
  RegisterScriptClasses();
}
