/*
 * Sends values through a compressor and back, with a buffer small enough that many take several
 * steps. Compress and Decompress show the order of calls a user of the class has to keep. The
 * tests reuse one compressor for many values, also after failures, so they check as well that
 * nothing of one value reaches the next.
 */
#include "db/kernel/storage/compressor.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "db/kernel/base/error.h"

namespace {

constexpr u32 kBufferSize = 1000;

std::string Compress(FBL_Compressor& compressor, std::string_view value) {
  std::string stream;
  compressor.BeginCompress(value.data(), static_cast<u32>(value.size()));
  bool more;
  do {
    more = compressor.CompressStep();
    // The total less what was collected before is this step's share: a total of 2500 after 2000
    // leaves 500.
    const u32 size = compressor.GetTotalOut() - static_cast<u32>(stream.size());
    stream.append(reinterpret_cast<const char*>(compressor.Buffer()), size);
    // After the copy, since the next step writes from the start of the buffer again.
    compressor.ResetBuffer(true);
  } while (more);
  compressor.EndCompress();
  return stream;
}

std::string Decompress(FBL_Compressor& compressor, const std::string& stream, u32 length) {
  // The filler makes bytes that were never written show up in the comparison.
  std::string value(length, '?');
  compressor.BeginDecompress(value.data(), length);
  // An empty stream gets no step at all, so EndDecompress alone has to notice that the value is
  // missing.
  for (std::size_t at = 0; at < stream.size(); at += kBufferSize) {
    const std::size_t piece =
        stream.copy(reinterpret_cast<char*>(compressor.Buffer()), kBufferSize, at);
    compressor.DecompressStep(static_cast<u32>(piece));
    compressor.ResetBuffer(false);
  }
  compressor.EndDecompress();
  return value;
}

std::string MakeNoise(u32 size) {
  // A fixed seed gives the same noise in each run.
  std::mt19937 random(1);
  std::string noise(size, 0);
  for (char& byte : noise) byte = static_cast<char>(random());
  return noise;
}

TEST(CompressorTest, ReturnsValuesOfAnySize) {
  const auto compressor = CreateZipCompressor(9, kBufferSize);
  // Noise is stored uncompressed with 11 bytes around it: 2 of header, 5 for the block, 4 of
  // checksum. So 989 bytes fill the buffer of 1000 exactly, and 990 need a second step.
  for (const u32 size : {0, 1, 980, 985, 989, 990, 995, 50000}) {
    const std::string value = MakeNoise(size);
    const std::string stream = Compress(*compressor, value);
    EXPECT_EQ(Decompress(*compressor, stream, size), value);
    // The output is full before the stream ends, which must not count as an error.
    EXPECT_EQ(Decompress(*compressor, stream, size / 2), value.substr(0, size / 2));
    EXPECT_LE(stream.size(), compressor->MaxCompressedSize(size));
  }
  EXPECT_LT(Compress(*compressor, std::string(50000, 'a')).size(), 100u);
  EXPECT_EQ(compressor->MaxCompressedSize(100), 212u);
  EXPECT_EQ(compressor->MaxCompressedSize(51200), 102463u);
}

i32 DecompressionError(FBL_Compressor& compressor, const std::string& stream, u32 length) {
  try {
    Decompress(compressor, stream, length);
    return 0;
  } catch (const xFBL_Exception& error) {
    compressor.EndDecompress();  // harmless after a failure
    return error.GetCode();
  }
}

TEST(CompressorTest, RefusesDamagedAndShortStreams) {
  const auto compressor = CreateZipCompressor(6, kBufferSize);
  const std::string value = MakeNoise(5000);
  const std::string stream = Compress(*compressor, value);
  std::string damaged = stream;
  damaged[0] = 'x';
  // The first byte of the stream is 'x' anyway; this one breaks the header, whose two bytes must
  // form a multiple of 31.
  damaged[1] = 'x';
  EXPECT_EQ(DecompressionError(*compressor, damaged, 5000), -3);
  EXPECT_EQ(DecompressionError(*compressor, stream.substr(0, 3000), 5000), -3);
  EXPECT_EQ(DecompressionError(*compressor, "", 5000), -3);
  // The same compressor must still work after three failures.
  EXPECT_EQ(Decompress(*compressor, stream, 5000), value);
  // Bytes that the value doesn't have never show what was in memory.
  EXPECT_EQ(Decompress(*compressor, stream, 5010), value + std::string(10, '\0'));
}

TEST(CompressorTest, ReportsAWrongLevel) {
  const auto compressor = CreateZipCompressor(77, kBufferSize);
  EXPECT_THROW(compressor->BeginCompress("a", 1), xFBL_Exception);
  // Must not throw: the failed Begin left nothing to end.
  compressor->EndCompress();
}

}  // namespace
