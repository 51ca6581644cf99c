// For tests: lets the heap end early. Replaces functions of the system's library, since limits of
// the system don't hold under an emulator, which also takes long to find that no addresses are
// left. Include it in one file of a program.
#pragma once

#include <malloc.h>

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

inline std::atomic<std::size_t> heapUsed;
inline std::atomic<std::size_t> heapEnd = SIZE_MAX;

// What the heap holds now, and so much more, until the scope ends.
class HeapLimit {
 public:
  explicit HeapLimit(std::size_t more) { heapEnd = heapUsed + more; }
  HeapLimit(const HeapLimit&) = delete;
  ~HeapLimit() { heapEnd = SIZE_MAX; }
};

extern "C" {

void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_memalign(std::size_t alignment, std::size_t size);
void* __libc_realloc(void* block, std::size_t size);
void __libc_free(void* block);
}

// The new block in place of the old one, which stays if there is no room.
template <class Allocation>
void* AllocateWithinLimit(std::size_t size, Allocation allocate, void* old = nullptr) {
  const std::size_t oldSize = malloc_usable_size(old);
  void* const block = heapUsed - oldSize + size > heapEnd ? nullptr : allocate();
  if (block) {
    heapUsed += malloc_usable_size(block) - oldSize;
  } else {
    errno = ENOMEM;
  }
  return block;
}

extern "C" {

__attribute__((visibility("default"))) void* malloc(std::size_t size) noexcept {
  return AllocateWithinLimit(size, [=] { return __libc_malloc(size); });
}

__attribute__((visibility("default"))) void* calloc(std::size_t count, std::size_t size) noexcept {
  return AllocateWithinLimit(count * size, [=] { return __libc_calloc(count, size); });
}

__attribute__((visibility("default"))) int posix_memalign(void** block, std::size_t alignment,
                                                          std::size_t size) noexcept {
  *block = AllocateWithinLimit(size, [=] { return __libc_memalign(alignment, size); });
  return *block ? 0 : ENOMEM;
}

__attribute__((visibility("default"))) void* realloc(void* block, std::size_t size) noexcept {
  return AllocateWithinLimit(
      size, [=] { return __libc_realloc(block, size); }, block);
}

__attribute__((visibility("default"))) void free(void* block) noexcept {
  heapUsed -= malloc_usable_size(block);
  __libc_free(block);
}
}
