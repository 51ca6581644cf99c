// The marker behind every call in generated code. A clause binds the markers of the calls that it
// covers; who raises an exception finds them there. 19 bytes:
//
//    0  EB 11        a jump over the rest, for calls that return normally
//    2  4 bytes      a signature once the marker is bound, 0 before
//    6  2 bytes      where the exception goes: the slot's place from the function's ebp, or 0
//    8  6 bytes      0
//   14  E9 4 bytes   a jump to the clause, to which the call returns after an exception
//
// An instruction that removes the call's arguments, 81 C4 and their size, stands before it.
#pragma once

#include <cstdint>

inline constexpr std::uint32_t kMarkerSize = 19;
inline constexpr std::uint32_t kMarkerSignature = 2;
inline constexpr std::uint32_t kMarkerSlot = 6;
inline constexpr std::uint32_t kMarkerJump = 14;

inline constexpr std::uint32_t kBoundInFunction = 0x0411;
// In the main program, which takes an exception only to end.
inline constexpr std::uint32_t kBoundInMain = 0x0412;
