/*
 * Implements two kinds of record sets and their iterators. The bit set starts as a short ascending
 * list and changes to one bit per record when the list gets too long or an operation needs whole
 * words; an intersection can turn it back into a list. At most one of its two vectors has content,
 * which lets counting and walking go over both without asking for the form. The array set keeps
 * records in the order given and carries a flag that decides between binary and linear search.
 */
#include "db/kernel/storage/record_set.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

constexpr u32 kWordBits = 32;

// Rounds up without adding first, which could overflow near the top of u32: 64 bits give 2 words,
// 65 give 3.
constexpr u32 WordCount(u32 bitCount) {
  return bitCount / kWordBits + (bitCount % kWordBits != 0);
}

// Not every processor that this runs on counts them itself, and then std::popcount is a call.
constexpr u32 CountBits(u32 word) {
  // Counts in place, first per pair of bits, then per four, then per byte: 1011 becomes 01 10,
  // then 0011, which is 3. The last multiplication adds the four bytes up in the highest one.
  word -= word >> 1 & 0x55555555;
  word = (word & 0x33333333) + (word >> 2 & 0x33333333);
  return ((word + (word >> 4)) & 0x0F0F0F0F) * 0x01010101 >> 24;
}

// Remembers only the record's number and asks the set for its neighbour. A move that finds nothing
// leaves the iterator where it was; before the first move it stands at 0, from where Next finds
// the first member.
class BitSetIterator : public FBL_SetIterator {
 public:
  explicit BitSetIterator(const FBL_BitSet& set) : mSet(set) {}

  RecID Current() const override { return mCurrent; }
  bool First() override { return MoveTo(mSet.NextItem(0)); }
  // PrevItem looks strictly below its argument, hence the 1 more.
  bool Last() override { return MoveTo(mSet.PrevItem(mSet.BitCount() + 1)); }
  bool Next() override { return MoveTo(mSet.NextItem(mCurrent)); }
  bool Prev() override { return MoveTo(mSet.PrevItem(mCurrent)); }
  bool GoToNth(u32 n) override { return MoveTo(mSet.FindNth(n)); }

 private:
  bool MoveTo(RecID record) {
    if (record == 0) return false;
    mCurrent = record;
    return true;
  }

  const FBL_BitSet& mSet;
  RecID mCurrent = 0;
};

class FBL_ArraySetIterator : public FBL_SetIterator {
 public:
  explicit FBL_ArraySetIterator(const FBL_ArraySet& set) : mItems(set.Items()) {}

  // For place 0 the subtraction wraps to the largest u32, so one comparison covers both ends.
  RecID Current() const override { return mPlace - 1 < mItems.size() ? mItems[mPlace - 1] : 0; }
  bool First() override { return MoveTo(1); }
  bool Last() override { return MoveTo(static_cast<u32>(mItems.size())); }
  // Without the test for 0, Next after a failed GoToNth would start over at the first item.
  bool Next() override { return mPlace != 0 && MoveTo(mPlace + 1); }
  bool Prev() override { return MoveTo(mPlace - 1); }
  bool GoToNth(u32 n) override {
    // Cleared first, so that after a failure Current gives 0 and not the former item.
    mPlace = 0;
    return MoveTo(n);
  }

 private:
  bool MoveTo(u32 place) {
    if (place - 1 >= mItems.size()) return false;
    mPlace = place;
    return true;
  }

  std::span<const RecID> mItems;
  u32 mPlace = 1;  // from 1; 0 after a GoToNth that failed
};

}  // namespace

// ---- Sets in the order of the records

FBL_BitSet::FBL_BitSet(u32 bitCount) : mBitCount(bitCount) {}

FBL_BitSet::FBL_BitSet(u32 bitCount, const FBL_ArraySet& records) : FBL_BitSet(bitCount) {
  AddItems(records.Items());
}

// Beyond that, sorting the list would cost more than walking all bits.
u32 FBL_BitSet::MostInList() const {
  // A universe of 10240 records allows 8 + 20 = 28 in the list; the cap of 4096 is reached at
  // about 2.1 million.
  return std::min(8 + mBitCount / 512, 4096u);
}

void FBL_BitSet::SpreadList() {
  if (!mIsList) return;
  mWords.resize(WordCount(mBitCount));
  // Must change before the loop, or Add would put the records into the list again. The exchange
  // empties mFew and keeps its old content alive for the loop.
  mIsList = false;
  for (const RecID record : std::exchange(mFew, {})) Add(record);
}

std::span<u8> FBL_BitSet::Bytes() {
  SpreadList();
  // The length is that of whole words: 33 records give 8 bytes.
  return {reinterpret_cast<u8*>(mWords.data()), mWords.size() * 4};
}

bool FBL_BitSet::IsEmpty() const {
  return mFew.empty() &&
         std::all_of(mWords.begin(), mWords.end(), [](u32 word) { return word == 0; });
}

u32 FBL_BitSet::Count() const {
  u32 count = static_cast<u32>(mFew.size());
  for (const u32 word : mWords) count += CountBits(word);
  return count;
}

bool FBL_BitSet::IsInList(RecID record) const {
  return std::binary_search(mFew.begin(), mFew.end(), record);
}

std::unique_ptr<FBL_SetIterator> FBL_BitSet::CreateIterator() const {
  return std::make_unique<BitSetIterator>(*this);
}

void FBL_BitSet::SetBitCount(u32 bitCount) {
  mBitCount = bitCount;
  if (mIsList) {
    mFew.erase(std::upper_bound(mFew.begin(), mFew.end(), bitCount), mFew.end());
  } else {
    mWords.resize(WordCount(bitCount));
    // Shrinking can leave members in the last word that lie past the new end; they would be
    // counted, and would return when the set grows.
    ClearPadding();
  }
}

void FBL_BitSet::ClearPadding() {
  // With 40 records the last word keeps its low 8 bits. A multiple of 32 has no padding, and 0 has
  // no last word to touch.
  if (const u32 used = mBitCount % kWordBits; used != 0) mWords.back() &= (1u << used) - 1;
}

void FBL_BitSet::Add(RecID record) {
  // Record 0 wraps to the largest u32, which no universe exceeds, so the next line refuses it as
  // well.
  const u32 bit = record - 1;
  if (bit >= mBitCount) return;
  if (mIsList) {
    const auto place = std::lower_bound(mFew.begin(), mFew.end(), record);
    if (place != mFew.end() && *place == record) return;
    if (mFew.size() < MostInList()) {
      mFew.insert(place, record);
      return;
    }
    // The list is full: its records move to bits, and the new one follows below.
    SpreadList();
  }
  mWords[bit / kWordBits] |= 1u << bit % kWordBits;
}

void FBL_BitSet::AddItems(std::span<const RecID> records) {
  // Duplicates and records outside the universe count here too, so the set may change to bits
  // early, but the list never exceeds its limit through this method.
  if (mIsList && mFew.size() + records.size() > MostInList()) SpreadList();
  if (!mIsList || records.size() < 2) {
    for (const RecID record : records) Add(record);
    return;
  }
  // Kept as an offset, since appending may move the vector. Adding 9, 5 to 3, 9 gives 3, 9, 5, 9;
  // sorting the tail and merging gives 3, 5, 9, 9, and unique drops the second 9.
  const auto before = static_cast<std::ptrdiff_t>(mFew.size());
  std::copy_if(records.begin(), records.end(), std::back_inserter(mFew),
               [this](RecID record) { return record - 1 < mBitCount; });
  std::sort(mFew.begin() + before, mFew.end());
  std::inplace_merge(mFew.begin(), mFew.begin() + before, mFew.end());
  mFew.erase(std::unique(mFew.begin(), mFew.end()), mFew.end());
}

void FBL_BitSet::Remove(RecID record) {
  const u32 bit = record - 1;
  if (bit >= mBitCount) return;
  if (mIsList) {
    // The range is empty for a record that isn't a member, and nothing is erased.
    const auto [first, last] = std::equal_range(mFew.begin(), mFew.end(), record);
    mFew.erase(first, last);
  } else {
    mWords[bit / kWordBits] &= ~(1u << bit % kWordBits);
  }
}

void FBL_BitSet::SetRange(RecID from, RecID to) {
  from = std::max(from, 1u);
  to = std::min(to, mBitCount);
  if (from > to) return;
  SpreadList();
  const u32 firstWord = (from - 1) / kWordBits;
  const u32 lastWord = (to - 1) / kWordBits;
  // For 30 to 70, the first mask sets bits 29 to 31 of word 0, the fill sets all of word 1, and
  // the last mask sets bits 0 to 5 of word 2. Within a single word both masks must hold at once.
  const u32 firstMask = ~0u << (from - 1) % kWordBits;
  const u32 lastMask = ~0u >> (kWordBits - 1 - (to - 1) % kWordBits);
  if (firstWord == lastWord) {
    mWords[firstWord] |= firstMask & lastMask;
    return;
  }
  mWords[firstWord] |= firstMask;
  std::fill(mWords.begin() + firstWord + 1, mWords.begin() + lastWord, ~0u);
  mWords[lastWord] |= lastMask;
}

RecID FBL_BitSet::FindNth(u32 n) const {
  if (n == 0) return 0;
  if (mIsList) return n <= mFew.size() ? mFew[n - 1] : 0;
  for (u32 i = 0; i < mWords.size(); ++i) {
    u32 word = mWords[i];
    const u32 count = CountBits(word);
    // Skips whole words by their counts; n then means the nth member of the words that remain.
    if (n > count) {
      n -= count;
      continue;
    }
    for (; n > 1; --n) word &= word - 1;  // drops the lowest member
    return i * kWordBits + std::countr_zero(word) + 1;
  }
  return 0;
}

RecID FBL_BitSet::NextItem(RecID after) const {
  // Also keeps the word index below within the vector.
  if (after >= mBitCount) return 0;
  if (mIsList) {
    const auto next = std::upper_bound(mFew.begin(), mFew.end(), after);
    return next != mFew.end() ? *next : 0;
  }
  u32 i = after / kWordBits;  // record after + 1 is bit number `after`
  // For after = 40 this drops the low 8 bits of word 1, so the search begins at bit 40, which is
  // record 41.
  u32 word = mWords[i] & ~0u << after % kWordBits;
  while (word == 0) {
    if (++i == mWords.size()) return 0;
    word = mWords[i];
  }
  return i * kWordBits + std::countr_zero(word) + 1;
}

RecID FBL_BitSet::PrevItem(RecID before) const {
  if (before <= 1 || mBitCount == 0) return 0;
  if (mIsList) {
    const auto next = std::lower_bound(mFew.begin(), mFew.end(), before);
    return next != mFew.begin() ? next[-1] : 0;
  }
  // Record before - 1 has bit before - 2: for 40 the search begins at bit 38, record 39. The
  // minimum lets a bound far past the universe mean its end.
  const u32 last = std::min(before - 2, mBitCount - 1);  // the bit of the highest candidate
  u32 i = last / kWordBits;
  u32 word = mWords[i] & ~0u >> (kWordBits - 1 - last % kWordBits);
  while (word == 0) {
    if (i == 0) return 0;
    word = mWords[--i];
  }
  return i * kWordBits + kWordBits - std::countl_zero(word);
}

void FBL_BitSet::Invert() {
  SpreadList();
  for (u32& word : mWords) word = ~word;
  // The inverted padding would otherwise count as members.
  ClearPadding();
}

void FBL_BitSet::OrWith(const FBL_BitSet& other) {
  // A list is added record by record or merged, which can leave this set a list too.
  if (other.mIsList) return AddItems(other.mFew);
  SpreadList();
  const std::size_t common = std::min(mWords.size(), other.mWords.size());
  for (std::size_t i = 0; i < common; ++i) mWords[i] |= other.mWords[i];
  // The last common word may bring members of the other set that lie beyond this universe.
  ClearPadding();
}

void FBL_BitSet::AndWith(const FBL_BitSet& other) {
  if (!mIsList && other.mIsList) {
    // The result can't have more members than the other's list, so that list is filtered and the
    // bits are given up.
    std::vector<RecID> common = other.mFew;
    std::erase_if(common, [this](RecID record) { return !Include(record); });
    mFew = std::move(common);
    mWords.clear();
    mIsList = true;
  } else if (mIsList) {
    std::erase_if(mFew, [&other](RecID record) { return !other.Include(record); });
  } else {
    const std::size_t common = std::min(mWords.size(), other.mWords.size());
    for (std::size_t i = 0; i < common; ++i) mWords[i] &= other.mWords[i];
    // Words that the other set doesn't have hold none of its members.
    std::fill(mWords.begin() + common, mWords.end(), 0);
  }
}

std::unique_ptr<FBL_BitSet> FBL_BitSet::Union(const FBL_BitSet& other) const {
  // Starts from the larger universe, as OrWith would drop members beyond a smaller one.
  const bool isLarger = mBitCount >= other.mBitCount;
  auto result = std::make_unique<FBL_BitSet>(isLarger ? *this : other);
  result->OrWith(isLarger ? other : *this);
  return result;
}

std::unique_ptr<FBL_BitSet> FBL_BitSet::Intersection(const FBL_BitSet& other) const {
  // When just one set is a list, it is the one to copy, which spares copying the bits of the
  // other. The copy may then have the larger universe, so the size is set afterwards.
  const bool isSmaller = mIsList != other.mIsList ? mIsList : mBitCount <= other.mBitCount;
  auto result = std::make_unique<FBL_BitSet>(isSmaller ? *this : other);
  result->AndWith(isSmaller ? other : *this);
  result->SetBitCount(std::min(mBitCount, other.mBitCount));
  return result;
}

// ---- Sets in any order

FBL_ArraySet::FBL_ArraySet(u32 capacity) {
  mItems.reserve(capacity);
}

FBL_ArraySet::FBL_ArraySet(const FBL_BitSet& records) : mSorted(true) {
  // ForEach visits in ascending order, so the set is sorted from the start.
  mItems.reserve(records.Count());
  records.ForEach([this](RecID record) { mItems.push_back(record); });
}

bool FBL_ArraySet::Include(RecID record) const {
  return mSorted ? std::binary_search(mItems.begin(), mItems.end(), record)
                 : std::find(mItems.begin(), mItems.end(), record) != mItems.end();
}

std::unique_ptr<FBL_SetIterator> FBL_ArraySet::CreateIterator() const {
  return std::make_unique<FBL_ArraySetIterator>(*this);
}

void FBL_ArraySet::AppendItems(const RecID* items, u32 count) {
  mItems.insert(mItems.end(), items, items + count);
  // Dropped even if the new items happen to be in order; Include then searches linearly until the
  // next Sort.
  mSorted = false;
}

void FBL_ArraySet::AppendItemsReversed(const RecID* last, u32 count) {
  // A reverse iterator refers to the element before its base, so last + 1 makes it begin at *last.
  const std::reverse_iterator from(last + 1);
  mItems.insert(mItems.end(), from, from + count);
  mSorted = false;
}

void FBL_ArraySet::RemoveItems(u32 position, u32 count) {
  // Position 0 wraps and is refused like one past the end. A count that is too large is clipped:
  // from position 9 of 10 items, 5 removes 2.
  if (position - 1 >= Count()) return;
  const auto first = mItems.begin() + (position - 1);
  mItems.erase(first, first + std::min(count, Count() - (position - 1)));
}

void FBL_ArraySet::Truncate(u32 count) {
  if (count < Count()) mItems.resize(count);
}

void FBL_ArraySet::Sort() {
  if (!mSorted) std::sort(mItems.begin(), mItems.end());
  mSorted = true;
}

std::unique_ptr<FBL_ArraySet> FBL_ArraySet::Union(FBL_ArraySet& other) {
  Sort();
  other.Sort();
  auto result = std::make_unique<FBL_ArraySet>(Count() + other.Count());
  // Needs both inputs sorted, which is why the operands themselves are reordered. A record that
  // stands twice in one of them still stands twice in the result.
  std::set_union(mItems.begin(), mItems.end(), other.mItems.begin(), other.mItems.end(),
                 std::back_inserter(result->mItems));
  result->mSorted = true;
  return result;
}
