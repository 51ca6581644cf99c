#include "runtime/objects.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "runtime/exceptions.h"
#include "runtime/program_gate.h"
#include "runtime/stack_limit.h"
#include "script_base/small_blocks.h"

// In front of the method table of an interface, since nobody else knows its size.
struct InterfaceMethods {
  InterfaceMethods* next;
  std::int32_t size;
};

namespace {

// What an object counts from once it is being destroyed. Its destructor may lock and unlock it, and
// even leave a reference to it somewhere, but it is never destroyed again.
constexpr std::int32_t kFinalised = std::numeric_limits<std::int32_t>::min() / 2;

// Dropping a long list of objects, each the last to know the next, must not use up the stack.
constexpr std::int32_t kDeepestDestructor = 100;

std::int32_t abandonedCount;

ObjectLinks* LinksOf(RuntimeObject* object) {
  return reinterpret_cast<ObjectLinks*>(object) - 1;
}

RuntimeObject* ObjectOf(ObjectLinks* links) {
  return reinterpret_cast<RuntimeObject*>(links + 1);
}

void Link(ObjectLinks*& list, ObjectLinks* links) {
  *links = {nullptr, list};
  if (list) list->previous = links;
  list = links;
}

void Unlink(ObjectLinks*& list, ObjectLinks* links) {
  if (links->next) links->next->previous = links->previous;
  (links->previous ? links->previous->next : list) = links->next;
}

// References may lead to an interface area.
RuntimeObject* Resolve(RuntimeObject* reference) {
  return reference->object ? reference->object : reference;
}

std::int32_t SizeOfObject(const RuntimeClass& runtimeClass) {
  return static_cast<std::int32_t>(sizeof(ObjectLinks)) + runtimeClass.instanceSize +
         runtimeClass.eventCount * static_cast<std::int32_t>(sizeof(RuntimeEventEntry));
}

void FreeObject(ObjectLinks* links) {
  SmallBlockFree(links, SizeOfObject(*ObjectOf(links)->runtimeClass));
}

void CallExit(RuntimeObject* object) {
  const auto exit = object->runtimeClass->exit;
  if (exit) EnterProgram(reinterpret_cast<const void*>(exit), object);
}

// The object is in no list.
void Finalise(ObjectLinks* links) {
  RuntimeObject* const object = ObjectOf(links);
  CurrentRun.objects.destructorDepth++;
  CallExit(object);
  CurrentRun.objects.destructorDepth--;
  if (object->references > kFinalised) {
    Link(CurrentRun.objects.finalised, links);
  } else {
    FreeObject(links);
  }
}

void Destroy(RuntimeObject* object) {
  ObjectsOfRun& objects = CurrentRun.objects;
  ObjectLinks* const links = LinksOf(object);
  object->references = kFinalised;
  Unlink(objects.living, links);
  if (objects.destructorDepth >= kDeepestDestructor) return Link(objects.waiting, links);
  Finalise(links);
  while (objects.waiting && objects.destructorDepth == 0) {
    ObjectLinks* const next = objects.waiting;
    Unlink(objects.waiting, next);
    Finalise(next);
  }
}

// Empties the objects that are still there: those that hold each other, those that a destructor
// left in a variable that had been released, and finalised ones, whose fields may have been filled
// again. Their destructors don't run: nothing of the script begins in a discarded program.
void EmptyObjects() {
  ObjectsOfRun& objects = CurrentRun.objects;
  if (!objects.living && !objects.finalised) return;
  CurrentRun.isDiscarded = 1;
  ResetStackLimit();
  for (ObjectLinks* links = objects.living; links; links = links->next) {
    ObjectOf(links)->references = kFinalised;
    abandonedCount++;
  }
  for (ObjectLinks* const list : {objects.living, objects.finalised}) {
    for (ObjectLinks* links = list; links; links = links->next) CallExit(ObjectOf(links));
  }
}

void FreeObjects(ObjectLinks*& list) {
  while (list) {
    ObjectLinks* const links = std::exchange(list, list->next);
    FreeObject(links);
  }
}

void* AllocateCleared(std::int64_t size) {
  if (size > std::numeric_limits<std::int32_t>::max()) return nullptr;
  void* const block = SmallBlockAllocate(static_cast<std::int32_t>(size));
  if (block) std::memset(block, 0, static_cast<std::size_t>(size));
  return block;
}

RuntimeInterfaceEntry* InterfacesOf(RuntimeClass* runtimeClass) {
  return reinterpret_cast<RuntimeInterfaceEntry*>(runtimeClass + 1);
}

std::int64_t SizeOfClass(std::int32_t methodCount, std::int32_t interfaceCount) {
  return sizeof(RuntimeClass) + std::int64_t{sizeof(RuntimeMethod)} * methodCount +
         std::int64_t{sizeof(RuntimeInterfaceEntry)} * interfaceCount;
}

// The object as the class or interface sees it; null if it is of another class.
RuntimeObject* FindClass(RuntimeObject* object, const RuntimeClass* wanted) {
  RuntimeClass* const own = object->runtimeClass;
  if (wanted->init) {
    const RuntimeClass* ancestor = own;
    while (ancestor && ancestor != wanted) ancestor = ancestor->superclass;
    return ancestor ? object : nullptr;
  }
  const RuntimeInterfaceEntry* const end = InterfacesOf(own) + own->interfaceCount;
  const RuntimeInterfaceEntry* const entry =
      std::find_if(static_cast<const RuntimeInterfaceEntry*>(InterfacesOf(own)), end,
                   [&](const auto& each) { return each.interfaceClass == wanted; });
  if (entry == end) return nullptr;
  return reinterpret_cast<RuntimeObject*>(reinterpret_cast<char*>(object) + entry->areaOffset);
}

template <class T>
T* RaiseNil() {
  RaiseNewException(BuiltInClass::kNilObjectException);
  return nullptr;
}

}  // namespace

RuntimeClass* RuntimeNewClass(RuntimeClass* superclass, std::int32_t methodCount,
                              std::int32_t interfaceCount) {
  auto* const made =
      static_cast<RuntimeClass*>(AllocateCleared(SizeOfClass(methodCount, interfaceCount)));
  if (!made) return RaiseNil<RuntimeClass>();
  made->superclass = superclass;
  made->methodCount = methodCount;
  made->interfaceCount = interfaceCount;
  made->methods = reinterpret_cast<RuntimeMethod*>(InterfacesOf(made) + interfaceCount);
  if (superclass) {
    std::copy_n(superclass->methods, superclass->methodCount, made->methods);
    std::copy_n(InterfacesOf(superclass), superclass->interfaceCount, InterfacesOf(made));
  }
  made->next = std::exchange(CurrentRun.classes, made);
  return made;
}

RuntimeMethod* RuntimeNewVtable(std::int32_t slotCount) {
  const std::int64_t size =
      sizeof(InterfaceMethods) + std::int64_t{sizeof(RuntimeMethod)} * slotCount;
  auto* const table = static_cast<InterfaceMethods*>(AllocateCleared(size));
  if (!table) return RaiseNil<RuntimeMethod>();
  *table = {std::exchange(CurrentRun.objects.interfaceMethods, table),
            static_cast<std::int32_t>(size)};
  return reinterpret_cast<RuntimeMethod*>(table + 1);
}

RuntimeObject* RuntimeNewObject(RuntimeClass* runtimeClass) {
  auto* const links = runtimeClass
                          ? static_cast<ObjectLinks*>(AllocateCleared(SizeOfObject(*runtimeClass)))
                          : nullptr;
  if (!links) return RaiseNil<RuntimeObject>();
  RuntimeObject* const object = ObjectOf(links);
  auto* const events = reinterpret_cast<char*>(object) + runtimeClass->instanceSize;
  *object = {nullptr, runtimeClass->methods, reinterpret_cast<RuntimeEventEntry*>(events),
             runtimeClass, 1};
  Link(CurrentRun.objects.living, links);
  const auto init = runtimeClass->init;
  if (!init || EnterProgram(reinterpret_cast<const void*>(init), object)) return object;
  // An exception has left it.
  Unlink(CurrentRun.objects.living, links);
  FreeObject(links);
  return nullptr;
}

void RuntimeLockObject(RuntimeObject* reference) {
  if (reference) Resolve(reference)->references++;
}

void RuntimeUnlockObject(RuntimeObject* reference) {
  if (!reference) return;
  RuntimeObject* const object = Resolve(reference);
  if (--object->references == 0) Destroy(object);
}

void RuntimeLockUnlockObjects(RuntimeObject* newReference, RuntimeObject* oldReference) {
  if (newReference == oldReference) return;
  RuntimeLockObject(newReference);
  RuntimeUnlockObject(oldReference);
}

std::int32_t RuntimeObjectIsa(RuntimeObject* reference, RuntimeClass* runtimeClass) {
  if (!reference) return 0;
  return !runtimeClass || FindClass(Resolve(reference), runtimeClass);
}

RuntimeObject* RuntimeCheckCast(RuntimeObject* reference, RuntimeClass* runtimeClass) {
  if (!reference || !runtimeClass) return reference;
  RuntimeObject* const found = FindClass(Resolve(reference), runtimeClass);
  if (!found) RaiseNewException(BuiltInClass::kIllegalCastException);
  return found;
}

void FreeRuntimeClasses() {
  ObjectsOfRun& objects = CurrentRun.objects;
  EmptyObjects();
  FreeObjects(objects.living);
  FreeObjects(objects.finalised);
  while (objects.interfaceMethods) {
    InterfaceMethods* const table =
        std::exchange(objects.interfaceMethods, objects.interfaceMethods->next);
    SmallBlockFree(table, table->size);
  }
  while (CurrentRun.classes) {
    RuntimeClass* const freed = std::exchange(CurrentRun.classes, CurrentRun.classes->next);
    StringRecord::Release(freed->name);
    SmallBlockFree(
        freed, static_cast<std::int32_t>(SizeOfClass(freed->methodCount, freed->interfaceCount)));
  }
}

std::int32_t CountAbandonedObjects() {
  return abandonedCount;
}
