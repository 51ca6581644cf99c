/*
 * Puts a platform file handle beneath the cached reading and writing of the base class. The handle
 * lives from the first Open to the matching last Close, with mOpenCount counting the nested ones.
 * Since written data may still wait in the cache, the length is kept in mLength while open and is
 * otherwise the larger of the size on disk and the cached end. Platform calls run through
 * WithKernelErrors, so that callers see kernel exceptions.
 */
#include "db/kernel/storage/os_file.h"

#include <algorithm>
#include <string>
#include <utility>

#include "db/kernel/base/error.h"

namespace {

std::string PathOf(const FBL_String& path) {
  return std::string(path.View());
}

}  // namespace

FBL_FileWin::FBL_FileWin(const char* path) : mPath(path) {}

FBL_FileWin::FBL_FileWin(const char* path, FBL_Cache& cache) : FBL_File(cache), mPath(path) {}

FBL_FileWin::~FBL_FileWin() {
  try {
    // Named with its class because virtual calls in a destructor don't reach derived classes
    // anyway. An exception that left the destructor would end the process.
    FBL_FileWin::Flush();
  } catch (...) {
    // Who must know whether the data arrived has called Flush.
  }
}

void FBL_FileWin::CreateOSFile() {
  mFile.reset();
  mOpenCount = 0;
  WithKernelErrors([&] { platform::OsFile::Create(PathOf(mPath)).Close(); });
  ResetState();
}

void FBL_FileWin::OpenAnew(const char* model) {
  mFile.reset();
  ResetState();
  WithKernelErrors([&] {
    mFile = std::make_unique<platform::OsFile>(platform::OsFile::CreateAnew(PathOf(mPath)));
  });
  if (model) mFile->TakePermissionsOf(model);
  mReadOnly = false;
  mOpenCount = 1;
}

bool FBL_FileWin::Exists() {
  return platform::FileExists(PathOf(mPath));
}

void FBL_FileWin::Delete() {
  WithKernelErrors([&] { platform::DeleteFile(PathOf(mPath)); });
  FBL_File::Delete();
}

void FBL_FileWin::Open() {
  if (mOpenCount == 0) {
    const std::string path = PathOf(mPath);
    mReadOnly = platform::IsReadOnlyFile(path);
    const auto access =
        mReadOnly ? platform::OsFile::Access::kReadOnly : platform::OsFile::Access::kReadWrite;
    WithKernelErrors([&] {
      auto file = std::make_unique<platform::OsFile>(platform::OsFile::Open(path, access));
      mLength = std::max(file->GetLength(), CachedEnd());
      // Set last: if opening or asking for the length throws, mFile stays null and the count 0, as
      // before the call.
      mFile = std::move(file);
    });
    mPosition = 0;
  }
  ++mOpenCount;
}

void FBL_FileWin::Close() {
  if (mOpenCount > 1) {
    --mOpenCount;
    return;
  }
  if (mOpenCount == 0) return;

  // The file ends closed whatever fails.
  try {
    // Other files leave their unwritten data in the cache, where CachedEnd still counts them for
    // GetLength.
    if (IsWriteThrough()) Flush();
  } catch (...) {
    mOpenCount = 0;
    mFile.reset();
    throw;
  }
  mOpenCount = 0;
  // Count and handle are given up before the platform closes, so a failure there can't leave the
  // object half open.
  const std::unique_ptr<platform::OsFile> file = std::move(mFile);
  WithKernelErrors([&] { file->Close(); });
}

platform::OsFile& FBL_FileWin::OpenFile() {
  if (!mFile) throw xFBL_Exception(platform::kInvalidHandle);
  return *mFile;
}

u32 FBL_FileWin::ReadAt(void* buffer, u64 position, u32 count) {
  return WithKernelErrors([&] { return OpenFile().ReadAt(position, buffer, count); });
}

u32 FBL_FileWin::WriteAt(const void* buffer, u64 position, u32 count) {
  WithKernelErrors([&] { OpenFile().WriteAt(position, buffer, count); });
  // Writing nothing past the end must not lengthen the file.
  if (count != 0) mLength = std::max(mLength, position + count);
  return count;
}

void FBL_FileWin::SetLength(u64 length) {
  WithKernelErrors([&] { OpenFile().SetLength(length); });
  if (length < mLength) CutCachedBlocks(length);
  mLength = length;
}

u64 FBL_FileWin::GetLength() {
  if (mFile) return mLength;
  return std::max(platform::GetFileLength(PathOf(mPath)), CachedEnd());
}

void FBL_FileWin::Flush() {
  FBL_File::Flush();
  Sync();
}

void FBL_FileWin::Sync() {
  // A closed file has no handle to sync, and Flush may still be called on it.
  if (mFile) WithKernelErrors([&] { mFile->Sync(); });
}

u64 FBL_FileWin::Seek(i64 distance, SeekFrom from) {
  const u64 base = from == kFromStart ? 0 : from == kFromPosition ? mPosition : GetLength();
  // The unsigned negation gives the distance's size even for the lowest i64. From position 10, -11
  // gives 11 > 10 and is refused with 87, while -3 passes and the wrapping addition below yields
  // 7.
  const bool isBeforeStart = distance < 0 && u64{0} - static_cast<u64>(distance) > base;
  if (isBeforeStart) throw xFBL_Exception(platform::kInvalidParameter);
  mPosition = base + static_cast<u64>(distance);
  return mPosition;
}
