// Where a program stops for a while, or for good. Generated code compares esp with one word at
// every function's entry, in every loop and before every GoTo, and calls the library when it lies
// below. That happens when the stack is nearly used up, and whenever another thread has raised the
// word.
#pragma once

#include <cstdint>

// Writes the word anew: to its true value, or to the highest one while the current run is asked to
// pause, or has been discarded.
void ResetStackLimit();
// Makes the program that runs now look at its requests at its next safe point. From any thread.
void RaiseStackLimit();

// At a function's entry. `neededStack` is 0 where that isn't much. If this gives 0, the function
// returns at once, with a result of 0.
std::int32_t StackLimitReached(std::uint32_t neededStack);

// In a loop: routine 33.
void YieldToHost();
