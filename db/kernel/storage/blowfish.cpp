/*
 * Turns a key into subkeys and boxes and runs blocks of eight bytes through them. The constructor
 * mixes the key into a copy of kPi, then lets TransformWords replace the tables it is reading
 * from. Both directions share that code and differ only in the order of the subkeys.
 */
#include "db/kernel/storage/blowfish.h"

#include <algorithm>

#include "db/kernel/base/byte_order.h"

Blowfish::Blowfish(std::span<const u8> key, bool forDecryption) : mTables(kPi) {
  std::size_t next = 0;
  for (u32& subkey : mTables.subkeys) {
    u32 word = 0;
    for (int i = 0; i < 4; ++i) {
      word = word << 8 | key[next];
      // The key must not be empty, or this would divide by zero.
      next = (next + 1) % key.size();
    }
    subkey ^= word;
  }

  // The tables are enciphered with themselves, pair after pair.
  u32 left = 0;
  u32 right = 0;
  const auto fill = [&](std::span<u32> words) {
    for (std::size_t i = 0; i < words.size(); i += 2) {
      // Each pair is the last one enciphered again with the tables as changed so far, so subkeys
      // must come before boxes.
      TransformWords(left, right);
      words[i] = left;
      words[i + 1] = right;
    }
  };
  fill(mTables.subkeys);
  fill(mTables.boxes);

  // Deciphering is enciphering with the subkeys in reverse.
  if (forDecryption) std::reverse(mTables.subkeys.begin(), mTables.subkeys.end());
}

void Blowfish::Transform(const u8* in, u8* out) const {
  // The words of a block are big-endian, whatever the machine.
  u32 left = ReverseBytes(Load<u32>(in));
  u32 right = ReverseBytes(Load<u32>(in + 4));
  TransformWords(left, right);
  Store<u32>(out, ReverseBytes(left));
  Store<u32>(out + 4, ReverseBytes(right));
}

inline u32 Blowfish::Mix(u32 word) const {
  const u32* boxes = mTables.boxes.data();
  return ((boxes[word >> 24] + boxes[256 + (word >> 16 & 255)]) ^ boxes[512 + (word >> 8 & 255)]) +
         boxes[768 + (word & 255)];
}

void Blowfish::TransformWords(u32& left, u32& right) const {
  const auto& subkeys = mTables.subkeys;
  u32 a = left ^ subkeys[0];
  u32 b = right;
  for (int i = 1; i < 17; i += 2) {
    b ^= Mix(a) ^ subkeys[i];
    a ^= Mix(b) ^ subkeys[i + 1];
  }
  // The halves are exchanged here, which lets reversed subkeys undo the rounds.
  left = b ^ subkeys[17];
  right = a;
}
