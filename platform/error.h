#pragma once

#include <cstdint>

namespace platform {

// What a failed system call throws. The code is the number that scripts know, taken at the failing
// call; layers above turn it into their own exception.
struct Error {
  std::uint32_t code;
};

enum : std::uint32_t {
  kFileNotFound = 2,
  kPathNotFound = 3,
  kTooManyOpenFiles = 4,
  kAccessDenied = 5,
  kInvalidHandle = 6,
  kNotEnoughMemory = 8,
  kWriteProtected = 19,
  kGeneralFailure = 31,
  kFileInUse = 32,
  kFileExists = 80,
  kInvalidParameter = 87,
  kDiskFull = 112,
  kNameTooLong = 206,
  kDeviceError = 1117,
};

}  // namespace platform
