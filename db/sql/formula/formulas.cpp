/*
 * Installs the compiler through which the kernel turns the text of a calculated field into an item
 * tree. Compile parses the text and puts a Formula on top of the tree. Each value asked of it
 * passes through Compute, which limits the nesting, sets the date settings and takes over whether
 * the result is NULL. A field in the tree may itself be calculated, which leads into the Compute
 * of another Formula on the same thread.
 */
#include "db/sql/formula/formulas.h"

#include <type_traits>

#include "db/kernel/base/date_settings.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/object/object_table.h"
#include "db/sql/formula/expression_parser.h"

namespace {

// Formulas read the values of other formulas. With more than so many inside each other the
// innermost are NULL, so that a database can't exhaust the stack.
constexpr u32 kMaxNestedFormulas = 50;

// The root of a formula. Dates are written and read by the settings of its own database, whichever
// was used last.
class Formula : public OBL_Item {
 public:
  Formula(std::unique_ptr<OBL_Item> root, const FBL_DateSettings& settings)
      : mRoot(std::move(root)), mSettings(settings) {}

  i32 GetLong(RecID record) override {
    return Compute([=](OBL_Item& item) { return item.GetLong(record); });
  }
  i64 GetLLong(RecID record) override {
    return Compute([=](OBL_Item& item) { return item.GetLLong(record); });
  }
  double GetDouble(RecID record) override {
    return Compute([=](OBL_Item& item) { return item.GetDouble(record); });
  }
  char* GetString(RecID record, char* buffer, u32 size) override {
    return Compute([=](OBL_Item& item) { return item.GetString(record, buffer, size); });
  }
  FBL_String GetStringObject(RecID record, u32 maxLength) override {
    return Compute([=](OBL_Item& item) { return item.GetStringObject(record, maxLength); });
  }
  u32 GetLength(RecID record) override {
    return Compute([=](OBL_Item& item) { return GetTextLengthOf(item, record); });
  }
  bool IsDirty() const override {
    // At the limit the answer is unknown, so the formula counts as changed.
    if (sNesting == kMaxNestedFormulas) return true;
    const Nesting nesting;
    return mRoot->IsDirty();
  }
  bool UsesField(const FBL_BaseField* field) const override { return mRoot->UsesField(field); }

 private:
  struct Nesting {
    Nesting() { ++sNesting; }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;
    ~Nesting() { --sNesting; }
  };

  template <class F>
  std::invoke_result_t<F, OBL_Item&> Compute(F&& read) {
    // The limit is tested before this formula is counted: the first 50 get their root, the 51st
    // gets mNull.
    OBL_Item& item = sNesting < kMaxNestedFormulas ? *mRoot : mNull;
    const Nesting nesting;
    CurrentDateSettings = &mSettings;
    auto value = read(item);
    // Valid only after the read, which is what sets it in the item.
    mIsNull = item.IsNull();
    return value;
  }

  // Counted per thread, as each thread has a stack of its own.
  static thread_local u32 sNesting;

  std::unique_ptr<OBL_Item> mRoot;
  OBL_Item mNull;
  // A reference, so the database has to outlive its formulas.
  const FBL_DateSettings& mSettings;
};

thread_local u32 Formula::sNesting = 0;

std::unique_ptr<OBL_Item> Compile(const char* text, FBL_FieldTable& fields) {
  const auto& table = static_cast<OBL_ObjectTable&>(fields);
  auto root = OBL_ExpressionParser(table).ParseExpressionText(text);
  // Without a tree, a plain item stands in and the field is NULL.
  if (!root) root = std::make_unique<OBL_Item>();
  return std::make_unique<Formula>(std::move(root), table.GetDataBase().GetDateSettings());
}

}  // namespace

void InitFormulas() {
  FormulaCompiler = Compile;
}
