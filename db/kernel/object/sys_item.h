// The two tables that hold a database's schema and settings.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <tuple>

#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/field/var_char_field.h"
#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/storage/item_table.h"

// The catalogue of the kinds of items and of their properties.
class OBL_SysItemDescription : public OBL_BaseObject {
 public:
  static constexpr i32 kNumber = 0x7FFFFFFF;

  static OBL_SysItemDescription* Make(OBL_DataBase& database);

  void Fill();    // of a new database
  void Update();  // adds what is missing and mends what points wrongly
  RecID FindKindRow(i32 item);

  RecID AddRecord() override;
  bool UpdateRecord() override;
  bool RemoveRecord() override;

 private:
  explicit OBL_SysItemDescription(OBL_DataBase& database);
  RecID AddRow(i32 item, const char* name, u8 type, RecID parent);

  BF_LONG* mKind;
  F_ObjectPTR* mParentPtr;
  BF_VarChar* mColumnName;
  BF_BYTE* mColumnType;
  static constexpr u32 kUnknown = 0xFFFFFFFF;
  u32 mKnownCount = kUnknown;  // as many records were there when the rows were looked up
  std::map<i32, RecID> mRows;  // by item number
};

// The items: one row per base object, field, link and so on, and one per property below it. Where
// each row stands is kept in memory.
class OBL_SysItem : public OBL_BaseObject, public FBL_ItemTable {
 public:
  static constexpr i32 kNumber = 0x7FFFFFFE;

  static OBL_SysItem* Make(OBL_DataBase& database);  // with its catalogue

  OBL_SysItemDescription& GetDescriptions() const { return *mDescriptions; }
  std::unique_ptr<FBL_BitSet> FindItems(RecID parent, i32 item);  // null when there are none

  RecID AddItem(RecID parent, i32 item) override;
  RecID SetValue(RecID parent, i32 item, const char* text) override;
  RecID SetTextValue(RecID parent, i32 item, const char* text) override;
  RecID FindItem(RecID parent, i32 item) override;
  FBL_String GetValue(RecID row) override;
  FBL_String GetTextValue(RecID row) override;
  void DeleteItem(RecID row) override;
  FBL_CipherHandle GetItemEncryptor() const override { return GetEncryptor(); }
  FBL_CipherHandle GetItemDecryptor() const override { return GetDecryptor(); }
  void ReplaceItemCiphers(const FBL_CipherHandle& oldDecryptor,
                          const FBL_CipherHandle& newEncryptor,
                          const FBL_CipherHandle& newDecryptor) override {
    OBL_ObjectKeys::ReplaceCiphers({this}, oldDecryptor, newEncryptor, newDecryptor);
  }

  RecID AddRecord() override;
  bool UpdateRecord() override;
  bool RemoveRecord() override;

 private:
  OBL_SysItem(OBL_DataBase& database, OBL_SysItemDescription& descriptions);

  // {parent, row of the item's kind in the catalogue, row}
  using Place = std::tuple<RecID, RecID, RecID>;
  const std::set<Place>& GetPlaces();
  RecID RequireKindRow(i32 item);
  RecID AddRow(RecID parent, i32 item, const char* value, const char* text);

  OBL_SysItemDescription* mDescriptions;
  F_ObjectPTR* mItemDescrPtr;
  BF_VarChar* mValue;
  BF_TEXT* mTextValue;
  F_ObjectPTR* mParentPtr;
  std::set<Place> mPlaces;
  bool mKnowsPlaces = false;
};

// The item numbers, by the kind of item they belong to.
enum OBL_ItemNumber : i32 {
  kItemDataBase = -1,
  kItemBaseObject = -2,
  kItemField = -3,
  kItemLink = -4,
  kItemLinkBranch = -5,
};
