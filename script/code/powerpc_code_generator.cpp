#include "code/powerpc_code_generator.h"

std::unique_ptr<CodeUnit> PPCCodeGenerator::Generate(const IRCode&,
                                                     const SimpleVector<SmartRef<Scope>>&) {
  auto unit = std::make_unique<CodeUnit>(Target::kPowerPC);
  unit->functions.Append(RelocatableCode(ByteOrder::kBigEndian, kMainFunctionName));
  return unit;
}
