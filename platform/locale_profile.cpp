/*
 * Keeps one profile for the whole process; setting it copies into it without a lock.
 */
#include "platform/locale_profile.h"

namespace platform {

namespace {
constinit LocaleProfile currentProfile;
}

const LocaleProfile& GetLocaleProfile() {
  return currentProfile;
}

void SetLocaleProfile(const LocaleProfile& profile) {
  currentProfile = profile;
}

}  // namespace platform
