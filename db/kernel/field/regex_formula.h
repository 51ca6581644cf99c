// Searching the texts of a field with a regular expression.
#pragma once

#include <memory>

#include "db/kernel/field/formula.h"
#include "db/regex/regex_pattern.h"

// Adds the records to a set whose text has a match anywhere. NULL has none.
class FBL_RegExprFormula : public FBL_ConstFormula {
 public:
  // Throws 305 for a pattern that is none. The set must outlive this.
  FBL_RegExprFormula(FBL_BitSet& found, const char* pattern, bool caseSensitive);

  // Throws 307 when it can't be told whether the text matches.
  void Visit(RecID record, const void* text, u32 length, bool isNull) override;

 private:
  FBL_BitSet& mFound;
  RegexPatternPtr mPattern;
};

// Those of the records (null: all of the field's table) whose value matches; errors as above. Of
// the BLOB kinds the content is searched.
std::unique_ptr<FBL_BitSet> FindByRegExpr(FBL_BaseField& field, const char* pattern,
                                          bool caseSensitive,
                                          std::unique_ptr<FBL_BitSet> records = nullptr);
