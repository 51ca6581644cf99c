// The functions of formulas over dates, times, day numbers and months. Nothing is checked against
// the calendar: a month of 13 or an hour of 99 is computed with like any other.
//
// Day numbers count from 0001-01-01, which is 366; 1970-01-01 is 719528. Where a day number is
// computed, years up to 69 mean 2000 to 2069 and those up to 199 are 1970 to 2099.
#pragma once

#include "db/sql/formula/function_item.h"
#include "db/sql/formula/text_function_item.h"

struct OBL_CalendarDate {
  i32 year = 0;
  u16 month = 0;
  u16 day = 0;
};

struct OBL_ClockTime {
  u16 hour = 0;
  u16 minute = 0;
  u16 second = 0;
};

// ---- What can be asked of a date

using OBL_DateFunction = i32 (*)(const OBL_CalendarDate& date);
i32 YearOf(const OBL_CalendarDate& date);
i32 QuarterOf(const OBL_CalendarDate& date);
i32 MonthOf(const OBL_CalendarDate& date);
i32 DayOfMonth(const OBL_CalendarDate& date);
i32 DayOfYear(const OBL_CalendarDate& date);
i32 DayOfWeek(const OBL_CalendarDate& date);  // 1 Sunday to 7 Saturday
i32 WeekDay(const OBL_CalendarDate& date);    // 0 Monday to 6 Sunday
i32 DayNumber(const OBL_CalendarDate& date);

// Of a Date or DateTime field this is its value; a Time field has no date, which is NULL. Anything
// else is read as a text, in the order of the current date settings; numbers that aren't there
// are 0.
class OBL_Item_Func_OfDate : public OBL_Item_Func_DateTime {
 public:
  OBL_Item_Func_OfDate(OBL_ItemList arguments, OBL_DateFunction function);
  i32 GetLong(RecID record) override;

 private:
  OBL_DateFunction mFunction;
};

// WEEK(date [, mode]): the week of the year. Weeks begin on Sunday for mode 0, which is the
// default, else on Monday. Week 1 is the first with at least four days; the days before it are in
// week 0.
class OBL_Item_Func_Week : public OBL_Item_Func_DateTime {
 public:
  using OBL_Item_Func_DateTime::OBL_Item_Func_DateTime;
  i32 GetLong(RecID record) override;
};

// ---- What can be asked of a time

using OBL_TimeFunction = i32 (*)(const OBL_ClockTime& time);
i32 HourOf(const OBL_ClockTime& time);
i32 MinuteOf(const OBL_ClockTime& time);
i32 SecondOf(const OBL_ClockTime& time);
i32 SecondOfDay(const OBL_ClockTime& time);

// Of a Time or DateTime field this is its value; a Date field has no time, which is NULL. Anything
// else is read as a text of three numbers.
class OBL_Item_Func_OfTime : public OBL_Item_Func_DateTime {
 public:
  OBL_Item_Func_OfTime(OBL_ItemList arguments, OBL_TimeFunction function);
  i32 GetLong(RecID record) override;

 private:
  OBL_TimeFunction mFunction;
};

// ---- Periods: months written as YYYYMM or YYMM, where YY means 1970 to 2069

using OBL_PeriodFunction = i32 (*)(i32 period, i32 other);
i32 AddToPeriod(i32 period, i32 months);
i32 MonthsBetween(i32 period, i32 earlier);

// 0 for a period of 0, whatever the second argument is.
class OBL_Item_Func_Period : public OBL_Item_Func_Int {
 public:
  OBL_Item_Func_Period(OBL_ItemList arguments, OBL_PeriodFunction function);
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override { return GetLong(record); }

 private:
  OBL_PeriodFunction mFunction;
};

// ---- Numbers as texts

extern const OBL_TextFunction kFromDays;   // a day number as a date, by the current date settings
extern const OBL_TextFunction kSecToTime;  // [-]hh:mm:ss, with as many hours as there are
