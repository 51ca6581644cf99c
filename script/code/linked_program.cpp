/*
 * Runs a program on cleared global variables, between saving those of an outer run and putting
 * them back, which is what lets runs nest.
 */
#include "script/code/linked_program.h"

#include <cstring>
#include <new>

#include "script/runtime/exceptions.h"
#include "script/runtime/program_gate.h"
#include "script/runtime/run_context.h"
#include "script/runtime/time_slices.h"

void LinkedProgram::Run(RuntimeServices& services, TimeSlices* slices) {
  if (slices) slices->Begin();
  std::uint32_t* const data = mImage.data.get();
  const std::unique_ptr<std::uint32_t[]> outerData(new (std::nothrow)
                                                       std::uint32_t[mImage.variablesSize / 4]);
  // Nothing has been changed yet, so the outer run keeps its variables.
  if (!outerData) return services.ReportRuntimeError(kRuntimeErrorException, 0);
  std::memcpy(outerData.get(), data, mImage.variablesSize);
  // The size stops short of the constant words behind the variables.
  std::memset(data, 0, mImage.variablesSize);
  {
    const RunScope run(services, mImage.gate, mImage.callSites, slices);
    // Without this one, its clauses wouldn't notice that there is no memory.
    if (CurrentRun.spareException) {
      EnterProgram(mImage.main, nullptr);
    } else {
      ReportRuntimeError(kRuntimeErrorException);
    }
  }
  std::memcpy(data, outerData.get(), mImage.variablesSize);
}
