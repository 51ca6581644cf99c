// What the containers of a database held when it was last flushed, as far as they have been changed
// since.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "db/kernel/base/integers.h"
#include "db/kernel/storage/os_file.h"
#include "platform/os_file.h"

// A file beside the description file, there for as long as the database is open: it keeps others
// out, too. Old bytes go to it before they are overwritten. A finished flush empties it; opening
// after the process ended in between plays it back. undo_log.cpp describes the layout.
//
// Failures are xFBL_Exception with the platform's numbers. What couldn't be written then counts as
// never saved.
class FBL_UndoLog {
 public:
  enum Role : u8 { kDescription, kData, kIndex, kBlob };
  static constexpr u32 kRoles = 4;
  // Of the containers, whether they exist or not. Empty for a role without a file of its own.
  using Paths = std::array<std::string, kRoles>;

  static bool Exists(const Paths& containers);
  explicit FBL_UndoLog(Paths containers);  // throws 32 when the database is in use
  FBL_UndoLog(const FBL_UndoLog&) = delete;
  FBL_UndoLog& operator=(const FBL_UndoLog&) = delete;

  // False where no log can be made, or after SetForReading: the containers may only be read.
  bool IsWritable() const { return mIsWritable && !mIsForReading; }
  void SetForReading() { mIsForReading = true; }

  // Takes the containers back to the last flush; none may be open. False when a process had left
  // them open and nothing tells what was flushed. Throws 5 when they can't be written, or the log
  // can't be read, and 301 when it would write to what is no container of this storage mode.
  bool PlayBack();

  // A log that was there stays as it is until TakeOver, which comes before anything is written to
  // the containers, their marks included: if the opening fails, the next one can play it back.
  bool IsAsFound() const { return mIsAsFound; }
  void TakeOver();

  // For a database that is made anew: whatever the log holds is of another one.
  void Discard();

  // The open word in this file has to be on the disk before anything is overwritten.
  void SetDescription(FBL_FileWin& description) { mDescription = &description; }

  // Before bytes that were there at the last flush are overwritten: Save them, once or together
  // with others, and then Sync.
  void Save(Role role, FBL_FileWin& container, u64 start, u64 end);
  bool IsSynced() const { return mIsSynced; }
  void Sync();

  // The log holds what nobody may read any more, and is overwritten before it is emptied.
  void HoldsSecrets() { mHoldsSecrets = true; }

  // Whether the containers hold all that was there at the last flush, and that is known.
  bool IsAsFlushed() const { return !mHasRecords && !mIsDoubtful; }

  // The containers know their log by this number, or by the next one when they have been flushed
  // and the log isn't empty yet. undo_log.cpp tells who stores it where.
  u32 GetNumber() const { return mNumber; }
  u32 GetNextNumber() const { return mNumber + 1; }
  void Empty();   // the containers are on the disk as they shall be
  void Remove();  // they are closed

  // From now on nothing may be changed: every attempt throws this error.
  void Refuse(i32 error) { mRefusal = error; }
  void RequireAccepting() const;

 private:
  struct Header;
  Header ReadHeader() const;
  void EncodeHeader(u32 state, u8* bytes) const;
  template <class Visit>
  void VisitRecords(u32 number, Visit visit) const;
  bool IsGone(u32 role) const;
  bool IsOfThisTime(u32 number) const;
  bool FitsContainers(u32 number) const;
  bool IsContainer(u32 role, const platform::OsFile& file, u32 mode) const;
  void RestoreContainers(u32 number) const;
  void Append(Role role, FBL_FileWin& container, u64 offset, u32 size);
  void Write();
  void ForgetUnsynced();
  bool IsOwnFile() const;
  void Begin();
  void Renew();
  void Cut(u32 state);

  Paths mContainers;
  std::string mPath;
  platform::OsFile mFile;
  FBL_FileWin* mDescription = nullptr;
  bool mIsAsFound = false;
  bool mIsWritable = false;
  bool mIsForReading = false;
  bool mIsOnDisk = false;    // the file's name, and the open word
  bool mIsDoubtful = false;  // what was flushed isn't known until the next flush
  bool mHoldsSecrets = false;
  bool mHasRecords = false;
  bool mIsSynced = true;
  i32 mRefusal = 0;

  u32 mNumber = 0;          // of the time since the last flush
  u64 mSyncedEnd = 0;       // of what is on the disk
  u64 mEnd = 0;             // of what is written
  std::vector<u8> mBuffer;  // what isn't yet
  struct Units {
    Role role;
    u32 first;
    u32 count;
  };
  std::vector<Units> mUnsynced;
  std::array<std::vector<bool>, kRoles> mSaved;  // by units of 1024 bytes
};
