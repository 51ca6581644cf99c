/*
 * Cuts a text into words, sorts them by bytes so that equal ones meet and can be dropped, then
 * sorts again if the language has an order of its own.
 */
#include "db/kernel/field/word_list.h"

#include <algorithm>

#include "platform/ascii.h"

namespace {

constexpr size_t kMaxWord = 255;

}  // namespace

FBL_WordList::FBL_WordList(std::string_view text, const FBL_Language& language) {
  for (auto scan = text.begin();;) {
    const auto start = std::find_if(scan, text.end(), platform::IsLetterOrDigit);
    if (start == text.end()) break;
    scan = std::find_if_not(start, text.end(), platform::IsLetterOrDigit);
    // A run of 300 characters gives one word of 255; the other 45 are skipped.
    mWords.push_back(std::string_view(start, scan).substr(0, kMaxWord));
  }
  std::sort(mWords.begin(), mWords.end());
  mWords.erase(std::unique(mWords.begin(), mWords.end()), mWords.end());
  if (language.IsBinary()) return;  // then the words are in order
  std::sort(mWords.begin(), mWords.end(), [&language](std::string_view a, std::string_view b) {
    return language.Compare(a, b) < 0;
  });
}
