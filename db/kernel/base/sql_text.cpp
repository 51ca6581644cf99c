/*
 * Cuts names and quoted strings out of query text by moving the caller's cursor, and writes
 * length-prefixed strings. The scanners compare against end before they read a character, so the
 * text needs no NUL.
 */
#include "db/kernel/base/sql_text.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "platform/ascii.h"

namespace {

constexpr std::array<bool, 256> kEndsName = [] {
  std::array<bool, 256> ends{};
  ends[0] = true;
  for (const char end : std::string_view(". \t\r\n,()=><*/-+%;:@#^&{}|"))
    ends[static_cast<u8>(end)] = true;
  return ends;
}();

bool EndsName(char character) {
  return kEndsName[static_cast<u8>(character)];
}

}  // namespace

void ScanSqlName(FBL_String& out, const char** cursor, const char* end) {
  const char* start = *cursor;
  while (start < end && platform::IsSpace(*start)) ++start;
  const char* stop;
  if (start < end && *start == '[') {
    ++start;
    stop = std::find(start, end, ']');
    *cursor = stop < end ? stop + 1 : end;
  } else {
    stop = std::find_if(start, end, EndsName);
    *cursor = stop;
    // An unquoted name sheds one closing bracket, but the cursor stays behind it: "abc] x" gives
    // "abc" and leaves " x".
    if (stop > start && stop[-1] == ']') --stop;
  }
  out.Assign(std::string_view(start, stop - start));
}

FBL_String ScanSqlQuotedString(const char** cursor, const char* end) {
  FBL_String text;
  if (*cursor >= end) return text;
  const char quote = **cursor;
  const char* scan = *cursor + 1;
  const char* taken = scan;  // what stands before it is in the text already
  for (; scan < end && *scan != quote; ++scan) {
    // A backslash in the last place has no partner and stays text.
    if (*scan != '\\' || end - scan < 2 || scan[1] != quote) continue;
    text.Append(std::string_view(taken, scan - taken));
    // The next piece starts with the quote itself, and the loop's own step then passes it, so it
    // can't close the string.
    taken = ++scan;
  }
  text.Append(std::string_view(taken, scan - taken));
  *cursor = scan < end ? scan + 1 : end;
  return text;
}

void CopyToPascalString(const char* text, u8* out, u32 maximum) {
  if (!text || !out) return;
  // One length byte can't count beyond 255, so out needs at most 256 bytes; no NUL is written.
  const std::size_t length = strnlen(text, std::min(maximum, u32{255}));
  std::memcpy(out + 1, text, length);
  out[0] = static_cast<u8>(length);
}
