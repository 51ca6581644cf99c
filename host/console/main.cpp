// kesk: the plug-ins from the command line.

#include <cstdio>
#include <exception>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "host/console/commands.h"

namespace {

struct Command {
  std::string_view name;
  const char* parameters;
  const char* purpose;
  int (*run)(const std::vector<std::string>& arguments);
};

constexpr Command kCommands[] = {
    {"regex", "<pattern> <file or text> [replacement]", "find or replace all matches",
     console::SearchOrReplace},
    {"demo", "", "show the plug-ins at work", console::ShowPluginsAtWork},
};

void PrintUsage(std::FILE* out) {
  std::fprintf(out, "Usage: kesk <command>\n\n");
  for (const Command& command : kCommands) {
    std::string line = std::string(command.name) + " " + command.parameters;
    std::fprintf(out, "  %-46s%s\n", line.c_str(), command.purpose);
  }
}

int Run(const std::vector<std::string>& arguments) {
  if (arguments.empty() || arguments[0] == "--help") {
    PrintUsage(arguments.empty() ? stderr : stdout);
    return arguments.empty() ? 2 : 0;
  }
  for (const Command& command : kCommands) {
    if (command.name != arguments[0]) continue;
    int result = command.run({arguments.begin() + 1, arguments.end()});
    if (result == console::kWrongArguments) PrintUsage(stderr);
    return result;
  }
  std::fprintf(stderr, "kesk: there is no command %s\n", arguments[0].c_str());
  PrintUsage(stderr);
  return console::kWrongArguments;
}

}  // namespace

int main(int count, char** arguments) {
  try {
    return Run({arguments + 1, arguments + count});
  } catch (const std::exception& error) {
    std::fprintf(stderr, "kesk: %s\n", error.what());
    return 1;
  }
}
