#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

// Memory for machine code. It can be written until it is sealed, and run from then on, never both.
class ExecutableMemory {
 public:
  explicit ExecutableMemory(std::size_t size);
  ExecutableMemory(const ExecutableMemory&) = delete;
  ExecutableMemory& operator=(const ExecutableMemory&) = delete;
  ~ExecutableMemory();

  // Null if there was no memory. The address stays the same when it is sealed.
  std::uint8_t* Data() const { return mData; }

  // False if the system forbids running it.
  bool Seal();

 private:
  std::uint8_t* mData;
  std::size_t mSize;
};

}  // namespace platform
