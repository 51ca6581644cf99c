/*
 * Evaluates functions as trees of items: a function asks its arguments for their values for a
 * record and computes its own from them. With each question the argument's null flag is copied
 * into mIsNull, so a function has to test the flag before it asks the next argument. The bases for
 * whole numbers, doubles, texts and date parts derive the remaining readings from the one or two
 * that a function supplies, while IF and IFNULL are complete. Lengths of texts are settled
 * separately: Analyse goes through the arguments and decides whether one bound holds for all
 * records.
 */
#include "db/sql/formula/function_item.h"

#include <algorithm>
#include <utility>

#include "db/kernel/base/checked.h"
#include "db/kernel/base/decimal.h"
#include "db/kernel/base/type_codes.h"
#include "db/kernel/base/value_text.h"

namespace {

// The longest i64, -9223372036854775808, has 20 characters and fits.
constexpr u32 kWholeNumberLength = 21;
constexpr u32 kDoubleLength = 30;
constexpr u32 kDateTimeLength = 32;

// How much of a text is read for a number, with the zero byte.
constexpr u32 kLongTextSize = 30;
constexpr u32 kNumberTextSize = 50;

}  // namespace

u32 GetTextLengthOf(OBL_Item& item, RecID record) {
  // Analyse ends with SetLengthState, so the state is decided once and later calls go straight to
  // GetLength.
  if (item.GetLengthState() == OBL_Item::kNotAnalysed) item.Analyse();
  return item.GetLength(record);
}

// ---- The arguments

OBL_Item_Func::OBL_Item_Func(OBL_ItemList arguments)
    : OBL_Item(kFunction), mArguments(std::move(arguments)) {
  // From here on no argument is null, and the other methods use them without a check. TakeArgument
  // keeps to this as well.
  for (std::unique_ptr<OBL_Item>& argument : mArguments) {
    if (!argument) argument = std::make_unique<OBL_Item>();
  }
}

// A long sum hangs from its first arguments, as many levels deep as it has operators. Brackets
// limit the depth of the others. So whatever walks the items goes down the first ones in a loop.

OBL_Item_Func::~OBL_Item_Func() {
  if (mArguments.empty()) return;
  std::unique_ptr<OBL_Item> first = std::move(mArguments[0]);
  while (first && first->GetItemClass() == kFunction) {
    OBL_ItemList& below = static_cast<OBL_Item_Func&>(*first).mArguments;
    if (below.empty()) break;
    // Taking the first argument out before its owner is deleted keeps the destructors from
    // nesting. The owner's destructor then finds null in that place and its loop ends at once, so
    // a sum of 100000 operators is deleted one level at a time.
    std::unique_ptr<OBL_Item> next = std::move(below[0]);
    first = std::move(next);  // deletes the function without it
  }
}

bool OBL_Item_Func::IsDirty() const {
  return AnyArgument([](const OBL_Item& item) { return item.IsDirty(); });
}

bool OBL_Item_Func::UsesField(const FBL_BaseField* field) const {
  return AnyArgument([field](const OBL_Item& item) { return item.UsesField(field); });
}

template <class F>
bool OBL_Item_Func::AnyArgument(F&& test) const {
  // For a + b + c, which is (a + b) + c, this tests c, then b, then a. The functions on the way
  // aren't tested themselves; as IsDirty and UsesField are final, their answers come from their
  // arguments alone.
  const OBL_Item_Func* function = this;
  while (!function->mArguments.empty()) {
    const OBL_ItemList& arguments = function->mArguments;
    // begin() + 1 is valid because the loop runs only while there are arguments. The test may
    // recurse here, since brackets limit the depth of these.
    if (std::any_of(arguments.begin() + 1, arguments.end(),
                    [&test](const auto& argument) { return test(*argument); })) {
      return true;
    }
    const OBL_Item& first = *arguments[0];
    if (first.GetItemClass() != kFunction) return test(first);
    function = static_cast<const OBL_Item_Func*>(&first);
  }
  return false;
}

std::unique_ptr<OBL_Item> OBL_Item_Func::TakeArgument(u32 index) {
  return std::exchange(mArguments[index], std::make_unique<OBL_Item>());
}

char* OBL_Item_Func::AskString(u32 index, RecID record, char* buffer, u32 size) {
  char* const end = mArguments[index]->GetString(record, buffer, size);
  // Read after the value, because evaluating the argument is what sets its flag.
  mIsNull = mArguments[index]->IsNull();
  return end;
}

FBL_String OBL_Item_Func::AskText(u32 index, RecID record, u32 maxLength) {
  FBL_String text = mArguments[index]->GetStringObject(record, maxLength);
  mIsNull = mArguments[index]->IsNull();
  return text;
}

bool OBL_Item_Func::HaveFixedLengths() {
  // Stops at the first argument whose length varies, so later ones may stay unanalysed;
  // GetTextLengthOf catches up on them when it is asked. Without arguments the answer is true.
  return std::all_of(mArguments.begin(), mArguments.end(), [](const auto& argument) {
    if (argument->GetLengthState() == kNotAnalysed) argument->Analyse();
    return argument->GetLengthState() == kFixedLength;
  });
}

void OBL_Item_Func::SetLengthState(bool isFixed) {
  mLengthState = isFixed ? kFixedLength : kVaryingLength;
  // With a fixed length the record makes no difference, so 0 can stand for it.
  if (isFixed) mLength = GetLength(0);
}

// ---- Whole numbers

OBL_Item_Func_Int::OBL_Item_Func_Int(OBL_ItemList arguments) : OBL_Item_Func(std::move(arguments)) {
  mKind = kInteger;
  mLengthState = kFixedLength;
  mLength = kWholeNumberLength;
}

double OBL_Item_Func_Int::GetDouble(RecID record) {
  // Beyond 2^53 a double can't hold every whole number: 9007199254740993 becomes 9007199254740992.
  return static_cast<double>(GetLLong(record));
}

char* OBL_Item_Func_Int::GetString(RecID record, char* buffer, u32 size) {
  const i64 value = GetLLong(record);
  return ConvertValueToString(&value, kTypeLLong, buffer, size);
}

// ---- Doubles

OBL_Item_Func_Double::OBL_Item_Func_Double(OBL_ItemList arguments)
    : OBL_Item_Func(std::move(arguments)) {
  mKind = kDouble;
  mLengthState = kFixedLength;
  mLength = kDoubleLength;
}

i32 OBL_Item_Func_Double::GetLong(RecID record) {
  return TruncateTo<i32>(GetDouble(record));
}

i64 OBL_Item_Func_Double::GetLLong(RecID record) {
  return TruncateTo<i64>(GetDouble(record));
}

char* OBL_Item_Func_Double::GetString(RecID record, char* buffer, u32 size) {
  const double value = GetDouble(record);
  return ConvertValueToString(&value, kTypeDouble, buffer, size);
}

// ---- Texts

OBL_Item_Func_String::OBL_Item_Func_String(OBL_ItemList arguments)
    : OBL_Item_Func(std::move(arguments)) {
  mKind = kString;
}

i32 OBL_Item_Func_String::GetLong(RecID record) {
  char text[kLongTextSize];
  const char* const end = GetString(record, text, sizeof text);
  return mIsNull ? 0 : ReadLong({text, static_cast<size_t>(end - text)});
}

i64 OBL_Item_Func_String::GetLLong(RecID record) {
  char text[kNumberTextSize];
  const char* const end = GetString(record, text, sizeof text);
  return mIsNull ? 0 : ReadLLong({text, static_cast<size_t>(end - text)});
}

double OBL_Item_Func_String::GetDouble(RecID record) {
  char text[kNumberTextSize];
  const char* const end = GetString(record, text, sizeof text);
  return mIsNull ? 0 : ReadDouble({text, static_cast<size_t>(end - text)});
}

u32 OBL_Item_Func_String::GetLength(RecID record) {
  // Suits functions whose text doesn't get longer than their first argument; one that can lengthen
  // it has to override this.
  return GetTextLength(0, record);
}

// ---- Parts of dates and times

OBL_Item_Func_DateTime::OBL_Item_Func_DateTime(OBL_ItemList arguments)
    : OBL_Item_Func(std::move(arguments)) {
  mLengthState = kFixedLength;
  mLength = kDateTimeLength;
}

i64 OBL_Item_Func_DateTime::GetLLong(RecID record) {
  return GetLong(record);
}

double OBL_Item_Func_DateTime::GetDouble(RecID record) {
  return GetLong(record);
}

char* OBL_Item_Func_DateTime::GetString(RecID record, char* buffer, u32 size) {
  const i32 value = GetLong(record);
  return ConvertValueToString(&value, kTypeLong, buffer, size);
}

// ---- IF

template <class T, class Condition>
T OBL_Item_Func_If::Choose(RecID record) {
  // The condition is read as a whole number even when the result is a double, so a computed 0.5 is
  // cut to 0 and picks the last argument.
  const Condition condition = Ask<Condition>(0, record);
  // The argument that isn't chosen is never evaluated, and mIsNull ends up as the flag of the
  // chosen one.
  return mIsNull ? T{} : Ask<T>(condition != 0 ? 1 : 2, record);
}

i32 OBL_Item_Func_If::GetLong(RecID record) {
  return Choose<i32, i32>(record);
}

i64 OBL_Item_Func_If::GetLLong(RecID record) {
  return Choose<i64, i64>(record);
}

double OBL_Item_Func_If::GetDouble(RecID record) {
  return Choose<double, i64>(record);
}

char* OBL_Item_Func_If::GetString(RecID record, char* buffer, u32 size) {
  const i64 condition = Ask<i64>(0, record);
  if (mIsNull) return OBL_Item::GetString(record, buffer, size);
  return AskString(condition != 0 ? 1 : 2, record, buffer, size);
}

FBL_String OBL_Item_Func_If::GetStringObject(RecID record, u32 maxLength) {
  const i64 condition = Ask<i64>(0, record);
  return mIsNull ? FBL_String() : AskText(condition != 0 ? 1 : 2, record, maxLength);
}

u32 OBL_Item_Func_If::GetLength(RecID record) {
  // Which argument is chosen can change from record to record, so the bound takes the longest. The
  // condition's length counts too, and the bound can exceed both possible results.
  return std::max({GetTextLength(0, record), GetTextLength(1, record), GetTextLength(2, record)});
}

void OBL_Item_Func_If::Analyse() {
  SetLengthState(HaveFixedLengths());
}

// ---- IFNULL

i32 OBL_Item_Func_IfNull::GetLong(RecID record) {
  const i32 value = Ask<i32>(0, record);
  // The second Ask replaces the flag, so the result is NULL just when both arguments are.
  return mIsNull ? Ask<i32>(1, record) : value;
}

i64 OBL_Item_Func_IfNull::GetLLong(RecID record) {
  const i64 value = Ask<i64>(0, record);
  return mIsNull ? Ask<i64>(1, record) : value;
}

double OBL_Item_Func_IfNull::GetDouble(RecID record) {
  const double value = Ask<double>(0, record);
  return mIsNull ? Ask<double>(1, record) : value;
}

char* OBL_Item_Func_IfNull::GetString(RecID record, char* buffer, u32 size) {
  char* const end = AskString(0, record, buffer, size);
  // The second text is written over the first from the start of the buffer, so the earlier end no
  // longer applies.
  return mIsNull ? AskString(1, record, buffer, size) : end;
}

FBL_String OBL_Item_Func_IfNull::GetStringObject(RecID record, u32 maxLength) {
  FBL_String text = AskText(0, record, maxLength);
  return mIsNull ? AskText(1, record, maxLength) : text;
}

u32 OBL_Item_Func_IfNull::GetLength(RecID record) {
  return std::max(GetTextLength(0, record), GetTextLength(1, record));
}

void OBL_Item_Func_IfNull::Analyse() {
  SetLengthState(HaveFixedLengths());
}
