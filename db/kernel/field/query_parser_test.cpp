/*
 * Checks what queries find, and which errors they end in, on a numeric and a text field. Each test
 * fills a small table and runs a list of cases through Search, which sets the pending query and
 * turns the outcome into a short string to compare. Records are numbered from 1 in the order of
 * adding, so 25 means the second and the fifth value.
 */
#include "db/kernel/field/query_parser.h"

#include "db/kernel/field/field_search.h"
#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/string_field.h"

namespace {

// The records found as digits, "none" for no set, or the number of the error.
std::string Search(FBL_BaseField& field, const char* query) {
  field.SetPendingQuery(std::make_unique<FBL_String>(query));
  try {
    const auto found = SearchByPendingQuery(field);
    if (!found) return "none";
    std::string records;
    // 0 starts the walk and also ends it, as no record has that number. The digits can be told
    // apart only while the numbers stay below 10.
    for (RecID record = found->NextItem(0); record != 0; record = found->NextItem(record)) {
      records += std::to_string(record);
    }
    return records;
  } catch (const xFBL_Exception& error) {
    return std::to_string(error.GetCode());
  }
}

struct Case {
  const char* query;
  const char* found;
};

TEST(QueryParserTest, Numbers) {
  TestDataBase database;
  TestTable table(database);
  auto& field = table.Add<BF_LONG>("Number", kNullable);
  // Records 1 to 6, the fourth with NULL. The last one is deleted below, so a 6 in a result would
  // show that a search or NOT reached beyond the existing records.
  for (const char* value : std::initializer_list<const char*>{"1", "3", "5", nullptr, "9", "7"}) {
    field.SetBlank();
    if (value) field.SetFromText(value);
    table.AddRecord();
  }
  table.GoTo(6);
  table.DeleteRecord();
  for (const auto& [query, found] : std::initializer_list<Case>{
           {"", "none"},
           {" \t ", "none"},
           {"5", "3"},
           {"= 5", "3"},
           {"NOT 5", "1245"},
           {"not null", "1235"},
           {"NULL", "4"},
           {"= Null", "4"},
           {">3", "35"},
           {">=3", "235"},
           {"< 3", "1"},
           {"<=3", "12"},
           {"> 1 AND < 5 OR = 9", "25"},
           {"> 1 AND <= 5", "23"},
           {">= 1 < 5", "12"},
           {"= 9 OR > 1 AND < 5", "25"},
           {"= 9 OR = 5 AND = 5", "3"},
           {"= 5 AND > 3", "3"},
           {"5 OR", "1235"},
           {"> 5 7", "5"},
           {"5, 9", "3"},
           {"== 5", ""},
           {"== 5 OR 9", "5"},
           {"> 1 NULL", "4"},
           {"AND 5", "381"},
           {"> AND", "380"},
           {"=", "380"},
           {"==", "380"},
           {"NOT", "380"},
           {"<>5", "380"},
           {"> 5 AND 7", "382"},
           {"> 5 AND = 7", "382"},
       }) {
    EXPECT_EQ(Search(field, query), found) << query;
  }
}

TEST(QueryParserTest, Texts) {
  TestDataBase database;
  TestTable table(database);
  auto& field = table.Add<BF_STRING>("Text", 20, 0);
  // The empty text is record 5 and isn't NULL. The last text is a keyword, which a query finds by
  // quoting it.
  for (const char* value : {"abc", "abcd", "a b", "it's", "", "AND"}) {
    field.SetFromText(value);
    table.AddRecord();
  }
  // NOT abc leaves 2 to 6, of which abcd and a b begin with a: 23.
  for (const auto& [query, found] : std::initializer_list<Case>{
           {"abc", "12"},
           {"= abc", "1"},
           {"'a b'", "3"},
           {"a b", "123"},
           {"'it\\'s'", "4"},
           {"'it\\'s", "4"},
           {"= ''", "5"},
           {"'AND' or it", "46"},
           {"== ^a.*c", "12"},
           {"== ^A OR = abc", "16"},
           {"== 'a(b'", "305"},
           {"NOT abc AND a", "23"},
           {"> 'a b' AND < abcd", "1"},
       }) {
    EXPECT_EQ(Search(field, query), found) << query;
  }
}

}  // namespace
