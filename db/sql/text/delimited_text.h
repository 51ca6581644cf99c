// The records of a file of delimited text.
//
// Each record is a line: the texts of its columns with the field delimiter, one byte, between them
// and the line delimiter, one byte, at the end. There is no header line. NULL is an empty text.
// Nothing is escaped, so a column must not hold a delimiter, unless the field delimiter is a comma:
//
//   Every column stands between double quotes. Quotes inside are doubled, but not all of them: the
//   first character is left alone, and so is the one after a quote that was doubled. a"b is written
//   "a""b", a""b is written "a"""b", "x is written ""x". The column ends at a quote with a
//   delimiter behind it, so a value can't hold that pair.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/kernel/storage/file.h"

struct FBL_Delimiters {
  char field = '\t';
  char line = '\r';
  bool HasQuotes() const { return field == ','; }
};

// Appends a column without its delimiter.
void AppendColumn(std::string& line, std::string_view value, const FBL_Delimiters& delimiters);

// Reads one record after the other. It also takes what others write: a line feed behind the
// carriage return that ends a line is passed over, a vertical tab is a carriage return inside a
// value, and empty columns need no quotes. The file must be open.
class FBL_DelimitedReader {
 public:
  FBL_DelimitedReader(FBL_File& file, const FBL_Delimiters& delimiters);

  bool Next();  // false: there is none
  u32 ColumnCount() const { return static_cast<u32>(mColumns.size()); }
  void GetValue(u32 column, std::string& value) const;  // from 0
  bool IsComplete() const { return mIsComplete; }       // ended with a line delimiter

  u64 GetPosition() const { return mFilePosition - (mEnd - mNext); }  // behind the record
  u64 GetLength() const { return mLength; }

 private:
  struct Column {
    size_t start, end;  // from the start of the record
  };

  bool Has(size_t offset) { return mStart + offset < mEnd || Load(offset); }
  bool Load(size_t offset);
  char At(size_t offset) const { return mBuffer[mStart + offset]; }
  bool IsDelimiter(char c) const { return c == mDelimiters.field || c == mDelimiters.line; }
  size_t FindColumnEnd(size_t start, bool hasQuotes);
  size_t FindDelimiter(size_t offset);

  FBL_File& mFile;
  FBL_Delimiters mDelimiters;
  u64 mLength;
  u64 mFilePosition = 0;  // of the end of what is in the buffer
  std::vector<char> mBuffer;
  size_t mStart = 0;  // of the record
  size_t mNext = 0;   // of the one behind it
  size_t mEnd = 0;
  std::vector<Column> mColumns;
  bool mIsComplete = false;
};
