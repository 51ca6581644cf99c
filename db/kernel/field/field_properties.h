// What a field object shares with its clones: others over the same column of the same records. The
// tables of derived objects have some, and so has whoever looks at records beside the table.
#pragma once

#include <memory>

#include "db/kernel/base/language.h"
#include "db/kernel/base/sharable.h"
#include "db/kernel/base/string.h"
#include "db/kernel/field/field_files.h"
#include "db/kernel/field/field_index.h"
#include "db/kernel/field/item.h"

enum FBL_FieldFlag : u16 {
  kIndexed = 0x1,
  kUnique = 0x2,      // sets Indexed too
  kUniqueMark = 0x4,  // goes with Unique in stored flag words
  kNullable = 0x10,
  kIndexByWords = 0x20,  // string and text kinds
  kCompressed = 0x40,    // BLOB kinds
  kValueFile = 0x100,    // the field stores its values; clear for calculated fields
  kConstant = 0x200,     // formulas may not change the values
  kIsMethod = 0x400,     // the values are computed from a formula
};

struct FBL_FieldProperties : FBL_Sharable {
  explicit FBL_FieldProperties(FBL_BaseField& field) : files(field) {}

  FBL_String name;
  u8 typeCode = 0;
  u16 flags = 0;
  FBL_FieldFiles files;
  std::unique_ptr<FBL_FieldIndex> index;  // always there
  std::unique_ptr<OBL_Item> method;       // the formula, compiled where it was defined
  std::unique_ptr<FBL_String> methodText;
  RecID itemRow = 0;                    // the field's own row among the system items
  FBL_Handle<FBL_Sharable> kindObject;  // what a kind shares besides
  FBL_Language* language = nullptr;     // of the kinds that hold texts
  bool isEvaluating = false;            // the formula is being computed
};
