// The index of numbers of a fixed width: their keys are the values themselves.
#pragma once

#include <cmath>

#include "db/kernel/base/number_types.h"
#include "db/kernel/field/field_index.h"

template <class T>
class FBL_NumberIndex : public FBL_FieldIndex {
 public:
  using FBL_FieldIndex::FBL_FieldIndex;

  // An order in which every number has a place: a NaN is the smallest one.
  static i32 Order(T a, T b) {
    if constexpr (kIsFraction<T>) {
      if (std::isnan(a) || std::isnan(b)) return std::isnan(b) - std::isnan(a);
    }
    return (a > b) - (a < b);
  }

  // That of bytes holds no keys: each has a bucket of its own.
  std::unique_ptr<FBL_SecondaryIndex> CreateIndexObject(bool unique) override {
    using Kind = FBL_SecondaryIndex::Kind;
    const Kind kind = sizeof(T) == 1 ? Kind::kByte : unique ? Kind::kUnique : Kind::kNotUnique;
    return MakeFile(kind, unique);
  }
  i32 CompareKeys(const void* a, const void* b) const override {
    return Order(Load<T>(a), Load<T>(b));
  }
  u64 GetRank(const void* key) const override { return RankNumber(Load<T>(key)); }

  // Stored indexes depend on these.
  u16 GetBucketCount() const override {
    if constexpr (kIsFraction<T>) return 1;
    return sizeof(T) == 8 ? 0 : 256;
  }
  // The highest byte, moved so that negative numbers come first.
  u8 GetBucket(const void* key) const override {
    if constexpr (kIsFraction<T> || sizeof(T) == 8 || std::is_same_v<T, FBL_Medium<u32>>) {
      return 0;  // stored indexes have all numbers of UMedium fields in their first bucket
    } else {
      constexpr bool kIsSigned = !(T(-1) > T(0));
      const u8 highest = static_cast<const u8*>(key)[sizeof(T) - 1];
      return static_cast<u8>(highest + (kIsSigned ? 0x80 : 0));
    }
  }

  bool HasOrder() const override { return true; }
};
