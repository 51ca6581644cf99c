// Writes a whole database as text, and makes a new one from such a text.
#pragma once

#include <memory>

#include "db/kernel/object/object_database.h"
#include "db/sql/text/text_output.h"

// As scripts number them. Any other number does nothing, without a failure; so does loading SQL.
constexpr u8 kDumpSQL = 1;
constexpr u8 kDumpXML = 2;

// Tables with their fields and records; neither relations nor what tables inherit from one another:
// a derived table has a copy of the fields and values. 326 while the key of a table is missing.
// 501 or 303, and an empty file, when SQL can't write the name of a table or of a field.
void DumpDataBase(OBL_DataBase& database, const char* path, u8 kind);

// Creates the database at the new path, unless it is open already: then the tables join its own,
// and records those of tables with the same names. A database made here is closed again on failure;
// its files stay. Failures of the text tell line and position.
void LoadDump(OBL_DataBase& database, const char* dumpPath, const char* newPath, u8 kind);

class OBL_Dump {
 public:
  virtual ~OBL_Dump() = default;
  virtual void Dump(OBL_DataBase& database) = 0;
  virtual void DumpStructure(OBL_BaseObject& object) = 0;  // its fields only
  void Finish() { mOutput.Finish(); }                      // after the last one

 protected:
  explicit OBL_Dump(const char* path) : mOutput(path) {}
  std::string& Text() { return mOutput.Text(); }
  // The usual text of a Float or Double has too few digits to read the same value from it. False,
  // and nothing written, for other types.
  bool DumpExactNumber(const FBL_BaseField& field);

  FBL_TextOutput mOutput;
};

std::unique_ptr<OBL_Dump> CreateDumpWriter(const char* path, u8 kind);  // null: no such kind

// The objects that aren't the system's own.
std::vector<OBL_BaseObject*> GetUserObjects(OBL_DataBase& database);
