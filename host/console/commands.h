// The commands of kesk. Each returns the program's exit code.
#pragma once

#include <string>
#include <vector>

namespace console {

constexpr int kWrongArguments = 2;  // makes the program explain itself

// regex_command.cpp
int SearchOrReplace(const std::vector<std::string>& arguments);

// demo_command.cpp
int ShowPluginsAtWork(const std::vector<std::string>& arguments);

}  // namespace console
