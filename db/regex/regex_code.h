#pragma once

#include <cstdint>
#include <vector>

// The byte code that a pattern compiles to. Each instruction is an opcode byte followed by its
// operands:
//
//   u8 n, n bytes          exactn: the literal; 0xFF means that the next byte is compared as it is
//   u8 n, n bytes, u16 0   charset, charset_not: byte c is in the set when bit c % 8 of bitmap byte
//                          c / 8 is set; the bitmap ends with its last byte that isn't 0
//   i16 displacement       all jumps: the target, counted from the end of this operand
//   i16, u16 count         counted jumps
//   i16, u16 value         set_number_at: the displacement leads to the count operand it resets
//   u8 group, u8 count     start_memory, stop_memory: count groups from this one on, with those
//                          nested in it
//   u8 group               duplicate
//   u16 0                  stop_nowidth
//
// Numbers are little-endian. Code stays below 64 KB and displacements wrap around at 64 KB, so each
// instruction reaches any other.
//
//   a*    on_failure_jump end, a, maybe_finalize_jump to the on_failure_jump
//   a+    dummy_failure_jump to the a, then as a*
//   a?    on_failure_jump end, a
//   a*?   try_next end, on_failure_jump end, a, finalize_push to the on_failure_jump
//   a{2,9}  set_number_at, set_number_at, succeed_n end 2, a, jump_n to the succeed_n 8
//   a|b|c   on_failure_jump to b, a, jump_past_alt, on_failure_jump to c, b, jump end, c
//   (?=a)   start_nowidth, a, stop_nowidth
//   (?!a)   start_nowidth, on_failure_jump to the stop_nowidth, a, pop_and_fail, stop_nowidth

namespace regex {

using Code = std::vector<std::uint8_t>;

constexpr int kMaxCode = 0xFFFF;
constexpr int kMaxRepeat = 32766;
constexpr int kUnbounded = 32767;  // in place of a repeat's upper bound
constexpr std::uint8_t kExactNext = 0xFF;

// The numbers are fixed. unused, finalize_jump and the like that the compiler never emits are kept
// for that.
enum Opcode : std::uint8_t {
  unused,
  exactn,
  begline,
  endline,
  begbuf,
  endbuf,
  endbuf2,
  jump,
  jump_past_alt,
  on_failure_jump,
  finalize_jump,
  maybe_finalize_jump,
  dummy_failure_jump,
  push_dummy_failure,
  succeed_n,
  jump_n,
  try_next,
  finalize_push,
  finalize_push_n,
  set_number_at,
  anychar,
  anychar_repeat,
  charset,
  charset_not,
  start_memory,
  stop_memory,
  start_paren,
  stop_paren,
  casefold_on,
  casefold_off,
  posix_on,
  posix_off,
  start_nowidth,
  stop_nowidth,
  pop_and_fail,
  duplicate,
  wordchar,
  notwordchar,
  wordbeg,
  wordend,
  wordbound,
  notwordbound,
};

inline int NumberAt(const Code& code, int address) {
  return code[address] | code[address + 1] << 8;
}

// Where the jump at `address` leads.
inline int TargetOf(const Code& code, int address) {
  return (address + 3 + NumberAt(code, address + 1)) & 0xFFFF;
}

// The address of the instruction after the one at `address`.
inline int After(const Code& code, int address) {
  switch (code[address]) {
    case exactn:
      return address + 2 + code[address + 1];
    case charset:
    case charset_not:
      return address + 4 + code[address + 1];
    case succeed_n:
    case jump_n:
    case finalize_push_n:
    case set_number_at:
      return address + 5;
    case jump:
    case jump_past_alt:
    case on_failure_jump:
    case finalize_jump:
    case maybe_finalize_jump:
    case dummy_failure_jump:
    case try_next:
    case finalize_push:
    case start_memory:
    case stop_memory:
    case start_nowidth:
    case stop_nowidth:
      return address + 3;
    case duplicate:
      return address + 2;
    default:
      return address + 1;
  }
}

}  // namespace regex
