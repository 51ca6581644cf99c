// Makes a database from an XML dump; xml_dump.cpp describes the document.
#pragma once

#include <expat.h>

#include <deque>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "db/kernel/object/object_database.h"
#include "db/kernel/storage/os_file.h"
#include "db/sql/text/bulk_addition.h"

// Names and texts of the dump come as UTF-8 and are folded into single bytes. Elements that it
// doesn't know are passed over.
class OBL_DumpXMLParser {
 public:
  OBL_DumpXMLParser(const char* dumpPath, const char* newPath);  // newPath must outlive it
  OBL_DumpXMLParser(const OBL_DumpXMLParser&) = delete;
  OBL_DumpXMLParser& operator=(const OBL_DumpXMLParser&) = delete;

  void Load(OBL_DataBase& database);  // once

 private:
  struct FieldDesc {
    std::string name;
    std::string type;
    std::string method;
    std::string language;
    std::string target;
    u32 deletionControl = 0;
    std::optional<u32> maxLength;
    u32 segmentSize = 0;
    u16 flags = 0;
    FBL_BaseField* field = nullptr;  // null when it couldn't be made

    // Of an object pointer. The dump has the old numbers of the records it points to; they are
    // turned into the new ones when all records are there.
    RecID oldTarget = 0;            // of the record being read
    std::vector<RecID> oldTargets;  // by new record
  };
  struct ObjectDesc {
    std::string name;
    std::deque<FieldDesc> fields;
    OBL_BaseObject* object = nullptr;  // null before the schema is built
    bool isNew = false;
    bool isTarget = false;                            // of an object pointer
    std::vector<std::pair<RecID, RecID>> newNumbers;  // of its records, after the old ones
  };

  // What expat calls. No exception may pass through it: the first one waits for Parse.
  template <class F>
  static void Guard(void* self, F&& handle);
  static void OnStart(void* self, const char* name, const char** attributes);
  static void OnEnd(void* self, const char* name);
  static void OnText(void* self, const char* text, int length);

  void Parse();
  [[noreturn]] void Fail(i32 code, std::string_view text);  // tells the place in the dump
  void Require(bool isRight, i32 code);

  void StartElement(std::string_view name, const char* attribute);
  void EndElement(std::string_view name);
  void ReadSetting(std::string_view name);
  void ReadProperty(FieldDesc& field, std::string_view name);

  void BuildSchema();
  void CreateDataBase();
  void CreateField(OBL_BaseObject& object, FieldDesc& description);

  void StartData(std::string_view name);
  void StartRecord();
  void SetValue();
  void AddRecord();
  void ResolvePointers();
  void RestoreUnique(FieldDesc& description);  // of a calculated field
  void ResolvePointer(FieldDesc& description);

  FBL_FileWin mFile;
  const char* mNewPath;
  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> mParser;
  std::exception_ptr mFailure;
  OBL_DataBase* mDatabase = nullptr;

  struct Settings {
    u32 storageMode = 0;
    std::optional<u32> segmentSize;
    std::optional<u32> schemaVersion;
    std::optional<u32> dateFormat;
    std::optional<char> dateSeparator;
    std::optional<char> timeSeparator;
  } mSettings;
  std::deque<ObjectDesc> mObjects;
  bool mHasSchema = false;

  std::string mText;               // of the element being read, in UTF-8
  ObjectDesc* mCurrent = nullptr;  // whose records are being read
  std::optional<OBL_BulkAddition> mBulk;
  bool mIsInRecord = false;
  std::string mValueName;
  size_t mNextField = 0;  // values mostly come in the order of the fields
  RecID mOldNumber = 0;   // of the record being read
};
