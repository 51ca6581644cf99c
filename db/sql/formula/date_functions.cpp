/*
 * Takes dates and times apart and calculates with the parts. An item's GetLong has Read fill the
 * parts, either from the packed value of a date or time field or from a text in the order that
 * CurrentDateSettings gives, and then hands them to its function. Differences, weekdays and weeks
 * all go through the day number of CalcDayNumber. Periods are separate: numbers of year and month,
 * for which months are counted instead of days.
 */
#include "db/sql/formula/date_functions.h"

#include <cstdio>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/date_settings.h"
#include "db/kernel/base/decimal.h"
#include "db/kernel/base/type_codes.h"
#include "db/kernel/base/value_text.h"
#include "db/sql/formula/field_item.h"

namespace {

// ---- The calendar

constexpr i32 kMonthLengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};

// 2000 is a leap year and 1900 is none; year 0 is excluded although 400 divides it.
constexpr bool IsLeapYear(i32 year) {
  return year % 4 == 0 && (year % 100 != 0 || (year % 400 == 0 && year != 0));
}

// The days up to and including the date; 1 January 2000 gives 730485. Short years are completed
// first: 0 to 69 become 2000 to 2069, and 70 to 199 become 1970 to 2099.
i32 CalcDayNumber(const OBL_CalendarDate& date) {
  i64 year = date.year;
  if (year < 200) year += year < 70 ? 2000 : 1900;
  i64 days = 365 * year + 31 * (date.month - 1) + date.day;
  if (date.month > 2) {
    // Takes back what counting 31 days for each month gave too much, as if February had 28: 3 days
    // by March, 7 by December. The leap day comes in with `year / 4`.
    days -= (4 * date.month + 23) / 10;
  } else {
    // January and February lie before the leap day of their year, so only those of earlier years
    // count.
    --year;
  }
  return static_cast<i32>(days + year / 4 - (year / 100 + 1) * 3 / 4);
}

// All 0 for a number that is no day of the years 1 to 10000.
OBL_CalendarDate DateFromDayNumber(i32 number) {
  if (number < 366 || number >= 3652500) return {};
  // An estimate that can be a year too early, which the loop below corrects. 730485 gives 1999 and
  // day 366; as 1999 has 365 days, it becomes day 1 of 2000.
  i32 year = number * 100 / 36525;
  i32 day = number - 365 * year - (year - 1) / 4 + ((year - 1) / 100 + 1) * 3 / 4;
  for (i32 length = IsLeapYear(year) ? 366 : 365; day > length;) {
    day -= length;
    length = IsLeapYear(++year) ? 366 : 365;
  }
  u16 month = 1;
  for (const i32 monthLength : kMonthLengths) {
    const i32 length = monthLength + (month == 2 && IsLeapYear(year));
    if (day <= length) break;
    day -= length;
    ++month;
  }
  return {year, month, static_cast<u16>(day)};
}

// From 0, the first day of the week.
i32 CalcWeekday(i32 dayNumber, bool isSundayFirst) {
  // Widened so that the addition can't overflow. 730485, a Saturday, gives 6 when the week begins
  // on Sunday and 5 when it begins on Monday.
  return static_cast<i32>((i64{dayNumber} + (isSundayFirst ? 6 : 5)) % 7);
}

// ---- Reading arguments

// Short years are meant by the date settings.
i32 FullYear(i32 year) {
  const FBL_DateSettings& settings = *CurrentDateSettings;
  // A pivot of 0 turns the completion off. With pivot 30 and the centuries 1900 and 2000, 25
  // becomes 2025 and 75 becomes 1975.
  if (settings.pivot == 0 || year < 0 || year > 99) return year;
  return year +
         static_cast<i32>(year <= settings.pivot ? settings.secondCentury : settings.firstCentury);
}

// Takes numbers off a text, with one character of any kind between them. What isn't there stays as
// it is, with everything behind it.
class NumberScanner {
 public:
  explicit NumberScanner(std::string_view text) : mRest(text) {}

  NumberScanner& Read(u16& number) {
    u32 length = 0;
    const u32 value = ReadULong(mRest, &length);
    if (Take(length)) number = static_cast<u16>(value);
    return *this;
  }
  NumberScanner& ReadYear(i32& year, bool isNegative) {
    u32 length = 0;
    const i32 value = ReadLong(mRest, &length);
    // Negated as an unsigned number, for which the smallest value is no overflow.
    if (Take(length)) year = FullYear(isNegative ? static_cast<i32>(0u - value) : value);
    return *this;
  }

 private:
  bool Take(u32 length) {
    mRest.remove_prefix(length);
    if (length == 0 || mRest.empty()) {
      // Without a number here the whole rest is dropped, so that later reads find nothing. From
      // "12:x:30" only the 12 is taken.
      mRest = {};
    } else {
      mRest.remove_prefix(1);
    }
    return length != 0;
  }

  std::string_view mRest;
};

void ReadParts(std::string_view text, OBL_CalendarDate& date) {
  // A minus in front of the text is applied to the year, wherever the order puts that.
  const bool isNegative = text.starts_with('-');
  if (isNegative) text.remove_prefix(1);
  NumberScanner scanner(text);
  switch (CurrentDateSettings->order) {
    case FBL_DateSettings::kMonthDayYear:
      scanner.Read(date.month).Read(date.day).ReadYear(date.year, isNegative);
      break;
    case FBL_DateSettings::kDayMonthYear:
      scanner.Read(date.day).Read(date.month).ReadYear(date.year, isNegative);
      break;
    case FBL_DateSettings::kYearMonthDay:
      scanner.ReadYear(date.year, isNegative).Read(date.month).Read(date.day);
      break;
  }
}

void ReadParts(std::string_view text, OBL_ClockTime& time) {
  NumberScanner(text).Read(time.hour).Read(time.minute).Read(time.second);
}

void Unpack(const void* value, OBL_CalendarDate& date) {
  const i32 packed = Load<i32>(value);
  date = {DateYear(packed), static_cast<u16>(DateMonth(packed)), static_cast<u16>(DateDay(packed))};
}

void Unpack(const void* value, OBL_ClockTime& time) {
  const u32 packed = Load<u32>(value);
  time = {static_cast<u16>(TimeHour(packed)), static_cast<u16>(TimeMinute(packed)),
          static_cast<u16>(TimeSecond(packed))};
}

u8 GetFieldType(OBL_Item& argument) {
  // 0 sends everything that is no field to the reading of texts.
  if (argument.GetItemClass() != OBL_Item::kField) return 0;
  return static_cast<OBL_Item_Field&>(argument).GetField().GetTypeCode();
}

// These return false for NULL.

template <class Parts>
bool ReadField(OBL_Item& argument, RecID record, u32 offset, Parts& parts) {
  // The cast relies on the caller having found a field type before; a null pointer is a NULL
  // value.
  const u8* const value = static_cast<OBL_Item_Field&>(argument).ReadValue(record);
  if (value) Unpack(value + offset, parts);
  return value != nullptr;
}

template <class Parts>
bool ReadText(OBL_Item& argument, RecID record, Parts& parts) {
  char text[24];  // no date needs more
  const char* const end = argument.GetString(record, text, sizeof text);
  if (!argument.IsNull()) ReadParts({text, static_cast<size_t>(end - text)}, parts);
  return !argument.IsNull();
}

bool Read(OBL_Item& argument, RecID record, OBL_CalendarDate& date) {
  switch (GetFieldType(argument)) {
    case kTypeDate:
      return ReadField(argument, record, 0, date);
    case kTypeDateTime:
      // A date with time holds the time in its first 4 bytes and the date behind them.
      return ReadField(argument, record, 4, date);
    case kTypeTime:
      // A time has no date in it, which counts as NULL; so does a date that is asked for its time.
      return false;
    default:
      return ReadText(argument, record, date);
  }
}

bool Read(OBL_Item& argument, RecID record, OBL_ClockTime& time) {
  switch (GetFieldType(argument)) {
    case kTypeTime:
    case kTypeDateTime:
      return ReadField(argument, record, 0, time);
    case kTypeDate:
      return false;
    default:
      return ReadText(argument, record, time);
  }
}

}  // namespace

// ---- Dates

i32 YearOf(const OBL_CalendarDate& date) {
  return date.year;
}

i32 QuarterOf(const OBL_CalendarDate& date) {
  // Months 1 to 3 give 1 and 10 to 12 give 4; month 0 gives 0.
  return (date.month + 2) / 3;
}

i32 MonthOf(const OBL_CalendarDate& date) {
  return date.month;
}

i32 DayOfMonth(const OBL_CalendarDate& date) {
  return date.day;
}

i32 DayOfYear(const OBL_CalendarDate& date) {
  return static_cast<u16>(CalcDayNumber(date) - CalcDayNumber({date.year, 1, 1}) + 1);
}

i32 DayOfWeek(const OBL_CalendarDate& date) {
  // From 1 for Sunday, while WeekDay counts from 0 for Monday: 1 January 2000, a Saturday, gives 7
  // here and 5 there.
  return CalcWeekday(CalcDayNumber(date), true) + 1;
}

i32 WeekDay(const OBL_CalendarDate& date) {
  return CalcWeekday(CalcDayNumber(date), false);
}

i32 DayNumber(const OBL_CalendarDate& date) {
  return CalcDayNumber(date);
}

OBL_Item_Func_OfDate::OBL_Item_Func_OfDate(OBL_ItemList arguments, OBL_DateFunction function)
    : OBL_Item_Func_DateTime(std::move(arguments)), mFunction(function) {}

i32 OBL_Item_Func_OfDate::GetLong(RecID record) {
  OBL_CalendarDate date;
  mIsNull = !Read(GetArgument(0), record, date);
  return mIsNull ? 0 : mFunction(date);
}

i32 OBL_Item_Func_Week::GetLong(RecID record) {
  OBL_CalendarDate date;
  mIsNull = !Read(GetArgument(0), record, date);
  if (mIsNull) return 0;
  // Weeks begin on Sunday unless a second argument other than 0 is given.
  const bool isSundayFirst = GetArgumentCount() < 2 || Ask<i32>(1, record) == 0;
  if (mIsNull) return 0;

  const i32 newYear = CalcDayNumber({date.year, 1, 1});
  const i32 newYearsPlace = CalcWeekday(newYear, isSundayFirst);
  // Week 1 is the first with at least four days in the year; days before it are in week 0. With
  // Sunday first, 1 January 2000 has place 6 and is in week 0, and week 1 starts on the 2nd. Days
  // at the end of December stay in their own year, up to week 53.
  const bool isInWeek1 = newYearsPlace < 4;
  if (!isInWeek1 && date.month == 1 && date.day <= 7 - newYearsPlace) return 0;
  const i32 start = newYear - newYearsPlace + (isInWeek1 ? 0 : 7);
  return (CalcDayNumber(date) - start) / 7 + 1;
}

// ---- Times

i32 HourOf(const OBL_ClockTime& time) {
  return time.hour;
}

i32 MinuteOf(const OBL_ClockTime& time) {
  return time.minute;
}

i32 SecondOf(const OBL_ClockTime& time) {
  return time.second;
}

i32 SecondOfDay(const OBL_ClockTime& time) {
  return time.hour * 3600 + time.minute * 60 + time.second;
}

OBL_Item_Func_OfTime::OBL_Item_Func_OfTime(OBL_ItemList arguments, OBL_TimeFunction function)
    : OBL_Item_Func_DateTime(std::move(arguments)), mFunction(function) {}

i32 OBL_Item_Func_OfTime::GetLong(RecID record) {
  OBL_ClockTime time;
  mIsNull = !Read(GetArgument(0), record, time);
  return mIsNull ? 0 : mFunction(time);
}

// ---- Periods

namespace {

u32 PeriodToMonths(u32 period) {
  if (period == 0) return 0;
  u32 year = period / 100;
  if (year < 100) year += year < 70 ? 2000 : 1900;
  // Months are counted from 0 here, so that division and remainder work on the way back: 9912
  // becomes 1999 * 12 + 11 = 23999.
  return year * 12 + period % 100 - 1;
}

u32 MonthsToPeriod(u32 months) {
  if (months == 0) return 0;
  u32 year = months / 12;
  if (year < 100) year += year < 70 ? 2000 : 1900;
  return year * 100 + months % 12 + 1;
}

}  // namespace

i32 AddToPeriod(i32 period, i32 months) {
  // A negative number of months wraps round in unsigned arithmetic and so subtracts: 200001 and -1
  // give 24000 - 1 = 23999, which is 199912.
  const u32 sum = PeriodToMonths(static_cast<u32>(period)) + static_cast<u32>(months);
  return static_cast<i32>(MonthsToPeriod(sum));
}

i32 MonthsBetween(i32 period, i32 earlier) {
  // Negative when `period` is the earlier one; 200002 and 199912 give 2.
  return static_cast<i32>(PeriodToMonths(static_cast<u32>(period)) -
                          PeriodToMonths(static_cast<u32>(earlier)));
}

OBL_Item_Func_Period::OBL_Item_Func_Period(OBL_ItemList arguments, OBL_PeriodFunction function)
    : OBL_Item_Func_Int(std::move(arguments)), mFunction(function) {}

i32 OBL_Item_Func_Period::GetLong(RecID record) {
  const i32 period = Ask<i32>(0, record);
  // Period 0 gives 0, not NULL, and the second argument isn't read.
  if (mIsNull || period == 0) return 0;
  const i32 other = Ask<i32>(1, record);
  return mIsNull ? 0 : mFunction(period, other);
}

// ---- Numbers as texts

namespace {

constexpr u32 kLongestDate = 11;  // of the year 10000
constexpr u32 kLongestTime = 17;  // a sign and ten digits for the hours

FBL_String FromDays(OBL_TextCall& call) {
  // A number outside the calendar gives a date of zeros, which is printed like any other.
  const OBL_CalendarDate date = DateFromDayNumber(static_cast<i32>(call.LLong(0)));
  const FBL_DateSettings& settings = *CurrentDateSettings;
  const char separator = settings.dateSeparator;
  char text[24];
  if (settings.order == FBL_DateSettings::kYearMonthDay) {
    std::snprintf(text, sizeof text, "%.4d%c%.2u%c%.2u", date.year, separator, date.month,
                  separator, date.day);
  } else {
    const bool isMonthFirst = settings.order == FBL_DateSettings::kMonthDayYear;
    std::snprintf(text, sizeof text, "%.2u%c%.2u%c%.4d", isMonthFirst ? date.month : date.day,
                  separator, isMonthFirst ? date.day : date.month, separator, date.year);
  }
  return text;
}

FBL_String SecToTime(OBL_TextCall& call) {
  const i64 value = call.LLong(0);
  // The magnitude is taken unsigned because the smallest i64 has no positive counterpart.
  const u64 seconds = value < 0 ? 0 - static_cast<u64>(value) : static_cast<u64>(value);
  char text[24];
  // Hours aren't cut at a day: 90000 gives "25:00:00", and -3661 gives "-01:01:01".
  std::snprintf(text, sizeof text, "%s%02u:%02u:%02u", value < 0 ? "-" : "",
                static_cast<u32>(seconds / 3600), static_cast<u32>(seconds % 3600 / 60),
                static_cast<u32>(seconds % 60));
  return text;
}

}  // namespace

const OBL_TextFunction kFromDays{FromDays, [](OBL_TextLengths&) -> u64 { return kLongestDate; }};
const OBL_TextFunction kSecToTime{SecToTime, [](OBL_TextLengths&) -> u64 { return kLongestTime; }};
