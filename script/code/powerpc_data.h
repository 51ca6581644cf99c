// The data block of a PowerPC program. Register 2 points at it all the time, and instructions reach
// at most 32 KB from there. First come the slots, which never change while the program lives:
//
//   for a function of the program whose address is taken   8 bytes: its code, then the data block
//   for a routine of the library                           4 bytes: the address of such a pair
//   for a text constant                                    4 bytes: the address of the text
//
// Behind them lie the global variables.
#pragma once

#include <string_view>
#include <unordered_map>

#include "code/code_unit.h"

class PowerPCData {
 public:
  explicit PowerPCData(const CodeUnit& unit);

  // In bytes. The variables begin where the slots end.
  std::uint32_t GetSlotsSize() const { return mSlotsSize; }
  std::uint32_t GetSize() const { return mSize; }
  // Whether instructions reach all of it.
  bool IsInReach() const { return mSize <= 0x8000; }

  // Of the slot or variable that the relocation names. It must be one of the unit's.
  std::uint32_t OffsetOf(const Relocation& relocation) const;

  // Offsets by link name.
  const StringMap& GetFunctionSlots() const { return mFunctionSlots; }
  const StringMap& GetRoutineSlots() const { return mRoutineSlots; }
  // By the exact bytes, which belong to the unit.
  const std::unordered_map<std::string_view, std::uint32_t>& GetTextSlots() const {
    return mTextSlots;
  }

 private:
  void AddSlot(const Relocation& relocation);

  StringMap mFunctionSlots;
  StringMap mRoutineSlots;
  std::unordered_map<std::string_view, std::uint32_t> mTextSlots;
  StringMap mVariables;
  std::uint32_t mSlotsSize = 0;
  std::uint32_t mSize = 0;
};
