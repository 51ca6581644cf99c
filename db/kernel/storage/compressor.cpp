/*
 * Compresses and decompresses one value at a time with zlib, moving the stream through the
 * object's own buffer. A Begin sets up the z_stream, steps run until the value is done, and an End
 * releases what zlib holds. Between compression steps the caller must take the output and call
 * ResetBuffer. mState tells which zlib stream is alive, so that it's ended once, whether by an
 * End, a failure, a new Begin or the destructor.
 */
#include "db/kernel/storage/compressor.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "db/kernel/base/error.h"

FBL_Compressor::FBL_Compressor(i16 level, u32 bufferSize)
    : mLevel(level), mBufferSize(bufferSize), mBuffer(new u8[bufferSize]) {}

FBL_Compressor::~FBL_Compressor() = default;

namespace {

class FBL_ZipCompressor : public FBL_Compressor {
 public:
  using FBL_Compressor::FBL_Compressor;
  ~FBL_ZipCompressor() override { Abandon(); }

  void BeginCompress(const void* in, u32 length) override {
    // Must come before the stream is cleared, or the memory zlib holds for an unfinished value
    // would be lost.
    Abandon();
    mStream = {};
    mStream.next_in = static_cast<Bytef*>(const_cast<void*>(in));
    mStream.avail_in = length;
    ResetBuffer(true);
    Check(deflateInit(&mStream, GetLevel()));
    // Set only after success: if deflateInit fails there is no stream to end, and EndCompress then
    // does nothing.
    mState = kCompressing;
  }

  bool CompressStep() override {
    // Z_FINISH from the first step on, since the whole input is already there. Without a
    // ResetBuffer after a full buffer there is no room, and zlib answers with a buffer error,
    // which fails here.
    const int result = deflate(&mStream, Z_FINISH);
    if (result == Z_STREAM_END) return false;
    if (result == Z_OK && mStream.avail_out == 0) return true;
    Fail(result == Z_OK ? Z_BUF_ERROR : result);
  }

  void EndCompress() override {
    // zlib reports a data error when a stream is ended after compression has started but before
    // its last byte is out.
    if (mState == kCompressing) Check(deflateEnd(&mStream));
    mState = kIdle;
  }

  void BeginDecompress(void* out, u32 length) override {
    Abandon();
    mStream = {};
    // zlib refuses null as the place for no bytes.
    mStream.next_out = length != 0 ? static_cast<Bytef*>(out) : Buffer();
    mStream.avail_out = length;
    Check(inflateInit(&mStream));
    mState = kDecompressing;
    mStreamEnded = false;
  }

  void DecompressStep(u32 length) override {
    mStream.next_in = Buffer();
    // Input left over from the step before is dropped. That loses nothing: inflate leaves some
    // only when the output is full or the stream has ended.
    mStream.avail_in = std::min(length, BufferSize());
    const int result = inflate(&mStream, Z_FINISH);
    // A buffer error only says that there is more to come, or no more room.
    if (result != Z_STREAM_END && result != Z_BUF_ERROR) Fail(result);
    mStreamEnded = result == Z_STREAM_END;
  }

  void EndDecompress() override {
    if (mState != kDecompressing) return;
    Abandon();
    // A full output is enough, so a caller may ask for just the start of a value. inflateEnd
    // leaves next_out and avail_out alone, so they still count after Abandon.
    if (!mStreamEnded && mStream.avail_out != 0) Fail(Z_DATA_ERROR);
    if (mStream.avail_out != 0) std::memset(mStream.next_out, 0, mStream.avail_out);
  }

  void ResetBuffer(bool forCompression) override {
    if (forCompression) {
      mStream.next_out = Buffer();
      mStream.avail_out = BufferSize();
    } else {
      mStream.next_in = Buffer();
      mStream.avail_in = 0;
    }
  }

  u32 MaxCompressedSize(u32 length) const override {
    // In floating point, so that large lengths can't wrap before the limit applies: 100 gives 100
    // + 100.1 + 12, cut to 212.
    const double size = length + length * 1.001 + 12;
    return static_cast<u32>(std::min<double>(size, std::numeric_limits<u32>::max()));
  }

  // Counts from the Begin over all steps, not per buffer.
  u32 GetTotalOut() const override { return mStream.total_out; }

 private:
  // Ends the stream after a failure too, so that the End that follows has nothing left to report.
  [[noreturn]] void Fail(int code) {
    Abandon();
    throw xFBL_Exception(code);
  }
  void Check(int code) {
    if (code != Z_OK) Fail(code);
  }
  void Abandon() noexcept {
    if (mState == kCompressing) deflateEnd(&mStream);
    if (mState == kDecompressing) inflateEnd(&mStream);
    mState = kIdle;
  }

  enum State : u8 { kIdle, kCompressing, kDecompressing };

  z_stream mStream = {};
  State mState = kIdle;
  bool mStreamEnded = false;
};

}  // namespace

// The level isn't checked here; zlib refuses a wrong one in BeginCompress.
std::unique_ptr<FBL_Compressor> CreateZipCompressor(i16 level, u32 bufferSize) {
  return std::make_unique<FBL_ZipCompressor>(level, bufferSize);
}
