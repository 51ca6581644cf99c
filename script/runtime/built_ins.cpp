/*
 * Lists what compiled programs can call in the runtime: functions that scripts use by name,
 * routines for generated code alone, and the built-in classes. One constant table serves three
 * readers: GetBuiltInFunctions hands out its rows, BuildRuntimeSymbols turns link names into
 * addresses, and KindOfRoutine finds the kind for a link name. A new row is thus known to all
 * three at once. The templates in front of the table adapt routines that need more than their
 * plain address, such as library mathematics that must run in certain floating-point modes, or a
 * class lookup that needs its class fixed.
 */
#include "script/runtime/built_ins.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "script/runtime/arrays.h"
#include "script/runtime/colours.h"
#include "script/runtime/console.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/floating_point_modes.h"
#include "script/runtime/mathematics.h"
#include "script/runtime/number_format.h"
#include "script/runtime/objects.h"
#include "script/runtime/routine.h"
#include "script/runtime/stack_limit.h"
#include "script/runtime/strings.h"
#include "script/runtime/text_encoding.h"
#include "script/runtime/variants.h"

namespace {

// The function is a template argument, not a parameter, so each instance is a function of its own
// that takes nothing but the numbers. That gives the table a separate address for std::sin and
// std::cos, for example. The number types must be spelled out, because taking an address offers no
// arguments to deduce them from.
template <auto function, class... Numbers>
double Compute(Numbers... numbers) {
  // Lives until the function returns. Its destructor runs only after the result has been computed,
  // so the whole library call lies within these modes.
  const FloatingPointScope modes(kMathematicsModes);
  // Read anew, or the compiler could move the call out of the scope.
  const auto volatile standard = function;
  return standard(numbers...);
}

// Functions of the standard library, which are overloaded.
template <double (*function)(double)>
const void* MathOf() {
  // The parameter type picks the overload: std::acos also exists for float and long double, but
  // only the version from double to double fits here. Writing RoutineOf<std::acos> directly would
  // leave open which one is meant.
  return RoutineOf<Compute<function, double>>();
}
template <double (*function)(double, double)>
const void* MathOf() {
  // Shares its name with the template for one number. The compiler drops whichever doesn't fit, so
  // std::atan2 and std::pow end up here without the table having to say so.
  return RoutineOf<Compute<function, double, double>>();
}
// Those whose results are exact in all modes.
template <double (*function)(double)>
const void* ExactMathOf() {
  // Goes around Compute, so no modes are set for the call. Ceil, Floor and Sqrt take this way. A
  // function whose result depends on the rounding or precision in force belongs in MathOf instead.
  return RoutineOf<function>();
}

// Of a routine that takes any number of indexes.
template <auto routine>
const void* VariadicRoutineOf() {
  // Used for RuntimeCreateArray and RuntimeFindArrayElement. Both read as many variable arguments
  // as the array has dimensions, and nothing checks that count, so the calling code must pass
  // exactly that many 32-bit values.
  return reinterpret_cast<const void*>(EntryOf<routine>());
}

// Turns a lookup with an argument into one routine without parameters for each class, so that
// generated code can ask for a class by link name alone. The first call in a run makes the class
// table, and the result is null if that fails.
template <BuiltInClass builtInClass>
RuntimeClass* Lookup() {
  return GetBuiltInClass(builtInClass);
}

// Fixes the exception class, so that generated code can raise this exception by a call without
// arguments.
void RuntimeNilObject() {
  RaiseNewException(BuiltInClass::kNilObjectException);
}

using enum RoutineKind;  // a kind only saves time: a line without one is right, too

// A row holds the script name, the signature, the link name, the routine and, for some, a kind. In
// a signature the result stands before the colon and the parameters after it: "s:sii" for Mid
// takes a text and two Integers and gives a text, and "-:s" for Print gives nothing. A script name
// may come back with another signature, as InStr and Ubound do, which makes overloads. Signature
// and routine must agree, since the routine's address is stored without its type. Rows without a
// script name have an empty signature.
const BuiltInFunction kFunctions[] = {
    {"Abs", "d:d", "RuntimeAbs", RoutineOf<RuntimeAbs>(), kBare},
    {"Acos", "d:d", "RuntimeACos", MathOf<std::acos>()},
    {"Asc", "i:s", "StringDBCSAsc", RoutineOf<SystemEncoding::Asc>(), kBare},
    {"AscB", "i:s", "StringAsc", RoutineOf<SingleByteEncoding::Asc>(), kBare},
    {"Asin", "d:d", "RuntimeASin", MathOf<std::asin>()},
    {"Atan", "d:d", "RuntimeATan", MathOf<std::atan>()},
    {"Atan2", "d:dd", "RuntimeATan2", MathOf<std::atan2>()},
    {"Bin", "s:i", "RuntimeBin", RoutineOf<SingleByteEncoding::Bin>(), kPlain},
    {"BitwiseAnd", "i:ii", "BitwiseAnd", RoutineOf<BitwiseAnd>(), kBare},
    {"BitwiseOr", "i:ii", "BitwiseOr", RoutineOf<BitwiseOr>(), kBare},
    {"BitwiseXor", "i:ii", "BitwiseXor", RoutineOf<BitwiseXor>(), kBare},
    {"CDbl", "d:s", "runCDbl", RoutineOf<SystemEncoding::CDbl>()},
    {"Ceil", "d:d", "RuntimeCeil", ExactMathOf<std::ceil>()},
    {"Chr", "s:i", "StringDBCSChr", RoutineOf<SystemEncoding::Chr>(), kPlain},
    {"ChrB", "s:i", "StringChr", RoutineOf<SingleByteEncoding::Chr>(), kPlain},
    {"Cos", "d:d", "RuntimeCos", MathOf<std::cos>()},
    {"CountFields", "i:ss", "StringCountFields", RoutineOf<SystemEncoding::CountFields>(), kPlain},
    {"CStr", "s:d", "runCStr", RoutineOf<SystemEncoding::CStr>()},
    {"Exp", "d:d", "RuntimeExp", MathOf<std::exp>()},
    {"Floor", "d:d", "RuntimeFloor", ExactMathOf<std::floor>()},
    {"Format", "s:ds", "StringFormat", RoutineOf<FormatWithPattern>()},
    {"Hex", "s:i", "RuntimeHex", RoutineOf<SingleByteEncoding::Hex>(), kPlain},
    {"Input", "s:s", "Input", RoutineOf<Input>()},
    {"InStr", "i:iss", "StringDBCSInStr", RoutineOf<SystemEncoding::InStr>(), kPlain},
    {"InStrB", "i:iss", "StringInStr", RoutineOf<SingleByteEncoding::InStr>(), kBare},
    {"InStr", "i:ss", "StringDBCSInStrFromStart", RoutineOf<SystemEncoding::InStrFromStart>(),
     kPlain},
    {"InStrB", "i:ss", "StringInStrFromStart", RoutineOf<SingleByteEncoding::InStrFromStart>(),
     kBare},
    {"Left", "s:si", "StringDBCSLeft", RoutineOf<SystemEncoding::Left>(), kPlain},
    {"LeftB", "s:si", "StringLeft", RoutineOf<SingleByteEncoding::Left>(), kPlain},
    {"Len", "i:s", "StringDBCSLen", RoutineOf<SystemEncoding::Len>(), kBare},
    {"LenB", "i:s", "StringLen", RoutineOf<SingleByteEncoding::Len>(), kBare},
    {"Log", "d:d", "RuntimeLog", MathOf<std::log>()},
    {"Lowercase", "s:s", "StringLCase", RoutineOf<SystemEncoding::Lowercase>(), kPlain},
    {"LTrim", "s:s", "runLTrim", RoutineOf<SystemEncoding::LTrim>(), kPlain},
    {"Max", "d:dd", "RuntimeMax", RoutineOf<RuntimeMax>(), kBare},
    {"Microseconds", "d:", "RuntimeMicroseconds", RoutineOf<RuntimeMicroseconds>()},
    {"Mid", "s:sii", "StringDBCSMid3", RoutineOf<SystemEncoding::Mid>(), kPlain},
    {"MidB", "s:sii", "StringMid3", RoutineOf<SingleByteEncoding::Mid>(), kPlain},
    {"Mid", "s:si", "StringDBCSMid2", RoutineOf<SystemEncoding::MidToEnd>(), kPlain},
    {"MidB", "s:si", "StringMid2", RoutineOf<SingleByteEncoding::MidToEnd>(), kPlain},
    {"Min", "d:dd", "RuntimeMin", RoutineOf<RuntimeMin>(), kBare},
    {"NthField", "s:ssi", "StringNthField", RoutineOf<SystemEncoding::NthField>(), kPlain},
    {"Oct", "s:i", "RuntimeOct", RoutineOf<SingleByteEncoding::Oct>(), kPlain},
    {"Pow", "d:dd", "RuntimePow", MathOf<std::pow>()},
    {"Print", "-:s", "Print", RoutineOf<Print>()},
    {"Replace", "s:sss", "StringReplace", RoutineOf<SystemEncoding::Replace>(), kPlain},
    {"ReplaceAll", "s:sss", "StringReplaceAll", RoutineOf<SystemEncoding::ReplaceAll>(), kPlain},
    {"Right", "s:si", "StringDBCSRight", RoutineOf<SystemEncoding::Right>(), kPlain},
    {"RightB", "s:si", "StringRight", RoutineOf<SingleByteEncoding::Right>(), kPlain},
    {"Rnd", "d:", "rnd", RoutineOf<rnd>()},
    {"Round", "d:d", "RuntimeRound", RoutineOf<RuntimeRound>()},
    {"RTrim", "s:s", "runRTrim", RoutineOf<SystemEncoding::RTrim>(), kPlain},
    {"Sin", "d:d", "RuntimeSin", MathOf<std::sin>()},
    {"Sqrt", "d:d", "RuntimeSqrt", ExactMathOf<std::sqrt>()},
    {"Str", "s:d", "StringStr", RoutineOf<SystemEncoding::Str>()},
    {"StrComp", "i:ssi", "StringStrCompare", RoutineOf<SystemEncoding::StrComp>(), kBare},
    {"Tan", "d:d", "RuntimeTan", MathOf<std::tan>()},
    {"Ticks", "i:", "RuntimeTicks", RoutineOf<RuntimeTicks>()},
    {"Titlecase", "s:s", "StringTitleCase", RoutineOf<SystemEncoding::Titlecase>(), kPlain},
    {"Trim", "s:s", "runTrim", RoutineOf<SystemEncoding::Trim>(), kPlain},
    {"Ubound", "i:a", "RuntimeUbound", RoutineOf<RuntimeUbound>()},
    {"Ubound", "i:ai", "RuntimeUbound2Param", RoutineOf<RuntimeUbound2Param>()},
    {"Uppercase", "s:s", "StringUCase", RoutineOf<SystemEncoding::Uppercase>(), kPlain},
    {"Val", "d:s", "StringVal", RoutineOf<SystemEncoding::Val>()},
    {"VarType", "i:v", "VarType", RoutineOf<VarType>()},
    {"Blue", "i:c", "readColorBlue", RoutineOf<readColorBlue>()},
    {"Green", "i:c", "readColorGreen", RoutineOf<readColorGreen>()},
    {"Red", "i:c", "readColorRed", RoutineOf<readColorRed>()},
    {"Hue", "d:c", "readColorHue", RoutineOf<readColorHue>()},
    {"Saturation", "d:c", "readColorSaturation", RoutineOf<readColorSaturation>()},
    {"Value", "d:c", "readColorValue", RoutineOf<readColorValue>()},
    {"Cyan", "d:c", "readColorCyan", RoutineOf<readColorCyan>()},
    {"Magenta", "d:c", "readColorMagenta", RoutineOf<readColorMagenta>()},
    {"Yellow", "d:c", "readColorYellow", RoutineOf<readColorYellow>()},
    {"RGB", "c:iii", "RuntimeRGB", RoutineOf<RuntimeRGB>()},
    {"HSV", "c:ddd", "RuntimeHSV", RoutineOf<RuntimeHSV>()},
    {"CMY", "c:ddd", "RuntimeCMY", RoutineOf<RuntimeCMY>()},
    {"Type", "i:v", "VarType", RoutineOf<VarType>()},
    {"IsNumeric", "b:v", "IsNumeric", RoutineOf<IsNumeric>()},
    {"IsNull", "b:v", "IsNull", RoutineOf<IsNull>()},
    {"Hash", "i:v", "VariantHash", RoutineOf<VariantHash>()},
    {"Equals", "b:vv", "VariantEqual", RoutineOf<VariantEqual>()},
    {"IntegerValue", "i:v", "variantToInt", RoutineOf<variantToInt>()},
    {"ColorValue", "c:v", "variantToColor", RoutineOf<variantToColor>()},
    {"DoubleValue", "d:v", "variantToDouble", RoutineOf<variantToDouble>()},
    {"ObjectValue", "o:v", "variantToObject", RoutineOf<variantToObject>()},
    {"StringValue", "s:v", "variantToString", RoutineOf<variantToString>()},
    {"BooleanValue", "b:v", "variantToBoolean", RoutineOf<variantToBoolean>()},
    // For generated code alone.
    {nullptr, "", "RuntimeStringCompare", RoutineOf<RuntimeStringCompare>(), kBare},
    {nullptr, "", "RuntimeAddString", RoutineOf<ScriptStringConcat>(), kPlain},
    {nullptr, "", "RuntimeAppendString", RoutineOf<RuntimeAppendString>(), kPlain},
    {nullptr, "", "RuntimeLockString", RoutineOf<RuntimeLockString>(), kBare},
    {nullptr, "", "RuntimeUnlockString", RoutineOf<RuntimeUnlockString>(), kBare},
    {nullptr, "", "RuntimeLockUnlockStrings", RoutineOf<RuntimeLockUnlockStrings>(), kBare},
    {nullptr, "", "RuntimeBuildString", RoutineOf<RuntimeBuildString>(), kPlain},
    {nullptr, "", "RuntimeLockObject", RoutineOf<RuntimeLockObject>()},
    {nullptr, "", "RuntimeUnlockObject", RoutineOf<RuntimeUnlockObject>()},
    {nullptr, "", "RuntimeLockUnlockObjects", RoutineOf<RuntimeLockUnlockObjects>()},
    {nullptr, "", "RuntimeNewObject", RoutineOf<RuntimeNewObject>()},
    {nullptr, "", "RuntimeNewClass", RoutineOf<RuntimeNewClass>()},
    {nullptr, "", "RuntimeNewVtable", RoutineOf<RuntimeNewVtable>()},
    {nullptr, "", "RuntimeObjectIsa", RoutineOf<RuntimeObjectIsa>()},
    {nullptr, "", "RuntimeCheckCast", RoutineOf<RuntimeCheckCast>()},
    {nullptr, "", "intToVariant", RoutineOf<intToVariant>()},
    {nullptr, "", "colorToVariant", RoutineOf<colorToVariant>()},
    {nullptr, "", "doubleToVariant", RoutineOf<doubleToVariant>()},
    {nullptr, "", "objectToVariant", RoutineOf<objectToVariant>()},
    {nullptr, "", "stringToVariant", RoutineOf<stringToVariant>()},
    {nullptr, "", "booleanToVariant", RoutineOf<booleanToVariant>()},
    {nullptr, "", "KeskYieldToKS", RoutineOf<YieldToHost>()},
    {nullptr, "", "RuntimeCreateArray", VariadicRoutineOf<RuntimeCreateArray>()},
    {nullptr, "", "RuntimeDisposeArray", RoutineOf<RuntimeDisposeArray>()},
    {nullptr, "", "RuntimeMoveArrayElements", RoutineOf<RuntimeMoveArrayElements>()},
    {nullptr, "", "RuntimeSwapArrays", RoutineOf<RuntimeSwapArrays>()},
    {nullptr, "", "RuntimeFindArrayElement", VariadicRoutineOf<RuntimeFindArrayElement>()},
    {nullptr, "", "RuntimeRemoveArrayElement", RoutineOf<RuntimeRemoveArrayElement>()},
    {nullptr, "", "RuntimeInsertArrayElement", RoutineOf<RuntimeInsertArrayElement>()},
    {nullptr, "", "RuntimeNilObject", RoutineOf<RuntimeNilObject>()},
    {nullptr, "", "RuntimeRaiseException", RoutineOf<RaiseException>()},
    {nullptr, "", "RuntimeReraiseException", RoutineOf<ReraiseException>()},
    {nullptr, "", "VariantClassLookup", RoutineOf<Lookup<BuiltInClass::kVariant>>()},
    {nullptr, "", "RuntimeExceptionLookup", RoutineOf<Lookup<BuiltInClass::kRuntimeException>>()},
    {nullptr, "", "OutOfMemoryExceptionLookup",
     RoutineOf<Lookup<BuiltInClass::kOutOfMemoryException>>()},
    {nullptr, "", "NilObjectExceptionLookup",
     RoutineOf<Lookup<BuiltInClass::kNilObjectException>>()},
    {nullptr, "", "IllegalCastExceptionLookup",
     RoutineOf<Lookup<BuiltInClass::kIllegalCastException>>()},
    {nullptr, "", "TypeMismatchExceptionLookup",
     RoutineOf<Lookup<BuiltInClass::kTypeMismatchException>>()},
    {nullptr, "", "OutOfBoundsExceptionLookup",
     RoutineOf<Lookup<BuiltInClass::kOutOfBoundsException>>()},
    {nullptr, "", "StackOverflowExceptionLookup",
     RoutineOf<Lookup<BuiltInClass::kStackOverflowException>>()},
};

// What a Variant adds to the object head. GetBuiltInClass sums the two for the instance size,
// while the exceptions add 0 and consist of the head alone.
constexpr std::int32_t kVariantSize = sizeof(VariantRecord);

// The order must be that of the BuiltInClass values, because GetBuiltInClass uses the value as an
// index; a row in the wrong place would give a class another's name and size. Of the superclass,
// GetBuiltInClass only looks at whether there is one, and then takes RuntimeException whatever the
// text says. The third column names a lookup routine, which needs a row with the same link name in
// kFunctions.
const BuiltInClassInfo kClasses[kBuiltInClassCount] = {
    {"RuntimeException", nullptr, "RuntimeExceptionLookup", 0},
    {"OutOfMemoryException", "RuntimeException", "OutOfMemoryExceptionLookup", 0},
    {"NilObjectException", "RuntimeException", "NilObjectExceptionLookup", 0},
    {"IllegalCastException", "RuntimeException", "IllegalCastExceptionLookup", 0},
    {"TypeMismatchException", "RuntimeException", "TypeMismatchExceptionLookup", 0},
    {"OutOfBoundsException", "RuntimeException", "OutOfBoundsExceptionLookup", 0},
    {"StackOverflowException", "RuntimeException", "StackOverflowExceptionLookup", 0},
    {"Variant", nullptr, "VariantClassLookup", kVariantSize},
};

}  // namespace

// The rows are constant and last as long as the program, so the span may be kept. It includes the
// rows for generated code, whose script name is null: a search by script name has to test for that
// before it compares.
std::span<const BuiltInFunction> GetBuiltInFunctions() {
  return kFunctions;
}

// The number of classes is part of the span's type, so any BuiltInClass value that names a class
// can serve as an index without a check of the size.
std::span<const BuiltInClassInfo, kBuiltInClassCount> GetBuiltInClassInfos() {
  return kClasses;
}

// Searches from the front and compares the text of the names, not their addresses. Where a link
// name occurs twice, as VarType does for the script functions VarType and Type, the first row
// decides, so such rows should have the same kind.
RoutineKind KindOfRoutine(std::string_view linkName) {
  const auto function =
      std::ranges::find(kFunctions, linkName, [](const auto& each) { return each.linkName; });
  // A name that isn't in the table is no error. It gets kAny, the kind for a routine of which
  // nothing special is known.
  return function == std::end(kFunctions) ? RoutineKind::kAny : function->kind;
}

// Adds the rows for scripts and those for generated code alike, by link name. VarType is added
// twice, but with the same routine both times, so it makes no difference which of the two counts.
// A link name shared by different routines would be ambiguous here.
void BuildRuntimeSymbols(StringMap& symbols) {
  for (const BuiltInFunction& function : kFunctions) {
    // The number is the routine's address in the running process, so the map is of use only to
    // code that runs in this process.
    symbols.Add(function.linkName, reinterpret_cast<std::uintptr_t>(function.routine));
  }
}
