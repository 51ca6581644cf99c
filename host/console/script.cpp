#include "host/console/script.h"

#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>
#include <iterator>
#include <stdexcept>
#include <string_view>
#include <thread>

#include "host/console/compile_errors.h"
#include "host/console/terminal_text.h"
#include "host/host.h"

namespace console {
namespace {

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::string text{std::istreambuf_iterator<char>(file), {}};
  if (!file) throw std::runtime_error(path + " can't be read: " + std::strerror(errno));
  return text;
}

// The line of the text with this number, counted from 1.
std::string_view LineOf(std::string_view text, int number) {
  for (; number > 1; number--) {
    text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
    text.remove_prefix(text.starts_with("\r\n") ? 2 : std::min<std::size_t>(1, text.size()));
  }
  return text.substr(0, text.find_first_of("\r\n"));
}

// Ctrl-C ends the program at once, but what it has printed isn't lost.
void EndOnInterrupt() {
  static sigset_t interrupt;
  sigemptyset(&interrupt);
  sigaddset(&interrupt, SIGINT);
  pthread_sigmask(SIG_BLOCK, &interrupt, nullptr);
  std::thread([] {
    int signal = 0;
    sigwait(&interrupt, &signal);
    std::fflush(stdout);
    _exit(128 + SIGINT);
  }).detach();
}

void PrintText(const std::string& text) {
  std::string_view rest = text;
  for (std::size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1)) {
    std::printf("%s\n", ToTerminal(rest.substr(0, end)).c_str());
  }
  std::printf("%s\n", ToTerminal(rest).c_str());
}

}  // namespace

bool RunScript(const std::string& path) {
  const std::string source = ReadFile(path);
  EndOnInterrupt();

  host::Host host;
  host.Load("KSScript350");
  const host::Object script = host.New("KsScript");
  int exceptions = 0;
  script.On("Print", [](const auto& arguments) {
    PrintText(arguments[0].AsString());
    return host::Value();
  });
  script.On("Input", [](const auto& arguments) {
    std::printf("%s", ToTerminal(arguments[0].AsString()).c_str());
    std::fflush(stdout);
    std::string answer;
    std::getline(std::cin, answer);
    return host::Value(ToDatabase(answer));
  });
  script.On("CompilerError", [&](const auto& arguments) {
    const int line = arguments[0].AsInteger() + 1;
    const int number = arguments[1].AsInteger();
    std::fprintf(stderr, "%s:%d: error %d: %s\n  %s\n", path.c_str(), line, number,
                 DescribeCompileError(number), std::string(LineOf(source, line)).c_str());
    return host::Value();
  });
  script.On("RuntimeError", [&](const auto&) {
    exceptions++;
    return host::Value();
  });

  script.Set("Source", ToDatabase(source));
  script.Call("Run");
  std::fflush(stdout);
  if (exceptions > 0) {
    std::fprintf(stderr, "%d exception%s raised.\n", exceptions,
                 exceptions == 1 ? " was" : "s were");
  }
  constexpr int kFinished = 2;
  return script.Get("State").AsInteger() == kFinished;
}

}  // namespace console
