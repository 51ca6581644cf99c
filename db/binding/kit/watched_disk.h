// For tests: sees every write, cut and deletion of files in a folder before it happens, and can let
// it fail. Replaces functions of the system's library, so that the code under test is the one that
// is delivered. Include it in one file of a program.
#pragma once

#include <dlfcn.h>
#include <sys/types.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <map>
#include <string>
#include <vector>

struct DiskChange {
  enum Kind { kWrite, kCut, kDelete, kSync };
  Kind kind;
  std::string file;   // its name in the folder
  size_t offset = 0;  // or the new length
  std::string bytes;
};

struct WatchedDisk {
  std::string folder;
  std::function<bool(const DiskChange&)> onChange;  // false: the disk is full
};
inline WatchedDisk* watchedDisk = nullptr;

// False when the change shall fail.
inline bool TellDisk(DiskChange::Kind kind, std::string path, size_t offset = 0,
                     const void* bytes = nullptr, size_t count = 0) {
  if (!watchedDisk || !path.starts_with(watchedDisk->folder)) return true;
  path.erase(0, watchedDisk->folder.size() + 1);
  return watchedDisk->onChange(
      {kind, path, offset, std::string(static_cast<const char*>(bytes), count)});
}

inline std::string PathOfDescriptor(int descriptor) {
  char path[1000];
  const std::string link = "/proc/self/fd/" + std::to_string(descriptor);
  const ssize_t length = watchedDisk ? readlink(link.c_str(), path, sizeof path) : 0;
  return {path, path + (length > 0 ? length : 0)};
}

template <class Function>
Function RealFunction(const char* name) {
  return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

extern "C" __attribute__((visibility("default"))) ssize_t pwrite64(int descriptor,
                                                                   const void* bytes, size_t count,
                                                                   off64_t offset) {
  static const auto real = RealFunction<decltype(&pwrite64)>("pwrite64");
  if (!TellDisk(DiskChange::kWrite, PathOfDescriptor(descriptor), static_cast<size_t>(offset),
                bytes, count)) {
    errno = ENOSPC;
    return -1;
  }
  return real(descriptor, bytes, count, offset);
}

extern "C" __attribute__((visibility("default"))) int ftruncate64(int descriptor,
                                                                  off64_t length) noexcept {
  static const auto real = RealFunction<int (*)(int, off64_t)>("ftruncate64");
  TellDisk(DiskChange::kCut, PathOfDescriptor(descriptor), static_cast<size_t>(length));
  return real(descriptor, length);
}

extern "C" __attribute__((visibility("default"))) int unlink(const char* path) noexcept {
  static const auto real = RealFunction<int (*)(const char*)>("unlink");
  TellDisk(DiskChange::kDelete, path);
  return real(path);
}

extern "C" __attribute__((visibility("default"))) int fdatasync(int descriptor) {
  static const auto real = RealFunction<int (*)(int)>("fdatasync");
  if (!watchedDisk) return real(descriptor);
  if (TellDisk(DiskChange::kSync, PathOfDescriptor(descriptor))) return 0;
  errno = ENOSPC;
  return -1;
}

// The files of a folder as a process leaves them that ends, and as a power cut can leave them.
class DiskImage {
 public:
  using Files = std::map<std::string, std::string>;

  explicit DiskImage(Files files) : mFiles(files), mSynced(std::move(files)) {}

  const Files& GetFiles() const { return mFiles; }

  void Apply(const DiskChange& change) {
    if (change.kind == DiskChange::kSync) {
      if (mFiles.contains(change.file)) mSynced[change.file] = mFiles[change.file];
      mUnsynced.erase(change.file);
      return;
    }
    Apply(mFiles, change);
    if (change.kind == DiskChange::kDelete) {
      mSynced.erase(change.file);
      mUnsynced.erase(change.file);
    } else {
      mSynced[change.file];
      mUnsynced[change.file].push_back(change);
    }
  }

  // Of what wasn't synced, each change is there when the choice says so.
  Files AfterPowerCut(const std::function<bool()>& isThere) const {
    Files files = mSynced;
    for (const auto& [name, changes] : mUnsynced) {
      for (const DiskChange& change : changes) {
        if (isThere()) Apply(files, change);
      }
    }
    return files;
  }

 private:
  static void Apply(Files& files, const DiskChange& change) {
    if (change.kind == DiskChange::kDelete) {
      files.erase(change.file);
      return;
    }
    std::string& content = files[change.file];
    if (change.kind == DiskChange::kCut) {
      content.resize(change.offset);
    } else {
      content.resize(std::max(content.size(), change.offset + change.bytes.size()));
      content.replace(change.offset, change.bytes.size(), change.bytes);
    }
  }

  Files mFiles;
  Files mSynced;
  std::map<std::string, std::vector<DiskChange>> mUnsynced;
};
