#include "script_base/small_blocks.h"

#include "script_base/block_pool.h"
#include "script_base/program_heap.h"

// There is a pool for each size of up to 63 words. What is larger comes from the heap itself.
namespace {

constexpr std::int32_t kWord = 4;
#ifdef __SANITIZE_ADDRESS__
constexpr std::int32_t kPoolCount = 1;  // the heap notices a block's misuse, a pool doesn't
#else
constexpr std::int32_t kPoolCount = 64;  // the first stays empty
#endif

BlockPool pools[kPoolCount];
std::int32_t largeCount;

std::int32_t CountWords(std::int32_t size) {
  return static_cast<std::int32_t>((static_cast<std::uint32_t>(size) + kWord - 1) / kWord);
}

[[gnu::noinline]] void* AllocateLarge(std::int32_t size) {
  void* const block = size > 0 ? HeapAllocate(size) : nullptr;
  if (block) largeCount++;
  return block;
}

[[gnu::noinline]] void FreeLarge(void* block) {
  largeCount--;
  HeapFree(block);
}

}  // namespace

void* SmallBlockAllocate(std::int32_t size) {
  const std::int32_t words = CountWords(size);
  const bool hasPool = words > 0 && words < kPoolCount;
  return hasPool ? pools[words].Allocate(words * kWord) : AllocateLarge(size);
}

void SmallBlockFree(void* block, std::int32_t size) {
  if (!block) return;
  if (CountWords(size) < kPoolCount) return BlockPool::Free(block);
  FreeLarge(block);
}

std::int32_t CountSmallBlocks() {
  std::int32_t count = largeCount;
  for (const BlockPool& pool : pools) count += pool.CountUsed();
  return count;
}
