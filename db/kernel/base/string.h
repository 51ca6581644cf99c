// The kernel's string: names, paths, SQL, values as text and messages travel in it.
#pragma once

#include <string_view>

#include "db/kernel/base/integers.h"

// An owned text of 8-bit characters of code page 1252, with a NUL byte after it. Every allocation
// is exact; who builds a long text from many pieces calls Reserve first.
//
// A text has no NUL bytes. Operations that take (bytes, length) or a string_view copy what they are
// given; those that take a C text end at its first NUL. Arguments may point into the string itself.
// Positions are bytes from 0, and positions past the end mean the end.
//
// Pointers and views into the string are valid until it is next changed.
class FBL_String {
 public:
  static constexpr u32 kNotFound = 0xFFFFFFFF;

  FBL_String() = default;
  FBL_String(const char* text);  // null gives an empty text
  FBL_String(std::string_view text);
  FBL_String(const char* text, u32 maxLength);  // ends at the text's first NUL too; null as above
  FBL_String(u32 count, char character);
  FBL_String(const FBL_String& source, u32 start, u32 count, u32 extraRoom = 0);
  FBL_String(const FBL_String& other);
  FBL_String(FBL_String&& other) noexcept;
  ~FBL_String();
  FBL_String& operator=(const FBL_String& other);
  FBL_String& operator=(FBL_String&& other) noexcept;

  void Clear();

  // Makes room for a text of this length; keeps the text.
  void Reserve(u32 length);

  // A null pointer leaves the string as it was.
  FBL_String& Assign(const void* bytes, u32 length);
  FBL_String& Assign(const char* text);
  FBL_String& Assign(std::string_view text);
  FBL_String& Append(const void* bytes, u32 length);
  FBL_String& Append(const char* text);
  FBL_String& Append(std::string_view text);
  FBL_String& Append(char character);

  FBL_String& Insert(std::string_view text, u32 position);
  FBL_String& Erase(u32 position, u32 count);
  FBL_String& Truncate(u32 length);

  // Only ASCII letters change.
  FBL_String& ToUpper();
  FBL_String& ToLower();

  // Takes a UTF-8 text: every byte from 0xC0 up is folded with the byte after it into one, which is
  // right up to U+00FF. Length 0 means up to the NUL; a null text folds the string's own content.
  FBL_String& AssignUTF8(const char* text, u32 length = 0);

  // Replaces &, < and > by their entities; quotes stay.
  FBL_String& EscapeXml();

  FBL_String& AssignLong(i32 value);
  FBL_String& AssignULong(u32 value);
  FBL_String& AssignLLong(i64 value);
  FBL_String& AssignULLong(u64 value);
  FBL_String& AssignDouble(double value);  // six significant digits, as "%g" prints it
  FBL_String& AppendLong(i32 value);
  FBL_String& AppendULong(u32 value);
  FBL_String& AppendULLong(u64 value);

  u32 Length() const { return mLength; }
  bool IsEmpty() const { return mLength == 0; }
  u32 Capacity() const { return mCapacity; }  // bytes allocated, the NUL's included

  // Never null.
  const char* CString() const { return mBuffer ? mBuffer : ""; }
  std::string_view View() const { return {CString(), mLength}; }
  operator std::string_view() const { return View(); }

  // The text for writing in place, Length() bytes; null when nothing was ever stored.
  char* Data() { return mBuffer; }

  char operator[](u32 index) const { return mBuffer[index]; }  // index < Length()

  FBL_String Left(u32 count) const;
  FBL_String Right(u32 count) const;
  u32 Find(std::string_view text, u32 from = 0) const;  // kNotFound when there is none

  // Byte by byte, unsigned: negative, 0 or positive. A string that never held a text equals null
  // only and stands before every text, the empty one included; use == to ask for equal text.
  i32 Compare(const char* other) const;
  i32 Compare(const FBL_String& other) const { return Compare(other.mBuffer); }

  friend bool operator==(const FBL_String& a, const FBL_String& b) { return a.View() == b.View(); }
  friend bool operator==(const FBL_String& a, std::string_view b) { return a.View() == b; }
  friend bool operator==(const FBL_String& a, const char* b) { return a.View() == b; }

 private:
  void Allocate(u32 length);  // replaces the buffer by one for this length, its text empty

  char* mBuffer = nullptr;
  u32 mCapacity = 0;
  u32 mLength = 0;
};

// How the kernel compares names of objects, fields and languages, and SQL keywords: ignoring the
// case of ASCII letters, byte by byte, unsigned. Looks at most at maxLength bytes of each text (-1:
// all of them). Negative, 0 or positive.
i32 CompareNoCaseUpTo(std::string_view a, std::string_view b, i32 maxLength = -1);
