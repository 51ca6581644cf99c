// Large values of any bytes, and what Text and Picture fields share with them.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "db/kernel/field/numeric_field.h"
#include "db/kernel/storage/blob_file.h"

// A record keeps the number of the first segment of a chain in the field's BLOB file, or 0, which
// is NULL. GetValue, SetValue and GetValuePointer deal in these numbers.
//
// Every chain has one holder: the record that stores it, or the field object that wrote it and has
// not stored it yet.
//   - Writing from offset 0 makes a new chain. The field object frees it when it takes another
//     value, goes to another record, or ends; storing it makes the record its holder.
//   - A record's own chain can also be edited in place: those changes stay, stored or not.
//   - Storing or assigning any other chain copies it. So a record added while another one is
//     current has a value of its own.
//   - A record's old chain is freed when its new one is stored, and when the record is deleted.
//     Other field objects over the same records then follow: they never name a chain that is gone.
// A table whose AddRecord fails half way undoes it with SetNullBit for the fields that have stored
// their value; the others still hold theirs, until DeleteData.
//
// Whether a value is compressed is told by its chain, so that a change of the flag may stop half
// way. Compressed values are read and written in one piece, also to change a part of them.
//
// A calculated field has the text of its formula as its bytes.
class BF_BLOB : public BF_ULONG {
 public:
  BF_BLOB(const char* name, u16 flags);
  ~BF_BLOB() override;

  // ---- The bytes of the current value
  u32 GetDataSize();
  // Without a value it clears the buffer. Throws 38 past the end. Returns the length; for a
  // calculated field what there was.
  u32 ReadData(void* out, u32 length, u32 offset);
  // Offset 0 makes a new value of these bytes, any other changes and lengthens the one there is (38
  // beyond its end). No data, which is not the same as no bytes, leaves no value.
  void WriteData(const void* data, u32 length, u32 offset);
  void DeleteData();
  void SetDataSize(u32 size);  // added bytes are 0; nothing when there is no value
  void ImportFromFile(const char* path);
  void ExportToFile(const char* path);  // replaces the file; nothing when there is no value

  // Of a BLOB file that will be made; at least 128.
  void SetSegmentSize(u32 size, bool store);
  u32 GetSegmentSize() const { return mFamily->segmentSize; }

  void CopyKindProperties(FBL_BaseField& source) override;
  u32 GetMaxTextLength() const override { return 0xFFFFFFFF; }
  void SetValue(const void* value) override;
  bool IsNull() const override { return mNumber == 0; }
  void SetBlank() override;
  void AssignFromField(FBL_BaseField& source) override;

  // In hexadecimal digits. Text without any changes nothing.
  std::unique_ptr<FBL_String> GetString(u32 maxBytes) override;
  std::unique_ptr<FBL_String> GetXmlString(u32 indent) override;
  void SetFromText(const char* text) override;
  void SetFromUTF8(FBL_String& text) override;

  u32 LoadRecord(RecID record, void* out = nullptr) override;
  void StoreRecord(RecID record) override;
  void SetNullBit(RecID record) override;
  bool CalculateMethod(RecID record, void* out) override;  // 1 stands for the text of the formula
  void LoadOldValue() override;

  // Compressed rewrites all values. Never Indexed, Unique or Nullable.
  void SetFlag(u16 mask, bool store) override;
  void ClearFlag(u16 mask, bool store) override;
  void LoadItems(FBL_ItemTable& items) override;
  RecID StoreItems() override;
  void WriteStructure(FBL_FileStream& stream) override;
  void ReadStructure(FBL_FileStream& stream) override;

  // The number of a record is that of its chain, which says nothing about the value.
  bool KeepByCondition(const SQL_Condition& /*node*/, FBL_BitSet& /*records*/) override {
    return false;
  }
  bool HasKeyOfItsOwn(const void* /*value*/) const override { return false; }
  std::unique_ptr<FBL_BitSet> FindNulls() override;

  void CreateStorageObjects(u16 position) override;
  void DeleteFiles() override;
  void CloseFiles() override;

  void DefragmentIndex() override;  // the values
  bool DiagnoseEmpty(FBL_String& details, bool verbose) override;
  bool DiagnoseRecords(FBL_String& details, bool verbose) override;
  bool DiagnoseOrphans(FBL_String& details, bool verbose, FBL_BitSet& used);

 protected:
  BF_BLOB(const char* name, u8 typeCode, u16 flags);

  // SetFlag for kinds that allow more flags.
  void AddFlags(u16 mask, bool store);

  // Turns bytes of a value between this machine's form and that of the file, in place.
  virtual void ConvertContent(void* /*bytes*/, u32 /*length*/, bool /*toMachine*/) const {}

  FBL_BLOBFile* GetBlobFile() const;  // null for calculated fields and outside tables

  // Of any chain, 0 included.
  std::vector<u8> ReadContent(u32 chain, u32 maxLength);
  u32 GetContentSize(u32 chain);

  // The formula's text for a record; none for NULL.
  std::optional<FBL_String> EvaluateText(RecID record, u32 maxLength);

  // The field objects over the same values.
  struct Family : FBL_Sharable {
    std::vector<BF_BLOB*> members;
    u32 segmentSize = 1024;
    i16 compressionLevel = 9;
  };

 private:
  bool IsCompressed() const { return (GetFlags() & kCompressed) != 0; }
  bool IsStream(u32 chain);
  void ReadStored(u32 chain, void* out, u32 length, u32 offset);
  u32 NewChain(const void* bytes, u32 length, bool compress);
  u32 NewStream(const void* bytes, u32 length);

  void Join(const FBL_Handle<Family>& family);
  void Hold(u32 chain);
  void FreeUnsaved() noexcept;
  u32 GetEditableChain();
  void ReplaceInRecord(RecID record, u32 oldChain, u32 chain);
  void Retire(u32 chain, u32 successor);
  void RewriteValues(bool compress);
  void SetFromHexText(std::string_view text);
  bool CheckChains(FBL_String& details, bool verbose, FBL_BitSet& used);

  FBL_Handle<Family> mFamily;
  bool mIsUnsaved = false;  // this object holds the chain of its value
};
