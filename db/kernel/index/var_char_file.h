// The values of a VarChar or VarBinary field: texts of any length packed into pages.
#pragma once

#include <vector>

#include "db/kernel/base/string.h"
#include "db/kernel/index/page_file.h"
#include "db/kernel/storage/bit_set_file.h"

// The value of every record from 1 to the table's highest RecID, an empty one for deleted records.
// A second file, the reference file, tells the first record of every physical page. Both belong to
// the field; open and close them together through this object. Damaged pages throw 351.
class FBL_VarCharFile : public FBL_PageFile {
 public:
  static constexpr u32 kMaxLength = 32764;  // of a value: offsets in a page have 16 bits

  // The reference file must outlive this. Ciphers are set before Create.
  FBL_VarCharFile(FBL_DataFile& container, FBL_FileId id, u32 maxLength,
                  FBL_EmbededFile& references);
  ~FBL_VarCharFile() override;

  void Create() override;
  void Open() override;
  void Close() override;
  void Defragment() override;

  u32 ReadValue(RecID record, void* out, u32 maxLength);  // returns the bytes written to out
  void WriteValue(RecID record, const void* data, u32 length);
  void SetValueCount(u32 records);  // exactly the values of records 1 to this one

  // Pages that values leave nearly empty are joined at once or, between these two, together.
  void BeginManyChanges() { mJoinsLater = true; }
  void EndManyChanges();  // a failure leaves the pages apart

  // Reports what is wrong; true when nothing is. Changes nothing.
  bool Diagnose(FBL_String& report, bool verbose, FBL_DataBaseFile& records);

  // Turns pages of databases below format 390 into the current layout; once per file.
  void ConvertPages();

  static u32 PageSizeFor(u32 maxLength);

 protected:
  void ReadHeader() override;
  void WriteHeader() override;
  void OnPageMoved(u32 from, u32 to) override;
  void OnPagesMoved(Moves moves) override;
  void Reset() override;

 private:
  class Page;

  // The first record of every logical page: known once it has as many entries as there are pages.
  std::vector<RecID>& FirstRecords();
  void ReadReferences();
  void RebuildReferences();
  u32 GetReference(u32 physical);
  void SetReference(u32 physical, RecID first);
  void CutReferences();

  u32 FindPage(RecID record);
  Page AddPage(u32 logical, RecID first);
  void DropPages(std::span<const u32> pages);
  void DropPagesFrom(u32 logical);
  Page MakeRoom(RecID record, u32 length, u32& offset, bool& shrinks);
  Page AppendValue(Page page, u32 length, u32& offset);
  u32 CountValues();
  static u32 AppendEmptyValues(Page& page, u32 count);
  void CutValues(RecID last);
  void Split(Page page, u32 logical);
  void MergeIfSparse(u32 logical);
  static void MoveAllBehind(Page& target, const Page& page);
  using PageCounts =
      std::vector<std::pair<u32, u32>>;  // logical pages, and how many values each had
  void ShrinkAgain(const PageCounts& pages);

  FBL_EmbededFile& mReferences;
  std::vector<RecID> mFirstRecords;
  bool mJoinsLater = false;
  std::vector<RecID> mSparsePages;  // the first records of those to be joined later
  bool mIsConverted = false;
};
