// Memory for the many small blocks that texts and objects of programs are made of. One thread at a
// time uses it, as it is with all that runs a program.
#pragma once

#include <cstdint>

// Null when there is no memory, or nothing to allocate. The contents aren't cleared.
void* SmallBlockAllocate(std::int32_t size);

// The size must be the one that the block was allocated with.
void SmallBlockFree(void* block, std::int32_t size);

// How many blocks are in use. A program that has ended leaves as many as there were before.
std::int32_t CountSmallBlocks();
