#pragma once

#include <cstddef>

namespace platform {

// Bytes that the calling thread can still put on its stack, a little less than the truth. The first
// call in a thread costs some microseconds, later ones next to nothing. Recursion over outside
// input is limited by this.
std::size_t GetFreeStack();

}  // namespace platform
