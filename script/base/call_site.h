// How a raised exception finds the clause that takes it: a program has a list of its calls that
// clauses cover. After an exception such a call returns to the landing pad of the clause.
#pragma once

#include <cstdint>

// Places are offsets in the code until it is linked, then addresses.
struct CallSite {
  std::uint32_t returnPlace;
  std::uint32_t landingPad;
};

// Stands in front of a landing pad.
struct LandingPadHead {
  std::int32_t slot;       // where the exception goes, from the function's ebp; 0 if nowhere
  std::uint32_t isInMain;  // the main program takes an exception only to end
};
static_assert(sizeof(LandingPadHead) == 8);

// The first instruction of a landing pad, CLC, which generated code has nowhere else. So a call
// that returns there has an exception on its way to the caller.
inline constexpr std::uint8_t kLandingPadStart = 0xF8;
