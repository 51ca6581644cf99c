// Every kind whose values have a fixed width, in long runs against a plain model.
#include <algorithm>
#include <map>
#include <optional>
#include <random>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/table_ptr_field.h"

namespace {

using Records = std::vector<RecID>;

// A pointer as the layer above makes it, so that the field factory knows it.
class Pointer : public BF_TablePTR {
 public:
  explicit Pointer(const char* name) : BF_TablePTR(name, kTypeObjectPtr, nullptr, 0) {}
};

// Texts of values in their order.
std::vector<std::string> Spread(i64 lowest, u64 steps, u32 count = 200) {
  // Steps are whole numbers, so the last text can fall short of the upper end: for 0xFFFF in 200
  // steps each is 327, and the texts run from 0 to 65400. The sum is unsigned because a range from
  // the lowest 64-bit number would overflow a signed one; the cast back gives the right negative
  // values.
  std::vector<std::string> texts;
  for (u64 i = 0; i <= count; ++i) {
    const u64 value = static_cast<u64>(lowest) + steps / count * i;
    texts.push_back(lowest < 0 ? std::to_string(static_cast<i64>(value)) : std::to_string(value));
  }
  return texts;
}

std::vector<std::string> Fractions() {
  std::vector<std::string> texts = {"-1e30", "-1234.5"};
  // From -0.1 to 0.1 in steps of 0.001, between the large numbers on both sides, so the list stays
  // in ascending order.
  for (int i = -100; i <= 100; ++i) texts.push_back(std::to_string(i) + "e-3");
  texts.insert(texts.end(), {"1234.5", "1e30"});
  return texts;
}

std::vector<std::string> Dates(const char* time) {
  std::vector<std::string> texts;
  for (int year = 1995; year < 2010; ++year) {
    for (int month = 1; month <= 12; ++month) {
      texts.push_back(std::to_string(month) + "/15/" + std::to_string(year) + time);
    }
  }
  return texts;
}

// The values must ascend without duplicates. The model knows a value only by its place in this
// list and compares places where the field compares values.
struct Kind {
  u8 code;
  std::vector<std::string> values;
};

// Built at the first call, as the parameters of the tests are made before main runs. It stays
// until the program ends, so the fixture may keep a reference into it.
const std::vector<Kind>& Kinds() {
  static const std::vector<Kind> kinds = {
      {kTypeBoolean, {"0", "1"}},
      {kTypeByte, Spread(0, 255, 255)},
      {kTypeShort, Spread(-0x8000, 0xFFFF)},
      {kTypeUShort, Spread(0, 0xFFFF)},
      {kTypeMedium, Spread(-0x800000, 0xFFFFFF)},
      {kTypeUMedium, Spread(0, 0xFFFFFF)},
      {kTypeLong, Spread(-0x80000000LL, 0xFFFFFFFF)},
      {kTypeULong, Spread(0, 0xFFFFFFFF)},
      {kTypeLLong, Spread(-0x7FFFFFFFFFFFFFFF - 1, ~0ull)},
      {kTypeULLong, Spread(0, ~0ull)},
      {kTypeFloat, Fractions()},
      {kTypeDouble, Fractions()},
      {kTypeDate, Dates("")},
      {kTypeTime, {"0:0:0", "0:0:59", "0:1:0", "0:59:59", "1:0:0", "9:30:0", "23:59:59"}},
      {kTypeDateTime, Dates(" 1:2:3")},
      {kTypeObjectPtr, Spread(0, 300, 300)},
  };
  return kinds;
}

struct Variant {
  u8 code;
  u16 flags;
  u8 byteOrder;
};

std::vector<Variant> Variants() {
  std::vector<Variant> variants;
  // The order flips once for each kind, between its two variants, so a kind that has both is
  // tested with both byte orders. Boolean takes 1, Byte takes 2 and then 1 for Unique, Short takes
  // 1 and then 2. A unique Boolean is left out, since two records would fill it.
  u8 order = 1;
  for (const Kind& kind : Kinds()) {
    variants.push_back({kind.code, kNullable, order});
    order = 3 - order;
    if (kind.code != kTypeBoolean) variants.push_back({kind.code, kNullable | kUnique, order});
  }
  return variants;
}

// Makes each change both in the table and in mModel, a map from records to places of values, and
// then compares what the field finds with what a walk over the map gives.
class FixedKindsTest : public testing::TestWithParam<Variant> {
 protected:
  // The place of the value in the kind's list; none for NULL.
  using Value = std::optional<u32>;

  FixedKindsTest() {
    // Must be registered before the field is made by its type code, and Reopen needs it again to
    // make the field from its items.
    RegisterFieldKind(kTypeObjectPtr, [](const char* name) -> std::unique_ptr<FBL_BaseField> {
      return std::make_unique<Pointer>(name);
    });
    // Kinds with an even code are stored encrypted, the others plain. The key has to be set before
    // the field is added, as fields that exist already don't take it.
    if (GetParam().code % 2 == 0) table.owner.SetKey("secret");
    auto made = CreateFieldByType("Field", GetParam().code);
    made->SetFlag(GetParam().flags, false);
    table.Add(std::move(made));
  }

  // Asks the table each time, since Reopen puts another object there and a kept reference would
  // dangle.
  FBL_BaseField& Field() { return table.Get(1); }
  u32 Random(u32 below) { return mRandom() % below; }

  Value MakeValue() {
    if ((Field().GetFlags() & kNullable) && Random(6) == 0) return std::nullopt;
    // Pointers get 0 more often than chance would give it, because 0 may occur many times even in
    // a unique field.
    if (GetParam().code == kTypeObjectPtr && Random(4) == 0) return 0;
    return Random(static_cast<u32>(mValues.size()));
  }
  void SetValue(const Value& value) {
    if (value) {
      Field().SetFromText(mValues[*value].c_str());
    } else {
      Field().SetBlank();
    }
  }
  // What the kernel should decide, told from the model: NULLs never collide, nor do pointers that
  // are 0. The record given as except may keep its own value.
  bool IsTaken(const Value& value, RecID except) {
    if (!value || !(Field().GetFlags() & kUnique)) return false;
    if (GetParam().code == kTypeObjectPtr && *value == 0) return false;
    return std::any_of(mModel.begin(), mModel.end(), [&](const auto& entry) {
      return entry.first != except && entry.second == value;
    });
  }

  void Add() {
    const Value value = MakeValue();
    SetValue(value);
    if (IsTaken(value, 0)) {
      // The model stays as it was, so a refused record that left a trace in the table shows up in
      // a later check.
      EXPECT_THROW(table.AddRecord(), xFBL_FieldIsUnique);
    } else {
      mModel[table.AddRecord()] = value;
    }
  }
  void Change(RecID record) {
    const Value value = MakeValue();
    // Has to come before SetValue, as loading the record would overwrite the new value.
    table.GoTo(record);
    SetValue(value);
    if (IsTaken(value, record)) {
      EXPECT_THROW(table.UpdateRecord(), xFBL_FieldIsUnique);
    } else {
      table.UpdateRecord();
      mModel[record] = value;
    }
  }
  void Delete(RecID record) {
    table.GoTo(record);
    table.DeleteRecord();
    mModel.erase(record);
  }
  // The model must not be empty, or Random would divide by 0; the callers check that.
  RecID AnyRecord() { return std::next(mModel.begin(), Random(mModel.size()))->first; }

  // Random ends, where none means an open end. Low may be above high, and then nothing is
  // expected.
  void CheckRange() {
    const Value low = MakeValue();
    const Value high = MakeValue();
    bool includeLow = Random(2) != 0;
    bool includeHigh = Random(2) != 0;
    const FBL_String lowText(low ? mValues[*low].c_str() : "");
    const FBL_String highText(high ? mValues[*high].c_str() : "");
    const auto found = Field().FindRangeByText(low ? &lowText : nullptr, includeLow,
                                               high ? &highText : nullptr, includeHigh);
    // A Boolean range whose ends are equal counts as closed, whatever the flags say: (1, 1) finds
    // the records that hold 1.
    if (GetParam().code == kTypeBoolean && low && low == high) includeLow = includeHigh = true;

    std::vector<std::pair<u32, RecID>> expected;
    for (const auto& [record, value] : mModel) {
      // NULL lies in no range, not even in one that is open at both ends.
      if (!value) continue;
      if (low && (includeLow ? *value < *low : *value <= *low)) continue;
      if (high && (includeHigh ? *value > *high : *value >= *high)) continue;
      expected.push_back({*value, record});
    }
    Records records;
    for (const auto& [value, record] : expected) records.push_back(record);
    const FBL_ArraySet items(*found);
    ASSERT_EQ(Records(items.Items().begin(), items.Items().end()), records)
        << (includeLow ? '[' : '(') << lowText.CString() << ", " << highText.CString()
        << (includeHigh ? ']' : ')');

    if (GetParam().code == kTypeBoolean) return;
    // Sorts by value and then by record, so the sorted search must give records of equal value in
    // ascending order too.
    std::sort(expected.begin(), expected.end());
    std::vector<u8> lowValue(8), highValue(8);
    // Uses the field itself to turn a text into bytes, which leaves that value in it. Later steps
    // must load a record before they rely on the field's content.
    if (low) SetValue(low);
    Field().GetValue(lowValue.data());
    if (high) SetValue(high);
    Field().GetValue(highValue.data());
    const auto sorted = Field().FindRangeSorted(low ? lowValue.data() : nullptr, includeLow,
                                                high ? highValue.data() : nullptr, includeHigh);
    std::vector<std::pair<u32, RecID>> inOrder;
    for (const RecID record : sorted->Items()) inOrder.push_back({*mModel[record], record});
    ASSERT_EQ(inOrder, expected);
  }

  void CheckAll() {
    Records nulls;
    for (const auto& [record, value] : mModel) {
      if (!value) nulls.push_back(record);
      Field().LoadRecord(record);
      ASSERT_EQ(Field().IsNull(), !value);
      std::vector<u8> stored(8), expected(8);
      Field().GetValue(stored.data());
      // Replaces the loaded value by the expected one, so both are compared as the field's own
      // bytes, without rounding through text. The search below then asks for this value.
      SetValue(value);
      Field().GetValue(expected.data());
      ASSERT_EQ(stored, expected) << record;
      if (!value) continue;
      const auto count = std::count_if(mModel.begin(), mModel.end(),
                                       [&](const auto& entry) { return entry.second == value; });
      u32 found = 0;
      ASSERT_TRUE(Field().ContainsValue(&found));
      ASSERT_EQ(found, static_cast<u32>(count));
    }
    const FBL_ArraySet found(*Field().FindNulls());
    ASSERT_EQ(Records(found.Items().begin(), found.Items().end()), nulls);

    FBL_String report;
    ASSERT_TRUE(Field().Diagnose(report, true)) << report.CString();
    FBL_SM* const places = Field().GetIndex().GetSortHelper(true);
    ASSERT_TRUE(places);
    std::vector<std::pair<u32, u32>> order;
    for (const auto& [record, value] : mModel) {
      // NULL gets 0 and values start at 1, so NULLs are expected in front.
      order.push_back({value ? *value + 1 : 0, places->GetEntry(record)});
    }
    std::sort(order.begin(), order.end());
    for (size_t i = 1; i < order.size(); ++i) {
      // Neighbours must differ in their entry exactly when they differ in value. As the pairs are
      // sorted, this means that equal values share an entry and greater values have a greater one.
      ASSERT_EQ(order[i - 1].first < order[i].first, order[i - 1].second < order[i].second);
    }
  }

  TestDataBase database{GetParam().byteOrder};
  TestTable table{database};
  const std::vector<std::string>& mValues =
      std::find_if(Kinds().begin(), Kinds().end(), [](const Kind& kind) {
        return kind.code == GetParam().code;
      })->values;
  std::map<RecID, Value> mModel;
  // A fixed seed for each kind, so a failing run can be repeated.
  std::mt19937 mRandom{GetParam().code};
};

TEST_P(FixedKindsTest, FindsWhatAPlainModelFinds) {
  for (int i = 0; i < 60; ++i) Add();
  for (int round = 0; round < 3; ++round) {
    for (int i = 0; i < 100; ++i) {
      // Of six draws two add, one changes, one deletes and two search, so the table slowly grows
      // while ranges are checked between the changes.
      switch (Random(6)) {
        case 0:
        case 1:
          Add();
          break;
        case 2:
          if (!mModel.empty()) Change(AnyRecord());
          break;
        case 3:
          if (!mModel.empty()) Delete(AnyRecord());
          break;
        default:
          // A failed ASSERT only leaves the function it stands in; the macro ends the test as
          // well.
          ASSERT_NO_FATAL_FAILURE(CheckRange());
      }
    }
    ASSERT_NO_FATAL_FAILURE(CheckAll());
    // The second round works on files that were closed and opened again, the third on an index
    // that was rebuilt, and both go on changing them.
    if (round == 0) table.Reopen();
    if (round == 1) Field().GetIndex().RebuildIndex();
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, FixedKindsTest, testing::ValuesIn(Variants()),
                         [](const auto& info) {
                           std::string name(GetTypeName(info.param.code).View());
                           // Test names may not contain spaces and must differ from each other,
                           // hence the endings for Unique and for the byte order.
                           std::erase(name, ' ');
                           if (info.param.flags & kUnique) name += "Unique";
                           return name + (info.param.byteOrder == 1 ? "Swapped" : "");
                         });

}  // namespace
