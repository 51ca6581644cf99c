// The speed of searching and replacing through the plug-in, beside a bare call of PCRE.
#include <pcre.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <string>

#include "host/host.h"

namespace {

constexpr std::size_t kMegabyte = 1'000'000;

// The shortest of several runs, in milliseconds.
template <class Action>
double Time(int runs, Action action) {
  // Starts at the greatest double, so the first run always replaces it.
  double best = std::numeric_limits<double>::max();
  for (int i = 0; i < runs; ++i) {
    const auto start = std::chrono::steady_clock::now();
    action();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

std::string Lines(std::size_t size) {
  std::string text;
  while (text.size() < size) {
    // The size so far goes into each line as a number, which makes the lines differ.
    text += "The quick brown fox jumps over the lazy dog, then it zooms away for " +
            std::to_string(text.size()) + " days\n";
  }
  // Cuts the last line, so the text has exactly the size asked for.
  text.resize(size);
  return text;
}

// Compiling and studying the pattern stay outside the clock; only pcre_exec is timed. It returns a
// negative number when nothing matches, so the caller tests for more than 0.
int BareSearch(const char* pattern, const std::string& text, double& time) {
  const char* error;
  int offsets[150];
  int found = 0;
  pcre* code = pcre_compile(pattern, PCRE_CASELESS | PCRE_MULTILINE, &error, &offsets[0], nullptr);
  pcre_extra* studyData = pcre_study(code, 0, &error);
  time = Time(7, [&] {
    found = pcre_exec(code, studyData, text.data(), text.size(), 0, 0, offsets, std::size(offsets));
  });
  pcre_free_study(studyData);
  pcre_free(code);
  return found;
}

void SearchMegabyte(host::Host& host) {
  const std::string text = Lines(kMegabyte);
  // Made once, so that turning the text into a host value is not timed.
  const host::Value target = text;
  std::printf("%-24s %9s %9s %7s\n", "search in 1 MB", "PCRE ms", "plug-in", "ratio");
  for (const char* pattern : {"zebra", "\\bzoo\\b", "[0-9]+ nights", "^zoo", ".*zoo$", "^.*zebra",
                              "days$x", "(fox|dog)s", "o.{3}x$", ".+zebra", "^the.*dog$"}) {
    const host::Object regEx = host.New("RegEx");
    regEx.Set("SearchPattern", pattern);
    bool found = false;
    const double plugin = Time(7, [&] { found = !regEx.Call("Search", target).IsNil(); });
    double bare = 0;
    // This call also fills in bare, which the ratio below needs.
    const bool same = (BareSearch(pattern, text, bare) > 0) == found;
    std::printf("%-24s %9.2f %9.2f %7.2f%s\n", pattern, bare, plugin, plugin / bare,
                same ? "" : "  (other result)");
  }
}

void ReplaceAll(host::Host& host) {
  std::printf("\n%-24s %9s\n", "replace all", "ms");
  for (const char* pattern : {"#", "\\b#|x", "^#"}) {
    // Twice the matches in twice the text: a time that more than doubles shows a cost that grows
    // faster than the input.
    for (std::size_t matches : {50'000, 100'000}) {
      std::string text;
      // Each line has 100 bytes with one # at its start, so 50,000 lines make 5 MB.
      for (std::size_t i = 0; i < matches; ++i) text += "#" + std::string(98, 'a') + "\n";
      const host::Object regEx = host.New("RegEx");
      regEx.Set("SearchPattern", pattern);
      // Puts two characters around each match, so 50,000 matches add 100,000 bytes. The second
      // pattern adds none: a # after a line break has no word boundary before it, and the text has
      // no x.
      regEx.Set("ReplacementPattern", "<$&>");
      regEx.Get("Options").AsObject().Set("ReplaceAllMatches", true);
      const host::Value target = text;
      std::size_t size = 0;
      const double time =
          Time(3, [&] { size = regEx.Call("Replace", target).AsSharedString().Text().size(); });
      std::printf("%-7s %3zu MB, %6zu new bytes %9.1f\n", pattern, text.size() / kMegabyte,
                  size - text.size(), time);
    }
  }
}

}  // namespace

int main() {
  host::Host host;
  // Must come before the benchmarks, which ask the host for RegEx objects.
  host.Load("KSRegEx350");
  SearchMegabyte(host);
  ReplaceAll(host);
}
