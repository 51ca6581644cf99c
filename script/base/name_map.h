#pragma once

#include <cstdint>
#include <deque>
#include <string_view>
#include <unordered_map>

#include "script/base/script_string.h"

// Equal names, letter case aside, meet in the same bucket: both fold with one table.
struct NameHash {
  std::size_t operator()(std::string_view name) const {
    std::size_t hash = 2166136261u;
    for (const char c : name) {
      hash = (hash ^ StringUpperCaseTable[static_cast<std::uint8_t>(c)]) * 16777619u;
    }
    return hash;
  }
};
struct NameEqual {
  bool operator()(std::string_view a, std::string_view b) const { return EqualNames(a, b); }
};

// A map from names to values that remembers the order in which the names were first added.
template <class Value>
class NameMap {
 public:
  struct Entry {
    ScriptString name;  // as it was first added
    Value value;
  };

  // Adds the name, or replaces the value that it has.
  void Add(const ScriptString& name, Value value) {
    if (Value* const present = Find(name.View())) {
      *present = std::move(value);
      return;
    }
    mEntries.push_back({name, std::move(value)});
    mIndex.emplace(mEntries.back().name.View(), &mEntries.back());
  }

  // Null for an unknown name. Valid as long as the map.
  Value* Find(std::string_view name) {
    const auto place = mIndex.find(name);
    return place == mIndex.end() ? nullptr : &place->second->value;
  }
  const Value* Find(std::string_view name) const { return const_cast<NameMap*>(this)->Find(name); }

  std::size_t Count() const { return mEntries.size(); }
  void Clear() {
    mIndex.clear();
    mEntries.clear();
  }
  auto begin() const { return mEntries.begin(); }
  auto end() const { return mEntries.end(); }

  NameMap() = default;
  NameMap(const NameMap&) = delete;  // the index points into the entries
  NameMap& operator=(const NameMap&) = delete;

 private:
  std::deque<Entry> mEntries;  // which don't move when it grows
  std::unordered_map<std::string_view, Entry*, NameHash, NameEqual> mIndex;
};

// What the language's words and the link names of a program are kept in.
using StringMap = NameMap<std::uint32_t>;
