// What a database stores of its password.
#pragma once

#include "db/kernel/base/integers.h"

struct FBL_PasswordHash {
  u32 words[2] = {0, 0};  // 31 bits each

  FBL_PasswordHash() = default;  // no password

  // Spaces and tabs don't count: a text of nothing else, as null, is no password.
  explicit FBL_PasswordHash(const char* text);

  friend bool operator==(const FBL_PasswordHash&, const FBL_PasswordHash&) = default;
};
