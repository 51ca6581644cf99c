// The database as a plug-in.
#include "glue/host_services.h"
#include "glue/plugin_main.h"
#include "platform/debug_output.h"
#include "script/classes.h"

void RegisterPlugin() {
  platform::SetDebugSink(KeskDebugOutput);
  RegisterScriptClasses();
}
