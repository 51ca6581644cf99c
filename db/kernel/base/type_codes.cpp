/*
 * Looks up type names in both directions in the table of value types, and checks at compile time
 * that the table agrees with its codes and with the number types.
 */
#include "db/kernel/base/type_codes.h"

#include <algorithm>

#include "db/kernel/base/number_types.h"

namespace {

// Lists each form without a default, so that compilers can warn when a new one is missing.
constexpr bool IsNumberForm(FBL_ValueForm form) {
  switch (form) {
    case FBL_ValueForm::kNumber:
    case FBL_ValueForm::kBoolean:
    case FBL_ValueForm::kRecord:
    case FBL_ValueForm::kCalendar:
      return true;
    case FBL_ValueForm::kNone:
    case FBL_ValueForm::kText:
    case FBL_ValueForm::kBytes:
    case FBL_ValueForm::kLongText:
    case FBL_ValueForm::kBlob:
      break;
  }
  return false;
}

static_assert(std::all_of(std::begin(kValueTypes), std::end(kValueTypes),
                          [](const FBL_ValueType& type) {
                            // GetValueType uses the code as an index, so a row out of place would
                            // describe another type.
                            return &type == &kValueTypes[type.code] &&
                                   HoldsNumber(type.code) == IsNumberForm(type.form);
                          }),
              "A type stands at the place of its code, and VisitNumberType knows every number");

}  // namespace

FBL_String GetTypeName(u8 typeCode) {
  return GetValueType(typeCode).name;
}

u8 GetTypeCodeByName(std::string_view name) {
  if (name == "ID") return kTypeRecID;
  if (name == "LDouble") return kTypeLongDouble;
  for (const FBL_ValueType& type : kValueTypes) {
    // Rows without a name are passed over, and "Long Double" finds nothing.
    if (!name.empty() && type.name == name && type.code != kTypeLongDouble) return type.code;
  }
  return 0;
}
