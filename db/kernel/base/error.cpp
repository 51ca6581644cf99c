/*
 * Finds the texts of error codes and gives exceptions their message. ErrorIndex searches the
 * table, ErrorText turns the position into a text, and what() falls back on that text when the
 * exception carries no message of its own. GetErrorString is built on what(), so the two agree.
 * The table is constant, so looking up a code needs no lock and allocates nothing.
 */
#include "db/kernel/base/error.h"

#include <algorithm>
#include <iterator>

namespace {

// One row of the table. The text must not be null, because ErrorText makes a string view of it,
// which reads up to the NUL.
struct ErrorEntry {
  i32 code;
  const char* text;
};

// Scripts show these texts and may compare them: they stay as they are, misspellings included.
constexpr ErrorEntry FBL_ErrorCodeTable[] = {
    {0, "No error"},
    {300, "Internal error"},
    {301, "DataFile error"},
    {302, "Table error"},
    {303, "Field error"},
    {304, "Index error"},
    {305, "Parser error"},
    {306, "Cache not exists"},
    {307, "Assertion fail"},
    {308, "Assertion NULL"},
    {309, "Cache is small for this database"},
    {310, "Wrong parameter type"},
    {320, "Can not open a new version"},
    {321, "Can not read domain"},
    {322, "File not found"},
    {323, "BaseObject not found"},
    {324, "Field not found"},
    {325, "Wrong password"},
    {326, "Wrong encryption key"},
    {327, "Database is not opened"},
    {328, "Wrong structure encryption key"},
    {340, "Field not indexed"},
    {341, "Field is constant"},
    {342, "Field is method"},
    {343, "Field is composed"},
    {344, "Field is unique"},
    {345, "Index not sorted"},
    {346, "Field name not unique"},
    {347, "Field is not method"},
    {348, "Error of inventory page of VarChar field"},
    {349, "Cannot create a field"},
    {350, "Language not found"},
    {351, "VarChar field corrupted"},
    {360, "Table is empty"},
    {361, "Table is corrupted"},
    {362, "Record not found"},
    {370, "Index corrupted"},
    {371, "Cannot to build index"},
    {372, "Error of inventory page of Index"},
    {380, "Need a value"},
    {381, "Need left bound"},
    {382, "Need right bound"},
    {390, "Wrong dbRef"},
    {391, "Wrong boRef"},
    {392, "Wrong fldRef"},
    {393, "Wrong CursorRef"},
    {500, "OBL internal error"},
    {501, "BaseObject error"},
    {502, "Relation error"},
    {503, "Database error"},
    {510, "Wrong database name"},
    {520, "Wrong base number"},
    {521, "Wrong child type"},
    {522, "Object is not empty"},
    {523, "Corrupted chain"},
    {524, "Expected BaseObject not found"},
    {525, "Expected field fot found"},
    {550, "Can not relate"},
    {551, "Relation is not empty"},
    {600, "Expected key word SELECT"},
    {601, "Expected key word FROM"},
    {602, "Table Not Found"},
    {603, "Field Not Found"},
    {604, "Syntax error"},
    {605, "Can't be updated"},
    {606, "Expected key word NULL"},
    {607, "Expected '('"},
    {608, "Expected ')'"},
    {609, "Expected expression"},
    {610, "Wrong field type"},
    {611, "Not string field"},
    {612, "Expected value"},
    {613, "Wrong link"},
    {614, "Ambiguous link"},
    {615, "Missing link"},
    {616, "Wrong expression"},
    {617, "Mixed agregate and normal functions"},
    {618, "Expected ','"},
    {619, "Not enough parameters"},
    {620, "Expected key word TABLE"},
    {621, "Expected key word WHERE"},
    {622, "Expected key word INTO"},
    {623, "Expected key word VALUES"},
    {624, "Expected key word SET"},
    {625, "Expected '='"},
    {626, "Expected '.'"},
    {627, "Invalid field length"},
    {628, "Invalid field value"},
    {629, "Missing field values"},
    {630, "Expected string constant"},
    {640, "ORDER BY field must be from table that has at least one SELECTed field."},
};

}  // namespace

// Searches from the front, so the rows need no order, and of two rows with the same code the first
// would count. The result is a place in the table, not a code: 0 gives 1, 300 gives 2 and 310
// gives 12. A row inserted in the middle therefore shifts the result for all codes after it.
u32 ErrorIndex(i32 code) {
  const auto* found = std::find_if(std::begin(FBL_ErrorCodeTable), std::end(FBL_ErrorCodeTable),
                                   [code](const ErrorEntry& entry) { return entry.code == code; });
  return found == std::end(FBL_ErrorCodeTable)
             ? 0
             : static_cast<u32>(found - std::begin(FBL_ErrorCodeTable)) + 1;
}

std::string_view ErrorText(i32 code) {
  const u32 index = ErrorIndex(code);
  // Position 0 must be caught first, since index - 1 would wrap round to a huge subscript.
  return index == 0 ? "" : FBL_ErrorCodeTable[index - 1].text;
}

// Allocates the message once, here, so this constructor can throw for lack of memory where the one
// with a code alone doesn't. An empty message still replaces the code's text, because what() asks
// only whether there is a message object.
xFBL_Exception::xFBL_Exception(i32 code, std::string_view message)
    : mCode(code), mMessage(std::make_shared<const FBL_String>(message)) {}

void xFBL_Exception::GetErrorString(FBL_String* out) const {
  // The length is measured again up to the first NUL, so a message with a NUL inside is cut there.
  if (out) out->Assign(std::string_view(what()));
}

// Must not throw, and so returns a pointer to text that already exists: the message, which the
// copies of an exception share, or a literal, which outlives them all.
const char* xFBL_Exception::what() const noexcept {
  // The texts of the table are literals, so their views end with a NUL.
  return mMessage ? mMessage->CString() : ErrorText(mCode).data();
}
