/*
 * Follows one counted object through handles of its own and of its base type; its destructor sets
 * a flag, which shows that it lives until the last handle lets go.
 */
#include "db/kernel/base/sharable.h"

#include <gtest/gtest.h>

namespace {

class Key : public FBL_Sharable {
 public:
  explicit Key(bool& gone) : mGone(gone) {}

 private:
  ~Key() override { mGone = true; }
  bool& mGone;
};

TEST(SharableTest, TheLastHolderDeletes) {
  bool gone = false;
  FBL_Handle<Key> first = MakeSharable<Key>(gone);
  FBL_Handle<FBL_Sharable> second = first;
  FBL_Handle<Key> third;
  third = first;
  const FBL_Handle<Key>& itself = third;
  third = itself;
  EXPECT_EQ(first->ReferenceCount(), 3u);
  EXPECT_EQ(first, third);
  first = nullptr;
  // The source is null already, so third drops its hold and only second remains.
  third = std::move(first);
  EXPECT_FALSE(third);
  EXPECT_FALSE(gone);
  second = {};
  EXPECT_TRUE(gone);
}

}  // namespace
