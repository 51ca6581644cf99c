/*
 * Sets a date field from text, switching off the century pivot when a run of three or more digits
 * shows a long year.
 */
#include "db/sql/text/date_text.h"

#include <algorithm>

#include "db/kernel/base/value_text.h"

namespace {

bool HasLongYear(const std::string& text) {
  int digits = 0;
  return std::any_of(text.begin(), text.end(), [&](char c) {
    digits = c >= '0' && c <= '9' ? digits + 1 : 0;
    return digits > 2;
  });
}

}  // namespace

void SetDateFromText(FBL_BaseField& field, std::string text) {
  // Otherwise c_str() would end at the first zero byte.
  std::replace(text.begin(), text.end(), '\0', ' ');
  if (!HasLongYear(text)) return field.SetFromText(text.c_str());
  FBL_DateSettings settings = field.GetDataBase()->GetDateSettings();
  // Changes a copy; the database keeps its own pivot.
  settings.pivot = 0;
  CurrentDateSettings = &settings;
  u8 value[8] = {};
  ConvertStringToValue(value, field.GetTypeCode(), sizeof value, text.c_str());
  ForgetDateSettings(settings);
  field.SetValue(value);
}
