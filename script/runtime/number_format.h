// Numbers as text, by a pattern or with a number of digits.
#pragma once

#include "script/base/script_string.h"

enum class Notation { kAutomatic, kExponent, kFixed };

// Up to `digits` digits that count. Automatic notation is fixed from 0.00001 to 1000000, and for 0.
// The decimal point is a point.
ScriptString NumberToText(double value, Notation notation, std::int32_t digits);

// As the language's Format function has it. A pattern has one section for all numbers, two for
// those from 0 up and below, or a third one for 0, with ";" between them. In a section
//
//   #  0       is a digit; where the number has none, 0 writes a zero and # nothing
//   .          is the decimal separator
//   ,          anywhere asks for thousands separators
//   %          writes a percent sign and multiplies by 100
//   +  -       write the sign: always, or only of negative numbers
//   e  E       write the exponent; a sign behind it as above
//   (  )       stand for themselves, as does any character behind a backslash
//
// Other characters write nothing. "Scientific" is a pattern by itself.
ScriptString FormatWithPattern(double value, const ScriptString& pattern);
