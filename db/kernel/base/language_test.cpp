#include "db/kernel/base/language.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

class LanguageTest : public testing::Test {
 protected:
  void SetUp() override { InitLanguages(); }
  void TearDown() override { TermLanguages(); }
};

TEST_F(LanguageTest, UnknownNamesBecomeAscii) {
  FBL_Language* const ascii = GetDefaultLanguage();
  ASSERT_NE(ascii, nullptr);
  EXPECT_EQ(ascii->GetName(), "ASCII");
  for (const char* name : {"", "ASCII", "german", "Klingon"}) {
    EXPECT_EQ(FindOrAddLanguage(name), ascii) << name;
  }
  EXPECT_EQ(FindOrAddLanguage(nullptr), ascii);
}

TEST_F(LanguageTest, KnownNamesAreMadeOnce) {
  FBL_Language* const german = FindOrAddLanguage("German");
  EXPECT_EQ(german->GetName(), "German");
  EXPECT_EQ(FindOrAddLanguage("German"), german);
  EXPECT_NE(FindOrAddLanguage("Dutch"), german);
}

TEST_F(LanguageTest, KnowsLocaleValues) {
  EXPECT_EQ(LookupLanguageIds("English"), 9u);
  EXPECT_EQ(LookupLanguageIds("French Canadian"), (3u << 16) + 0x0C);
  EXPECT_EQ(LookupLanguageIds("Traditional Chinese"), (1u << 16) + 4);
  EXPECT_EQ(LookupLanguageIds("English "), 0u);
}

TEST_F(LanguageTest, AsciiComparesBytes) {
  const FBL_Language& ascii = *GetDefaultLanguage();
  EXPECT_EQ(ascii.Compare("abc", "abcd"), -1);
  EXPECT_EQ(ascii.Compare("b", "abcd"), 1);
  EXPECT_EQ(ascii.Compare("\xE4", "z"), 1);
  EXPECT_EQ(ascii.Compare("", std::string_view()), 0);
}

TEST_F(LanguageTest, EveryLanguageOrdersAlike) {
  const FBL_Language& german = *FindOrAddLanguage("German");
  const FBL_Language& chinese = *FindOrAddLanguage("Traditional Chinese");
  EXPECT_LT(german.Compare("\xE4pfel", "Banane"), 0);
  EXPECT_LT(chinese.Compare("\xE4pfel", "Banane"), 0);
  EXPECT_NE(german.Compare("a", "A"), 0);
}

TEST_F(LanguageTest, PrefixRunHoldsAllTextsThatBeginWithThePrefix) {
  for (const char* name : {"ASCII", "English"}) {
    const FBL_Language& language = *FindOrAddLanguage(name);
    std::vector<std::string> texts = {"ab",
                                      "abc",
                                      "Abc",
                                      "abd",
                                      "aba",
                                      "a",
                                      "\xE1"
                                      "bc",
                                      "abz",
                                      "ab\xFF",
                                      "a-bc",
                                      "ab-c",
                                      "ac",
                                      "ABC",
                                      "b",
                                      "",
                                      "ab\xFFz",
                                      "abzz",
                                      "ab\x01",
                                      "AB",
                                      "ab zzz",
                                      "aab"};
    std::sort(texts.begin(), texts.end(), [&](const std::string& a, const std::string& b) {
      return language.Compare(a, b) < 0;
    });
    for (const std::string prefix : {"ab", "abc", "AB", "a"}) {
      auto text = std::find_if(texts.begin(), texts.end(), [&](const std::string& candidate) {
        return language.Compare(candidate, prefix) >= 0;
      });
      i32 found = 0;
      for (; text != texts.end() && language.InPrefixRun(*text, prefix); ++text) {
        found += text->starts_with(prefix);
      }
      EXPECT_EQ(found, std::count_if(texts.begin(), texts.end(),
                                     [&](const std::string& candidate) {
                                       return candidate.starts_with(prefix);
                                     }))
          << name << " " << prefix;
    }
  }
}

}  // namespace
