// What the text functions of the language do. There are two ways to count: SingleByteEncoding
// counts bytes and serves the functions whose names end in B; SystemEncoding counts the characters
// of the locale profile's code page, and its searches ignore case.
//
// Positions count from 1; a search that finds nothing gives 0. What lies outside a text is left
// out. A text that needs no change is given back as it is, sharing its record.
#pragma once

#include <cstdint>

#include "script/base/script_string.h"

struct SingleByteEncoding {
  static std::int32_t Asc(const ScriptString& text);
  static ScriptString Chr(std::int32_t code);
  static std::int32_t Len(const ScriptString& text);
  static ScriptString Left(const ScriptString& text, std::int32_t count);
  static ScriptString Right(const ScriptString& text, std::int32_t count);
  static ScriptString Mid(const ScriptString& text, std::int32_t start, std::int32_t count);
  static ScriptString MidToEnd(const ScriptString& text, std::int32_t start);
  static std::int32_t InStr(std::int32_t start, const ScriptString& text, const ScriptString& find);
  // An empty `find` gives 0 here, not 1.
  static std::int32_t InStrFromStart(const ScriptString& text, const ScriptString& find);

  // The digits of the 32 bits.
  static ScriptString Bin(std::int32_t value);
  static ScriptString Hex(std::int32_t value);
  static ScriptString Oct(std::int32_t value);
};

struct SystemEncoding {
  static std::int32_t Asc(const ScriptString& text);
  static ScriptString Chr(std::int32_t code);
  static std::int32_t Len(const ScriptString& text);
  static ScriptString Left(const ScriptString& text, std::int32_t count);
  static ScriptString Right(const ScriptString& text, std::int32_t count);
  static ScriptString Mid(const ScriptString& text, std::int32_t start, std::int32_t count);
  static ScriptString MidToEnd(const ScriptString& text, std::int32_t start);
  static std::int32_t InStr(std::int32_t start, const ScriptString& text, const ScriptString& find);
  static std::int32_t InStrFromStart(const ScriptString& text, const ScriptString& find);

  static std::int32_t CountFields(const ScriptString& text, const ScriptString& separator);
  static ScriptString NthField(const ScriptString& text, const ScriptString& separator,
                               std::int32_t index);
  static ScriptString Replace(const ScriptString& text, const ScriptString& find,
                              const ScriptString& replacement);
  static ScriptString ReplaceAll(const ScriptString& text, const ScriptString& find,
                                 const ScriptString& replacement);
  static ScriptString Lowercase(const ScriptString& text);
  static ScriptString Uppercase(const ScriptString& text);
  static ScriptString Titlecase(const ScriptString& text);
  static ScriptString LTrim(const ScriptString& text);
  static ScriptString RTrim(const ScriptString& text);
  static ScriptString Trim(const ScriptString& text);

  // In the locale's order; case counts for nothing.
  static std::int32_t Compare(const ScriptString& a, const ScriptString& b);
  // Mode 0 compares bytes, any other one in the locale's order with its case.
  static std::int32_t StrComp(const ScriptString& a, const ScriptString& b, std::int32_t mode);

  // Numbers with a decimal point; CStr and CDbl with the locale's separators.
  static ScriptString Str(double value);
  static ScriptString CStr(double value);
  static double Val(const ScriptString& text);
  static double CDbl(const ScriptString& text);

  // NthField and CountFields remember texts in which they were called. These let go of all, at the
  // end of a run, and of one that is to be changed.
  static void ForgetFields();
  static void ForgetFields(const StringRecord* text);
};
