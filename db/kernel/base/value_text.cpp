/*
 * Converts stored values to text and back, choosing the way by type code. Dates and times go
 * through the packing helpers and follow CurrentDateSettings in both directions, so a text reads
 * back as the same date only under the same order of fields. Numbers are dispatched to their C++
 * type. Printing happens in a local buffer first, and CopyText then cuts the result to the
 * caller's room.
 */
#include "db/kernel/base/value_text.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "db/kernel/base/date_settings.h"
#include "db/kernel/base/number_types.h"
#include "platform/ascii.h"
#include "platform/number_text.h"

namespace {

// Reads numbers with one arbitrary character between each two. Once a number or a separator is
// missing, everything after it is 0.
class CalendarReader {
 public:
  explicit CalendarReader(std::string_view text) : mRest(text) {
    while (!mRest.empty() && platform::IsSpace(mRest[0])) mRest.remove_prefix(1);
    // The sign is taken off here and given to the year by Date, even where the order puts the
    // month or day first.
    mIsNegative = mRest.starts_with('-');
    if (mIsNegative) mRest.remove_prefix(1);
  }

  i32 Date() {
    const FBL_DateSettings& settings = *CurrentDateSettings;
    i32 year = 0;
    u32 month = 0;
    u32 day = 0;
    switch (settings.order) {
      case FBL_DateSettings::kMonthDayYear:
        month = Next();
        day = Next();
        year = static_cast<i32>(Next());
        break;
      case FBL_DateSettings::kDayMonthYear:
        day = Next();
        month = Next();
        year = static_cast<i32>(Next());
        break;
      default:
        year = static_cast<i32>(Next());
        month = Next();
        day = Next();
    }
    return PackDate(FullYear(mIsNegative ? -year : year), month, day);
  }

  u32 Time() {
    // Read in statements of their own, since the order in which arguments are evaluated isn't
    // fixed.
    const u32 hour = Next();
    const u32 minute = Next();
    return PackTime(hour, minute, Next());
  }

 private:
  u32 Next() {
    // Each number but the first has one separator before it, whatever it is. As a reader goes on
    // from date to time, the character between the two is dropped in the same way.
    if (!mIsFirst) mRest.remove_prefix(std::min<std::size_t>(1, mRest.size()));
    mIsFirst = false;
    u32 consumed = 0;
    const i32 number = ReadLong(mRest, &consumed);
    // Dropping the rest makes the later calls find nothing, too, instead of reading on behind the
    // gap.
    if (consumed == 0) mRest = {};
    mRest.remove_prefix(consumed);
    // Keeps out the lowest i32, whose negation in Date would overflow.
    return static_cast<u32>(std::max(number, -0x7FFFFFFF));
  }

  static i32 FullYear(i32 year) {
    const FBL_DateSettings& settings = *CurrentDateSettings;
    // A pivot of 0 turns the completion off, and only years from 0 to 99 are completed. With pivot
    // 30, firstCentury 1900 and secondCentury 2000, 45 becomes 1945 and 30 becomes 2030.
    if (settings.pivot == 0 || year < 0 || year > 99) return year;
    return year +
           static_cast<i32>(year > settings.pivot ? settings.firstCentury : settings.secondCentury);
  }

  std::string_view mRest;
  bool mIsNegative = false;
  bool mIsFirst = true;
};

bool ReadBoolean(std::string_view text) {
  // Only the beginning counts: "10" and "Truest" are true, while " 1" is false, as white space
  // isn't skipped.
  return text.starts_with('1') || platform::EqualIgnoringCase(text.substr(0, 4), "TRUE");
}

std::string_view CutAtNul(const char* text, u32 maxLength) {
  return {text, strnlen(text, maxLength)};
}

using Buffer = char[kMaxNumberText];

// Only integers may be formatted so: their text doesn't depend on the locale.
template <class... Values>
std::string_view Print(Buffer& out, const char* format, Values... values) {
  // snprintf returns the length of the full text even when it had to cut it, so the view is right
  // only while the buffer has room for every format used here.
  return {out, static_cast<std::size_t>(std::snprintf(out, sizeof out, format, values...))};
}

std::string_view PrintDouble(Buffer& out, double value, int precision) {
  const std::string text = platform::FormatGeneralUpper(value, precision);
  // The string ends with this function, so its characters are copied to the caller's buffer; the
  // view carries the length, and no NUL is added.
  return {out, text.copy(out, sizeof out)};
}

std::string_view PrintDate(Buffer& out, i32 date) {
  const FBL_DateSettings& settings = *CurrentDateSettings;
  const char separator = settings.dateSeparator;
  const u32 month = DateMonth(date);
  const u32 day = DateDay(date);
  const i32 year = DateYear(date);
  switch (settings.order) {
    case FBL_DateSettings::kMonthDayYear:
      return Print(out, "%.2u%c%.2u%c%.4i", month, separator, day, separator, year);
    case FBL_DateSettings::kDayMonthYear:
      return Print(out, "%.2u%c%.2u%c%.4i", day, separator, month, separator, year);
    default:
      // The precision pads with zeros and doesn't count the sign: year 44 prints as 0044, and -44
      // as -0044.
      return Print(out, "%.4i%c%.2u%c%.2u", year, separator, month, separator, day);
  }
}

std::string_view PrintTime(Buffer& out, u32 time) {
  const char separator = CurrentDateSettings->timeSeparator;
  return Print(out, "%.2u%c%.2u%c%.2u", TimeHour(time), separator, TimeMinute(time), separator,
               TimeSecond(time));
}

std::string_view PrintDateTime(Buffer& out, u32 time, i32 date) {
  Buffer timeText;
  const std::string_view dateText = PrintDate(out, date);
  // The date's text lies in out, which is written again below, so the whole is put together in a
  // string of its own.
  std::string text(dateText);
  text.append(" ").append(PrintTime(timeText, time));
  return {out, text.copy(out, sizeof out)};
}

template <class T>
std::string_view PrintNumber(Buffer& out, T number) {
  if constexpr (kIsFraction<T>) {
    return PrintDouble(out, number, sizeof(T) == sizeof(float) ? 6 : 16);
  } else {
    const auto wide = Widen(number);
    // The format follows the sign of the widened type; otherwise large unsigned values would print
    // as negative.
    return Print(out, std::is_signed_v<decltype(wide)> ? "%lli" : "%llu", wide);
  }
}

// The text of a value that isn't text itself; out is room for it.
std::string_view PrintValue(Buffer& out, const void* value, u8 typeCode) {
  switch (typeCode) {
    case kTypeDate:
      return PrintDate(out, Load<i32>(value));
    case kTypeTime:
      return PrintTime(out, Load<u32>(value));
    case kTypeDateTime:
      // The time takes the first four bytes and the date the next four, as ConvertStringToValue
      // stores them.
      return PrintDateTime(out, Load<u32>(value), Load<i32>(static_cast<const u8*>(value) + 4));
    default:
      return VisitNumber(typeCode, value, [&out](auto number) { return PrintNumber(out, number); });
  }
}

char* CopyText(std::string_view text, char* out, u32 capacity) {
  if (capacity == 0) return out;
  // Leaves a byte for the NUL and returns its place: "abcdef" with capacity 4 becomes "abc", and
  // the result is out + 3.
  char* end = out + text.copy(out, capacity - 1);
  *end = 0;
  return end;
}

}  // namespace

// Capacity counts for the two text types only; for the others, value must have room for the type.
// There the text is measured up to its NUL, so it must have one and mustn't be null.
void ConvertStringToValue(void* value, u8 typeCode, u32 capacity, const char* text) {
  switch (typeCode) {
    case kTypeBoolean:
      return Store<u8>(value, ReadBoolean(text));
    case kTypeString:
    case kTypeVarChar:
      if (capacity > 0) {
        CopyText(CutAtNul(text, capacity - 1), static_cast<char*>(value), capacity);
      }
      return;
    case kTypeDate:
      return Store<i32>(value, CalendarReader(text).Date());
    case kTypeTime:
      return Store<u32>(value, CalendarReader(text).Time());
    case kTypeDateTime: {
      CalendarReader reader(text);
      // The text has the date first but the value has the time first, so the date is read now and
      // stored last.
      const i32 date = reader.Date();
      Store<u32>(value, reader.Time());
      return Store<i32>(static_cast<u8*>(value) + 4, date);
    }
    default:
      // The argument only tells the type; its value isn't used.
      return VisitNumberType(typeCode, [&]<class T>(T) { Store<T>(value, ReadNumber<T>(text)); });
  }
}

// Returns the place behind what was written, so that a caller can go on from there.
char* ConvertValueToString(const void* value, u8 typeCode, char* out, u32 capacity) {
  if (capacity == 0) return out;
  switch (typeCode) {
    case kTypeString:
    case kTypeVarChar:
      return CopyText(CutAtNul(static_cast<const char*>(value), capacity - 1), out, capacity);
    case kTypeFixedBinary:
    case kTypeVarBinary:
      // Bytes are copied as they are, without a NUL, so value must have capacity - 1 readable
      // bytes.
      std::memcpy(out, value, capacity - 1);
      return out + capacity - 1;
    default: {
      Buffer text;
      return CopyText(PrintValue(text, value, typeCode), out, capacity);
    }
  }
}
