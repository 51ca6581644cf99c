/*
 * Reads an XML dump piece by piece through expat and fills a database while the elements go by.
 * Descriptions gather in mObjects until DatabaseDesc ends, which builds the schema; from then on
 * each Record is set value by value and added to its object. Object pointers keep the record
 * numbers of the dump until DatabaseData ends, when they are translated into the new ones. So the
 * schema must come before the data, and the data of an object without a schema stops the load. An
 * exception in a handler waits in mFailure until Parse throws it again.
 */
#include "db/sql/text/xml_dump_reader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/base/error.h"
#include "db/kernel/base/number_types.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/formula.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/object/object_pointer.h"
#include "db/sql/text/date_text.h"

namespace {

// Must fit the int length of XML_Parse. A piece shorter than this is taken for the last one.
constexpr u32 kPieceSize = 64 << 10;

// Ties an element of a field description to its flag: ReadProperty collects by this table,
// BuildSchema sets by it.
struct FlagName {
  std::string_view name;
  FBL_FieldFlag flag;
};
// In the order in which they are set.
constexpr FlagName kFlagNames[] = {{"Nullable", kNullable},
                                   {"Unique", kUnique},
                                   {"IndexByWords", kIndexByWords},
                                   {"Indexed", kIndexed},
                                   {"Compressed", kCompressed}};

// Reads up to the first zero byte. The result is a copy, as the view ends with the local string.
std::string Fold(const std::string& utf8) {
  FBL_String text;
  text.AssignUTF8(utf8.c_str());
  return std::string(text.View());
}

// Older dumps have all blanks of names as they are, and expat would drop some where the type
// definition says ID. Of two declarations the first one holds.
void DeclareNamesAsTexts(std::string& start) {
  constexpr std::string_view kDefinition = "<!DOCTYPE Database [";
  const size_t place = start.find(kDefinition);
  if (place == std::string::npos) return;
  // Right behind the bracket, so these stand before the dump's own declarations. No line break
  // goes in, which keeps the line numbers that Fail reports equal to those of the dump.
  start.insert(place + kDefinition.size(),
               "<!ATTLIST BaseObjectDesc Name CDATA #IMPLIED>"
               "<!ATTLIST FieldDesc Name CDATA #IMPLIED>");
}

// Stops at the first character that is no digit: "12 KB" gives 12, and an empty text gives 0,
// which as a record number means none.
u32 ToNumber(const std::string& text) {
  return static_cast<u32>(std::strtoul(text.c_str(), nullptr, 10));
}

// "inf" and "nan", which as texts of a field would be 0.
bool SetNotFinite(FBL_BaseField& field, const std::string& text) {
  double number = 0;
  const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
  if (!HoldsFraction(field.GetTypeCode()) || read.ec != std::errc() || std::isfinite(number)) {
    return false;
  }
  // The argument only carries the C++ type of the field, so that SetValue gets the number in just
  // that width.
  VisitNumberType(field.GetTypeCode(), [&]<class T>(T) {
    const T value = static_cast<T>(number);
    field.SetValue(&value);
  });
  return true;
}

// Formulas may name fields that don't exist yet: until the end of the scope all give NULL.
class CompilingOff {
 public:
  CompilingOff() {
    FormulaCompiler = [](const char*, FBL_FieldTable&) { return std::make_unique<OBL_Item>(); };
  }
  CompilingOff(const CompilingOff&) = delete;
  CompilingOff& operator=(const CompilingOff&) = delete;
  ~CompilingOff() { FormulaCompiler = mCompiler; }

 private:
  // Members are initialised before the constructor's body runs, so this still gets the real
  // compiler. The destructor puts it back even when an exception ends the scope.
  FBL_FormulaCompiler mCompiler = FormulaCompiler;
};

// Gives each record the target that stands under its number.
class PointFormula : public FBL_Formula {
 public:
  explicit PointFormula(const std::vector<RecID>& targets) : mTargets(targets) {}
  // There is no range check here: the formula may run only for records below the size of the
  // vector, which is how ResolvePointer chooses them.
  void Compute(RecID record, void* value, bool& isNull) override {
    Store<u32>(value, mTargets[record]);
    isNull = false;
  }

 private:
  // Not a copy, so the vector must outlive the formula.
  const std::vector<RecID>& mTargets;
};

}  // namespace

// ---- The document

OBL_DumpXMLParser::OBL_DumpXMLParser(const char* dumpPath, const char* newPath)
    : mFile(dumpPath), mNewPath(newPath), mParser(XML_ParserCreate(nullptr), XML_ParserFree) {
  if (!mParser) throw std::bad_alloc();
  XML_SetUserData(mParser.get(), this);
  XML_SetElementHandler(mParser.get(), OnStart, OnEnd);
  XML_SetCharacterDataHandler(mParser.get(), OnText);
}

void OBL_DumpXMLParser::Load(OBL_DataBase& database) {
  mDatabase = &database;
  // Decides what a failure leaves behind: a database that was open before stays open, one that
  // this load created is closed.
  const bool wasOpen = database.IsOpen();
  try {
    Parse();
    // A well-formed document without DatabaseDesc gives no error in expat, so it is caught here.
    Require(mHasSchema, kErrorParser);
    database.Flush();
  } catch (...) {
    // Goes before Close, as it was made for an object of this database.
    mBulk.reset();
    try {
      if (!wasOpen) database.Close();
    } catch (const xFBL_Exception&) {  // what led here says more
    }
    throw;
  }
}

void OBL_DumpXMLParser::Parse() {
  const FBL_OpenedFile opened(mFile);
  std::string piece;
  u64 position = 0;
  for (bool isLast = false; !isLast;) {
    piece.resize(kPieceSize);
    piece.resize(mFile.ReadAt(piece.data(), position, kPieceSize));
    // Must be found out before the declarations go in, since they lengthen the piece. A dump of
    // exactly 131072 bytes takes three rounds: two full pieces, then an empty one that tells expat
    // about the end.
    isLast = piece.size() < kPieceSize;
    if (position == 0) DeclareNamesAsTexts(piece);
    // Counts bytes of the dump, not piece.size(), which may include the inserted declarations.
    position += kPieceSize;
    const auto status =
        XML_Parse(mParser.get(), piece.data(), static_cast<int>(piece.size()), isLast);
    // Comes before the status: a handler that failed has stopped expat, whose own error would then
    // only say that parsing was aborted.
    if (mFailure) std::rethrow_exception(mFailure);
    if (status == XML_STATUS_ERROR) {
      const XML_Error error = XML_GetErrorCode(mParser.get());
      Fail(error, XML_ErrorString(error));
    }
  }
}

// Appends the place that expat has reached, such as ", line: 3, position 0" for the start of the
// third line.
void OBL_DumpXMLParser::Fail(i32 code, std::string_view text) {
  const std::string place = ", line: " + std::to_string(XML_GetCurrentLineNumber(mParser.get())) +
                            ", position " +
                            std::to_string(XML_GetCurrentColumnNumber(mParser.get()));
  throw xFBL_Exception(code, std::string(text) + place);
}

void OBL_DumpXMLParser::Require(bool isRight, i32 code) {
  if (!isRight) Fail(code, ErrorText(code));
}

template <class F>
void OBL_DumpXMLParser::Guard(void* self, F&& handle) {
  OBL_DumpXMLParser& parser = *static_cast<OBL_DumpXMLParser*>(self);
  if (parser.mFailure) return;  // expat may finish what it has begun
  try {
    handle(parser);
  } catch (...) {
    parser.mFailure = std::current_exception();
    // XML_FALSE stops for good, with no way to resume.
    XML_StopParser(parser.mParser.get(), XML_FALSE);
  }
}

// The array holds names and values in turn and ends with a null, so attributes[0] is null when
// there are none.
void OBL_DumpXMLParser::OnStart(void* self, const char* name, const char** attributes) {
  // The first attribute is the name, whatever it is called.
  Guard(self,
        [&](auto& parser) { parser.StartElement(name, attributes[0] ? attributes[1] : nullptr); });
}

void OBL_DumpXMLParser::OnEnd(void* self, const char* name) {
  Guard(self, [&](auto& parser) { parser.EndElement(name); });
}

void OBL_DumpXMLParser::OnText(void* self, const char* text, int length) {
  // Appended, because expat may hand over one text in several calls, for instance at an entity or
  // where a piece ends.
  Guard(self, [&](auto& parser) { parser.mText.append(text, static_cast<size_t>(length)); });
}

void OBL_DumpXMLParser::StartElement(std::string_view name, const char* attribute) {
  mText.clear();
  const std::string title = attribute ? Fold(attribute).c_str() : "";  // no zero bytes in names
  // Tested first: inside a record each element is a value, whatever its tag.
  if (mIsInRecord) {
    mValueName = title;
  } else if (name == "BaseObjectDesc") {
    Require(!title.empty(), kErrorBaseObject);
    mObjects.emplace_back().name = title;
  } else if (name == "FieldDesc") {
    Require(!title.empty() && !mObjects.empty(), kErrorField);
    mObjects.back().fields.emplace_back().name = title;
  } else if (name == "BaseObjectData") {
    Require(!title.empty(), kErrorBaseObject);
    StartData(title);
  } else if (name == "Record") {
    StartRecord();
  }
}

// The end of Record is tested before mIsInRecord, or it would be taken for one more value and the
// record never added.
void OBL_DumpXMLParser::EndElement(std::string_view name) {
  if (name == "Record") {
    AddRecord();
  } else if (mIsInRecord) {
    SetValue();
  } else if (name == "DatabaseDesc") {
    BuildSchema();
  } else if (name == "BaseObjectData") {
    mCurrent = nullptr;
    mBulk.reset();
    mDatabase->Flush();
  } else if (name == "DatabaseData") {
    ResolvePointers();
  } else if (mObjects.empty()) {
    // Until the first object is described, elements are settings of the database. Later they are
    // properties of the field described last, and are passed over while the latest object has no
    // field.
    ReadSetting(name);
  } else if (!mObjects.back().fields.empty()) {
    ReadProperty(mObjects.back().fields.back(), name);
  }
  // Text that follows belongs to the parent, which must not end with the text of its child.
  mText.clear();
}

// Settings that the dump lacks stay without a value, and CreateDataBase then leaves them alone.
void OBL_DumpXMLParser::ReadSetting(std::string_view name) {
  const u32 number = ToNumber(mText);
  const std::string text = Fold(mText);
  if (name == "DatabaseMode") mSettings.storageMode = number;
  if (name == "DatabaseSegment") mSettings.segmentSize = number;
  if (name == "SchemaVersion") mSettings.schemaVersion = number;
  if (name == "DateFormat") mSettings.dateFormat = number;
  // An empty element gives the zero character that ends the text.
  if (name == "DateSeparator") mSettings.dateSeparator = text.c_str()[0];
  if (name == "TimeSeparator") mSettings.timeSeparator = text.c_str()[0];
}

void OBL_DumpXMLParser::ReadProperty(FieldDesc& field, std::string_view name) {
  if (name == "Type") field.type = mText;
  if (name == "Method") field.method = Fold(mText);
  if (name == "Language") field.language = Fold(mText);
  if (name == "Target") field.target = Fold(mText);
  if (name == "DeletionControl") field.deletionControl = ToNumber(mText);
  if (name == "SegmentSize") field.segmentSize = ToNumber(mText);
  if (name == "MaxLength") {
    field.maxLength = ToNumber(mText);
    // Stops the load at 0 as well as at 65536.
    Require(*field.maxLength >= 1 && *field.maxLength <= 0xFFFF, kErrorInvalidFieldLength);
  }
  for (const FlagName& known : kFlagNames) {
    if (name == known.name && mText.starts_with('1')) field.flags |= known.flag;
  }
}

// ---- The schema

void OBL_DumpXMLParser::CreateDataBase() {
  if (!mDatabase->IsOpen()) {
    Require(mSettings.segmentSize.has_value(), kErrorDatabaseNotOpen);
    // Limited before the cast, which would turn 256 into 0.
    const u8 mode = static_cast<u8>(std::min<u32>(mSettings.storageMode, 0xFF));
    mDatabase->Create(mNewPath, *mSettings.segmentSize, mode, 0);
  }
  CurrentDataBase = mDatabase;
  if (mSettings.schemaVersion) {
    mDatabase->SetSchemaVersion(static_cast<u16>(*mSettings.schemaVersion));
  }
  if (mSettings.dateFormat) {
    mDatabase->SetDateFormat(static_cast<u8>(std::min<u32>(*mSettings.dateFormat, 0xFF)));
  }
  if (mSettings.dateSeparator) mDatabase->SetDateSeparator(*mSettings.dateSeparator);
  if (mSettings.timeSeparator) mDatabase->SetTimeSeparator(*mSettings.timeSeparator);
}

// Works in passes over all objects, because descriptions may refer to later ones: first the
// objects, then their fields, then formulas and flags. Objects that already exist are used as they
// are: their fields are only looked up, and get no flags from the dump.
void OBL_DumpXMLParser::BuildSchema() {
  Require(!mHasSchema, kErrorParser);
  CreateDataBase();
  for (ObjectDesc& description : mObjects) {
    description.object = mDatabase->FindBaseObject(description.name.c_str());
    Require(!description.object || !description.object->IsSystemObject(), kErrorBaseObject);
    if (description.object) continue;
    description.object = mDatabase->CreateBaseObject(description.name.c_str());
    if (!description.object) throw xFBL_Exception(kErrorCannotBeUpdated);
    description.isNew = true;
  }
  {
    const CompilingOff off;
    for (ObjectDesc& description : mObjects) {
      for (FieldDesc& field : description.fields) {
        if (description.isNew) {
          CreateField(*description.object, field);
        } else {
          field.field = description.object->FindField(field.name.c_str());
        }
      }
    }
  }
  for (ObjectDesc& description : mObjects) {
    // The real compiler is back by now and the fields of all objects exist, so formulas can find
    // what they name.
    if (description.isNew) description.object->RecompileMethodFields();
    for (FieldDesc& field : description.fields) {
      if (!field.field) continue;
      // A formula may read pointers, which lead nowhere until all records are there.
      const u16 flags = field.field->IsMethod() ? field.flags & ~kUnique : field.flags;
      for (const FlagName& known : kFlagNames) {
        if (description.isNew && (flags & known.flag)) field.field->SetFlag(known.flag, true);
      }
      const auto* const pointer = dynamic_cast<F_ObjectPTR*>(field.field);
      for (ObjectDesc& other : mObjects) {
        // Only objects marked here keep a list of old and new record numbers in AddRecord.
        if (pointer && pointer->GetTarget() == other.object) other.isTarget = true;
      }
    }
  }
  mDatabase->SaveStructure();
  mHasSchema = true;
}

void OBL_DumpXMLParser::CreateField(OBL_BaseObject& object, FieldDesc& description) {
  const u8 type = GetTypeCodeByName(description.type);
  if (type == kTypeTablePtr || type == kTypeRecID) return;  // or no type at all
  OBL_BaseObject::FieldSettings settings;
  // MaxLength wins when the dump has it, otherwise SegmentSize counts, which is 0 if absent.
  settings.size = description.maxLength.value_or(description.segmentSize);
  settings.language = FindOrAddLanguage(description.language.c_str());
  if (type == kTypeObjectPtr) {
    // Finds targets described further down too, since BuildSchema makes all objects before the
    // first field.
    settings.target = mDatabase->FindBaseObject(description.target.c_str());
    // Checked before the cast; a larger number leaves the default of the settings.
    if (description.deletionControl <= OBL_Link::kRestrict) {
      settings.control = static_cast<OBL_Link::DeletionControl>(description.deletionControl);
    }
  }
  if (!description.method.empty()) settings.methodText = description.method.c_str();
  description.field = object.CreateField(description.name.c_str(), type, settings);
}

// ---- The records

void OBL_DumpXMLParser::StartData(std::string_view name) {
  const auto found = std::find_if(mObjects.begin(), mObjects.end(),
                                  [name](const ObjectDesc& other) { return other.name == name; });
  // Also fails when the data comes before the end of DatabaseDesc, as the object is still null
  // then.
  Require(found != mObjects.end() && found->object, kErrorBaseObject);  // its records would be lost
  mCurrent = &*found;
  mBulk.reset();
  // Bulk addition is used only for an object that has no records yet.
  if (mCurrent->object->GetRecordCount() == 0) mBulk.emplace(*mCurrent->object);
}

void OBL_DumpXMLParser::StartRecord() {
  mIsInRecord = true;
  mOldNumber = 0;
  mNextField = 0;
  // Outside of known data the record is still marked as begun, so that its values are skipped and
  // not read as properties.
  if (!mCurrent) return;
  mCurrent->object->SetBlank();
  // Otherwise a record without this value would inherit the pointer of the record before.
  for (FieldDesc& field : mCurrent->fields) field.oldTarget = 0;
}

void OBL_DumpXMLParser::SetValue() {
  if (!mCurrent || mValueName.empty()) return;
  if (mValueName == "RecID") {
    mOldNumber = ToNumber(mText);
    return;
  }
  auto& fields = mCurrent->fields;
  // Starts behind the field found last and wraps around once. With fields A, B, C and mNextField
  // 2, the value A is found by trying C, then A, and mNextField becomes 1.
  size_t index = mNextField;
  for (size_t tried = 0; tried < fields.size(); ++tried, ++index) {
    if (index >= fields.size()) index = 0;
    if (fields[index].name == mValueName) break;
  }
  // The loop also ends here without a match, either past the end or on a field of another name.
  if (index >= fields.size() || fields[index].name != mValueName) return;
  mNextField = index + 1;

  FBL_BaseField* const field = fields[index].field;
  if (!field || field->IsMethod()) return;
  if (dynamic_cast<F_ObjectPTR*>(field)) {
    // Only remembered, as the number belongs to the dump; ResolvePointer sets the field later.
    fields[index].oldTarget = ToNumber(mText);
  } else if (FormOf(field->GetTypeCode()) == FBL_ValueForm::kCalendar) {
    SetDateFromText(*field, Fold(mText));
  } else if (FormOf(field->GetTypeCode()) == FBL_ValueForm::kText) {
    // As it lies in the record: bytes in place of a text go on behind a zero.
    std::string value = Fold(mText);
    // Cuts or fills with zeros to the full length: "abc" in a field of 10 gets seven zeros.
    value.resize(dynamic_cast<BF_STRING&>(*field).GetMaxLength());
    field->FBL_BaseField::SetValue(value.data());
  } else if (!mText.empty()) {
    if (SetNotFinite(*field, mText)) return;
    FBL_String text(mText);
    field->SetFromUTF8(text);
  } else if (auto* const blob = dynamic_cast<BF_BLOB*>(field)) {
    blob->WriteData("", 0, 0);  // no bytes, but not NULL
  } else {
    field->SetFromText("");
  }
}

void OBL_DumpXMLParser::AddRecord() {
  mIsInRecord = false;
  if (!mCurrent) return;
  RecID record = 0;
  try {
    record = mCurrent->object->AddRecord();
  } catch (const xFBL_FieldIsUnique&) {  // left out
    // The old number isn't noted either, so pointers to this record stay blank.
    return;
  }
  if (record == 0) throw xFBL_Exception(kErrorCannotBeUpdated);
  if (mCurrent->isTarget && mOldNumber != 0) {
    mCurrent->newNumbers.emplace_back(mOldNumber, record);
  }
  for (FieldDesc& field : mCurrent->fields) {
    if (field.oldTarget == 0) continue;
    // Records without a pointer get 0: if the first pointer is in record 5, the vector grows to 6
    // entries, of which 0 to 4 are 0.
    if (field.oldTargets.size() <= record) field.oldTargets.resize(record + 1);
    field.oldTargets[record] = field.oldTarget;
  }
}

// All lists are sorted first, because a pointer may lead to any object and is looked up by binary
// search. Unique formulas come last, as they may read the pointers set before.
void OBL_DumpXMLParser::ResolvePointers() {
  for (ObjectDesc& description : mObjects) {
    std::sort(description.newNumbers.begin(), description.newNumbers.end());
  }
  for (ObjectDesc& description : mObjects) {
    for (FieldDesc& field : description.fields) {
      if (!field.oldTargets.empty()) ResolvePointer(field);
    }
  }
  for (ObjectDesc& description : mObjects) {
    for (FieldDesc& field : description.fields) {
      if (description.isNew && field.field && field.field->IsMethod()) RestoreUnique(field);
    }
  }
}

void OBL_DumpXMLParser::RestoreUnique(FieldDesc& description) {
  try {
    description.field->SetFlag(description.flags & kUnique, true);
  } catch (const xFBL_FieldIsUnique&) {  // emptied pointers can have left a value twice
  }
}

void OBL_DumpXMLParser::ResolvePointer(FieldDesc& description) {
  // The cast holds because SetValue notes old targets only for object pointers.
  const OBL_BaseObject* const target = dynamic_cast<F_ObjectPTR&>(*description.field).GetTarget();
  const auto found =
      std::find_if(mObjects.begin(), mObjects.end(),
                   [target](const ObjectDesc& other) { return other.object == target; });
  if (!target || found == mObjects.end()) return;

  std::vector<RecID> targets = std::move(description.oldTargets);
  auto records = std::make_unique<FBL_BitSet>(static_cast<u32>(targets.size()));
  // Starts at 1, since 0 is no record number.
  for (RecID record = 1; record < targets.size(); ++record) {
    // The 0 sorts before any new number, so the search lands on the first pair with this old
    // number. With the pairs (3,1) and (7,2), the target 7 finds (7,2) and becomes 2; the target 5
    // lands there too, but differs and is skipped.
    const std::pair<RecID, RecID> wanted(targets[record], 0);
    const auto place = std::lower_bound(found->newNumbers.begin(), found->newNumbers.end(), wanted);
    if (place == found->newNumbers.end() || place->first != wanted.first) continue;
    targets[record] = place->second;
    // Only translated records get in, so the formula never writes an old number into the field.
    records->Add(record);
  }
  try {
    RunTask(std::make_unique<FBL_ApplyFormula>(
        *description.field, std::make_unique<PointFormula>(targets), std::move(records)));
  } catch (const xFBL_FieldIsUnique&) {  // the pointers from there on lead nowhere
  }
}
