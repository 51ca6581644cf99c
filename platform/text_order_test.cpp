/*
 * Tests the text order first on a list sorted by hand, then on thousands of generated texts, where
 * it must be a total order and must support the search for a prefix. The generator has a fixed
 * seed, so each run sees the same texts. The last test swaps the locale profile that the
 * comparisons read, and puts the former one back.
 */
#include "platform/text_order.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "platform/locale_profile.h"

namespace platform {
namespace {

int Compare(std::string_view a, std::string_view b) {
  return CompareText(a.data(), a.size(), b.data(), b.size());
}

bool SameBaseLetters(std::string_view text, std::string_view prefix) {
  return HasSameBaseLetters(text.data(), text.size(), prefix.data(), prefix.size());
}

// Short texts over bytes that share base letters, so that every rule comes into play.
std::vector<std::string> MakeTexts() {
  // The length is given because one of the 18 bytes is a NUL, where the literal would otherwise
  // end.
  constexpr std::string_view kBytes("aA\xE4\xC4\xE6sS\xDF-'e1\xB2 \xFFz\0b", 18);
  std::vector<std::string> texts = {""};
  for (const char a : kBytes) {
    // Together with the empty text, those of one and two bytes make 1 + 18 + 324 = 343.
    texts.push_back({a});
    for (const char b : kBytes) texts.push_back({a, b});
  }
  std::mt19937 random(1);
  for (int i = 0; i < 3000; i++) {
    std::string text(3 + random() % 4, ' ');
    for (char& c : text) c = kBytes[random() % kBytes.size()];
    texts.push_back(text);
  }
  return texts;
}

TEST(TextOrderTest, SortsAsInADictionary) {
  // Two texts use octal escapes, since a hexadecimal one would swallow the b or e after it.
  // "strasse" precedes its spelling with \337 because that letter counts as two s with an accent.
  const std::vector<std::string> sorted = {
      "",          " ",        "#",      "10",           "2",       "a",
      "A",         "\xE1",     "\xC1",   "ab",           "Ab",      "\344b",
      "abc",       "\xE6rial", "a\xFF",  "az",           "coop",    "co-op",
      "Cooper",    "resume",   "Resume", "r\xE9sum\xE9", "resumes", "strasse",
      "stra\337e", "strassen", "Z",      "\x9E"};
  for (std::size_t i = 0; i + 1 < sorted.size(); i++) {
    EXPECT_EQ(Compare(sorted[i], sorted[i + 1]), -1) << sorted[i] << " / " << sorted[i + 1];
  }
}

TEST(TextOrderTest, IsATotalOrder) {
  std::vector<std::string> texts = MakeTexts();
  // Without duplicates, 0 is wrong for any two of the texts.
  std::sort(texts.begin(), texts.end());
  texts.erase(std::unique(texts.begin(), texts.end()), texts.end());
  std::shuffle(texts.begin(), texts.end(), std::mt19937(2));
  std::sort(texts.begin(), texts.end(),
            [](const auto& a, const auto& b) { return Compare(a, b) < 0; });
  // Were the order not transitive, some pair would stand the wrong way round.
  for (std::size_t i = 0; i < texts.size(); i++) {
    EXPECT_EQ(Compare(texts[i], texts[i]), 0);
    // Strides of 1 to 7 take a sample of the pairs.
    for (std::size_t j = i + 1; j < texts.size(); j += 1 + j % 7) {
      ASSERT_EQ(Compare(texts[i], texts[j]), -1) << texts[i] << " / " << texts[j];
      ASSERT_EQ(Compare(texts[j], texts[i]), 1) << texts[j] << " / " << texts[i];
    }
  }
}

TEST(TextOrderTest, ScanningByBaseLettersFindsAllThatBeginWithAText) {
  std::vector<std::string> texts = MakeTexts();
  const auto isBelow = [](const auto& a, const auto& b) { return Compare(a, b) < 0; };
  std::sort(texts.begin(), texts.end(), isBelow);
  for (const std::string prefix : {"", "a", "A", "\xE4", "\xE6", "ae", "s", "ss", "\xDF", "a-", "-",
                                   "1", "\xFF", "sA", "'s"}) {
    const auto begins = [&](const std::string& text) { return text.starts_with(prefix); };
    const auto expected = std::count_if(texts.begin(), texts.end(), begins);
    std::ptrdiff_t found = 0;
    // For "a" the scan passes "A", which lies before "ab" but doesn't begin with "a", so it is
    // walked over and not counted. For "-", which has no base letter, it runs to the end of the
    // list.
    for (auto text = std::lower_bound(texts.begin(), texts.end(), prefix, isBelow);
         text != texts.end() && SameBaseLetters(*text, prefix); ++text) {
      found += begins(*text);
    }
    EXPECT_GT(found, 0) << prefix;
    EXPECT_EQ(found, expected) << prefix;
  }
  EXPECT_FALSE(SameBaseLetters("abd", "abc"));
  EXPECT_FALSE(SameBaseLetters("ab", "abc"));
}

TEST(TextOrderTest, AHostCanSetAnotherOrder) {
  const LocaleProfile english = GetLocaleProfile();
  TextOrder backwards;
  // 'a' gets 158 and 'b' 157, so b comes first.
  for (int i = 0; i < 256; i++) backwards[i] = {.base = static_cast<std::uint8_t>(255 - i)};
  LocaleProfile profile;
  profile.textOrder = &backwards;
  profile.dateOrder = DateOrder::kDayMonthYear;
  SetLocaleProfile(profile);
  EXPECT_EQ(Compare("b", "a"), -1);
  EXPECT_EQ(GetLocaleProfile().dateOrder, DateOrder::kDayMonthYear);
  // The profile points to a local table, so it must be replaced before the test returns.
  SetLocaleProfile(english);
  EXPECT_EQ(Compare("b", "a"), 1);
}

}  // namespace
}  // namespace platform
