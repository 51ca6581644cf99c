// For tests: containers whose writes can be watched or made to fail, and a check of their bytes
// that shares no code with them.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/data_file.h"
#include "db/kernel/storage/error_code.h"
#include "platform/os_file.h"

using Bytes = std::vector<u8>;

class WatchedDataFile : public FBL_DataFile {
 public:
  using FBL_DataFile::FBL_DataFile;

  std::function<void()> beforeWrite;  // each change of the file's bytes or length

  u32 WriteAt(const void* buffer, u64 position, u32 count) override {
    if (beforeWrite) beforeWrite();
    return FBL_DataFile::WriteAt(buffer, position, count);
  }
  void SetLength(u64 length) override {
    if (beforeWrite) beforeWrite();
    FBL_DataFile::SetLength(length);
  }

  // The bytes as a crash would leave them now.
  void CopyTo(const std::string& path) {
    platform::OsFile copy = platform::OsFile::Create(path);
    Bytes bytes(64 * 1024);
    for (u64 offset = 0; offset < GetLength(); offset += bytes.size()) {
      copy.WriteAt(offset, bytes.data(), ReadAt(bytes.data(), offset, 64 * 1024));
    }
    copy.Close();
  }
};

inline void StoreFile(const std::string& path, const Bytes& bytes) {
  platform::OsFile file = platform::OsFile::Create(path);
  file.WriteAt(0, bytes.data(), static_cast<u32>(bytes.size()));
  file.Close();
}

// Valid until the next call: the emulator that runs sanitized tests never reuses the addresses of
// large allocations.
inline const Bytes& LoadFile(const std::string& path) {
  static Bytes bytes(1 << 20);
  bytes.resize(static_cast<u32>(platform::GetFileLength(path)));
  platform::OsFile file = platform::OsFile::Open(path, platform::OsFile::Access::kReadOnly);
  file.ReadAt(0, bytes.data(), static_cast<u32>(bytes.size()));
  return bytes;
}

inline Bytes ReadWhole(FBL_File& file) {
  file.Open();
  Bytes bytes(static_cast<u32>(file.GetLength()));
  file.SetPosition(0);
  if (!bytes.empty()) file.Read(bytes.data(), static_cast<u32>(bytes.size()));
  file.Close();
  return bytes;
}

inline void WriteWhole(FBL_File& file, const Bytes& bytes) {
  file.Open();
  file.SetPosition(0);
  file.Write(bytes.data(), static_cast<u32>(bytes.size()));
  file.SetLength(bytes.size());
  file.Close();
}

inline Bytes Pattern(u32 length, u32 seed) {
  Bytes bytes(length);
  for (u8& byte : bytes) byte = static_cast<u8>((seed = seed * 1103515245 + 12345) >> 16);
  return bytes;
}

// Every segment in use must belong to exactly one file, and every chain be as long as its file
// needs. For closed little-endian containers of the current format.
inline void CheckStructure(const Bytes& bytes) {
  const auto word = [&](u32 offset) { return Load<u32>(&bytes.at(offset)); };
  const u32 size = word(8);
  const u32 tableSegments = word(12);
  const u32 count = static_cast<u32>((bytes.size() - 1024) / size);
  const auto link = [&](u32 segment) { return word(1024 + 4 * (segment - 1)); };
  EXPECT_EQ(word(36), 0u) << "closed";

  std::vector<u32> owner(count + 1);
  const auto walk = [&](u32 first, u64 length, u32 file) {
    std::vector<u32> chain;
    for (u32 segment = first; segment != 0xFFFFFFFF; segment = link(segment)) {
      ASSERT_TRUE(segment > tableSegments && segment <= count) << "file " << file;
      ASSERT_EQ(owner[segment], 0u) << "file " << file;
      owner[segment] = file;
      chain.push_back(segment);
    }
    ASSERT_EQ(chain.size(), length == 0 ? 1 : (length - 1) / size + 1) << "file " << file;
  };

  // The table of files may lie in pieces: collect it by its chain.
  Bytes table;
  for (u32 segment = word(20); segment != 0xFFFFFFFF; segment = link(segment)) {
    const auto start = bytes.begin() + 1024 + (segment - 1) * size;
    table.insert(table.end(), start, start + size);
    ASSERT_LE(table.size(), bytes.size()) << "the table of files runs in a circle";
  }
  const u32 tableLength = static_cast<u32>(Load<u64>(&table[8]));
  ASSERT_EQ(Load<u32>(&table[0]), word(20));
  u32 live = 0;
  for (u32 i = 0; i < tableLength / 24; ++i) {
    const u8* const entry = &table[i * 24];
    if (Load<u64>(entry + 16) == 0) continue;
    ++live;
    const u64 length = Load<u64>(entry + 8);
    EXPECT_EQ(Load<u32>(entry + 4), length == 0 ? 1 : (length - 1) / size + 1);
    walk(Load<u32>(entry), length, i + 1);
  }
  EXPECT_EQ(word(16), live);
  for (u32 segment = 1; segment <= tableSegments * size / 4; ++segment) {
    if (segment <= tableSegments) {
      EXPECT_EQ(link(segment), segment);
    } else if (segment > count || owner[segment] == 0) {
      EXPECT_EQ(link(segment), 0u) << "lost segment " << segment;
    }
  }
}

// A container in the temporary folder, with the smallest caches.
class ContainerTest : public testing::Test {
 protected:
  ContainerTest() {
    InitCaches(1);
    mContainer = std::make_unique<WatchedDataFile>(mPath.c_str(), nullptr);
  }
  ~ContainerTest() override {
    mContainer.reset();
    FreeCaches();
    platform::DeleteFile(mPath);
    platform::DeleteFile(mOtherPath);
  }

  void CreateAndOpen(u32 segmentSize, u8 byteOrder = 0) {
    mContainer->CreateNew(segmentSize, 4, byteOrder);
    mContainer->Open();
  }

  std::string mPath = platform::MakeTemporaryFile("kesk-container-");
  std::string mOtherPath = platform::MakeTemporaryFile("kesk-container-");
  std::unique_ptr<WatchedDataFile> mContainer;
};
