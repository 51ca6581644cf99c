// The block cipher Blowfish: blocks of 8 bytes, 16 rounds, keys of any length but 0.
#pragma once

#include <array>
#include <span>

#include "db/kernel/base/integers.h"

class Blowfish {
 public:
  static constexpr u32 kBlockSize = 8;

  // Bytes of the key past the 72nd have no effect. A shorter key is repeated: "ab" and "abab" are
  // the same key.
  Blowfish(std::span<const u8> key, bool forDecryption);

  // Enciphers, or deciphers when made for that; in and out may be the same.
  void Transform(const u8* in, u8* out) const;

  bool HasSameSubkeys(const Blowfish& other) const {
    return mTables.subkeys == other.mTables.subkeys;
  }

 private:
  struct Tables {
    std::array<u32, 18> subkeys;
    std::array<u32, 4 * 256> boxes;
  };
  static const Tables kPi;

  u32 Mix(u32 word) const;
  void TransformWords(u32& left, u32& right) const;

  Tables mTables;
};
