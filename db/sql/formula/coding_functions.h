// ENCODE and DECODE: a text enciphered with a key, and back.
#pragma once

#include "db/sql/formula/text_function_item.h"

// (text, key). Every whole 8 bytes of the text are transformed on their own; the rest stays
// readable. The result has the length of the text and any bytes, zero bytes included: what keeps
// texts that end at a zero byte can't store it. NULL for an empty key. A wrong key gives other
// bytes, no error.
extern const OBL_TextFunction kEncode;
extern const OBL_TextFunction kDecode;
