// The document, with the attributes in brackets; one element may hold many of those marked *:
//
//   Database [Name]
//     DatabaseDesc [Name]
//       DatabaseMode, DatabaseSegment, SchemaVersion, DateFormat, DateSeparator, TimeSeparator,
//       BaseObjectCount
//       BaseObjectDesc* [Name]
//         FieldCount
//         FieldDesc* [Name]
//           Type, Indexed, Unique, Nullable, IndexByWords, Compressed: 1 or 0 from Indexed on
//           Target, DeletionControl     of object pointers
//           MaxLength                   of the String, VarChar and the binary kinds
//           Language                    of texts
//           SegmentSize                 of the BLOB kinds
//           Method                      of calculated fields: the formula
//     DatabaseData
//       BaseObjectData* [Name]
//         RecordCount
//         Record*
//           f* [n]                      the first one, "RecID", is the record's number
//
// The type definition at its head is older than the format: it doesn't know DatabaseMode,
// DatabaseSegment, SchemaVersion and f. Readers in use expect both as they are.
//
// A record has no f for NULL and for calculated fields. Binary values are in hexadecimal digits,
// object pointers tell the RecID of their target. Bytes from 0x80 up stand as they are, in the name
// of ISO-8859-1. XML has no place for most characters below 32: character c is written as the
// reference to 256 + c, which readers fold into eight bits. So is a blank at either end of a name
// or behind another one, which readers would drop from an attribute that is declared as ID.
#include "db/sql/text/xml_dump.h"

#include "db/kernel/base/error.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/text_field.h"
#include "db/kernel/object/object_pointer.h"
#include "db/sql/text/record_view.h"

namespace {

constexpr std::string_view kDeclaration =
    "<?xml version=\"1.0\" encoding=\"ISO-8859-1\" standalone=\"yes\" ?>\n\n";

constexpr std::string_view kDatabaseHead =
    "<!DOCTYPE Database [\n"
    "<!ELEMENT Database (DatabaseDesc, DatabaseData) >\n"
    "<!ATTLIST Database\n\tName\tID\t#REQUIRED\n>\n"
    "<!ELEMENT DatabaseDesc (DateFormat, DateSeparator, TimeSeparator, BaseObjectCount, "
    "BaseObjectDesc*) >\n"
    "<!ELEMENT DatabaseData (BaseObjectData*) >\n";

constexpr std::string_view kBaseObjectHead =
    "<!DOCTYPE BaseObject [\n"
    "<!ELEMENT BaseObject (BaseObjectDesc, BaseObjectData) >\n";

constexpr std::string_view kCommonHead =
    "<!ELEMENT BaseObjectDesc (FieldCount, FieldDesc*) >\n"
    "<!ATTLIST BaseObjectDesc\n\tName\tID\t#REQUIRED\n>\n"
    "<!ELEMENT FieldDesc (Type, Indexed, Unique, Nullable, IndexByWords, Compressed, Target?, "
    "DeletionControl?, MaxLength?, Language?, SegmentSize?, Method?) >\n"
    "<!ATTLIST FieldDesc\n\tName\tID\t#REQUIRED\n>\n"
    "<!ELEMENT Name (#PCDATA)>\n"
    "<!ELEMENT DateFormat (#PCDATA)>\n"
    "<!ELEMENT DateSeparator (#PCDATA)>\n"
    "<!ELEMENT TimeSeparator (#PCDATA)>\n"
    "<!ELEMENT BaseObjectCount (#PCDATA)>\n"
    "<!ELEMENT FieldCount (#PCDATA)>\n"
    "<!ELEMENT Type (#PCDATA)>\n"
    "<!ELEMENT Indexed (#PCDATA)>\n"
    "<!ELEMENT Unique (#PCDATA)>\n"
    "<!ELEMENT Nullable (#PCDATA)>\n"
    "<!ELEMENT IndexByWords (#PCDATA)>\n"
    "<!ELEMENT Compressed (#PCDATA)>\n"
    "<!ELEMENT Target (#PCDATA)>\n"
    "<!ELEMENT DeletionControl (#PCDATA)>\n"
    "<!ELEMENT MaxLength (#PCDATA)>\n"
    "<!ELEMENT Language (#PCDATA)>\n"
    "<!ELEMENT SegmentSize (#PCDATA)>\n"
    "<!ELEMENT Method (#PCDATA)>\n"
    "<!ELEMENT BaseObjectData (RecordCount, IsPointedByObjectPTR, Record*) >\n"
    "<!ATTLIST BaseObjectData\n\tName\tCDATA \t#REQUIRED\n>\n"
    "<!ELEMENT RecordCount (#PCDATA)>\n"
    "<!ELEMENT Record (Field*) >\n"
    "<!ELEMENT Field (#PCDATA) >\n"
    "<!ATTLIST Field\n\tName\tCDATA \t#REQUIRED\n>\n"
    "]>\n\n\n";

void AppendReference(std::string& out, u32 character) {
  out += "&#" + std::to_string(character) + ';';
}

// Markup is escaped already.
void AppendContent(std::string& out, std::string_view text) {
  for (const char c : text) {
    const u8 byte = static_cast<u8>(c);
    if (byte >= ' ' || c == '\t' || c == '\n') {
      out += c;
    } else {
      AppendReference(out, c == '\r' ? byte : 256u + byte);
    }
  }
}

void AppendEscaped(std::string& out, std::string_view text) {
  AppendContent(out, FBL_String(text).EscapeXml());
}

// Readers turn a line end or a tab in an attribute into a blank.
void AppendAttribute(std::string& out, std::string_view text) {
  std::string escaped;
  AppendEscaped(escaped, text);
  for (size_t i = 0; i < escaped.size(); ++i) {
    const char c = escaped[i];
    if (c == ' ' && (i == 0 || i + 1 == escaped.size() || escaped[i - 1] == ' ')) {
      AppendReference(out, 256u + ' ');
    } else if (c == '"') {
      out += "&quot;";
    } else if (c == '\t' || c == '\n') {
      AppendReference(out, static_cast<u8>(c));
    } else {
      out += c;
    }
  }
}

// Bytes in place of a text go on behind a zero.
std::string_view GetAllBytes(const BF_STRING& field) {
  const std::string_view value(static_cast<const char*>(field.GetValuePointer()),
                               field.GetMaxLength());
  return value.substr(0, value.find_last_not_of('\0') + 1);
}

std::string_view ViewOf(const char& character) {
  return {&character, character ? 1u : 0u};
}

}  // namespace

void OBL_DumpXML::Begin(std::string_view name) {
  Indent();
  Text().append("<").append(name).append(">\n");
  ++mLevel;
}

void OBL_DumpXML::Begin(std::string_view name, std::string_view nameAttribute) {
  Indent();
  Text().append("<").append(name).append(" Name=\"");
  AppendAttribute(Text(), nameAttribute);
  Text() += "\">\n";
  ++mLevel;
}

void OBL_DumpXML::End(std::string_view name) {
  --mLevel;
  Indent();
  Text().append("</").append(name).append(">\n");
}

void OBL_DumpXML::DumpElement(std::string_view name, std::string_view text) {
  Indent();
  Text().append("<").append(name).append(">");
  AppendEscaped(Text(), text);
  Text().append("</").append(name).append(">\n");
}

void OBL_DumpXML::Dump(OBL_DataBase& database) {
  Text().append(kDeclaration).append(kDatabaseHead).append(kCommonHead);
  Begin("Database", database.GetName());
  DumpDescription(database);
  Text() += "\n\n\n";
  Begin("DatabaseData");
  for (OBL_BaseObject* const object : GetUserObjects(database)) DumpData(*object);
  End("DatabaseData");
  End("Database");
}

void OBL_DumpXML::DumpStructure(OBL_BaseObject& object) {
  Text().append(kDeclaration).append(kBaseObjectHead).append(kCommonHead);
  DumpObject(object);
}

void OBL_DumpXML::DumpDescription(OBL_DataBase& database) {
  Begin("DatabaseDesc", database.GetName());
  const FBL_DateSettings& dates = database.GetDateSettings();
  const auto objects = GetUserObjects(database);
  DumpElement("DatabaseMode", database.GetStorageMode());
  DumpElement("DatabaseSegment", database.GetSegmentSize());
  DumpElement("SchemaVersion", database.GetSchemaVersion());
  DumpElement("DateFormat", dates.order);
  DumpElement("DateSeparator", ViewOf(dates.dateSeparator));
  DumpElement("TimeSeparator", ViewOf(dates.timeSeparator));
  DumpElement("BaseObjectCount", static_cast<u32>(objects.size()));
  for (OBL_BaseObject* const object : objects) DumpObject(*object);
  End("DatabaseDesc");
}

void OBL_DumpXML::DumpObject(OBL_BaseObject& object) {
  Begin("BaseObjectDesc", object.GetName());
  DumpElement("FieldCount", object.GetFieldCount());
  for (FBL_BaseField* const field : object.GetFields()) DumpField(*field);
  End("BaseObjectDesc");
}

void OBL_DumpXML::DumpField(FBL_BaseField& field) {
  Begin("FieldDesc", field.GetName());
  const u8 type = field.GetTypeCode();
  const u16 flags = field.GetFlags();
  DumpElement("Type", GetTypeName(type));
  DumpElement("Indexed", (flags & kIndexed) != 0);
  DumpElement("Unique", (flags & kUnique) != 0);
  DumpElement("Nullable", (flags & kNullable) != 0);
  DumpElement("IndexByWords", (flags & kIndexByWords) != 0);
  DumpElement("Compressed", (flags & kCompressed) != 0);

  if (auto* const pointer = dynamic_cast<F_ObjectPTR*>(&field)) {
    DumpElement("Target", pointer->GetTarget() ? pointer->GetTarget()->GetName() : FBL_String());
    DumpElement("DeletionControl", pointer->GetDeletionControl());
  } else if (auto* const text = dynamic_cast<BF_STRING*>(&field)) {
    DumpElement("MaxLength", text->GetMaxLength());
    if (IsTextType(type)) {
      DumpElement("Language", text->GetLanguage().GetName());
    }
  } else if (auto* const blob = dynamic_cast<BF_BLOB*>(&field)) {
    auto* const longText = dynamic_cast<BF_TEXT*>(blob);
    if (longText) DumpElement("Language", longText->GetLanguage().GetName());
    DumpElement("SegmentSize", blob->GetSegmentSize());
  }
  const auto& formula = field.GetProperties().methodText;
  if (field.IsMethod() && formula) DumpElement("Method", *formula);
  End("FieldDesc");
}

void OBL_DumpXML::DumpData(OBL_BaseObject& object) {
  Begin("BaseObjectData", object.GetName());
  DumpElement("RecordCount", object.GetRecordCount());
  OBL_RecordView view(object.GetFields(OBL_BaseObject::kStoredFields));
  const auto records = object.GetAllRecords();
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    view.GoTo(record);
    Begin("Record");
    Indent();
    Text().append("<f n=\"RecID\">").append(std::to_string(record)).append("</f>\n");
    for (FBL_BaseField* const field : view.GetFields()) {
      if (!field->IsNull()) DumpValue(*field);
    }
    End("Record");
    mOutput.EndPiece();
  }
  End("BaseObjectData");
}

void OBL_DumpXML::DumpValue(FBL_BaseField& field) {
  Indent();
  Text() += "<f n=\"";
  AppendAttribute(Text(), field.GetName());
  Text() += "\">";
  try {
    if (FormOf(field.GetTypeCode()) == FBL_ValueForm::kText) {
      AppendEscaped(Text(), GetAllBytes(dynamic_cast<BF_STRING&>(field)));
    } else if (!DumpExactNumber(field)) {
      if (const auto text = field.GetXmlString(mLevel)) AppendContent(Text(), *text);
    }
  } catch (const xFBL_Exception&) {  // the other values of the record are worth having
  }
  Text() += "</f>\n";
}
