#include "host/console/script.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

#include "host/console/compile_errors.h"
#include "host/console/error_line.h"
#include "host/console/terminal_text.h"
#include "host/host.h"

namespace console {
namespace {

constexpr int kMostErrors = 20;  // are shown; finding the line of each takes a while
constexpr int kMostMissingAnswers = 100;

// Lines end with CR, LF, or both together.
Lines SplitLines(std::string_view text) {
  Lines lines;
  while (true) {
    const std::size_t end = std::min(text.find_first_of("\r\n"), text.size());
    lines.emplace_back(text.substr(0, end));
    if (end == text.size()) return lines;
    text.remove_prefix(end + (text.substr(end).starts_with("\r\n") ? 2 : 1));
  }
}

Lines ReadLines(const std::string& path) {
  if (std::filesystem::is_directory(path)) throw std::runtime_error(path + " is a folder.");
  std::ifstream file(path, std::ios::binary);
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  if (!file) throw std::runtime_error(path + " can't be read: " + std::strerror(errno));
  return SplitLines(WithoutByteOrderMark(text));
}

std::string InLine(const std::string& path, int line, const std::string& message) {
  return path + ":" + std::to_string(line + 1) + ": " + message;
}

// In the code page of scripts.
Lines ToSource(const std::string& path, const Lines& lines) {
  Lines source;
  for (const std::string& line : lines) {
    try {
      source.push_back(ToDatabase(line));
    } catch (const std::runtime_error& error) {
      throw std::runtime_error(InLine(path, static_cast<int>(source.size()), error.what()));
    }
  }
  return source;
}

void PrintText(const std::string& text) {
  for (const std::string& line : SplitLines(text)) std::printf("%s\n", ToTerminal(line).c_str());
}

// A script that asks until it likes the answer would never end. KsScript can only end a run in time
// slices, and doesn't tell a pause from the end there once there was an exception. So the whole
// program ends here.
void CountMissingAnswer() {
  static int count = 0;
  if (++count <= kMostMissingAnswers) return;
  std::printf("\n");
  std::fflush(stdout);
  std::fputs("The program asks on and on, but the input has ended.\n", stderr);
  std::exit(1);
}

// At the end of the input the answer is empty.
std::string Ask(const std::string& prompt) {
  while (true) {
    std::printf("%s", ToTerminal(prompt).c_str());
    std::fflush(stdout);
    std::string answer;
    if (!std::getline(std::cin, answer)) CountMissingAnswer();
    if (answer.ends_with('\r')) answer.pop_back();  // the line ended with CR LF
    try {
      return ToDatabase(answer);
    } catch (const std::runtime_error& error) {
      std::printf("%s\n", error.what());
    }
  }
}

std::vector<CompileError> Compile(const host::Object& script, const Lines& source) {
  std::vector<CompileError> errors;
  script.On("CompilerError", [&](const auto& arguments) {
    errors.push_back({arguments[0].AsInteger(), arguments[1].AsInteger()});
    return host::Value();
  });
  std::string text;
  for (const std::string& line : source) text += line + '\n';
  script.Set("Source", text);
  script.Call("Precompile");
  return errors;
}

}  // namespace

bool RunScript(const std::string& path) {
  const Lines lines = ReadLines(path);
  const Lines source = ToSource(path, lines);
  // Whoever ends the program with Ctrl-C has seen all that it printed.
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);

  host::Host host;
  host.Load("KSScript350");
  const host::Object script = host.New("KsScript");
  const std::vector<CompileError> errors = Compile(script, source);
  int lastLine = -1;
  int shown = 0;
  for (const CompileError& error : errors) {
    const int line = FindErrorLine(source, error,
                                   [&](const Lines& changed) { return Compile(script, changed); });
    if (line == std::exchange(lastLine, line)) continue;  // it follows from the first one
    if (++shown > kMostErrors) {
      std::fprintf(stderr, "There are more errors.\n");
      break;
    }
    const std::string meaning = "error " + std::to_string(error.number) + ": " +
                                DescribeCompileError(error.number) + "\n  " + lines[line];
    std::fprintf(stderr, "%s\n", InLine(path, line, meaning).c_str());
  }
  if (!errors.empty()) return false;

  int exceptions = 0;
  script.On("Print", [](const auto& arguments) {
    PrintText(arguments[0].AsString());
    return host::Value();
  });
  script.On("Input",
            [](const auto& arguments) { return host::Value(Ask(arguments[0].AsString())); });
  script.On("RuntimeError", [&](const auto&) {
    exceptions++;
    return host::Value();
  });
  script.Call("Run");
  if (exceptions == 1) {
    std::fprintf(stderr, "An exception was raised.\n");
  } else if (exceptions > 1) {
    std::fprintf(stderr, "Exceptions were raised or passed on %d times.\n", exceptions);
  }
  constexpr int kFinished = 2;
  return script.Get("State").AsInteger() == kFinished;
}

}  // namespace console
