#include "db/kernel/base/hex_text.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>

namespace {

TEST(HexTextTest, WritesSixteenBytesToALine) {
  u8 bytes[18];
  std::iota(bytes, bytes + 18, 0);
  EXPECT_EQ(BinaryToHexText(bytes, 18), "00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F\n10 11");
  EXPECT_EQ(BinaryToHexText(bytes, 2, false, 2), "\t\t\t00 01");
  EXPECT_EQ(BinaryToHexText(nullptr, 0), "");
}

TEST(HexTextTest, ShowsCharactersInAColumn) {
  const std::string padding(46, ' ');
  EXPECT_EQ(BinaryToHexText("A", 1, true), "41" + padding + "\tA");
  EXPECT_EQ(BinaryToHexText("A b~\x7F\x80\nefghijklmnop", 18, true, 1),
            "\t\t41 20 62 7E 7F 80 0A 65 66 67 68 69 6A 6B 6C 6D \tA b~...efghijklm\n"
            "\t\t6E 6F" +
                std::string(43, ' ') + "\tno");
}

TEST(HexTextTest, ReadsBackWhatItWrites) {
  for (u32 length : {0, 1, 15, 16, 17, 300}) {
    std::vector<u8> bytes(length);
    std::iota(bytes.begin(), bytes.end(), 200);
    for (u32 indent : {0, 3}) {
      EXPECT_EQ(HexTextToBinary(BinaryToHexText(bytes.data(), length, false, indent)), bytes);
    }
  }
}

TEST(HexTextTest, ReadsOnlyWhatIsThere) {
  using Bytes = std::vector<u8>;
  EXPECT_EQ(HexTextToBinary(" \n"), Bytes());
  EXPECT_EQ(HexTextToBinary("41 4"), Bytes({0x41}));
  EXPECT_EQ(HexTextToBinary("ff Fe"), Bytes({0xFF, 0xFE}));
  EXPECT_EQ(HexTextToBinary("AABBCC"), Bytes({0xAA, 0xBC}));
}

}  // namespace
