#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "script/base/check.h"

// The compiler's growable array. Its elements move when it grows.
template <class T>
class SimpleVector {
 public:
  SimpleVector() = default;
  SimpleVector(std::initializer_list<T> elements) : mElements(elements) {}

  std::int32_t Count() const { return static_cast<std::int32_t>(mElements.size()); }
  bool IsEmpty() const { return mElements.empty(); }
  void Reserve(std::int32_t capacity) { mElements.reserve(capacity); }
  void Clear() { mElements.clear(); }

  void Append(T element) { mElements.push_back(std::move(element)); }
  template <class... Arguments>
  T& Emplace(Arguments&&... arguments) {
    return mElements.emplace_back(std::forward<Arguments>(arguments)...);
  }
  // 0 <= index <= Count().
  void Insert(std::int32_t index, T element) {
    if (!Check(index >= 0 && index <= Count(), "SimpleVector")) return;
    mElements.insert(mElements.begin() + index, std::move(element));
  }
  void RemoveAt(std::int32_t index) {
    if (!Check(index >= 0 && index < Count(), "SimpleVector")) return;
    mElements.erase(mElements.begin() + index);
  }
  // The first element equal to this one, if there is one.
  void Remove(const T& element) {
    const auto place = std::find(mElements.begin(), mElements.end(), element);
    if (place != mElements.end()) mElements.erase(place);
  }

  // A default element where there is none.
  T Get(std::int32_t index) const {
    return Check(index >= 0 && index < Count(), "SimpleVector") ? mElements[index] : T();
  }
  // Grows the vector up to the index.
  T& At(std::int32_t index) {
    if (index >= Count()) mElements.resize(index + 1);
    return mElements[index];
  }
  // Within the vector only.
  T& operator[](std::int32_t index) { return mElements[index]; }
  const T& operator[](std::int32_t index) const { return mElements[index]; }

  // The last element; the vector must have one.
  T& Top() { return mElements.back(); }
  const T& Top() const { return mElements.back(); }
  void Pop() {
    if (Check(!mElements.empty(), "SimpleVector")) mElements.pop_back();
  }

  auto begin() { return mElements.begin(); }
  auto end() { return mElements.end(); }
  auto begin() const { return mElements.begin(); }
  auto end() const { return mElements.end(); }

 private:
  std::vector<T> mElements;
};
