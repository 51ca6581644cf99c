#include "script_base/small_blocks.h"

#include <cstdlib>
#include <cstring>

// A block of up to 63 words comes from the free list of its size, or else from the front of the
// current chunk. A free block holds the address of the next one of its list. Chunks are never given
// back.
namespace {

constexpr std::int32_t kWord = 4;
#ifdef __SANITIZE_ADDRESS__
constexpr std::int32_t kListCount = 0;  // the heap notices a block's misuse, a free list doesn't
#else
constexpr std::int32_t kListCount = 64;  // the first stays empty
#endif
constexpr std::int32_t kChunkSize = 8192;

struct FreeBlock {
  FreeBlock* next;
};

FreeBlock* freeLists[kListCount + 1];
char* chunk;
std::int32_t chunkLeft;
std::int32_t blockCount;

std::int32_t CountWords(std::int32_t size) {
  return static_cast<std::int32_t>((static_cast<std::uint32_t>(size) + kWord - 1) / kWord);
}

void* Allocate(std::int32_t size) {
  const std::int32_t words = CountWords(size);
  if (words >= kListCount) return std::malloc(size);
  if (FreeBlock* const block = freeLists[words]) {
    freeLists[words] = block->next;
    return block;
  }
  const std::int32_t needed = words * kWord;
  if (needed > chunkLeft) {
    char* const newChunk = static_cast<char*>(std::malloc(kChunkSize));
    if (!newChunk) return nullptr;
    chunk = newChunk;
    chunkLeft = kChunkSize;
  }
  char* const block = chunk;
  chunk += needed;
  chunkLeft -= needed;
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
  const std::int32_t words = CountWords(size);
  if (words >= kListCount) {
    std::free(block);
    return;
  }
  auto* const freeBlock = static_cast<FreeBlock*>(block);
  freeBlock->next = freeLists[words];
  freeLists[words] = freeBlock;
}

std::int32_t CountSmallBlocks() {
  return blockCount;
}
