// Values in raw bytes: unaligned access, and the reversal of integers that were stored in the other
// byte order.
#pragma once

#include <cstring>
#include <type_traits>

#include "db/kernel/base/integers.h"

constexpr u16 ReverseBytes(u16 value) {
  return __builtin_bswap16(value);
}
constexpr u32 ReverseBytes(u32 value) {
  return __builtin_bswap32(value);
}
constexpr u64 ReverseBytes(u64 value) {
  return __builtin_bswap64(value);
}
constexpr i16 ReverseBytes(i16 value) {
  return static_cast<i16>(__builtin_bswap16(value));
}
constexpr i32 ReverseBytes(i32 value) {
  return static_cast<i32>(__builtin_bswap32(value));
}
constexpr i64 ReverseBytes(i64 value) {
  return static_cast<i64>(__builtin_bswap64(value));
}

// Reads a T from bytes of any alignment, in the machine's order.
template <class T>
T Load(const void* bytes) {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// Writes a T to bytes of any alignment, in the machine's order. Name T at the call, so that the
// width written can be seen there: Store<u16>(page + 2, count).
template <class T>
void Store(void* bytes, std::type_identity_t<T> value) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::memcpy(bytes, &value, sizeof value);
}

// The same for integers of a file whose order may differ from the machine's.
template <class T>
T LoadStored(const void* bytes, bool reversed) {
  const T value = Load<T>(bytes);
  return reversed ? ReverseBytes(value) : value;
}

template <class T>
void StoreStored(void* bytes, std::type_identity_t<T> value, bool reversed) {
  Store<T>(bytes, reversed ? ReverseBytes(value) : value);
}

// Reverse one stored integer (or floating-point value) in place.
inline void SwapBytes2(void* value) {
  Store<u16>(value, ReverseBytes(Load<u16>(value)));
}
inline void SwapBytes4(void* value) {
  Store<u32>(value, ReverseBytes(Load<u32>(value)));
}
inline void SwapBytes8(void* value) {
  Store<u64>(value, ReverseBytes(Load<u64>(value)));
}
