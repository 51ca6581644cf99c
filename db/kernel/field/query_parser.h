// Queries over one field, as a person types them into a search form:
//
//   abc                  texts that begin with abc; numbers and dates that are equal
//   = abc   == a.*c      equal; matching a regular expression
//   > 5   <= 'O\'Brien'  beyond a bound
//   > 5 AND < 9, > 5 < 9 between two bounds
//   NULL   = NULL   NOT NULL   NOT 5
//
// AND and OR combine such terms from left to right, neither before the other. What can't follow is
// ignored.
#pragma once

#include <memory>

#include "db/kernel/field/base_field.h"

class FBL_QueryParser {
 public:
  // The query is the pending one of the field, which must keep it meanwhile.
  explicit FBL_QueryParser(FBL_BaseField& field);

  // Null when the query is empty. Throws 380 for a missing value, 381 for an AND without a lower
  // bound, 382 for one without an upper bound, and what the searches throw.
  std::unique_ptr<FBL_BitSet> Run();

 private:
  enum Token : u8 {
    kEnd,
    kValue,
    kEqual,
    kMatch,
    kGreater,
    kGreaterOrEqual,
    kLess,
    kLessOrEqual,
    kAnd,
    kOr,
    kNot,
    kNull,
  };

  void NextToken();
  void ReadWord();
  void NeedValue() const;
  bool IsText() const;

  using Records = std::unique_ptr<FBL_BitSet>;
  Records ParseQuery();
  Records ParseTerm();
  Records ParseRange();
  Records FindEqual();
  Records FindNotEqual();
  Records OrEmpty(Records found) const;

  FBL_BaseField& mField;
  const char* mCursor = nullptr;
  const char* mEnd = nullptr;
  Token mToken = kEnd;
  FBL_String mValue;  // of the token
};
