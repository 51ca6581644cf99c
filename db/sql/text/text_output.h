// A text that is written to a file from its start to its end.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "db/kernel/storage/file.h"

// Goes past the cache, so that a long text doesn't push the database out of it.
class FBL_TextOutput {
 public:
  // Replaces what the file holds. A file of the operating system is made when there is none, and
  // only its owner can read it. One that is open anywhere, such as a database's, is refused.
  explicit FBL_TextOutput(std::unique_ptr<FBL_File> file);
  explicit FBL_TextOutput(const char* path);
  struct InNewFile {};  // for a name that the system has chosen: see FBL_FileWin::OpenAnew
  FBL_TextOutput(const char* path, InNewFile);
  FBL_TextOutput(const FBL_TextOutput&) = delete;
  FBL_TextOutput& operator=(const FBL_TextOutput&) = delete;
  ~FBL_TextOutput();  // without Finish the end of the text is missing

  // What was added since the last EndPiece. Append to it.
  std::string& Text() { return mText; }

  // A good place to write what has gathered.
  void EndPiece() {
    if (mText.size() >= kWriteSize) Write();
  }

  void Finish();  // everything has reached the device, and the file is closed

 private:
  static constexpr size_t kWriteSize = 256 << 10;

  void Write();

  std::unique_ptr<FBL_File> mFile;
  std::string mText;
  u64 mPosition = 0;
};
