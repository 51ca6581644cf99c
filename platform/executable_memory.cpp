#include "platform/executable_memory.h"

#include <sys/mman.h>

namespace platform {

ExecutableMemory::ExecutableMemory(std::size_t size) : mSize(size) {
  void* const memory =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  mData = memory == MAP_FAILED ? nullptr : static_cast<std::uint8_t*>(memory);
}

ExecutableMemory::~ExecutableMemory() {
  if (mData) munmap(mData, mSize);
}

bool ExecutableMemory::Seal() {
  if (!mData || mprotect(mData, mSize, PROT_READ | PROT_EXEC) != 0) return false;
  // Some processors, though not x86, would go on to run what they had read there before.
  char* const start = reinterpret_cast<char*>(mData);
  __builtin___clear_cache(start, start + mSize);
  return true;
}

}  // namespace platform
