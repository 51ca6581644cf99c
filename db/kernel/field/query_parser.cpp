/*
 * Parses the pending query of a field with one token of lookahead. NextToken leaves the kind of
 * token in mToken and the text of a value in mValue; the parse methods read both and run the
 * field's searches at once, so no tree of the query is built. ParseQuery combines the record sets
 * from left to right, and ParseRange gathers up to two bounds into a single search. The cursor
 * isn't set back, so a parser serves for one Run.
 */
#include "db/kernel/field/query_parser.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/base/sql_text.h"
#include "db/kernel/field/field_search.h"
#include "platform/ascii.h"

FBL_QueryParser::FBL_QueryParser(FBL_BaseField& field) : mField(field) {
  const FBL_String* const query = field.GetPendingQuery();
  // Both pointers stay null then, which NextToken takes for the end of the text.
  if (!query) return;
  mCursor = query->CString();
  mEnd = mCursor + query->Length();
}

std::unique_ptr<FBL_BitSet> FBL_QueryParser::Run() {
  NextToken();
  return mToken == kEnd ? nullptr : ParseQuery();
}

// ---- Tokens

void FBL_QueryParser::NextToken() {
  mCursor = std::find_if_not(mCursor, mEnd, platform::IsSpace);
  if (mCursor == mEnd) {
    mToken = kEnd;
    return;
  }
  // A quoted text is a value even if it spells a keyword: 'AND' searches for that text.
  if (*mCursor == '\'') {
    mValue = ScanSqlQuotedString(&mCursor, mEnd);
    mToken = kValue;
    return;
  }
  // A = at the very end has no second character to look at. There is no token for <>, so <>5 is <
  // followed by > and fails with 380.
  const bool isDouble = mEnd - mCursor > 1 && mCursor[1] == '=';
  switch (*mCursor) {
    case '=':
      mToken = isDouble ? kMatch : kEqual;
      break;
    case '<':
      mToken = isDouble ? kLessOrEqual : kLess;
      break;
    case '>':
      mToken = isDouble ? kGreaterOrEqual : kGreater;
      break;
    default:
      return ReadWord();
  }
  mCursor += isDouble ? 2 : 1;
}

// Brackets and commas mean nothing: before one stands an empty word.
void FBL_QueryParser::ReadWord() {
  constexpr std::string_view kEnds = " ,()=><";
  const char* const end = std::find_first_of(mCursor, mEnd, kEnds.begin(), kEnds.end());
  const std::string_view word(mCursor, end);
  // At a bracket or comma the word is empty and the cursor stays, so reading on gives the same
  // empty value again. That ends the query: 5, 9 finds the records with 5.
  mCursor = end;

  constexpr struct {
    std::string_view word;
    Token token;
  } kKeywords[] = {{"AND", kAnd}, {"OR", kOr}, {"NOT", kNot}, {"NULL", kNull}};
  for (const auto& keyword : kKeywords) {
    if (platform::EqualIgnoringCase(word, keyword.word)) {
      mToken = keyword.token;
      return;
    }
  }
  mValue = word;
  mToken = kValue;
}

void FBL_QueryParser::NeedValue() const {
  if (mToken != kValue) throw xFBL_NeedValue();
}

// ---- Terms

bool FBL_QueryParser::IsText() const {
  return IsTextType(mField.GetTypeCode());
}

// A kind that can't answer a term has no records for it.
std::unique_ptr<FBL_BitSet> FBL_QueryParser::OrEmpty(Records found) const {
  if (found) return found;
  return mField.GetTable() ? mField.GetTable()->MakeEmptySet() : std::make_unique<FBL_BitSet>(0);
}

std::unique_ptr<FBL_BitSet> FBL_QueryParser::ParseQuery() {
  Records result = ParseTerm();
  for (;;) {
    if (mToken == kValue) NextToken();  // some terms end on their value
    if (mToken != kAnd && mToken != kOr) return result;
    const bool isAnd = mToken == kAnd;
    NextToken();
    const Records term = ParseTerm();
    // AND takes in the whole result so far: = 9 OR = 5 AND = 5 finds just the records with 5.
    if (isAnd) {
      result->AndWith(*term);
    } else {
      result->OrWith(*term);
    }
  }
}

std::unique_ptr<FBL_BitSet> FBL_QueryParser::ParseTerm() {
  Records found;
  switch (mToken) {
    case kValue:
      found = IsText() ? mField.FindBeginsWith(mValue.CString()) : FindEqual();
      NextToken();
      break;
    case kEqual:
      NextToken();
      if (mToken != kNull) NeedValue();
      found = mToken == kNull ? mField.FindNulls() : FindEqual();
      NextToken();
      break;
    case kMatch:
      NextToken();
      NeedValue();
      // For other kinds found stays null, and OrEmpty turns it into a set without records.
      if (IsText()) found = mField.FindByRegEx(mValue.CString(), true);
      break;
    case kNull:
      found = mField.FindNulls();
      NextToken();
      break;
    case kNot:
      NextToken();
      if (mToken == kNull) {
        found = FindNotNulls(mField);
        NextToken();
      } else {
        NeedValue();
        found = FindNotEqual();
      }
      break;
    case kAnd:
      throw xFBL_NeedLeftBound();
    case kGreater:
    case kGreaterOrEqual:
    case kLess:
    case kLessOrEqual:
      found = ParseRange();
      break;
    case kOr:
    case kEnd:
      // A term left out stands for every record with a value, as in 5 OR. An OR isn't read here,
      // so ParseQuery still sees it.
      found = FindNotNulls(mField);
      break;
  }
  return OrEmpty(std::move(found));
}

std::unique_ptr<FBL_BitSet> FBL_QueryParser::FindEqual() {
  // One address for both bounds tells the field that this is an equality, which matters for an
  // empty text.
  return mField.FindRangeByText(&mValue, true, &mValue, true);
}

std::unique_ptr<FBL_BitSet> FBL_QueryParser::FindNotEqual() {
  Records others = OrEmpty(FindEqual());
  // Inverting also brings in numbers without a record, such as deleted ones, which AndWith takes
  // out again. Records with NULL stay in.
  others->Invert();
  if (mField.GetTable()) others->AndWith(*mField.GetTable()->GetAllRecords());
  return others;
}

// From the first bound on. An upper bound ends the term, and so does a value without an operator,
// which is ignored. NULL, NOT and == make a term of their own in place of this one.
std::unique_ptr<FBL_BitSet> FBL_QueryParser::ParseRange() {
  FBL_String low, high;
  bool hasLow = false, includeLow = false, hasHigh = false, includeHigh = false;
  for (bool isComplete = false; !isComplete;) {
    const Token token = mToken;
    switch (token) {
      case kGreater:
      case kGreaterOrEqual:
        NextToken();
        NeedValue();
        includeLow = includeLow || token == kGreaterOrEqual;
        hasLow = true;
        low = mValue;
        NextToken();
        break;
      case kLess:
      case kLessOrEqual:
        NextToken();
        NeedValue();
        includeHigh = token == kLessOrEqual;
        hasHigh = true;
        high = mValue;
        NextToken();
        isComplete = true;
        break;
      case kAnd:
        NextToken();
        if (mToken != kLess && mToken != kLessOrEqual) throw xFBL_NeedRightBound();
        break;
      case kEqual:
        NextToken();
        // The bounds read so far are dropped: > 1 = NULL finds the records with NULL.
        if (mToken == kNull) return ParseTerm();
        NeedValue();
        [[fallthrough]];
      case kValue:
        NextToken();
        [[fallthrough]];
      case kOr:
      case kEnd:
        isComplete = true;
        break;
      case kMatch:
      case kNot:
      case kNull:
        return ParseTerm();
    }
  }
  return mField.FindRangeByText(hasLow ? &low : nullptr, includeLow, hasHigh ? &high : nullptr,
                                includeHigh);
}
