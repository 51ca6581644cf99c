// The script compiler as a plug-in.
#include "glue/plugin_main.h"
#include "script/engine/ks_script.h"

void RegisterPlugin() {
  RegisterKsScript();
}
