/*
 * Turns the text of a SELECT into an SQL_Statement. The clauses aren't read in the order of the
 * text: FROM is parsed first, the lexer then learns the names of its tables' fields, goes back for
 * the select list and jumps forward again to WHERE and the clauses behind it. Each method starts
 * on the lexer's current token and leaves it where its caller goes on. After WHERE, the links
 * between the FROM entries are completed and checked. Errors go through the lexer's Fail, and the
 * code relies on it not to return.
 */
#include "db/sql/query/parser.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "db/kernel/base/decimal.h"
#include "db/kernel/object/object_database.h"
#include "db/sql/query/select_lexer.h"
#include "db/sql/query/where_parser.h"
#include "platform/ascii.h"

namespace {

using Token = SQL_Token;

// Of a statement. Every FROM entry takes a set of records, and all pairs of them are looked at for
// links; result columns are counted in 16 bits.
constexpr size_t kMaxEntries = 256;
constexpr size_t kMaxColumns = 0xFFFF;

// Reads the clauses. FROM comes first, since the others name its fields.
class SelectParser {
 public:
  SelectParser(OBL_DataBase& database, std::string_view text) : mDataBase(database), mLexer(text) {}

  std::unique_ptr<SQL_Statement> Parse();

 private:
  void ParseFrom();
  void ParseSelectList(const char* behindFrom);
  void ParseSelectItem();
  void ParseAggregate();
  void ParseGroupBy();
  void ParseOrderBy();
  void ParseOrderKey();

  void AddFields(u32 entry, OBL_BaseObject::FieldsWanted which);
  void AddFieldsOfAll(OBL_BaseObject::FieldsWanted which);
  u32 FindColumn(const SQL_EntryField& field) const;

  i32 FindLinkError() const;
  void CompleteLinks();
  bool IsUsed(const OBL_Link* link) const;

  OBL_DataBase& mDataBase;
  SQL_Lexer mLexer;
  std::unique_ptr<SQL_Statement> mStatement = std::make_unique<SQL_Statement>();
};

std::unique_ptr<SQL_Statement> SelectParser::Parse() {
  if (!mLexer.FindSelect()) mLexer.Fail(kErrorExpectedSelect);
  const char* const selectList = mLexer.GetPosition();
  if (!mLexer.FindFrom()) mLexer.Fail(kErrorExpectedFrom);
  const char* const from = mLexer.GetPosition();
  ParseFrom();
  // The start of the token that ended FROM, so that this token can be read a second time after the
  // select list.
  const char* const rest = mLexer.GetStart();
  // Has to come before the select list and WHERE, whose names are fields of these entries.
  mLexer.ResolveNames(mStatement->objects);
  mLexer.GoTo(selectList);
  ParseSelectList(from);

  mLexer.GoTo(rest);
  // If this isn't WHERE it remains the current token, and the checks for GROUP BY and ORDER BY
  // below look at it.
  if (mLexer.Next() == Token::kWhere) {
    mLexer.Next();
    mStatement->where = ParseWhere(mLexer, *mStatement);
  }
  CompleteLinks();
  // What isn't the next clause is ignored, with all that follows.
  if (mLexer.Get() == Token::kGroupBy) ParseGroupBy();
  if (mLexer.Get() == Token::kOrderBy) ParseOrderBy();
  // A member isn't moved by a plain return, and a unique_ptr can't be copied.
  return std::move(mStatement);
}

// ---- FROM [DISTINCT] table [alias] , ...

void SelectParser::ParseFrom() {
  SQL_ObjectsArray& objects = mStatement->objects;
  if (mLexer.Next() == Token::kDistinct) {
    mStatement->isFromDistinct = true;
    mLexer.Next();
  }
  // True right after a table's name, when a second text is its alias. In "Orders o, Items" the o
  // renames the first entry, and the comma makes Items a table again. A text behind an alias
  // starts a new entry even without a comma.
  bool mayHaveAlias = false;
  for (;; mLexer.Next()) {
    switch (mLexer.Get()) {
      case Token::kComma:
        mayHaveAlias = false;
        continue;
      case Token::kText:
        if (mayHaveAlias) {
          objects.back().name = mLexer.GetText();
        } else {
          OBL_BaseObject* const object = mDataBase.FindBaseObject(mLexer.GetText().CString());
          if (!object) mLexer.Fail(kErrorSqlTableNotFound);
          // Checked before the entry is added, so 256 entries are allowed and the next one fails.
          if (objects.size() == kMaxEntries) mLexer.Fail(kErrorSyntaxError);
          // The table's own name serves until an alias replaces it.
          objects.push_back({object, object->GetName()});
        }
        mayHaveAlias = !mayHaveAlias;
        continue;
      case Token::kEnd:
      case Token::kWhere:
      case Token::kGroupBy:
      case Token::kOrderBy:
        if (objects.empty()) mLexer.Fail(kErrorSqlTableNotFound);
        // The token that ends the clause is left for Parse, which takes its start.
        return;
      default:
        mLexer.Fail(kErrorSqlTableNotFound);
    }
  }
}

// ---- SELECT [DISTINCT | ALL] column , ...

void SelectParser::ParseSelectList(const char* behindFrom) {
  mStatement->isDistinct = mLexer.Next() == Token::kDistinct;
  if (mStatement->isDistinct || mLexer.Get() == Token::kAll) mLexer.Next();
  // The list ends at the very FROM that Parse has found, known by the position behind it.
  for (; mLexer.Get() != Token::kFrom || mLexer.GetPosition() != behindFrom; mLexer.Next()) {
    // Commas are just skipped; their number and place aren't checked.
    if (mLexer.Get() != Token::kComma) ParseSelectItem();
    // Looked at after each item, since one star can add the fields of all tables.
    if (mStatement->select.size() > kMaxColumns) mLexer.Fail(kErrorSyntaxError);
  }
  if (mStatement->select.empty()) mLexer.Fail(kErrorSqlFieldNotFound);
}

void SelectParser::ParseSelectItem() {
  switch (mLexer.Get()) {
    case Token::kField:
      mStatement->select.push_back({mLexer.GetField()});
      return;
    case Token::kStar:
      return AddFieldsOfAll(OBL_BaseObject::kStoredFields);
    case Token::kStarStar:
      return AddFieldsOfAll(OBL_BaseObject::kAllFields);
    case Token::kEntryStar:
      return AddFields(mLexer.GetField().entry, OBL_BaseObject::kStoredFields);
    case Token::kEntryStarStar:
      return AddFields(mLexer.GetField().entry, OBL_BaseObject::kAllFields);
    default:
      // What is no field and no star must be a function; anything else fails there.
      return ParseAggregate();
  }
}

void SelectParser::AddFields(u32 entry, OBL_BaseObject::FieldsWanted which) {
  for (FBL_BaseField* const field : mStatement->objects[entry].object->GetFields(which)) {
    mStatement->select.push_back({SQL_EntryField{field, entry}});
  }
}

void SelectParser::AddFieldsOfAll(OBL_BaseObject::FieldsWanted which) {
  for (u32 entry = 0; entry < mStatement->objects.size(); ++entry) AddFields(entry, which);
}

// COUNT(*), or a function of a field: SUM([DISTINCT] name). Ends on the closing bracket.
void SelectParser::ParseAggregate() {
  constexpr std::pair<Token, SQL_SelectExpr::Kind> kFunctions[] = {
      {Token::kCount, SQL_SelectExpr::kCount}, {Token::kSum, SQL_SelectExpr::kSum},
      {Token::kAvg, SQL_SelectExpr::kAvg},     {Token::kMin, SQL_SelectExpr::kMin},
      {Token::kMax, SQL_SelectExpr::kMax},
  };
  const auto function =
      std::find_if(std::begin(kFunctions), std::end(kFunctions),
                   [this](const auto& known) { return known.first == mLexer.Get(); });
  // Also the way out for whatever can't begin a column, hence the error about a field.
  if (function == std::end(kFunctions)) mLexer.Fail(kErrorSqlFieldNotFound);

  SQL_SelectExpr column;
  column.kind = function->second;
  mLexer.Next();
  mLexer.Expect(Token::kOpen, kErrorExpectedOpeningBracket);
  // Only COUNT takes a star. SUM(*) goes to the other branch and fails for want of a field.
  if (column.kind == SQL_SelectExpr::kCount && mLexer.Get() == Token::kStar) {
    column.kind = SQL_SelectExpr::kCountAll;
  } else {
    column.isDistinct = mLexer.Get() == Token::kDistinct;
    if (column.isDistinct) mLexer.Next();
    if (mLexer.Get() != Token::kField) mLexer.Fail(kErrorSqlFieldNotFound);
    // Sets just the field and its entry, and leaves the kind and isDistinct as they are.
    static_cast<SQL_EntryField&>(column) = mLexer.GetField();
  }
  if (mLexer.Next() != Token::kClose) mLexer.Fail(kErrorExpectedClosingBracket);
  mStatement->select.push_back(column);
  mStatement->hasAggregates = true;
}

// ---- GROUP BY field , ...

void SelectParser::ParseGroupBy() {
  // The token in front of the current one: GROUP BY itself at first, then a field or a comma.
  Token before;
  do {
    before = mLexer.Get();
    mLexer.Next();
    if (mLexer.Get() == Token::kField) mStatement->groupBy.push_back(mLexer.GetField());
  } while (mLexer.Get() == Token::kField || mLexer.Get() == Token::kComma);
  // A kForeign token is an error only where a field was due, after GROUP BY or a comma. Behind a
  // field it ends the list, and as it isn't ORDER BY, Parse ignores it and the rest.
  if (mLexer.Get() == Token::kForeign && before != Token::kField) {
    mLexer.Fail(kErrorSqlFieldNotFound);
  }
}

// ---- ORDER BY (field | number of a column) [ASC | DESC] , ...

void SelectParser::ParseOrderBy() {
  mLexer.Next();
  // Unlike the clauses before, this one must reach the end of the text. Each pass steps over a
  // comma or a key, or fails, so the loop can't hang.
  while (mLexer.Get() != Token::kEnd) {
    if (mLexer.Get() == Token::kComma) {
      mLexer.Next();
    } else {
      ParseOrderKey();
    }
  }
}

void SelectParser::ParseOrderKey() {
  const std::vector<SQL_SelectExpr>& select = mStatement->select;
  SQL_OrderKey key;
  if (mLexer.Get() == Token::kField) {
    static_cast<SQL_EntryField&>(key) = mLexer.GetField();
    key.column = FindColumn(key);
    // Without aggregates a key may be a field that isn't selected, and its column is then 0. With
    // them it must be among the columns.
    if (key.column == 0 && mStatement->hasAggregates) mLexer.Fail(kErrorSqlFieldNotFound);
  } else if (mLexer.Get() == Token::kText) {
    const FBL_String& number = mLexer.GetText();
    if (number.IsEmpty() || !platform::IsDigit(number[0])) mLexer.Fail(kErrorSyntaxError);
    key.column = ReadULong(number);
    // Columns count from 1. "ORDER BY 2 DESC" takes the field of select[1]; 0 or a number above
    // the count of columns fails.
    if (key.column == 0 || key.column > select.size()) mLexer.Fail(kErrorSqlFieldNotFound);
    static_cast<SQL_EntryField&>(key) = select[key.column - 1];
  } else {
    mLexer.Fail(kErrorSqlFieldNotFound);
  }
  const Token direction = mLexer.Next();
  // Ascending unless DESC follows; a word for the direction is stepped over, anything else is left
  // for ParseOrderBy.
  key.isAscending = direction != Token::kDesc;
  if (direction == Token::kAsc || direction == Token::kDesc) mLexer.Next();
  mStatement->orderBy.push_back(key);
}

// The field's own column, else the first aggregate of it. 0 when there is none.
u32 SelectParser::FindColumn(const SQL_EntryField& field) const {
  // Remembered while the search goes on for the plain field. With MAX(a), a the answer for a is 2;
  // with MAX(a), SUM(a) it is 1.
  u32 aggregate = 0;
  for (u32 column = 1; column <= mStatement->select.size(); ++column) {
    const SQL_SelectExpr& item = mStatement->select[column - 1];
    if (item.field != field.field || item.entry != field.entry) continue;
    if (!item.IsAggregate()) return column;
    if (aggregate == 0) aggregate = column;
  }
  return aggregate;
}

// ---- Links

// The links must join all entries into one tree.
i32 SelectParser::FindLinkError() const {
  const size_t count = mStatement->objects.size();
  std::vector<u32> groups(count);  // by entry: another entry that it is joined with, or itself
  std::iota(groups.begin(), groups.end(), 0);
  // Follows the entries up to the one that stands for its group, which is the one that points to
  // itself. Paths are shortened on the way, so later searches are quicker.
  const auto findGroup = [&groups](u32 entry) {
    while (groups[entry] != entry) entry = groups[entry] = groups[groups[entry]];
    return entry;
  };
  size_t groupCount = count;
  for (const SQL_LInfo& link : mStatement->links) {
    const u32 left = findGroup(link.left);
    const u32 right = findGroup(link.right);
    // Already joined by other links. Such a link doesn't lower the number of groups, but it counts
    // in the check at the end.
    if (left == right) continue;
    groups[left] = right;
    --groupCount;
  }
  if (groupCount != 1) return kErrorMissingLink;
  // A tree of n entries has n - 1 links. With three entries two links are right, and a third one
  // leaves two ways between some of them. A single table needs none.
  return mStatement->links.size() >= count ? kErrorAmbiguousLink : kErrorNone;
}

bool SelectParser::IsUsed(const OBL_Link* link) const {
  return std::any_of(mStatement->links.begin(), mStatement->links.end(),
                     [link](const SQL_LInfo& info) { return info.link == link; });
}

// What WHERE leaves unjoined is joined by the links that the tables have.
void SelectParser::CompleteLinks() {
  const SQL_ObjectsArray& objects = mStatement->objects;
  i32 error = FindLinkError();
  // Only if entries are still apart. When WHERE joins everything, the tables' own links aren't
  // added.
  if (error == kErrorMissingLink) {
    for (u32 left = 0; left < objects.size(); ++left) {
      for (u32 right = left + 1; right < objects.size(); ++right) {
        const u16 count = objects[left].object->CountLinksTo(objects[right].object);
        for (u16 n = 1; n <= count; ++n) {
          SQL_LInfo info;
          info.link = objects[left].object->GetLinkTo(objects[right].object, n);
          // A link serves one pair of entries only. Meeting one that WHERE or an earlier pair has
          // used also ends the search for this pair.
          if (IsUsed(info.link)) break;
          info.left = left;
          info.right = right;
          info.leftBranch = info.link->FindBranch(objects[left].object);
          // All links of the pair are added, without a choice among them. Two tables with two
          // links between them thus get 2 links for 2 entries, which the check below reports as
          // ambiguous.
          mStatement->links.push_back(std::move(info));
        }
      }
    }
    // Checked again, since the added links may be too few or too many.
    error = FindLinkError();
  }
  if (error != kErrorNone) mLexer.Fail(error);
}

}  // namespace

std::unique_ptr<SQL_Statement> ParseSelect(OBL_DataBase& database, std::string_view text) {
  CurrentDataBase = &database;  // where the links that are made here belong
  return SelectParser(database, text).Parse();
}
