// YDate, YTime and YDateTime. Parts of a date or time are cut to the width that they have in the
// packed value; nothing checks that there is such a day or hour.
#include <array>
#include <iterator>

#include "db/binding/script/typed_field.h"
#include "db/kernel/base/value_text.h"

namespace {

using Parts = std::array<i32, 3>;

// Splits a packed date into year, month and day and joins them again. The slots 0, 1 and 2 are the
// part numbers that the properties below use, so Split and Join must agree on their order.
// TimeWord has the same members, which lets the templates take either one.
struct DateWord {
  static Parts Split(u32 word) {
    const i32 date = static_cast<i32>(word);
    return {DateYear(date), static_cast<i32>(DateMonth(date)), static_cast<i32>(DateDay(date))};
  }
  static u32 Join(const Parts& parts) {
    return static_cast<u32>(
        PackDate(parts[0], static_cast<u32>(parts[1]), static_cast<u32>(parts[2])));
  }
  static constexpr u32 kPlace = 32;  // in a DateTime
};

struct TimeWord {
  static Parts Split(u32 time) {
    // The cast keeps the hour between 0 and 65535, so it never reads as negative.
    return {static_cast<u16>(TimeHour(time)), static_cast<i32>(TimeMinute(time)),
            static_cast<i32>(TimeSecond(time))};
  }
  static u32 Join(const Parts& parts) {
    // The hour is cut to 16 bits before packing: 65536 becomes 0 and -1 becomes 65535.
    return PackTime(static_cast<u16>(parts[0]), static_cast<u32>(parts[1]),
                    static_cast<u32>(parts[2]));
  }
  // The time fills the low 32 bits of a DateTime and the date the high 32, so the two words share
  // no bit.
  static constexpr u32 kPlace = 0;
};

template <class Word, class Kit>
Parts GetParts(const Kit& field) {
  if constexpr (std::is_same_v<Kit, YDK_DateTime>) {
    // For a date the shift by 32 brings the high half down. For a time the shift is 0, and the
    // cast to u32 drops the date above it.
    return Word::Split(static_cast<u32>(field.GetValue() >> Word::kPlace));
  } else {
    return Word::Split(static_cast<u32>(field.GetValue()));
  }
}

template <class Word, class Kit>
void SetParts(Kit& field, const Parts& parts) {
  // Setting one half of a DateTime must not disturb the other. For a date the mask is
  // 0x00000000FFFFFFFF, which keeps the time; for a time it is 0xFFFFFFFF00000000, which keeps the
  // date.
  const u32 word = Word::Join(parts);
  if constexpr (std::is_same_v<Kit, YDK_DateTime>) {
    const u64 other = field.GetValue() & ~(u64{0xFFFFFFFF} << Word::kPlace);
    // The word is widened to u64 before the shift, because shifting a 32-bit value by 32 is
    // undefined.
    field.SetValue(other | u64{word} << Word::kPlace);
  } else {
    field.SetValue(static_cast<NumberOf<Kit>>(word));
  }
}

// Type, part and trace text are template arguments, so each property gets a plain function of its
// own that needs no further data when the host calls it.
template <class Kit, class Word, u32 part, TraceText trace>
i32 GetPart(HostObject* instance) {
  return Plain<Kit>(trace.text, instance, [](Kit& field) { return GetParts<Word>(field)[part]; });
}

template <class Kit, class Word, u32 part, TraceText trace>
void SetPart(HostObject* instance, u32, i32 value) {
  Plain<Kit>(trace.text, instance, [value](Kit& field) {
    // The word is stored whole, so the other two parts are read first and written back. Setting
    // Month to 4 on 2024-03-15 turns {2024, 3, 15} into {2024, 4, 15}.
    Parts parts = GetParts<Word>(field);
    parts[part] = value;
    SetParts<Word>(field, parts);
  });
}

// Getter and setter are made from the same Kit, Word and part, so they can't end up on different
// parts. Only their trace texts differ.
template <class Kit, class Word, u32 part, TraceText getTrace, TraceText setTrace>
PluginPropertyRecord PartProperty(const char* name) {
  return Property(name, "Integer", GetPart<Kit, Word, part, getTrace>,
                  SetPart<Kit, Word, part, setTrace>);
}

// Replaces all three parts at once without reading the old ones. In a DateTime the other half
// stays, since SetParts masks it.
template <class Kit, class Word, TraceText trace>
void SetAll(HostObject* instance, i32 first, i32 second, i32 third) {
  Plain<Kit>(trace.text, instance, [=](Kit& field) {
    SetParts<Word>(field, {first, second, third});
  });
}

PluginClassRecord& DateClass() {
  using Kit = YDK_Date;
  // Static like the record built from them, which lives on after this function returns.
  static PluginPropertyRecord properties[] = {
      PartProperty<Kit, DateWord, 0, "Year_GetValue...", "Year_SetValue...">("Year"),
      PartProperty<Kit, DateWord, 1, "Month_GetValue...", "Month_SetValue...">("Month"),
      PartProperty<Kit, DateWord, 2, "Day_GetValue...", "Day_SetValue...">("Day"),
  };
  static PluginMethodRecord methods[] = {
      PlainConstructor<"Date", Kit>(),
      FlagsConstructor<"Date", Kit>(),
      {Entry(SetAll<Kit, DateWord, "SetDate...">), nullptr,
       "Set(year as integer, month as integer, day as integer)"},
  };
  static PluginClassRecord record = FieldClass("YDate", properties, methods);
  return record;
}

PluginClassRecord& TimeClass() {
  using Kit = YDK_Time;
  static PluginPropertyRecord properties[] = {
      PartProperty<Kit, TimeWord, 0, "Hour_GetValue...", "Hours_SetValue...">("Hour"),
      PartProperty<Kit, TimeWord, 1, "Minutes_GetValue...", "Minutes_SetValue...">("Minute"),
      PartProperty<Kit, TimeWord, 2, "Seconds_GetValue...", "Seconds_SetValue...">("Second"),
  };
  static PluginMethodRecord methods[] = {
      PlainConstructor<"Time", Kit>(),
      FlagsConstructor<"Time", Kit>(),
      {Entry(SetAll<Kit, TimeWord, "SetTimeValue...">), nullptr,
       "Set(hour as integer, minute as integer, second as integer)"},
  };
  static PluginClassRecord record = FieldClass("YTime", properties, methods);
  return record;
}

// One field type serves both words here: part 0 is the year with DateWord and the hour with
// TimeWord. SetDate and SetTime each write their own half, so a full value takes both calls, in
// either order.
PluginClassRecord& DateTimeClass() {
  using Kit = YDK_DateTime;
  static PluginPropertyRecord properties[] = {
      PartProperty<Kit, DateWord, 0, "DateTime_GetYear...", "DateTime_SetYear...">("Year"),
      PartProperty<Kit, DateWord, 1, "DateTime_GetMonth...", "DateTime_SetMonth...">("Month"),
      PartProperty<Kit, DateWord, 2, "DateTime_GetDay...", "DateTime_SetDay...">("Day"),
      PartProperty<Kit, TimeWord, 0, "DateTime_GetHours...", "DateTime_SetHours...">("Hour"),
      PartProperty<Kit, TimeWord, 1, "DateTime_GetMinutes...", "DateTime_SetMinutes...">("Minute"),
      PartProperty<Kit, TimeWord, 2, "DateTime_GetSeconds...", "DateTime_SetSeconds...">("Second"),
  };
  static PluginMethodRecord methods[] = {
      PlainConstructor<"DateTime", Kit>(),
      FlagsConstructor<"DateTime", Kit>(),
      {Entry(SetAll<Kit, DateWord, "DateTime_SetDate...">), nullptr,
       "SetDate(year as integer, month as integer, day as integer)"},
      {Entry(SetAll<Kit, TimeWord, "DateTime_SetTime...">), nullptr,
       "SetTime(hour as integer, minute as integer, second as integer)"},
  };
  static PluginClassRecord record = FieldClass("YDateTime", properties, methods);
  return record;
}

}  // namespace

std::span<PluginClassRecord* const> DateFieldClasses() {
  // The returned span owns nothing, so the array it points to has to be static.
  static PluginClassRecord* const classes[] = {&DateClass(), &TimeClass(), &DateTimeClass()};
  return classes;
}
