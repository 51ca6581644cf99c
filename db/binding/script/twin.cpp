/*
 * Turns host strings and folder items into the C texts, keys and paths that the kernel takes.
 */
#include "db/binding/script/twin.h"

#include "db/binding/kit/sql_scanner.h"
#include "db/kernel/base/error.h"

const char* StatementOf(const HostString* string) {
  const char* const text = HostStringText(string);
  const bool isCut = ViewOf(string).find('\0') != std::string_view::npos;
  // Both conditions are needed: a zero byte behind a closed quote passes, and so does an open
  // quote in a text that isn't cut.
  if (isCut && HasOpenQuote(text)) throw xFBL_Exception(kErrorSyntaxError);
  return text;
}

FBL_KeyHandle KeyOf(const HostString* string) {
  return MakeSharable<FBL_EncryptionKey>(HostStringText(string),
                                         static_cast<u32>(HostStringLength(string)));
}

const char* PathOf(HostObject* folderItem) {
  HostString* const path = folderItem ? KeskpathFromFolderItem(folderItem) : nullptr;
  return path ? StringGetCString(path) : nullptr;
}
