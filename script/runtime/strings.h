// Texts of compiled programs. Null is the empty text. Arguments are borrowed; a text that is a
// result comes with a reference for the caller.
#pragma once

#include "script/base/script_string.h"

std::int32_t RuntimeStringCompare(StringRecord* a, StringRecord* b);  // see SystemEncoding::Compare
// The text moves only now and then as it grows.
void RuntimeAppendString(ScriptString* text, const ScriptString& added);
void RuntimeLockString(StringRecord* text);
void RuntimeUnlockString(StringRecord* text);
void RuntimeLockUnlockStrings(StringRecord* newText, StringRecord* oldText);
StringRecord* RuntimeBuildString(const char* text, std::int32_t length);
