/*
 * Keeps a text in one heap buffer with its capacity and length. Assign and Append do most of the
 * writing and get their room from Reserve, the one place that allocates. While there is a buffer,
 * the length is less than the capacity and a NUL follows the text; without one, both are 0.
 * Operations that rebuild the whole text fill a second string and move it in, so they can read the
 * old content meanwhile.
 */
#include "db/kernel/base/string.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <new>
#include <utility>

#include "platform/ascii.h"
#include "platform/number_text.h"

namespace {

u32 LengthOf(const char* text) {
  return text ? static_cast<u32>(std::strlen(text)) : 0;
}

// Whether the bytes lie in the buffer, so that freeing or moving it would take them away.
bool IsInside(const void* bytes, const char* buffer, u32 capacity) {
  const char* first = static_cast<const char*>(bytes);
  // The function objects order pointers even into different allocations, where the plain operators
  // promise no consistent result.
  return std::greater_equal<>()(first, buffer) && std::less<>()(first, buffer + capacity);
}

// Only integers may be formatted so: their text doesn't depend on the locale.
template <class T>
std::string_view Print(char (&out)[24], const char* format, T value) {
  // The longest 64-bit texts, "-9223372036854775808" and "18446744073709551615", have 20
  // characters, so 24 bytes hold them with the NUL.
  return {out, static_cast<std::size_t>(std::snprintf(out, sizeof out, format, value))};
}

}  // namespace

FBL_String::FBL_String(const char* text) : FBL_String(text, LengthOf(text)) {}

FBL_String::FBL_String(std::string_view text) {
  Assign(text);
}

FBL_String::FBL_String(const char* text, u32 maxLength) {
  // Reads at most maxLength bytes, so a text that fills its field without a NUL is fine.
  const u32 length = text ? static_cast<u32>(strnlen(text, maxLength)) : 0;
  Assign(std::string_view(text ? text : "", length));
}

FBL_String::FBL_String(u32 count, char character) {
  Allocate(count);
  std::memset(mBuffer, character, count);
  mBuffer[count] = 0;
  mLength = count;
}

FBL_String::FBL_String(const FBL_String& source, u32 start, u32 count, u32 extraRoom) {
  // The start is limited first, so that the subtraction below can't wrap. Of "abcdef", start 4 and
  // count 100 become 4 and 2.
  start = std::min(start, source.mLength);
  count = std::min(count, source.mLength - start);
  Allocate(count + extraRoom);
  Append(source.View().substr(start, count));
}

FBL_String::FBL_String(const FBL_String& other) : FBL_String(other.View()) {}

FBL_String::FBL_String(FBL_String&& other) noexcept
    : mBuffer(std::exchange(other.mBuffer, nullptr)),
      mCapacity(std::exchange(other.mCapacity, 0)),
      mLength(std::exchange(other.mLength, 0)) {}

FBL_String::~FBL_String() {
  std::free(mBuffer);
}

FBL_String& FBL_String::operator=(const FBL_String& other) {
  return this == &other ? *this : Assign(other.View());
}

FBL_String& FBL_String::operator=(FBL_String&& other) noexcept {
  // The old buffer goes to the other string, which frees it later; moving a string to itself
  // changes nothing.
  std::swap(mBuffer, other.mBuffer);
  std::swap(mCapacity, other.mCapacity);
  std::swap(mLength, other.mLength);
  return *this;
}

void FBL_String::Clear() {
  std::free(std::exchange(mBuffer, nullptr));
  mCapacity = mLength = 0;
}

void FBL_String::Allocate(u32 length) {
  // Emptying first spares realloc from copying a text that is about to be replaced. Nothing still
  // needed may point into the old buffer.
  Clear();
  Reserve(length);
}

void FBL_String::Reserve(u32 length) {
  if (length < mCapacity) return;
  char* buffer =
      length == kNotFound ? nullptr : static_cast<char*>(std::realloc(mBuffer, length + 1));
  if (!buffer) throw std::bad_alloc();
  mBuffer = buffer;
  mCapacity = length + 1;
  mBuffer[mLength] = 0;
}

FBL_String& FBL_String::Assign(const void* bytes, u32 length) {
  if (!bytes) return *this;
  // A shorter text reuses the buffer, and memmove allows it to overlap its source. An empty text
  // goes the other way and shrinks the buffer to one byte.
  if (length > 0 && length < mCapacity) {
    std::memmove(mBuffer, bytes, length);
  } else {
    FBL_String replaced = std::move(*this);  // keeps the bytes alive, should they be its own
    Allocate(length);
    std::memcpy(mBuffer, bytes, length);
  }
  mLength = length;
  mBuffer[length] = 0;
  return *this;
}

FBL_String& FBL_String::Assign(const char* text) {
  return Assign(text, LengthOf(text));
}

FBL_String& FBL_String::Assign(std::string_view text) {
  return Assign(text.data() ? text.data() : "", static_cast<u32>(text.size()));
}

FBL_String& FBL_String::Append(const void* bytes, u32 length) {
  if (!bytes) return *this;
  // Keeps the new length below kNotFound, so that neither the sum nor the extra byte for the NUL
  // wraps.
  if (length >= kNotFound - mLength) throw std::bad_alloc();
  const u32 newLength = mLength + length;
  if (newLength >= mCapacity) {
    const bool own = mBuffer && IsInside(bytes, mBuffer, mCapacity);
    // Growing may move the buffer, so a piece of the string itself is remembered by its offset and
    // found again in the new buffer.
    const u32 offset = own ? static_cast<u32>(static_cast<const char*>(bytes) - mBuffer) : 0;
    Reserve(newLength);
    if (own) bytes = mBuffer + offset;
  }
  std::memmove(mBuffer + mLength, bytes, length);
  mLength = newLength;
  mBuffer[mLength] = 0;
  return *this;
}

FBL_String& FBL_String::Append(const char* text) {
  return Append(text, LengthOf(text));
}

FBL_String& FBL_String::Append(std::string_view text) {
  return Append(text.data() ? text.data() : "", static_cast<u32>(text.size()));
}

FBL_String& FBL_String::Append(char character) {
  return Append(&character, 1);
}

FBL_String& FBL_String::Insert(std::string_view text, u32 position) {
  if (text.empty()) return *this;
  if (mBuffer && IsInside(text.data(), mBuffer, mCapacity)) {
    // Shifting the tail would change a piece of the string itself, so a copy is inserted; its
    // buffer is separate, and the second call goes straight on.
    return Insert(FBL_String(text).View(), position);
  }
  position = std::min(position, mLength);
  const u32 tail = mLength - position;
  Append(text);  // makes the room; what it writes there is overwritten by the tail
  // "cd" into "abef" at 2: the append gives "abefcd", moving the tail of 2 to place 4 gives
  // "abefef", and the copy below gives "abcdef".
  std::memmove(mBuffer + mLength - tail, mBuffer + position, tail);
  std::memcpy(mBuffer + position, text.data(), text.size());
  return *this;
}

FBL_String& FBL_String::Erase(u32 position, u32 count) {
  if (count == 0 || position >= mLength) return *this;
  count = std::min(count, mLength - position);
  // The one byte more brings the NUL along.
  std::memmove(mBuffer + position, mBuffer + position + count, mLength - position - count + 1);
  mLength -= count;
  return *this;
}

FBL_String& FBL_String::Truncate(u32 length) {
  if (length < mLength) {
    mLength = length;
    mBuffer[length] = 0;
  }
  return *this;
}

FBL_String& FBL_String::ToUpper() {
  // Without a buffer the length is 0 and the range is empty, so a null pointer does no harm here.
  std::transform(mBuffer, mBuffer + mLength, mBuffer, platform::ToUpper);
  return *this;
}

FBL_String& FBL_String::ToLower() {
  std::transform(mBuffer, mBuffer + mLength, mBuffer, platform::ToLower);
  return *this;
}

FBL_String& FBL_String::AssignUTF8(const char* text, u32 length) {
  const std::string_view source =
      text ? std::string_view(text, length ? length : LengthOf(text)) : View();
  FBL_String folded;
  folded.Reserve(static_cast<u32>(source.size()));
  for (std::size_t i = 0; i < source.size(); ++i) {
    u8 byte = static_cast<u8>(source[i]);
    if (byte >= 0xC0 && i + 1 < source.size()) {
      // The cast drops the upper bits of the lead byte: 0xC3 shifted by 6 is 0x30C0, of which 0xC0
      // remains, and with 0x29 from 0xA9 this gives 0xE9.
      byte = static_cast<u8>(byte << 6 | (static_cast<u8>(source[++i]) & 0x7F));
    }
    folded.Append(static_cast<char>(byte));
  }
  return *this = std::move(folded);
}

FBL_String& FBL_String::EscapeXml() {
  FBL_String escaped;
  // A first estimate; Append grows the buffer when entities need more, as "&&&&" does with 20
  // characters against 8.
  escaped.Reserve(2 * mLength);
  for (const char character : View()) {
    switch (character) {
      case '&':
        escaped.Append("&amp;");
        break;
      case '<':
        escaped.Append("&lt;");
        break;
      case '>':
        escaped.Append("&gt;");
        break;
      default:
        escaped.Append(character);
    }
  }
  return *this = std::move(escaped);
}

FBL_String& FBL_String::AssignLong(i32 value) {
  char digits[24];
  return Assign(Print(digits, "%i", value));
}

FBL_String& FBL_String::AssignULong(u32 value) {
  char digits[24];
  return Assign(Print(digits, "%u", value));
}

FBL_String& FBL_String::AssignLLong(i64 value) {
  char digits[24];
  return Assign(Print(digits, "%lli", value));
}

FBL_String& FBL_String::AssignULLong(u64 value) {
  char digits[24];
  return Assign(Print(digits, "%llu", value));
}

FBL_String& FBL_String::AssignDouble(double value) {
  return Assign(std::string_view(platform::FormatGeneral(value)));
}

FBL_String& FBL_String::AppendLong(i32 value) {
  char digits[24];
  return Append(Print(digits, "%i", value));
}

FBL_String& FBL_String::AppendULong(u32 value) {
  char digits[24];
  return Append(Print(digits, "%u", value));
}

FBL_String& FBL_String::AppendULLong(u64 value) {
  char digits[24];
  return Append(Print(digits, "%llu", value));
}

FBL_String FBL_String::Left(u32 count) const {
  return View().substr(0, count);
}

FBL_String FBL_String::Right(u32 count) const {
  // Limiting the count keeps the start within the text; substr would throw beyond its end.
  return View().substr(mLength - std::min(count, mLength));
}

u32 FBL_String::Find(std::string_view text, u32 from) const {
  // With the limit, an empty text is found at the end even when from lies past it.
  const std::size_t found = View().find(text, std::min(from, mLength));
  return found == std::string_view::npos ? kNotFound : static_cast<u32>(found);
}

i32 FBL_String::Compare(const char* other) const {
  if (!mBuffer) return other ? -1 : 0;
  return other ? std::strcmp(mBuffer, other) : 1;
}

i32 CompareNoCaseUpTo(std::string_view a, std::string_view b, i32 maxLength) {
  if (maxLength >= 0) {
    a = a.substr(0, maxLength);
    b = b.substr(0, maxLength);
  }
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; ++i) {
    // Folding to upper case decides where the characters between the two alphabets stand: "_" is
    // 0x5F and comes after "a", which counts as 0x41.
    const i32 difference =
        static_cast<u8>(platform::ToUpper(a[i])) - static_cast<u8>(platform::ToUpper(b[i]));
    if (difference != 0) return difference;
  }
  // At most one side is longer than the common part, and that one is greater: "ab" against "abc"
  // gives 0 - 1.
  return (a.size() > common) - (b.size() > common);
}
