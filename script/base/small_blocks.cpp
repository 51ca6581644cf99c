#include "script/base/small_blocks.h"

#include "script/base/program_heap.h"

// A block of up to 63 words comes from the free list of its size, or else from the front of a
// region that is kept for such blocks. A free block holds the address of the next one of its list.
// What the region has no room for comes from the heap, so that the host gets it back.
namespace {

constexpr std::int32_t kWord = 4;
#ifdef __SANITIZE_ADDRESS__
constexpr std::int32_t kListCount = 0;  // the heap notices a block's misuse, a free list doesn't
#else
constexpr std::int32_t kListCount = 64;  // the first stays empty
#endif
constexpr std::int32_t kRegionSize = 16 << 20;

struct FreeBlock {
  FreeBlock* next;
};

FreeBlock* freeLists[kListCount + 1];
alignas(8) char region[kRegionSize];  // takes memory only as far as it has been used
std::int32_t regionUsed;
std::int32_t blockCount;

std::int32_t CountWords(std::int32_t size) {
  return static_cast<std::int32_t>((static_cast<std::uint32_t>(size) + kWord - 1) / kWord);
}

bool IsInRegion(const void* block) {
  return reinterpret_cast<std::uintptr_t>(block) - reinterpret_cast<std::uintptr_t>(region) <
         kRegionSize;
}

void* Allocate(std::int32_t size) {
  const std::int32_t words = CountWords(size);
  if (words >= kListCount) return HeapAllocate(size);
  if (FreeBlock* const block = freeLists[words]) {
    freeLists[words] = block->next;
    return block;
  }
  const std::int32_t needed = words * kWord;
  if (needed > kRegionSize - regionUsed) return HeapAllocate(size);
  char* const block = region + regionUsed;
  regionUsed += needed;
  return block;
}

}  // namespace

void* SmallBlockAllocate(std::int32_t size) {
  void* const block = size > 0 ? Allocate(size) : nullptr;
  if (block) blockCount++;
  return block;
}

void SmallBlockFree(void* block, std::int32_t size) {
  if (!block) return;
  blockCount--;
  if (!IsInRegion(block)) return HeapFree(block);
  const std::int32_t words = CountWords(size);
  auto* const freeBlock = static_cast<FreeBlock*>(block);
  freeBlock->next = freeLists[words];
  freeLists[words] = freeBlock;
}

std::int32_t CountSmallBlocks() {
  return blockCount;
}
