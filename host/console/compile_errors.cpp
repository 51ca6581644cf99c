/*
 * Turns the number of a compile error into a sentence for the user, by searching a constant table
 * from the top. Numbers that aren't in the table get a general word, so the result is never null.
 */
#include "host/console/compile_errors.h"

#include <algorithm>
#include <iterator>

namespace console {
namespace {

// The number is stored with its text because it isn't an index: the numbers have gaps, such as 3,
// 4 and 8, and 5 is the third row. The texts are literals, so a caller may keep the pointer as
// long as it likes.
struct Meaning {
  int number;
  const char* text;
};

// docs/language.md shows the same table.
constexpr Meaning kMeanings[] = {
    {1, "blocks or expressions are nested too deeply, or there is no memory for the program"},
    {2, "these types don't go together"},
    {5, "syntax error"},
    {6, "too many arguments"},
    {7, "too few arguments"},
    {9, "no function of this name takes these arguments"},
    {10, "the default value doesn't fit the parameter's type"},
    {11, "unknown name"},
    {12, "this operator doesn't go with this type"},
    {13, "And, Or and Not want Booleans"},
    {14, "an array's bound must be an Integer"},
    {16, "this isn't an array"},
    {17, "too few indexes"},
    {18, "too many indexes, or more than one dimension"},
    {19, "a whole array can't be assigned to"},
    {20, "an array can't become a Variant"},
    {21, "a ByRef parameter wants a variable"},
    {22, "this name is declared already"},
    {24, "several functions of this name take these arguments"},
    {25, "this isn't the superclass of the class"},
    {26, "an interface has no objects of its own"},
    {27, "this isn't an interface"},
    {28, "a class can't inherit from an interface"},
    {29, "a method of the interface is missing"},
    {30, "this needs a class around it"},
    {31, "the result of the function must be used"},
    {32, "Self outside a method"},
    {33, "Me outside a method"},
    {34, "nothing can be returned here"},
    {35, "only exceptions can be caught"},
    {37, "this is a function of the program, not a method of the class"},
    {38, "only objects have events"},
    {39, "there is no such event, or its parameters differ"},
    {40, "a destructor has no parameters"},
    {41, "Super outside a class"},
    {42, "this class has no superclass"},
};

}  // namespace

// For 5 the search stops at "syntax error"; for 3 it reaches the end. If two rows had the same
// number, the first would win.
const char* DescribeCompileError(int number) {
  const auto meaning = std::find_if(std::begin(kMeanings), std::end(kMeanings),
                                    [&](const Meaning& other) { return other.number == number; });
  // The end must be tested first, as there is no row to read there.
  return meaning == std::end(kMeanings) ? "error" : meaning->text;
}

}  // namespace console
