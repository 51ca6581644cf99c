/*
 * Gathers text in memory and writes it to a file piece by piece, each behind the last. The
 * constructors leave the file open and empty or new, Finish writes the remainder and closes it,
 * and the destructor merely closes.
 */
#include "db/sql/text/text_output.h"

#include <filesystem>

#include "db/kernel/storage/os_file.h"

namespace {

void MakePrivateFile(FBL_FileWin& file) {
  // The file has to exist before its mode can be set, and both happen before any text is written.
  file.CreateOSFile();
  using std::filesystem::perms;
  // Some file systems, and files of another owner, keep the mode they have.
  std::error_code ignored;
  std::filesystem::permissions(std::string(file.GetPath().View()),
                               perms::owner_read | perms::owner_write, ignored);
}

}  // namespace

FBL_TextOutput::FBL_TextOutput(std::unique_ptr<FBL_File> file) : mFile(std::move(file)) {
  if (auto* const osFile = dynamic_cast<FBL_FileWin*>(mFile.get())) MakePrivateFile(*osFile);
  mFile->Open();
  mFile->SetLength(0);
}

FBL_TextOutput::FBL_TextOutput(const char* path)
    : FBL_TextOutput(std::make_unique<FBL_FileWin>(path)) {}

FBL_TextOutput::FBL_TextOutput(const char* path, InNewFile) {
  auto file = std::make_unique<FBL_FileWin>(path);
  file->OpenAnew();
  mFile = std::move(file);
}

FBL_TextOutput::~FBL_TextOutput() {
  try {
    while (mFile->IsOpen()) mFile->Close();
  } catch (...) {
    // Whoever needs to know has called Finish.
  }
}

void FBL_TextOutput::Write() {
  const u32 count = static_cast<u32>(mText.size());
  if (count == 0) return;
  mFile->WriteAt(mText.data(), mPosition, count);
  // Position and text change only after WriteAt has returned, so a write that throws leaves both
  // as they were.
  mPosition += count;
  mText.clear();
}

void FBL_TextOutput::Finish() {
  Write();
  mFile->Flush();
  mFile->Close();
}
