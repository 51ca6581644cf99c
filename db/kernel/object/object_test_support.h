// For tests of the object layer: a database in a folder of its own.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "db/kernel/object/base_object.h"
#include "db/kernel/object/object_database.h"
#include "db/kernel/storage/cache.h"
#include "db/kernel/storage/error_code.h"
#include "platform/temporary_folder.h"

inline std::vector<RecID> Records(const FBL_Set* records) {
  std::vector<RecID> found;
  if (!records) return found;
  const auto iterator = records->CreateIterator();
  for (RecID record = iterator->FirstItem(); record != 0; record = iterator->NextItem()) {
    found.push_back(record);
  }
  return found;
}

inline FBL_KeyHandle Key(std::string_view text) {
  return MakeSharable<FBL_EncryptionKey>(text.data(), static_cast<u32>(text.size()));
}

class ObjectTest : public testing::Test {
 protected:
  using Object = OBL_BaseObject;

  ObjectTest() {
    static const bool isReady = [] {
      InitCaches(4 << 20);
      InitKernel();
      return true;
    }();
    (void)isReady;
    database = std::make_unique<OBL_DataBase>();
    database->Create(Path().c_str(), 4096, 4, 0);
  }

  std::string Path() const { return folder + "/test.ydb"; }

  // All objects and fields are new ones afterwards. An empty key is none.
  void Reopen(std::string_view key = {}) {
    database = nullptr;
    database = std::make_unique<OBL_DataBase>();
    if (!key.empty()) database->SetEncryption(Key(key));
    database->Open(Path().c_str(), nullptr);
  }

  Object& Table(const char* name) { return *database->FindBaseObject(name); }

  // Fields named "A", "B", ... of these types.
  Object& Create(const char* name, const std::vector<u8>& types, Object* parent = nullptr,
                 Object::Inheritance inheritance = Object::kNoInheritance) {
    Object& object = *database->CreateBaseObject(name, parent, inheritance);
    char fieldName[] = "A";
    while (object.FindField(fieldName)) ++fieldName[0];
    for (const u8 type : types) {
      object.CreateField(fieldName, type, {});
      ++fieldName[0];
    }
    return object;
  }

  // A record with these values, in the order of the object's fields; an empty text leaves one
  // blank.
  RecID Add(Object& object, const std::vector<const char*>& values) {
    object.SetBlank();
    for (u32 i = 0; i < values.size(); ++i) {
      if (*values[i]) object.GetField(static_cast<u16>(i + 1))->SetFromText(values[i]);
    }
    return object.AddRecord();
  }

  // The values of the current record, one behind the other.
  static std::string Row(Object& object) {
    std::string row;
    for (FBL_BaseField* const field : object.GetFields()) {
      const auto text = field->GetString(1000);
      const bool isEmpty = !text || text->IsEmpty();
      row += (row.empty() ? "" : " ") + std::string(isEmpty ? "-" : text->CString());
    }
    return row;
  }

  static std::vector<std::string> Rows(Object& object) {
    std::vector<std::string> rows;
    for (bool more = object.FirstRecord(); more; more = object.NextRecord()) {
      rows.push_back(Row(object));
    }
    return rows;
  }

  // A field query.
  static std::vector<RecID> Find(Object& object, const char* field, const char* query) {
    OBL_SearchSet search(&object);
    search.GetGroup(1)->AddCondition(object.FindField(field), query);
    return Records(object.FindBySearchSet(search).get());
  }

  const platform::TemporaryFolder ownFolder;
  const std::string folder = ownFolder.Path();
  std::unique_ptr<OBL_DataBase> database;
};
