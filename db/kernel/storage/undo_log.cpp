// The layout of the log. Integers are in the machine's order: it is read where it was written.
//
//   0   u32  0x6F646E55, "Undo"
//   4   u32  0: the containers are as they were flushed; 1: they are once the records are played
//            back; 2: what they were flushed as isn't known, the records take them to where an
//            older program or a copy had left them
//   8   u32  a number, higher by one after each flush
//   12  records:
//         0   u32  CRC-32 of that number and of all that follows
//         4   u32  the container: 0 description, 1 data, 2 index, 3 BLOB
//         8   u32  number of bytes, up to 65,536
//         12  u64  where they were in the container
//         20  the bytes
//
// Only a database whose description file is marked as open has a use for the log. It is marked
// before the first record, and the mark goes last when the database is closed. The number tells a
// log from one that lies beside a copy of an open database: the description file gets it when it is
// opened, and each flush writes the next one into that file or the data file before it empties the
// log. So one of them has the log's number or the one after it.
//
// Records that aren't whole are passed over. What the last ones should have saved was never
// overwritten, since that waits until the log is on the disk. Nor do older records behind them do
// any harm: those from before another flush have another number in their sum, and all others hold
// the same bytes for the same place.
//
// Segments that were free at the last flush aren't saved, nor is the length of a container: what
// was added behind its end lies in free segments.
#include "db/kernel/storage/undo_log.h"

#include <zlib.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <system_error>
#include <utility>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/storage/data_file.h"

namespace {

constexpr u32 kMark = 0x6F646E55;
constexpr u32 kHeaderSize = 12;
constexpr u32 kRecordHeadSize = 20;
constexpr u32 kFirstNumber = 0x80000000;  // older programs mostly begin below
constexpr u32 kUnit = 1024;
constexpr u32 kMostUnits = 64;  // of a record
constexpr u32 kLargestBuffer = 1 << 20;

enum State : u32 { kAsFlushed = 0, kToPlayBack = 1, kDoubtful = 2 };

u32 CheckSum(u32 number, const u8* record, u32 size) {
  const uLong start = crc32(0, reinterpret_cast<const Bytef*>(&number), sizeof number);
  return static_cast<u32>(crc32(start, record + 4, size - 4));
}

// Indexes can be built anew, and BLOBs be lost: the others are taken back all the same.
bool MayBeLost(u32 role) {
  return role == FBL_UndoLog::kIndex || role == FBL_UndoLog::kBlob;
}

// The log must be found by whatever link the database is opened through.
std::string PathFor(const std::string& description) {
  std::error_code unused;
  const std::filesystem::path path = std::filesystem::canonical(description, unused);
  return (path.empty() ? description : path.string()) + ".undo";
}

// A full disk can't fill a hole of the file, where the right bytes may be already. Elsewhere they
// are written all the same: what is read may not have reached the disk.
void Restore(platform::OsFile& file, u64 offset, std::span<const u8> bytes) {
  const u32 size = static_cast<u32>(bytes.size());
  try {
    file.WriteAt(offset, bytes.data(), size);
  } catch (const platform::Error& error) {
    if (error.code != platform::kDiskFull) throw;
    if (size > kUnit) {
      for (u32 at = 0; at < size; at += kUnit) {  // only a part of it may lie in a hole
        Restore(file, offset + at, bytes.subspan(at, std::min(kUnit, size - at)));
      }
      return;
    }
    u8 present[kUnit];
    const bool isThere = file.ReadAt(offset, present, size) == size &&
                         std::equal(bytes.begin(), bytes.end(), present);
    if (!isThere) throw;
  }
}

}  // namespace

struct FBL_UndoLog::Header {
  u32 state = kDoubtful;
  u32 number = 0;
  bool isValid = false;
};

bool FBL_UndoLog::Exists(const Paths& containers) {
  return platform::FileExists(PathFor(containers[kDescription]));
}

FBL_UndoLog::FBL_UndoLog(Paths containers)
    : mContainers(std::move(containers)),
      mPath(PathFor(mContainers[kDescription])),
      mNumber(kFirstNumber |
              static_cast<u32>(std::chrono::system_clock::now().time_since_epoch().count())) {
  using platform::OsFile;
  const std::string& description = mContainers[kDescription];
  const bool isLink = platform::IsLink(mPath);  // never opened; a new file will take its place
  mIsAsFound = isLink || platform::FileExists(mPath);
  const auto open = [this](auto make) {
    try {
      mFile = make();
    } catch (const platform::Error& error) {
      if (error.code == platform::kFileInUse || error.code == platform::kFileExists) {
        throw xFBL_Exception(platform::kFileInUse);
      }
    }
    return mFile.IsOpen();
  };
  const auto forWriting = [this] {
    return mIsAsFound ? OsFile::OpenItself(mPath, OsFile::Access::kReadWrite)
                      : OsFile::CreateAnew(mPath);
  };
  if (!platform::FileExists(description) || !platform::IsReadOnlyFile(description)) {
    mIsWritable = isLink || open(forWriting);
  }
  if (!mIsWritable && mIsAsFound) {
    open([&] { return OsFile::OpenItself(mPath, OsFile::Access::kReadOnly); });
  }
}

// --- Playing back --------------------------------------------------------------------------------

bool FBL_UndoLog::PlayBack() {
  return WithKernelErrors([this] {
    if (!FBL_DataFile::IsMarkedOpen(mContainers[kDescription])) {
      Begin();
      return true;
    }
    if (!mFile.IsOpen() && platform::FileExists(mPath)) {
      throw platform::Error{platform::kAccessDenied};
    }
    const Header header = ReadHeader();
    const bool isOurs =
        header.isValid && IsOfThisTime(header.number) && FitsContainers(header.number);
    if (isOurs && header.state != kAsFlushed) RestoreContainers(header.number);
    mIsDoubtful = !isOurs || header.state == kDoubtful;
    // Until the description file gets a number from this opening, the log must have the old one.
    if (isOurs) mNumber = header.number;
    Begin();
    return !mIsDoubtful;
  });
}

// False for a link, and for a file that someone has laid there to read what goes into it.
bool FBL_UndoLog::IsOwnFile() const {
  return mFile.IsOpen() && mFile.MayAccompany(mContainers[kDescription]);
}

// Finds out whether the log can be written, before the containers are opened.
void FBL_UndoLog::Begin() {
  if (!mIsWritable) return;
  if (mIsAsFound && !IsOwnFile()) {
    mIsWritable = platform::MayReplace(mPath);
    return;
  }
  u8 first;
  mIsAsFound = mFile.ReadAt(0, &first, 1) == 1;
  try {
    if (mIsAsFound) return mFile.WriteAt(0, &first, 1);
    Renew();
  } catch (const platform::Error& error) {
    const bool isNew = mFile.GetLength() == 0;
    // There may be room when it is needed: the first record brings the header, too.
    if (isNew && !mIsDoubtful && error.code == platform::kDiskFull) return;
    mIsWritable = false;
    if (!isNew) return;
    mFile.Close();
    platform::DeleteFile(mPath);
  }
}

void FBL_UndoLog::TakeOver() {
  RequireAccepting();
  if (mIsWritable) WithKernelErrors([this] { Renew(); });
  mNumber = GetNextNumber();
  mIsAsFound = false;
}

void FBL_UndoLog::Renew() {
  if (mIsAsFound && !IsOwnFile()) {
    mFile.Close();
    mFile = platform::OsFile::CreateAnew(mPath);
  }
  mFile.TakePermissionsOf(mContainers[kDescription]);
  Cut(mIsDoubtful ? kDoubtful : kAsFlushed);
}

FBL_UndoLog::Header FBL_UndoLog::ReadHeader() const {
  u8 bytes[kHeaderSize];
  if (!mFile.IsOpen() || mFile.ReadAt(0, bytes, kHeaderSize) != kHeaderSize) return {};
  const u32 state = Load<u32>(bytes + 4);
  return {state, Load<u32>(bytes + 8), Load<u32>(bytes) == kMark && state <= kDoubtful};
}

// Calls visit(container, offset, bytes) for the records of that time.
template <class Visit>
void FBL_UndoLog::VisitRecords(u32 number, Visit visit) const {
  std::vector<u8> record(kRecordHeadSize + kMostUnits * kUnit);
  for (u64 at = kHeaderSize;;) {
    if (mFile.ReadAt(at, record.data(), kRecordHeadSize) != kRecordHeadSize) return;
    const u32 role = Load<u32>(&record[4]);
    const u32 size = Load<u32>(&record[8]);
    if (role >= kRoles || size == 0 || size > kMostUnits * kUnit) return;
    if (mFile.ReadAt(at + kRecordHeadSize, &record[kRecordHeadSize], size) != size) return;
    const u32 whole = kRecordHeadSize + size;
    at += whole;
    if (CheckSum(number, record.data(), whole) != Load<u32>(record.data())) continue;
    visit(role, Load<u64>(&record[12]), std::span(record).subspan(kRecordHeadSize, size));
  }
}

bool FBL_UndoLog::IsGone(u32 role) const {
  return MayBeLost(role) && !platform::FileExists(mContainers[role]);
}

// False beside a copy that was made while the database was open, before a later flush.
bool FBL_UndoLog::IsOfThisTime(u32 number) const {
  const u32 inDescription = FBL_DataFile::PeekLogNumber(mContainers[kDescription]);
  const u32 inData = FBL_DataFile::PeekLogNumber(mContainers[kData]);
  const auto isRight = [number](u32 named) { return named == number || named == number + 1; };
  // Older programs store no numbers in containers, and leave there what they find.
  return inDescription == 0 || number < kFirstNumber || isRight(inDescription) || isRight(inData);
}

// Whether the log can be one of these containers.
bool FBL_UndoLog::FitsContainers(u32 number) const {
  bool fits = true;
  VisitRecords(number, [&](u32 role, u64 offset, std::span<const u8> bytes) {
    // Either the log is forged or the storage mode is damaged, and then the log must stay.
    if (mContainers[role].empty()) throw xFBL_DataFileError();
    const u64 length = platform::GetFileLength(mContainers[role]);
    const bool isWithin = offset <= length && bytes.size() <= length - offset;
    fits = fits && (isWithin || IsGone(role));
  });
  return fits;
}

// Whether the file that has the name of a container is one, in a database of that storage mode.
bool FBL_UndoLog::IsContainer(u32 role, const platform::OsFile& file, u32 mode) const {
  if (const std::optional<u32> own = FBL_DataFile::PeekStorageMode(file)) {
    // Older programs store 3 in a data or index file that an opening makes for these modes.
    return own == mode || (own == 3u && mode >= 5 && role != kBlob);
  }
  // A power cut can come before a new file has its header. Unless the log brings that back, the
  // file will be replaced: so nothing is harmed, if it is nowhere else.
  u8 start[2] = {};
  file.ReadAt(0, start, sizeof start);
  return MayBeLost(role) && start[1] == 0 && !platform::IsLink(mContainers[role]) &&
         file.MayAccompany(mContainers[kDescription]);
}

// Interrupted, it begins anew the next time.
void FBL_UndoLog::RestoreContainers(u32 number) const {
  using platform::OsFile;
  const u32 mode = FBL_DataFile::PeekStorageMode(mContainers[kDescription]).value_or(0);
  std::array<OsFile, kRoles> files;
  VisitRecords(number, [&](u32 role, u64 offset, std::span<const u8> bytes) {
    if (!mIsWritable) throw platform::Error{platform::kAccessDenied};
    if (IsGone(role)) return;
    OsFile& file = files[role];
    if (!file.IsOpen()) {
      file = OsFile::Open(mContainers[role], OsFile::Access::kReadWrite);
      if (!IsContainer(role, file, mode)) throw xFBL_DataFileError();
    }
    Restore(file, offset, bytes);
  });
  for (OsFile& file : files) {
    if (file.IsOpen()) file.Sync();
  }
}

// --- Saving --------------------------------------------------------------------------------------

void FBL_UndoLog::RequireAccepting() const {
  if (mRefusal != 0) throw xFBL_Exception(mRefusal);
}

void FBL_UndoLog::Save(Role role, FBL_FileWin& container, u64 start, u64 end) {
  std::vector<bool>& saved = mSaved[role];
  const u32 last = static_cast<u32>((end + kUnit - 1) / kUnit);
  if (saved.size() < last) saved.resize(last);
  for (u32 unit = static_cast<u32>(start / kUnit); unit < last; ++unit) {
    if (saved[unit]) continue;
    u32 count = 1;
    while (unit + count < last && !saved[unit + count] && count < kMostUnits) ++count;
    Append(role, container, u64{unit} * kUnit, count * kUnit);
    std::fill_n(saved.begin() + unit, count, true);
    mUnsynced.push_back({role, unit, count});
    unit += count - 1;
  }
  if (mBuffer.size() >= kLargestBuffer) Write();
}

void FBL_UndoLog::Append(Role role, FBL_FileWin& container, u64 offset, u32 size) {
  if (!mHasRecords) {
    mBuffer.resize(kHeaderSize);
    EncodeHeader(mIsDoubtful ? kDoubtful : kToPlayBack, mBuffer.data());
  }
  const size_t start = mBuffer.size();
  try {
    mBuffer.resize(start + kRecordHeadSize + size);
    size = container.FBL_FileWin::ReadAt(&mBuffer[start + kRecordHeadSize], offset, size);
  } catch (...) {
    mBuffer.resize(mHasRecords ? start : 0);
    throw;
  }
  mBuffer.resize(start + kRecordHeadSize + size);
  u8* const record = &mBuffer[start];
  Store<u32>(record + 4, role);
  Store<u32>(record + 8, size);
  Store<u64>(record + 12, offset);
  Store<u32>(record, CheckSum(mNumber, record, kRecordHeadSize + size));
  mHasRecords = true;
  mIsSynced = false;
}

void FBL_UndoLog::Write() {
  if (mBuffer.empty()) return;
  try {
    WithKernelErrors(
        [this] { mFile.WriteAt(mEnd, mBuffer.data(), static_cast<u32>(mBuffer.size())); });
  } catch (...) {
    ForgetUnsynced();
    throw;
  }
  mEnd += mBuffer.size();
  mBuffer.clear();
}

void FBL_UndoLog::Sync() {
  if (mIsSynced) return;
  Write();
  try {
    WithKernelErrors([this] {
      mFile.Sync();
      if (!mIsOnDisk) platform::SyncFolderOf(mPath);
    });
    if (!mIsOnDisk && mDescription) mDescription->Sync();
  } catch (...) {
    ForgetUnsynced();
    throw;
  }
  mIsOnDisk = true;
  mIsSynced = true;
  mSyncedEnd = mEnd;
  mUnsynced.clear();
}

// Nothing of it has been overwritten. Without it, what was saved before can be changed further.
void FBL_UndoLog::ForgetUnsynced() {
  for (const Units& units : mUnsynced) {
    std::fill_n(mSaved[units.role].begin() + units.first, units.count, false);
  }
  mUnsynced.clear();
  mBuffer.clear();
  mEnd = mSyncedEnd;
  mHasRecords = mEnd != 0;
  mIsSynced = true;
}

// --- Emptying ------------------------------------------------------------------------------------

void FBL_UndoLog::EncodeHeader(u32 state, u8* bytes) const {
  Store<u32>(bytes, kMark);
  Store<u32>(bytes + 4, state);
  Store<u32>(bytes + 8, mNumber);
}

// From the moment that the header is written, the records don't count.
void FBL_UndoLog::Cut(u32 state) {
  u8 header[kHeaderSize];
  EncodeHeader(state, header);
  mFile.WriteAt(0, header, kHeaderSize);
  if (mHoldsSecrets) {
    mFile.Sync();
    try {
      const std::vector<u8> zeros(kMostUnits * kUnit);
      for (u64 at = kHeaderSize; at < mEnd; at += zeros.size()) {
        mFile.WriteAt(at, zeros.data(), static_cast<u32>(std::min<u64>(zeros.size(), mEnd - at)));
      }
    } catch (const platform::Error&) {
      // Where overwriting takes new room, it doesn't reach the old bytes anyway.
    }
    mFile.Sync();
  }
  mFile.SetLength(kHeaderSize);
}

void FBL_UndoLog::Empty() {
  if (mEnd != 0 || mIsDoubtful) {
    try {
      WithKernelErrors([this] {
        Cut(kAsFlushed);
        mFile.Sync();
      });
    } catch (const xFBL_Exception& failure) {
      // What has been saved is of no use any more, so nothing may be overwritten.
      if (ReadHeader().state == kAsFlushed) Refuse(failure.GetCode());
      throw;
    }
  }
  if (!IsAsFlushed()) mNumber = GetNextNumber();
  mHoldsSecrets = mHasRecords = mIsDoubtful = false;
  mIsSynced = true;
  mEnd = mSyncedEnd = 0;
  mBuffer.clear();
  mUnsynced.clear();
  for (std::vector<bool>& saved : mSaved) saved.clear();
}

void FBL_UndoLog::Discard() {
  if (!mIsWritable) throw xFBL_Exception(platform::kAccessDenied);
  TakeOver();
}

void FBL_UndoLog::Remove() {
  if (!mIsWritable || mIsAsFound) return;
  try {
    // The mark stays where the description file couldn't be written. Without a log it would make
    // the next opening doubt the indexes.
    if (FBL_DataFile::IsMarkedOpen(mContainers[kDescription])) return;
    mFile.Close();
    platform::DeleteFile(mPath);
  } catch (const platform::Error&) {
    // Nobody will play it back.
  }
}
