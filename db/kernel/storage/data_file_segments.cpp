// How a container hands out its segments: chains, the growth of the link table, and compaction.
// data_file.cpp describes the layout.
#include <algorithm>
#include <array>
#include <limits>

#include "db/kernel/base/error.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/data_file.h"

namespace {

constexpr u32 kHeaderArea = 1024;
constexpr u32 kMilestoneStep = 16;
constexpr u32 kLargestPiece = 1 << 20;

constexpr u32 kFree = FBL_SegmentLinkTable::kFree;
constexpr u32 kLast = FBL_SegmentLinkTable::kLast;

}  // namespace

// --- Chains

u64 FBL_DataFile::SegmentOffset(u32 segment) const {
  return kHeaderArea + u64{segment - 1} * mHeader.segmentSize;
}

u32 FBL_DataFile::CountSegments() {
  const u64 length = GetLength();
  if (length < kHeaderArea) return 0;
  return static_cast<u32>(std::min<u64>((length - kHeaderArea) / mHeader.segmentSize, kLast - 1));
}

u32 FBL_DataFile::SegmentsFor(u64 length) const {
  if (length == 0) return 1;
  return static_cast<u32>(std::min<u64>((length - 1) / mHeader.segmentSize + 1, kLast));
}

bool FBL_DataFile::CanHoldFile(u32 segment) const {
  return segment > mHeader.linkTableSegments && segment <= mLinks.Capacity();
}

u32 FBL_DataFile::NextSegment(u32 segment) const {
  const u32 next = mLinks.Get(segment);
  if (next == kLast || next == kFree) throw xFBL_Exception(kErrorAssertionFailed);
  if (!CanHoldFile(next)) throw xFBL_DataFileError();
  return next;
}

u32 FBL_DataFile::NthSegment(Entry& entry, u32 n) const {
  std::vector<u32>& known = entry.milestones;
  if (known.empty()) known.push_back(entry.descriptor.firstSegment);
  const u32 nearest = std::min<u32>((n - 1) / kMilestoneStep, static_cast<u32>(known.size()) - 1);
  u32 segment = known[nearest];
  for (u32 at = nearest * kMilestoneStep + 1; at < n; ++at) {
    segment = NextSegment(segment);
    if (at % kMilestoneStep == 0) known.push_back(segment);
  }
  return segment;
}

void FBL_DataFile::VisitPieces(Entry& entry, u64 position, u64 length,
                               const PieceVisitor& visit) const {
  const u32 size = mHeader.segmentSize;
  for (u64 done = 0; done < length;) {
    const u64 at = position + done;
    const u32 offset = static_cast<u32>(at % size);
    const u64 most = std::min<u64>(length - done, kLargestPiece);
    u32 segment = NthSegment(entry, static_cast<u32>(at / size) + 1);
    const u64 place = SegmentOffset(segment) + offset;
    u64 count = size - offset;
    for (; count < most && NextSegment(segment) == segment + 1; ++segment) count += size;
    count = std::min(count, most);
    visit(place, done, static_cast<u32>(count));
    done += count;
  }
}

// The segments belong to no file yet. From newSpace on the container was lengthened, and is zero.
u32 FBL_DataFile::AllocateChain(u32 count, u64* newSpace) {
  while (mLinks.CountFree() < count) GrowLinkTable();
  const u64 length = GetLength();
  if (newSpace) *newSpace = length;

  u32 first = 0;
  u32 previous = 0;
  u32 highest = 0;
  for (u32 i = 0; i < count; ++i) {
    const u32 segment = mLinks.FindFree();
    mLinks.Set(segment, kLast);
    if (previous != 0) {
      mLinks.Set(previous, segment);
    } else {
      first = segment;
    }
    previous = segment;
    highest = std::max(highest, segment);
  }
  try {
    if (const u64 end = SegmentOffset(highest + 1); end > length) SetLength(end);
  } catch (...) {
    FreeChain(first);
    throw;
  }
  return first;
}

void FBL_DataFile::FreeChain(u32 first) {
  for (u32 segment = first; CanHoldFile(segment) && mLinks.Get(segment) != kFree;) {
    const u32 next = mLinks.Get(segment);
    mLinks.Set(segment, kFree);
    segment = next;
  }
}

// The descriptor isn't changed: it counts the segments once they are filled. Returns where the
// container was lengthened.
u64 FBL_DataFile::AppendSegments(Entry& entry, u32 count) {
  const u32 had = SegmentsFor(entry.descriptor.length);
  NthSegment(entry, had);  // a broken chain fails here, before anything is changed
  u64 newSpace = 0;
  const u32 first = AllocateChain(count, &newSpace);
  mLinks.Set(NthSegment(entry, had), first);
  return newSpace;
}

void FBL_DataFile::TruncateChain(Entry& entry, u32 keep) {
  const u32 last = NthSegment(entry, keep);
  const u32 rest = mLinks.Get(last);
  mLinks.Set(last, kLast);
  FreeChain(rest);
  const u32 milestones = (keep - 1) / kMilestoneStep + 1;
  if (entry.milestones.size() > milestones) entry.milestones.resize(milestones);
}

void FBL_DataFile::CutFreeEnd() {
  if (mReadOnly) return;
  const u32 count = CountSegments();
  u32 used = count;
  while (used > mHeader.linkTableSegments &&
         (used > mLinks.Capacity() || mLinks.Get(used) == kFree)) {
    --used;
  }
  if (used < count) SetLength(SegmentOffset(used + 1));
}

// --- The bytes of embedded files

void FBL_DataFile::SetEmbeddedLength(FBL_EmbededFile& file, u64 length) {
  Entry& entry = GetEntry(file);
  const u64 before = entry.descriptor.length;
  if (length > std::max(before, file.mLength)) {
    Lengthen(file, length, length);  // else the cache holds what isn't stored yet
  } else if (length < before) {
    FBL_FileDescriptor shorter = entry.descriptor;
    shorter.length = length;
    mFilesTable.WriteDescriptor(mFilesTable.FindIndex(file.mId), shorter);
    if (SegmentsFor(length) < SegmentsFor(before)) {
      TruncateChain(entry, SegmentsFor(length));
      if (!mUndoLog) CutFreeEnd();
    }
  }
}

u32 FBL_DataFile::ReadEmbedded(FBL_EmbededFile& file, void* buffer, u64 position, u32 length) {
  Entry& entry = GetEntry(file);
  u64 end = entry.descriptor.length;
  if (file.GetReadCipher()) end = (end + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
  if (position >= end) return 0;
  length = static_cast<u32>(std::min<u64>(length, end - position));
  VisitPieces(entry, position, length, [&](u64 place, u64 done, u32 count) {
    u8* const out = static_cast<u8*>(buffer) + static_cast<u32>(done);
    if (ReadAt(out, place, count) != count) throw xFBL_DataFileError();
  });
  return length;
}

void FBL_DataFile::WriteEmbedded(FBL_EmbededFile& file, const void* buffer, u64 position,
                                 u32 length) {
  RequireWritable();
  Entry& entry = GetEntry(file);
  // The filling of an enciphered file's last unit doesn't count.
  const u64 end = std::min(position + length, file.LengthAfterWrite(position + length));
  if (end > entry.descriptor.length) Lengthen(file, end, position);
  VisitPieces(entry, position, length, [&](u64 place, u64 done, u32 count) {
    WriteAt(static_cast<const u8*>(buffer) + static_cast<u32>(done), place, count);
  });
}

// What lies between the old end and dataStart is cleared; the caller writes the rest.
void FBL_DataFile::Lengthen(FBL_EmbededFile& file, u64 length, u64 dataStart) {
  Entry& entry = GetEntry(file);
  FBL_FileDescriptor longer = entry.descriptor;
  const u32 had = SegmentsFor(longer.length);
  const u32 needed = SegmentsFor(length);
  if (needed == kLast) throw xFBL_DataFileError();
  u64 newSpace = GetLength();
  if (needed > had) newSpace = AppendSegments(entry, needed - had);
  try {
    if (dataStart > longer.length) ClearStored(file, longer.length, dataStart, newSpace);
  } catch (...) {
    if (needed > had) TruncateChain(entry, had);
    throw;
  }
  longer.firstSegment = entry.descriptor.firstSegment;  // it can have moved
  longer.length = length;
  mFilesTable.WriteDescriptor(mFilesTable.FindIndex(file.mId), longer);
}

// The container is zero from newSpace on. Zeros are stored enciphered too, in whole units.
void FBL_DataFile::ClearStored(FBL_EmbededFile& file, u64 from, u64 to, u64 newSpace) {
  Entry& entry = GetEntry(file);
  std::vector<u8> zeros(64 * kCipherUnit);
  if (const FBL_CipherHandle& cipher = file.GetWriteCipher()) {
    if (from % kCipherUnit != 0) from = ClearEndOfUnit(file, from);
    if (from >= to) return;
    to = (to + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
    newSpace = std::numeric_limits<u64>::max();
    cipher->ProcessBuffer(zeros.data(), static_cast<u32>(zeros.size()));
  }
  VisitPieces(entry, from, to - from, [&](u64 place, u64, u32 count) {
    const u64 end = std::min(place + count, newSpace);
    while (place < end) {
      const u32 step = static_cast<u32>(std::min<u64>(zeros.size(), end - place));
      WriteAt(zeros.data(), place, step);
      place += step;
    }
  });
}

// Of an enciphered unit what lies from there on. Returns where the next unit begins.
u64 FBL_DataFile::ClearEndOfUnit(FBL_EmbededFile& file, u64 from) {
  const u32 kept = static_cast<u32>(from % kCipherUnit);
  const u64 start = from - kept;
  std::array<u8, kCipherUnit> unit;
  ReadEmbedded(file, unit.data(), start, kCipherUnit);
  if (file.GetReadCipher()) file.GetReadCipher()->ProcessBuffer(unit.data(), kCipherUnit);
  std::fill(unit.begin() + kept, unit.end(), 0);
  file.GetWriteCipher()->ProcessBuffer(unit.data(), kCipherUnit);
  VisitPieces(GetEntry(file), start, kCipherUnit,
              [&](u64 place, u64, u32 count) { WriteAt(unit.data(), place, count); });
  return start + kCipherUnit;
}

// What must be saved before such a write.
void FBL_DataFile::PrepareEmbedded(const FBL_EmbededFile& file, u64 position, u64 length) {
  const i32 index = mFilesTable.FindIndex(file.mId);
  if (!mUndoLog || index < 0 || mFilesTable.mEntries[index].isDamaged) return;
  Entry& entry = mFilesTable.mEntries[index];
  const u64 stored = u64{SegmentsFor(entry.descriptor.length)} * mHeader.segmentSize;
  if (position >= stored) return;
  VisitPieces(entry, position, std::min(length, stored - position),
              [&](u64 place, u64, u32 count) { PrepareWrite(place, count); });
}

void FBL_DataFile::ReplaceCiphers(FBL_EmbededFile& file, const Ciphers& old,
                                  const Ciphers& replacement) {
  Entry& entry = GetEntry(file);
  const u64 length = entry.descriptor.length;
  const u64 whole = (length + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
  if (mUndoLog && !old.decryptor) mUndoLog->HoldsSecrets();
  PrepareEmbedded(file, 0, whole);

  u64 changed = 0;
  std::vector<u8> before;
  const auto change = [&](u64 end, const FBL_CipherHandle& decryptor,
                          const FBL_CipherHandle& encryptor) {
    VisitPieces(entry, 0, end, [&](u64 place, u64 done, u32 count) {
      before.resize(count);
      if (ReadAt(before.data(), place, count) != count) throw xFBL_DataFileError();
      std::vector<u8> bytes = before;
      if (decryptor) decryptor->ProcessBuffer(bytes.data(), count);
      if (done + count > length) {
        std::fill(bytes.end() - static_cast<u32>(done + count - length), bytes.end(), 0);
      }
      if (encryptor) encryptor->ProcessBuffer(bytes.data(), count);
      try {
        WriteAt(bytes.data(), place, count);
      } catch (...) {
        WriteAt(before.data(), place, count);  // some of it may be there
        throw;
      }
      changed = done + count;
    });
  };
  try {
    change(whole, old.decryptor, replacement.encryptor);
  } catch (const xFBL_Exception& failure) {
    try {
      change(changed, replacement.decryptor, old.encryptor);
    } catch (...) {
      if (mUndoLog) mUndoLog->Refuse(failure.GetCode());
    }
    throw;
  }
}

// --- Moving segments

void FBL_DataFile::CopySegment(u32 from, u32 to) {
  const u32 size = mHeader.segmentSize;
  std::vector<u8> bytes(size);
  if (ReadAt(bytes.data(), SegmentOffset(from), size) != size) throw xFBL_DataFileError();
  WriteAt(bytes.data(), SegmentOffset(to), size);
}

void FBL_DataFile::Redirect(Pointer pointer, u32 to) {
  if (pointer.file == 0) {
    mHeader.filesTableSegment = to;
    mIsHeaderChanged = true;
  }
  if (pointer.file >= 0) {
    FBL_FileDescriptor descriptor = mFilesTable.ReadDescriptor(pointer.file);
    descriptor.firstSegment = to;
    mFilesTable.WriteDescriptor(pointer.file, descriptor);
  } else if (pointer.previous != 0) {
    mLinks.Set(pointer.previous, to);
  }
}

// The link table takes over the segment after its last one, whose content moves to the first
// segment that the longer table can address.
void FBL_DataFile::GrowLinkTable() {
  const u32 moved = mHeader.linkTableSegments + 1;
  const u32 target = mLinks.Capacity() + 1;
  if (target >= kLast - mHeader.segmentSize / 4) throw xFBL_DataFileError();

  Pointer pointer;
  const u32 next = mLinks.Get(moved);
  if (next != kFree) {
    CopySegment(moved, target);
    for (i32 i = mFilesTable.Count() - 1; i >= 0; --i) {
      const FBL_FileDescriptor& file = mFilesTable.mEntries[i].descriptor;
      if (file.IsLive() && file.firstSegment == moved) pointer.file = i;
    }
    if (pointer.file < 0) pointer.previous = mLinks.FindPrevious(moved);
  }
  mLinks.AddFreeEntries(mHeader.segmentSize / 4);
  mLinks.Set(target, next);
  Redirect(pointer, target);
  mLinks.Set(moved, moved);
  ++mHeader.linkTableSegments;
  mIsHeaderChanged = true;
  for (Entry& entry : mFilesTable.mEntries) entry.milestones.clear();
}

void FBL_DataFile::Compact() {
  if (!IsOpen()) return;
  RequireWritable();

  std::vector<Pointer> pointers(mLinks.Capacity() + 1);
  for (u32 segment = mHeader.linkTableSegments + 1; segment <= mLinks.Capacity(); ++segment) {
    if (const u32 next = mLinks.Get(segment); CanHoldFile(next)) pointers[next].previous = segment;
  }
  for (i32 i = 0; i < mFilesTable.Count(); ++i) {
    Entry& entry = mFilesTable.mEntries[i];
    entry.milestones.clear();
    if (entry.descriptor.IsLive() && CanHoldFile(entry.descriptor.firstSegment)) {
      pointers[entry.descriptor.firstSegment].file = i;
    }
  }

  u32 last = std::min(CountSegments(), mLinks.Capacity());
  for (;;) {
    while (last > mHeader.linkTableSegments && mLinks.Get(last) == kFree) --last;
    const u32 free = mLinks.FindFree();
    if (free == 0 || free >= last) break;

    CopySegment(last, free);
    const u32 next = mLinks.Get(last);
    mLinks.Set(free, next);
    Redirect(pointers[last], free);
    pointers[free] = pointers[last];
    if (CanHoldFile(next)) pointers[next].previous = free;
    mLinks.Set(last, kFree);
    mFilesTable.mEntries[0].milestones.clear();
  }
  if (!mUndoLog) CutFreeEnd();
}

// --- Damage

// Marks the files whose chain can't be right, and cuts such a chain where it goes wrong, so that
// what is allocated later can't make it look right again. False when there is any.
bool FBL_DataFile::CheckChains() {
  const u32 count = std::min(CountSegments(), mLinks.Capacity());
  std::vector<bool> used(count + 1);
  bool areWhole = true;
  for (Entry& entry : mFilesTable.mEntries) {
    if (!entry.descriptor.IsLive()) continue;
    const u32 length = SegmentsFor(entry.descriptor.length);
    entry.isDamaged = entry.isDamaged || length > count;
    u32 previous = 0;
    u32 segment = entry.descriptor.firstSegment;
    for (u32 i = 0; i < length && !entry.isDamaged; ++i) {
      // A chain that is too short can be read up to its end.
      if (i != 0 && segment == kLast) {
        areWhole = false;
        break;
      }
      if (!CanHoldFile(segment) || segment > count || used[segment]) {
        entry.isDamaged = true;
        if (previous != 0) mLinks.Set(previous, kLast);
        break;
      }
      used[segment] = true;
      if (mLinks.Get(segment) == kFree) mLinks.Set(segment, kLast);
      previous = segment;
      segment = mLinks.Get(segment);
    }
    areWhole = areWhole && !entry.isDamaged;
  }
  return areWhole;
}
