// Numbers at the start of a text, read the same way wherever the database takes one: by fields, SQL
// literals and imports, whatever the host's locale.
//
// All skip leading white space and take a sign, then as much as belongs to a number; consumed, when
// given, gets the count of characters read, 0 when there was no number. Then the result is 0.
#pragma once

#include <string_view>

#include "db/kernel/base/integers.h"

// Numbers out of range give the nearest end of the range.
i32 ReadLong(std::string_view text, u32* consumed = nullptr);
i64 ReadLLong(std::string_view text, u32* consumed = nullptr);

// A minus sign negates modulo 2^32 (2^64); numbers out of range give the largest value.
u32 ReadULong(std::string_view text, u32* consumed = nullptr);
u64 ReadULLong(std::string_view text, u32* consumed = nullptr);

// As ReadLLong, but digits after 0x are hexadecimal and digits after a leading 0 octal.
i64 ReadPrefixedLLong(std::string_view text, u32* consumed = nullptr);

// Digits, a full stop, an exponent. No hexadecimal, "inf" or "nan". Too large a number gives an
// infinity, too small a one 0.
double ReadDouble(std::string_view text, u32* consumed = nullptr);
u32 MeasureDouble(std::string_view text);  // only what it consumes, which takes far less time

// What a text in the form of ReadDouble says, whatever is to hold the number.
struct WrittenNumber {
  bool isNegative = false;
  u64 whole = 0;        // the part before the point; the largest value when it doesn't fit
  bool isMore = false;  // that isn't all: it didn't fit, or there is a fraction
};
WrittenNumber ReadWrittenNumber(std::string_view text);
