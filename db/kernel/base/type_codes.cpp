#include "base/type_codes.h"

#include <iterator>

namespace {

// By type code; empty for codes that are not in use.
constexpr std::string_view kTypeNames[] = {
    "",           "Enum",        "Boolean", "Byte",        "Short",     "UShort",  "Long",
    "ULong",      "Float",       "Double",  "String",      "",          "Date",    "Time",
    "DateTime",   "ObjectPtr",   "",        "Text",        "Sound",     "Picture", "Movie",
    "BLOB",       "Medium",      "UMedium", "FixedBinary", "VarBinary", "VarChar", "Long Long",
    "ULong Long", "Long Double",
};
static_assert(std::size(kTypeNames) == kTypeLongDouble + 1);

}  // namespace

FBL_String GetTypeName(u8 typeCode) {
  return typeCode < std::size(kTypeNames) ? kTypeNames[typeCode] : "";
}

u8 GetTypeCodeByName(std::string_view name) {
  if (name == "ID") return kTypeRecID;
  if (name == "LDouble") return kTypeLongDouble;
  if (name.empty()) return 0;
  for (u8 code = 1; code < kTypeLongDouble; ++code) {
    if (kTypeNames[code] == name) return code;
  }
  return 0;
}
