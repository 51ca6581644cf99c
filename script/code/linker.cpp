/*
 * Picks the linker by target: whatever isn't IA-32 is linked for PowerPC.
 */
#include "script/code/linker.h"

#include "script/code/program_linker.h"

std::unique_ptr<LinkedProgram> Link(const CodeUnit& unit, const StringMap& runtime) {
  const auto makeLinker = unit.target == Target::kIA32 ? MakeIA32Linker : MakePowerPCLinker;
  return makeLinker(unit, runtime)->Link();
}
