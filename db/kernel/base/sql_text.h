// Names and quoted strings cut out of query text, and length-prefixed strings.
#pragma once

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

// Skips white space and takes the name at the cursor: up to the next separator or operator, or,
// when it starts with "[", up to the closing bracket, which may hold any other character. Moves the
// cursor past what it took, never past end.
void ScanSqlName(FBL_String& out, const char** cursor, const char* end);

// The cursor stands on the opening quote, single or double. Returns the text up to the next such
// quote, with each backslash-quote pair replaced by the quote, and moves the cursor past the
// closing quote, or to end when there is none.
FBL_String ScanSqlQuotedString(const char** cursor, const char* end);

// Writes a length byte and that many characters of the text, at most maximum and at most 255. Does
// nothing when text or out is null.
void CopyToPascalString(const char* text, u8* out, u32 maximum);
