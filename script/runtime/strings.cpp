#include "script/runtime/strings.h"

#include "script/runtime/routine.h"
#include "script/runtime/text_encoding.h"

std::int32_t RuntimeStringCompare(StringRecord* a, StringRecord* b) {
  return SystemEncoding::Compare(routine::BorrowedText(a), routine::BorrowedText(b));
}

StringRecord* RuntimeAddString(StringRecord* a, StringRecord* b) {
  return ScriptStringConcat(ScriptString::Of(a), ScriptString::Of(b)).Share();
}

void RuntimeAppendString(StringRecord** place, StringRecord* added) {
  if (!added) return;
  if (!*place) {
    *place = ScriptString::Of(added).Share();
    return;
  }
  // A text that is remembered is shared, and would be copied.
  if ((*place)->references > 1) SystemEncoding::ForgetFields(*place);
  const std::uint32_t encoding = CombineEncodings((*place)->encoding, added->encoding);
  ScriptString text = ScriptString::Adopt(*place);
  text.Append(ScriptString::Of(added).View());
  text.SetEncoding(static_cast<std::int32_t>(encoding));
  *place = text.Share();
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
