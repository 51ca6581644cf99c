/*
 * Prints the records of a cursor as a table with aligned columns. GetColumns collects the fields
 * once; they follow the cursor, so the same Column gives the value of another record after a step
 * of ForEachRecord. A first pass finds the widths, then PrintRow prints the names, the dashes and,
 * in a second pass, the values.
 */
#include "host/console/result_table.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>
#include <vector>

#include "host/console/terminal_text.h"

namespace console {
namespace {

// The types of fields that are shown in another way than numbers, by YField.Type.
enum : int {
  kBoolean = 2,
  kString = 10,
  kDate = 12,
  kTime = 13,
  kDateTime = 14,
  kText = 17,
  kPicture = 19,
  kBlob = 21,
  kFixedBinary = 24,
  kVarBinary = 25,
  kVarChar = 26,
};

// What isn't listed counts as a number, an unknown type too, and is set to the right.
bool IsNumber(int type) {
  constexpr int kOthers[] = {kBoolean, kString, kDate,        kTime,      kDateTime, kText,
                             kPicture, kBlob,   kFixedBinary, kVarBinary, kVarChar};
  return std::find(std::begin(kOthers), std::end(kOthers), type) == std::end(kOthers);
}

// As SQL writes bytes.
std::string ToDigits(std::string_view bytes) {
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::string text;
  for (const unsigned char byte : bytes) {
    if (!text.empty()) text += ' ';
    // The byte 0x4B gives "4B": its upper half 4 and its lower half 11 pick the digits. Signed
    // bytes from 0x80 on would give negative indexes.
    text += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return text;
}

struct Column {
  host::Object field;  // shows the cursor's current record
  std::string name;
  int type;
  std::size_t width;

  std::string Value() const {
    // The text comes first, since reading it is what computes a calculated field.
    const std::string text = Text();
    return field.Get("IsNull").AsBoolean() ? "NULL" : text;
  }
  std::string Text() const {
    if (type == kPicture || type == kBlob) {
      return std::to_string(field.Call("GetDataSize").AsInteger()) + " bytes";
    }
    const std::string text = field.Call("GetString").AsString();
    return type == kFixedBinary || type == kVarBinary ? ToDigits(text) : text;
  }
};

std::vector<Column> GetColumns(const host::Object& cursor) {
  std::vector<Column> columns;
  const int count = cursor.Get("FieldCount").AsInteger();
  for (int i = 1; i <= count; ++i) {
    host::Object field = cursor.Call("Field", i).AsObject();
    const std::string name = field.Get("Name").AsString();
    const int type = field.Get("Type").AsInteger();
    // The name sets the least width; the first pass widens it where a value is longer.
    columns.push_back({std::move(field), name, type, name.size()});
  }
  return columns;
}

template <class Action>
void ForEachRecord(const host::Object& cursor, Action action) {
  // For an empty result FirstRecord is false, and the action doesn't run at all.
  for (bool isThere = cursor.Call("FirstRecord").AsBoolean(); isThere;
       isThere = cursor.Call("NextRecord").AsBoolean()) {
    action();
  }
}

template <class GetCell>
void PrintRow(const std::vector<Column>& columns, GetCell getCell) {
  std::string row;
  for (const Column& column : columns) {
    const std::string cell = getCell(column);
    // With a width of 5, "42" gets three blanks, in front if it is a number. The minimum keeps the
    // unsigned subtraction from wrapping around if a cell is longer than its column.
    const std::string padding(column.width - std::min(column.width, cell.size()), ' ');
    if (!row.empty()) row += "  ";
    row += IsNumber(column.type) ? padding + cell : cell + padding;
  }
  // For a row of nothing but blanks find_last_not_of gives npos, and npos + 1 is 0, so the whole
  // row is erased.
  row.erase(row.find_last_not_of(' ') + 1);
  std::printf("%s\n", ToTerminal(row).c_str());
}

}  // namespace

// The records are read twice, so that a large result needs no memory.
void PrintTable(const host::Object& cursor) {
  std::vector<Column> columns = GetColumns(cursor);
  int count = 0;
  ForEachRecord(cursor, [&] {
    ++count;
    for (Column& column : columns) column.width = std::max(column.width, column.Value().size());
  });

  PrintRow(columns, [](const Column& column) { return column.name; });
  PrintRow(columns, [](const Column& column) { return std::string(column.width, '-'); });
  ForEachRecord(cursor, [&] { PrintRow(columns, [](auto& column) { return column.Value(); }); });
  std::printf("(%d %s)\n", count, count == 1 ? "row" : "rows");
}

}  // namespace console
