// The speed of the database's regular expressions beside PCRE's interpreter, over 1 MB of text.
#include <pcre.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <string>

#include "db/regex/regex_pattern.h"

namespace {

constexpr int kRuns = 7;
// Cuts the text of 1,000,000 bytes into 25,000 values.
constexpr int kValueSize = 40;

// The shortest of several runs, in milliseconds.
template <class Action>
double Time(Action action) {
  // Starts at the largest double so that the first run always replaces it. The minimum is the run
  // that other work on the machine disturbed least.
  double best = std::numeric_limits<double>::max();
  for (int i = 0; i < kRuns; ++i) {
    const auto start = std::chrono::steady_clock::now();
    action();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

std::string Text() {
  static constexpr const char* kWords[] = {
      "the",     "order",  "of",      "Lisbon", "invoice", "paid", "and",     "customer",
      "street",  "within", "morning", "a",      "parcel",  "to",   "green",   "singing",
      "harbour", "Monday", "letter",  "return", "never",   "is",   "address", "warehouse"};
  std::string text;
  // The fixed seed and the wrap-around of unsigned arithmetic give the same text on each run, so
  // counts and times can be compared.
  unsigned random = 1;
  while (text.size() < 1'000'000) {
    random = random * 1103515245 + 12345;
    // Uses the upper bits, as the low ones of such a generator repeat after a short period.
    const unsigned draw = random >> 16;
    // Numbers and mail addresses are strewn in so that the patterns with digits and "@" find
    // something. A draw of 0 ends up here too.
    if (draw % 29 == 0) {
      text += "no. " + std::to_string(draw) + ", ";
    } else if (draw % 211 == 0) {
      text += "anna" + std::to_string(draw) + "@example.com ";
    } else {
      text += kWords[draw % std::size(kWords)];
      // About one word in 13 ends a line, which gives "^" and "$" places to match inside the text.
      text += draw % 13 == 0 ? '\n' : ' ';
    }
  }
  return text;
}

// Answers how many matches there are, so that both engines can be seen to do the same work.
int CountWithPcre(const pcre* code, const pcre_extra* study, const std::string& text) {
  int count = 0;
  // PCRE keeps the last third for itself, which leaves room for 20 pairs: the whole match and 19
  // groups.
  int offsets[60];
  int at = 0;
  const int size = static_cast<int>(text.size());
  // The end of the text is a valid start too, since an empty match may lie there.
  while (at <= size && pcre_exec(code, study, text.data(), size, at, 0, offsets, 60) >= 0) {
    ++count;
    // Goes on at the end of the match, but at least one byte after its start: a match from 5 to 9
    // continues at 9, an empty one at 5 continues at 6. Without that an empty match would be found
    // for ever.
    at = std::max(offsets[1], offsets[0] + 1);
  }
  return count;
}

int CountWithRegex(RegexPattern* pattern, const std::string& text, RegexRegisters& registers) {
  int count = 0;
  int at = 0;
  const int size = static_cast<int>(text.size());
  while (at <= size && SearchRegex(pattern, text.data(), size, at, size - at, &registers) >= 0) {
    ++count;
    // The same step as for PCRE, or the two counts would differ for reasons that lie outside the
    // engines.
    at = std::max(registers.ends[0], registers.starts[0] + 1);
  }
  return count;
}

// What a search over a field does: one short value after the other.
int CountValuesWithPcre(const pcre* code, const pcre_extra* study, const std::string& text) {
  int count = 0;
  // Each value is a subject of its own: "^" matches at its start and no match runs into the next
  // one. A rest shorter than 40 bytes is left out.
  for (std::size_t at = 0; at + kValueSize <= text.size(); at += kValueSize) {
    // Without room for offsets PCRE answers 0 for a match, hence the comparison with >= 0.
    count += pcre_exec(code, study, &text[at], kValueSize, 0, 0, nullptr, 0) >= 0;
  }
  return count;
}

int CountValuesWithRegex(RegexPattern* pattern, const std::string& text) {
  int count = 0;
  for (std::size_t at = 0; at + kValueSize <= text.size(); at += kValueSize) {
    count += SearchRegex(pattern, &text[at], kValueSize, 0, kValueSize, nullptr) >= 0;
  }
  return count;
}

}  // namespace

int main() {
  std::uint8_t upper[256];
  // Only the ASCII letters change, such as 'a' (97) to 'A' (65); other bytes map to themselves.
  for (int c = 0; c < 256; ++c) upper[c] = c >= 'a' && c <= 'z' ? c - 32 : c;
  SetRegexCaseTable(upper);
  const std::string text = Text();
  RegexRegisters registers{};
  bool same = true;
  std::printf("%-28s  %-27s  %s\n", "", "all matches in 1 MB", "25,000 values of 40 bytes");
  std::printf("%-28s  %9s %9s %6s  %9s %9s %6s\n", "pattern", "PCRE ms", "ours ms", "speed",
              "PCRE ms", "ours ms", "speed");
  for (const std::string source : {"warehouse",
                                   "(?i)WAREHOUSE",
                                   "zebra",
                                   "(?i)zebra",
                                   "[a-z]+ing",
                                   "[0-9]+",
                                   "\\d{3,5},",
                                   "\\w+@\\w+\\.com",
                                   "[a-z]+[0-9]+@",
                                   "(customer|harbour|street)",
                                   "(?:paid|green) (?:and|to)",
                                   "(a|e|i|o|u)[a-z]*ss",
                                   "^the .*",
                                   "^.*Lisbon$",
                                   ".*Lisbon",
                                   "no\\. .*?,",
                                   "\\bis\\b",
                                   "\\b[A-Z][a-z]+ [a-z]+\\b",
                                   "(\\w+) \\1",
                                   "(?:[a-z]+ )+paid",
                                   "(?:ab|[a-z])+[0-9]",
                                   "harbour(?= to)",
                                   "Monday(?! the)",
                                   "[^ ]+ [^ ]+ [^ ]+ paid",
                                   "paid$",
                                   "e.{3}r"}) {
    const char* error;
    int offset;
    // PCRE_MULTILINE lets "^" and "$" match at line breaks too. Without it "^the .*" could match
    // only at the start of the text.
    pcre* code = pcre_compile(source.c_str(), PCRE_MULTILINE, &error, &offset, nullptr);
    // No option asks for just-in-time compilation, so the interpreter is what gets timed.
    pcre_extra* study = pcre_study(code, 0, &error);
    const RegexPatternPtr pattern = NewRegexPattern(false);
    if (CompileRegexPattern(source.data(), static_cast<int>(source.size()), pattern.get()))
      return 1;
    int theirs = 0;
    int ours = 0;
    // Called after each pair of timings, when both counts have been set by their last run. 12 ms
    // against 4 ms prints a speed of 3.00, so above 1 means that PCRE is slower.
    const auto report = [&](double theirTime, double ourTime) {
      std::printf("  %9.2f %9.2f %6.2f%s", theirTime, ourTime, theirTime / ourTime,
                  ours == theirs ? "" : " DIFFERENT");
      same = same && ours == theirs;
    };
    std::printf("%-28s", source.c_str());
    double theirTime = Time([&] { theirs = CountWithPcre(code, study, text); });
    double ourTime = Time([&] { ours = CountWithRegex(pattern.get(), text, registers); });
    report(theirTime, ourTime);
    theirTime = Time([&] { theirs = CountValuesWithPcre(code, study, text); });
    ourTime = Time([&] { ours = CountValuesWithRegex(pattern.get(), text); });
    report(theirTime, ourTime);
    std::printf("\n");
    pcre_free_study(study);
    pcre_free(code);
  }
  // All patterns share these arrays, so they are freed once, after the last search.
  std::free(registers.starts);
  std::free(registers.ends);
  // A single difference in the counts makes the whole run fail.
  return same ? 0 : 1;
}
