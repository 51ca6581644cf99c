// Walking the records of a field: to give each a new value, or to look at it.
#pragma once

#include <memory>
#include <vector>

#include "db/kernel/field/base_field.h"
#include "db/kernel/storage/task.h"

// Computes a field's value for a record.
class FBL_Formula {
 public:
  virtual ~FBL_Formula() = default;
  // value: GetValueSize bytes holding the record's present value; isNull likewise.
  virtual void Compute(RecID record, void* value, bool& isNull) = 0;
};

// Looks at a field's value for a record. length: of the value's bytes; a zero byte follows them.
class FBL_ConstFormula {
 public:
  virtual ~FBL_ConstFormula() = default;
  virtual void Visit(RecID record, const void* value, u32 length, bool isNull) = 0;
};

// The same value, or NULL, for every record.
class FBL_ReplaceFormula : public FBL_Formula {
 public:
  FBL_ReplaceFormula(const void* value, u32 size);  // null value: NULL
  void Compute(RecID record, void* value, bool& isNull) override;

 private:
  std::vector<u8> mValue;
  bool mIsNull;
};

// Stores a formula's values into a field over a set of records and keeps the index right. Records
// locked by a thread are left out. Throws 341 for a constant field. A value that a Unique field has
// already stops it with 344; the records before have their new values then. The field itself stays
// where it is; it shows its current record's new value unless it held a changed one.
class FBL_ApplyFormula : public FBL_Task {
 public:
  FBL_ApplyFormula(FBL_BaseField& field, std::unique_ptr<FBL_Formula> formula,
                   std::unique_ptr<FBL_Set> records, const char* name = "ApplyFormula");
  void Run() override;

 private:
  void ApplyTogether(u32 count);
  void ApplyToAll(u32 count, bool keepsIndex);
  void Apply(FBL_BaseField& worker, RecID record, bool keepsIndex);

  FBL_BaseField& mField;
  std::unique_ptr<FBL_Formula> mFormula;
  std::unique_ptr<FBL_BitSet> mRecords;
  std::unique_ptr<FBL_BitSet> mChanged;  // those with another value than before, when asked for
};

// Shows a field's value of every record of a set to a visitor, in ascending order. Of the BLOB
// kinds it shows the content, and leaves out the records without any, or the stored word that names
// it. The field stays where it is.
class FBL_UseFormula : public FBL_Task {
 public:
  enum class BlobMode { kStoredWord, kContent };
  FBL_UseFormula(FBL_BaseField& field, std::unique_ptr<FBL_ConstFormula> visitor,
                 std::unique_ptr<FBL_Set> records, const char* name = "UseFormula",
                 BlobMode mode = BlobMode::kStoredWord);
  void Run() override;

 private:
  void VisitValues();
  void VisitContents();

  FBL_BaseField& mField;
  std::unique_ptr<FBL_ConstFormula> mVisitor;
  std::unique_ptr<FBL_BitSet> mRecords;
  BlobMode mMode;
};
