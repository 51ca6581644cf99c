#include "platform/os_file.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <set>
#include <utility>

namespace platform {

namespace {

// A system call takes no more than about 2 GB at once.
constexpr std::uint32_t kLargestTransfer = 1u << 30;

constexpr mode_t kAnyoneWrites = S_IWUSR | S_IWGRP | S_IWOTH;
constexpr mode_t kPrivate = S_IRUSR | S_IWUSR;

bool IsFolder(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::string FolderOf(const std::string& path) {
  const auto slash = path.rfind('/');
  return slash == std::string::npos ? "." : path.substr(0, slash + 1);
}

std::uint32_t ErrorCode(int error) {
  switch (error) {
    case ENOENT:
      return kFileNotFound;
    case ENOTDIR:
    case ELOOP:
      return kPathNotFound;
    case EMFILE:
    case ENFILE:
      return kTooManyOpenFiles;
    case EACCES:
    case EPERM:
    case EISDIR:
      return kAccessDenied;
    case EBADF:
      return kInvalidHandle;
    case ENOMEM:
      return kNotEnoughMemory;
    case EROFS:
      return kWriteProtected;
    case EBUSY:
    case EWOULDBLOCK:
    case ETXTBSY:
      return kFileInUse;
    case EEXIST:
      return kFileExists;
    case EINVAL:
      return kInvalidParameter;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return kDiskFull;
    case ENAMETOOLONG:
      return kNameTooLong;
    case EIO:
      return kDeviceError;
    default:
      return kGeneralFailure;
  }
}

// The system has one number for a missing file and for a missing folder on the way to it.
[[noreturn]] void ThrowForPath(int error, const std::string& path) {
  if (error == ENOENT && (path.empty() || !IsFolder(FolderOf(path)))) throw Error{kPathNotFound};
  throw Error{ErrorCode(error)};
}

[[noreturn]] void ThrowForDescriptor(int error, int descriptor) {
  const int flags = fcntl(descriptor, F_GETFL);
  const bool deniesWriting = flags >= 0 && (flags & O_ACCMODE) == O_RDONLY;
  if (deniesWriting && (error == EBADF || error == EINVAL)) throw Error{kAccessDenied};
  throw Error{ErrorCode(error)};
}

// False when another process, or another plug-in in this one, has the file.
bool LockDescriptor(int descriptor) {
  if (flock(descriptor, LOCK_EX | LOCK_NB) == 0) return true;
  if (errno == EWOULDBLOCK) return false;
  // Network file systems want a writable descriptor for an exclusive lock. Where there are no locks
  // at all, the table of open files is all that can be done.
  return flock(descriptor, LOCK_SH | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

}  // namespace

// The files that this process has open. It is never destroyed: static objects may close their files
// after it would be.
class OsFile::OpenFiles {
 public:
  static OpenFiles& Get() {
    static OpenFiles* const files = new OpenFiles;
    return *files;
  }

  std::mutex mutex;  // guards identities, and that they agree with the locks held
  std::set<Identity> identities;
};

// Opens the file and makes it this object's alone, without changing anything in it.
OsFile OsFile::Claim(const std::string& path, int flags, unsigned newMode) {
  for (;;) {
    OsFile file;
    // Without O_NONBLOCK, opening a pipe would wait for its other end.
    file.mDescriptor = open(path.c_str(), flags | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, newMode);
    if (file.mDescriptor < 0) ThrowForPath(errno, path);

    struct stat status;
    if (fstat(file.mDescriptor, &status) != 0) throw Error{ErrorCode(errno)};
    const bool writes = (flags & O_ACCMODE) != O_RDONLY;
    if (!S_ISREG(status.st_mode) || (writes && !(status.st_mode & kAnyoneWrites))) {
      throw Error{kAccessDenied};
    }

    const Identity identity{status.st_dev, status.st_ino};
    OpenFiles& openFiles = OpenFiles::Get();
    const std::lock_guard guard(openFiles.mutex);
    if (openFiles.identities.contains(identity) || !LockDescriptor(file.mDescriptor)) {
      throw Error{kFileInUse};
    }

    // Another process may have deleted the file between the opening and the lock. Some file systems
    // count no links, so the path has the last word.
    if (fstat(file.mDescriptor, &status) == 0 && status.st_nlink == 0) {
      const bool isThere =
          stat(path.c_str(), &status) == 0 && identity == Identity{status.st_dev, status.st_ino};
      if (!isThere) continue;
    }

    openFiles.identities.insert(identity);
    file.mIdentity = identity;
    file.mOwnerProcess = getpid();
    return file;
  }
}

OsFile OsFile::Open(const std::string& path, Access access) {
  return Claim(path, access == Access::kReadOnly ? O_RDONLY : O_RDWR);
}

OsFile OsFile::Create(const std::string& path) {
  // Not O_TRUNC: the file may turn out to be in use.
  OsFile file = Claim(path, O_RDWR | O_CREAT);
  file.SetLength(0);
  return file;
}

OsFile OsFile::OpenItself(const std::string& path, Access access) {
  return Claim(path, (access == Access::kReadOnly ? O_RDONLY : O_RDWR) | O_NOFOLLOW);
}

OsFile OsFile::CreateAnew(const std::string& path) {
  if (IsLink(path)) {
    if (unlink(path.c_str()) != 0) ThrowForPath(errno, path);
  } else if (FileExists(path)) {
    DeleteFile(path);
  }
  return Claim(path, O_RDWR | O_CREAT | O_EXCL, kPrivate);  // follows no link that came meanwhile
}

OsFile::OsFile(OsFile&& other) noexcept
    : mDescriptor(std::exchange(other.mDescriptor, -1)),
      mOwnerProcess(std::exchange(other.mOwnerProcess, 0)),
      mIdentity(other.mIdentity),
      mIsSynced(other.mIsSynced) {}

OsFile& OsFile::operator=(OsFile&& other) noexcept {
  if (this != &other) {
    Release();
    mDescriptor = std::exchange(other.mDescriptor, -1);
    mOwnerProcess = std::exchange(other.mOwnerProcess, 0);
    mIdentity = other.mIdentity;
    mIsSynced = other.mIsSynced;
  }
  return *this;
}

OsFile::~OsFile() {
  Release();
}

void OsFile::Close() {
  const int error = Release();
  if (error != 0) throw Error{ErrorCode(error)};
}

// Returns the system's error number, or 0.
int OsFile::Release() noexcept {
  if (mDescriptor < 0) return 0;
  const int descriptor = std::exchange(mDescriptor, -1);
  const int owner = std::exchange(mOwnerProcess, 0);
  // A claim that failed has no owner, and no entry to remove.
  if (owner == 0) return close(descriptor) == 0 ? 0 : errno;

  OpenFiles& openFiles = OpenFiles::Get();
  const std::lock_guard guard(openFiles.mutex);
  openFiles.identities.erase(mIdentity);
  // A process forked meanwhile shares the lock and would keep it; nor may it end ours.
  if (owner == getpid()) flock(descriptor, LOCK_UN);
  // An interrupted close has closed all the same.
  return close(descriptor) == 0 || errno == EINTR ? 0 : errno;
}

std::uint32_t OsFile::ReadAt(std::uint64_t offset, void* buffer, std::uint32_t count) const {
  std::uint32_t done = 0;
  while (done < count) {
    const ssize_t step = pread(mDescriptor, static_cast<char*>(buffer) + done,
                               std::min(count - done, kLargestTransfer), offset + done);
    if (step == 0) break;
    if (step > 0) {
      done += step;
    } else if (errno != EINTR) {
      throw Error{ErrorCode(errno)};
    }
  }
  return done;
}

void OsFile::WriteAt(std::uint64_t offset, const void* bytes, std::uint32_t count) {
  mIsSynced = false;
  std::uint32_t done = 0;
  while (done < count) {
    const ssize_t step = pwrite(mDescriptor, static_cast<const char*>(bytes) + done,
                                std::min(count - done, kLargestTransfer), offset + done);
    if (step == 0) throw Error{kDiskFull};
    if (step > 0) {
      done += step;
    } else if (errno != EINTR) {
      ThrowForDescriptor(errno, mDescriptor);
    }
  }
}

std::uint64_t OsFile::GetLength() const {
  struct stat status;
  if (fstat(mDescriptor, &status) != 0) throw Error{ErrorCode(errno)};
  return status.st_size;
}

void OsFile::SetLength(std::uint64_t length) {
  mIsSynced = false;
  while (ftruncate(mDescriptor, length) != 0) {
    if (errno != EINTR) ThrowForDescriptor(errno, mDescriptor);
  }
}

void OsFile::Sync() {
  if (mIsSynced) return;  // the device would be asked to empty its cache all the same
  while (fdatasync(mDescriptor) != 0) {
    if (errno != EINTR) throw Error{ErrorCode(errno)};
  }
  mIsSynced = true;
}

void OsFile::TakePermissionsOf(const std::string& other) {
  struct stat model;
  if (stat(other.c_str(), &model) != 0) return;
  mode_t mode = (model.st_mode & 0666) | kPrivate;
  const bool hasGroup = fchown(mDescriptor, model.st_uid, model.st_gid) == 0 ||
                        fchown(mDescriptor, static_cast<uid_t>(-1), model.st_gid) == 0;
  if (!hasGroup) {  // anybody can be in the other file's group, or not
    const mode_t common = mode >> 3 & mode & S_IRWXO;
    mode = kPrivate | common << 3 | common;
  }
  fchmod(mDescriptor, mode);  // some file systems keep no modes
}

bool OsFile::MayAccompany(const std::string& other) const {
  struct stat own, model;
  if (fstat(mDescriptor, &own) != 0 || stat(other.c_str(), &model) != 0) return false;
  if (own.st_nlink > 1) return false;
  if (own.st_uid == geteuid()) return true;
  const bool isOfGroup = own.st_gid == model.st_gid && (model.st_mode & S_IWGRP);
  const bool mayWrite = own.st_uid == model.st_uid || isOfGroup || (model.st_mode & S_IWOTH);
  return mayWrite && (own.st_mode & ~model.st_mode & 0066) == 0;  // only its owner can change that
}

bool FileExists(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0;
}

bool IsLink(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

std::uint64_t GetFileLength(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : 0;
}

bool IsReadOnlyFile(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0 || !(status.st_mode & kAnyoneWrites)) return true;
  return access(path.c_str(), W_OK) != 0;  // another user's file, or the whole disk
}

bool MayReplace(const std::string& path) {
  const std::string folder = FolderOf(path);
  struct stat around, own;
  if (stat(folder.c_str(), &around) != 0 || lstat(path.c_str(), &own) != 0) return false;
  const uid_t user = geteuid();
  const bool isEntitled = user == 0 || user == own.st_uid || user == around.st_uid;
  return access(folder.c_str(), W_OK) == 0 && (isEntitled || !(around.st_mode & S_ISVTX));
}

void DeleteFile(const std::string& path) {
  // Held until the file is gone, so that nobody opens it meanwhile.
  const OsFile file = OsFile::Claim(path, O_RDONLY);
  if (IsReadOnlyFile(path)) throw Error{kAccessDenied};
  if (unlink(path.c_str()) != 0) ThrowForPath(errno, path);
}

void SyncFolderOf(const std::string& path) {
  const std::string folder = FolderOf(path);
  const int descriptor = open(folder.c_str(), O_RDONLY | O_CLOEXEC | O_DIRECTORY);
  if (descriptor < 0) ThrowForPath(errno, folder);
  // Some file systems can't, and need no asking.
  const bool isDone = fsync(descriptor) == 0 || errno == EINVAL;
  const int error = errno;
  close(descriptor);
  if (!isDone) throw Error{ErrorCode(error)};
}

std::string GetTemporaryFolder() {
  const char* const wanted = getenv("TMPDIR");
  std::string folder = wanted != nullptr && *wanted == '/' && IsFolder(wanted) ? wanted : "/tmp";
  if (folder.back() != '/') folder += '/';
  return folder;
}

std::string MakeTemporaryFile(const std::string& prefix) {
  std::string path = GetTemporaryFolder() + prefix + "XXXXXX";
  const int descriptor = mkostemp(path.data(), O_CLOEXEC);
  if (descriptor < 0) ThrowForPath(errno, path);
  close(descriptor);
  return path;
}

}  // namespace platform
