#include "script/base/block_pool.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "script/base/program_heap.h"

namespace {

// What the heap needs to remember a block. So one page follows the other without a gap.
constexpr std::int32_t kHeapOverhead = 4;

using Links = BlockPage::Links BlockPage::*;

void Link(BlockPage*& first, BlockPage& page, Links links) {
  page.*links = {nullptr, first};
  if (first) (first->*links).previous = &page;
  first = &page;
}

void Unlink(BlockPage*& first, BlockPage& page, Links links) {
  const auto [previous, next] = page.*links;
  if (next) (next->*links).previous = previous;
  (previous ? (previous->*links).next : first) = next;
}

}  // namespace

void* BlockPool::Allocate(std::int32_t blockSize) {
  if (!mFreePages && !AddPage(blockSize)) return nullptr;
  BlockPage& page = *mFreePages;
  BlockPage::FreeBlock* const block = page.freeBlocks;
  page.freeBlocks = block->next;
  page.usedCount++;
  if (!page.freeBlocks) Unlink(mFreePages, page, &BlockPage::inFree);
  return block;
}

// A page without blocks in use is kept if no other one has free blocks, since the next block may be
// wanted soon.
void BlockPool::Free(void* block) {
  BlockPage& page = *BlockPage::Of(block);
  BlockPool& pool = *page.pool;
  auto* const freeBlock = static_cast<BlockPage::FreeBlock*>(block);
  freeBlock->next = std::exchange(page.freeBlocks, freeBlock);
  if (!freeBlock->next) Link(pool.mFreePages, page, &BlockPage::inFree);
  page.usedCount--;
  const bool isOnlyFree = pool.mFreePages == &page && !page.inFree.next;
  if (page.usedCount > 0 || isOnlyFree) return;
  Unlink(pool.mFreePages, page, &BlockPage::inFree);
  Unlink(pool.mPages, page, &BlockPage::inPool);
  HeapFree(&page);
}

void BlockPool::Clear() {
  while (BlockPage* const page = mPages) {
    mPages = page->inPool.next;
    HeapFree(page);
  }
  mFreePages = nullptr;
}

std::int32_t BlockPool::CountBlocks(std::int32_t blockSize) {
  constexpr std::int32_t kRoom = BlockPage::kSize - kHeapOverhead - sizeof(BlockPage);
  return std::max(kRoom / blockSize, 1);
}

bool BlockPool::AddPage(std::int32_t blockSize) {
  const std::size_t size =
      std::max(sizeof(BlockPage) + static_cast<std::size_t>(CountBlocks(blockSize)) * blockSize,
               BlockPage::kSize - kHeapOverhead);
  auto* const page = static_cast<BlockPage*>(HeapAllocateAligned(BlockPage::kSize, size));
  if (!page) return false;
  std::memset(page, 0, size);
  page->pool = this;
  BlockPage::FreeBlock** end = &page->freeBlocks;
  VisitBlocks(*page, blockSize, [&](char* block) {
    *end = reinterpret_cast<BlockPage::FreeBlock*>(block);
    end = &(*end)->next;
  });
  Link(mPages, *page, &BlockPage::inPool);
  Link(mFreePages, *page, &BlockPage::inFree);
  return true;
}
