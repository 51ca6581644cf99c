// Compression of BLOB and Text values, one zlib stream per value.
#pragma once

#include <memory>

#include "db/kernel/base/integers.h"

// Works from or into the caller's buffer through one of its own, a buffer at a time. One value at a
// time: a Begin drops what was begun before. After a failure nothing is left to be ended; an End
// called all the same does nothing.
class FBL_Compressor {
 public:
  FBL_Compressor(i16 level, u32 bufferSize);
  virtual ~FBL_Compressor();

  virtual void BeginCompress(const void* in, u32 length) = 0;
  virtual bool CompressStep() = 0;  // true: the buffer is full and more follows
  virtual void EndCompress() = 0;
  virtual void BeginDecompress(void* out, u32 length) = 0;
  virtual void DecompressStep(u32 length) = 0;  // takes the first bytes of the buffer
  virtual void EndDecompress() = 0;             // throws -3 when the value ended too early
  virtual void ResetBuffer(bool forCompression) = 0;
  virtual u32 MaxCompressedSize(u32 length) const = 0;
  virtual u32 GetTotalOut() const = 0;

  i16 GetLevel() const { return mLevel; }
  u8* Buffer() { return mBuffer.get(); }
  u32 BufferSize() const { return mBufferSize; }

 private:
  i16 mLevel;
  u32 mBufferSize;
  std::unique_ptr<u8[]> mBuffer;
};

// Failures are xFBL_Exception with zlib's own number.
std::unique_ptr<FBL_Compressor> CreateZipCompressor(i16 level, u32 bufferSize);
