#include "db/sql/text/sql_dump.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "db/kernel/base/date_settings.h"
#include "db/kernel/base/error.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/blob_field.h"
#include "db/kernel/field/string_field.h"
#include "db/kernel/field/text_field.h"
#include "db/sql/formula/expression_parser.h"
#include "db/sql/text/name_limits.h"
#include "db/sql/text/record_view.h"
#include "platform/ascii.h"

namespace {

constexpr std::string_view kNull = "NULL";

// With a single quote around it and a backslash before those inside. SQL can't write a zero byte,
// nor a backslash before the closing quote: the texts behind it would be read as statements. A
// blank stands in place of the one and behind the other.
void AppendQuoted(std::string& out, std::string_view text) {
  out += '\'';
  for (const char c : text) {
    if (c == '\'') out += '\\';
    out += c ? c : ' ';
  }
  if (text.ends_with('\\')) out += ' ';
  out += '\'';
}

// In brackets, or quotes that don't occur in it, where SQL wouldn't take it for one word. Nothing
// can be escaped in a name, but to the console a backslash keeps the quote behind it from closing.
std::string WriteName(const FBL_String& name, size_t maxLength, i32 error) {
  const std::string text(name.View());
  const auto lacks = [&text](char c) { return text.find(c) == std::string::npos; };
  if (text.empty() || text.size() > maxLength || !lacks('\0')) throw xFBL_Exception(error);
  const auto isOfWord = [](char c) { return platform::IsLetterOrDigit(c) || c == '_'; };
  if (std::all_of(text.begin(), text.end(), isOfWord)) return text;
  if (lacks(']')) return '[' + text + ']';
  const char quote = lacks('"') ? '"' : '\'';
  if (!lacks(quote) || text.ends_with('\\')) throw xFBL_Exception(error);
  return quote + text + quote;
}

std::string Named(const OBL_BaseObject& table) {
  return WriteName(table.GetName(), kMaxTableName, kErrorBaseObject);
}

std::string Named(const FBL_BaseField& field) {
  return WriteName(field.GetName(), kMaxFieldName, kErrorField);
}

// METHOD( ends at its closing bracket, and those within texts count, too.
bool StaysWithinBrackets(std::string_view formula) {
  int depth = 0;
  for (const char c : formula) {
    depth += (c == '(') - (c == ')');
    if (depth < 0 || c == '\0') return false;
  }
  return depth == 0;
}

// Whether the console passes it on as it is: it leaves no quote open, and outside of quotes nothing
// ends the statement or begins a comment.
bool StaysWithinStatement(std::string_view formula) {
  const auto isBlank = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
  char closing = 0;
  char previous = '(';
  bool beginsLine = false;
  for (size_t i = 0; i < formula.size(); previous = formula[i++]) {
    const char c = formula[i];
    if (closing != 0) {
      if (c == closing && (closing == ']' || previous != '\\')) closing = 0;
      continue;
    }
    if (c == ';' || (c == '#' && beginsLine)) return false;
    if (isBlank(previous) && formula.substr(i).starts_with("--")) return false;
    if (c == '\'' || c == '"' || c == '[') closing = c == '[' ? ']' : c;
    beginsLine = c == '\n' || (beginsLine && isBlank(c));
  }
  return closing == 0;
}

// Formulas can come from anyone. CREATE TABLE must read this one as it is, and accept it while the
// fields behind it aren't there yet.
bool HasWritableFormula(const FBL_BaseField& field) {
  const auto& formula = field.GetProperties().methodText;
  if (!field.IsMethod() || !formula) return false;
  if (!StaysWithinBrackets(*formula) || !StaysWithinStatement(*formula)) return false;
  const std::vector<FBL_BaseField*> fields = GetBaseObject(field).GetFields();
  const std::span later(std::ranges::find(fields, &field) + 1, fields.end());
  try {
    OBL_ExpressionParser(*GetBaseObject(field).GetOwnTable(), later).ParseExpressionText(*formula);
  } catch (const xFBL_Exception&) {
    return false;
  }
  return true;
}

// SQL knows only tables that are there already: a table comes after those that its pointers lead
// to.
void AddAfterTargets(OBL_BaseObject& object, std::vector<OBL_BaseObject*>& rest,
                     std::vector<OBL_BaseObject*>& ordered) {
  if (std::erase(rest, &object) == 0) return;
  for (FBL_BaseField* const field : object.GetFields()) {
    auto* const pointer = dynamic_cast<F_ObjectPTR*>(field);
    if (pointer && pointer->GetTarget()) AddAfterTargets(*pointer->GetTarget(), rest, ordered);
  }
  ordered.push_back(&object);
}

// Its year, 0, would be read as 2000.
bool IsNoDate(const FBL_BaseField& field) {
  const u8 type = field.GetTypeCode();
  if (type == kTypeDate) return Load<u32>(field.GetValuePointer()) == 0;
  return type == kTypeDateTime && Load<u64>(field.GetValuePointer()) == 0;
}

// As a new database reads a date or a time, whatever the settings of this one are.
FBL_String GetCalendarText(const FBL_BaseField& field) {
  CurrentDateSettings = &DefaultDateSettings();
  char text[kMaxNumberText];
  ConvertValueToString(field.GetValuePointer(), field.GetTypeCode(), text, sizeof text);
  return text;
}

void AppendSize(std::string& out, u32 size, const FBL_Language* language) {
  out += '(' + std::to_string(size);
  if (language) {
    out += ",'";
    out += language->GetName().View();
    out += '\'';
  }
  out += ')';
}

}  // namespace

void OBL_DumpSQL::Dump(OBL_DataBase& database) {
  std::vector<OBL_BaseObject*> rest = GetUserObjects(database);
  // A name that can't be written must be met before the file holds anything.
  for (const OBL_BaseObject* const object : rest) {
    Named(*object);
    for (const FBL_BaseField* const field : object->GetFields()) Named(*field);
  }
  Text() += "# Yolvane dump \n#" + std::string(50, '-') + "\n\n";
  std::vector<OBL_BaseObject*> ordered;
  while (!rest.empty()) AddAfterTargets(*rest.front(), rest, ordered);
  for (OBL_BaseObject* const object : ordered) {
    if (object->GetFieldCount() == 0) continue;  // SQL can't make such a table
    DumpStructure(*object);
    DumpData(*object);
  }
}

void OBL_DumpSQL::DumpComment(std::string_view text, const OBL_BaseObject& object) {
  std::string name(object.GetName().View());
  std::replace(name.begin(), name.end(), '\n', ' ');  // would end the comment
  Text().append("#\n# ").append(text).append(" '").append(name).append("'\n#\n\n");
}

void OBL_DumpSQL::DumpStructure(OBL_BaseObject& object) {
  DumpComment("Table structure for", object);
  Text().append("CREATE TABLE ").append(Named(object)).append(" (\n");
  const auto fields = object.GetFields();
  for (FBL_BaseField* const field : fields) DumpField(*field);
  if (fields.empty()) return;
  Text().resize(Text().size() - 2);  // the last comma
  Text() += "\n);\n\n";
}

void OBL_DumpSQL::DumpField(FBL_BaseField& field) {
  std::string& out = Text();
  const u8 type = field.GetTypeCode();
  out.append("\t").append(Named(field)).append(" ").append(GetValueType(type).word);

  if (auto* const text = dynamic_cast<BF_STRING*>(&field)) {
    const bool hasLanguage = IsTextType(type);
    AppendSize(out, text->GetMaxLength(), hasLanguage ? &text->GetLanguage() : nullptr);
  } else if (auto* const blob = dynamic_cast<BF_BLOB*>(&field)) {
    auto* const longText = dynamic_cast<BF_TEXT*>(blob);
    AppendSize(out, blob->GetSegmentSize(), longText ? &longText->GetLanguage() : nullptr);
  } else if (auto* const pointer = dynamic_cast<F_ObjectPTR*>(&field)) {
    const OBL_BaseObject* const target = pointer->GetTarget();
    out += " REFERENCES " + (target ? Named(*target) : "[]");
    static constexpr std::string_view kControls[] = {" SET NULL", " CASCADE", " RESTRICT"};
    out += " ON DELETE";
    // Scripts can set others, which do nothing.
    const u8 control = pointer->GetDeletionControl();
    if (control < std::size(kControls)) out += kControls[control];
  }
  if (HasWritableFormula(field)) {
    out.append(" METHOD(").append(*field.GetProperties().methodText).append(")");
  }
  const u16 flags = field.GetFlags();
  if (!(flags & kNullable)) out += " NOT NULL";
  if (flags & kUnique) out += " UNIQUE";
  if (flags & kIndexed) out += " INDEXED";
  if (flags & kIndexByWords) out += " WORDS";
  if (flags & kCompressed) out += " COMPRESSED";
  out += ",\n";
}

void OBL_DumpSQL::DumpData(OBL_BaseObject& object) {
  DumpComment("Dumping data for table", object);
  OBL_RecordView view(object.GetFields());
  std::string head = "INSERT INTO " + Named(object) + " (";
  for (const FBL_BaseField* const field : view.GetFields()) {
    if (field != view.GetFields().front()) head += ", ";
    head += Named(*field);
  }
  head += ") VALUES (";

  const auto records = object.GetAllRecords();
  for (RecID record = records->NextItem(0); record != 0; record = records->NextItem(record)) {
    view.GoTo(record);
    Text() += head;
    for (FBL_BaseField* const field : view.GetFields()) {
      if (field != view.GetFields().front()) Text() += ", ";
      DumpValue(*field);
    }
    Text() += ");\n";
    mOutput.EndPiece();
  }
  Text() += '\n';
}

void OBL_DumpSQL::DumpValue(FBL_BaseField& field) {
  std::unique_ptr<FBL_String> text;
  try {
    if (field.IsMethod() || !field.IsNull()) text = field.GetString(0xFFFFFFFF);
  } catch (const xFBL_Exception&) {  // the other values of the record are worth having
  }
  const u8 type = field.GetTypeCode();
  const bool isQuoted = !IsNumberType(type) && type != kTypeBoolean;
  // The binary kinds have a text for NULL, too, and a formula has been computed only now.
  const bool hasNoBytes = FormOf(type) == FBL_ValueForm::kBytes && field.IsNull();
  if (!text || (text->IsEmpty() && !isQuoted) || IsNoDate(field) || hasNoBytes) {
    Text() += kNull;
  } else if (FormOf(type) == FBL_ValueForm::kCalendar) {
    AppendQuoted(Text(), GetCalendarText(field));
  } else if (isQuoted) {
    AppendQuoted(Text(), *text);
  } else if (type == kTypeObjectPtr) {
    Text() += std::to_string(GetNewTarget(dynamic_cast<F_ObjectPTR&>(field)));
  } else if (!platform::IsDigit(text->View().back()) || !DumpExactNumber(field)) {
    Text() += text->View();  // also INF and NAN
  }
}

RecID OBL_DumpSQL::GetNewTarget(const F_ObjectPTR& pointer) {
  const OBL_BaseObject* const table = pointer.GetTarget();
  if (!table) return 0;
  auto found = mTargets.find(table);
  if (found == mTargets.end()) found = mTargets.emplace(table, *table->GetAllRecords()).first;
  const auto records = found->second.Items();
  const RecID target = Load<u32>(pointer.GetValuePointer());
  const auto place = std::lower_bound(records.begin(), records.end(), target);
  const bool isThere = place != records.end() && *place == target;
  return isThere ? static_cast<RecID>(place - records.begin()) + 1 : 0;
}
