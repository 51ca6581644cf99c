#include "db/binding/script/twin.h"

FBL_KeyHandle KeyOf(const HostString* string) {
  return MakeSharable<FBL_EncryptionKey>(HostStringText(string),
                                         static_cast<u32>(HostStringLength(string)));
}

const char* PathOf(HostObject* folderItem) {
  HostString* const path = folderItem ? KeskpathFromFolderItem(folderItem) : nullptr;
  return path ? StringGetCString(path) : nullptr;
}
