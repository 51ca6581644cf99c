/*
 * Turns a function name in a formula into the item that computes it. MakeFunctionItem looks the
 * name up in a table, has the parser read as many arguments as the row allows, and passes them to
 * the maker of that row. The makers are instances of a few templates, so functions that share a
 * class differ just in a template argument. A new function of an existing class therefore needs a
 * row and the value that tells it apart.
 */
#include "db/sql/formula/function_factory.h"

#include <algorithm>

#include "db/kernel/base/string.h"
#include "db/sql/formula/coding_functions.h"
#include "db/sql/formula/comparison_items.h"
#include "db/sql/formula/date_functions.h"
#include "db/sql/formula/expression_parser.h"
#include "db/sql/formula/math_functions.h"
#include "db/sql/formula/text_functions.h"
#include "db/sql/formula/text_length_functions.h"

namespace {

// Marks a function without an upper limit. It is also greater than 1, so ReadArguments has to test
// for it before it looks at ordinary limits.
constexpr u32 kAny = 0xFFFFFFFF;

// One row of the table. The maker is a plain function pointer, which lets the whole table be a
// constant; it takes over the arguments and relies on their number being within the limits of its
// row.
struct Function {
  std::string_view name;
  u32 minArguments;
  u32 maxArguments;
  std::unique_ptr<OBL_Item> (*make)(OBL_ItemList arguments);
};

// An item of a class, made of the arguments of the call and of what tells the functions of that
// class apart.
template <class Item, auto... kind>
std::unique_ptr<OBL_Item> Make(OBL_ItemList arguments) {
  // What tells the functions apart is fixed at compile time and follows the arguments into the
  // constructor. With an empty pack, as for ABS, the constructor gets the arguments alone.
  return std::make_unique<Item>(std::move(arguments), kind...);
}

// HEAD and TAIL, where NOT in front of the second argument asks for the characters outside the set.
template <const OBL_TextFunction* within, const OBL_TextFunction* outside>
std::unique_ptr<OBL_Item> MakeSpan(OBL_ItemList arguments) {
  // Needs a second argument to be there, which the limits 2 and 2 of HEAD and TAIL ask for. The
  // test looks at the item's class, not at a value, so the choice is made once, when the formula
  // is compiled, and holds for all records.
  auto* const negation = dynamic_cast<OBL_Item_Func_Cmp_Not*>(arguments[1].get());
  if (!negation) return Make<OBL_Item_Func_Text, within>(std::move(arguments));
  // The operand is taken out before the assignment destroys the NOT item that held it; negation
  // must not be used after this line. HEAD(code, NOT 'abc') thus ends up with code and 'abc' as
  // arguments, and the outside variant does the negating.
  arguments[1] = negation->TakeOperand();
  return Make<OBL_Item_Func_Text, outside>(std::move(arguments));
}

// The name, the least and the greatest number of arguments, and what it makes. The headers of the
// classes and functions tell what they compute.
constexpr Function kFunctions[] = {
    // Conditions
    {"IF", 3, 3, Make<OBL_Item_Func_If>},
    {"IFNULL", 2, 2, Make<OBL_Item_Func_IfNull>},

    // Numbers
    {"ABS", 1, 1, Make<OBL_Item_Func_Abs>},
    {"SIGN", 1, 1, Make<OBL_Item_Func_Sign>},
    {"SQUARE", 1, 1, Make<OBL_Item_Func_Square>},
    {"SQRT", 1, 1, Make<OBL_Item_Func_Calculation, SquareRoot>},
    {"POW", 2, 2, Make<OBL_Item_Func_Pow>},
    {"EXP", 1, 1, Make<OBL_Item_Func_Calculation, Exponential>},
    {"LOG", 1, 1, Make<OBL_Item_Func_Calculation, NaturalLogarithm>},
    {"LOG10", 1, 1, Make<OBL_Item_Func_Calculation, DecimalLogarithm>},
    {"CEILING", 1, 1, Make<OBL_Item_Func_Calculation, Ceiling>},
    {"FLOOR", 1, 1, Make<OBL_Item_Func_Calculation, Floor>},
    {"ROUND", 1, 2, Make<OBL_Item_Func_Round, OBL_Item_Func_Round::kRound>},
    {"TRUNCATE", 1, 2, Make<OBL_Item_Func_Round, OBL_Item_Func_Round::kTruncate>},
    {"RADIANS", 1, 1, Make<OBL_Item_Func_Calculation, Radians>},
    {"SIN", 1, 1, Make<OBL_Item_Func_Calculation, Sine>},
    {"COS", 1, 1, Make<OBL_Item_Func_Calculation, Cosine>},
    {"TAN", 1, 1, Make<OBL_Item_Func_Calculation, Tangent>},
    {"ASIN", 1, 1, Make<OBL_Item_Func_Calculation, ArcSine>},
    {"ACOS", 1, 1, Make<OBL_Item_Func_Calculation, ArcCosine>},
    {"ATAN", 1, 1, Make<OBL_Item_Func_Calculation, ArcTangent>},
    {"SINH", 1, 1, Make<OBL_Item_Func_Calculation, HyperbolicSine>},
    {"COSH", 1, 1, Make<OBL_Item_Func_Calculation, HyperbolicCosine>},
    {"TANH", 1, 1, Make<OBL_Item_Func_Calculation, HyperbolicTangent>},

    // Measuring texts
    {"LENGTH", 1, 1, Make<OBL_Item_Func_Measure, LengthOf>},
    {"LOCATE", 2, 3, Make<OBL_Item_Func_Locate>},
    {"STRSPN", 2, 2, Make<OBL_Item_Func_Measure, SpanWithin>},
    {"STRCSPN", 2, 2, Make<OBL_Item_Func_Measure, SpanOutside>},

    // Texts
    {"CONCAT", 1, kAny, Make<OBL_Item_Func_Text, &kConcat>},
    {"LOWER", 1, 1, Make<OBL_Item_Func_Text, &kLower>},
    {"UPPER", 1, 1, Make<OBL_Item_Func_Text, &kUpper>},
    {"LTRIM", 1, 1, Make<OBL_Item_Func_Text, &kLTrim>},
    {"RTRIM", 1, 1, Make<OBL_Item_Func_Text, &kRTrim>},
    {"TRIM", 1, 1, Make<OBL_Item_Func_Text, &kTrim>},
    {"LPAD", 3, 3, Make<OBL_Item_Func_Text, &kLPad>},
    {"RPAD", 3, 3, Make<OBL_Item_Func_Text, &kRPad>},
    {"LEFT", 2, 2, Make<OBL_Item_Func_Text, &kLeft>},
    {"RIGHT", 2, 2, Make<OBL_Item_Func_Text, &kRight>},
    {"SUBSTR", 2, 3, Make<OBL_Item_Func_Text, &kSubStr>},
    {"HEAD", 2, 2, MakeSpan<&kHeadWithin, &kHeadOutside>},
    {"TAIL", 2, 2, MakeSpan<&kTailWithin, &kTailOutside>},
    {"INSERT", 4, 4, Make<OBL_Item_Func_Text, &kInsert>},
    {"REPLACE", 3, 3, Make<OBL_Item_Func_Text, &kReplace>},
    {"REVERSE", 1, 1, Make<OBL_Item_Func_Text, &kReverse>},
    {"REPEAT", 2, 2, Make<OBL_Item_Func_Text, &kRepeat>},
    {"SPACE", 1, 1, Make<OBL_Item_Func_Text, &kSpace>},
    {"ENCODE", 2, 2, Make<OBL_Item_Func_Text, &kEncode>},
    {"DECODE", 2, 2, Make<OBL_Item_Func_Text, &kDecode>},

    // Dates and times
    {"YEAR", 1, 1, Make<OBL_Item_Func_OfDate, YearOf>},
    {"QUARTER", 1, 1, Make<OBL_Item_Func_OfDate, QuarterOf>},
    {"MONTH", 1, 1, Make<OBL_Item_Func_OfDate, MonthOf>},
    {"WEEK", 1, 2, Make<OBL_Item_Func_Week>},
    {"DAYOFMONTH", 1, 1, Make<OBL_Item_Func_OfDate, DayOfMonth>},
    {"DAYOFYEAR", 1, 1, Make<OBL_Item_Func_OfDate, DayOfYear>},
    {"DAYOFWEEK", 1, 1, Make<OBL_Item_Func_OfDate, DayOfWeek>},
    {"WEEKDAY", 1, 1, Make<OBL_Item_Func_OfDate, WeekDay>},
    {"HOUR", 1, 1, Make<OBL_Item_Func_OfTime, HourOf>},
    {"MINUTE", 1, 1, Make<OBL_Item_Func_OfTime, MinuteOf>},
    {"SECOND", 1, 1, Make<OBL_Item_Func_OfTime, SecondOf>},
    {"TO_DAYS", 1, 1, Make<OBL_Item_Func_OfDate, DayNumber>},
    {"FROM_DAYS", 1, 1, Make<OBL_Item_Func_Text, &kFromDays>},
    {"TIME_TO_SEC", 1, 1, Make<OBL_Item_Func_OfTime, SecondOfDay>},
    {"SEC_TO_TIME", 1, 1, Make<OBL_Item_Func_Text, &kSecToTime>},
    {"PERIOD_ADD", 2, 2, Make<OBL_Item_Func_Period, AddToPeriod>},
    {"PERIOD_DIFF", 2, 2, Make<OBL_Item_Func_Period, MonthsBetween>},
};

// Chooses how the parser reads the arguments by the upper limit of the row. ROUND, with 1 and 2,
// takes one or two; IF, with 3 and 3, takes exactly three; CONCAT takes a list.
OBL_ItemList ReadArguments(OBL_ExpressionParser& parser, const Function& function) {
  if (function.maxArguments == kAny) return parser.ParseArgumentList();
  if (function.maxArguments > 1) {
    return parser.ParseArguments(function.minArguments, function.maxArguments);
  }
  // Rows with an upper limit of 1 also have 1 as their lower limit, so a single expression is read
  // and no count is needed. A function without arguments would need a branch of its own.
  OBL_ItemList arguments;
  arguments.push_back(parser.ParseExpression());
  return arguments;
}

}  // namespace

// For an unknown name this returns null before anything is read from the parser, so the caller can
// still take the name for something else. The arguments are read here, which moves the parser on.
std::unique_ptr<OBL_Item> MakeFunctionItem(OBL_ExpressionParser& parser, std::string_view name) {
  // The rows are searched in order and the first match counts, so a second row with the same name
  // would never be reached. The search runs when a formula is compiled, not for each record.
  const Function* const function = std::find_if(
      std::begin(kFunctions), std::end(kFunctions),
      [name](const Function& candidate) { return CompareNoCaseUpTo(candidate.name, name) == 0; });
  if (function == std::end(kFunctions)) return nullptr;
  // Reading comes first and making second, so the maker gets a finished list and owns it from then
  // on.
  return function->make(ReadArguments(parser, *function));
}
