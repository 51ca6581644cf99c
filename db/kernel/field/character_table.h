// The characters of databases in the other byte order, which were written on machines with another
// character set: Mac OS Roman there, code page 1252 here.
#pragma once

#include "db/kernel/base/integers.h"

// In place; after reading and before writing. Bytes below 0x80 stay. One undoes the other, also for
// characters that only one of the sets has.
void FBL_ForeignCharsToNative(void* characters, u32 count);
void FBL_NativeCharsToForeign(void* characters, u32 count);
