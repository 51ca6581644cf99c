// Binary values as hexadecimal text: lines of up to 16 pairs of upper-case digits, the pairs
// separated by one space and the lines by a line feed.
#pragma once

#include <string_view>
#include <vector>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

// An indent n above 0 begins every line with n + 1 tabs. With characters, a column follows that
// shows the line's bytes themselves, "." for those that are not printable ASCII.
FBL_String BinaryToHexText(const void* data, u32 length, bool withCharacters = false,
                           u32 indent = 0);

// Reads such text without a character column. White space may stand between pairs, and each pair
// takes the one character after it along, whatever it is. A last digit without its partner is
// dropped.
std::vector<u8> HexTextToBinary(std::string_view text);
