// Makes fields from their type codes and from their stored descriptions.
#pragma once

#include <memory>

#include "db/kernel/field/base_field.h"

// A new field that belongs to no table yet; null for a code without a kind. String kinds get their
// default maximum length: String and FixedBinary 20, VarChar and VarBinary 504. A null name makes a
// field without properties, for CopyProperties.
std::unique_ptr<FBL_BaseField> CreateFieldByType(const char* name, u8 typeCode);

// A field over the same stored values, attached to the table when there is one (which then owns
// it). Type code 0 keeps the source's.
FBL_BaseField* CloneField(FBL_BaseField& source, FBL_FieldTable* table, u8 typeCode = 0);

// From the field's row among the system items; throws 321 for a type without a kind.
std::unique_ptr<FBL_BaseField> CreateFieldFromItems(FBL_ItemTable& items, RecID row);

// From the structure stream of an old database; throws 321 likewise.
std::unique_ptr<FBL_BaseField> ReadFieldStructure(FBL_FileStream& stream);

// Kinds that stand on the layers above register themselves: the object pointer does.
using FBL_FieldMaker = std::unique_ptr<FBL_BaseField> (*)(const char* name);
void RegisterFieldKind(u8 typeCode, FBL_FieldMaker maker);
