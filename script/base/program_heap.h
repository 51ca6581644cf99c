// What programs take from the heap. A program that uses up the memory must leave its host enough to
// deal with that. So a reserve is kept, which goes back as soon as nothing else is left, and no
// program gets anything before there is one again. One thread at a time, as it is with all that
// runs a program.
#pragma once

#include <cstddef>

// Null where there is no memory.
void* HeapAllocate(std::size_t size);
void* HeapAllocateCleared(std::size_t size);
// The alignment is a power of 2.
void* HeapAllocateAligned(std::size_t alignment, std::size_t size);
// The block is as it was where there is no memory.
void* HeapReallocate(void* block, std::size_t size);

void HeapFree(void* block);
