/*
 * Finds the records whose text matches a regular expression. FindByRegExpr makes the result set
 * and a formula with the compiled pattern; FBL_UseFormula takes the formula through the records,
 * and Visit adds the matching ones to the set. The formula holds the set by reference, so the set
 * has to live until Run is done.
 */
#include "db/kernel/field/regex_formula.h"

#include "db/kernel/base/error.h"
#include "platform/ascii.h"

FBL_RegExprFormula::FBL_RegExprFormula(FBL_BitSet& found, const char* pattern, bool caseSensitive)
    : mFound(found), mPattern(NewRegexPattern(!caseSensitive)) {
  if (!mPattern) throw xFBL_Exception(kErrorAssertionNull);
  SetRegexCaseTable(platform::kUpperCaseTable.data());
  if (!pattern) pattern = "";
  if (CompileRegexPattern(pattern, static_cast<i32>(std::strlen(pattern)), mPattern.get())) {
    throw xFBL_ParserError();
  }
}

void FBL_RegExprFormula::Visit(RecID record, const void* text, u32 length, bool isNull) {
  if (isNull || !text) return;
  const i32 size = static_cast<i32>(length);
  const i32 place =
      SearchRegex(mPattern.get(), static_cast<const char*>(text), size, 0, size, nullptr);
  // Giving up is no answer: taken for a missing match, it would silently lose records.
  if (place == kRegexGaveUp) throw xFBL_Exception(kErrorAssertionFailed);
  if (place >= 0) mFound.Add(record);
}

std::unique_ptr<FBL_BitSet> FindByRegExpr(FBL_BaseField& field, const char* pattern,
                                          bool caseSensitive, std::unique_ptr<FBL_BitSet> records) {
  FBL_FieldTable* const table = field.GetTable();
  auto found = table ? table->MakeEmptySet() : std::make_unique<FBL_BitSet>(0);
  auto formula = std::make_unique<FBL_RegExprFormula>(*found, pattern, caseSensitive);
  // Checked only now, so that a bad pattern throws without a table too.
  if (!table) return found;
  field.RequireKey();
  if (!records) records = table->GetAllRecords();
  FBL_UseFormula(field, std::move(formula), std::move(records), "UseFormula",
                 FBL_UseFormula::BlobMode::kContent)
      .Run();
  return found;
}
