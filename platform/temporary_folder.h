// For tests and benches.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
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

  using Files = std::map<std::string, std::string>;  // contents by name
  Files ReadFiles() const {
    Files files;
    for (const auto& entry : std::filesystem::directory_iterator(mPath)) {
      if (!entry.is_regular_file()) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      files[entry.path().filename()].assign(std::istreambuf_iterator<char>(file), {});
    }
    return files;
  }
  // Afterwards nothing else is there.
  void WriteFiles(const Files& files) const {
    for (const auto& entry : std::filesystem::directory_iterator(mPath)) {
      std::filesystem::remove_all(entry.path());
    }
    for (const auto& [name, content] : files) {
      std::ofstream(mPath + "/" + name, std::ios::binary) << content;
    }
  }

 private:
  std::string mPath;
};

// In memory where the system has a place for that: for databases that are flushed often.
inline std::string GetFolderInMemory() {
  return std::filesystem::is_directory("/dev/shm") ? "/dev/shm/" : GetTemporaryFolder();
}

}  // namespace platform
