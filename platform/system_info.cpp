/*
 * Asks Linux for the thread's number, the time since the start and the size of the memory, and
 * returns each in 32 bits.
 */
#include "platform/system_info.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

namespace platform {

std::uint32_t GetThreadId() {
  return static_cast<std::uint32_t>(gettid());
}

std::uint32_t GetMillisecondTick() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  // Unsigned arithmetic makes the wrap well defined: 4,294,967 s and 296 ms give 0.
  return static_cast<std::uint32_t>(now.tv_sec) * 1000u +
         static_cast<std::uint32_t>(now.tv_nsec / 1'000'000);
}

std::uint32_t GetPhysicalMemory() {
  // The 32-bit system call behind sysconf wraps at 4 GB in emulators, so it comes second.
  unsigned long long kilobytes = 0;
  if (std::FILE* const file = std::fopen("/proc/meminfo", "re")) {
    if (std::fscanf(file, "MemTotal: %llu", &kilobytes) != 1) kilobytes = 0;
    std::fclose(file);
  }
  std::uint64_t bytes = std::uint64_t{kilobytes} * 1024;
  if (bytes == 0) bytes = std::uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
  // A machine with 8 GB thus reports 2^31 - 1.
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(bytes, 0x7FFFFFFF));
}

}  // namespace platform
