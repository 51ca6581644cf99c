#pragma once

#include <cstdint>
#include <string>

#include "platform/error.h"

namespace platform {

// An open file of the operating system. While one is open, nothing else opens, replaces or deletes
// that file through this class, neither in this process nor in another: that fails with kFileInUse.
// Every operation that fails throws Error.
//
// Child processes don't inherit open files. One object is for one thread at a time.
class OsFile {
 public:
  enum class Access { kReadOnly, kReadWrite };

  // Opens an existing regular file. Writing to one whose mode says read-only is denied, also to
  // those whom the system would let.
  static OsFile Open(const std::string& path, Access access);

  // Makes an empty file, open for reading and writing. An existing file is emptied in place, which
  // keeps its mode (a temporary file stays private): don't delete it first. One that is in use or
  // read-only is left as it is.
  static OsFile Create(const std::string& path);

  // For names that nobody has asked for, where someone else may have put a link. The first fails
  // for a symbolic link. The second deletes what has the name, a link and not what that leads to,
  // and makes a file that only this user can read; one that is in use or read-only stays.
  static OsFile OpenItself(const std::string& path, Access access);
  static OsFile CreateAnew(const std::string& path);

  // A closed file.
  OsFile() = default;
  OsFile(OsFile&& other) noexcept;
  OsFile& operator=(OsFile&& other) noexcept;
  // Closes without reporting a failure: call Close where that matters.
  ~OsFile();

  bool IsOpen() const { return mDescriptor >= 0; }

  // The bytes read: fewer than count only when the file ends there.
  std::uint32_t ReadAt(std::uint64_t offset, void* buffer, std::uint32_t count) const;

  // Writes all bytes or throws; then any part of them may have been written. Writing past the end
  // lengthens the file, and a gap reads as zeros.
  void WriteAt(std::uint64_t offset, const void* bytes, std::uint32_t count);

  std::uint64_t GetLength() const;

  // Bytes gained read as zeros.
  void SetLength(std::uint64_t length);

  // Returns when all that was written has reached the device.
  void Sync();

  // Gets the owner, the group and the mode of the other file, as far as the system allows; with
  // another group, only what both group and others may. Its owner can always read and write.
  void TakePermissionsOf(const std::string& other);

  // Whether it may hold what the other file holds: it has no second name, and belongs to this user,
  // or to one who may write there and has given it no wider mode.
  bool MayAccompany(const std::string& other) const;

  // The file counts as closed even when this throws. Closing a closed file does nothing.
  void Close();

 private:
  // What tells a file from all others, whatever path leads to it.
  struct Identity {
    std::uint64_t device = 0;
    std::uint64_t number = 0;
    auto operator<=>(const Identity&) const = default;
  };
  class OpenFiles;
  friend void DeleteFile(const std::string& path);

  static OsFile Claim(const std::string& path, int flags, unsigned newMode = 0666);
  int Release() noexcept;

  int mDescriptor = -1;
  int mOwnerProcess = 0;
  Identity mIdentity;
  bool mIsSynced = false;  // nothing was written through this object since it reached the device
};

// Whether the path leads to anything, a folder included.
bool FileExists(const std::string& path);

// Whether the name is that of a symbolic link, which may lead nowhere.
bool IsLink(const std::string& path);

// 0 when there is no such file.
std::uint64_t GetFileLength(const std::string& path);

// Whether the mode lets nobody write, or not this user, or the disk doesn't. True when it can't be
// read.
bool IsReadOnlyFile(const std::string& path);

// Whether the folder lets this user put another file in the place of this one, or of this link.
bool MayReplace(const std::string& path);

// Throws kFileNotFound for a missing file, kFileInUse for an open one, kAccessDenied for a
// read-only one or a folder.
void DeleteFile(const std::string& path);

// Returns when the names of the files in the folder of this one have reached the device.
void SyncFolderOf(const std::string& path);

// Where temporary files go, with a slash at the end.
std::string GetTemporaryFolder();

// Makes an empty file with a new name, which begins with the prefix, in the temporary folder. Only
// this user can read it. Returns its path; the caller deletes the file.
std::string MakeTemporaryFile(const std::string& prefix);

}  // namespace platform
