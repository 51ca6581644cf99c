// Runs the examples of docs/classes.md as the scripts that they are.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "host/host.h"

// Knows as much of the language as the examples use: Dim, assignments, calls, Print, If and While,
// each on a line of its own. Variables last from one example to the next.
class ExampleScript {
 public:
  explicit ExampleScript(host::Host& host) : mHost(host) {}

  // The same lines, with what each Print printed as the comment behind it. What it printed in
  // several rounds is told apart by " | ". A mistake in a line becomes its comment, too.
  std::string Run(const std::string& lines);

 private:
  using Output = std::vector<std::string>;

  std::size_t RunBlock(std::size_t line, bool isLive);
  void RunLine();
  void RunDim();
  void RunAssignmentOrCall();
  void ExpectEnd();

  host::Value Expression();
  host::Value Sum();
  host::Value Operand();
  host::Value Primary();
  host::Value Member(const host::Object& object, const std::string& name);
  host::Value New();
  host::Value NothingOf(const std::string& type);
  std::vector<host::Value> Arguments();

  bool Accept(std::string_view token);
  std::string Take();

  host::Host& mHost;
  std::map<std::string, host::Value> mVariables;  // by their names in lower case
  std::map<std::string, host::StringArray> mArrays;
  std::vector<std::string> mCode;  // the lines without comments
  std::vector<Output> mPrinted;
  std::size_t mLine = 0;
  std::string_view mRest;  // of the line that runs
};
