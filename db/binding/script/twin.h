// Script objects and the kit objects that they show.
//
// The first word of a script object's data is the address of its kit object, or null when it has
// none (any more). A YDataBase and a YCursor own theirs. Base objects and fields belong to their
// database: there the kit object holds one reference on its script object, so that scripts always
// get the same one.
#pragma once

#include <string_view>
#include <type_traits>

#include "db/binding/kit/kit_database.h"
#include "db/binding/script/classes.h"
#include "db/kernel/storage/cipher.h"
#include "glue/host_services.h"

// The kind of pointer that the script object's word holds, and whose class knows the word's place.
template <class Kit>
using KitRoot = std::conditional_t<std::is_base_of_v<YDK_Field, Kit>, YDK_Field, Kit>;

template <class Kit>
void** KitSlot(HostObject* instance) {
  using Root = KitRoot<Kit>;
  if constexpr (std::is_same_v<Root, YDK_Field>) {
    return InstanceData<void*>(instance, YFieldClass());
  } else if constexpr (std::is_same_v<Root, YDK_BaseObject>) {
    return InstanceData<void*>(instance, YBaseObjectClass());
  } else if constexpr (std::is_same_v<Root, YDK_Cursor>) {
    return InstanceData<void*>(instance, YCursorClass());
  } else {
    static_assert(std::is_same_v<Root, YDK_DataBase>);
    return InstanceData<void*>(instance, YDataBaseClass());
  }
}

// Null for nil, for a script object without a kit object and for a field of another kind.
template <class Kit>
Kit* KitOf(HostObject* instance) {
  if (!instance) return nullptr;
  auto* const root = static_cast<KitRoot<Kit>*>(*KitSlot<Kit>(instance));
  if constexpr (std::is_same_v<Kit, KitRoot<Kit>>) {
    return root;
  } else {
    return dynamic_cast<Kit*>(root);
  }
}

// For script objects that own their kit object, and have none yet.
template <class Kit>
void ConnectOwner(HostObject* instance, Kit& kit) {
  void** const slot = KitSlot<Kit>(instance);
  *slot = &kit;
  kit.script.Connect(slot, instance, nullptr);
}

// For base objects and fields. A kit object that the script object showed until now loses it.
template <class Kit>
void ConnectTwin(HostObject* instance, Kit& kit) {
  KeskLockObject(instance);
  if (auto* const old = KitOf<KitRoot<Kit>>(instance)) old->script.Cut();
  void** const slot = KitSlot<Kit>(instance);
  *slot = static_cast<KitRoot<Kit>*>(&kit);
  kit.script.Connect(slot, instance,
                     [](void* twin) { KeskUnlockObject(static_cast<HostObject*>(twin)); });
}

// For the destructors of those: the kit object lives on.
template <class Kit>
void ForgetTwin(HostObject* instance) {
  if (Kit* const kit = KitOf<Kit>(instance)) kit->script.Forget();
  *KitSlot<Kit>(instance) = nullptr;
}

// The script object that shows it, with a reference for the caller. Null for null.
template <class Kit>
HostObject* ExistingTwin(const Kit* kit) {
  auto* const twin = kit ? static_cast<HostObject*>(kit->script.GetScriptObject()) : nullptr;
  if (twin) KeskLockObject(twin);
  return twin;
}

// The same; one that isn't there yet is made. Null also when no script class shows such fields.
HostObject* WrapBaseObject(YDK_BaseObject* object);
HostObject* WrapField(YDK_Field* field);

// ---- Arguments and results

// All bytes. Valid while the string is held; empty for nil. HostStringText gives a C text.
inline std::string_view ViewOf(const HostString* string) {
  return {HostStringText(string), static_cast<std::size_t>(HostStringLength(string))};
}

inline HostString* NewString(std::string_view text) {
  return KeskBuildString(text.data(), static_cast<i32>(text.size()));
}

// Of an SQL statement. 604 when a zero byte ends it within quotes: that comes from a text that
// somebody typed, and would take away the conditions behind it.
const char* StatementOf(const HostString* string);

// Holds a copy of the string's bytes.
FBL_KeyHandle KeyOf(const HostString* string);

// Null for nil, and for an item without a path. Valid while the item is held.
const char* PathOf(HostObject* folderItem);
