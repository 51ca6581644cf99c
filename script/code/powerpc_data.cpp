/*
 * Lays out the data block of a program in two steps: slots for what the relocations name, then the
 * variables. All functions must be gone through before the first variable gets its offset, because
 * the slots' final size is where the variables begin. Afterwards OffsetOf only looks offsets up.
 */
#include "code/powerpc_data.h"

PowerPCData::PowerPCData(const CodeUnit& unit) {
  for (const RelocatableCode& function : unit.functions) {
    for (const Relocation& relocation : function.GetRelocations()) AddSlot(relocation);
  }
  mSize = mSlotsSize;
  for (const auto& [name, size] : unit.dataSizes) {
    mVariables.Add(name, mSize);
    mSize += size;
  }
}

// Variables and calls within the program match no branch and get no slot.
void PowerPCData::AddSlot(const Relocation& relocation) {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  if (kind == RelocationKind::kConstant) {
    // emplace refuses a text that has a slot already, so equal texts share one.
    if (mTextSlots.emplace(name.View(), mSlotsSize).second) mSlotsSize += 4;
  } else if (callee == Callee::kLibrary) {
    if (mRoutineSlots.Find(name.View())) return;
    mRoutineSlots.Add(name, mSlotsSize);
    mSlotsSize += 4;
  } else if (kind == RelocationKind::kAddress) {
    if (mFunctionSlots.Find(name.View())) return;
    mFunctionSlots.Add(name, mSlotsSize);
    mSlotsSize += 8;
  }
}

std::uint32_t PowerPCData::OffsetOf(const Relocation& relocation) const {
  const std::string_view name = relocation.name.View();
  if (relocation.kind == RelocationKind::kConstant) return mTextSlots.at(name);
  const StringMap& offsets = relocation.callee == Callee::kLibrary         ? mRoutineSlots
                             : relocation.kind == RelocationKind::kAddress ? mFunctionSlots
                                                                           : mVariables;
  const std::uint32_t* const offset = offsets.Find(name);
  return Check(offset, "minilinker") ? *offset : 0;
}
