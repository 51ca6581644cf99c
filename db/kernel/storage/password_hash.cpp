#include "db/kernel/storage/password_hash.h"

#include <bit>

// Databases keep the result: with any change here, they would refuse their passwords.
FBL_PasswordHash::FBL_PasswordHash(const char* text) {
  u32 a = 0x243F6A88;
  u32 b = 0x85A308D3;
  u32 sum = 7;
  bool isEmpty = true;
  for (; text != nullptr && *text != 0; ++text) {
    const u8 byte = static_cast<u8>(*text);
    if (byte == ' ' || byte == '\t') continue;
    isEmpty = false;
    a = (std::rotl(a, 7) ^ (byte + sum)) * 0x9E3779B1;
    a ^= a >> 15;
    b = (std::rotl(b, 11) + a) * 0x85EBCA77;
    b ^= b >> 13;
    sum += byte;
  }
  if (isEmpty) return;
  words[0] = a & 0x7FFFFFFF;
  words[1] = b & 0x7FFFFFFF;
}
