/*
 * Checks text fields in two ways. A long random run changes, deletes and searches records and
 * compares the results with a map from record numbers to texts, for indexes by whole texts and by
 * words, two byte orders and two languages. Single tests then cover empty and missing texts, texts
 * longer than a key, flags, quotes and the stored language, and a calculated field whose index has
 * to follow its source. In both, Add or AddRecord numbers the records that the expected lists
 * name.
 */
#include "db/kernel/field/text_field.h"

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <string>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/string_field.h"

namespace {

using Records = std::vector<RecID>;

Records Items(const FBL_BitSet& set) {
  const FBL_ArraySet records(set);
  return {records.Items().begin(), records.Items().end()};
}

std::string Text(FBL_BaseField& field) {
  const auto text = field.GetString(0xFFFFFFFF);
  // Tells a missing value from an empty text.
  return text ? std::string(text->View()) : "NULL";
}

// ---- A long run against a plain model

struct Variant {
  u16 flags;
  u8 byteOrder;
  const char* language;
};

class TextRunTest : public testing::TestWithParam<Variant> {
 protected:
  TextRunTest() {
    auto field = std::make_unique<BF_TEXT>("Text", GetParam().flags);
    field->SetLanguageByName(GetParam().language, false);
    // Even 252 characters are more than one segment, so the run also covers texts spread over
    // several.
    field->SetSegmentSize(128, false);
    table.Add(std::move(field));
  }

  // Looked up on each call, so that no reference is kept across Reopen.
  BF_TEXT& Field() { return table.Get<BF_TEXT>(1); }
  bool IsByWords() const { return (GetParam().flags & kIndexByWords) != 0; }
  u32 Random(u32 below) { return mRandom() % below; }

  // Few words, some of them long, so that texts agree in all that a key holds.
  std::string MakeText() {
    static const std::string kWords[] = {"a", "ab", "abc", "B", "b9", "\xE1", "z", "to"};
    // One text in eight begins with 252 to 254 times "a". The words after it then reach past
    // character 255, so different texts can share a key.
    std::string text = Random(8) == 0 ? std::string(252 + Random(3), 'a') : "";
    for (u32 count = Random(4); count != 0; --count) text += kWords[Random(8)] + " ";
    return text;
  }

  // The model's own idea of the keys, made without the code under test. "ab b9 ab " gives the
  // words "ab" and "b9", or, for an index of whole texts, itself as the one key.
  std::set<std::string> KeysOf(const std::string& text) {
    if (text.empty()) return {};
    if (!IsByWords()) return {text.substr(0, 255)};
    std::set<std::string> words;
    std::string word;
    // The added space closes a word that ends the text.
    for (const char c : text + " ") {
      // Bytes from 0x80 on, such as the 0xE1 among the words, separate words.
      if (isalnum(static_cast<u8>(c)) && static_cast<u8>(c) < 0x80) {
        word += c;
      } else if (!word.empty()) {
        words.insert(std::exchange(word, "").substr(0, 255));
      }
    }
    return words;
  }

  // Lists a record once, however many of its keys are accepted. The map keeps the numbers
  // ascending, as the results are compared.
  template <class F>
  Records Expected(F&& accepts) {
    Records records;
    for (const auto& [record, text] : mModel) {
      const auto keys = KeysOf(text);
      if (std::any_of(keys.begin(), keys.end(), accepts)) records.push_back(record);
    }
    return records;
  }

  void CheckSearches() {
    // No bound is longer than a key, so the field compares keys alone, just as the model does.
    const std::string low = MakeText().substr(0, 255), high = MakeText().substr(0, 255);
    // An empty text is looked for in another way, which EmptyTextsAreFoundByAnEmptyText checks.
    if (low.empty()) return;
    const FBL_Language& language = Field().GetLanguage();
    const Records equal = Expected([&](const std::string& key) { return key == low; });
    ASSERT_EQ(Items(*Field().FindValue(low.c_str())), equal) << low;
    ASSERT_EQ(Items(*Field().FindBeginsWith(low.c_str())),
              Expected([&](const std::string& key) { return key.starts_with(low); }));
    const bool includeLow = Random(2);
    const Records between = Expected([&](const std::string& key) {
      // Ranges follow the order of the language, while the two checks above compare bytes.
      const i32 order = language.Compare(key, low);
      return (order > 0 || (order == 0 && includeLow)) && language.Compare(key, high) < 0;
    });
    ASSERT_EQ(Items(*Field().FindRange(low.c_str(), includeLow, high.c_str(), false)), between);
    const auto sorted = Field().FindRangeSorted(low.c_str(), includeLow, high.c_str(), false);
    Records items(sorted->Items().begin(), sorted->Items().end());
    // The result is in the order of the texts, the model's in that of the numbers.
    std::sort(items.begin(), items.end());
    ASSERT_EQ(items, between);
  }

  TestDataBase database{GetParam().byteOrder};
  TestTable table{database};
  std::map<RecID, std::string> mModel;
  std::mt19937 mRandom{7};
};

TEST_P(TextRunTest, IndexFollowsTheTexts) {
  for (int step = 0; step < 700; ++step) {
    const auto chosen = mModel.empty()
                            ? mModel.end()
                            : std::next(mModel.begin(), Random(static_cast<u32>(mModel.size())));
    // With fewer than 10 records the step adds one, so the choices that use the chosen record
    // always have one.
    const u32 choice = mModel.size() < 10 ? 0 : Random(12);
    const std::string text = MakeText();
    if (choice < 3) {
      Field().SetFromText(text.c_str());
      mModel[table.AddRecord()] = text;
    } else if (choice < 5) {
      table.GoTo(chosen->first);
      Field().SetFromText(text.c_str());
      table.UpdateRecord();
      chosen->second = text;
    } else if (choice < 7) {
      // A change of a part, which is dropped when the record isn't stored.
      if (chosen->second.empty()) continue;
      table.GoTo(chosen->first);
      std::string edited = chosen->second;
      // At least 1, since writing at 0 replaces the whole text, as SetFromText does. At most the
      // size, so no gap arises.
      const u32 offset = 1 + Random(static_cast<u32>(edited.size()));
      // Writing 3 characters at offset 4 of a text of 5 makes it 7 long; a shorter write leaves
      // the end in place.
      edited.resize(std::max(edited.size(), offset + text.size()));
      edited.replace(offset, text.size(), text);
      Field().WriteData(text.data(), static_cast<u32>(text.size()), offset);
      ASSERT_EQ(Text(Field()), edited);
      // In one case of three the record isn't stored, so the model keeps the old text and later
      // steps must find that one.
      if (Random(3) == 0) continue;
      table.UpdateRecord();
      chosen->second = edited;
    } else if (choice < 9) {
      table.GoTo(chosen->first);
      ASSERT_EQ(Text(Field()), chosen->second);
      table.DeleteRecord();
      mModel.erase(chosen);
    } else if (choice < 11) {
      CheckSearches();
      // A failed ASSERT leaves only CheckSearches, so the run has to be ended here.
      if (HasFatalFailure()) FAIL() << "step " << step;
    } else if (Random(20) == 0) {
      table.Reopen();
    } else if (Random(20) == 0) {
      Field().GetIndex().RebuildIndex();
    }
  }
  FBL_String report;
  EXPECT_TRUE(Field().Diagnose(report, true)) << report.CString();
  // One for each record, also for those with several words or with no key at all.
  EXPECT_EQ(Field().GetIndex().GetFile()->GetKeyCount(), mModel.size());
}

INSTANTIATE_TEST_SUITE_P(Variants, TextRunTest,
                         testing::Values(Variant{kIndexed, 2, "ASCII"},
                                         Variant{kIndexed | kIndexByWords, 2, "ASCII"},
                                         Variant{kIndexed | kCompressed, 1, "English"},
                                         Variant{kIndexed | kIndexByWords, 1, "English"}));

// ---- Single things

class TextFieldTest : public FieldTest {
 protected:
  void Add(std::initializer_list<const char*> texts) {
    for (const char* const text : texts) {
      // Null in the list stands for a record without a value, so the one before must not stay.
      table.SetBlank();
      if (text) field.SetFromText(text);
      table.AddRecord();
    }
  }
  BF_TEXT& field = table.Add<BF_TEXT>("Text", 0);
};

TEST_F(TextFieldTest, EmptyTextsAreFoundByAnEmptyText) {
  Add({"", nullptr, "...", "b"});
  for (const bool byWords : {false, true}) {
    if (byWords) field.SetFlag(kIndexByWords, true);
    const FBL_String empty("");
    EXPECT_EQ(Items(*field.FindRangeByText(&empty, true, &empty, true)), (Records{1, 2}));
    EXPECT_EQ(field.FindRangeSorted("", true, "", true)->Count(), 2u);
    EXPECT_EQ(Items(*field.FindNulls()), (Records{2}));
    // Record 3 holds "...", which is a key as a whole text but has no words. The search for empty
    // texts still leaves it out.
    EXPECT_EQ(Items(*field.FindRange(nullptr, false, "z", true)),
              byWords ? (Records{4}) : (Records{3, 4}));
  }
}

TEST_F(TextFieldTest, LongTextsAreFoundByTheirBeginning) {
  const std::string text(300, 'a');
  Add({(text + "b").c_str(), (text + "c").c_str()});
  // These 255 characters are the key that both texts share.
  EXPECT_EQ(Items(*field.FindValue(text.substr(0, 255).c_str())), (Records{1, 2}));
  // Longer than a key, so the whole texts decide.
  EXPECT_EQ(Items(*field.FindValue((text + "c").c_str())), (Records{2}));
  // Null looks for the current value, which is that of record 2, added last.
  EXPECT_EQ(Items(*field.FindValue(nullptr)), (Records{2}));
}

TEST_F(TextFieldTest, UniqueOrByWords) {
  Add({"one", "two"});
  field.SetFlag(kUnique, true);
  field.SetFromText("one");
  EXPECT_TRUE(field.IsTaken(0));
  EXPECT_THROW(table.AddRecord(), xFBL_FieldIsUnique);
  // Going over to words takes Unique away, and Nullable is never set.
  field.SetFlag(kIndexByWords | kNullable, true);
  EXPECT_EQ(field.GetFlags() & (kUnique | kIndexByWords | kNullable), kIndexByWords);
  field.SetFromText("to be or not to be");
  const RecID record = table.AddRecord();
  EXPECT_EQ(Items(*field.FindValue("be")), (Records{record}));
  field.ClearFlag(kIndexByWords, true);
  // "be" is a word of the text but not the whole text.
  EXPECT_EQ(Items(*field.FindValue("be")), Records());
  // The capital B matches only because case is ignored.
  EXPECT_EQ(Items(*field.FindByRegEx("b.*B", false)), (Records{record}));
}

TEST_F(TextFieldTest, TextsEndAtQuotes) {
  const char* cursor = "abc'def";
  EXPECT_EQ(field.ParseValueText(cursor), "abc");
  EXPECT_STREQ(cursor, "'def");
  field.SetFromText("some text");
  char text[5];
  EXPECT_EQ(field.ValueToText(text, sizeof text), text + 4);
  EXPECT_STREQ(text, "some");
}

TEST_F(TextFieldTest, LanguageIsStoredAndShared) {
  field.SetFlag(kIndexed, true);
  Add({"b", "A", "a", "B"});
  std::unique_ptr<FBL_BaseField> clone(CloneField(field, nullptr));
  clone->Attach(&table, false);
  field.SetLanguageByName("English", true);
  // The same object, so the clone sees a change made through the other field.
  EXPECT_EQ(&dynamic_cast<BF_TEXT&>(*clone).GetLanguage(), &field.GetLanguage());
  const auto sorted = clone->FindRangeSorted("aa", false, nullptr, false);
  // In ASCII, "B" (66) comes before "a" (97), and only record 1 would lie above "aa". In English
  // both forms of "b" do, so the index was built anew.
  EXPECT_EQ(Items(FBL_BitSet(4, *sorted)), (Records{1, 4}));
  clone = nullptr;
  table.Reopen();
  EXPECT_EQ(table.Get<BF_TEXT>(1).GetLanguage().GetName(), "English");
}

// ---- Calculated fields

// The text of the table's first field.
class FirstField : public OBL_Item {
 public:
  explicit FirstField(FBL_BaseField& field) : mField(field) {}
  FBL_String GetStringObject(RecID record, u32 maxLength) override {
    // The extra byte stays zero and ends a text that fills the field.
    std::vector<u8> value(mField.GetValueSize() + 1);
    // Of the current record the value in memory counts, stored or not. That is how the calculated
    // text changes as soon as the source is set.
    if (record == mField.GetCurrentRecID()) {
      mField.GetValue(value.data());
    } else {
      mField.LoadRecord(record, value.data());
    }
    const FBL_String text(reinterpret_cast<const char*>(value.data()), maxLength);
    // An empty source makes the calculated field null, as record 2 shows.
    mIsNull = text.IsEmpty();
    return text;
  }

 private:
  FBL_BaseField& mField;
};

TEST(CalculatedTextTest, IsIndexedByWhatItsFormulaGives) {
  // Static, so that the lambda can use it without a capture.
  static TestTable* made;
  TestDataBase database;
  TestTable table(database);
  made = &table;
  FormulaCompiler = [](const char*, FBL_FieldTable&) -> std::unique_ptr<OBL_Item> {
    return std::make_unique<FirstField>(made->Get(1));
  };
  // Added first, because the formula reads field 1.
  auto& source = table.Add<BF_STRING>("Source", u16{40}, u16{0});
  auto calculated = std::make_unique<BF_TEXT>("Calculated", kIndexed);
  calculated->ClearFlag(kValueFile, false);
  calculated->SetMethodText("Source", false, false);
  auto& field = table.Add(std::move(calculated));
  for (const char* const text : {"one", "", "two"}) {
    source.SetFromText(text);
    table.AddRecord();
  }
  EXPECT_EQ(Items(*field.FindValue("two")), (Records{3}));
  EXPECT_EQ(Items(*field.FindValue("")), (Records{2}));
  EXPECT_EQ(Items(*field.FindNulls()), (Records{2}));

  table.GoTo(1);
  EXPECT_EQ(Text(field), "one");
  // The order matters. The old text "one" is kept before the source changes, and IndexRemove takes
  // that key out. Only when the source is stored and the old value freed does IndexInsert make the
  // key "three".
  field.LoadOldValue();
  source.SetFromText("three");
  EXPECT_TRUE(field.IsChanged());
  EXPECT_EQ(field.GetDataSize(), 5u);
  field.IndexRemove(1);
  source.StoreRecord(1);
  field.FreeOldValue();
  field.IndexInsert(1);
  EXPECT_EQ(Items(*field.FindValue("one")), Records());
  EXPECT_EQ(Items(*field.FindValue("three")), (Records{1}));

  auto& copy = table.Add<BF_TEXT>("Copy", 0);
  copy.AssignFromField(field);
  EXPECT_EQ(Text(copy), "three");
  // Set back, since the formula refers to a table that goes with this test.
  FormulaCompiler = nullptr;
}

}  // namespace
