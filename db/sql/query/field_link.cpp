/*
 * Turns a comparison of two fields from different entries of a query into the link that joins
 * them. Where a pointer field meets the RecID of its target, the pointer itself serves as the
 * link; any other pair gets a relation made for this query. Either way callers find it in
 * info.link, and info.owned is set only for the second kind.
 */
#include "db/kernel/base/error.h"
#include "db/kernel/object/object_pointer.h"
#include "db/sql/query/key_relation.h"
#include "db/sql/query/statement.h"

namespace {

// A pointer field that belongs to the table itself is a link already. One that the table inherits
// links records of its parent.
F_ObjectPTR* FindPointer(const OBL_Alias& from, FBL_BaseField* field) {
  auto* const pointer = dynamic_cast<F_ObjectPTR*>(field);
  return pointer && pointer->GetCloneSource() == field && pointer->GetOwner() == from.object
             ? pointer
             : nullptr;
}

// "pointer = RecID" makes sense only for the table that the pointer points to.
void CheckTarget(FBL_BaseField* pointer, const OBL_Alias& to, const FBL_BaseField* other) {
  // Other pairs of types pass. The caller asks twice with the sides exchanged, since the pointer
  // may be on either side.
  if (pointer->GetTypeCode() != kTypeObjectPtr || other->GetTypeCode() != kTypeRecID) return;
  const auto* const typed = dynamic_cast<const F_ObjectPTR*>(pointer);
  if (!typed || typed->GetTarget() != to.object) throw xOBL_ParserError(kErrorWrongLink);
}

}  // namespace

SQL_LInfo MakeFieldLink(const SQL_ObjectsArray& objects, const SQL_EntryField& left,
                        const SQL_EntryField& right, SQL_LInfo::Kind kind) {
  // Entries are compared, not tables, so a table may be joined with itself under two names.
  if (left.entry == right.entry) throw xOBL_ParserError(kErrorWrongLink);
  const OBL_Alias& leftEntry = objects[left.entry];
  const OBL_Alias& rightEntry = objects[right.entry];
  CheckTarget(left.field, rightEntry, right.field);
  CheckTarget(right.field, leftEntry, left.field);

  SQL_LInfo info;
  info.left = left.entry;
  info.right = right.entry;
  info.kind = kind;
  if (right.field->GetTypeCode() == kTypeRecID) info.link = FindPointer(leftEntry, left.field);
  if (!info.link && left.field->GetTypeCode() == kTypeRecID) {
    info.link = FindPointer(rightEntry, right.field);
    // The pointer is on the right here, so the left entry is at the other end of the link.
    if (info.link) info.leftBranch = 2;
  }
  if (info.link) return info;
  try {
    info.owned = std::make_unique<OBL_RdbRelation>(leftEntry.object, left.field, rightEntry.object,
                                                   right.field);
  } catch (const xFBL_Exception& failure) {
    // The relation reports failures as a kernel exception; its code is kept but passed on as an
    // error of the statement.
    throw xOBL_ParserError(failure.GetCode());
  }
  // Valid as long as info.owned lives; moving info doesn't change the address.
  info.link = info.owned.get();
  return info;
}
