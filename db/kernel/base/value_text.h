// Values of the fixed-layout field types as text, and back.
//
// Packed calendar values:
//   Date      i32  year << 9 | month << 5 | day        the year is signed
//   Time      u32  hour << 12 | minute << 6 | second
//   DateTime  8 bytes: the time word, then the date word
// Medium and UMedium take 3 bytes, least significant first.
#pragma once

#include "db/kernel/base/integers.h"

constexpr i32 PackDate(i32 year, u32 month, u32 day) {
  return static_cast<i32>(static_cast<u32>(year) << 9 | (month & 15) << 5 | (day & 31));
}
constexpr u32 PackTime(u32 hour, u32 minute, u32 second) {
  return hour << 12 | (minute & 63) << 6 | (second & 63);
}
constexpr i32 DateYear(i32 date) {
  return date >> 9;
}
constexpr u32 DateMonth(i32 date) {
  return static_cast<u32>(date) >> 5 & 15;
}
constexpr u32 DateDay(i32 date) {
  return static_cast<u32>(date) & 31;
}
constexpr u32 TimeHour(u32 time) {
  return time >> 12;
}
constexpr u32 TimeMinute(u32 time) {
  return time >> 6 & 63;
}
constexpr u32 TimeSecond(u32 time) {
  return time & 63;
}

// Room that holds the text of any value but String, VarChar and the binary ones, its NUL included.
constexpr u32 kMaxNumberText = 64;

// Reads a text into a value of the type; value may have any alignment. Never fails: parts that
// can't be read are 0, and integers are cut to the type's width. String and VarChar copy at most
// capacity - 1 characters and a NUL; capacity matters to them only. Type codes without a text form
// here (Text, Picture, BLOB, binaries) leave the value untouched.
void ConvertStringToValue(void* value, u8 typeCode, u32 capacity, const char* text);

// Writes a value as text and a NUL, at most capacity bytes in all: what doesn't fit is cut. The two
// binary types are copied as capacity - 1 raw bytes without a NUL: pass the value's length + 1.
// Returns the position just past the last character, where a caller may append.
char* ConvertValueToString(const void* value, u8 typeCode, char* out, u32 capacity);
