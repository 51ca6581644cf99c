/*
 * Checks the answers of the base item and how GetStringObject cuts a text, with a small item that
 * supplies a fixed text.
 */
#include "db/kernel/field/item.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace {

class TextItem : public OBL_Item {
 public:
  explicit TextItem(const char* text) : OBL_Item(kText), mText(text) {}
  char* GetString(RecID, char* buffer, u32 size) override {
    // Needs a size of at least 1, which GetStringObject ensures by passing length + 1.
    const u32 count = std::min(mText.Length(), size - 1);
    std::memcpy(buffer, mText.CString(), count);
    buffer[count] = 0;
    return buffer + count;
  }
  u32 GetLength(RecID) override { return mText.Length(); }

 private:
  FBL_String mText;
};

TEST(ItemTest, AMissingOperandIsNullForEveryRecord) {
  // One item for each operation, because the NULL mark stays set and would hide an operation that
  // forgot it.
  OBL_Item number, big, real, text, object;
  char buffer[4] = "abc";
  EXPECT_EQ(number.GetLong(1), 0);
  EXPECT_EQ(big.GetLLong(1), 0);
  EXPECT_EQ(real.GetDouble(1), 0);
  EXPECT_EQ(text.GetString(1, buffer, sizeof buffer), buffer);
  EXPECT_STREQ(buffer, "");
  EXPECT_EQ(object.GetStringObject(1, 10), "");
  for (const OBL_Item* item : {&number, &big, &real, &text, &object}) EXPECT_TRUE(item->IsNull());
}

TEST(ItemTest, StringObjectsAreCutToTheLength) {
  TextItem item("abcdef");
  EXPECT_EQ(item.GetStringObject(1, 3), "abc");
  EXPECT_EQ(item.GetStringObject(1, 6), "abcdef");
  // The item's own length of 6 wins over the limit, so adding 1 for the zero byte can't overflow.
  EXPECT_EQ(item.GetStringObject(1, 0xFFFFFFFF), "abcdef");
  EXPECT_EQ(item.GetStringObject(1, 0), "");
}

}  // namespace
