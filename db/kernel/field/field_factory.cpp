/*
 * Turns a type code into a field object of the matching class. Cloning and both ways of reading a
 * stored description go through CreateFieldByType, then fill the new field from its source:
 * another field, a row of items or a stream. An unknown code comes back as null from there; the
 * two readers turn that into an exception, while CloneField passes the null on.
 */
#include "db/kernel/field/field_factory.h"

#include <map>

#include "db/kernel/base/error.h"
#include "db/kernel/field/binary_field.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/boolean_field.h"
#include "db/kernel/field/date_field.h"
#include "db/kernel/field/field_items.h"
#include "db/kernel/field/id_field.h"
#include "db/kernel/field/numeric_field.h"
#include "db/kernel/field/picture_field.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/field/var_char_field.h"

namespace {

constexpr u16 kFixedLength = 20;
constexpr u16 kVaryingLength = 504;

// Being local to the function, the map is constructed on first call, so a kind may register during
// static initialization, whatever the order of the source files.
std::map<u8, FBL_FieldMaker>& RegisteredKinds() {
  static std::map<u8, FBL_FieldMaker> kinds;
  return kinds;
}

}  // namespace

void RegisterFieldKind(u8 typeCode, FBL_FieldMaker maker) {
  // A second registration for the same code replaces the first.
  RegisteredKinds()[typeCode] = maker;
}

std::unique_ptr<FBL_BaseField> CreateFieldByType(const char* name, u8 typeCode) {
  switch (typeCode) {
    case kTypeBoolean:
      return std::make_unique<BF_BOOL>(name, 0);
    case kTypeDate:
      return std::make_unique<BF_DATE>(name, 0);
    case kTypeTime:
      return std::make_unique<BF_TIME>(name, 0);
    case kTypeDateTime:
      return std::make_unique<BF_DateTime>(name, 0);
    case kTypeString:
      return std::make_unique<BF_STRING>(name, kFixedLength, 0);
    case kTypeVarChar:
      return std::make_unique<BF_VarChar>(name, kVaryingLength, 0);
    case kTypeFixedBinary:
      return std::make_unique<BF_FixedBinary>(name, kFixedLength, 0);
    case kTypeVarBinary:
      return std::make_unique<BF_VarBinary>(name, kVaryingLength, 0);
    case kTypeBLOB:
      return std::make_unique<BF_BLOB>(name, 0);
    case kTypeText:
      return std::make_unique<BF_TEXT>(name, 0);
    case kTypePicture:
      return std::make_unique<BF_Picture>(name, 0);
    case kTypeRecID:
      return std::make_unique<F_ID>(name);
    default:
      break;
  }
  if (FormOf(typeCode) == FBL_ValueForm::kNumber) {
    // The argument only carries the number type, from which T is deduced; its value is ignored.
    return VisitNumberType(typeCode, [name]<class T>(T) -> std::unique_ptr<FBL_BaseField> {
      return std::make_unique<FBL_NumericField<T>>(name, 0);
    });
  }
  // Looked up last, so a registered maker can't displace a kind handled above.
  const auto registered = RegisteredKinds().find(typeCode);
  return registered != RegisteredKinds().end() ? registered->second(name) : nullptr;
}

FBL_BaseField* CloneField(FBL_BaseField& source, FBL_FieldTable* table, u8 typeCode) {
  if (typeCode == 0) typeCode = source.GetTypeCode();
  std::unique_ptr<FBL_BaseField> clone = CreateFieldByType(nullptr, typeCode);
  if (!clone) return nullptr;
  clone->CopyProperties(source, table);
  // Has to follow CopyProperties: with a null name the field has no properties before it.
  clone->GetProperties().typeCode = typeCode;
  // Without a table, the caller has to take ownership.
  return clone.release();
}

std::unique_ptr<FBL_BaseField> CreateFieldFromItems(FBL_ItemTable& items, RecID row) {
  const FBL_String name = items.GetItemValue(row, kItemFieldName);
  const i32 typeCode = items.GetItemInt(row, kItemType);
  // Checked before narrowing to u8: 257 would otherwise become 1 and pass for another code.
  const bool isCode = typeCode > 0 && typeCode <= 255;
  auto field = isCode ? CreateFieldByType(name.CString(), static_cast<u8>(typeCode)) : nullptr;
  if (!field) throw xFBL_CantReadDomain();
  // LoadItems is given no row, so it is set first.
  field->GetProperties().itemRow = row;
  field->LoadItems(items);
  return field;
}

std::unique_ptr<FBL_BaseField> ReadFieldStructure(FBL_FileStream& stream) {
  FBL_String name;
  // The name precedes the type byte in the stream, and ReadStructure continues right after both.
  stream.ReadString(name);
  auto field = CreateFieldByType(name.CString(), stream.ReadU8());
  if (!field) throw xFBL_CantReadDomain();
  field->ReadStructure(stream);
  return field;
}
