/*
 * Picks the writer for a kind of dump and runs it over the database, or hands an XML dump to its
 * parser. It also holds what the writers share: exact texts of numbers and the list of user
 * objects.
 */
#include "db/sql/text/dump.h"

#include <charconv>
#include <iterator>

#include "db/sql/text/sql_dump.h"
#include "db/sql/text/xml_dump.h"
#include "db/sql/text/xml_dump_reader.h"

namespace {

template <class Number>
void AppendExact(std::string& out, const void* value) {
  char text[32];
  // Without a precision this is the shortest text that reads back as the same value, at most 24
  // characters for a double.
  out.append(text, std::to_chars(text, std::end(text), Load<Number>(value)).ptr);
}

}  // namespace

bool OBL_Dump::DumpExactNumber(const FBL_BaseField& field) {
  const u8 type = field.GetTypeCode();
  if (type == kTypeFloat) AppendExact<float>(Text(), field.GetValuePointer());
  if (type == kTypeDouble) AppendExact<double>(Text(), field.GetValuePointer());
  return type == kTypeFloat || type == kTypeDouble;
}

std::vector<OBL_BaseObject*> GetUserObjects(OBL_DataBase& database) {
  const auto& objects = database.GetBaseObjects();
  // The system's own objects stand first in the list.
  return {objects.begin() + database.SystemObjectCount(), objects.end()};
}

std::unique_ptr<OBL_Dump> CreateDumpWriter(const char* path, u8 kind) {
  if (kind == kDumpSQL) return std::make_unique<OBL_DumpSQL>(path);
  if (kind == kDumpXML) return std::make_unique<OBL_DumpXML>(path);
  return nullptr;
}

void DumpDataBase(OBL_DataBase& database, const char* path, u8 kind) {
  // Before the writer gets the path, so a missing key fails with no file begun.
  for (OBL_BaseObject* const object : GetUserObjects(database)) object->RequireKey();
  const auto writer = CreateDumpWriter(path, kind);
  if (!writer) return;
  writer->Dump(database);
  writer->Finish();
}

void LoadDump(OBL_DataBase& database, const char* dumpPath, const char* newPath, u8 kind) {
  if (kind == kDumpXML) OBL_DumpXMLParser(dumpPath, newPath).Load(database);
}
