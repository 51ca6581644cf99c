/*
 * Compares, joins, locks and builds texts for compiled programs by handing the work to
 * ScriptString, StringRecord and SystemEncoding; appending also drops the remembered fields of a
 * shared text before it grows.
 */
#include "script/runtime/strings.h"

#include "script/runtime/routine.h"
#include "script/runtime/text_encoding.h"

std::int32_t RuntimeStringCompare(StringRecord* a, StringRecord* b) {
  return SystemEncoding::Compare(routine::BorrowedText(a), routine::BorrowedText(b));
}

void RuntimeAppendString(ScriptString* text, const ScriptString& added) {
  if (added.IsEmpty()) return;
  if (text->IsEmpty()) {
    *text = added;
    return;
  }
  // A text that is remembered is shared, and would be copied.
  if (text->Record()->references > 1) SystemEncoding::ForgetFields(text->Record());
  const std::uint32_t encoding = CombineEncodings(text->GetEncoding(), added.GetEncoding());
  text->Append(added.View());
  text->SetEncoding(static_cast<std::int32_t>(encoding));
}

void RuntimeLockString(StringRecord* text) {
  StringRecord::AddRef(text);
}

void RuntimeUnlockString(StringRecord* text) {
  StringRecord::Release(text);
}

void RuntimeLockUnlockStrings(StringRecord* newText, StringRecord* oldText) {
  // The new reference comes first: if both are the same record, releasing its last reference would
  // otherwise free it before it is locked again.
  StringRecord::AddRef(newText);
  StringRecord::Release(oldText);
}

StringRecord* RuntimeBuildString(const char* text, std::int32_t length) {
  ScriptString built;
  built.Assign(text, length);
  return built.Share();
}
