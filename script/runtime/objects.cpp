#include "script/runtime/objects.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "script/base/small_blocks.h"
#include "script/runtime/exceptions.h"
#include "script/runtime/program_gate.h"
#include "script/runtime/stack_limit.h"

// In front of the method table of an interface, since nobody else knows its size.
struct InterfaceMethods {
  InterfaceMethods* next;
  std::int32_t size;
};

namespace {

// What an object counts from once it is being destroyed. Its destructor may lock and unlock it, and
// even leave a reference to it somewhere, but it is never destroyed again.
constexpr std::int32_t kFinalised = std::numeric_limits<std::int32_t>::min() / 2 + kNoReference;
// And while it waits for that. Handlers of events can still reach it then.
constexpr std::int32_t kWaiting = kFinalised + std::numeric_limits<std::int32_t>::min() / 4;
constexpr std::int32_t kMostWaiting = kFinalised + std::numeric_limits<std::int32_t>::min() / 8;

// Dropping a long list of objects, each the last to know the next, must not use up the stack.
constexpr std::int32_t kDeepestDestructor = 100;

std::int32_t abandonedCount;

bool IsObject(const RuntimeObject& reference) {
  return reference.references & kObjectBit;
}

// An object lies in a block of its class, behind its event entries. In a free block the word that
// counts references is even.
std::int32_t SizeOfEvents(const RuntimeClass& runtimeClass) {
  return runtimeClass.eventCount * static_cast<std::int32_t>(sizeof(RuntimeEventEntry));
}

std::int32_t SizeOfBlock(const RuntimeClass& runtimeClass) {
  return runtimeClass.instanceSize + SizeOfEvents(runtimeClass);
}

char* BlockOf(RuntimeObject* object) {
  return reinterpret_cast<char*>(object) - SizeOfEvents(*object->GetClass());
}

void FreeObject(RuntimeObject* object) {
  char* const block = BlockOf(object);
  object->references = 0;
  BlockPool::Free(block);
}

// What BlockPool::VisitBlocks wants, to call visit(object) for each object of the class.
template <class Visitor>
auto ForObjects(const RuntimeClass& runtimeClass, Visitor visit) {
  return [offset = SizeOfEvents(runtimeClass), visit](char* block) {
    auto* const object = reinterpret_cast<RuntimeObject*>(block + offset);
    if (IsObject(*object)) visit(object);
  };
}

template <class Visitor>
void VisitAllObjects(Visitor visit) {
  for (RuntimeClass* each = CurrentRun.classes; each; each = each->next) {
    each->objects.VisitBlocks(SizeOfBlock(*each), ForObjects(*each, visit));
  }
}

void CallExit(RuntimeObject* object) {
  const auto exit = object->GetClass()->exit;
  if (exit) EnterProgram(reinterpret_cast<const void*>(exit), object);
}

// If others have references to it still, it stays until the run ends.
void Finalise(RuntimeObject* object) {
  CurrentRun.objects.destructorDepth++;
  CallExit(object);
  CurrentRun.objects.destructorDepth--;
  if (object->references <= kFinalised) FreeObject(object);
}

void Wait(RuntimeObject* object) {
  object->references = kWaiting;
  BlockPage* const page = BlockPage::Of(BlockOf(object));
  if (page->markedCount++ > 0) return;
  page->nextMarked = std::exchange(CurrentRun.objects.pagesWithWaiting, page);
}

// There must be one.
RuntimeObject* TakeWaiting() {
  BlockPage& page = *CurrentRun.objects.pagesWithWaiting;
  const auto& runtimeClass = *reinterpret_cast<const RuntimeClass*>(
      reinterpret_cast<const char*>(page.pool) - offsetof(RuntimeClass, objects));
  RuntimeObject* found = nullptr;
  BlockPool::VisitBlocks(page, SizeOfBlock(runtimeClass),
                         ForObjects(runtimeClass, [&](RuntimeObject* object) {
                           if (object->references < kMostWaiting) found = object;
                         }));
  if (--page.markedCount == 0) CurrentRun.objects.pagesWithWaiting = page.nextMarked;
  found->references += kFinalised - kWaiting;
  return found;
}

void Destroy(RuntimeObject* object) {
  ObjectsOfRun& objects = CurrentRun.objects;
  if (objects.destructorDepth >= kDeepestDestructor) return Wait(object);
  object->references = kFinalised;
  Finalise(object);
  while (objects.pagesWithWaiting && objects.destructorDepth == 0) Finalise(TakeWaiting());
}

// Empties the objects that are still there: those that hold each other, those that a destructor
// left in a variable that had been released, and finalised ones, whose fields may have been filled
// again. Their destructors don't run: nothing of the script begins in a discarded program.
void EmptyObjects() {
  bool areThere = false;
  VisitAllObjects([&](RuntimeObject* object) {
    areThere = true;
    if (object->references < 0) return;
    object->references = kFinalised;
    abandonedCount++;
  });
  if (!areThere) return;
  CurrentRun.isDiscarded = 1;
  ResetStackLimit();
  VisitAllObjects(CallExit);
}

void* AllocateCleared(std::int64_t size) {
  if (size > std::numeric_limits<std::int32_t>::max()) return nullptr;
  void* const block = SmallBlockAllocate(static_cast<std::int32_t>(size));
  if (block) std::memset(block, 0, static_cast<std::size_t>(size));
  return block;
}

std::int64_t SizeOfClass(std::int32_t methodCount, std::int32_t interfaceCount) {
  return sizeof(RuntimeClass) + std::int64_t{sizeof(RuntimeMethod)} * methodCount +
         std::int64_t{sizeof(RuntimeInterfaceEntry)} * interfaceCount;
}

// The object as the class or interface sees it; null if it is of another class.
RuntimeObject* FindClass(RuntimeObject* object, const RuntimeClass* wanted) {
  RuntimeClass* const own = object->GetClass();
  if (wanted->instanceSize > 0) {
    const RuntimeClass* ancestor = own;
    while (ancestor && ancestor != wanted) ancestor = ancestor->superclass;
    return ancestor ? object : nullptr;
  }
  RuntimeInterfaceEntry* const end = own->interfaces + own->interfaceCount;
  RuntimeInterfaceEntry* const entry = std::find_if(
      own->interfaces, end, [&](const auto& each) { return each.interfaceClass == wanted; });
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
  made->interfaces = reinterpret_cast<RuntimeInterfaceEntry*>(made->Methods() + methodCount);
  if (superclass) {
    std::copy_n(superclass->Methods(), superclass->methodCount, made->Methods());
    std::copy_n(superclass->interfaces, superclass->interfaceCount, made->interfaces);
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
  if (!runtimeClass) return RaiseNil<RuntimeObject>();
  const std::int32_t size = SizeOfBlock(*runtimeClass);
  void* const block = runtimeClass->objects.Allocate(size);
  if (!block) return RaiseNil<RuntimeObject>();
  std::fill_n(static_cast<std::uint32_t*>(block), size / 4, 0);
  auto* const object =
      reinterpret_cast<RuntimeObject*>(static_cast<char*>(block) + SizeOfEvents(*runtimeClass));
  *object = {kNoReference + kReference, runtimeClass->Methods()};
  const auto init = runtimeClass->init;
  if (!init || EnterProgram(reinterpret_cast<const void*>(init), object)) return object;
  // An exception has left it.
  FreeObject(object);
  return nullptr;
}

RuntimeObject* ObjectBehind(RuntimeObject* reference) {
  if (IsObject(*reference)) return reference;
  return reinterpret_cast<RuntimeInterfaceArea*>(reference)->object;
}

void RuntimeLockObject(RuntimeObject* reference) {
  if (reference) ObjectBehind(reference)->references += kReference;
}

void RuntimeUnlockObject(RuntimeObject* reference) {
  if (!reference) return;
  RuntimeObject* const object = ObjectBehind(reference);
  object->references -= kReference;
  ObjectIsLetGo(object);
}

void ObjectIsLetGo(RuntimeObject* object) {
  if (object->references == kNoReference) Destroy(object);
}

void RuntimeLockUnlockObjects(RuntimeObject* newReference, RuntimeObject* oldReference) {
  if (newReference == oldReference) return;
  RuntimeLockObject(newReference);
  RuntimeUnlockObject(oldReference);
}

std::int32_t RuntimeObjectIsa(RuntimeObject* reference, RuntimeClass* runtimeClass) {
  if (!reference) return 0;
  return !runtimeClass || FindClass(ObjectBehind(reference), runtimeClass);
}

RuntimeObject* RuntimeCheckCast(RuntimeObject* reference, RuntimeClass* runtimeClass) {
  if (!reference || !runtimeClass) return reference;
  RuntimeObject* const found = FindClass(ObjectBehind(reference), runtimeClass);
  if (!found) RaiseNewException(BuiltInClass::kIllegalCastException);
  return found;
}

void FreeRuntimeClasses() {
  ObjectsOfRun& objects = CurrentRun.objects;
  EmptyObjects();
  while (objects.interfaceMethods) {
    InterfaceMethods* const table =
        std::exchange(objects.interfaceMethods, objects.interfaceMethods->next);
    SmallBlockFree(table, table->size);
  }
  while (CurrentRun.classes) {
    RuntimeClass* const freed = std::exchange(CurrentRun.classes, CurrentRun.classes->next);
    freed->objects.Clear();
    StringRecord::Release(freed->name);
    SmallBlockFree(
        freed, static_cast<std::int32_t>(SizeOfClass(freed->methodCount, freed->interfaceCount)));
  }
}

std::int32_t CountAbandonedObjects() {
  return abandonedCount;
}
