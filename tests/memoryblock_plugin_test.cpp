// Edits memory blocks as scripts do, through the host.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <string>
#include <vector>

#include "host/host_fixture.h"
#ifndef __SANITIZE_ADDRESS__
#include "heap_limit.h"
#endif

namespace {

using Bytes = std::vector<std::uint8_t>;

// More than 256, so the pattern of NewBlock begins again at 0 within the block.
constexpr int kSize = 300;

class MemoryBlockTest : public HostTest {
 protected:
  MemoryBlockTest() { host.Load("plugin"); }

  // A block of the bytes 0, 1, 2 ...
  host::Object NewBlock(int size = kSize) {
    host::Object block = host.New("MemoryBlock", size);
    std::iota(block.Bytes().begin(), block.Bytes().end(), 0);
    return block;
  }

  // A copy, which later changes to the block don't reach.
  static Bytes Part(const host::Object& block, int offset, int count) {
    const auto part = block.Bytes().subspan(offset, count);
    return Bytes(part.begin(), part.end());
  }
};

TEST_F(MemoryBlockTest, Values) {
  const host::Object block = NewBlock();
  EXPECT_EQ(block.Get("Size").AsInteger(), kSize);

  // 1.0 is 0x3FF0000000000000, lowest byte first. The offset is odd, and the bytes 0 and 9 at both
  // ends show that just eight were written.
  block.Assign("DoubleValue", 1, 1.0);
  EXPECT_EQ(Part(block, 0, 10), (Bytes{0, 0, 0, 0, 0, 0, 0, 0xF0, 0x3F, 9}));
  EXPECT_EQ(block.Call("DoubleValue", 1).AsDouble(), 1.0);

  // A byte other than 0 reads as true, but true is written as 1.
  block.Bytes()[2] = 0x80;
  EXPECT_TRUE(block.Call("Bool", 2).AsBoolean());
  block.Assign("Bool", 2, true);
  block.Assign("Bool", 3, false);
  EXPECT_EQ(Part(block, 2, 3), (Bytes{1, 0, 0}));

  // Four bytes are written whatever the length: "TEXTUAL" is cut, "AB" is filled up with zeros.
  // The ninth byte, 0x1C, is the untouched one at 28.
  block.Assign("OSType", 20, "TEXTUAL");
  block.Assign("OSType", 24, "AB");
  EXPECT_EQ(block.Call("GetString", 20, 9).AsString(), std::string("TEXTAB\0\0\x1C", 9));
  EXPECT_EQ(block.Call("OSType", 20).AsString(), "TEXT");

  block.Call("SetString", "abc", 40);
  EXPECT_EQ(Part(block, 39, 5), (Bytes{39, 'a', 'b', 'c', 43}));
  // An empty text may begin right behind the last byte.
  EXPECT_EQ(block.Call("GetString", kSize, 0).AsString(), "");
}

// The expected bytes come from a copy of the source taken beforehand, so overlapping ranges must
// act as if all was read before anything is written. 200 bytes from 0 to 5 overlap upwards, from 5
// to 0 downwards.
TEST_F(MemoryBlockTest, CopiesEvenIntoThemselves) {
  for (int count : {0, 10, 200}) {
    for (auto [from, to] : {std::pair{0, 5}, {5, 0}, {0, 90}}) {
      const host::Object block = NewBlock();
      Bytes expected = Part(block, 0, kSize);
      const Bytes source = Part(block, from, count);
      std::copy(source.begin(), source.end(), expected.begin() + to);
      block.Call("CopyBytes", from, count, to);
      EXPECT_EQ(Part(block, 0, kSize), expected) << count << " from " << from << " to " << to;
    }
  }
}

TEST_F(MemoryBlockTest, CopiesToOtherPlaces) {
  const host::Object block = NewBlock();
  const host::Object other = host.New("MemoryBlock", 16);
  block.Call("CopyBytes", 1, 3, other, 0);
  // Byte 3 of `other`. Through it come 4, 5, 6 behind the 1, 2, 3 already there; reading from one
  // byte before then gives 3, 4, 5.
  const int address = other.Call("Address", 3).AsInteger();
  block.Call("CopyBytesToMacPtr", 4, 3, address);
  block.Call("CopyBytesFromMacPtr", address - 1, 3, 100);
  EXPECT_EQ(Part(other, 0, 7), (Bytes{1, 2, 3, 4, 5, 6, 0}));
  EXPECT_EQ(Part(block, 99, 5), (Bytes{99, 3, 4, 5, 103}));

  // A word at 8 that holds the address of byte 3 makes the address of byte 8 a handle.
  for (int i = 0; i < 4; ++i) other.Bytes()[8 + i] = static_cast<unsigned>(address) >> (8 * i);
  // The 7 goes through the handle to byte 3 of `other`; reading two bytes back finds it and the 5
  // from before.
  block.Call("CopyBytesToMacHandle", 7, 1, address + 5);
  block.Call("CopyBytesFromMacHandle", address + 5, 2, 110);
  EXPECT_EQ(Part(block, 109, 4), (Bytes{109, 7, 5, 112}));
}

TEST_F(MemoryBlockTest, NothingOutsideIsTouched) {
  const host::Object block = NewBlock();
  const host::Object small = NewBlock(8);
  const host::Object nil = host.Nil("MemoryBlock");
  const int address = small.Call("Address", 0).AsInteger();
  constexpr int kMax = std::numeric_limits<int>::max();
  constexpr int kMin = std::numeric_limits<int>::min();

  // Some miss by one byte: a double at 293 would end with byte 300, but 299 is the last. With the
  // largest int, offset plus length would overflow if a check simply added them.
  const std::function<void()> outOfBounds[] = {
      [&] { block.Call("DoubleValue", kSize - 7); },
      [&] { block.Assign("DoubleValue", -1, 1.0); },
      [&] { block.Call("Bool", kSize); },
      [&] { block.Assign("Bool", kMin, true); },
      [&] { block.Call("OSType", kMax); },
      [&] { block.Assign("OSType", kSize - 3, "abcd"); },
      [&] { block.Call("GetString", 1, kMax); },
      [&] { block.Call("GetString", 1, -1); },
      [&] { block.Call("SetString", "abc", kSize - 2); },
      [&] { block.Call("CopyBytes", 1, kSize, 0); },
      [&] { block.Call("CopyBytes", 0, kSize, 1); },
      [&] { block.Call("CopyBytes", 0, 9, small, 0); },
      [&] { block.Call("CopyBytes", 0, -1, 10); },
      [&] { small.Call("CopyBytesToMacPtr", 1, 8, address); },
      [&] { small.Call("CopyBytesFromMacPtr", address, 8, 1); },
      [&] { small.Call("CopyBytesToMacHandle", 9, 0, address); },
      [&] { small.Call("CopyBytesFromMacHandle", address, -1, 0); },
  };
  for (const auto& access : outOfBounds) {
    // The position in the table tells which access failed.
    EXPECT_EQ(Raised(access), "OutOfBoundsException: ") << &access - outOfBounds;
  }

  std::fill(small.Bytes().begin(), small.Bytes().begin() + 4, 0);  // a handle of nothing
  const std::function<void()> missing[] = {
      [&] { block.Call("CopyBytes", 0, 1, nil, 0); },
      [&] { block.Call("CopyBytesToMacPtr", 0, 1, 0); },
      [&] { block.Call("CopyBytesFromMacPtr", 0, 1, 0); },
      [&] { block.Call("CopyBytesToMacHandle", 0, 1, 0); },
      [&] { block.Call("CopyBytesFromMacHandle", address, 1, 0); },
      [&] { nil.Call("Address", 0); },
      [&] { nil.Get("Size"); },
      [&] { nil.Call("Bool", 0); },
      [&] { nil.Call("SetString", "", 0); },
  };
  for (const auto& access : missing) {
    EXPECT_EQ(Raised(access), "NilObjectException: ") << &access - missing;
  }
  // The failed accesses must not have written even a part. The four zeros in `small` come from the
  // fill above.
  EXPECT_EQ(Part(block, 0, kSize), Part(NewBlock(), 0, kSize));
  EXPECT_EQ(Part(small, 0, 8), (Bytes{0, 0, 0, 0, 4, 5, 6, 7}));
}

#ifndef __SANITIZE_ADDRESS__
TEST_F(MemoryBlockTest, TextsForWhichThereIsNoMemory) {
  // Made before the limit, which is half its size, so that it is the text of 1 MiB that fails.
  const host::Object block = NewBlock(1 << 20);
  const HeapLimit limit(1 << 19);
  EXPECT_EQ(Raised([&] { block.Call("GetString", 0, 1 << 20); }), "OutOfMemoryException: ");
}
#endif

}  // namespace
