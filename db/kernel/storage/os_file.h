// A file of the operating system: containers, the diagnosis report, texts to import and export.
#pragma once

#include <memory>

#include "db/kernel/base/error.h"
#include "db/kernel/base/string.h"
#include "db/kernel/storage/file.h"
#include "platform/os_file.h"

// Runs a call of the platform; its failures go on as the kernel's exceptions, with the same number.
template <class Call>
decltype(auto) WithKernelErrors(Call call) {
  try {
    return call();
  } catch (const platform::Error& error) {
    throw xFBL_Exception(static_cast<i32>(error.code));
  }
}

// Opened exclusively, and for reading only when its attributes say so.
class FBL_FileWin : public FBL_File {
 public:
  explicit FBL_FileWin(const char* path);
  ~FBL_FileWin() override;  // flushes; a failure is swallowed

  void Delete() override;
  void Open() override;
  void Close() override;
  u32 ReadAt(void* buffer, u64 position, u32 count) override;
  u32 WriteAt(const void* buffer, u64 position, u32 count) override;
  void SetLength(u64 length) override;
  u64 GetLength() override;  // of a closed file: its size on disk, 0 for a path without file
  void Flush() override;
  void Sync();  // returns when all that was written has reached the device

  void CreateOSFile();  // replaces a file of that name by an empty one, left closed
  // For a name that the system has chosen: a new file takes the place of whatever has it, also of a
  // link, and is left open. It has the permissions of the model; without one it is private.
  void OpenAnew(const char* model = nullptr);
  virtual bool Exists();
  bool IsReadOnly() const override { return mReadOnly; }  // as found at Open
  FBL_String GetPath() const { return mPath; }

  enum SeekFrom : u8 { kFromStart = 0, kFromPosition = 1, kFromEnd = 2 };
  u64 Seek(i64 distance, SeekFrom from);  // moves the position of Read and Write

 protected:
  FBL_FileWin(const char* path, FBL_Cache& cache);

  FBL_String mPath;
  bool mReadOnly = false;
  std::unique_ptr<platform::OsFile> mFile;  // null while closed

 private:
  platform::OsFile& OpenFile();  // throws 6 when there is none
};
