#include "code/linked_program.h"

#include <cstring>
#include <vector>

#include "runtime/program_gate.h"
#include "runtime/time_slices.h"

void LinkedProgram::Run(RuntimeServices& services, TimeSlices* slices) {
  if (slices) slices->Begin();
  const std::uint8_t* const code = mImage.code->Data();
  std::uint32_t* const data = mImage.data.get();
  const std::vector<std::uint32_t> outerData(data, data + mImage.dataSize / 4);
  std::memset(data, 0, mImage.dataSize);
  {
    const RunScope run(services, code + mImage.gate, slices);
    EnterProgram(code, nullptr);
  }
  std::copy(outerData.begin(), outerData.end(), data);
}
