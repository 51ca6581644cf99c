/*
 * Checks fields that hold texts, against a model and by fixed examples. In the long runs, random
 * adds, updates and deletes go to a table and to a std::map alike, and searches of the field must
 * give what a plain walk through the map gives. The shorter tests look at single rules, such as
 * cutting, raw bytes, translated characters, length, language, words and patterns. Where a table
 * is reopened, a field is fetched from it again before the test goes on.
 */
#include "db/kernel/field/string_field.h"

#include <map>
#include <optional>
#include <random>
#include <string>

#include "db/kernel/field/character_table.h"
#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/var_char_field.h"
#include "db/kernel/field/word_list.h"

namespace {

using Records = std::vector<RecID>;

// Lists the set in rising record order, the order in which the model's map and the expected lists
// stand.
Records Items(const FBL_BitSet& set) {
  const FBL_ArraySet records(set);
  return {records.Items().begin(), records.Items().end()};
}

// A NULL comes as a missing string. The model can't confuse it with a text "NULL", since its
// letters hold no N. The limit lies above the longest text tested, 20000 characters.
std::string Text(FBL_BaseField& field) {
  const auto text = field.GetString(100'000);
  return text ? text->CString() : "NULL";
}

// ---- Long runs against a plain model

struct Variant {
  u8 type;
  u16 maxLength;
  u16 flags;
  const char* language;
  // With 1, characters are stored translated, as OtherByteOrderTranslatesCharacters shows.
  u8 byteOrder;
  bool isEnciphered;
};

// Keeps a table with one field and the model side by side. Whatever is done to a record must be
// done to mModel under the same number, or later checks fail.
class StringRunTest : public testing::TestWithParam<Variant> {
 protected:
  using Value = std::optional<std::string>;  // none: NULL

  // The field gets its length, flags and language while it still stands alone, hence the false for
  // storing; table.Add then takes it over. The key is set first, so that it is there before any
  // value.
  StringRunTest() {
    if (GetParam().isEnciphered) table.owner.SetKey("secret");
    auto made = CreateFieldByType("Text", GetParam().type);
    auto& field = dynamic_cast<BF_STRING&>(*made);
    field.SetMaxLength(GetParam().maxLength, false);
    field.SetFlag(GetParam().flags, false);
    field.SetLanguageByName(GetParam().language, false);
    table.Add(std::move(made));
  }

  BF_STRING& Field() { return table.Get<BF_STRING>(1); }
  const FBL_Language& Language() { return Field().GetLanguage(); }
  bool IsByWords() const { return (GetParam().flags & kIndexByWords) != 0; }
  u32 Random(u32 below) { return mRandom() % below; }

  // Few letters, so that texts begin alike; some differ far behind what a key holds.
  std::string MakeText() {
    // No zero byte is among them: values and bounds are passed as C strings and would end there.
    static const std::string kLetters = "aAbB\xE1\xC4z9 -'\xFF\x80";
    std::string text;
    for (u32 length = Random(6); text.size() < length;) text += kLetters[Random(kLetters.size())];
    // One in eight starts with 253 to 255 letters a, so that lengths fall around the 255
    // characters of a key. For example, 254 of them and "zb9" make 257, and the last two are not
    // in the key.
    if (Random(8) == 0) text = std::string(253 + Random(3), 'a') + text;
    // Cut as the field cuts, or the model would expect more than can be read back.
    return text.substr(0, GetParam().maxLength);
  }
  Value MakeValue() {
    if ((GetParam().flags & kNullable) && Random(6) == 0) return std::nullopt;
    return MakeText();
  }
  void SetValue(const Value& value) {
    if (value) {
      Field().SetFromText(value->c_str());
    } else {
      Field().SetBlank();
    }
  }

  // Splits without FBL_WordList. Bytes other than digits and plain letters part words in either
  // language: "ab-9 z" gives ab, 9 and z. A text such as "- '" gives none, so no search for values
  // finds it, though it isn't NULL.
  std::vector<std::string> KeysOf(const std::string& text) {
    if (!IsByWords()) return {text};
    std::vector<std::string> words;
    std::string word;
    // The added space ends a word that reaches to the end of the text.
    for (const char c : text + " ") {
      if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z')) {
        word += c;
      } else if (!word.empty()) {
        words.push_back(word.substr(0, 255));
        word.clear();
      }
    }
    return words;
  }
  // The index knows the first 255 characters; the rest decides between those that agree there.
  i32 Compare(const std::string& a, const std::string& b) {
    const i32 order = Language().Compare(a.substr(0, 255), b.substr(0, 255));
    return order != 0 ? order : Language().Compare(a, b);
  }
  // Takes a record at its first fitting key, so the list rises and holds each record once even if
  // several words fit.
  template <class F>
  Records Expected(F&& accepts) {
    Records records;
    for (const auto& [record, value] : mModel) {
      if (!value) continue;
      for (const std::string& key : KeysOf(*value)) {
        if (!accepts(key)) continue;
        records.push_back(record);
        break;
      }
    }
    return records;
  }

  // Order is checked for the first 255 characters only, as texts with the same key have no fixed
  // sequence. By words a record stands where its first word found stands, which the whole text
  // doesn't tell, so order isn't checked there. Sorting then compares the contents; a record found
  // twice would make the lists differ.
  void CheckSorted(const FBL_ArraySet& found, const Records& expected) {
    Records items(found.Items().begin(), found.Items().end());
    for (size_t i = 1; i < items.size() && !IsByWords(); ++i) {
      ASSERT_LE(Language().Compare(mModel[items[i - 1]]->substr(0, 255),
                                   mModel[items[i]]->substr(0, 255)),
                0);
    }
    std::sort(items.begin(), items.end());
    ASSERT_EQ(items, expected);
  }

  // Both bounds are drawn independently, so low can lie above high. The model then accepts
  // nothing, and the field must find nothing either.
  void CheckSearches() {
    std::string low = MakeText(), high = MakeText();
    if (IsByWords()) {  // longer words are cut, and so is what is searched for
      low = low.substr(0, 255);
      high = high.substr(0, 255);
    }
    const bool includeLow = Random(2), includeHigh = Random(2);
    const auto isAbove = [&](const std::string& key) {
      return Compare(key, low) > 0 || (includeLow && key == low);
    };
    const auto isBetween = [&](const std::string& key) {
      return isAbove(key) && (Compare(key, high) < 0 || (includeHigh && key == high));
    };
    BF_STRING& field = Field();
    // The two strings have buffers of their own, so these pointers differ even if the texts are
    // equal. That matters, because the same pointer passed twice asks for a prefix or a single
    // value instead of a range.
    const char* const from = low.c_str();
    const char* const to = high.c_str();
    Records expected = Expected([&](const std::string& key) { return key == low; });
    ASSERT_EQ(Items(*field.FindValue(from)), expected) << low;
    CheckSorted(*field.FindValueSorted(from), expected);

    expected = Expected([&](const std::string& key) { return key.starts_with(low); });
    ASSERT_EQ(Items(*field.FindBeginsWith(from)), expected) << low;
    // Included below and excluded above, the same pointer asks for a prefix, so the result must
    // agree with FindBeginsWith.
    ASSERT_EQ(Items(*field.FindRange(from, true, from, false)), expected) << low;
    CheckSorted(*field.FindRangeSorted(from, true, from, false), expected);

    expected = Expected(isBetween);
    ASSERT_EQ(Items(*field.FindRange(from, includeLow, to, includeHigh)), expected) << low << high;
    CheckSorted(*field.FindRangeSorted(from, includeLow, to, includeHigh), expected);
    ASSERT_EQ(Items(*field.FindRange(from, includeLow, nullptr, false)), Expected(isAbove));

    // By words, a text without words has no keys, yet it mustn't turn up among the NULLs.
    Records nulls;
    for (const auto& [record, value] : mModel) {
      if (!value) nulls.push_back(record);
    }
    ASSERT_EQ(Items(*field.FindNulls()), nulls);
  }

  void CheckValues() {
    for (const auto& [record, value] : mModel) {
      table.GoTo(record);
      ASSERT_EQ(Text(Field()), value ? *value : "NULL");
    }
    FBL_String report;
    ASSERT_TRUE(Field().Diagnose(report, true)) << report.CString();
    const FBL_OpenedFile opened(*Field().GetIndex().GetFile());
    // The count is one of records, not of different keys: NULLs and texts without words are in it
    // too.
    ASSERT_EQ(Field().GetIndex().GetFile()->GetKeyCount(), mModel.size());
  }

  // Needs a model that isn't empty, as Random takes a remainder. The run adds until there are 20
  // records before it picks one.
  RecID AnyRecord() { return std::next(mModel.begin(), Random(mModel.size()))->first; }

  // The table is built on the database, so it is declared after it and destroyed before it.
  TestDataBase database{GetParam().byteOrder};
  TestTable table{database};
  std::map<RecID, Value> mModel;
  // The seed depends on the variant alone, so a failing run can be repeated.
  std::mt19937 mRandom{GetParam().type * 100u + GetParam().flags};
};

TEST_P(StringRunTest, FindsWhatAModelFinds) {
  for (int step = 0; step < 900; ++step) {
    // From 20 records on, 0 to 7 add, 8 to 12 update, 13 to 17 delete, and 18 or 19 search. Adds
    // lead deletes by three in twenty steps, so the table grows slowly while records keep
    // vanishing from it.
    const u32 action = Random(20);
    if (mModel.size() < 20 || action < 8) {
      const Value value = MakeValue();
      SetValue(value);
      mModel[table.AddRecord()] = value;
    } else if (action < 13) {
      const RecID record = AnyRecord();
      table.GoTo(record);
      const Value value = MakeValue();
      SetValue(value);
      table.UpdateRecord();
      mModel[record] = value;
    } else if (action < 18) {
      const RecID record = AnyRecord();
      table.GoTo(record);
      table.DeleteRecord();
      mModel.erase(record);
    } else {
      // An ASSERT leaves just the function it stands in; the wrapper is what ends the run at the
      // first difference.
      ASSERT_NO_FATAL_FAILURE(CheckSearches());
    }
    // Happens after steps 299, 599 and 899. Reopening makes the next searches depend on what was
    // stored, not on what was still in memory.
    if (step % 300 == 299) {
      ASSERT_NO_FATAL_FAILURE(CheckValues());
      table.Reopen();
      ASSERT_NO_FATAL_FAILURE(CheckSearches());
    }
  }
  // An index built in one go from the stored values has to answer like the one that grew step by
  // step.
  Field().GetIndex().RebuildIndex();
  for (int i = 0; i < 20; ++i) ASSERT_NO_FATAL_FAILURE(CheckSearches());
}

// A length of 5 keeps texts wholly within a key. The larger ones leave room for the longest text
// made here, 260 characters, so that some differ only behind the key.
INSTANTIATE_TEST_SUITE_P(
    Kinds, StringRunTest,
    testing::Values(
        Variant{kTypeString, 5, kIndexed, "ASCII", 2, false},
        Variant{kTypeString, 300, kIndexed | kNullable, "English", 1, true},
        Variant{kTypeString, 300, kIndexed | kNullable | kIndexByWords, "ASCII", 1, false},
        Variant{kTypeVarChar, 300, kIndexed | kNullable, "ASCII", 1, true},
        Variant{kTypeVarChar, 504, kIndexed, "English", 2, false},
        Variant{kTypeVarChar, 300, kIndexed | kNullable | kIndexByWords, "English", 2, true}));

// ---- Values

class StringFieldTest : public FieldTest {
 protected:
  void AddTexts(FBL_BaseField& field, std::initializer_list<const char*> texts) {
    for (const char* text : texts) {
      // Without this, a nullptr would leave the text of the record before in place.
      table.SetBlank();
      if (text) field.SetFromText(text);
      table.AddRecord();
    }
  }
  Records Equal(BF_STRING& field, const char* text) { return Items(*field.FindValue(text)); }
};

TEST_F(StringFieldTest, TextsAreCutAndPadded) {
  auto& field = table.Add<BF_STRING>("Text", 20, 0);
  field.SetText("123456789012345678901234567890");
  EXPECT_EQ(Text(field), "12345678901234567890");
  table.AddRecord();
  field.SetText("ab");
  table.AddRecord();
  FBL_EmbededFile& file = *field.GetProperties().files.values;
  // Two records of 21 bytes: 20 characters and one byte more.
  EXPECT_EQ(file.GetLength(), 42u);
  char slot[21];
  file.SetPosition(21);
  file.Read(slot, 21);
  // The short text is filled up with 19 zeros, so that nothing else shows behind it.
  EXPECT_EQ(std::string(slot, 21), std::string("ab") + std::string(19, '\0'));

  // A quoted value ends at its closing quote, and the cursor stops right behind it. The unquoted
  // one below reaches to the end.
  const char* cursor = "'abc' rest";
  EXPECT_EQ(field.ParseValueText(cursor), "abc");
  EXPECT_STREQ(cursor, " rest");
  cursor = "abc";
  EXPECT_EQ(field.ParseValueText(cursor), "abc");
  EXPECT_STREQ(cursor, "");
}

TEST_F(StringFieldTest, RawDataSurvivesStoring) {
  for (const u8 type : {kTypeString, kTypeVarChar}) {
    auto made = CreateFieldByType("Raw", type);
    dynamic_cast<BF_STRING&>(*made).SetMaxLength(20, false);
    auto& field = dynamic_cast<BF_STRING&>(table.Add(std::move(made)));
    char data[100];
    // Every third byte is zero, the first one included, so code that took the data for a C string
    // would see an empty text.
    for (int i = 0; i < 100; ++i) data[i] = static_cast<char>(i % 3 == 0 ? 0 : i);
    field.SetString(data, 100);
    const RecID record = table.AddRecord();
    // Length and first byte stay the same, so only a comparison of all the bytes shows the change.
    // Were the update skipped, memcmp below would meet the old bytes.
    std::swap(data[1], data[4]);
    field.SetString(data, 100);  // other data of the same length
    table.UpdateRecord();
    field.SetText("another");
    table.AddRecord();
    table.GoTo(record);
    char read[50];
    EXPECT_EQ(field.GetString(read, 50), 18);
    EXPECT_EQ(std::memcmp(read, data, 18), 0);
    EXPECT_EQ(field.GetString(read, 5), 5);
  }
}

TEST_F(StringFieldTest, OtherByteOrderTranslatesCharacters) {
  TestDataBase other(1);
  TestTable foreign(other);
  foreign.Add<BF_STRING>("Text", 3, kIndexed).SetText("a\xC4");
  foreign.AddRecord();
  foreign.Reopen();
  auto& field = foreign.Get<BF_STRING>(1);
  foreign.GoTo(1);
  EXPECT_EQ(Text(field), "a\xC4");
  EXPECT_EQ(Items(*field.FindValue("a\xC4")), Records{1});
  char slot[4];
  field.GetProperties().files.values->SetPosition(0);
  field.GetProperties().files.values->Read(slot, 4);
  // The file holds 0x80 where the program sees 0xC4, and a search for 0xC4 still finds the record.
  EXPECT_STREQ(slot, "a\x80");

  u8 all[256];
  for (u32 i = 0; i < 256; ++i) all[i] = static_cast<u8>(i);
  FBL_ForeignCharsToNative(all, 256);
  EXPECT_EQ(all[0x7F], 0x7F);
  FBL_NativeCharsToForeign(all, 256);
  // All 256 values return from the way there and back, so no two share a translation and storing
  // loses none.
  for (u32 i = 0; i < 256; ++i) EXPECT_EQ(all[i], i);
}

TEST_F(StringFieldTest, TakesOverOtherKinds) {
  BF_LONG number("Number", kNullable);
  BF_STRING text("Text", 5, kNullable);
  number.SetFromText("-1234567890");
  text.AssignFromField(number);
  // Five characters have room for the sign and four digits.
  EXPECT_EQ(Text(text), "-1234");
  number.SetBlank();
  text.AssignFromField(number);
  EXPECT_EQ(Text(text), "NULL");
  EXPECT_TRUE(text.HasChanged());

  auto& values = table.Add<BF_LONG>("Values", kIndexed | kNullable);
  AddTexts(values, {"15", nullptr, "-7"});
  // The new field is made with flags 0, yet record 2 must still be NULL and -7 must still be in
  // record 3.
  auto& converted = table.Convert(1, std::make_unique<BF_VarChar>("Values", 10, 0));
  EXPECT_EQ(Equal(converted, "-7"), Records{3});
  EXPECT_EQ(Items(*converted.FindNulls()), Records{2});
  auto& fixed = table.Convert(1, std::make_unique<BF_STRING>("Values", 10, 0));
  EXPECT_EQ(Equal(fixed, "15"), Records{1});
  table.Reopen();
  auto& back = table.Convert(1, std::make_unique<BF_LONG>("Values", 0));
  table.GoTo(3);
  EXPECT_EQ(Text(back), "-7");
}

// ---- Length and language

class StringLengthTest : public StringFieldTest, public testing::WithParamInterface<u8> {};

TEST_P(StringLengthTest, ChangingTheLengthRewritesTheValues) {
  table.owner.SetKey("secret");
  table.Add<BF_STRING>("First", 8, 0);
  auto& field = dynamic_cast<BF_STRING&>(table.Add(CreateFieldByType("Text", GetParam())));
  field.SetFlag(kIndexed | kNullable, true);
  AddTexts(field, {"abcdefgh", nullptr, "abc", "xyz"});
  // A second object over the same table: a length changed through the field has to reach it as
  // well, so the loop checks both.
  std::unique_ptr<FBL_BaseField> clone(CloneField(field, nullptr));
  clone->Attach(&table, false);

  for (const u16 length : {u16{5}, u16{600}, u16{4}}) {
    field.SetMaxLength(length, true);
    // Growing doesn't bring back what was cut: 5 leaves "abcde", 600 keeps that, and 4 leaves
    // "abcd".
    const std::string cut = std::string("abcdefgh").substr(0, std::min<u16>(length, 5));
    for (FBL_BaseField* const object : {static_cast<FBL_BaseField*>(&field), clone.get()}) {
      EXPECT_EQ(object->GetMaxTextLength(), length);
      object->LoadRecord(1);
      EXPECT_EQ(Text(*object), cut);
      object->LoadRecord(2);
      EXPECT_TRUE(object->IsNull());
    }
    EXPECT_EQ(Equal(field, cut.c_str()), Records{1});
    EXPECT_EQ(Items(*field.FindNulls()), Records{2});
    FBL_String report;
    EXPECT_TRUE(field.Diagnose(report, true)) << report.CString();
  }
  // The clone is attached to the table, so it is let go before the table is reopened.
  clone = nullptr;
  table.Reopen();
  table.GoTo(4);
  EXPECT_EQ(table.Get<BF_STRING>(2).GetMaxLength(), 4);
  EXPECT_EQ(Text(table.Get(2)), "xyz");

  // Values that would become the same.
  auto& unique = table.Get<BF_STRING>(2);
  unique.SetFlag(kUnique, true);
  table.SetBlank();
  unique.SetFromText("xya");
  table.AddRecord();
  // Cut to two characters, "xyz" and "xya" would both be "xy". The change must fail as a whole,
  // with values and index as they were.
  EXPECT_THROW(unique.SetMaxLength(2, true), xFBL_FieldIsUnique);
  table.GoTo(4);
  EXPECT_EQ(Text(unique), "xyz");
  EXPECT_EQ(Equal(unique, "xya"), Records{5});
}

INSTANTIATE_TEST_SUITE_P(Kinds, StringLengthTest, testing::Values(kTypeString, kTypeVarChar));

TEST_F(StringFieldTest, TheLanguageDecidesTheOrder) {
  auto& field = table.Add<BF_STRING>("Text", 10, kIndexed);
  AddTexts(field, {"B", "a", "A", "\xE1"});
  const auto sorted = [](BF_STRING& field) {
    const auto found = field.FindRangeSorted(nullptr, false, nullptr, false);
    return Records(found->Items().begin(), found->Items().end());
  };
  // By character codes: A, B, a, then 0xE1.
  EXPECT_EQ(sorted(field), (Records{3, 1, 2, 4}));
  field.SetLanguageByName("English", true);
  // English puts a, A and 0xE1 before B, so keys in the old order can't serve any longer.
  EXPECT_EQ(sorted(field), (Records{2, 3, 4, 1}));
  table.Reopen();
  auto& reopened = table.Get<BF_STRING>(1);
  EXPECT_EQ(reopened.GetLanguage().GetName(), "English");
  EXPECT_EQ(sorted(reopened), (Records{2, 3, 4, 1}));
  // An unknown name falls back to ASCII, and the order with it.
  reopened.SetLanguageByName("Unheard-of", true);
  EXPECT_EQ(reopened.GetLanguage().GetName(), "ASCII");
  EXPECT_EQ(sorted(reopened), (Records{3, 1, 2, 4}));
}

TEST_F(StringFieldTest, ChangingTheKeyEnciphersValuesAnew) {
  auto& field = table.Add<BF_VarChar>("Text", 100, kIndexed);
  AddTexts(field, {"one", "two"});
  EXPECT_THROW(field.SetMaxLength(40'000, true), xFBL_Exception);
  // Empty at first, as the values were stored without a key. Later rounds pass the key of the
  // round before as the old one.
  FBL_KeyHandle key;
  for (const char* const text : {"first", "second"}) {
    const FBL_KeyHandle next = MakeSharable<FBL_EncryptionKey>(text, 6);
    field.GetFiles().ChangeEncryption(key, next);
    EXPECT_EQ(field.GetProperties().files.second->GetReadCipher(), nullptr);
    AddTexts(field, {text});
    key = next;
  }
  // Must be the key of the last round, since the earlier values have been enciphered anew with it.
  table.owner.SetKey("second");
  table.Reopen();
  auto& reopened = table.Get<BF_STRING>(1);
  EXPECT_EQ(Equal(reopened, "first"), Records{3});
  table.GoTo(2);
  EXPECT_EQ(Text(reopened), "two");
  FBL_String report;
  EXPECT_TRUE(reopened.Diagnose(report, true)) << report.CString();
}

// ---- Words, Unique, patterns

TEST_F(StringFieldTest, WordsAndUniqueExcludeEachOther) {
  auto& field = table.Add<BF_STRING>("Text", 40, kUnique);
  AddTexts(field, {"Red, red ROSE2 rose2 red", "..."});
  field.SetFromText("...");
  EXPECT_TRUE(field.IsTaken(0));
  field.SetFlag(kIndexByWords, true);
  EXPECT_EQ(field.GetFlags() & (kUnique | kUniqueMark), 0);
  EXPECT_FALSE(field.IsTaken(0));
  EXPECT_FALSE(field.ContainsValue(nullptr));
  // A record can stand under several words, so there is no single place to sort it by.
  EXPECT_EQ(field.GetIndex().GetSortHelper(true), nullptr);
  // A Unique field would refuse this second "...".
  AddTexts(field, {"..."});
  for (const char* word : {"Red", "red", "ROSE2", "rose2"}) {
    EXPECT_EQ(Equal(field, word), Records{1}) << word;
  }
  EXPECT_EQ(Equal(field, "..."), Records{});
  // Three records, although the first alone has four different words.
  EXPECT_EQ(field.GetIndex().GetFile()->GetKeyCount(), 3u);
  field.SetFlag(kUnique, true);
  EXPECT_EQ(field.GetFlags() & kUnique, 0);
  // Whole texts are keys again, so the two records without words can be found.
  field.ClearFlag(kIndexByWords, true);
  EXPECT_EQ(Equal(field, "..."), (Records{2, 3}));

  // The byte 0xE4 parts a from the run of x, b occurs twice but is listed once, and the run is cut
  // to 255.
  const std::string text = "b Abc-a\xE4" + std::string(300, 'x') + " b";
  const auto words = [&](const char* language) {
    std::string list;
    const FBL_WordList found(text, *FindOrAddLanguage(language));
    for (const std::string_view word : found.Words()) list.append(word.substr(0, 3)).append(" ");
    EXPECT_EQ(found.Words().back().size(), 255u);
    return list;
  };
  EXPECT_EQ(words("ASCII"), "Abc a b xxx ");
  EXPECT_EQ(words("English"), "a Abc b xxx ");
}

TEST_F(StringFieldTest, RegularExpressions) {
  auto& field = table.Add<BF_VarChar>("Text", 20000, kNullable);
  AddTexts(field, {"Abc", "abX", "xab", nullptr, ""});
  // With false, letter case doesn't count and "Abc" is found too; with true, only record 2 is.
  EXPECT_EQ(Items(*field.FindByPattern("^ab", false)), (Records{1, 2}));
  EXPECT_EQ(Items(*field.FindByRegEx("^ab", true)), Records{2});
  // An empty text matches, a NULL doesn't.
  EXPECT_EQ(Items(*field.FindByRegEx("^$", true)), Records{5});
  // Unlike a search for values, one by pattern doesn't make the field Indexed.
  EXPECT_EQ(field.GetFlags() & kIndexed, 0);
  try {
    field.FindByRegEx("(ab", true);
    ADD_FAILURE();
  } catch (const xFBL_Exception& error) {
    EXPECT_EQ(error.GetCode(), kErrorParser);
  }
  AddTexts(field, {std::string(20000, 'a').c_str()});
  try {
    // No b follows anywhere, so this can't match. A search that breaks off must end in an error
    // and not pass for one that found nothing.
    field.FindByRegEx("(a|b)*(?=b)", true);
    ADD_FAILURE();
  } catch (const xFBL_Exception& error) {
    EXPECT_EQ(error.GetCode(), kErrorAssertionFailed);
  }
}

}  // namespace
