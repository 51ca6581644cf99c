// What PowerPC programs and the linker agree upon.
//
// r2 always leads to the program's data: the global variables, and behind them the addresses of
// all else that the program names. A function is called through a descriptor, two words with its
// address and what it wants in r2. The library's table has such descriptors, too: for its routines,
// and under kGateName for the function through which C++ enters a program.
#pragma once

#include <cstdint>

// Calls the function whose descriptor r12 leads to, and saves r2 at 20(r1) before.
inline constexpr const char* kPointerGlueName = "%__ptr_glue";

// lwz r2,20(r1): stands behind every call.
inline constexpr std::uint32_t kRestoreDataPointer = 0x80410014;
