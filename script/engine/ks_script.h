#pragma once

// Registers the classes KsScript, KsScriptException and KsScriptAlreadyRunningException, if the
// host is new enough for them.
void RegisterKsScript();
