/*
 * Builds instruction words by placing the operands in the fields of a form, and appends them to
 * mCode. Displacements and distances pass through WithDisplacement and WithDistance, which check
 * their range. A value out of range is still cut and written, so IsInReach() must be asked before
 * the code is used.
 */
#include "script/code/powerpc_assembler.h"

namespace {

std::uint32_t Opcode(int opcode) {
  return static_cast<std::uint32_t>(opcode) << 26;
}

}  // namespace

void PowerPCAssembler::EmitXForm(int opcode, int extended, int a, int b, int c) {
  // `extended` needs up to ten bits, so it doesn't go through Field, which keeps five: the 266 of
  // EmitAdd would become 10.
  mCode.Emit32(Opcode(opcode) | Field(a, 21) | Field(b, 16) | Field(c, 11) |
               static_cast<std::uint32_t>(extended) << 1);
}

void PowerPCAssembler::EmitAForm(int opcode, int extended, int d, int a, int b, int c) {
  mCode.Emit32(Opcode(opcode) | Field(d, 21) | Field(a, 16) | Field(b, 11) | Field(c, 6) |
               Field(extended, 1));
}

void PowerPCAssembler::EmitDForm(int opcode, int a, int b, std::int32_t value) {
  mCode.Emit32(WithDisplacement(Opcode(opcode) | Field(a, 21) | Field(b, 16), value));
}

void PowerPCAssembler::EmitHalfForm(int opcode, int a, int b, std::uint16_t half) {
  mCode.Emit32(Opcode(opcode) | Field(a, 21) | Field(b, 16) | half);
}

void PowerPCAssembler::EmitBranch(std::uint32_t word, std::int32_t distance) {
  mCode.Emit32(WithDistance(word, distance));
}

void PowerPCAssembler::PatchBranch(std::uint32_t offset, std::uint32_t target) {
  // For a branch backwards the unsigned difference wraps: from 8 to 0 it is 0xFFFFFFF8, which is
  // -8.
  const auto distance = static_cast<std::int32_t>(target - offset);
  mCode.Write32At(offset, WithDistance(mCode.Read32At(offset), distance));
}

void PowerPCAssembler::MoveDisplacement(std::uint32_t offset, std::int32_t distance) {
  const std::uint32_t word = mCode.Read32At(offset);
  // The low half is read with its sign, so -8 moved by 12 gives 4.
  mCode.Write32At(offset, WithDisplacement(word, static_cast<std::int16_t>(word) + distance));
}

// Conditional branches have a field of 16 bits, the others of 26. The lowest two bits mean
// something else.
std::uint32_t PowerPCAssembler::WithDistance(std::uint32_t branch, std::int32_t distance) {
  const int bits = branch >> 26 == 16 ? 16 : 26;
  const std::int32_t reach = 1 << (bits - 1);
  mIsInReach = mIsInReach && distance >= -reach && distance < reach;
  // 0xFFFC for 16 bits. What lies outside stays, such as the lowest bit, which makes a "bl" of a
  // "b".
  const std::uint32_t field = (1u << bits) - 4;
  return (branch & ~field) | (static_cast<std::uint32_t>(distance) & field);
}

std::uint32_t PowerPCAssembler::WithDisplacement(std::uint32_t instruction,
                                                 std::int32_t displacement) {
  mIsInReach = mIsInReach && IsDisplacement(displacement);
  return (instruction & 0xFFFF0000) | static_cast<std::uint16_t>(displacement);
}
