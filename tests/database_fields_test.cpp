// The classes of fields, as scripts use them: declared, stored, read and changed.
#include <algorithm>
#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "database_fixture.h"
#include "db/kernel/base/type_codes.h"

namespace {

using std::string_literals::operator""s;

// A field made with host.New names no table: it joins the one made last. So a test declares the
// database, a table and its fields, and then calls Create. Values set before that are lost.
class FieldsTest : public DatabaseTest {
 protected:
  // A database and a table whose fields the test declares before it calls Create.
  struct Declared {
    host::Object database;
    host::Object table;
  };
  Declared Declare() {
    host::Object database = host.New("YDataBase");
    return {database, host.New("YBaseObject", "T")};
  }

  void Create(const Declared& declared) {
    EXPECT_TRUE(declared.database.Call("Create", File("test.ydb"), 4, 4096).AsBoolean())
        << Error(declared);
  }

  // Gives the number alone, and hides the Error used by EveryTypeIsKnownEverywhere, which gives a
  // text such as "0 No error".
  static int Error(const Declared& declared) {
    return declared.database.Get("ErrNumber").AsInteger();
  }

  // Stores the current values as a new record, and loads them again.
  static void Store(const Declared& declared) {
    declared.table.Call("AddRecord");
    EXPECT_EQ(Error(declared), 0);
    // Without loading the record, later reads might show the values that were set rather than
    // those that came back from the table.
    EXPECT_TRUE(declared.table.Call("LastRecord").AsBoolean());
  }
};

// What a new type lacks is missed here: each is declared, stored, sorted, searched, computed,
// dumped and shown. The values are in their order, those of numbers with a fraction if the type has
// any.
TEST_F(DatabaseTest, EveryTypeIsKnownEverywhere) {
  // The order is that of the type: as texts "20" comes before "3", as numbers after it. The
  // fractions are sums of powers of two, so nothing is rounded and the sums below can be compared
  // exactly.
  const std::map<std::string_view, Rows> valuesOf = {
      {"Boolean", {"0", "1"}},
      {"Byte", {"3", "20", "255"}},
      {"Short", {"-300", "-2", "1000"}},
      {"UShort", {"3", "20", "65535"}},
      {"Medium", {"-70000", "-2", "1000"}},
      {"UMedium", {"3", "20", "16777215"}},
      {"Long", {"-2000000000", "-3", "20"}},
      {"ULong", {"3", "20", "4000000000"}},
      {"LLong", {"-5000000000", "-3", "20"}},
      {"ULLong", {"3", "20", "5000000000"}},
      {"Float", {"-20.5", "-3.25", "1.5"}},
      {"Double", {"-20.5", "-3.25", "1.5"}},
      {"String", {"20", "3", "a"}},
      {"VarChar", {"20", "3", "a"}},
      {"Text", {"20", "3", "a"}},
      {"Date", {"12/31/1999", "01/02/2004"}},
      {"Time", {"01:59:00", "13:00:00"}},
      {"DateTime", {"12/31/1999 13:00:00", "01/02/2004 01:59:00"}},
      {"FixedBinary", {}},
      {"VarBinary", {}},
      {"BLOB", {}},
      {"Picture", {}},
      {"ObjectPtr", {}},
  };
  const host::Object database = NewDatabase();
  const auto run = [&](const std::string& sql) {
    database.Call("SqlExecute", sql);
    EXPECT_EQ(Error(database), "0 No error") << sql;
  };
  for (const FBL_ValueType& type : kValueTypes) {
    if (type.word.empty()) continue;
    const std::string word(type.word);
    // A type new in kValueTypes stops the test here until it has an entry.
    ASSERT_TRUE(valuesOf.contains(word)) << word << " needs values above";
    const Rows& values = valuesOf.at(word);
    // A pointer needs a target, so the table of Byte must have been made before. The length of 90
    // goes to all other types, even to numbers.
    const bool isPointer = type.code == kTypeObjectPtr;
    run("create table T" + word + " (v " + word + (isPointer ? " references TByte)" : "(90))"));
    // Stored backwards, so that "order by" has something to do.
    for (auto value = values.rbegin(); value != values.rend(); ++value) {
      run("insert into T" + word + " values ('" + *value + "')");
    }
    EXPECT_EQ(Select(database, "select v from T" + word + " order by v"), values) << word;
    if (values.empty()) continue;

    const std::string last = "'" + values.back() + "'";
    EXPECT_EQ(Select(database, "select v from T" + word + " where v = " + last),
              Rows{values.back()});
    run("alter table T" + word + " add shown VarChar(90) method (v)");
    EXPECT_EQ(Select(database, "select shown from T" + word + " order by v"), values) << word;
    const host::Object table = database.Call("BaseObject", "T" + word).AsObject();
    if (!IsTextType(type.code)) {
      const std::string method = "Create" + word + "Field";
      EXPECT_EQ(table.Call(method, "made", "v").AsObject().ClassName(), "Y" + word);
    }
    if (type.form != FBL_ValueForm::kNumber) continue;
    run("alter table T" + word + " add doubled Double method (v * 2)");
    // For Double this becomes -20.5 - 3.25 + 1.5 = -22.25, and the doubled field has to give
    // -44.5.
    double sum = 0;
    for (const std::string& value : values) sum += std::atof(value.c_str());
    const auto compute = [&](const std::string& item) {
      return std::atof(Select(database, "select " + item + " from T" + word)[0].c_str());
    };
    EXPECT_EQ(compute("Sum(v)"), sum) << word;
    EXPECT_EQ(compute("Sum(doubled)"), 2 * sum) << word;
  }

  database.Call("Dump", File("dump.xml"), 2);
  const host::Object copy = host.New("YDataBase");
  copy.Call("LoadDump", File("dump.xml"), File("copy.ydb"), 2);
  EXPECT_EQ(Error(copy), "0 No error");
  for (const FBL_ValueType& type : kValueTypes) {
    if (type.word.empty()) continue;
    const std::string word(type.word);
    // Without "order by" the copy gives its records as they were inserted, the reverse of the
    // table above.
    const Rows stored(valuesOf.at(word).rbegin(), valuesOf.at(word).rend());
    const std::string select = "select v from T" + word;
    {
      const host::Object cursor = copy.Call("SqlSelect", select).AsObject();
      EXPECT_EQ(cursor.Call(word + "Field", 1).AsObject().ClassName(), "Y" + word);
      EXPECT_EQ(Read(cursor), stored) << word;
    }
    if (stored.empty()) continue;
    const host::Object table = copy.Call("BaseObject", "T" + word).AsObject();
    // First to VarChar and then back, so the values pass through text and must come out unchanged.
    for (const int other : {kTypeVarChar, type.code}) {
      table.Call("ChangeType", table.Call("Field", "v"), other, 90);
      EXPECT_EQ(Select(copy, select), stored) << word << " as type " << other;
    }
  }
}

TEST_F(FieldsTest, NumbersAreCutToTheirWidth) {
  struct Case {
    const char* className;
    int type;
    int written;
    int read;
    const char* text;
  };
  // Numbers keep the low bits that fit: 300 - 256 = 44 in a byte, 40000 - 65536 = -25536 in a
  // Short, and 8388608, 2 to the 23rd, turns negative in the 24 bits of a Medium. Value passes 32
  // bits: the -1 for YULLong is widened with zeros, so its text is 4294967295.
  const Case cases[] = {
      {"YByte", 3, 300, 44, "44"},
      {"YByte", 3, -1, 255, "255"},
      {"YShort", 4, 40000, -25536, "-25536"},
      {"YUShort", 5, -1, 65535, "65535"},
      {"YMedium", 22, 8388608, -8388608, "-8388608"},
      {"YUMedium", 23, -1, 16777215, "16777215"},
      {"YLong", 6, -7, -7, "-7"},
      {"YULong", 7, -1, -1, "4294967295"},
      {"YLLong", 27, -5, -5, "-5"},
      {"YULLong", 28, -1, -1, "4294967295"},
  };
  const Declared declared = Declare();
  std::vector<host::Object> fields;
  for (const Case& one : cases) {
    // The names run from f0 to f9, since some classes come twice and names must differ.
    fields.push_back(host.New(one.className, "f" + std::to_string(fields.size())));
    EXPECT_EQ(fields.back().Get("Type").AsInteger(), one.type);
  }
  const host::Object single = host.New("YFloat", "single");
  const host::Object number = host.New("YDouble", "number", 4);  // Nullable
  number.Set("Value", 1.5);
  EXPECT_EQ(number.Get("Value").AsDouble(), 0);  // there is no record to hold it yet
  Create(declared);
  for (std::size_t i = 0; i < fields.size(); ++i) fields[i].Set("Value", cases[i].written);
  single.Set("Value", 0.25);
  number.Set("Value", 1e300);
  Store(declared);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    EXPECT_EQ(fields[i].Get("Value").AsInteger(), cases[i].read) << cases[i].className;
    EXPECT_EQ(fields[i].Call("GetString").AsString(), cases[i].text) << cases[i].className;
  }
  EXPECT_EQ(single.Get("Value").AsDouble(), 0.25);
  EXPECT_EQ(number.Get("Value").AsDouble(), 1e300);

  // This is the YLLong. 4294967303 is 2 to the 32nd plus 7, and Value gives the low 32 bits.
  fields[8].Call("SetString", "4294967303");
  EXPECT_EQ(fields[8].Get("Value").AsInteger(), 7);
  // NULL reads as 0 and as an empty text, so only IsNull tells it from the 0 stored next.
  number.Call("SetBlank");
  EXPECT_TRUE(number.Get("IsNull").AsBoolean());
  EXPECT_EQ(number.Get("Value").AsDouble(), 0);
  EXPECT_EQ(number.Call("GetString").AsString(), "");
  number.Set("Value", 0.0);
  EXPECT_FALSE(number.Get("IsNull").AsBoolean());

  declared.database.Call("Close");
  // After Close the object is there but has no value: setting it is ignored and reading gives 0.
  fields[6].Set("Value", 3);
  EXPECT_EQ(fields[6].Get("Value").AsInteger(), 0);
}

TEST_F(FieldsTest, WhatEveryFieldTells) {
  const Declared declared = Declare();
  const host::Object a = host.New("YLong", "a", 1 | 4 | 32);
  const host::Object doubled = host.New("YLong", "doubled");
  doubled.Call("SetMethod", "a * 2");
  EXPECT_TRUE(a.Get("Indexed").AsBoolean());
  EXPECT_TRUE(a.Get("Nullable").AsBoolean());
  EXPECT_FALSE(a.Get("Unique").AsBoolean());
  // Case doesn't make names different, so "A" meets a, and "recid" the RecID that the table has by
  // itself. A refused field stays without a name.
  for (const char* const taken : {"A", "recid"}) {
    const host::Object second = host.New("YString", taken, 10);
    EXPECT_EQ(Error(declared), 346);
    EXPECT_EQ(second.Get("Name").AsString(), "");
  }
  Create(declared);
  EXPECT_EQ(declared.table.Get("FieldCount").AsInteger(), 2);
  EXPECT_EQ(a.Get("BaseObject").AsObject().Get(), declared.table.Get());
  // The same object comes back, not another one for the same field.
  EXPECT_EQ(declared.table.Call("Field", "a").AsObject().Get(), a.Get());

  EXPECT_TRUE(doubled.Get("IsMethod").AsBoolean());
  EXPECT_EQ(doubled.Call("GetMethod").AsString(), "a * 2");
  doubled.Call("SetMethod", "a * 3");
  EXPECT_EQ(Error(declared), 0);
  EXPECT_EQ(a.Call("GetMethod").AsString(), "");
  EXPECT_EQ(Error(declared), 347);
  declared.table.Get("RecordCount");  // clears the error
  a.Call("SetMethod", "1");           // but it stores its values
  EXPECT_EQ(Error(declared), 347);
  EXPECT_FALSE(a.Get("IsMethod").AsBoolean());
  a.Call("SetString", "21");
  Store(declared);
  // The changed method counts: 21 * 3.
  EXPECT_EQ(doubled.Get("Value").AsInteger(), 63);
  EXPECT_EQ(a.Get("RecID").AsInteger(), 1);

  a.Set("Name", "doubled");
  EXPECT_EQ(Error(declared), 346);
  a.Set("Name", "A");
  EXPECT_EQ(a.Get("Name").AsString(), "A");
  a.Set("Indexed", false);
  EXPECT_FALSE(a.Get("Indexed").AsBoolean());

  const host::Object id = declared.table.Call("Field", "RecID").AsObject();
  EXPECT_EQ(id.ClassName(), "YULong");
  // The script still holds the object, which must answer as one without a field: an empty name,
  // zeros and no table.
  declared.table.Call("DeleteField", doubled);
  EXPECT_EQ(doubled.Get("Name").AsString(), "");
  EXPECT_EQ(doubled.Get("Type").AsInteger(), 0);
  EXPECT_EQ(doubled.Get("Value").AsInteger(), 0);
  doubled.Set("Value", 1);
  EXPECT_TRUE(doubled.Get("BaseObject").IsNil());
}

TEST_F(FieldsTest, MembersTraceThemselves) {
  const Declared declared = Declare();
  host.Call("YolvaneDebugON", 2);
  // Empties the trace, so that only the calls below are in it.
  host.TakeDebugOutput();
  const host::Object number = host.New("YUMedium", "n", 0);
  number.Get("Value");
  // "N" is taken by n, so this is refused. Nobody keeps the object, and it goes at once, which is
  // why its destructor is in the trace with the same error.
  host.New("YVarBinary", "N", 8);
  EXPECT_EQ(host.TakeDebugOutput(),
            "UMedium_Ctor2...done\nUMedium_GetValue...done\n"
            "VarBinary_Ctor...error  346\nField_Destructor...error  346\n");
  host.Call("YolvaneDebugOFF");
}

TEST_F(FieldsTest, EncryptedValuesNeedTheirKey) {
  const Declared declared = Declare();
  const host::Object text = host.New("YString", "s", 20);
  Create(declared);
  text.Call("SetEncryption", "key");
  EXPECT_EQ(Error(declared), 326);  // it isn't encrypted yet
  // ChangeEncryption takes the present key and then the new one. It is the call that turns
  // encryption on; SetEncryption alone can't.
  text.Call("ChangeEncryption", "", "key");
  EXPECT_EQ(Error(declared), 0);
  EXPECT_TRUE(text.Get("Encrypted").AsBoolean());
  text.Set("Value", "secret");
  Store(declared);
  text.Call("ChangeEncryption", "wrong", "new");
  EXPECT_EQ(Error(declared), 326);
  text.Call("ChangeEncryption", "key", "new");
  EXPECT_EQ(Error(declared), 0);
  EXPECT_TRUE(declared.table.Call("FirstRecord").AsBoolean());
  EXPECT_EQ(text.Get("Value").AsString(), "secret");

  const host::Object length =
      declared.table.Call("CreateLongField", "length", "LENGTH(s)").AsObject();
  length.Call("ChangeEncryption", "", "key");
  EXPECT_EQ(Error(declared), 342);  // nothing of it is stored
  Store(declared);                  // and the table can be changed as before
  EXPECT_EQ(Error(declared), 0);
}

TEST_F(FieldsTest, BooleansMoveAsAColumn) {
  const Declared declared = Declare();
  const host::Object flag = host.New("YBoolean", "flag");
  EXPECT_TRUE(flag.Call("GetColumn").IsNil());
  Create(declared);
  EXPECT_EQ(flag.Call("GetColumn").AsObject().Bytes().size(), 0u);
  for (int record = 1; record <= 25; ++record) {
    flag.Set("Value", record % 3 == 0);
    Store(declared);
    EXPECT_EQ(flag.Get("Value").AsBoolean(), record % 3 == 0);
    // The column grows in steps of four bytes: 4 for 24 records, 8 once there are 25.
    if (record == 24) {
      EXPECT_EQ(flag.Call("GetColumn").AsObject().Bytes().size(), 4u);
    }
  }
  EXPECT_TRUE(declared.table.Call("GoToRecID", 3).AsBoolean());
  EXPECT_TRUE(declared.table.Call("DeleteRecord").AsBoolean());
  const host::Object column = flag.Call("GetColumn").AsObject();
  ASSERT_EQ(column.Bytes().size(), 8u);
  // Each record has a bit, and record 1 the lowest of byte 0. Records 3 and 6 gave 0x24, and
  // without the deleted 3 it is 0x20. Records 9, 12 and 15 give 0x49 in byte 1.
  EXPECT_EQ(column.Bytes()[0], 0x20);
  EXPECT_EQ(column.Bytes()[1], 0x49);

  const host::Object block = host.New("MemoryBlock", 1);
  block.Bytes()[0] = 0x83;
  // A block shorter than the column changes only the bytes it has, and nil changes nothing.
  flag.Call("SetColumn", block);
  flag.Call("SetColumn", nullptr);
  const host::Object changed = flag.Call("GetColumn").AsObject();
  EXPECT_EQ(changed.Bytes()[0], 0x83);
  EXPECT_EQ(changed.Bytes()[1], 0x49);
}

TEST_F(FieldsTest, DatesAndTimesByTheirParts) {
  const Declared declared = Declare();
  const host::Object date = host.New("YDate", "d", 4);
  const host::Object time = host.New("YTime", "t");
  const host::Object both = host.New("YDateTime", "dt");
  const host::Object later = host.New("YDateTime", "later");
  later.Call("SetMethod", "dt");
  Create(declared);
  date.Call("Set", 2003, 7, 15);
  time.Call("Set", 13, 45, 30);
  // Time and date are set apart, so each call has to leave the other half alone.
  both.Call("SetTime", 13, 45, 30);
  both.Call("SetDate", 2003, 7, 15);
  Store(declared);
  const auto get = [](const host::Object& field, std::initializer_list<const char*> parts) {
    std::vector<int> values;
    for (const char* const part : parts) values.push_back(field.Get(part).AsInteger());
    return values;
  };
  EXPECT_EQ(get(date, {"Year", "Month", "Day"}), (std::vector{2003, 7, 15}));
  EXPECT_EQ(get(time, {"Hour", "Minute", "Second"}), (std::vector{13, 45, 30}));
  // later computes its value from both, and its parts must be readable, too.
  for (const host::Object& field : {both, later}) {
    EXPECT_EQ(get(field, {"Year", "Month", "Day", "Hour", "Minute", "Second"}),
              (std::vector{2003, 7, 15, 13, 45, 30}));
  }

  struct Case {
    const char* part;
    int written;
    int read;
  };
  // Each part keeps the bits it has room for: 4 for the month (16 becomes 0, -1 becomes 15), 5 for
  // the day, 6 for minutes and seconds. The year has 23 with a sign, so 1 << 22 turns negative and
  // (1 << 23) + 5 leaves 5. The hour is cut to 16: 70000 - 65536 = 4464. Nothing is checked
  // against the calendar, as month 13 shows.
  for (const Case& one :
       {Case{"Month", 13, 13}, Case{"Month", 16, 0}, Case{"Month", -1, 15}, Case{"Day", 32, 0},
        Case{"Year", -1, -1}, Case{"Year", 1 << 22, -1 << 22}, Case{"Year", (1 << 23) + 5, 5},
        Case{"Hour", 70000, 4464}, Case{"Minute", 64, 0}, Case{"Second", -1, 63}}) {
    both.Set(one.part, one.written);
    EXPECT_EQ(both.Get(one.part).AsInteger(), one.read) << one.part << " " << one.written;
  }
  date.Call("SetBlank");
  // Setting one part ends NULL, and the others are 0.
  date.Set("Year", 1999);
  EXPECT_FALSE(date.Get("IsNull").AsBoolean());
  EXPECT_EQ(get(date, {"Year", "Month", "Day"}), (std::vector{1999, 0, 0}));
}

TEST_F(FieldsTest, TextsAndBytesOfABoundedLength) {
  const Declared declared = Declare();
  const host::Object tooLong = host.New("YVarChar", "tooLong", 65536);
  EXPECT_EQ(Error(declared), 627);
  EXPECT_EQ(tooLong.Get("MaxLength").AsInteger(), 0);
  const host::Object text = host.New("YString", "s", 5, "English", 4);
  const host::Object words = host.New("YVarChar", "v", 40, "", 9);
  const host::Object fixed = host.New("YFixedBinary", "fb", 20);
  const host::Object bytes = host.New("YVarBinary", "vb", 504);
  EXPECT_TRUE(words.Get("Indexed").AsBoolean() && words.Get("IndexByWords").AsBoolean());
  EXPECT_EQ(text.Get("MaxLength").AsInteger(), 5);
  text.Set("Value", "lost");
  EXPECT_EQ(text.Get("Value").AsString(), "");
  Create(declared);

  text.Set("Value", "abcdefgh");
  // A VarChar ends at the zero byte, while the binary field below keeps it.
  words.Set("Value", "two words\0 and more"s);
  fixed.Set("Value", "a\0b"s);
  // Cut to 16 bits, this length would be 1. That 504 bytes come back shows that the limit is
  // applied to the full length.
  bytes.Set("Value", std::string(65537, 'x'));
  Store(declared);
  EXPECT_EQ(text.Get("Value").AsString(), "abcde");
  EXPECT_EQ(text.Get("Language").AsString(), "English");
  EXPECT_EQ(words.Get("Value").AsString(), "two words");
  EXPECT_EQ(fixed.Call("GetString").AsString(), "a\0b"s);
  EXPECT_EQ(bytes.Get("Value").AsString(), std::string(504, 'x'));

  words.Call("WriteRawData", "\0raw"s + std::string(70000, 'r'));
  // Raw data may hold zero bytes, and 4 + 34 = 38 bytes of it fit, two less than the maximum of
  // 40.
  EXPECT_EQ(words.Call("ReadRawData").AsString(), "\0raw"s + std::string(34, 'r'));
  words.Set("Language", "no such language");
  EXPECT_EQ(words.Get("Language").AsString(), "ASCII");
  // 0 and 65536 lie just outside the range, and a refused length leaves the old one.
  for (const int length : {0, -1, 65536}) {
    text.Set("MaxLength", length);
    EXPECT_EQ(Error(declared), 627);
    EXPECT_EQ(text.Get("MaxLength").AsInteger(), 5);
  }
  text.Set("MaxLength", 3);
  bytes.Set("MaxLength", 1000);
  EXPECT_EQ(Error(declared), 0);
  // Loaded again, the stored "abcde" turns out to be cut to the new length.
  EXPECT_TRUE(declared.table.Call("FirstRecord").AsBoolean());
  EXPECT_EQ(text.Get("Value").AsString(), "abc");
  text.Set("MaxLength", 1);
  text.Call("WriteRawData", "raw");
  EXPECT_EQ(text.Call("ReadRawData").AsString(), "");
  text.Call("SetBlank");
  EXPECT_EQ(text.Get("Value").AsString(), "");
  bytes.Call("SetBlank");
  EXPECT_EQ(bytes.Get("Value").AsString(), "");
}

TEST_F(FieldsTest, ValuesOfAnyLength) {
  const Declared declared = Declare();
  const host::Object blob = host.New("YBLOB", "b", 64);
  const host::Object text = host.New("YText", "t", 1024, "English", 0x0B);
  EXPECT_TRUE(text.Get("IndexByWords").AsBoolean());
  EXPECT_FALSE(text.Get("Indexed").AsBoolean());
  Create(declared);
  EXPECT_EQ(blob.Get("SegmentSize").AsInteger(), 128);

  // Longer than one segment, and only the last byte isn't zero, so a read that stops at a zero
  // byte or loses the end is noticed.
  std::string data(1000, '\0');
  data[999] = 'z';
  blob.Call("WriteRawData", data);
  text.Set("Value", "a longer text");
  Store(declared);
  EXPECT_EQ(blob.Call("GetDataSize").AsInteger(), 1000);
  EXPECT_EQ(blob.Call("ReadRawData").AsString(), data);
  EXPECT_EQ(text.Get("Value").AsString(), "a longer text");
  EXPECT_EQ(text.Call("GetString").AsString(), "a longer text");
  // The length comes first, then the offset, counted from 0.
  EXPECT_EQ(text.Call("ReadRawData", 6, 2).AsString(), "longer");

  // Offset 1000 is just behind the data, so writing there appends and makes 1003 bytes.
  blob.Call("WriteRawData", "end", 1000);
  EXPECT_EQ(blob.Call("ReadRawData", 4, 999).AsString(), "zend");
  EXPECT_EQ(blob.Call("ReadRawData", -1, 0).AsString(), "");
  declared.table.Get("RecordCount");  // clears the error
  // The first ends at 1004, one byte too far; the others start before the data or ask for far too
  // much. Each gives an empty text and error 38, which RecordCount clears for the next pass.
  for (const auto& [length, offset] : {std::pair{4, 1000}, {1, -1}, {0x7FFFFFFF, 0}}) {
    EXPECT_EQ(blob.Call("ReadRawData", length, offset).AsString(), "");
    EXPECT_EQ(Error(declared), 38);
    declared.table.Get("RecordCount");
  }
  // This would leave a gap behind the 1003 bytes, so it is refused, and the size below is
  // unchanged.
  blob.Call("WriteRawData", "x", 2000);
  EXPECT_EQ(Error(declared), 38);
  blob.Set("Compressed", true);
  EXPECT_EQ(Error(declared), 0);
  // The size counts the bytes before compression.
  EXPECT_EQ(blob.Call("GetDataSize").AsInteger(), 1003);
  blob.Call("DeleteData");
  declared.table.Call("UpdateRecord");
  EXPECT_EQ(blob.Call("GetDataSize").AsInteger(), 0);
  // With no data at all, asking for 4 bytes is no error.
  EXPECT_EQ(blob.Call("ReadRawData", 4, 0).AsString(), "");
  EXPECT_EQ(Error(declared), 0);
  text.Set("Value", "");
  EXPECT_EQ(text.Get("Value").AsString(), "");
}

TEST_F(FieldsTest, Pictures) {
  const Declared declared = Declare();
  const host::Object field = host.New("YPicture", "p", 1024);
  Create(declared);
  EXPECT_TRUE(field.Call("GetPicture").IsNil());
  EXPECT_EQ(field.Call("GetJPG").AsString(), "");

  const host::Object picture = host.New("Picture", 16, 8);
  // The bytes are a bitmap header of 40 bytes with the pixels behind it. The width is at 4, the
  // height at 8 and the bits per pixel at 14.
  std::fill(picture.Bytes().begin() + 40, picture.Bytes().end(), 0xC0);
  field.Call("SetPicture", picture, 150);
  EXPECT_EQ(Error(declared), 0);
  Store(declared);
  const host::Object read = field.Call("GetPicture").AsObject();
  ASSERT_FALSE(read.IsNil());
  EXPECT_EQ(read.Bytes()[4], 16);
  EXPECT_EQ(read.Bytes()[8], 8);
  // The tolerance leaves room for lossy compression.
  EXPECT_NEAR(read.Bytes()[60], 0xC0, 2);
  const int fineSize = field.Call("GetDataSize").AsInteger();
  field.Call("SetPicture", picture);
  EXPECT_LE(field.Call("GetDataSize").AsInteger(), fineSize);

  const int size = field.Call("GetDataSize").AsInteger();
  picture.Bytes()[14] = 5;  // bits per pixel that no bitmap has
  field.Call("SetPicture", picture);
  // A refused picture leaves the stored one as it was.
  EXPECT_EQ(Error(declared), 628);
  EXPECT_EQ(field.Call("GetDataSize").AsInteger(), size);
  picture.Bytes()[14] = 24;

  const std::string jpeg = "\xFF\xD8" + std::string(4998, 'j');
  field.Call("PutJPG", jpeg);
  // The 2 + 4998 bytes of the JPEG and 18 more that are kept with them.
  EXPECT_EQ(field.Call("GetDataSize").AsInteger(), 5018);
  EXPECT_EQ(field.Call("GetJPG").AsString(), jpeg);
  // Longer than those 18 bytes, but neither way of reading may take it for a picture.
  field.Call("WriteRawData", "no picture at all, but long enough");
  EXPECT_EQ(field.Call("GetJPG").AsString(), "");
  EXPECT_TRUE(field.Call("GetPicture").IsNil());
}

TEST_F(FieldsTest, PointersFollowTheirTarget) {
  const host::Object database = host.New("YDataBase");
  const host::Object people = host.New("YBaseObject", "Person");
  const host::Object key = host.New("YLong", "id");
  const host::Object books = host.New("YBaseObject", "Book");
  const host::Object writerKey = host.New("YLong", "writer_id");
  // The pointer joins Book, the table made last, and leads to people. 258 is 256 + 2, and the 2
  // comes back as DeletionControl.
  const host::Object writer = host.New("YObjectPtr", "writer", people, 258);
  EXPECT_EQ(writer.Get("DeletionControl").AsInteger(), 2);
  EXPECT_TRUE(writer.Get("Indexed").AsBoolean());
  ASSERT_TRUE(database.Call("Create", File("test.ydb"), 4, 4096).AsBoolean());
  for (const int id : {10, 20}) {
    key.Set("Value", id);
    people.Call("AddRecord");
  }
  writerKey.Set("Value", 20);
  books.Call("AddRecord");
  writer.Call("ConvertFromRDB", nullptr, writerKey);
  // The pointer gets the record whose id equals writer_id: 20 belongs to the second person, so
  // Value is 2. The call before, without a key field, must do no harm.
  writer.Call("ConvertFromRDB", key, writerKey);
  EXPECT_TRUE(books.Call("FirstRecord").AsBoolean());
  EXPECT_EQ(writer.Get("Value").AsInteger(), 2);
  EXPECT_TRUE(people.Call("LastRecord").AsBoolean());
  EXPECT_FALSE(people.Call("DeleteRecord").AsBoolean());  // a book points there
  writer.Set("DeletionControl", 0);
  EXPECT_EQ(writer.Get("Target").AsObject().Get(), people.Get());

  // The pointers led to people, so a new target resets them: Value is 0 below.
  writer.Call("SetTarget", books, 0);
  database.Call("Close");
  ASSERT_TRUE(database.Call("Open", File("test.ydb")).AsBoolean());
  // After reopening, the stored target must lead to the same script object.
  EXPECT_EQ(writer.Get("PointedObject").AsObject().Get(), books.Get());
  EXPECT_TRUE(books.Call("FirstRecord").AsBoolean());
  EXPECT_EQ(writer.Get("Value").AsInteger(), 0);
  writer.Set("Target", nullptr);
  EXPECT_TRUE(writer.Get("Target").IsNil());
}

// Fields are bound by their names alone.
TEST_F(FieldsTest, AnotherKindThanTheStoredOneHasNoValue) {
  {
    // These objects go at the end of the block, so the file is opened below with new ones only.
    const Declared declared = Declare();
    const host::Object small = host.New("YShort", "x");
    const host::Object text = host.New("YString", "s", 10);
    Create(declared);
    small.Set("Value", 7);
    text.Set("Value", "text");
    Store(declared);
    declared.database.Call("Close");
  }
  const Declared declared = Declare();
  const host::Object number = host.New("YDouble", "x");
  const host::Object text = host.New("YVarChar", "s", 99);
  ASSERT_TRUE(declared.database.Call("Open", File("test.ydb")).AsBoolean());
  EXPECT_TRUE(declared.table.Call("FirstRecord").AsBoolean());
  number.Set("Value", 1e300);
  // A YDouble can't use a stored Short: setting it was ignored and Value is 0, while GetString
  // goes by what is stored. The two text kinds do fit each other.
  EXPECT_EQ(number.Get("Value").AsDouble(), 0);
  EXPECT_EQ(number.Call("GetString").AsString(), "7");
  EXPECT_EQ(text.Get("Value").AsString(), "text");
}

// Columns have fields of their own, and outlive neither their cursor nor their table.
TEST_F(FieldsTest, ObjectsGoInAnyOrder) {
  // Not const, since the test lets go of the objects one by one.
  Declared declared = Declare();
  host::Object field = host.New("YLong", "a");
  host::Object second = host.New("YObjectPtr", "p", declared.table, 0);
  Create(declared);
  Store(declared);
  host::Object cursor = declared.database.Call("SqlSelect", "select a, p from T").AsObject();
  const host::Object column = cursor.Call("Field", 2).AsObject();
  const host::Object late = host.New("YLong", "late");  // the query ended the declaration
  EXPECT_EQ(Error(declared), 303);
  EXPECT_EQ(late.Get("Name").AsString(), "");
  EXPECT_EQ(column.ClassName(), "YObjectPtr");
  EXPECT_EQ(column.Get("Target").AsObject().Get(), declared.table.Get());
  cursor = {};
  // The column outlives its cursor as an object only, without type or target.
  EXPECT_EQ(column.Get("Type").AsInteger(), 0);
  EXPECT_TRUE(column.Get("Target").IsNil());
  declared.table = {};
  // The table is still there for its fields, though the script has let go of it.
  EXPECT_FALSE(field.Get("BaseObject").IsNil());
  declared.database = {};
  EXPECT_EQ(field.Get("Name").AsString(), "");
  field = {};
  // Everything behind this field is gone, and setting it must do nothing.
  second.Set("Value", 1);
}

}  // namespace
