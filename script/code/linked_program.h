#pragma once

#include <memory>
#include <vector>

#include "platform/executable_memory.h"
#include "script/base/call_site.h"
#include "script/runtime/run_context.h"

// A program that can run. It must live until its last run has ended.
class LinkedProgram {
 public:
  struct Image {
    std::unique_ptr<platform::ExecutableMemory> code;
    // The global variables, and behind them words that stay the same.
    std::unique_ptr<std::uint32_t[]> data;
    std::uint32_t variablesSize = 0;  // in bytes
    std::unique_ptr<std::uint8_t[]> constants;
    std::vector<CallSite> callSites;  // by their addresses
    const void* main = nullptr;       // as the gate takes functions
    const void* gate = nullptr;
  };
  explicit LinkedProgram(Image image) : mImage(std::move(image)) {}

  // From the beginning to the end, on the calling thread; with slices it may pause meanwhile. All
  // global variables are 0 at first. It may be called again from an event handler of the program:
  // afterwards that run goes on with its own variables.
  void Run(RuntimeServices& services, TimeSlices* slices = nullptr);

 private:
  Image mImage;
};
