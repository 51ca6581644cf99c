/*
 * Checks the assembler from outside, one instruction at a time: lambdas call its functions on a
 * fresh PowerPCAssembler, and the result is compared with a known word or with the state of
 * IsInReach(). The first test covers the placing of operands, the second the limits of
 * displacements and distances. No state passes from one case to the next, so cases can be added in
 * any order.
 */
#include "script/code/powerpc_assembler.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

using Emit = std::function<void(PowerPCAssembler&)>;

// The size is checked too, as a function that wrote a second instruction would otherwise pass on
// the strength of its first word.
std::uint32_t Encode(const Emit& emit) {
  PowerPCAssembler code;
  emit(code);
  EXPECT_EQ(code.Size(), 4u);
  return code.Code().Read32At(0);
}

TEST(PowerPCAssemblerTest, InstructionsHaveTheirWords) {
  // Registers mostly differ within a case, so that operands in each other's fields change the
  // word. The negative distances show the masking: for EmitB(-40), 0xFFFFFFD8 is cut to 0x03FFFFD8
  // and joined to 0x48000000, which gives 0x4BFFFFD8. In EmitCmpw(1, 4, 5) the 1 arrives as 4 in
  // the highest register field, because `crf` is shifted by two.
  const struct {
    std::uint32_t word;
    Emit emit;
  } cases[] = {
      {0x7C642A14, [](auto& code) { code.EmitAdd(3, 4, 5); }},
      {0x38640007, [](auto& code) { code.EmitAddi(3, 4, 7); }},
      {0x4BFFFFD8, [](auto& code) { code.EmitB(-40); }},
      {0x41820040, [](auto& code) { code.EmitBc(kIfOne, kEqualBit, 0x40); }},
      {0x4081FFF8, [](auto& code) { code.EmitBc(kIfZero, kGreaterBit, -8); }},
      {0x48000011, [](auto& code) { code.EmitBl(16); }},
      {0x4E800020, [](auto& code) { code.EmitBlr(); }},
      {0x7C842800, [](auto& code) { code.EmitCmpw(1, 4, 5); }},
      {0x2C1F0000, [](auto& code) { code.EmitCmpwi(0, 31, 0); }},
      {0x7C642BD6, [](auto& code) { code.EmitDivw(3, 4, 5); }},
      {0xFC64282A, [](auto& code) { code.EmitFadd(3, 4, 5); }},
      {0xFC842840, [](auto& code) { code.EmitFcmpo(1, 4, 5); }},
      {0xFC842800, [](auto& code) { code.EmitFcmpu(1, 4, 5); }},
      {0xFC60201E, [](auto& code) { code.EmitFctiwz(3, 4); }},
      {0xFC642824, [](auto& code) { code.EmitFdiv(3, 4, 5); }},
      {0xFC602090, [](auto& code) { code.EmitFmr(3, 4); }},
      {0xFC640172, [](auto& code) { code.EmitFmul(3, 4, 5); }},
      {0xFC602050, [](auto& code) { code.EmitFneg(3, 4); }},
      {0xFC602018, [](auto& code) { code.EmitFrsp(3, 4); }},
      {0xFC642828, [](auto& code) { code.EmitFsub(3, 4, 5); }},
      {0xC801FFF8, [](auto& code) { code.EmitLfd(0, 1, -8); }},
      {0x7C642CAE, [](auto& code) { code.EmitLfdx(3, 4, 5); }},
      {0xC3FE0008, [](auto& code) { code.EmitLfs(31, 30, 8); }},
      {0x7C642C2E, [](auto& code) { code.EmitLfsx(3, 4, 5); }},
      {0x38601234, [](auto& code) { code.EmitLi(3, 0x1234); }},
      {0x3C608000, [](auto& code) { code.EmitLis(3, 0x8000); }},
      {0x83FE0008, [](auto& code) { code.EmitLwz(31, 30, 8); }},
      {0x7C64282E, [](auto& code) { code.EmitLwzx(3, 4, 5); }},
      {0x7FE00026, [](auto& code) { code.EmitMfcr(31); }},
      {0x7C0802A6, [](auto& code) { code.EmitMflr(0); }},
      {0x7C832378, [](auto& code) { code.EmitMr(3, 4); }},
      {0x7C0FF120, [](auto& code) { code.EmitMtcr(0); }},
      {0x7C0803A6, [](auto& code) { code.EmitMtlr(0); }},
      {0x7C6429D6, [](auto& code) { code.EmitMullw(3, 4, 5); }},
      {0x7C6400D0, [](auto& code) { code.EmitNeg(3, 4); }},
      {0x60000000, [](auto& code) { code.EmitNop(); }},
      {0x6083FFFF, [](auto& code) { code.EmitOri(3, 4, 0xFFFF); }},
      {0x5483103A, [](auto& code) { code.EmitRlwinm(3, 4, 2, 0, 29); }},
      {0xD87E0008, [](auto& code) { code.EmitStfd(3, 30, 8); }},
      {0x7C642DAE, [](auto& code) { code.EmitStfdx(3, 4, 5); }},
      {0xD07E0008, [](auto& code) { code.EmitStfs(3, 30, 8); }},
      {0x7C642D2E, [](auto& code) { code.EmitStfsx(3, 4, 5); }},
      {0x9001FFF8, [](auto& code) { code.EmitStw(0, 1, -8); }},
      {0x9421FFE0, [](auto& code) { code.EmitStwu(1, 1, -32); }},
      {0x7C64292E, [](auto& code) { code.EmitStwx(3, 4, 5); }},
      {0x7C642850, [](auto& code) { code.EmitSubf(3, 4, 5); }},
      {0x6BFF0001, [](auto& code) { code.EmitXori(31, 31, 1); }},
      {0x6C608000, [](auto& code) { code.EmitXoris(0, 3, 0x8000); }},
  };
  // A failure prints the expected word in hexadecimal, which identifies the case.
  for (const auto& [word, emit] : cases) EXPECT_EQ(Encode(emit), word) << std::hex << word;
}

// The last value that a field can hold, and the first that it can't.
TEST(PowerPCAssemblerTest, NoFieldIsCutUnnoticed) {
  // The two branches give PatchBranch something to change: one with 26 bits at offset 0 and one
  // with 16 bits at offset 4. Both have distance 0, so they leave IsInReach() true, and only
  // `emit` can make it false.
  const auto isInReach = [](const Emit& emit) {
    PowerPCAssembler code;
    code.EmitB(0);
    code.EmitBc(kIfOne, kEqualBit, 0);
    emit(code);
    return code.IsInReach();
  };
  // The targets of PatchBranch are offsets, not distances: from the branch at 4, 32768 is 32764
  // bytes away and fits, while 32772 is 32768 away and doesn't. For EmitStwu, -32784 is the next
  // multiple of 16 below the limit, the step in which frames grow.
  const struct {
    Emit good, bad;
  } cases[] = {
      {[](auto& code) { code.EmitLwz(3, 1, 32767); },
       [](auto& code) { code.EmitLwz(3, 1, 32768); }},
      {[](auto& code) { code.EmitStwu(1, 1, -32768); },
       [](auto& code) { code.EmitStwu(1, 1, -32784); }},
      {[](auto& code) { code.PatchBranch(4, 32768); },
       [](auto& code) { code.PatchBranch(4, 32772); }},
      {[](auto& code) { code.PatchBranch(0, 0x1FFFFFC); },
       [](auto& code) { code.PatchBranch(0, 0x2000000); }},
  };
  for (const auto& [good, bad] : cases) {
    EXPECT_TRUE(isInReach(good));
    EXPECT_FALSE(isInReach(bad));
  }
}

}  // namespace
