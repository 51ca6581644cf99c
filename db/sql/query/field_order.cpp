/*
 * Gives each record its place in the order of a field. Inherited fields are first followed to the
 * records that hold their values. Numbers become unsigned keys, which are sorted by digits when
 * they lie close together and by comparison otherwise. Texts and bytes are copied into one buffer
 * and sorted there; when they exceed the budget, the index supplies the order and only values it
 * can't tell apart are read again. Results stand at the same index as the record they belong to,
 * and 0 remains where there is no value.
 */
#include "db/sql/query/field_order.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <optional>
#include <string_view>

#include "db/kernel/base/number_types.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/field_apart.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/field/value_scan.h"
#include "db/kernel/object/sort_order.h"

namespace {

using Ranks = std::vector<u32>;

constexpr u32 kKeyLength = 255;  // that much of a text is in the index

// ---- Numbers: every value as an unsigned one with the same order

struct NumberKey {
  u64 key;
  u32 index;
};

// Keys that lie close together, as most do: each as its distance from the lowest with its index in
// one word, sorted digit by digit. A million of them take so many pages that memory is what costs
// time here, so the words take the place of the keys.
void RankCloseKeys(std::vector<u64> keys, u64 lowest, u64 range, Ranks& ranks) {
  // Three digits of 11 bits cover the 32 bits of a distance, with only 2048 counters for each
  // pass.
  constexpr u32 kDigitBits = 11;
  constexpr u32 kDigits = 1 << kDigitBits;
  u32 count = 0;
  for (u32 i = 0; i < keys.size(); ++i) {
    // With a lowest key of 5, key 7 at index 3 becomes 2 << 32 | 3. Entries without a value are
    // left out; writing in place is fine because count never passes i.
    if (ranks[i] != 0) keys[count++] = (keys[i] - lowest) << 32 | i;
  }
  keys.resize(count);
  std::vector<u64> from(count);
  // Stops when the range has no higher digits. A range of 5000 needs two passes, as 5000 >> 11 is
  // 2 and 5000 >> 22 is 0; a range of 0 needs none.
  for (u32 shift = 0; shift < 32 && range >> shift != 0; shift += kDigitBits) {
    from.swap(keys);
    const auto digitOf = [shift](u64 word) { return word >> 32 >> shift & (kDigits - 1); };
    std::array<u32, kDigits> places{};
    for (const u64 word : from) ++places[digitOf(word)];
    u32 next = 0;
    // Turns the counts into the first position of each digit: 2, 0, 3 becomes 0, 2, 2.
    for (u32& place : places) next += std::exchange(place, next);
    // Words with the same digit keep their order, without which a pass would undo the ones before
    // it.
    for (const u64 word : from) keys[places[digitOf(word)]++] = word;
  }
  u32 place = 0;
  // No distance reaches this value, so the first word begins place 1.
  u64 previous = ~u64{0};
  for (const u64 word : keys) {
    if (word >> 32 != previous) ++place;
    previous = word >> 32;
    // The cast drops the distance and leaves the index.
    ranks[static_cast<u32>(word)] = place;
  }
}

// Needs at least one value, because the first sorted key is read without asking.
void RankDistantKeys(const std::vector<u64>& keys, Ranks& ranks) {
  std::vector<NumberKey> sorted;
  sorted.reserve(keys.size());
  for (u32 i = 0; i < keys.size(); ++i) {
    if (ranks[i] != 0) sorted.push_back({keys[i], i});
  }
  std::sort(sorted.begin(), sorted.end(),
            [](const NumberKey& a, const NumberKey& b) { return a.key < b.key; });
  u32 place = 0;
  // Any number may be a key here, so only the complement of the first one is sure to differ from
  // it.
  u64 previous = ~sorted.front().key;
  for (const NumberKey& entry : sorted) {
    if (entry.key != previous) ++place;
    previous = entry.key;
    ranks[entry.index] = place;
  }
}

// ---- Texts and bytes

// Reads the values of the kinds whose length varies.
class BytesReader {
 public:
  explicit BytesReader(FBL_BaseField& field) {
    if (dynamic_cast<BF_BLOB*>(&field)) {
      // A blob is read through a field object apart from the table's, which keeps the current
      // value of the given field untouched.
      mApart.emplace(field);
      mBlob = &dynamic_cast<BF_BLOB&>(**mApart);
    } else {
      mScan.emplace(field);
    }
    mHasLength = FormOf(field.GetTypeCode()) == FBL_ValueForm::kBytes;
    if (const auto* const text = dynamic_cast<const BF_TEXT*>(&field)) {
      mLanguage = &text->GetLanguage();
    } else if (const auto* const string = dynamic_cast<const BF_STRING*>(&field)) {
      mLanguage = &string->GetLanguage();
    }
  }

  // None for NULL. Valid until the next call.
  std::optional<std::string_view> Read(RecID record) {
    if (record == 0) return std::nullopt;
    if (mBlob) {
      mApart->GoTo(record);
      if (mBlob->HasMethod()) {
        const auto text = mBlob->GetString(0xFFFFFFFF);
        if (!text) return std::nullopt;
        // The computed text lives only in this block, so its bytes are copied for the view that is
        // returned.
        mBytes.assign(text->View());
        return mBytes;
      }
      if (mBlob->IsNull()) return std::nullopt;
      mBytes.resize(mBlob->GetDataSize());
      if (!mBytes.empty()) mBlob->ReadData(mBytes.data(), static_cast<u32>(mBytes.size()), 0);
      return mBytes;
    }
    const char* const value = reinterpret_cast<const char*>(mScan->Read(record));
    if (mScan->IsNull()) return std::nullopt;
    // Values of this form begin with their length in two bytes.
    if (mHasLength) return std::string_view(value + 2, Load<u16>(value));
    return std::string_view(value, mScan->Length());
  }

  i32 Compare(std::string_view a, std::string_view b) const { return mLanguage->Compare(a, b); }

 private:
  std::optional<FBL_FieldApart> mApart;
  BF_BLOB* mBlob = nullptr;
  std::optional<FBL_ValueScan> mScan;
  std::string mBytes;
  bool mHasLength;
  const FBL_Language* mLanguage = GetDefaultLanguage();
};

// Gives equal neighbours the same place.
template <class Entry, class Equal>
void NumberInOrder(const std::vector<Entry>& sorted, Ranks& ranks, u32 place, Equal&& areEqual) {
  // The place passed in is the last one already given. After 4, the values x, x, y get 5, 5 and 6.
  for (size_t i = 0; i < sorted.size(); ++i) {
    if (i == 0 || !areEqual(sorted[i - 1], sorted[i])) ++place;
    ranks[sorted[i].index] = place;
  }
}

// Records and parts run in parallel: the index is asked about the records of the object, while
// values are read from the parts.
class TextRanker {
 public:
  TextRanker(const OBL_BaseObject& object, FBL_BaseField& field, std::span<const RecID> records,
             std::span<const RecID> parts, u32 budget)
      : mObject(object),
        mField(field),
        mRecords(records),
        mParts(parts),
        mBudget(budget),
        mReader(field) {}

  Ranks Run() {
    mRanks.assign(mParts.size(), 0);
    // A failed attempt in memory hasn't written any ranks, so the way by the index still starts
    // from zeros.
    if (!RankInMemory()) RankByIndex();
    return std::move(mRanks);
  }

 private:
  // Holds an offset, not a pointer, because the buffer may move while it grows.
  struct Text {
    u32 start;
    u32 length;
    u32 index;
  };

  // False when there is too much.
  bool RankInMemory() {
    std::string bytes;
    std::vector<Text> texts;
    for (u32 i = 0; i < mParts.size(); ++i) {
      const auto value = mReader.Read(mParts[i]);
      if (!value) continue;
      // The budget counts the bytes of the values only. As it is a u32, the offsets fit into one
      // too.
      if (bytes.size() + value->size() > mBudget) return false;
      texts.push_back({static_cast<u32>(bytes.size()), static_cast<u32>(value->size()), i});
      bytes.append(*value);
    }
    const auto view = [&](const Text& text) {
      return std::string_view(bytes.data() + text.start, text.length);
    };
    std::sort(texts.begin(), texts.end(),
              [&](const Text& a, const Text& b) { return mReader.Compare(view(a), view(b)) < 0; });
    // Equality is up to the language as well, so texts with different bytes can share a place.
    NumberInOrder(texts, mRanks, 0, [&](const Text& a, const Text& b) {
      return mReader.Compare(view(a), view(b)) == 0;
    });
    return true;
  }

  // The index tells the order, except of values with the same key. Those are read again for each
  // comparison.
  void RankByIndex() {
    std::vector<Alike> runs = FindRuns();
    u32 place = 0;
    for (Alike& run : runs) {
      const auto isNull = [&](const Entry& entry) { return !mReader.Read(mParts[entry.index]); };
      // NULLs keep 0, and a run that holds nothing else uses up no place.
      std::erase_if(run, isNull);
      if (run.empty()) continue;
      if (run.size() > 1 && MayDiffer(run)) {
        std::sort(run.begin(), run.end(),
                  [&](const Entry& a, const Entry& b) { return CompareStored(a, b) < 0; });
        NumberInOrder(run, mRanks, place,
                      [&](const Entry& a, const Entry& b) { return CompareStored(a, b) == 0; });
        // The run may have held several different values; the next one goes on after the last of
        // them.
        place = mRanks[run.back().index];
      } else {
        ++place;
        for (const Entry& entry : run) mRanks[entry.index] = place;
      }
    }
  }

  struct Entry {
    u32 index;
  };
  using Alike = std::vector<Entry>;

  // Runs of records with the same key, in order; all in one when the index has no such order.
  std::vector<Alike> FindRuns() {
    // The last record is the highest, as they are ascending, so it sets the size of the set.
    auto set = std::make_unique<FBL_BitSet>(mRecords.back());
    for (const RecID record : mRecords) set->Add(record);
    OBL_SortGroups groups;
    groups.level = 1;
    const auto sorted = SortRecords(const_cast<OBL_BaseObject&>(mObject), std::move(set),
                                    {{&mField, true}}, &groups);
    std::vector<Alike> runs;
    // An order that is missing, lacks records or doesn't tell where keys change is of no use. One
    // run of all records then makes RankByIndex compare every value.
    if (!sorted || sorted->Count() != mRecords.size() || !groups.groupStarts) {
      mHasIndex = false;
      runs.emplace_back();
      for (u32 i = 0; i < mRecords.size(); ++i) runs[0].push_back({i});
      return runs;
    }
    u32 position = 0;
    for (const RecID record : sorted->Items()) {
      // Positions count from 1, and the first must be a start so that there is a run to add to.
      if (groups.groupStarts->Include(++position)) runs.emplace_back();
      // The sorted set gives record numbers, while ranks go by index. The search relies on
      // ascending records without duplicates.
      const auto found = std::lower_bound(mRecords.begin(), mRecords.end(), record);
      runs.back().push_back({static_cast<u32>(found - mRecords.begin())});
    }
    return runs;
  }

  bool MayDiffer(const Alike& run) {
    if (!mHasIndex) return true;
    // Equal keys prove equal values only if the key holds them whole: 254 bytes do fit, but from
    // 255 on there may be a difference behind the key. NULLs must have been removed before, since
    // the result of Read is used unasked.
    return std::any_of(run.begin(), run.end(), [&](const Entry& entry) {
      return mReader.Read(mParts[entry.index])->size() >= kKeyLength;
    });
  }

  i32 CompareStored(const Entry& a, const Entry& b) {
    // The first value is copied because the second Read may overwrite the bytes it stands in.
    const std::string first(*mReader.Read(mParts[a.index]));
    return mReader.Compare(first, *mReader.Read(mParts[b.index]));
  }

  const OBL_BaseObject& mObject;
  FBL_BaseField& mField;
  std::span<const RecID> mRecords;
  std::span<const RecID> mParts;
  u32 mBudget;
  BytesReader mReader;
  Ranks mRanks;
  bool mHasIndex = true;
};

Ranks RankNumbers(FBL_BaseField& field, std::span<const RecID> parts) {
  Ranks ranks(parts.size());  // until they are known, 1 for what has a value
  std::vector<u64> keys(parts.size());
  // These start the wrong way round, so that lowest stays above highest exactly when no value was
  // found.
  u64 lowest = ~u64{0};
  u64 highest = 0;
  const u8 type = field.GetTypeCode();
  FBL_ValueScan scan(field);
  for (u32 i = 0; i < parts.size(); ++i) {
    if (parts[i] == 0) continue;
    const u8* const value = scan.Read(parts[i]);
    if (scan.IsNull()) continue;
    ranks[i] = 1;
    keys[i] = VisitNumber(type, value, [](auto number) { return RankNumber(number); });
    lowest = std::min(lowest, keys[i]);
    highest = std::max(highest, keys[i]);
  }
  if (lowest > highest) return ranks;  // nothing has a value
  const u64 range = highest - lowest;
  // The distance shares a 64-bit word with the index and so must fit into 32 bits.
  if (range >> 32 == 0) {
    RankCloseKeys(std::move(keys), lowest, range, ranks);
  } else {
    RankDistantKeys(keys, ranks);
  }
  return ranks;
}

}  // namespace

std::vector<u32> RankRecords(const OBL_BaseObject& object, FBL_BaseField& field,
                             std::span<const RecID> records, u32 budget) {
  if (records.empty()) return {};
  std::span<const RecID> parts = records;
  std::vector<RecID> inherited;
  if (!object.GetOwnTable()->FindCopy(field)) {
    // A record that has lost its inherited part gives 0 here and is ranked like a NULL.
    for (const RecID record : records) inherited.push_back(object.FindPart(record, field));
    parts = inherited;
  }
  if (HoldsNumber(field.GetTypeCode())) return RankNumbers(field, parts);
  return TextRanker(object, field, records, parts, budget).Run();
}
