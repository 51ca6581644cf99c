// Writes IA-32 instructions, one function for each form that the back end uses. What can be filled
// in later has 32 bits: the distances of jumps, the addresses, and displacements by kOpen.
#pragma once

#include <cstdint>

#include "script/code/code_unit.h"

// General registers by their numbers in instructions, then those for Doubles.
enum Register : std::uint8_t {
  kEax,
  kEcx,
  kEdx,
  kEbx,
  kEsp,
  kEbp,
  kEsi,
  kEdi,
  kXmm0,
  kXmm7 = kXmm0 + 7,
  kNoRegister = 0xFF,
};

inline bool IsDoubleRegister(Register which) {
  return which >= kXmm0;
}

// A displacement that isn't known yet.
inline constexpr std::int32_t kOpen = 0x7FFFFFFF;

// What an instruction works on besides its register: another register, or a place in memory.
struct Place {
  std::uint8_t mod;
  std::uint8_t rm;
  std::uint8_t index = kEsp;  // which stands for none
  std::uint8_t scale = 0;     // the index counts so often: a power of 2
  std::int32_t displacement = 0;
  Relocation relocation;  // of the displacement

  Place(Register which) : mod(3), rm(which & 7) {}

  static Place At(Register base) { return {0, base, kEsp, 0, 0, {}}; }
  static Place At(Register base, std::int32_t displacement) {
    return {2, base, kEsp, 0, displacement, {}};
  }
  static Place Indexed(Register base, Register index, std::uint8_t scale = 0) {
    return {0, base, index, scale, 0, {}};
  }
  // An address that the linker fills in.
  static Place Absolute(RelocationKind kind, const ScriptString& name,
                        Callee callee = Callee::kProgram) {
    return {0, kEbp, kEsp, 0, 0, {kind, callee, name}};
  }

  bool IsRegister() const { return mod == 3; }
  // The same place, so many bytes further on.
  Place Plus(std::int32_t distance) const {
    Place other = *this;
    other.displacement += distance;
    if (relocation.kind == RelocationKind::kNone) other.mod = 2;
    return other;
  }

 private:
  Place(std::uint8_t mod, std::uint8_t rm, std::uint8_t index, std::uint8_t scale,
        std::int32_t displacement, Relocation relocation)
      : mod(mod),
        rm(rm),
        index(index),
        scale(scale),
        displacement(displacement),
        relocation(std::move(relocation)) {}
};

// The conditions of jumps and of SETcc, by their numbers in instructions. The unsigned ones go with
// comparisons of addresses and of Doubles.
enum class Condition : std::uint8_t {
  kBelow = 2,
  kNotBelow = 3,
  kEqual = 4,
  kNotEqual = 5,
  kBelowOrEqual = 6,
  kAbove = 7,
  kNegative = 8,
  kUnordered = 10,
  kLess = 12,
  kNotLess = 13,
  kLessOrEqual = 14,
  kGreater = 15,
};
inline Condition Opposite(Condition condition) {
  return static_cast<Condition>(static_cast<std::uint8_t>(condition) ^ 1);
}

// The comparisons of CMPSD, which turns a Double into all ones or all zeros.
enum class DoubleComparison : std::uint8_t { kEqual = 0, kLess = 1, kNotEqual = 4, kNotLess = 5 };

class Assembler {
 public:
  explicit Assembler(const ScriptString& name = {}) : mCode(ByteOrder::kLittleEndian, name) {}

  RelocatableCode& Code() { return mCode; }
  std::uint32_t Size() const { return mCode.Size(); }

  // RM is a register or a place in memory.
  void EmitAddRegRM(Register a, const Place& b) { Emit({0x03}, a, b); }
  void EmitSubRegRM(Register a, const Place& b) { Emit({0x2B}, a, b); }
  void EmitXorRegRM(Register a, const Place& b) { Emit({0x33}, a, b); }
  void EmitXorReg8RM8(Register a, const Place& b) { Emit({0x32}, a, b); }
  void EmitCmpRegRM(Register a, const Place& b) { Emit({0x3B}, a, b); }
  void EmitMovRegRM(Register a, const Place& b) { Emit({0x8B}, a, b); }
  void EmitMovRMReg(const Place& a, Register b) { Emit({0x89}, b, a); }
  void EmitMovRM8Reg(const Place& a, Register b) { Emit({0x88}, b, a); }
  void EmitLeaRegRM(Register a, const Place& b) { Emit({0x8D}, a, b); }
  void EmitImulRegRM(Register a, const Place& b) { Emit({0x0F, 0xAF}, a, b); }
  void EmitMovzxRegRM8(Register a, const Place& b) { Emit({0x0F, 0xB6}, a, b); }

  void EmitAddRMImm(const Place& a, std::int32_t value) { EmitWithValue(0x81, 0, a, value); }
  void EmitAndRMImm(const Place& a, std::int32_t value) { EmitWithValue(0x81, 4, a, value); }
  void EmitSubRMImm(const Place& a, std::int32_t value) { EmitWithValue(0x81, 5, a, value); }
  void EmitCmpRMImm(const Place& a, std::int32_t value);
  void EmitMovRMImm(const Place& a, std::int32_t value) { EmitWithValue(0xC7, 0, a, value); }
  void EmitImulRegRMImm(Register a, const Place& b, std::int32_t value) {
    EmitWithValue(0x69, a, b, value);
  }
  void EmitSarRMImm8(const Place& a, std::uint8_t count);
  void EmitMovRM8Imm8(const Place& a, std::uint8_t value);
  void EmitCmpRM8Imm8(const Place& a, std::uint8_t value);
  void EmitTestRM8Imm8(const Place& a, std::uint8_t bits);
  void EmitCmpRM16Imm16(const Place& a, std::uint16_t value);

  void EmitNegRM(const Place& a) { Emit({0xF7}, 3, a); }
  void EmitImulRM(const Place& a) { Emit({0xF7}, 5, a); }  // edx:eax becomes eax times a
  void EmitIdivRM(const Place& a) { Emit({0xF7}, 7, a); }  // edx:eax by a, the rest into edx
  void EmitCdq() { mCode.Emit8(0x99); }                    // the sign of eax fills edx
  void EmitCallRM(const Place& a) { Emit({0xFF}, 2, a); }
  void EmitJmpRM(const Place& a) { Emit({0xFF}, 4, a); }
  void EmitPushRM(const Place& a) { Emit({0xFF}, 6, a); }
  void EmitPopRM(const Place& a) { Emit({0x8F}, 0, a); }
  // Only eax, ecx, edx and ebx have a low byte that can be set.
  void EmitSetRM8(Condition condition, const Place& a) {
    Emit({0x0F, static_cast<std::uint8_t>(0x90 + static_cast<int>(condition))}, 0, a);
  }

  void EmitMovRegImm(Register a, std::int32_t value) { EmitOpcodeReg(0xB8, a, value); }
  // An address that the linker fills in.
  void EmitMovRegAddress(Register a, Relocation address);
  void EmitPushImm(std::int32_t value);
  void EmitPushAddress(Relocation address);
  void EmitPushReg(Register a) { mCode.Emit8(0x50 + a); }
  void EmitPopReg(Register a) { mCode.Emit8(0x58 + a); }
  void EmitPushAll() { mCode.Emit8(0x60); }  // the general registers
  void EmitPopAll() { mCode.Emit8(0x61); }
  void EmitUd2();  // what is never reached
  void EmitNop() { mCode.Emit8(0x90); }
  void EmitRet() { mCode.Emit8(0xC3); }
  void EmitLeave() { mCode.Emit8(0xC9); }

  // Distances count from the end of the instruction. Each gives the offset of its distance field,
  // for PatchJump.
  std::uint32_t EmitCallRel(Relocation function);
  std::uint32_t EmitJmp(std::int32_t distance = 0);
  std::uint32_t EmitJcc(Condition condition, std::int32_t distance = 0);
  void PatchJump(std::uint32_t field, std::uint32_t target) {
    mCode.Write32At(field, target - (field + 4));
  }
  void PatchJumpToHere(std::uint32_t field) { PatchJump(field, Size()); }

  // Doubles and Singles. Results of functions, and nothing else, travel in ST(0).
  void EmitMovsdRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x10}, a, b); }
  void EmitMovsdRMReg(const Place& a, Register b) { Emit({0xF2, 0x0F, 0x11}, b, a); }
  void EmitMovssRMReg(const Place& a, Register b) { Emit({0xF3, 0x0F, 0x11}, b, a); }
  void EmitMovapdRegRM(Register a, const Place& b) { Emit({0x66, 0x0F, 0x28}, a, b); }
  void EmitAddsdRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x58}, a, b); }
  void EmitMulsdRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x59}, a, b); }
  void EmitSubsdRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x5C}, a, b); }
  void EmitDivsdRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x5E}, a, b); }
  void EmitXorpdRegRM(Register a, const Place& b) { Emit({0x66, 0x0F, 0x57}, a, b); }
  void EmitUcomisdRegRM(Register a, const Place& b) { Emit({0x66, 0x0F, 0x2E}, a, b); }
  void EmitCmpsdRegRM(Register a, const Place& b, DoubleComparison comparison);
  void EmitMovdRMReg(const Place& a, Register b) { Emit({0x66, 0x0F, 0x7E}, b, a); }
  void EmitCvtss2sdRegRM(Register a, const Place& b) { Emit({0xF3, 0x0F, 0x5A}, a, b); }
  void EmitCvtsd2ssRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x5A}, a, b); }
  void EmitCvtsi2sdRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x2A}, a, b); }
  void EmitCvtsd2siRegRM(Register a, const Place& b) { Emit({0xF2, 0x0F, 0x2D}, a, b); }
  void EmitFldSingle(const Place& a) { Emit({0xD9}, 0, a); }
  void EmitFstpSingle(const Place& a) { Emit({0xD9}, 3, a); }
  void EmitFldDouble(const Place& a) { Emit({0xDD}, 0, a); }
  void EmitFstpDouble(const Place& a) { Emit({0xDD}, 3, a); }
  void EmitFldz();
  void EmitEmms();  // empties the x87 registers
  void EmitFldcw(const Place& a) { Emit({0xD9}, 5, a); }
  void EmitLdmxcsr(const Place& a) { Emit({0x0F, 0xAE}, 2, a); }

 protected:
  RelocatableCode mCode;

 private:
  // `reg` is a register, or the digit that completes the opcode.
  void Emit(std::initializer_list<std::uint8_t> opcode, std::uint8_t reg, const Place& place);
  void EmitWithValue(std::uint8_t opcode, std::uint8_t reg, const Place& place, std::int32_t value);
  void EmitOpcodeReg(std::uint8_t opcode, Register which, std::int32_t value);
};
