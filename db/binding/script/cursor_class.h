#pragma once

#include <memory>

#include "db/binding/script/twin.h"

// Runs the query. When it fails, that is recorded, and the cursor stays without columns.
void OpenScriptCursor(YDK_Cursor& cursor, const HostString* query);

// A new YCursor that owns the cursor; null when the host makes none.
HostObject* WrapCursor(std::unique_ptr<YDK_Cursor> cursor);
