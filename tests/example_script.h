// Runs the examples of the documents as the scripts that they are.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "host/host.h"

// What stands between ```basic and ``` on a page, and the same as `run` gives it back.
struct PageExamples {
  std::string shown;
  std::string run;
};
PageExamples RunExamples(const std::string& path,
                         const std::function<std::string(const std::string&)>& run);

// For programs that use the classes of plug-ins. Knows as much of the language as the examples use:
// Dim, assignments, calls, Print, If, While and handlers of events, each on a line of its own.
// Variables last from one example to the next.
class ExampleScript {
 public:
  explicit ExampleScript(host::Host& host) : mHost(host) {}

  // The same lines, with what each Print printed as the comment behind it. What it printed in
  // several rounds is told apart by " | ". A mistake in a line becomes its comment, too.
  std::string Run(const std::string& lines);

 private:
  using Output = std::vector<std::string>;

  std::size_t RunBlock(std::size_t line, bool isLive);
  std::size_t RunHandler(std::size_t line, bool isLive);
  host::Value Handle(std::vector<std::string> body);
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
  host::Value mResult;             // of the handler that runs
  std::vector<Output> mPrinted;
  std::size_t mLine = 0;
  // What handlers print counts for the line that made them run.
  static constexpr std::size_t kNone = -1;
  std::size_t PrintLine() const { return mPrintLine == kNone ? mLine : mPrintLine; }
  std::size_t mPrintLine = kNone;
  std::string_view mRest;  // of the line that runs
};
