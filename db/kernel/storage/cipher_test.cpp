/*
 * Checks the Blowfish ciphers through their public interface: known results in both directions,
 * buffers that aren't whole blocks, the comparison of ciphers and the refusals of CreateCipher.
 * The helpers make keys from hexadecimal digits or from plain text. Each test makes its own
 * ciphers, so the order of the tests doesn't matter.
 */
#include "db/kernel/storage/cipher.h"

#include <gtest/gtest.h>

#include "db/kernel/base/hex_text.h"

namespace {

FBL_KeyHandle MakeKey(std::string_view hex) {
  // The vector ends with this function, so the key has to hold its own copy of the bytes.
  const std::vector<u8> bytes = HexTextToBinary(hex);
  return MakeSharable<FBL_EncryptionKey>(bytes.data(), static_cast<u32>(bytes.size()));
}

FBL_KeyHandle MakeTextKey(std::string_view text) {
  // The length comes from the view, so no closing zero gets into the key and "" makes a key of
  // length 0.
  return MakeSharable<FBL_EncryptionKey>(text.data(), static_cast<u32>(text.size()));
}

TEST(CipherTest, EnciphersThePublishedVectors) {
  const struct {
    const char* key;
    const char* plain;
    const char* enciphered;
  } cases[] = {
      {"00 00 00 00 00 00 00 00", "00 00 00 00 00 00 00 00", "4E F9 97 45 61 98 DD 78"},
      {"FF FF FF FF FF FF FF FF", "FF FF FF FF FF FF FF FF", "51 86 6F D5 B8 5E CB 8A"},
      {"30 00 00 00 00 00 00 00", "10 00 00 00 00 00 00 01", "7D 85 6F 9A 61 30 63 F2"},
      {"01 23 45 67 89 AB CD EF", "11 11 11 11 11 11 11 11", "61 F9 C3 80 22 81 B0 96"},
      {"FE DC BA 98 76 54 32 10", "01 23 45 67 89 AB CD EF", "0A CE AB 0F C6 A0 A2 8D"},
  };
  for (const auto& c : cases) {
    std::vector<u8> block = HexTextToBinary(c.plain);
    CreateCipher(kBlowfish, MakeKey(c.key), false)->TransformBlock(block.data());
    EXPECT_EQ(BinaryToHexText(block.data(), 8), c.enciphered);
    // Starts from the enciphered block that the lines above left behind, and passes one buffer as
    // both input and output: Transform must allow that, as TransformBlock relies on it.
    CreateCipher(kBlowfish, MakeKey(c.key), true)->Transform(block.data(), block.data());
    EXPECT_EQ(BinaryToHexText(block.data(), 8), c.plain);
  }
}

TEST(CipherTest, LeavesAShortTailAsItIs) {
  const auto encryptor = CreateCipher(kBlowfish, MakeTextKey("key"), false);
  const auto decryptor = CreateCipher(kBlowfish, MakeTextKey("key"), true);
  const std::string text = "twenty bytes of text";
  std::string buffer = text;
  auto* bytes = reinterpret_cast<u8*>(buffer.data());
  encryptor->ProcessBuffer(bytes, 20);
  EXPECT_NE(buffer.substr(0, 8), text.substr(0, 8));
  EXPECT_NE(buffer.substr(8, 8), text.substr(8, 8));
  // 20 bytes are two blocks of 8 and a tail of 4, which begins at 16.
  EXPECT_EQ(buffer.substr(16), text.substr(16));
  decryptor->ProcessBuffer(bytes, 20);
  EXPECT_EQ(buffer, text);
}

TEST(CipherTest, TellsKeysApart) {
  const auto cipher = CreateCipher(kBlowfish, MakeTextKey("one"), false);
  // Blowfish repeats the key to fill 18 subkeys of 4 bytes: 24 times "one" and 12 times "oneone"
  // are the same 72 bytes.
  const auto same = CreateCipher(kBlowfish, MakeTextKey("oneone"), false);  // repeats
  const auto other = CreateCipher(kBlowfish, MakeTextKey("onf"), false);
  EXPECT_TRUE(AreSameCipher(cipher, same));
  EXPECT_FALSE(AreSameCipher(cipher, other));
  EXPECT_FALSE(AreSameCipher(cipher, nullptr));
  EXPECT_TRUE(AreSameCipher(nullptr, nullptr));

  // Stored in databases: the text of a key may never change.
  EXPECT_EQ(cipher->GetCheckText(), "2EAE02851772C672");
  EXPECT_EQ(same->GetCheckText(), cipher->GetCheckText());
  EXPECT_FALSE(other->GetCheckText() == cipher->GetCheckText());
  // A decipherer would turn the fixed block into other bytes, so it gets no text rather than one
  // that never matches.
  EXPECT_TRUE(CreateCipher(kBlowfish, MakeTextKey("one"), true)->GetCheckText().IsEmpty());
}

TEST(CipherTest, IsNoneWithoutKeyOrForOtherKinds) {
  EXPECT_FALSE(CreateCipher(kBlowfish, nullptr, false));
  // Here the handle isn't null but its key is empty, which is a check of its own in CreateCipher.
  EXPECT_FALSE(CreateCipher(kBlowfish, MakeTextKey(""), false));
  EXPECT_FALSE(CreateCipher(2, MakeTextKey("key"), false));
}

}  // namespace
