#include "script/base/program_heap.h"

#include <cstdlib>
#include <memory>

namespace {

constexpr std::size_t kReserveSize = 256 << 10;

struct FreeBlock {
  void operator()(void* block) const { std::free(block); }
};

std::unique_ptr<void, FreeBlock> reserve;  // goes with the plug-in

template <class Allocation>
void* LeaveReserve(Allocation allocate) {
  if (!reserve) reserve.reset(std::malloc(kReserveSize));
  void* const block = reserve ? allocate() : nullptr;
  if (!block) reserve.reset();
  return block;
}

}  // namespace

void* HeapAllocate(std::size_t size) {
  return LeaveReserve([=] { return std::malloc(size); });
}

void* HeapAllocateCleared(std::size_t size) {
  return LeaveReserve([=] { return std::calloc(1, size); });
}

void* HeapAllocateAligned(std::size_t alignment, std::size_t size) {
  return LeaveReserve([=] {
    void* block = nullptr;
    return posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
  });
}

void* HeapReallocate(void* block, std::size_t size) {
  return LeaveReserve([=] { return std::realloc(block, size); });
}

void HeapFree(void* block) {
  std::free(block);
}
