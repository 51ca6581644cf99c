/*
 * Pins the hash to fixed numbers, since stored ones must keep matching, and checks that blanks
 * don't count and that similar texts differ.
 */
#include "db/kernel/storage/password_hash.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

namespace {

TEST(PasswordHashTest, StaysTheSameForever) {
  const FBL_PasswordHash hash("Secret 1");
  EXPECT_EQ(hash.words[0], 1558830542u);
  EXPECT_EQ(hash.words[1], 1073527931u);
  EXPECT_EQ(FBL_PasswordHash("Se\tcret1"), hash);
  EXPECT_EQ(FBL_PasswordHash("  "), FBL_PasswordHash());
}

TEST(PasswordHashTest, TellsSimilarPasswordsApart) {
  std::set<std::pair<u32, u32>> hashes;
  for (int i = 0; i < 20000; ++i) {
    const FBL_PasswordHash hash(std::to_string(i).c_str());
    // Bit 31 must be clear in both words, which one test of their OR shows.
    EXPECT_EQ((hash.words[0] | hash.words[1]) >> 31, 0u);
    hashes.emplace(hash.words[0], hash.words[1]);
  }
  EXPECT_EQ(hashes.size(), 20000u);
}

}  // namespace
