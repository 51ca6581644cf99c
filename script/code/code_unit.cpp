#include "script/code/code_unit.h"

namespace {

// How far a value must be shifted to give its byte at this place.
int ShiftOf(std::uint32_t place, std::uint32_t width, ByteOrder order) {
  return 8 * static_cast<int>(order == ByteOrder::kLittleEndian ? place : width - 1 - place);
}

}  // namespace

void CodeStorage::EmitValue(std::uint32_t value, std::uint32_t width) {
  const std::uint32_t offset = Size();
  mBytes.resize(offset + width);
  WriteValueAt(offset, value, width);
}

void CodeStorage::WriteValueAt(std::uint32_t offset, std::uint32_t value, std::uint32_t width) {
  if (!Check(offset + std::uint64_t{width} <= Size(), "codestorage")) return;
  for (std::uint32_t i = 0; i < width; i++) {
    mBytes[offset + i] = static_cast<std::uint8_t>(value >> ShiftOf(i, width, mOrder));
  }
}

std::uint32_t CodeStorage::Read32At(std::uint32_t offset) const {
  if (!Check(offset + std::uint64_t{4} <= Size(), "codestorage")) return 0;
  std::uint32_t value = 0;
  for (std::uint32_t i = 0; i < 4; i++) {
    value |= std::uint32_t{mBytes[offset + i]} << ShiftOf(i, 4, mOrder);
  }
  return value;
}

void RelocatableCode::AddRelocation(Relocation relocation) {
  relocation.offset = Size();
  mRelocations.Append(std::move(relocation));
}

void RelocatableCode::Append(const RelocatableCode& other) {
  for (Relocation relocation : other.mRelocations) {
    relocation.offset += Size();
    mRelocations.Append(std::move(relocation));
  }
  for (const CallSite& site : other.mCallSites) {
    mCallSites.push_back({site.returnPlace + Size(), site.landingPad + Size()});
  }
  AppendBytes({reinterpret_cast<const char*>(other.Bytes().data()), other.Size()});
}
