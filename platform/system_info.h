#pragma once

#include <cstdint>

namespace platform {

// Names the calling thread among those that run now. Never 0.
std::uint32_t GetThreadId();

// Milliseconds since the machine started; wraps at 2^32.
std::uint32_t GetMillisecondTick();

// Bytes of memory in the machine, at most 2^31 - 1: a 32-bit process can't use more.
std::uint32_t GetPhysicalMemory();

// A process has 2 to 4 GB of addresses for everything in it. What is sized by the physical memory
// must stay below these as well.
inline constexpr std::uint32_t kLargestCache = 256u << 20;
inline constexpr std::uint32_t kLargestSortBuffer = 64u << 20;

}  // namespace platform
