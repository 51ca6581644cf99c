// Items that compute their value from others: the base of operators and functions, and one base for
// each type of result.
#pragma once

#include <memory>
#include <type_traits>
#include <vector>

#include "db/kernel/field/item.h"

using OBL_ItemList = std::vector<std::unique_ptr<OBL_Item>>;

// An item's value as an i32, i64 or double.
template <class T>
T GetValueOf(OBL_Item& item, RecID record) {
  if constexpr (std::is_same_v<T, i32>) {
    return item.GetLong(record);
  } else if constexpr (std::is_same_v<T, i64>) {
    return item.GetLLong(record);
  } else {
    static_assert(std::is_same_v<T, double>);
    return item.GetDouble(record);
  }
}

// The most characters that an item's text can have for a record; for record 0 when its length state
// is fixed, which this call decides.
u32 GetTextLengthOf(OBL_Item& item, RecID record);

// For sums and products of lengths, to be computed in 64 bits.
constexpr u32 ClampLength(u64 length) {
  return length < 0xFFFFFFFF ? static_cast<u32>(length) : 0xFFFFFFFF;
}

// Results depend on the record and on what the arguments answer, on nothing else. Evaluation throws
// only what reading a field throws.
class OBL_Item_Func : public OBL_Item {
 public:
  // An argument that wasn't written is null here, and becomes an item that is always NULL.
  explicit OBL_Item_Func(OBL_ItemList arguments);
  ~OBL_Item_Func() override;

  u32 GetArgumentCount() const { return static_cast<u32>(mArguments.size()); }
  OBL_Item& GetArgument(u32 index) const { return *mArguments[index]; }  // from 0

  bool IsDirty() const final;
  bool UsesField(const FBL_BaseField* field) const final;

 protected:
  // The value of an argument. These set this item's null flag to the argument's, so that a function
  // reads "const double x = Ask<double>(0, record); if (mIsNull) return 0;".
  template <class T>
  T Ask(u32 index, RecID record) {
    OBL_Item& argument = *mArguments[index];
    const T value = GetValueOf<T>(argument, record);
    mIsNull = argument.IsNull();
    return value;
  }
  char* AskString(u32 index, RecID record, char* buffer, u32 size);  // as GetString
  FBL_String AskText(u32 index, RecID record, u32 maxLength = 0xFFFFFFFF);

  u32 GetTextLength(u32 index, RecID record) { return GetTextLengthOf(*mArguments[index], record); }

  // For Analyse, which has to end with SetLengthState: whether the length of every argument's text
  // is fixed.
  bool HaveFixedLengths();
  void SetLengthState(bool isFixed);

  std::unique_ptr<OBL_Item> TakeArgument(u32 index);  // leaves an item that is always NULL

 private:
  template <class F>
  bool AnyArgument(F&& test) const;

  OBL_ItemList mArguments;
};

// Whole numbers. A function supplies GetLong and GetLLong.
class OBL_Item_Func_Int : public OBL_Item_Func {
 public:
  explicit OBL_Item_Func_Int(OBL_ItemList arguments);
  double GetDouble(RecID record) override;
  char* GetString(RecID record, char* buffer, u32 size) override;
};

// A function supplies GetDouble; the others cut its value towards zero.
class OBL_Item_Func_Double : public OBL_Item_Func {
 public:
  explicit OBL_Item_Func_Double(OBL_ItemList arguments);
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  char* GetString(RecID record, char* buffer, u32 size) override;
};

// A function supplies GetString, and GetStringObject when its text can be long. Numbers are read
// from the beginning of the text: of its first 29 characters as a Long, else of the first 49.
class OBL_Item_Func_String : public OBL_Item_Func {
 public:
  explicit OBL_Item_Func_String(OBL_ItemList arguments);
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
  u32 GetLength(RecID record) override;  // that of the first argument
};

// Whole numbers taken from dates and times; compared with others they count as doubles. A function
// supplies GetLong.
class OBL_Item_Func_DateTime : public OBL_Item_Func {
 public:
  explicit OBL_Item_Func_DateTime(OBL_ItemList arguments);
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
  char* GetString(RecID record, char* buffer, u32 size) override;
};

// IF(condition, a, b): b when the condition is 0, else a; NULL when it is NULL.
class OBL_Item_Func_If : public OBL_Item_Func {
 public:
  using OBL_Item_Func::OBL_Item_Func;
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
  char* GetString(RecID record, char* buffer, u32 size) override;
  FBL_String GetStringObject(RecID record, u32 maxLength) override;
  u32 GetLength(RecID record) override;
  void Analyse() override;

 private:
  template <class T, class Condition>
  T Choose(RecID record);
};

// IFNULL(a, b): b when a is NULL, else a.
class OBL_Item_Func_IfNull : public OBL_Item_Func {
 public:
  using OBL_Item_Func::OBL_Item_Func;
  i32 GetLong(RecID record) override;
  i64 GetLLong(RecID record) override;
  double GetDouble(RecID record) override;
  char* GetString(RecID record, char* buffer, u32 size) override;
  FBL_String GetStringObject(RecID record, u32 maxLength) override;
  u32 GetLength(RecID record) override;
  void Analyse() override;
};
