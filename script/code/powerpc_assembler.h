// Writes PowerPC instructions, one function for each that the back end uses. Every instruction is a
// word of 32 bits; its fields are described by their distance from the lowest bit.
//
// Operands come in the order of the assembler's language, the written register first as a rule.
// General and floating registers are numbers from 0 to 31, `crf` is one of the eight fields of the
// condition register. Distances of branches count from the branch itself, in bytes.
#pragma once

#include <cstdint>

#include "script/code/code_unit.h"

inline constexpr int kStackPointer = 1;
inline constexpr int kDataPointer = 2;

// The bits of the condition register's first field, which a comparison sets.
inline constexpr int kLessBit = 0;
inline constexpr int kGreaterBit = 1;
inline constexpr int kEqualBit = 2;
// When a conditional branch is taken.
inline constexpr int kIfZero = 4;
inline constexpr int kIfOne = 12;

// Whether an instruction can hold the value, as a displacement or a constant.
inline bool IsDisplacement(std::int32_t value) {
  return value == static_cast<std::int16_t>(value);
}

class PowerPCAssembler {
 public:
  explicit PowerPCAssembler(const ScriptString& name = {}) : mCode(ByteOrder::kBigEndian, name) {}

  RelocatableCode& Code() { return mCode; }
  std::uint32_t Size() const { return mCode.Size(); }
  // False from the moment that a displacement or a distance was too large for its field.
  bool IsInReach() const { return mIsInReach; }

  // Arithmetic.
  void EmitAdd(int d, int a, int b) { EmitXOForm(266, d, a, b); }
  void EmitSubf(int d, int a, int b) { EmitXOForm(40, d, a, b); }  // d := b - a
  void EmitMullw(int d, int a, int b) { EmitXOForm(235, d, a, b); }
  void EmitDivw(int d, int a, int b) { EmitXOForm(491, d, a, b); }
  void EmitNeg(int d, int a) { EmitXOForm(104, d, a, 0); }
  void EmitAddi(int d, int a, std::int32_t value) { EmitDForm(14, d, a, value); }
  void EmitLi(int d, std::int32_t value) { EmitAddi(d, 0, value); }
  // d := half << 16
  void EmitLis(int d, std::uint16_t half) { EmitHalfForm(15, d, 0, half); }

  // Logic.
  void EmitMr(int a, int s) { EmitXForm(31, 444, s, a, s); }
  void EmitOri(int a, int s, std::uint16_t half) { EmitHalfForm(24, s, a, half); }
  void EmitXori(int a, int s, std::uint16_t half) { EmitHalfForm(26, s, a, half); }
  void EmitXoris(int a, int s, std::uint16_t half) { EmitHalfForm(27, s, a, half); }
  // a := s rotated to the left by `shift`, of which only the bits `first` to `last` stay, counted
  // from the highest.
  void EmitRlwinm(int a, int s, int shift, int first, int last) {
    EmitAForm(21, last, s, a, shift, first);
  }
  void EmitNop() { EmitOri(0, 0, 0); }

  // Doubles.
  void EmitFadd(int d, int a, int b) { EmitAForm(63, 21, d, a, b, 0); }
  void EmitFsub(int d, int a, int b) { EmitAForm(63, 20, d, a, b, 0); }
  void EmitFmul(int d, int a, int b) { EmitAForm(63, 25, d, a, 0, b); }
  void EmitFdiv(int d, int a, int b) { EmitAForm(63, 18, d, a, b, 0); }
  void EmitFneg(int d, int b) { EmitXForm(63, 40, d, 0, b); }
  void EmitFmr(int d, int b) { EmitXForm(63, 72, d, 0, b); }
  void EmitFrsp(int d, int b) { EmitXForm(63, 12, d, 0, b); }  // rounded to a Single
  // Truncated, into the low word of d.
  void EmitFctiwz(int d, int b) { EmitXForm(63, 15, d, 0, b); }

  // Comparisons.
  void EmitCmpw(int crf, int a, int b) { EmitXForm(31, 0, crf << 2, a, b); }
  void EmitCmpwi(int crf, int a, std::int32_t value) { EmitDForm(11, crf << 2, a, value); }
  void EmitFcmpu(int crf, int a, int b) { EmitXForm(63, 0, crf << 2, a, b); }
  void EmitFcmpo(int crf, int a, int b) { EmitXForm(63, 32, crf << 2, a, b); }

  // Memory: at a displacement from a register, and, with x, at the sum of two registers. There `a`
  // counts as 0 if it is register 0.
  void EmitLwz(int d, int a, std::int32_t displacement) { EmitDForm(32, d, a, displacement); }
  void EmitLfs(int d, int a, std::int32_t displacement) { EmitDForm(48, d, a, displacement); }
  void EmitLfd(int d, int a, std::int32_t displacement) { EmitDForm(50, d, a, displacement); }
  void EmitStw(int s, int a, std::int32_t displacement) { EmitDForm(36, s, a, displacement); }
  void EmitStfs(int s, int a, std::int32_t displacement) { EmitDForm(52, s, a, displacement); }
  void EmitStfd(int s, int a, std::int32_t displacement) { EmitDForm(54, s, a, displacement); }
  // Leaves the address in a.
  void EmitStwu(int s, int a, std::int32_t displacement) { EmitDForm(37, s, a, displacement); }
  void EmitLwzx(int d, int a, int b) { EmitXForm(31, 23, d, a, b); }
  void EmitLfsx(int d, int a, int b) { EmitXForm(31, 535, d, a, b); }
  void EmitLfdx(int d, int a, int b) { EmitXForm(31, 599, d, a, b); }
  void EmitStwx(int s, int a, int b) { EmitXForm(31, 151, s, a, b); }
  void EmitStfsx(int s, int a, int b) { EmitXForm(31, 663, s, a, b); }
  void EmitStfdx(int s, int a, int b) { EmitXForm(31, 727, s, a, b); }

  // The link register, where "bl" leaves the return address, and the whole condition register.
  void EmitMflr(int d) { EmitXForm(31, 339, d, 8, 0); }
  void EmitMtlr(int s) { EmitXForm(31, 467, s, 8, 0); }
  void EmitMfcr(int d) { EmitXForm(31, 19, d, 0, 0); }
  void EmitMtcr(int s) { EmitXForm(31, 144, s, 15, 30); }

  // Branches. `bit` is one of the condition register, counted from the highest; `option` is one of
  // the two below.
  void EmitB(std::int32_t distance) { EmitBranch(0x48000000, distance); }
  void EmitBl(std::int32_t distance) { EmitBranch(0x48000001, distance); }
  void EmitBc(int option, int bit, std::int32_t distance) {
    EmitBranch(0x40000000 | Field(option, 21) | Field(bit, 16), distance);
  }
  void EmitBlr() { EmitXForm(19, 16, 20, 0, 0); }

  // Points the branch at `offset` at another place.
  void PatchBranch(std::uint32_t offset, std::uint32_t target);
  // Adds to the displacement of the instruction at `offset`.
  void MoveDisplacement(std::uint32_t offset, std::int32_t distance);

 protected:
  RelocatableCode mCode;

 private:
  static std::uint32_t Field(int value, int shift) {
    return (static_cast<std::uint32_t>(value) & 31) << shift;
  }
  void EmitXForm(int opcode, int extended, int a, int b, int c);
  // All of them share one opcode.
  void EmitXOForm(int extended, int d, int a, int b) { EmitXForm(31, extended, d, a, b); }
  void EmitAForm(int opcode, int extended, int d, int a, int b, int c);
  void EmitDForm(int opcode, int a, int b, std::int32_t value);
  // The same fields, but any 16 bits.
  void EmitHalfForm(int opcode, int a, int b, std::uint16_t half);
  void EmitBranch(std::uint32_t word, std::int32_t distance);
  std::uint32_t WithDistance(std::uint32_t branch, std::int32_t distance);
  std::uint32_t WithDisplacement(std::uint32_t instruction, std::int32_t displacement);

  bool mIsInReach = true;
};
