/*
 * Creates, indexes, grows, shrinks and disposes of the arrays of compiled programs. An array is a
 * record with the lengths of its dimensions right behind it, and a separate heap block for the
 * elements that starts with an ElementArea. The first index runs fastest in that block, and
 * finding, moving and releasing elements all rely on this order. For a Redim, elements move from
 * the old array to a new one, then the two records swap contents, so the old address holds the new
 * array. Failures raise an exception and give null or 0.
 */
#include "script/runtime/arrays.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstring>
#include <limits>
#include <utility>

#include "script/base/check.h"
#include "script/base/program_heap.h"
#include "script/base/small_blocks.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/objects.h"

namespace {

// In front of the elements. Its size keeps Doubles aligned.
struct ElementArea {
  // Counts the elements' room alone, without this head.
  std::int64_t capacity;  // in bytes
};

// Head and elements together stay within a signed 32-bit size, which leaves 2147483639 bytes for
// the elements.
constexpr std::int64_t kMostBytes = std::numeric_limits<std::int32_t>::max() - sizeof(ElementArea);

ElementArea* AreaOf(const RuntimeArray& array) {
  // The head lies directly before the first element. An array without a block gives null, which is
  // passed on as it is when memory is reserved or freed.
  return array.elements ? reinterpret_cast<ElementArea*>(array.elements) - 1 : nullptr;
}

// Gives the elements room for so many bytes, and the bytes beyond the old room are undefined. False
// if there is no memory; the array is as it was then.
bool ReserveElements(RuntimeArray& array, std::int64_t capacity) {
  if (capacity > kMostBytes) return false;
  // The result goes into a variable of its own, so a failure leaves array.elements as it was.
  // Success may move the block, and older pointers to elements are then stale.
  auto* const area = static_cast<ElementArea*>(
      HeapReallocate(AreaOf(array), sizeof(ElementArea) + static_cast<std::size_t>(capacity)));
  if (!area) return false;
  area->capacity = capacity;
  array.elements = reinterpret_cast<std::uint8_t*>(area + 1);
  return true;
}

// Freeing computes the size again from the dimension count, so that count must not change while
// the array lives.
std::int32_t SizeOfRecord(std::int32_t dimensionCount) {
  return static_cast<std::int32_t>(sizeof(RuntimeArray) + sizeof(std::int32_t) * dimensionCount);
}

// More than any array can have where there are too many.
std::int64_t CountElements(const RuntimeArray& array) {
  constexpr std::int64_t kTooMany = std::int64_t{1} << 31;
  std::int64_t count = 1;
  bool isEmpty = false;
  for (std::int32_t i = 0; i < array.dimensionCount; i++) {
    const std::int64_t length = array.Lengths()[i];
    isEmpty = isEmpty || length == 0;
    // The cap keeps the product within 64 bits. Three lengths of 65536 give 65536, then 2^32 cut
    // to 2^31, then 2^47 cut to 2^31, which AllocateElements refuses even for elements of one
    // byte.
    count = std::min(count * length, kTooMany);
  }
  return isEmpty ? 0 : count;
}

// Null if there is no memory. The elements are 0.
std::uint8_t* AllocateElements(std::int64_t size) {
  if (size > kMostBytes) return nullptr;
  auto* const area = static_cast<ElementArea*>(
      HeapAllocateCleared(sizeof(ElementArea) + static_cast<std::size_t>(size)));
  if (!area) return nullptr;
  area->capacity = size;
  return reinterpret_cast<std::uint8_t*>(area + 1);
}

void FreeArray(RuntimeArray* array) {
  // The block goes first, because its address stands in the record. References in the elements
  // must have been released or moved by now.
  HeapFree(AreaOf(*array));
  SmallBlockFree(array, SizeOfRecord(array->dimensionCount));
}

void ReleaseElement(std::uint8_t* element, ArrayContent content) {
  void* value;
  std::memcpy(&value, element, sizeof value);
  if (content == ArrayContent::kStrings) {
    StringRecord::Release(static_cast<StringRecord*>(value));
  } else {
    RuntimeUnlockObject(static_cast<RuntimeObject*>(value));
  }
}

// The elements from `place` on whose indexes below `dimension` are fixed, the last index fastest.
void ReleaseElements(const RuntimeArray& array, ArrayContent content, std::int32_t dimension,
                     std::uint8_t* place, std::uint32_t stride) {
  // With lengths 2 and 3 and elements of 4 bytes, dimension 0 steps by 4 and dimension 1 by 8, so
  // the offsets come in the order 0, 8, 16, 4, 12, 20.
  if (dimension == array.dimensionCount) return ReleaseElement(place, content);
  const std::uint32_t length = array.Lengths()[dimension];
  for (std::uint32_t i = 0; i < length; i++, place += stride) {
    ReleaseElements(array, content, dimension + 1, place, stride * length);
  }
}

// The elements whose indexes above `dimension` are fixed. Those of the first dimension lie side by
// side.
void MoveElements(const RuntimeArray& source, std::uint8_t* from, const RuntimeArray& target,
                  std::uint8_t* to, std::int32_t dimension) {
  const std::uint32_t common = std::min(source.Lengths()[dimension], target.Lengths()[dimension]);
  if (dimension == 0) {
    std::memcpy(to, from, common * source.elementSize);
    // A reference moves with its bytes. If it stayed here as well, disposing of both arrays would
    // release it twice.
    std::memset(from, 0, common * source.elementSize);
    return;
  }
  // Each array needs strides from its own lengths: for dimension 1 and elements of 4 bytes, a
  // first length of 2 gives 8 and one of 5 gives 20.
  const auto strideOf = [dimension](const RuntimeArray& array) {
    std::uint32_t stride = array.elementSize;
    for (std::int32_t i = 0; i < dimension; i++) stride *= array.Lengths()[i];
    return stride;
  };
  const std::uint32_t fromStride = strideOf(source);
  const std::uint32_t toStride = strideOf(target);
  for (std::uint32_t i = 0; i < common; i++, from += fromStride, to += toStride) {
    MoveElements(source, from, target, to, dimension - 1);
  }
}

// Compares dimension count and element size only; the lengths may differ.
bool HaveSameShape(const RuntimeArray& a, const RuntimeArray& b) {
  return Check(a.dimensionCount == b.dimensionCount && a.elementSize == b.elementSize, "Arrays");
}

// Whether the array is there, has one dimension, and the index is one of its own or one of `extra`
// more. Otherwise an exception was raised.
bool CheckIndex(const RuntimeArray* array, std::int32_t index, std::int64_t extra) {
  // With `extra` 1, an index equal to the length passes, which lets an insertion append. The sum
  // is made in 64 bits and can't wrap.
  const bool isInside = array && Check(array->dimensionCount == 1, "Arrays") && index >= 0 &&
                        index < array->Lengths()[0] + extra;
  if (!isInside) RaiseNewException(BuiltInClass::kOutOfBoundsException);
  return isInside;
}

}  // namespace

RuntimeArray* RuntimeCreateArray(std::int32_t dimensionCount, std::int32_t elementSize, ...) {
  // The code for big-endian machines reads and writes whole words.
  if (std::endian::native == std::endian::big) elementSize = std::max(elementSize, 4);
  const std::int32_t size = SizeOfRecord(dimensionCount);
  auto* const array = static_cast<RuntimeArray*>(SmallBlockAllocate(size));
  if (array) {
    *array = {1, elementSize, dimensionCount, nullptr};
    std::va_list bounds;
    va_start(bounds, elementSize);
    for (std::int32_t i = 0; i < dimensionCount; i++) {
      // A bound of 9 gives length 10, while -1 and anything below give 0. Adding 1u makes the sum
      // unsigned, so the largest bound doesn't overflow.
      array->Lengths()[i] = std::max(va_arg(bounds, std::int32_t), -1) + 1u;
    }
    va_end(bounds);
    const std::int64_t count = CountElements(*array);
    // An empty array is valid without a block; its elements pointer stays null.
    if (count == 0) return array;
    array->elements = AllocateElements(count * elementSize);
    if (array->elements) return array;
    // The record is given back before the exception is raised below, where a failure to get the
    // record ends up as well.
    SmallBlockFree(array, size);
  }
  RaiseNewException(BuiltInClass::kOutOfMemoryException);
  return nullptr;
}

void RuntimeDisposeArray(RuntimeArray* array, ArrayContent content) {
  if (!array) return;
  if (content != ArrayContent::kPlain && array->elements) {
    ReleaseElements(*array, content, 0, array->elements, array->elementSize);
  }
  FreeArray(array);
}

void RuntimeMoveArrayElements(RuntimeArray* source, RuntimeArray* target) {
  if (!source || !target || !HaveSameShape(*source, *target)) return;
  // An empty array may have no block to copy from or to.
  if (CountElements(*source) == 0 || CountElements(*target) == 0) return;
  MoveElements(*source, source->elements, *target, target->elements, source->dimensionCount - 1);
}

void RuntimeSwapArrays(RuntimeArray* a, RuntimeArray* b) {
  if (!a || !b || !HaveSameShape(*a, *b)) return;
  // The lengths lie behind the record, so this swap misses them and they are exchanged separately.
  // Equal dimension counts make both records the same size.
  std::swap(*a, *b);
  std::swap_ranges(a->Lengths(), a->Lengths() + a->dimensionCount, b->Lengths());
}

void* RuntimeFindArrayElement(RuntimeArray* array, ...) {
  if (!array) {
    RaiseNewException(BuiltInClass::kOutOfBoundsException);
    return nullptr;
  }
  // Where a later dimension is empty, the earlier ones may have any size.
  std::uint32_t offset = 0;
  std::uint32_t stride = array->elementSize;
  bool isInside = true;
  std::va_list indexes;
  va_start(indexes, array);
  for (std::int32_t i = 0; i < array->dimensionCount && isInside; i++) {
    // As an unsigned number, -1 becomes 4294967295, so one comparison rejects negative indexes
    // too.
    const std::uint32_t index = va_arg(indexes, std::uint32_t);
    const std::uint32_t length = array->Lengths()[i];
    isInside = index < length;
    // Lengths 2 and 3, elements of 4 bytes and indexes 1 and 2 give 4 * 1 + 8 * 2 = 20.
    offset += stride * index;
    stride *= length;
  }
  va_end(indexes);
  if (isInside) return array->elements + offset;
  RaiseNewException(BuiltInClass::kOutOfBoundsException);
  return nullptr;
}

void RuntimeRemoveArrayElement(RuntimeArray* array, std::int32_t index) {
  if (!CheckIndex(array, index, 0)) return;
  // Lowered first, so that length - index counts the elements behind the removed one: for 5
  // elements and index 1, three move down. The block keeps its room for later insertions.
  const std::uint32_t length = --array->Lengths()[0];
  std::uint8_t* const place = array->elements + index * array->elementSize;
  std::memmove(place, place + array->elementSize, (length - index) * array->elementSize);
}

void* RuntimeInsertArrayElement(RuntimeArray* array, std::int32_t index) {
  if (!CheckIndex(array, index, 1)) return nullptr;
  std::uint32_t& length = array->Lengths()[0];
  const std::int32_t elementSize = array->elementSize;
  // Four elements of 4 bytes need 20 for a fifth, and 30 are reserved. The sixth and seventh then
  // fit without a move.
  const std::int64_t needed = (std::int64_t{length} + 1) * elementSize;
  const std::int64_t capacity = array->elements ? AreaOf(*array)->capacity : 0;
  // Room for half as much again, where there is so much.
  if (needed > capacity && !ReserveElements(*array, needed + needed / 2) &&
      !ReserveElements(*array, needed)) {
    RaiseNewException(BuiltInClass::kOutOfMemoryException);
    return nullptr;
  }
  // Computed only now, since reserving may have moved the block.
  std::uint8_t* const place = array->elements + index * elementSize;
  std::memmove(place + elementSize, place, (length - index) * elementSize);
  std::memset(place, 0, elementSize);
  length++;
  return place;
}

std::int32_t RuntimeUbound(RuntimeArray* array) {
  // For an empty array, 0 - 1 wraps and the cast gives -1.
  if (array) return static_cast<std::int32_t>(array->Lengths()[0] - 1);
  RaiseNewException(BuiltInClass::kNilObjectException);
  return 0;
}

std::int32_t RuntimeUbound2Param(RuntimeArray* array, std::int32_t dimension) {
  // A null array goes this way for any dimension, so it raises the nil exception and not the one
  // for bounds.
  if (!array || dimension == 1) return RuntimeUbound(array);
  if (dimension == -1) return array->dimensionCount;
  if (dimension > 1 && dimension <= array->dimensionCount) {
    return static_cast<std::int32_t>(array->Lengths()[dimension - 1] - 1);
  }
  RaiseNewException(BuiltInClass::kOutOfBoundsException);
  return 0;
}
