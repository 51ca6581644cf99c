// The script compiler as a plug-in.
#include "engine/ks_script.h"
#include "glue/plugin_main.h"

void RegisterPlugin() {
  RegisterKsScript();
}
