/*
 * Writes values as columns of delimited text and splits a file back into records. Next only marks
 * where the columns of a record stand in the buffer; GetValue cuts one out and undoes what
 * AppendColumn has done to it. Has and Load bring in bytes of the file on demand and may move the
 * buffer's content, so places are kept as offsets from the record's start.
 */
#include "db/sql/text/delimited_text.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr char kQuote = '"';
constexpr size_t kBufferSize = 256 << 10;

// Takes the quotes away that AppendColumn has added inside the value.
void Undouble(std::string& value) {
  // From 1, as a quote in front was never doubled.
  size_t from = value.find(kQuote, 1);
  if (from == std::string::npos) return;
  size_t to = from;
  while (from < value.size()) {
    if (value[from] != kQuote) {
      value[to++] = value[from++];
      continue;
    }
    ++from;
    // The quote and the character behind it are copied unseen, since AppendColumn didn't look at
    // that one either: a"""b loses its first quote, keeps the next two and gives a""b.
    for (int kept = 0; kept < 2 && from < value.size(); ++kept) value[to++] = value[from++];
  }
  value.resize(to);
}

}  // namespace

void AppendColumn(std::string& line, std::string_view value, const FBL_Delimiters& delimiters) {
  if (!delimiters.HasQuotes()) {
    line += value;
    return;
  }
  line += kQuote;
  size_t done = 0;
  for (size_t quote = value.find(kQuote, 1); quote != std::string_view::npos;
       quote = value.find(kQuote, quote + 2)) {
    line.append(value, done, quote - done);
    line += kQuote;
    // The quote itself goes out with the next piece, behind the one just added.
    done = quote;
  }
  line.append(value, done);
  line += kQuote;
}

FBL_DelimitedReader::FBL_DelimitedReader(FBL_File& file, const FBL_Delimiters& delimiters)
    : mFile(file), mDelimiters(delimiters), mLength(file.GetLength()), mBuffer(kBufferSize) {}

// Reads on until the buffer holds that byte of the record; false at the end of the file.
bool FBL_DelimitedReader::Load(size_t offset) {
  if (mFilePosition >= mLength) return false;
  // Drops what stands in front of the record. Offsets stay right, but pointers into the buffer
  // don't.
  if (mStart != 0) {
    std::memmove(mBuffer.data(), mBuffer.data() + mStart, mEnd - mStart);
    mEnd -= mStart;
    mStart = 0;
  }
  while (mEnd <= offset) {
    // The record fills the whole buffer, which must hold all of it for GetValue.
    if (mEnd == mBuffer.size()) mBuffer.resize(mBuffer.size() * 2);
    const u32 room = static_cast<u32>(mBuffer.size() - mEnd);
    const u32 count = mFile.ReadAt(mBuffer.data() + mEnd, mFilePosition, room);
    if (count == 0) {
      // The file gave less than its length promised; further calls now stop at once.
      mLength = mFilePosition;
      return false;
    }
    mEnd += count;
    mFilePosition += count;
  }
  return true;
}

// The offset of the first delimiter from there on, or that of the end of the file.
size_t FBL_DelimitedReader::FindDelimiter(size_t offset) {
  while (Has(offset)) {
    const char* const end = mBuffer.data() + mEnd;
    const char* const from = mBuffer.data() + mStart + offset;
    const char* const found = std::find_if(from, end, [this](char c) { return IsDelimiter(c); });
    offset = static_cast<size_t>(found - mBuffer.data()) - mStart;
    if (found != end) break;
  }
  return offset;
}

size_t FBL_DelimitedReader::FindColumnEnd(size_t start, bool hasQuotes) {
  // An empty column must not look for a closing quote, or ,"b" would be taken as one column.
  if (!hasQuotes || !Has(start) || IsDelimiter(At(start))) return FindDelimiter(start);
  // Without this step the value "," would end at its opening quote.
  size_t offset = At(start) == kQuote ? start + 1 : start;
  while (Has(offset)) {
    const char* const from = mBuffer.data() + mStart + offset;
    const size_t count = mEnd - mStart - offset;
    const void* const quote = std::memchr(from, kQuote, count);
    if (!quote) {
      offset += count;
      continue;
    }
    offset += static_cast<size_t>(static_cast<const char*>(quote) - from) + 1;
    if (Has(offset) && IsDelimiter(At(offset))) break;
  }
  return offset;
}

bool FBL_DelimitedReader::Next() {
  mStart = mNext;
  mColumns.clear();
  if (!Has(0)) return false;

  // A single character needs no quotes when it is the whole line.
  const bool hasQuotes =
      mDelimiters.HasQuotes() && !(At(0) != kQuote && Has(1) && At(1) == mDelimiters.line);
  size_t start = 0;
  size_t end = 0;
  for (;; start = end + 1) {
    end = FindColumnEnd(start, hasQuotes);
    mColumns.push_back({start, end});
    if (!Has(end) || At(end) == mDelimiters.line) break;
  }
  mIsComplete = Has(end);
  if (mIsComplete) {
    ++end;
    if (mDelimiters.line == '\r' && Has(end) && At(end) == '\n') ++end;
  }
  // Only now, because looking for the line feed can have set mStart to 0.
  mNext = mStart + end;
  return true;
}

void FBL_DelimitedReader::GetValue(u32 column, std::string& value) const {
  auto [start, end] = mColumns[column];
  if (mDelimiters.HasQuotes()) {
    if (end > start && At(end - 1) == kQuote) --end;
    if (end > start && At(start) == kQuote) ++start;
  }
  value.assign(mBuffer.data() + mStart + start, end - start);
  std::replace(value.begin(), value.end(), '\v', '\r');
  // After the outer quotes are gone, as Undouble takes the first character for the value's own.
  if (mDelimiters.HasQuotes()) Undouble(value);
}
