// How a raised exception finds the clause that takes it.
//
// Behind every call in generated code, and the instruction that removes its arguments (81 C4 and
// their size), stands one that does nothing:
//
//   0F 1F 80 distance    from here to the landing pad of the clause that covers the call, or 0
//
// After an exception the call returns to the landing pad. What the pad needs lies in front of it.
#pragma once

#include <cstdint>

inline constexpr std::uint8_t kCallSite[] = {0x0F, 0x1F, 0x80};

struct LandingPadHead {
  std::int32_t slot;       // where the exception goes, from the function's ebp; 0 if nowhere
  std::uint32_t isInMain;  // the main program takes an exception only to end
};
static_assert(sizeof(LandingPadHead) == 8);

// The first byte of a landing pad, which sets esp with LEA. No call returns to such a byte unless
// an exception is on its way to the caller.
inline constexpr std::uint8_t kLandingPadStart = 0x8D;
