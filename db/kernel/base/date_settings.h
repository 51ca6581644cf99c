// How dates and times are written as text.
#pragma once

#include "db/kernel/base/integers.h"

struct FBL_DateSettings {
  enum Order : u8 { kMonthDayYear = 0, kDayMonthYear = 1, kYearMonthDay = 2 };

  u8 order = kMonthDayYear;
  char dateSeparator = '/';
  char timeSeparator = ':';
  // A year from 0 to the pivot gets the second century added, one from there to 99 the first.
  // Pivot 0 turns this off.
  u32 firstCentury = 1900;
  u32 secondCentury = 2000;
  u16 pivot = 20;
};

// The settings in force, never null. Whoever converts dates points it at the settings of their own
// database right before, and it stays there; it is shared by the whole process, without a lock.
extern const FBL_DateSettings* CurrentDateSettings;

// The settings made at start-up from the system's locale: databases begin with a copy.
const FBL_DateSettings& DefaultDateSettings();

// Start-up and shut-down of the kernel. Both make the default settings current.
void InitDateSettings();
void FreeDateSettings();

// To be called by the owner of settings before they go: if they are current, the defaults are
// again.
void ForgetDateSettings(const FBL_DateSettings& settings);
