// Variants: objects of a built-in class that hold one value of another type. They never change.
#pragma once

#include "script/base/program_layout.h"
#include "script/runtime/objects.h"

// What VarType tells.
enum : std::int32_t {
  kVariantNull = 1,
  kVariantInteger = 2,
  kVariantDouble = 5,
  kVariantString = 8,
  kVariantObject = 9,
  kVariantBoolean = 11,
  kVariantColor = 16,
};

// Called when a Variant is destroyed: gives back the text or object in it.
void VariantExit(RuntimeObject* variant);

// New Variants, with one reference.
RuntimeObject* intToVariant(std::int32_t value);
RuntimeObject* colorToVariant(std::uint32_t value);
RuntimeObject* doubleToVariant(double value);
RuntimeObject* objectToVariant(RuntimeObject* value);
RuntimeObject* stringToVariant(const ScriptString& value);
RuntimeObject* booleanToVariant(std::int32_t value);

// The value as another type. Nil gives 0, "" and nil; a TypeMismatchException is raised where the
// types don't go together.
std::int32_t variantToInt(RuntimeObject* variant);
std::uint32_t variantToColor(RuntimeObject* variant);
double variantToDouble(RuntimeObject* variant);
RuntimeObject* variantToObject(RuntimeObject* variant);  // with a reference of its own
ScriptString variantToString(RuntimeObject* variant);
bool variantToBoolean(RuntimeObject* variant);

std::int32_t VarType(RuntimeObject* variant);
bool IsNumeric(RuntimeObject* variant);
bool IsNull(RuntimeObject* variant);
std::int32_t VariantHash(RuntimeObject* variant);
bool VariantEqual(RuntimeObject* a, RuntimeObject* b);
