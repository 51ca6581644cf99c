#include "runtime/strings.h"

std::int32_t RuntimeStringCompare(StringRecord* a, StringRecord* b) {
  if (a == b) return 0;
  return CompareNoCase(ScriptString::Of(a).View(), ScriptString::Of(b).View());
}

StringRecord* RuntimeAddString(StringRecord* a, StringRecord* b) {
  return ScriptStringConcat(ScriptString::Of(a), ScriptString::Of(b)).Share();
}

void RuntimeLockString(StringRecord* text) {
  StringRecord::AddRef(text);
}

void RuntimeUnlockString(StringRecord* text) {
  StringRecord::Release(text);
}

void RuntimeLockUnlockStrings(StringRecord* newText, StringRecord* oldText) {
  StringRecord::AddRef(newText);
  StringRecord::Release(oldText);
}

StringRecord* RuntimeBuildString(const char* text, std::int32_t length) {
  ScriptString built;
  built.Assign(text, length);
  return built.Share();
}
