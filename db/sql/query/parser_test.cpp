/*
 * Checks ParseSelect by comparing lines of text. The fixture makes four tables, and Parse turns
 * each statement into one line through Writer, or a parser error into its code, so that good and
 * bad input fit into the same lists of cases. Three tests go through such lists, for the clauses,
 * the conditions and the joins. The last one feeds long, deeply nested and damaged texts, where
 * mainly the end of the parsing matters.
 */
#include "db/sql/query/parser.h"

#include "db/kernel/object/object_test_support.h"
#include "db/sql/formula/formulas.h"

namespace {

// Statements as text, to compare them: the tables with their names, the columns, and what there is
// of the rest. Fields stand behind the number of their FROM entry.
class Writer {
 public:
  // Keeps a reference only, so the statement must outlive the writer.
  explicit Writer(const SQL_Statement& statement) : mStatement(statement) {}

  std::string Write() const {
    std::string text;
    for (const OBL_Alias& entry : mStatement.objects) {
      text += std::string(text.empty() ? "" : ",") + entry.object->GetName().CString();
      // A name is added only where it differs from the table's own: "t x" gives "t=x", a plain "t"
      // stays "t".
      if (!(entry.name == entry.object->GetName())) text += std::string("=") + entry.name.CString();
    }
    if (mStatement.isFromDistinct) text += " once";
    text += mStatement.isDistinct ? " | distinct" : " |";
    for (const SQL_SelectExpr& item : mStatement.select) text += " " + Column(item);
    for (const SQL_LInfo& link : mStatement.links) text += " | " + Link(link);
    if (mStatement.where) text += " | " + Where(*mStatement.where);
    if (!mStatement.groupBy.empty()) text += " | group";
    for (const SQL_EntryField& field : mStatement.groupBy) text += " " + Field(field);
    if (!mStatement.orderBy.empty()) text += " | order";
    for (const SQL_OrderKey& key : mStatement.orderBy) {
      // Column numbers count from 1, and 0 stands for a key that isn't among the selected columns.
      // With "SELECT b,a", the key "2 DESC" becomes "2-:0.A" and the unselected c becomes "0:0.C".
      text += " " + std::to_string(key.column) + (key.isAscending ? "" : "-");
      // A key that names the column of a Count(*) has no field, as "4" in the cases below.
      if (key.field) text += ":" + Field(key);
    }
    return text;
  }

 private:
  static std::string Field(const SQL_EntryField& field) {
    return std::to_string(field.entry) + "." + field.field->GetName().CString();
  }

  static std::string Column(const SQL_SelectExpr& item) {
    // Indexed by the kind of the column, so the order must follow that of the enumeration. The
    // first name is never used, because plain fields return earlier.
    constexpr const char* kNames[] = {"", "count", "count", "sum", "avg", "min", "max"};
    // Must come before any call of Field, which follows the field pointer: a Count(*) has none.
    if (item.kind == SQL_SelectExpr::kCountAll) return "count(*)";
    if (item.kind == SQL_SelectExpr::kField) return Field(item);
    return std::string(kNames[item.kind]) + (item.isDistinct ? "(once " : "(") + Field(item) + ")";
  }

  static std::string Link(const SQL_LInfo& link) {
    // Indexed by the kind of the link: inner, left, right and full, written as in the statements.
    constexpr const char* kSigns[] = {"=", "*=", "=*", "*=*"};
    std::string name = link.link->GetLinkName().CString();
    // The apostrophe tells that the left table is on branch 2 of the link. For the pointer
    // emp.unit, "emp, u" gives "0=1 by unit" and "u, emp" gives "0=1 by unit'".
    if (link.leftBranch == 2) name += "'";
    // Links made for the statement itself are shown without a name; a name marks a link that the
    // database already had.
    return std::to_string(link.left) + kSigns[link.kind] + std::to_string(link.right) +
           (link.owned ? "" : " by " + name);
  }

  // Writes the tree from the top down, with the operands of one AND or OR in a single list. Nested
  // parentheses in the result therefore show real changes between the two, not those typed in the
  // text.
  static std::string Where(const SQL_Where& node) {
    if (node.kind != SQL_Where::kComparison) {
      std::string text = node.kind == SQL_Where::kAnd ? "and(" : "or(";
      for (const SQL_Where& operand : node.operands) {
        text += (text.back() == '(' ? "" : ", ") + Where(operand);
      }
      return text + ")";
    }
    // Indexed by the operator. The "?" at 0 is for a comparison whose sign wasn't understood; the
    // empty texts only fill the places of operators that no case here expects.
    constexpr const char* kSigns[] = {"?",  "",   "",   "",     "",      "=",    "<",       ">",
                                      "<=", ">=", "<>", "like", "regex", "null", "notnull", "left"};
    const SQL_Condition& condition = node.condition;
    std::string text = condition.negated ? "not " : "";
    // The condition knows its field but not the FROM entry, which the node holds.
    text += Field({condition.field, node.entry}) + " " + kSigns[condition.op];
    // The number belongs to the operator: LEFT(b, 3) gives "left3", while LIKE gives "like1" and,
    // with NO_CASE, "like".
    if (condition.flag != 0) text += std::to_string(condition.flag);
    return condition.value.IsEmpty() ? text : text + " " + condition.value.CString();
  }

  const SQL_Statement& mStatement;
};

class ParserTest : public ObjectTest {
 protected:
  ParserTest() {
    InitFormulas();
    // The expected texts call the fields made from the list of types A, B and C, in this order.
    Create("t", {kTypeLong, kTypeString, kTypeVarChar});
    Object& u = Create("u", {kTypeLong, kTypeString});
    OBL_BaseObject::FieldSettings settings;
    // Makes "next" a calculated field, which "**" selects and "*" leaves out.
    settings.methodText = "a + 1";
    u.CreateField("next", kTypeLong, settings);
    // Has the name of a function, to see that "u.count" is still read as a field.
    u.CreateField("count", kTypeLong, {});
    // Drops the method text, or the pointers below would get it as well.
    settings = {};
    settings.target = &u;
    Object& emp = Create("emp", {kTypeString});
    emp.CreateField("unit", kTypeObjectPtr, settings);
    // A pointer to its own table, so that two entries of emp can be linked with each other.
    settings.target = &emp;
    emp.CreateField("boss", kTypeObjectPtr, settings);
    // The table's name needs quotes or brackets, and its fields contain the word FROM, which must
    // not be taken for the clause.
    Object& details = Create("Order Details", {kTypeLong});
    details.CreateField("ValidFrom", kTypeDate, {});
    details.CreateField("From", kTypeDate, {});
  }

  std::string Parse(std::string_view text) {
    try {
      // The statement is a temporary that lives until the end of this expression, long enough for
      // the writer.
      return Writer(*ParseSelect(*database, text)).Write();
    } catch (const xOBL_ParserError& failure) {
      // Only parser errors become text. Any other exception leaves the function and fails the
      // test.
      return std::to_string(failure.GetCode());
    }
  }

  struct Case {
    const char* text;
    const char* expected;
  };
  void Check(const std::vector<Case>& cases) {
    for (const Case& item : cases) EXPECT_EQ(Parse(item.text), item.expected) << item.text;
  }
};

TEST_F(ParserTest, ReadsTheClauses) {
  // Commas between columns are optional, and text in front of SELECT is skipped even with an open
  // quote or bracket.
  Check({
      {"Here's [all: select a, B from T;", "t | 0.A 0.B"},
      {"\xEF\xBB\xBFselect a from t", "t | 0.A"},  // the first line of a file
      {"SELECT\r\na\r\nFROM\nt", "t | 0.A"},
      {"SELECT a b FROM t", "t | 0.A 0.B"},
      {"SELECT ALL a FROM DISTINCT t x", "t=x once | 0.A"},
      {"SELECT DISTINCT x.a FROM t x", "t=x | distinct 0.A"},
      {"SELECT [a] FROM 'order details'", "Order Details | 0.A"},
      {"SELECT [Order\nDetails].a FROM [Order\nDetails]", "Order Details | 0.A"},
      {"SELECT RecID FROM t", "t | 0.RecID"},
      {"SELECT u.count FROM u", "u | 0.count"},
      {"SELECT validfrom x.from FROM [Order Details] x", "Order Details=x | 0.ValidFrom 0.From"},
      // The stars: without and with calculated fields.
      {"SELECT * FROM u", "u | 0.A 0.B 0.count"},
      {"SELECT u.** FROM u", "u | 0.A 0.B 0.next 0.count"},
      {"SELECT *, y.*, ** FROM u x, u y WHERE x.a = y.a",
       "u=x,u=y | 0.A 0.B 0.count 1.A 1.B 1.count 1.A 1.B 1.count "
       "0.A 0.B 0.next 0.count 1.A 1.B 1.next 1.count | 0=1"},
      {"SELECT Count(*), sum(DISTINCT a), min(b) max(b) avg(a) count(b) FROM t",
       "t | count(*) sum(once 0.A) min(0.B) max(0.B) avg(0.A) count(0.B)"},
      {"SELECT a FROM t GROUP BY a, b c xyz ORDER BY a", "t | 0.A | group 0.A 0.B 0.C"},
      {"SELECT b,a FROM t GROUP BY a ORDER BY 2 DESC, c, b ASC",
       "t | 0.B 0.A | group 0.A | order 2-:0.A 0:0.C 1:0.B"},
      // Of a field's columns the plain one counts, of two tables' fields the right one.
      {"SELECT Sum(a), a, Max(b), Count(*) FROM t ORDER BY a, b, 4",
       "t | sum(0.A) 0.A max(0.B) count(*) | order 2:0.A 3:0.B 4"},
      {"SELECT x.a, y.a FROM t x, t y WHERE x.b = y.b ORDER BY y.a",
       "t=x,t=y | 0.A 1.A | 0=1 | order 2:1.A"},
      // Text in quotes is no clause.
      {"SELECT a FROM t WHERE b = ' FROM u '", "t | 0.A | 0.B =  FROM u "},
  });
  // 4294967297 is 2^32 + 1: cut to 32 bits it would be 1, a valid column, but it has to be
  // refused. A FROM counts only as a word of its own, so "datefrom t" has none.
  Check({
      {"", "600"},
      {"SELECT\ta FROM t", "600"},
      {"SELECT", "600"},
      {"SELECT a", "601"},
      {"SELECT a FROM", "602"},
      {"SELECT a FROM\tt WHERE b = 'from t'", "601"},
      {"SELECT a FROM none", "602"},
      {"SELECT * FROM t AS x", "602"},
      {"SELECT t.a FROM t x", "602"},
      {"SELECT a, datefrom t", "601"},
      {"SELECT a FROM t %", "602"},
      {"SELECT FROM t", "603"},
      {"SELECT a AS b FROM t", "603"},
      {"SELECT none FROM t", "603"},
      {"SELECT t.none FROM t", "603"},
      {"SELECT Sum(*) FROM t", "603"},
      {"SELECT Count(DISTINCT *) FROM t", "603"},
      {"SELECT Count a FROM t", "607"},
      {"SELECT Count(a FROM t", "608"},
      {"SELECT a FROM t ORDER BY none", "604"},
      {"SELECT a FROM t ORDER BY -1", "604"},
      {"SELECT a FROM t ORDER BY 0", "603"},
      {"SELECT a FROM t ORDER BY 2", "603"},
      {"SELECT a FROM t ORDER BY 4294967297", "603"},
      {"SELECT a FROM t ORDER BY a %", "603"},
      {"SELECT Sum(a) FROM t ORDER BY b", "603"},
      {"SELECT a FROM t GROUP BY a, @b", "603"},
  });
}

TEST_F(ParserTest, ReadsConditions) {
  // Cuts off the part that is the same for all conditions. An error code lacks this head and is
  // returned whole.
  const auto where = [this](const char* condition) {
    const std::string parsed = Parse(std::string("SELECT a FROM t WHERE ") + condition);
    const std::string head = "t | 0.A | ";
    return parsed.starts_with(head) ? parsed.substr(head.size()) : parsed;
  };
  // NOT is pushed down to the comparisons: AND and OR change places, "=" becomes "<>", and what
  // has no opposite sign gets the mark "not". Two of them cancel out. An unquoted word that is no
  // field serves as a text value, but one with a dot must name a table and its field.
  const Case cases[] = {
      {"a=1", "0.A = 1"},
      {"5 < a", "0.A < 5"},
      {"b = 'it\\'s\r\n\"so\"'", "0.B = it's\r\n\"so\""},
      {"b = word", "0.B = word"},
      {"a >= -1.5", "0.A >= -1.5"},
      {"a IS NULL OR b is not null", "or(0.A null, 0.B notnull)"},
      {"b LIKE 'a%' NO_CASE AND b LIKE 'b'", "and(0.B like a%, 0.B like1 b)"},
      {"b REGEX '^a'", "0.B regex1 ^a"},
      {"LEFT(b, 3) = 'abc'", "0.B left3 abc"},
      {"a = 1 AND b = 2 AND c = 3", "and(0.A = 1, 0.B = 2, 0.C = 3)"},
      {"a = 1 OR b = 2 AND c = 3 OR c = 4", "or(0.A = 1, and(0.B = 2, 0.C = 3), 0.C = 4)"},
      {"(a = 1 OR b = 2) AND c = 3", "and(or(0.A = 1, 0.B = 2), 0.C = 3)"},
      {"NOT a = 1 AND b <= 2", "and(0.A <> 1, 0.B <= 2)"},
      {"NOT (a = 1 OR b IS NULL AND NOT c > 2)", "and(0.A <> 1, or(not 0.B null, 0.C > 2))"},
      {"NOT NOT b LIKE 'x'", "0.B like1 x"},
      // These compare nothing, which is for those to say who look for the rows.
      {"a != 1", "0.A ? !"},
      {"NOT a 5", "not 0.A ? 5"},
      {"a *= 5", "0.A ? 5"},
      // What follows a complete condition is ignored.
      {"a = 1) OR b = 2", "0.A = 1"},
      {"a = 1; b = 2", "0.A = 1"},
      {"a = 1 x", "0.A = 1"},
      {"a = 1 % b = 2", "604"},

      {"", "616"},
      {"GROUP BY a", "616"},
      {"a", "616"},
      {"a =", "616"},
      {"a = ;", "616"},
      {"a = %", "616"},
      {"a < = 5", "616"},
      {"5 != a", "616"},
      {"a = 1 AND", "616"},
      {"a = 1 OR OR b = 2", "616"},
      {"a IN (1, 2)", "616"},
      {"a BETWEEN 1 AND 2", "616"},
      {"a NOT (b = 1)", "616"},
      {"a (b = 1)", "616"},
      {"none = 1 AND a = 2", "616"},
      {"b LIKE a", "616"},
      {"t.none = 1", "603"},
      {"b = t.none", "603"},
      {"b = file.txt", "602"},
      {"a IS 5", "606"},
      {"a IS NOT", "606"},
      {"LEFT b = 1", "607"},
      {"LEFT(none, 1) = 1", "603"},
      {"LEFT(b = 1)", "618"},
      {"LEFT(b, a) = 1", "612"},
      {"LEFT(b, 1 = 1", "608"},
      {"LEFT(b, 1) > 1", "616"},
      {"LEFT(b, 1) = a", "612"},
      {"(a = 1 b", "608"},
      {"(a = 1", "608"},
      {"()", "616"},
      {"NOT", "609"},
      {"a = 1 AND NOT AND b = 2", "609"},
  };
  for (const Case& item : cases) EXPECT_EQ(where(item.text), item.expected) << item.text;
}

TEST_F(ParserTest, JoinsTheTables) {
  // An equality between two tables leaves the condition and becomes a link; the rest stays. The
  // links must connect all entries without a second path: too few give 615, two between the same
  // pair 614. The four entries w to z have three links, enough by number, but two of them join w
  // and x, so 615.
  Check({
      {"SELECT t.a FROM t, u WHERE t.b = u.b AND t.a = 1", "t,u | 0.A | 0=1 | 0.A = 1"},
      {"SELECT t.a FROM t, u WHERE (u.b *= t.c)", "t,u | 0.A | 1*=0"},
      {"SELECT t.a FROM t, u WHERE t.a = 1 AND (t.b =* u.b AND u.a = 2)",
       "t,u | 0.A | 0=*1 | and(0.A = 1, 1.A = 2)"},
      // Pointers are links already; a statement without a link uses those that there are.
      {"SELECT emp.a FROM emp, u WHERE u.RecID *=* emp.unit", "emp,u | 0.A | 1*=*0 by unit'"},
      {"SELECT emp.a FROM emp, u", "emp,u | 0.A | 0=1 by unit"},
      {"SELECT emp.a FROM u, emp WHERE emp.a = 'x'", "u,emp | 1.A | 0=1 by unit' | 1.A = x"},
      {"SELECT e.a FROM emp e, emp m", "emp=e,emp=m | 0.A | 0=1 by boss"},
      {"SELECT e.a FROM emp e, emp m WHERE m.RecID = e.boss", "emp=e,emp=m | 0.A | 1=0 by boss'"},
      {"SELECT e.a FROM emp e, t, u WHERE t.b = u.b", "emp=e,t,u | 0.A | 1=2 | 0=2 by unit"},

      {"SELECT t.a FROM t, u", "615"},
      {"SELECT t.a FROM t, u, emp WHERE t.a = 1", "615"},
      {"SELECT t.a FROM t, u WHERE t.a = u.a AND t.b = u.b", "614"},
      {"SELECT w.a FROM t w, t x, t y, t z WHERE w.a = x.a AND w.b = x.b AND y.a = z.a", "615"},
      // A comparison of two fields must hold for every row.
      {"SELECT a FROM t WHERE b = c", "613"},
      {"SELECT t.a FROM t, u WHERE t.a < u.a", "613"},
      {"SELECT t.a FROM t, u WHERE t.a u.a", "613"},
      {"SELECT t.a FROM t, u WHERE t.a = u.b", "613"},
      {"SELECT emp.a FROM emp, t WHERE emp.unit = t.RecID", "613"},
      {"SELECT t.a FROM t, u WHERE t.a = u.a OR t.a = 1", "613"},
      {"SELECT t.a FROM t, u WHERE t.a = 1 OR t.b = 'x' AND t.a = u.a", "613"},
      {"SELECT t.a FROM t, u WHERE NOT t.a = u.a", "613"},
      {"SELECT t.a FROM t, u WHERE NOT (t.a = 1 AND (t.a = u.a))", "613"},
  });
}

// Whatever the text, there is a statement or one of the parser's errors.
TEST_F(ParserTest, EndsOnAnyText) {
  const std::string select = "SELECT a FROM t WHERE ";
  const auto repeat = [](std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
  };
  EXPECT_EQ(Parse(select + repeat("(", 200) + "a=1" + repeat(")", 200)), "t | 0.A | 0.A = 1");
  // If all the parentheses were read, the missing closing ones would give 608; 616 shows that the
  // parser gives up at some depth.
  EXPECT_EQ(Parse(select + repeat("(", 100000) + "a=1"), "616");
  // An even number of NOTs would cancel out to "0.A = 1", so the error here comes from the depth
  // too.
  EXPECT_EQ(Parse(select + repeat("NOT ", 100000) + "a=1"), "616");
  // A long row isn't nesting: 20001 comparisons stand side by side in one list.
  EXPECT_NE(Parse(select + repeat("a=1 AND ", 20000) + "a=1").find("and("), std::string::npos);
  // Each parenthesis is closed before the next opens, so the depth must go down again after each.
  EXPECT_NE(Parse(select + repeat("NOT(a=1)OR ", 20000) + "a=1").find("or("), std::string::npos);
  // 256 entries are still accepted as a number; the error is that nothing links them.
  EXPECT_EQ(Parse("SELECT t.a FROM " + repeat("t,", 256)), "615");
  EXPECT_EQ(Parse("SELECT t.a FROM " + repeat("t,", 100000)), "604");
  EXPECT_EQ(Parse("SELECT " + repeat("a,", 65536) + " FROM t"), "604");
  // The length includes the zero in the middle and the one that ends the literal. Reading stops at
  // the first, otherwise the WHERE would lack its condition.
  EXPECT_EQ(Parse(std::string_view("SELECT a FROM t\0 WHERE", 23)), "t | 0.A");

  const std::string whole =
      "SELECT DISTINCT x.a, Count(DISTINCT [b]) FROM t x, u WHERE (x.b *= u.b) AND NOT (x.a < 5 OR "
      "LEFT(x.b, 2) = 'a\\'b' AND u.a IS NOT NULL) AND x.b LIKE \"%\" NO_CASE GROUP BY x.a ORDER "
      "BY 1 DESC, x.a";
  // An error code has three characters, so more means a statement. Without this the loop could be
  // damaging a text that is refused anyway.
  ASSERT_GT(Parse(whole).size(), 3u);
  // The length is given because the text starts with a zero, where it would otherwise end.
  constexpr std::string_view kOdd("\0\n;%@[]'\"\\!(=.*-\x80", 17);
  for (size_t length = 0; length <= whole.size(); length += 3) {
    const std::string front = whole.substr(0, length);
    // The results aren't compared: the calls only have to return, with a statement or a code.
    Parse(front);
    for (const char character : kOdd) Parse(front + character + whole.substr(length));
  }
}

}  // namespace
