#include "script/code/ia32_assembler.h"

namespace {

bool IsByte(std::int32_t value) {
  return value == static_cast<std::int8_t>(value);
}

}  // namespace

// After the opcode comes the byte mod-reg-rm. When rm is 4 in it, a second byte names base and
// index; the displacement is the last.
void Assembler::Emit(std::initializer_list<std::uint8_t> opcode, std::uint8_t reg,
                     const Place& place) {
  for (const std::uint8_t byte : opcode) mCode.Emit8(byte);
  const bool hasIndex = place.index != kEsp;
  const bool isNear = place.mod == 2 && IsByte(place.displacement);
  const std::uint8_t mod = isNear ? 1 : place.mod;
  const std::uint8_t rm = hasIndex ? std::uint8_t{kEsp} : place.rm;
  mCode.Emit8(static_cast<std::uint8_t>(mod << 6 | (reg & 7) << 3 | rm));
  if (place.IsRegister()) return;

  if (rm == kEsp)
    mCode.Emit8(static_cast<std::uint8_t>(place.scale << 6 | place.index << 3 | place.rm));
  if (place.relocation.kind != RelocationKind::kNone) mCode.AddRelocation(place.relocation);
  if (isNear) {
    mCode.Emit8(static_cast<std::uint8_t>(place.displacement));
  } else if (place.mod == 2 || place.rm == kEbp) {
    mCode.Emit32(static_cast<std::uint32_t>(place.displacement));
  }
}

// The opcodes 81 and 69 have a short form. Esp is always changed by the long one, which tells the
// size of a call's arguments; see ia32_glue.cpp.
void Assembler::EmitWithValue(std::uint8_t opcode, std::uint8_t reg, const Place& place,
                              std::int32_t value) {
  const bool isEsp = place.IsRegister() && place.rm == kEsp;
  if (opcode != 0xC7 && IsByte(value) && !isEsp) {
    Emit({static_cast<std::uint8_t>(opcode | 2)}, reg, place);
    return mCode.Emit8(static_cast<std::uint8_t>(value));
  }
  Emit({opcode}, reg, place);
  mCode.Emit32(static_cast<std::uint32_t>(value));
}

void Assembler::EmitOpcodeReg(std::uint8_t opcode, Register which, std::int32_t value) {
  mCode.Emit8(opcode | which);
  mCode.Emit32(static_cast<std::uint32_t>(value));
}

void Assembler::EmitCmpRMImm(const Place& a, std::int32_t value) {
  if (value == 0 && a.IsRegister()) return Emit({0x85}, a.rm, a);  // test a, a
  EmitWithValue(0x81, 7, a, value);
}

void Assembler::EmitSarRMImm8(const Place& a, std::uint8_t count) {
  Emit({0xC1}, 7, a);
  mCode.Emit8(count);
}

void Assembler::EmitMovRM8Imm8(const Place& a, std::uint8_t value) {
  Emit({0xC6}, 0, a);
  mCode.Emit8(value);
}

void Assembler::EmitCmpRM8Imm8(const Place& a, std::uint8_t value) {
  Emit({0x80}, 7, a);
  mCode.Emit8(value);
}

void Assembler::EmitTestRM8Imm8(const Place& a, std::uint8_t bits) {
  Emit({0xF6}, 0, a);
  mCode.Emit8(bits);
}

void Assembler::EmitCmpRM16Imm16(const Place& a, std::uint16_t value) {
  Emit({0x66, 0x81}, 7, a);
  mCode.Emit16(value);
}

void Assembler::EmitMovRegAddress(Register a, Relocation address) {
  mCode.Emit8(0xB8 | a);
  mCode.AddRelocation(std::move(address));
  mCode.Emit32(0);
}

void Assembler::EmitPushImm(std::int32_t value) {
  if (IsByte(value)) {
    mCode.Emit8(0x6A);
    return mCode.Emit8(static_cast<std::uint8_t>(value));
  }
  mCode.Emit8(0x68);
  mCode.Emit32(static_cast<std::uint32_t>(value));
}

void Assembler::EmitPushAddress(Relocation address) {
  mCode.Emit8(0x68);
  mCode.AddRelocation(std::move(address));
  mCode.Emit32(0);
}

std::uint32_t Assembler::EmitCallRel(Relocation function) {
  mCode.Emit8(0xE8);
  mCode.AddRelocation(std::move(function));
  mCode.Emit32(0);
  return Size() - 4;
}

std::uint32_t Assembler::EmitJmp(std::int32_t distance) {
  mCode.Emit8(0xE9);
  mCode.Emit32(static_cast<std::uint32_t>(distance));
  return Size() - 4;
}

std::uint32_t Assembler::EmitJcc(Condition condition, std::int32_t distance) {
  mCode.Emit8(0x0F);
  mCode.Emit8(static_cast<std::uint8_t>(0x80 + static_cast<int>(condition)));
  mCode.Emit32(static_cast<std::uint32_t>(distance));
  return Size() - 4;
}

void Assembler::EmitCmpsdRegRM(Register a, const Place& b, DoubleComparison comparison) {
  Emit({0xF2, 0x0F, 0xC2}, a, b);
  mCode.Emit8(static_cast<std::uint8_t>(comparison));
}

void Assembler::EmitUd2() {
  mCode.Emit8(0x0F);
  mCode.Emit8(0x0B);
}

void Assembler::EmitFldz() {
  mCode.Emit8(0xD9);
  mCode.Emit8(0xEE);
}

void Assembler::EmitEmms() {
  mCode.Emit8(0x0F);
  mCode.Emit8(0x77);
}
