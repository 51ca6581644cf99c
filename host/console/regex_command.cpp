/*
 * Searches a text with a regular expression, or rewrites it when a third argument gives the
 * replacement. SearchOrReplace sets up one RegEx object for both: a replacement prints the whole
 * text, a search prints position and text of each match. The text comes from a file if the second
 * argument names one.
 */
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "host/console/commands.h"
#include "host/host.h"

namespace console {
namespace {

// The content of the file of that name, or the argument itself if there is none.
std::string FileOrText(const std::string& argument) {
  std::error_code ignored;
  if (!std::filesystem::is_regular_file(argument, ignored)) return argument;
  std::ifstream file(argument, std::ios::binary);
  std::string text{std::istreambuf_iterator<char>(file), {}};
  if (!file) throw std::runtime_error("can't read " + argument);
  return text;
}

void Print(std::string_view text) {
  // Written by its length, so that a zero byte in the text doesn't cut it off.
  std::fwrite(text.data(), 1, text.size(), stdout);
}

}  // namespace

int SearchOrReplace(const std::vector<std::string>& arguments) {
  if (arguments.size() < 2 || arguments.size() > 3) return kWrongArguments;
  host::Host host;
  host.Load("KSRegEx350");
  host::Object regEx = host.New("RegEx");
  regEx.Set("SearchPattern", arguments[0]);
  host::Object options = regEx.Get("Options").AsObject();
  options.Set("CaseSensitive", true);
  host::String text(FileOrText(arguments[1]));

  if (arguments.size() == 3) {
    regEx.Set("ReplacementPattern", arguments[2]);
    options.Set("ReplaceAllMatches", true);
    Print(regEx.Call("Replace", text).AsSharedString().Text());
    Print("\n");
    return 0;
  }

  // After an empty match the search would stand still.
  options.Set("MatchEmpty", false);
  bool found = false;
  // The first search gets the text; those without an argument go on behind the last match, until
  // the result is nil.
  for (host::Object match = regEx.Call("Search", text).AsObject(); !match.IsNil();
       match = regEx.Call("Search").AsObject()) {
    found = true;
    Print(std::to_string(match.Call("SubExpressionStart", 0).AsInteger()) + ": ");
    Print(match.Call("SubExpressionString", 0).AsSharedString().Text());
    Print("\n");
  }
  // As with grep, 1 means that nothing matched.
  return found ? 0 : 1;
}

}  // namespace console
