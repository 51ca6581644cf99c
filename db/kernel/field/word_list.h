// The words of a text, for fields that are indexed by words.
#pragma once

#include <string_view>
#include <vector>

#include "db/kernel/base/language.h"

// The different words of a text in the order of a language. A word is a run of ASCII letters and
// digits, cut to the 255 characters that a key can hold. Words that differ in letter case only are
// different ones. They lie in the text, which must stay as it is.
class FBL_WordList {
 public:
  FBL_WordList(std::string_view text, const FBL_Language& language);

  const std::vector<std::string_view>& Words() const { return mWords; }

 private:
  std::vector<std::string_view> mWords;
};
