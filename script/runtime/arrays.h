// Arrays of compiled programs. Null is an array that isn't there.
//
// The elements stand behind a word that says how much room they have, so that appending one mostly
// moves none. They are released by RuntimeDisposeArray alone; what the other routines drop must
// hold nothing any more.
#pragma once

#include "script/runtime/run_context.h"

// Takes an upper bound for each dimension, and gives null after a raised exception.
RuntimeArray* RuntimeCreateArray(std::int32_t dimensionCount, std::int32_t elementSize, ...);
void RuntimeDisposeArray(RuntimeArray* array, ArrayContent content);

// For Redim. The elements whose indexes lie within the bounds of both arrays move to `target`, and
// are 0 in `source`. Then the two exchange their contents.
void RuntimeMoveArrayElements(RuntimeArray* source, RuntimeArray* target);
void RuntimeSwapArrays(RuntimeArray* a, RuntimeArray* b);

// Takes an index for each dimension. An index out of range raises an exception.
void* RuntimeFindArrayElement(RuntimeArray* array, ...);

// For arrays of one dimension. A new element is 0.
void RuntimeRemoveArrayElement(RuntimeArray* array, std::int32_t index);
void* RuntimeInsertArrayElement(RuntimeArray* array, std::int32_t index);

std::int32_t RuntimeUbound(RuntimeArray* array);
// Of the dimension, counted from 1; the number of dimensions for -1.
std::int32_t RuntimeUbound2Param(RuntimeArray* array, std::int32_t dimension);
