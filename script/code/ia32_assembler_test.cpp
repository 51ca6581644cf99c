/*
 * Compares emitted machine code with the bytes it must have. A table covers single instructions as
 * hexadecimal text, and the other tests look at what surrounds them: where relocations point after
 * one piece of code is appended to another, and in which byte order values are stored. The tests
 * share no state, since each case builds its own Assembler or CodeStorage.
 */
#include "script/code/ia32_assembler.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace {

std::string Encode(const std::function<void(Assembler&)>& emit) {
  Assembler code;
  emit(code);
  std::string text;
  for (const std::uint8_t byte : code.Code().Bytes()) {
    constexpr const char* kDigits = "0123456789ABCDEF";
    // The high half of the byte comes first: 0x8B picks the digits 8 and 11 and gives "8B ".
    text += {kDigits[byte >> 4], kDigits[byte & 15], ' '};
  }
  // An emitter that writes nothing gives an empty text, on which pop_back would be undefined.
  if (!text.empty()) text.pop_back();
  return text;
}

// Each kind of place once, and what is special about single instructions.
TEST(AssemblerTest, InstructionsHaveTheirBytes) {
  // Some rows pin a choice of form: a comparison with 0 becomes test ebx, ebx, esp as a base takes
  // the extra byte 24, and an offset of kOpen keeps four bytes, so that a value of any size can be
  // written there later.
  const struct {
    const char* bytes;
    std::function<void(Assembler&)> emit;
  } cases[] = {
      {"8B EC", [](auto& code) { code.EmitMovRegRM(kEbp, kEsp); }},
      {"8B 08", [](auto& code) { code.EmitMovRegRM(kEcx, Place::At(kEax)); }},
      {"8B 04 24", [](auto& code) { code.EmitMovRegRM(kEax, Place::At(kEsp)); }},
      {"8B 45 F8", [](auto& code) { code.EmitMovRegRM(kEax, Place::At(kEbp, -8)); }},
      {"8B 44 24 18", [](auto& code) { code.EmitMovRegRM(kEax, Place::At(kEsp, 24)); }},
      {"8D A5 FF FF FF 7F", [](auto& code) { code.EmitLeaRegRM(kEsp, Place::At(kEbp, kOpen)); }},
      {"89 14 0B", [](auto& code) { code.EmitMovRMReg(Place::Indexed(kEbx, kEcx), kEdx); }},
      {"8D 04 C2", [](auto& code) { code.EmitLeaRegRM(kEax, Place::Indexed(kEdx, kEax, 3)); }},
      {"8B 54 0D 08",
       [](auto& code) { code.EmitMovRegRM(kEdx, Place::Indexed(kEbp, kEcx).Plus(8)); }},
      {"3B 25 00 00 00 00",
       [](auto& code) { code.EmitCmpRegRM(kEsp, Place::Absolute(RelocationKind::kData, "x")); }},
      {"81 C4 10 00 00 00", [](auto& code) { code.EmitAddRMImm(kEsp, 16); }},
      {"81 E4 F0 FF FF FF", [](auto& code) { code.EmitAndRMImm(kEsp, -16); }},
      {"6B C0 0A", [](auto& code) { code.EmitImulRegRMImm(kEax, kEax, 10); }},
      {"81 FB 80 00 00 00", [](auto& code) { code.EmitCmpRMImm(kEbx, 128); }},
      {"85 DB", [](auto& code) { code.EmitCmpRMImm(kEbx, 0); }},
      {"B9 34 12 00 00", [](auto& code) { code.EmitMovRegImm(kEcx, 0x1234); }},
      {"80 39 E9", [](auto& code) { code.EmitCmpRM8Imm8(Place::At(kEcx), 0xE9); }},
      {"F6 00 01", [](auto& code) { code.EmitTestRM8Imm8(Place::At(kEax), 1); }},
      {"66 81 3A 81 C4", [](auto& code) { code.EmitCmpRM16Imm16(Place::At(kEdx), 0xC481); }},
      {"0F 9C C2", [](auto& code) { code.EmitSetRM8(Condition::kLess, kEdx); }},
      {"53 5F", [](auto& code) { code.EmitPushReg(kEbx), code.EmitPopReg(kEdi); }},
      {"99 F7 F9", [](auto& code) { code.EmitCdq(), code.EmitIdivRM(kEcx); }},
      {"0F 8E 02 00 00 00", [](auto& code) { code.EmitJcc(Condition::kLessOrEqual, 2); }},
      {"F2 0F 10 4D F0",
       [](auto& code) {
         // The sum is an int, hence the cast. In 4D, binary 01 001 101, the middle bits name
         // register 1 and the others ebp with an offset of one byte, F0 for -16.
         code.EmitMovsdRegRM(static_cast<Register>(kXmm0 + 1), Place::At(kEbp, -16));
       }},
      {"F2 0F C2 C7 05",
       [](auto& code) { code.EmitCmpsdRegRM(kXmm0, kXmm7, DoubleComparison::kNotLess); }},
      {"DD 5D F0", [](auto& code) { code.EmitFstpDouble(Place::At(kEbp, -16)); }},
  };
  for (const auto& [bytes, emit] : cases) EXPECT_EQ(Encode(emit), bytes);
}

TEST(AssemblerTest, RelocationsPointAtTheirFields) {
  Assembler first;
  first.EmitNop();
  first.EmitMovRegRM(kEax, Place::Absolute(RelocationKind::kData, "x"));
  Assembler second;
  second.EmitRet();
  second.EmitCallRel({RelocationKind::kCall, Callee::kProgram, "f"});
  first.Code().Append(second.Code());
  const SimpleVector<Relocation>& relocations = first.Code().GetRelocations();
  // ASSERT leaves the test here, so that a missing relocation isn't read below.
  ASSERT_EQ(relocations.Count(), 2);
  // The nop is byte 0, the opcode and its ModRM byte are 1 and 2.
  EXPECT_EQ(relocations[0].offset, 3u);
  // The first part is 7 bytes long. Behind it the ret is byte 7 and the opcode of the call byte 8,
  // so an offset of 2 has become 9.
  EXPECT_EQ(relocations[1].offset, 9u);
  EXPECT_EQ(relocations[1].name, ScriptString("f"));
}

TEST(CodeStorageTest, ValuesHaveTheOrderOfTheirMachine) {
  for (const ByteOrder order : {ByteOrder::kLittleEndian, ByteOrder::kBigEndian}) {
    CodeStorage code(order);
    code.Emit32(0x01020304);
    code.Emit16(0x0506);
    const std::vector<std::uint8_t> little = {4, 3, 2, 1, 6, 5};
    const std::vector<std::uint8_t> big = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ(code.Bytes(), order == ByteOrder::kLittleEndian ? little : big);
    // Reading follows the order of the storage, so both machines give the same number back.
    EXPECT_EQ(code.Read32At(0), 0x01020304u);
  }
}

}  // namespace
