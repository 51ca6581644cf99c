// The back end for PowerPC.
//
// What it leaves to the linker, always in the instruction that a relocation names:
//   kCall       a "bl". It leads to a function of the program, to kPointerGlueName, or, for a
//               routine of the library, to a stub that goes through the routine's slot. Behind it
//               stands kRestoreData, which isn't needed after a call within the program
//   kData       an instruction with a displacement from r2: that of a variable
//   kConstant   "lwz": that of the slot that holds the text's address
//   kAddress    "addi": that of the function's slot; for a routine of the library it becomes an
//               "lwz" from the routine's slot
#pragma once

#include "code/code_generator.h"

// Calls the function whose descriptor r12 points at: its code, then its data block. The linker adds
// it.
inline constexpr const char* kPointerGlueName = "%__ptr_glue";
// lwz r2,20(r1): who leaves the program has put its data block there.
inline constexpr std::uint32_t kRestoreData = 0x80410014;

class PPCCodeGenerator : public CodeGenerator {
 public:
  // Null if a branch, the data, an object or a frame is too large for the fields of instructions.
  std::unique_ptr<CodeUnit> Generate(const IRCode& program,
                                     const SimpleVector<SmartRef<Scope>>& scopes) override;
};
