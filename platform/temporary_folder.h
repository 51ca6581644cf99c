// For tests and benches.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/os_file.h"

namespace platform {

// A folder of its own, which goes with the object and takes along what is in it.
class TemporaryFolder {
 public:
  explicit TemporaryFolder(const std::string& parent = GetTemporaryFolder())
      : mPath(parent + "kesk-test-XXXXXX") {
    if (mkdtemp(mPath.data()) == nullptr) std::abort();
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  ~TemporaryFolder() { std::filesystem::remove_all(mPath); }

  const std::string& Path() const { return mPath; }

 private:
  std::string mPath;
};

// In memory where the system has a place for that: for databases that are flushed often.
inline std::string GetFolderInMemory() {
  return std::filesystem::is_directory("/dev/shm") ? "/dev/shm/" : GetTemporaryFolder();
}

}  // namespace platform
