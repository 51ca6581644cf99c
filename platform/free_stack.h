#pragma once

#include <cstddef>

namespace platform {

// What counts as free on a stack that isn't the thread's own, as hosts with coroutines make them.
inline constexpr std::size_t kUnknownStack = 64u << 10;

// Bytes that the calling thread can still put on its stack, a little less than the truth. The first
// call in a thread costs some microseconds, later ones next to nothing. Recursion over outside
// input is limited by this.
std::size_t GetFreeStack();

}  // namespace platform
