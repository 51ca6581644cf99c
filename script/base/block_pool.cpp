#include "script_base/block_pool.h"

#include <algorithm>
#include <cstring>

#include "script_base/program_heap.h"

namespace {

// What the heap needs to remember a block. So one page follows the other without a gap.
constexpr std::int32_t kHeapOverhead = 4;

}  // namespace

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
  LinkBetween(nullptr, *page, mFirst);
  return true;
}

void BlockPool::MoveToEnd(BlockPage& page) {
  if (&page == mLast) return;
  Unlink(page);
  LinkBetween(mLast, page, nullptr);
}

// A page without blocks in use is kept if no other one has free blocks, since the next block may be
// wanted soon.
void BlockPool::Rearrange(BlockPage& page) {
  Unlink(page);
  if (page.usedCount == 0 && mFirst && mFirst->freeBlocks) return HeapFree(&page);
  LinkBetween(nullptr, page, mFirst);
}

std::int32_t BlockPool::CountUsed() const {
  std::int32_t count = 0;
  for (const BlockPage* page = mFirst; page; page = page->next) count += page->usedCount;
  return count;
}

void BlockPool::Clear() {
  while (BlockPage* const page = mFirst) {
    Unlink(*page);
    HeapFree(page);
  }
}

void BlockPool::LinkBetween(BlockPage* previous, BlockPage& page, BlockPage* next) {
  page.previous = previous;
  page.next = next;
  (previous ? previous->next : mFirst) = &page;
  (next ? next->previous : mLast) = &page;
}

void BlockPool::Unlink(BlockPage& page) {
  (page.previous ? page.previous->next : mFirst) = page.next;
  (page.next ? page.next->previous : mLast) = page.previous;
}
