/*
 * Pairs a table's declaration with the kernel object that stores it, and each of its fields with a
 * kernel field. Bind comes first, as the methods that create or match fields work on mKernel; then
 * CreateKernelFields makes stored fields from the declared ones, or BindFields matches them by
 * name. Changes to the stored structure go through the kernel, after which FollowKernelFields
 * brings mFields in line, in derived tables too. Wrappers can be deleted on the way, so pointers
 * to them must not be kept across such a change. Record operations are passed on to the kernel
 * object.
 */
#include "db/binding/kit/base_object.h"

#include <algorithm>

#include "db/binding/kit/kit_database.h"
#include "db/binding/kit/typed_fields.h"
#include "db/kernel/base/error.h"
#include "db/kernel/object/sort_order.h"

YDK_BaseObject* CurrentKitBaseObject = nullptr;

namespace {

constexpr u32 kMaxName = 255;
constexpr const char* kRecIDName = "RecID";
// CreateKernelFields hands on these flags alone; other bits of a declaration don't reach the
// kernel.
constexpr u16 kDeclarableFlags = kIndexed | kUnique | kNullable | kIndexByWords | kCompressed;

}  // namespace

YDK_BaseObject::YDK_BaseObject(YDK_DataBase& database, const char* name)
    : mDataBase(database), mName(name, kMaxName) {
  // RecID takes index 0, so the number of every other field is its index in mFields. Loops over
  // the table's own fields therefore start at 1.
  AddField(std::make_unique<YDK_ULong>(kRecIDName));
}

// Script objects are released meanwhile: they must find this object whole.
YDK_BaseObject::~YDK_BaseObject() {
  if (CurrentKitBaseObject == this) CurrentKitBaseObject = nullptr;
  script.Cut();
  while (!mFields.empty()) {
    // Taken out of the list before it is destroyed, so that a look-up made meanwhile meets no
    // half-destroyed field.
    const std::unique_ptr<YDK_Field> last = std::move(mFields.back());
    mFields.pop_back();
  }
}

void YDK_BaseObject::SetName(const char* name) {
  if (!name) return;
  if (mKernel) {
    const OBL_BaseObject* const other = mDataBase.GetKernel().FindBaseObject(name);
    if (other && other != mKernel) throw xOBL_BaseObjectError();
    // Setting the name that the table already has is allowed in a read-only database. Both checks
    // come before the change, so a refusal leaves the two names as they were.
    if (mName != name) mDataBase.RequireWritable();
    mKernel->SetName(name);
  }
  mName.Assign(name);
}

// ---- Binding

void YDK_BaseObject::Bind(OBL_BaseObject& kernel) {
  mKernel = &kernel;
  mFields[0]->Bind(*kernel.FindField(kRecIDName));
}

void YDK_BaseObject::Unbind() {
  // Must come before ForgetKernel, as it copies the definitions out of the kernel fields.
  for (const auto& field : mFields) field->KeepDefinition();
  ForgetKernel();
}

void YDK_BaseObject::ForgetKernel() {
  for (const auto& field : mFields) field->mKernel = nullptr;
  mKernel = nullptr;
}

void YDK_BaseObject::CreateKernelFields() {
  for (size_t i = 1; i < mFields.size(); ++i) {
    YDK_Field& field = *mFields[i];
    const u16 flags = field.mFlags & kDeclarableFlags;
    // The field isn't bound yet, so its name and method text still come from the declaration. A
    // table that it points to must be bound by now, because ToKernel passes on that table's kernel
    // object, or null if it has none.
    FBL_BaseField* const kernel = mKernel->CreateField(
        field.GetName(), field.GetType(), ToKernel(field.GetSettings(), field.GetMethodText()));
    if (!kernel) throw xFBL_Exception(kErrorAssertionNull);
    field.Bind(*kernel);
    if (flags != 0) kernel->SetFlag(flags, true);
  }
}

// A declaration must name all fields that are stored, in any order, and may name more behind them.
void YDK_BaseObject::BindDeclaredFields() {
  // Looks at as many declared fields as are stored. With A and B stored, the declaration B, A, C
  // passes and leaves C unbound; A, C, B fails at C, and A alone fails at number 2. Names are
  // unique, so when each of them is found, no stored field is left out.
  for (u16 number = 1; number <= mKernel->GetFieldCount(); ++number) {
    YDK_Field* const field = GetField(number);
    FBL_BaseField* const kernel = field ? mKernel->FindField(field->GetName()) : nullptr;
    if (!kernel) throw xOBL_ExpectedFieldNotFound();
    field->Bind(*kernel);
  }
}

void YDK_BaseObject::BindFields() {
  // What was found in another database needn't be in this one.
  for (size_t i = mFields.size() - 1; i != 0; --i) {
    if (!mFields[i]->mIsDeclared && !mKernel->FindField(mFields[i]->GetName())) {
      RemoveField(*mFields[i]);
    }
  }
  if (mIsDeclared) return BindDeclaredFields();
  // In a table that no script declared, a declared field without a stored one is no error: it
  // stays unbound.
  for (size_t i = 1; i < mFields.size(); ++i) {
    FBL_BaseField* const kernel = mKernel->FindField(mFields[i]->GetName());
    if (kernel) mFields[i]->Bind(*kernel);
  }
  SyncFields();
}

void YDK_BaseObject::SyncFields() {
  for (u16 position = 1; position <= mKernel->GetFieldCount(); ++position) {
    FBL_BaseField* const kernel = mKernel->GetField(position);
    const bool isWrapped = std::any_of(mFields.begin(), mFields.end(), [kernel](const auto& field) {
      return field->GetKernel() == kernel;
    });
    if (isWrapped) continue;
    // The kernel's position is the index here too, as RecID takes 0. With RecID, A, C here and A,
    // B, C in the kernel, B goes to index 2. If fewer fields stand here, the new one goes to the
    // end, which keeps the iterator in range.
    const size_t place = std::min<size_t>(position, mFields.size());
    mFields.insert(mFields.begin() + static_cast<std::ptrdiff_t>(place), WrapKernelField(*kernel));
  }
}

// Kernel fields have come or gone: also when a change has failed late, and in derived objects.
void YDK_BaseObject::FollowKernelFields() {
  for (size_t i = mFields.size() - 1; i != 0; --i) {
    const FBL_BaseField* const kernel = mFields[i]->GetKernel();
    // Fields without a kernel field are mere declarations and stay. For the others the pointer may
    // be out of date, so it is looked for in the kernel's list before it is asked for its type. If
    // the type has changed the wrapper goes as well, because its class depends on the type;
    // SyncFields then makes one that fits.
    const bool isThere = !kernel || (mKernel->FieldIndex(kernel) != 0 &&
                                     kernel->GetTypeCode() == mFields[i]->mKernelType);
    if (!isThere) RemoveField(*mFields[i]);
  }
  SyncFields();
  for (const OBL_BaseObject* const child : mKernel->GetChildren()) {
    YDK_BaseObject* const derived = mDataBase.FindBaseObjectFor(child);
    if (derived) derived->FollowKernelFields();
  }
}

std::unique_ptr<YDK_Field> YDK_BaseObject::WrapKernelField(FBL_BaseField& kernel) {
  const char* const name = kernel.GetName().CString();
  auto field = MakeKitFieldByType(name, kernel.GetTypeCode());
  // Without a kind of its own it still has what all have, and the database opens.
  if (!field) field = std::make_unique<YDK_Field>(name, kernel.GetTypeCode(), u16{0});
  field->mOwner = this;
  // Lets BindFields drop this field when the next database doesn't have it.
  field->mIsDeclared = false;
  field->Bind(kernel);
  return field;
}

// ---- Fields

YDK_Field* YDK_BaseObject::GetField(u16 number) const {
  // Number 0 gives null although RecID stands there. With three entries in the list, 1 and 2 are
  // valid.
  return number != 0 && number < mFields.size() ? mFields[number].get() : nullptr;
}

// Searches RecID too, so AddField refuses a second field of that name. A null name finds nothing.
YDK_Field* YDK_BaseObject::GetFieldByName(const char* name) const {
  const auto found = std::find_if(mFields.begin(), mFields.end(), [name](const auto& field) {
    return name && CompareNoCaseUpTo(field->GetName(), name) == 0;
  });
  return found != mFields.end() ? found->get() : nullptr;
}

// RecID gives 0 just as an unknown field does. That is why RemoveField leaves it alone, and
// DeleteField and ChangeType refuse it.
u16 YDK_BaseObject::GetFieldIndex(const YDK_Field* field) const {
  const auto found = std::find_if(mFields.begin(), mFields.end(),
                                  [field](const auto& own) { return own.get() == field; });
  return found != mFields.end() ? static_cast<u16>(found - mFields.begin()) : 0;
}

YDK_Field& YDK_BaseObject::AddField(std::unique_ptr<YDK_Field> field) {
  if (GetFieldByName(field->GetName())) throw xFBL_Exception(kErrorFieldNameNotUnique);
  const YDK_BaseObject* const target = field->GetSettings().target;
  if (target && !mDataBase.Owns(target)) throw xFBL_Exception(kErrorWrongBaseObjectRef);
  field->mOwner = this;
  mFields.push_back(std::move(field));
  // The reference stays valid when the list grows, since the list holds pointers and the field
  // itself doesn't move.
  return *mFields.back();
}

void YDK_BaseObject::RemoveField(YDK_Field& field) {
  const u16 number = GetFieldIndex(&field);
  if (number == 0) return;
  // Destroyed on return, when the list is closed up again and has no empty place.
  const std::unique_ptr<YDK_Field> removed = std::move(mFields[number]);
  mFields.erase(mFields.begin() + number);
}

// Clears the settings kept here; the kernel fields are not touched.
void YDK_BaseObject::ForgetTarget(const YDK_BaseObject& target) {
  for (const auto& field : mFields) {
    if (field->mSettings.target == &target) field->mSettings.target = nullptr;
  }
}

OBL_BaseObject::FieldSettings YDK_BaseObject::ToKernel(const YDK_FieldSettings& settings,
                                                       const char* methodText) const {
  if (settings.target && !mDataBase.Owns(settings.target)) {
    throw xFBL_Exception(kErrorWrongBaseObjectRef);
  }
  return {settings.size, settings.language,
          settings.target ? settings.target->GetKernel() : nullptr, settings.control, methodText};
}

YDK_Field* YDK_BaseObject::CreateField(const char* name, u8 type, const YDK_FieldSettings& settings,
                                       const char* methodText) {
  // Set even when the call then fails. The destructor clears it again, so it doesn't outlive the
  // table.
  CurrentKitBaseObject = this;
  if (!mKernel || !mDataBase.Owns(this) || GetFieldByName(name)) return nullptr;
  CurrentDataBase = &mDataBase.GetKernel();
  FBL_WholeChange change(&mDataBase.GetKernel());
  FBL_BaseField* const kernel = mKernel->CreateField(name, type, ToKernel(settings, methodText));
  if (!kernel) return nullptr;
  FollowKernelFields();
  change.Finish();
  // FollowKernelFields has made the wrapper by now, so it is looked up by name rather than made
  // here.
  return GetFieldByName(name);
}

void YDK_BaseObject::DeleteField(YDK_Field& field) {
  if (!mKernel) return;
  FBL_BaseField* const kernel = field.GetKernel();
  if (GetFieldIndex(&field) == 0 || !kernel || !mDataBase.Owns(this)) throw xFBL_FieldError();
  // Columns of open cursors can be bound to the very kernel field that is about to go.
  mDataBase.DeleteCursorsOf(*mKernel);
  try {
    FBL_WholeChange change(&mDataBase.GetKernel());
    mKernel->DeleteField(kernel);
    // The kernel can leave the field in place without throwing. This turns that into an error
    // before Finish is reached.
    if (mKernel->FieldIndex(kernel) != 0) throw xFBL_FieldError();
    change.Finish();
  } catch (...) {
    // The change object is destroyed before this handler starts, so the wrappers follow the list
    // that the kernel has after that.
    FollowKernelFields();
    throw;
  }
  // Deletes the wrapper as well: the caller's reference to the field ends here.
  FollowKernelFields();
}

YDK_Field* YDK_BaseObject::ChangeType(YDK_Field& field, u8 newType, u32 param) {
  if (!mKernel) return nullptr;
  const u16 number = GetFieldIndex(&field);
  if (number == 0 || !field.GetKernel() || !mDataBase.Owns(this)) throw xFBL_FieldError();
  mDataBase.DeleteCursorsOf(*mKernel);
  CurrentDataBase = &mDataBase.GetKernel();
  FBL_BaseField* kernel = nullptr;
  try {
    FBL_WholeChange change(&mDataBase.GetKernel());
    kernel = mKernel->ChangeFieldType(field.GetKernel(), newType, param);
    if (kernel) change.Finish();
  } catch (...) {
    FollowKernelFields();
    throw;
  }
  if (!kernel) {
    // Tells the two reasons for a refusal apart: a read-only database fails here, any other gives
    // null.
    mDataBase.RequireWritable();
    return nullptr;
  }
  // Keeps the number. If this were left to FollowKernelFields, it would drop the old wrapper and
  // put the new one at the kernel's position, which can differ when the script declared the fields
  // in another order.
  const std::unique_ptr<YDK_Field> old = std::exchange(mFields[number], WrapKernelField(*kernel));
  FollowKernelFields();
  return mFields[number].get();
}

// ---- Records

void YDK_BaseObject::SetBlank() {
  if (mKernel) mKernel->SetBlank();
}

RecID YDK_BaseObject::AddRecord() {
  if (!mKernel) return 0;
  mDataBase.RequireWritable();
  return mKernel->AddRecord();
}

void YDK_BaseObject::UpdateRecord() {
  if (!mKernel) return;
  // In a read-only database an update is let through as long as no field has changed.
  if (mDataBase.GetKernel().IsReadOnly()) {
    const auto fields = mKernel->GetFields();
    const auto hasChanged = [](const FBL_BaseField* field) { return field->HasChanged(); };
    if (std::any_of(fields.begin(), fields.end(), hasChanged)) mDataBase.RequireWritable();
  }
  mKernel->UpdateRecord();
}

bool YDK_BaseObject::DeleteRecord() {
  if (!mKernel) return false;
  mDataBase.RequireWritable();
  return mKernel->DeleteRecord();
}

void YDK_BaseObject::DeleteAllRecords() {
  if (!mKernel) return;
  mDataBase.RequireWritable();
  mKernel->DeleteAllRecords();
}

void YDK_BaseObject::Flush() {
  if (mKernel) mKernel->Flush();
}

// ---- Locks and sets

void YDK_BaseObject::UnlockRecord(RecID record) {
  if (mKernel) mKernel->GetOwnTable()->UnlockRecord(record);
}

u32 YDK_BaseObject::GetRecordLockOwner(RecID record) {
  return mKernel ? mKernel->GetOwnTable()->GetRecordLockOwner(record) : 0;
}

bool YDK_BaseObject::RecordExists(RecID record) const {
  // 0 stands for no record, so the bit isn't asked for.
  return mKernel && record != 0 && mKernel->GetOwnTable()->GetRecordFile().GetBit(record);
}

std::unique_ptr<FBL_BitSet> YDK_BaseObject::GetAllRecords() const {
  return mKernel ? mKernel->GetAllRecords() : nullptr;
}

std::unique_ptr<FBL_BitSet> YDK_BaseObject::MakeEmptySet() const {
  return mKernel ? mKernel->GetOwnTable()->MakeEmptySet() : nullptr;
}

void YDK_BaseObject::DeleteRecords(std::unique_ptr<FBL_Set> records) {
  if (!mKernel) return;
  mDataBase.RequireWritable();
  mKernel->DeleteRecords(std::move(records));
}

std::unique_ptr<FBL_BitSet> YDK_BaseObject::Find(const YDK_SearchSet& search) {
  if (!mKernel) return nullptr;
  OBL_SearchSet kernelSearch(mKernel);  // has a group already
  for (size_t i = 0; i < search.size(); ++i) {
    // Groups count from 1, so GroupCount is the number of the last one. A search {{a, b}, {c}}
    // puts a and b into the first group and appends a second for c: (a and b) or c.
    if (i != 0) kernelSearch.AppendGroup(std::make_unique<OBL_ConditionGroup>());
    OBL_ConditionGroup& group = *kernelSearch.GetGroup(kernelSearch.GroupCount());
    for (const YDK_FieldCondition& condition : search[i]) {
      group.AddCondition(condition.field->GetKernel(), condition.query.c_str());
    }
  }
  return mKernel->FindBySearchSet(kernelSearch);
}

std::unique_ptr<FBL_ArraySet> YDK_BaseObject::SortByFields(std::unique_ptr<FBL_Set> records,
                                                           const std::vector<YDK_SortItem>& order) {
  // The set has been taken over even so, and is destroyed on return.
  if (!mKernel) return nullptr;
  OBL_SortOrder kernelOrder;
  for (const YDK_SortItem& item : order) {
    kernelOrder.push_back({item.field->GetKernel(), item.isAscending});
  }
  return ::SortRecords(*mKernel, std::move(records), kernelOrder);
}

// ---- Keys

void YDK_BaseObject::SetEncryption(const FBL_KeyHandle& key) {
  // Without a kernel object the key is dropped rather than kept for later, so the table must be
  // bound first.
  if (mKernel) mKernel->GetKeys().UseKey(key);
}

void YDK_BaseObject::ChangeEncryption(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey) {
  if (mKernel) mKernel->GetKeys().ChangeKey(oldKey, newKey);
}
