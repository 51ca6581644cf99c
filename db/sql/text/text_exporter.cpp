/*
 * Turns rows into delimited text, either by walking a table or by moving a record view through a
 * set. Both constructors fill the same list of fields, so WriteLine and AppendValue needn't know
 * where a row comes from. Run picks the source by whether mTable is set, and the lines gather in
 * the output until EndPiece or Finish writes them.
 */
#include "db/sql/text/text_exporter.h"

#include "db/kernel/field/blob_field.h"

namespace {

constexpr u32 kMaxValueText = 0xFFFF;  // no field but a Text has more

const char* GetTaskName(const OBL_TextFile& file) {
  return file.taskName ? file.taskName : "Export";
}

}  // namespace

FBL_TextExporter::FBL_TextExporter(OBL_I_Table& table, OBL_TextFile file)
    : FBL_Task(GetTaskName(file)),
      mTable(&table),
      mDelimiters{file.fieldDelimiter, file.lineDelimiter},
      mOutput(std::move(file.file)),
      mValue(kMaxValueText + 1) {
  for (u16 column = 1; column <= table.GetFieldCount(); ++column) {
    mFields.push_back(table.GetField(column));
  }
}

// The set is kept by its address and has to outlive the task. mFields is filled from mView, so
// mView must stay declared before it.
FBL_TextExporter::FBL_TextExporter(const FBL_Set& records,
                                   const std::vector<FBL_BaseField*>& fields, OBL_TextFile file)
    : FBL_Task(GetTaskName(file)),
      mRecords(&records),
      mView(std::make_unique<OBL_RecordView>(fields)),
      mFields(mView->GetFields()),
      mDelimiters{file.fieldDelimiter, file.lineDelimiter},
      mOutput(std::move(file.file)),
      mValue(kMaxValueText + 1) {}

void FBL_TextExporter::Run() {
  const FBL_StTask finished(*this);
  SetState(kRunning);
  // WriteLine needs at least one field, as it replaces the last character of the text. Without
  // fields the file still ends up empty and closed.
  if (!mFields.empty()) {
    if (mTable) {
      ExportTable();
    } else {
      ExportRecords();
    }
  }
  mOutput.Finish();
  Notify(100);
  if (!IsStopped()) Notify(200);
}

void FBL_TextExporter::ExportTable() {
  FBL_ProgressPacer progress(*this, mTable->GetRecordCount());
  for (bool hasRow = mTable->First(); hasRow && !IsStopped(); hasRow = mTable->Next()) {
    WriteLine();
    progress.ItemDone();
  }
}

void FBL_TextExporter::ExportRecords() {
  FBL_ProgressPacer progress(*this, mRecords->Count());
  const auto iterator = mRecords->CreateIterator();
  for (RecID record = iterator->FirstItem(); record != 0 && !IsStopped();
       record = iterator->NextItem()) {
    mView->GoTo(record);
    WriteLine();
    progress.ItemDone();
  }
}

void FBL_TextExporter::WriteLine() {
  for (FBL_BaseField* const field : mFields) {
    AppendValue(*field);
    mOutput.Text() += mDelimiters.field;
  }
  // Every value has left a field delimiter behind it, and the last one becomes the line's end:
  // "3,x," turns into "3,x" and the line delimiter.
  mOutput.Text().back() = mDelimiters.line;
  mOutput.EndPiece();
}

void FBL_TextExporter::AppendValue(FBL_BaseField& field) {
  size_t length = 0;
  if (auto* const blob = dynamic_cast<BF_BLOB*>(&field)) {
    if (field.GetTypeCode() == kTypeText) {
      length = blob->GetDataSize();
      // The buffer only grows, so later texts reuse the room of the longest one.
      if (length > mValue.size()) mValue.resize(length);
      if (length != 0) blob->ReadData(mValue.data(), static_cast<u32>(length), 0);
    }
  } else {
    const char* const end = field.ValueToText(mValue.data(), kMaxValueText + 1);
    length = static_cast<size_t>(end - mValue.data());
  }
  AppendColumn(mOutput.Text(), {mValue.data(), length}, mDelimiters);
}
