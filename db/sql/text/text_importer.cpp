/*
 * Reads a delimited text record by record and adds each to the base object that the fields belong
 * to. Run reads the first record itself, to see whether there is anything to add and how long a
 * record is. ImportAll therefore starts with a record at hand and asks the reader for the next one
 * only at the end of its loop.
 */
#include "db/sql/text/text_importer.h"

#include <algorithm>
#include <optional>

#include "db/kernel/base/byte_order.h"
#include "db/kernel/field/blob_field.h"
#include "db/sql/text/bulk_addition.h"
#include "db/sql/text/date_text.h"
#include "db/sql/text/record_view.h"

namespace {

bool TakesText(const FBL_BaseField* field) {
  return field && !field->IsMethod() && field->GetTypeCode() != kTypeBLOB &&
         field->GetTypeCode() != kTypePicture;
}

// Building the indexes anew costs about as much as adding a tenth of the records one by one.
bool IsLargeAddition(const OBL_BaseObject& object, const FBL_DelimitedReader& reader) {
  // One record has been read, so the position is about the length of a record, and it must not be
  // 0 here. A text of 8000 bytes with a first record of 8 promises 1000 records, which is large
  // for an object with fewer than 10000.
  const u64 expected = reader.GetLength() / reader.GetPosition();
  return expected > object.GetRecordCount() / 10;
}

}  // namespace

FBL_TextImporter::FBL_TextImporter(std::vector<FBL_BaseField*> fields, OBL_TextFile file)
    : FBL_Task(file.taskName ? file.taskName : "Import"),
      mFields(std::move(fields)),
      mDelimiters{file.fieldDelimiter, file.lineDelimiter},
      mFile(std::move(file.file)) {}

void FBL_TextImporter::Run() {
  const FBL_StTask finished(*this);
  SetState(kRunning);
  const FBL_OpenedFile opened(*mFile);
  FBL_DelimitedReader reader(*mFile, mDelimiters);
  // Any field that isn't null leads to the base object. The search has to come before unsuitable
  // fields become null below, or a list of BLOBs alone would lead nowhere.
  const auto field = std::find_if(mFields.begin(), mFields.end(), [](auto* f) { return f; });
  if (field != mFields.end() && reader.Next() && reader.IsComplete()) {
    OBL_BaseObject& object = GetBaseObject(**field);
    if (object.GetOwnTable()->IsReadOnly()) throw xFBL_Exception(kErrorCannotBeUpdated);
    // A null keeps its place in the list, so the fields behind it still meet their own columns.
    std::replace_if(
        mFields.begin(), mFields.end(), [](auto* f) { return !TakesText(f); }, nullptr);
    ImportAll(object, reader);
    object.Flush();
  }
  Notify(100);
  if (!IsStopped()) Notify(200);
}

void FBL_TextImporter::ImportAll(OBL_BaseObject& object, FBL_DelimitedReader& reader) {
  std::optional<OBL_BulkAddition> bulk;
  // It ends with this function, before Run flushes the object.
  if (IsLargeAddition(object, reader)) bulk.emplace(object);
  const double step = static_cast<double>(reader.GetLength()) / 100;
  double threshold = step;
  do {
    // Without this, a field whose column is empty or missing would keep the value of the record
    // before.
    object.SetBlank();
    SetValues(reader);
    AddRecord(object);
    if (static_cast<double>(reader.GetPosition()) > threshold) {
      threshold += step;
      AdvanceProgress();
    }
  } while (!IsStopped() && reader.Next());
}

void FBL_TextImporter::SetValues(const FBL_DelimitedReader& reader) {
  const u32 count = std::min(static_cast<u32>(mFields.size()), reader.ColumnCount());
  for (u32 column = 0; column < count; ++column) {
    if (!mFields[column]) continue;
    reader.GetValue(column, mValue);
    if (!mValue.empty()) SetValue(*mFields[column]);
  }
}

void FBL_TextImporter::SetValue(FBL_BaseField& field) {
  const u32 length = static_cast<u32>(mValue.size());
  switch (field.GetTypeCode()) {
    case kTypeText:
      return dynamic_cast<BF_BLOB&>(field).WriteData(mValue.data(), length, 0);
    case kTypeFixedBinary:
    case kTypeVarBinary: {
      // A length and the bytes, which may be any.
      const u16 size = static_cast<u16>(std::min<u32>(length, 0xFFFF));
      // The length was taken before these two bytes go in front, so it counts the value alone, up
      // to 65535.
      mValue.insert(0, 2, '\0');
      Store<u16>(mValue.data(), size);
      return field.SetValue(mValue.data());
    }
    case kTypeDate:
    case kTypeTime:
    case kTypeDateTime:
      return SetDateFromText(field, mValue);
    default:
      return field.SetFromText(mValue.c_str());
  }
}

void FBL_TextImporter::AddRecord(OBL_BaseObject& object) {
  try {
    // A refused record throws before Append, so its number never gets into the set.
    mNewRecords->Append(object.AddRecord());
  } catch (const xFBL_FieldIsUnique&) {
  }
}
