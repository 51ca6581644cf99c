// YObjectPtr: points from each record of its table to one of another table, by its RecID.
#include <iterator>

#include "db/binding/script/typed_field.h"

namespace {

// The lambda runs only after ConstructField has found a table that is being declared, and what it
// throws ends up in LastErrorCode. A nil target arrives as null. Of deletionControl only the
// lowest byte is kept: 258 becomes 2.
void Construct(HostObject* instance, HostString* name, HostObject* target, i32 deletionControl) {
  ConstructField("ObjectPtr_Ctor...", instance, name, [=](const char* text) {
    return std::make_unique<YDK_ObjectPtr>(text, KitOf<YDK_BaseObject>(target),
                                           static_cast<u8>(deletionControl));
  });
}

// At design time only tables that the script knows are shown.
HostObject* GetTarget(HostObject* instance) {
  return Plain<YDK_ObjectPtr>("ObjectPtr_GetTarget...", instance, [](YDK_ObjectPtr& field) {
    YDK_BaseObject* const target = field.GetTarget();
    // Both ways give the caller a reference. They differ when the table has no script object yet:
    // the first makes one, the second gives null.
    return KeskinRuntime() ? WrapBaseObject(target) : ExistingTwin(target);
  });
}

// The unnamed u32 is part of the signature that property setters have here; this one has no use
// for it.
void SetTarget(HostObject* instance, u32, HostObject* target) {
  Plain<YDK_ObjectPtr>("ObjectPtr_SetTarget...", instance, [target](YDK_ObjectPtr& field) {
    // At design time the assignment is ignored and no failure is recorded. The method SetTarget
    // below works at any time.
    if (KeskinRuntime()) field.SetTarget(KitOf<YDK_BaseObject>(target), true);
  });
}

// The field keeps its deletion control, which scripts set with the property of that name.
void CallSetTarget(HostObject* instance, HostObject* target, i32 /*deletionControl*/) {
  Plain<YDK_ObjectPtr>("ObjectPtr_SetTarget2...", instance, [target](YDK_ObjectPtr& field) {
    field.SetTarget(KitOf<YDK_BaseObject>(target), true);
  });
}

// 0 is also the answer for a script object without such a field.
i32 GetDeletionControl(HostObject* instance) {
  return Plain<YDK_ObjectPtr>("ObjectPtr_GetDeletionControl...", instance,
                              [](YDK_ObjectPtr& field) { return field.GetDeletionControl(); });
}

void SetDeletionControl(HostObject* instance, u32, i32 control) {
  Plain<YDK_ObjectPtr>("ObjectPtr_SetDeletionControl...", instance, [=](YDK_ObjectPtr& field) {
    // Cut to the lowest byte, as in the constructor.
    field.SetDeletionControl(static_cast<u8>(control), true);
  });
}

void ConvertFromRDB(HostObject* instance, HostObject* primaryKey, HostObject* foreignKey) {
  Plain<YDK_ObjectPtr>("ObjectPtr_ConvertFromRDB...", instance, [=](YDK_ObjectPtr& field) {
    const YDK_Field* const primary = KitOf<YDK_Field>(primaryKey);
    const YDK_Field* const foreign = KitOf<YDK_Field>(foreignKey);
    // Both keys may be fields of any kind, but both must have a kit object. If either is nil or
    // has lost its own, nothing is converted and LastErrorCode stays as it is.
    if (primary && foreign) field.ConvertFromRDB(*primary, *foreign);
  });
}

}  // namespace

PluginClassRecord& YObjectPtrClass() {
  // Target and PointedObject are two names for the same pair of accessors, so a change to those
  // shows in both.
  static PluginPropertyRecord properties[] = {
      NumberProperty<"ObjectPtr", YDK_ObjectPtr>(),
      Property("Target", "YBaseObject", GetTarget, SetTarget),
      Property("DeletionControl", "Integer", GetDeletionControl, SetDeletionControl),
      Property("PointedObject", "YBaseObject", GetTarget, SetTarget),
  };
  static PluginMethodRecord methods[] = {
      {Entry(Construct), nullptr,
       "YObjectPtr(inName as String, inTarget as YBaseObject, inDeletionControl as integer)"},
      {Entry(CallSetTarget), nullptr,
       "SetTarget(inTarget as YBaseObject, inDeletionControl as Integer)"},
      {Entry(ConvertFromRDB), nullptr,
       "ConvertFromRDB(inPrimaryKey as YField, inForeignKey as YField)"},
  };
  static PluginClassRecord record = FieldClass("YObjectPtr", properties, methods);
  return record;
}
