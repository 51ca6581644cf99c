/*
 * Moves a field's single current value between memory, text, its value file and its index. A
 * stored change runs in a fixed order: the old value is kept aside and compared, its keys leave
 * the index, the record is written, and the new keys enter. Calculated fields take the same paths,
 * but their value and null flag come from a formula and are valid only after it was computed.
 * Clones share properties, files and index with their source, while each object has its own
 * current value and record.
 */
#include "db/kernel/field/base_field.h"

#include <algorithm>

#include "db/kernel/base/error.h"
#include "db/kernel/base/value_text.h"
#include "db/kernel/field/evaluation.h"
#include "db/kernel/field/field_items.h"
#include "platform/ascii.h"

// ---- Who and where

FBL_BaseField::FBL_BaseField(const char* name, u8 typeCode, u16 flags) {
  if (!name) return;
  // Must precede UseIndex and SetFlag: without properties there is nowhere to keep the index or
  // the flags.
  mProperties = MakeSharable<FBL_FieldProperties>(*this);
  mProperties->typeCode = typeCode;
  mProperties->name = name;
  UseIndex<FBL_FieldIndex>();
  FBL_BaseField::SetFlag(flags, false);
}

FBL_BaseField::~FBL_BaseField() = default;

FBL_ItemTable* FBL_BaseField::GetItemTable() const {
  return mTable && !HasTemporaryOwner() ? mTable->GetDataBase().GetItemTable() : nullptr;
}

void FBL_BaseField::Attach(FBL_FieldTable* table, bool open, bool noCompile) {
  if (!table) return;
  // Set before the rest, because CompileMethod does nothing without a table and
  // CreateStorageObjects reaches the record file through it.
  mTable = table;
  if (open) {
    const u16 position = table->AddField(this);
    try {
      if (!noCompile && mProperties->methodText) CompileMethod();
      CreateStorageObjects(position);
      GetIndex().AttachIndex();
    } catch (...) {
      // A field whose formula or storage failed must not stay in the table's list.
      table->RemoveField(this);
      throw;
    }
  }
  mCurrentRecID = table->GetCurrentRecord();
}

void FBL_BaseField::CopyProperties(FBL_BaseField& source, FBL_FieldTable* table) {
  CopyKindProperties(source);
  mProperties = source.mProperties;
  mCloneSource = &source;
  mOwner = source.mOwner;
  Attach(table, true, true);  // the fields that a formula reads may still be missing
}

// ---- The current value

void FBL_BaseField::SetValue(const void* value) {
  std::memcpy(mValue, value, GetValueSize());
  mIsNull = false;
  mHasChanged = true;
}

u32 FBL_BaseField::GetValue(void* out) const {
  const u32 size = GetValueSize();
  std::memcpy(out, mValue, size);
  return size;
}

void FBL_BaseField::SetBlank() {
  std::memset(mValue, 0, GetValueSize());
  mIsNull = true;
  mHasChanged = true;
}

i32 FBL_BaseField::CompareValue(const void* other) const {
  const i32 order = Compare(mValue, other);
  // Reduces any result of Compare to its sign: 7 gives 1 - 0, -3 gives 0 - 1.
  return (order > 0) - (order < 0);
}

// ---- As text

char* FBL_BaseField::ValueToText(char* out, u32 size) {
  if (size == 0) return out;
  // Comes before IsNull, since for a calculated field it sets the null flag too.
  UpdateCalculatedValue();
  *out = 0;
  return IsNull() ? out : ConvertValueToString(mValue, GetTypeCode(), out, size);
}

std::unique_ptr<FBL_String> FBL_BaseField::GetString(u32 maxLength) {
  // The minimum is taken before the 1 is added for the NUL: with a longest text of 10 and a
  // maxLength of 0xFFFFFFFF this makes 11 bytes, where maxLength + 1 would wrap to 0.
  std::vector<char> text(std::min(GetMaxTextLength(), maxLength) + 1);
  const char* const end = ValueToText(text.data(), static_cast<u32>(text.size()));
  if (IsNull()) return nullptr;
  return std::make_unique<FBL_String>(std::string_view(text.data(), end - text.data()));
}

std::unique_ptr<FBL_String> FBL_BaseField::GetXmlString(u32 /*indent*/) {
  auto text = GetString(0xFFFFFFFF);
  if (text) text->EscapeXml();
  return text;
}

void FBL_BaseField::SetFromText(const char* text) {
  ConvertStringToValue(mValue, GetTypeCode(), GetValueSize(), text);
  mIsNull = false;
  mHasChanged = true;
}

void FBL_BaseField::SetFromUTF8(FBL_String& text) {
  text.AssignUTF8(nullptr);
  SetFromText(text.CString());
}

// ---- Records

u32 FBL_BaseField::LoadRecord(RecID record, void* out) {
  const u32 size = GetValueSize();
  if (!out) {
    mCurrentRecID = record;
    mHasChanged = false;
    mIsNull = GetFiles().IsNullRecord(record);
    if (mIsNull || record == 0) {
      std::memset(mValue, 0, size);
      return size;
    }
    out = mValue;
  } else if (HasMethod()) {
    CalculateMethod(record, out);
    return size;
  }
  if (FBL_EmbededFile* const file = mProperties->files.values.get()) {
    // Records count from 1: record 3 of a 4-byte field lies at byte 8. The product is made in 64
    // bits, so large files don't wrap.
    file->SetPosition(u64{record - 1} * size);
    file->Read(out, size);
    if (file->IsSwapped()) SwapBytes(out, size, true);
  }
  return size;
}

void FBL_BaseField::StoreRecord(RecID record) {
  mCurrentRecID = record;
  if (mProperties->files.nulls) {
    // The null flag of a calculated field is stale until its formula has run, and the run uses
    // mCurrentRecID, set above.
    if (HasMethod()) UpdateCalculatedValue();
    GetFiles().StoreNullBit(record, mIsNull);
  }
  if (FBL_EmbededFile* const file = mProperties->files.values.get()) {
    const u32 size = GetValueSize();
    file->SetPosition(u64{record - 1} * size);
    if (file->IsSwapped()) {
      // Swaps a copy, because mValue has to stay in the machine's byte order.
      std::vector<u8> stored(mValue, mValue + size);
      SwapBytes(stored.data(), size, false);
      file->Write(stored.data(), size);
    } else {
      file->Write(mValue, size);
    }
  }
  mHasChanged = false;
}

void FBL_BaseField::SetNullBit(RecID record) {
  if (GetFiles().IsNullRecord(record)) GetFiles().StoreNullBit(record, false);
}

// ---- Keys

void FBL_BaseField::SetCipher(const FBL_CipherHandle& cipher, FBL_EmbededFile::CipherUse use) {
  if (FBL_EmbededFile* const file = GetFiles().GetEncipheredFile()) file->SetCipher(cipher, use);
  if (FBL_SecondaryIndex* const index = GetIndex().GetFile()) index->SetCipher(cipher, use);
}

// ---- Files

void FBL_BaseField::CreateStorageObjects(u16 position) {
  FBL_FieldFiles& files = GetFiles();
  if (mTable) {
    FBL_FileId id = GetRecordFile().GetId();
    id.position = position;
    // Clones come here with the files they share with their source; the test keeps them from
    // replacing its open file object.
    if ((GetFlags() & kValueFile) && !files.values) {
      files.values = MakeValueFile(files.ChooseContainerFile(false), id);
    }
    files.CreateNullsFile();
  }
  if (mCloneSource == this) GetFiles().InheritEncryption();
}

void FBL_BaseField::OpenFiles() {
  GetFiles().OpenFiles();
  GetIndex().AttachIndex();
}

void FBL_BaseField::SetRecordCount(u32 maxRecID) {
  if (FBL_EmbededFile* const file = GetFiles().values.get()) {
    FBL_OpenedFile opened(*file);
    file->SetLength(u64{maxRecID} * GetValueSize());
    opened.Close();
  }
  if (GetFiles().nulls) GetFiles().nulls->SetBitCount(maxRecID);
}

// Files of these names that are there already belong to nobody: an interrupted run left them.
void FBL_BaseField::Create() {
  DeleteFiles();
  GetFiles().CreateFiles();
  SetRecordCount(GetRecordFile().maxRecID);
  OpenFiles();
  GetIndex().DropIndexFile();
  if (FBL_SecondaryIndex* const index = GetIndex().GetFile()) {
    FBL_OpenedFile opened(*index);  // builds it
    opened.Close();
  }
  StoreItems();
}

void FBL_BaseField::SetFileIds(u16 position) {
  GetIndex().SetFileId(position);
  GetFiles().SetFileIds(position);
}

// ---- Calculated fields

namespace {

// Whether two formulas say the same: letter case counts between quotes only.
bool IsSameFormula(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  char quote = 0;
  bool isEscaped = false;
  for (size_t i = 0; i < a.size(); ++i) {
    const char c = a[i];
    // Both texts agree up to this place, so the quote state read from a holds for b as well.
    if (quote ? c != b[i] : platform::ToUpper(c) != platform::ToUpper(b[i])) return false;
    if (isEscaped) {
      isEscaped = false;
    } else if (quote) {
      // The character after a backslash is passed over, so an escaped quote doesn't end the
      // literal.
      isEscaped = c == '\\';
      if (c == quote) quote = 0;
    } else if (c == '\'' || c == '"') {
      quote = c;
    }
  }
  return true;
}

}  // namespace

void FBL_BaseField::UpdateCalculatedValue() {
  RequireOwnKey();
  if (HasMethod()) mIsNull = !CalculateMethod(mCurrentRecID, mValue);
}

bool FBL_BaseField::IsMethodDirty() {
  FBL_FieldProperties& properties = *mProperties;
  const OBL_Item* const method = GetMethod();
  // The evaluating flag is shared by clones and ends the walk when a formula leads back to its own
  // field.
  if (!method || properties.isEvaluating) return false;
  const FBL_EvaluationMark mark(properties);
  return method->IsDirty();
}

void FBL_BaseField::SetMethodText(const char* text, bool store, bool compile) {
  FBL_FieldProperties& properties = *mProperties;
  if (properties.files.values) return;  // a field that stores its values goes on doing so
  const FBL_String formula(text);
  FBL_WholeChange change(store ? GetStoredDataBase() : nullptr);
  if (properties.methodText) {
    // Leaves before any index is dropped; a formula that differs only in letter case isn't stored
    // either.
    if (IsSameFormula(*properties.methodText, formula)) return;
    // Indexes of formulas that read this field hold keys computed from its old formula, as does
    // its own index.
    if (mOwner) mOwner->DropDependentMethodIndexes(this);
    GetIndex().DropIndexFile();
  }
  properties.method = nullptr;
  properties.methodText = std::make_unique<FBL_String>(formula);
  SetFlag(kIsMethod, store);
  ClearFlag(kValueFile, store);
  if (compile) {
    if (mOwner && mTable) mOwner->RecompileMethodFields();  // that of the clones too
    // Throws for a formula that can't be compiled, and then neither the items below nor Finish are
    // reached.
    CompileMethod();
  }
  if (store && MayStoreItems()) {
    FBL_ItemTable& items = *GetItemTable();
    items.SetIntValue(properties.itemRow, kItemMethod, IsMethod());
    items.SetTextValue(properties.itemRow, kItemMethodText, formula.CString());
  }
  change.Finish();
}

// A derived object has formulas of its own over its clones of the fields: those hold the values
// that it is changing. Other clones have the formula of the field that they were made from.
void FBL_BaseField::CompileMethod() {
  FBL_FieldProperties& properties = *mProperties;
  // The source's formula lies in the shared properties, where its clones find it; one in mMethod
  // takes precedence for this object alone.
  std::unique_ptr<OBL_Item>& method = mCloneSource == this ? properties.method : mMethod;
  method = nullptr;
  if (!mOwner || !mTable || !properties.methodText) return;
  try {
    if (!FormulaCompiler) throw xFBL_ParserError();
    method = FormulaCompiler(properties.methodText->CString(), *mTable);
  } catch (...) {
    // An item must be there even so: HasMethod stays true, and the field goes on being treated as
    // calculated.
    method = std::make_unique<OBL_Item>();  // NULL for every record
    throw;
  }
}

// ---- Changing a stored record

namespace {

// Frees what LoadOldValue has kept, on every way out.
struct OldValueScope {
  ~OldValueScope() { field.FreeOldValue(); }
  FBL_BaseField& field;
};

}  // namespace

bool FBL_BaseField::StoreChange(RecID record, bool keepsIndex) {
  const OldValueScope old{*this};
  bool isChanged = true;  // also when what is stored can't be read
  GetIndex().TryIndex([&] {
    LoadOldValue();
    isChanged = IsChanged();
  });
  if (!isChanged) {
    mHasChanged = false;
    return false;
  }
  // When record 7 goes from 5 to 9, the key 5 leaves here, 9 is written, and then 9 enters.
  if (keepsIndex) GetIndex().TryIndex([&] { IndexRemove(record); });
  try {
    StoreRecord(record);
  } catch (...) {
    // The old keys may be gone while the file still holds the old value, so index and file can't
    // be relied on to agree.
    GetIndex().GiveUpIndex();
    throw;
  }
  if (keepsIndex) GetIndex().TryIndex([&] { IndexInsert(record); });
  return true;
}

void FBL_BaseField::IndexRemoveStored(RecID record) {
  const OldValueScope old{*this};
  GetIndex().TryIndex([&] {
    // Makes the formula read stored values, since the fields it uses may hold changed ones for
    // this record.
    const FBL_StoredValues formulaInput(HasMethod());
    if (GetIndex().GetFile()) LoadOldValue();  // the current one may be unreadable
    IndexRemove(record);
  });
}

// None for NULL.
FBL_SecondaryIndex::Keys FBL_BaseField::MakeCurrentKeys(RecID record) {
  mKeys.Clear();
  if (!HasMethod()) {
    if (!IsNull()) MakeKeys(record, mValue, mKeys);
    return mKeys.Keys();
  }
  std::vector<u8> value(GetValueSize() + 1);
  // The call stands first because it fills the buffer. In a field that isn't Nullable a NULL
  // result is indexed as the zeros left there.
  if (CalculateMethod(record, value.data()) || !(GetFlags() & kNullable)) {
    MakeKeys(record, value.data(), mKeys);
  }
  return mKeys.Keys();
}

void FBL_BaseField::IndexInsert(RecID record) {
  if (record == 0) record = mCurrentRecID;
  GetIndex().DropSortHelper();
  if (FBL_SecondaryIndex* const index = GetIndex().GetFile()) {
    index->InsertRecord(record, MakeCurrentKeys(record));
  }
}

void FBL_BaseField::IndexRemove(RecID record) {
  if (record == 0) record = mCurrentRecID;
  GetIndex().ClearSortEntry(record);
  FBL_SecondaryIndex* const index = GetIndex().GetFile();
  if (!index) return;
  // Keys come from the value kept aside if there is one. A caller of LoadOldValue must therefore
  // call FreeOldValue, or a later removal would use keys of another record.
  if (!mHasOldValue) return index->RemoveRecord(record, MakeCurrentKeys(record));
  mKeys.Clear();
  if (!mIsOldNull) MakeKeys(record, mOldValue.data(), mKeys);
  index->RemoveRecord(record, mKeys.Keys());
}

void FBL_BaseField::LoadOldValue() {
  mOldValue.assign(GetValueSize() + 1, 0);
  mIsOldNull = false;
  if (HasMethod()) {
    mIsOldNull = !CalculateMethod(mCurrentRecID, mOldValue.data());
  } else if (mCurrentRecID != 0) {
    // Asked first, as LoadRecord with a buffer ignores the NULL bit. NULL and record 0 leave the
    // zeros from above.
    mIsOldNull = GetFiles().IsNullRecord(mCurrentRecID);
    if (!mIsOldNull) LoadRecord(mCurrentRecID, mOldValue.data());
  }
  // The same rule as in IsNull; otherwise IsChanged would see a difference in fields that can't be
  // NULL.
  mIsOldNull = mIsOldNull && (GetFlags() & kNullable) != 0;
  // Set last, so a load that throws doesn't mark a half-read value as usable.
  mHasOldValue = true;
}

bool FBL_BaseField::IsChanged() {
  if (IsNull() != mIsOldNull) return true;
  // Compares bytes, not meaning: 0.0 and -0.0 count as a change. Two NULLs are equal whatever
  // their bytes.
  return !mIsOldNull && std::memcmp(mValue, mOldValue.data(), GetValueSize()) != 0;
}

void FBL_BaseField::FreeOldValue() {
  mHasOldValue = false;
  mIsOldNull = true;
  mOldValue.clear();
}

// One count per thread, so a scope in one thread doesn't change what formulas read in another.
thread_local u32 FBL_StoredValues::sScopes = 0;
