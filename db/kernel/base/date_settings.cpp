/*
 * Keeps the default date settings and the pointer to those in force, which starts at the defaults
 * and returns to them whenever its target is about to go.
 */
#include "db/kernel/base/date_settings.h"

#include "platform/locale_profile.h"

namespace {

FBL_DateSettings sDefaultSettings;

}  // namespace

const FBL_DateSettings* CurrentDateSettings = &sDefaultSettings;

const FBL_DateSettings& DefaultDateSettings() {
  return sDefaultSettings;
}

void InitDateSettings() {
  const platform::LocaleProfile& profile = platform::GetLocaleProfile();
  // Starting afresh gives the centuries and the pivot, which the profile doesn't set, their
  // built-in values.
  sDefaultSettings = FBL_DateSettings();
  sDefaultSettings.order = static_cast<u8>(profile.dateOrder);
  sDefaultSettings.dateSeparator = profile.dateSeparator;
  sDefaultSettings.timeSeparator = profile.timeSeparator;
  CurrentDateSettings = &sDefaultSettings;
}

void FreeDateSettings() {
  CurrentDateSettings = &sDefaultSettings;
}

void ForgetDateSettings(const FBL_DateSettings& settings) {
  if (CurrentDateSettings == &settings) CurrentDateSettings = &sDefaultSettings;
}
