/*
 * Turns the superclass names of a module into links and gives the classes their final shape.
 * BreakCircles has to come first, since LinkClasses follows the names upward and would never get
 * to the end of a circle. LinkClasses then puts superclasses in front of the classes that inherit
 * from them, and LayOutClass builds on that order when it takes over sizes, counts and members.
 * MakeRoot is the way out where a class can't keep its superclass.
 */
#include "script/source/class_layout.h"

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

#include "script/translate/emitters.h"

namespace {

// These keep a source that does nothing but inherit from using up stack and memory.
constexpr std::int32_t kDeepestClass = 1000;
constexpr std::int64_t kMostInheritedMembers = 4'000'000;  // of all classes together
constexpr std::int64_t kInterfaceWeight = 40;  // since a class has a function for each interface

// Marks an own method that has no slot yet; FindOverride considers no others, so a method
// overrides at most one.
constexpr std::uint32_t kNoSlot = 0xFFFFFFFF;

void MakeRoot(ClassInfo& info) {
  // The type is replaced along with the link because NamedSuperclass goes by the type's class
  // name, not by the link.
  info.SetType(TypeKind::kObject);
  info.SetSuperclass({});
}

ClassRef NamedSuperclass(const ClassInfo& info, const ModuleInfo& module) {
  const ScriptString& name = info.GetType().className;
  return name.IsEmpty() ? ClassRef() : module.FindClass(name.View());
}

// Goes up from each class in turn. A way that meets itself has found a circle.
void BreakCircles(const ModuleInfo& module) {
  const SimpleVector<ClassRef>& classes = module.GetClasses();
  std::unordered_map<const ClassInfo*, std::int32_t> numbers;
  for (std::int32_t i = 0; i < classes.Count(); i++) numbers.emplace(classes[i].Get(), i);
  const auto superclassOf = [&](std::int32_t i) {
    const ClassRef superclass = NamedSuperclass(*classes[i], module);
    return superclass ? numbers.at(superclass.Get()) : -1;
  };
  // The start from which a class was first reached, or -1. If 0 inherits from 1, 1 from 2 and 2
  // from 1, start 0 marks all three and meets its own mark at 1. The circle is 1 and 2, and 1
  // becomes a root.
  std::vector<std::int32_t> seenFrom(classes.Count(), -1);
  for (std::int32_t start = 0; start < classes.Count(); start++) {
    std::int32_t i = start;
    for (; i >= 0 && seenFrom[i] < 0; i = superclassOf(i)) seenFrom[i] = start;
    // The way ended at a root, or ran into one that an earlier start has dealt with.
    if (i < 0 || seenFrom[i] != start) continue;
    std::int32_t first = i;
    for (std::int32_t next = superclassOf(i); next != i; next = superclassOf(next)) {
      first = std::min(first, next);
    }
    MakeRoot(*classes[first]);
  }
}

// Sets the superclasses. The result has each class behind its own.
SimpleVector<ClassRef> LinkClasses(const ModuleInfo& module) {
  SimpleVector<ClassRef> linked;
  std::unordered_map<const ClassInfo*, std::int32_t> depths;
  for (const ClassRef& start : module.GetClasses()) {
    SimpleVector<ClassRef> chain;
    // Stops at the first class that is placed already. Taking the chain from its top then puts
    // each superclass in front.
    for (ClassRef info = start; info && !depths.contains(info.Get());
         info = NamedSuperclass(*info, module)) {
      chain.Append(info);
    }
    for (; !chain.IsEmpty(); chain.Pop()) {
      const ClassRef info = chain.Top();
      const ClassRef superclass = NamedSuperclass(*info, module);
      std::int32_t& depth = depths[info.Get()];
      if (superclass) depth = depths[superclass.Get()] + 1;
      info->SetSuperclass(superclass);
      // A depth of 1000 is still allowed. The class below becomes a root, and its subclasses count
      // from there.
      if (depth > kDeepestClass) {
        MakeRoot(*info);
        depth = 0;
      }
      linked.Append(info);
    }
  }
  return linked;
}

void InheritFields(ClassInfo& info, const ClassInfo& superclass) {
  // Before inherited fields are added, since those have their final offsets. With 24 bytes in the
  // superclass, an own field at 8 moves to 32.
  for (const SmartRef<VariableInfo>& field : info.GetFields()) field->offset += superclass.dataSize;
  info.dataSize += superclass.dataSize;
  for (const SmartRef<VariableInfo>& field : superclass.GetFields()) {
    // A field that isn't handed down keeps its room, as dataSize counts it.
    if (field->visibility != Visibility::kOwn) info.AddField(field);
  }
}

// An own method that can override this one, and doesn't override another yet.
FunctionRef FindOverride(const FunctionInfo& method, const ClassInfo& info, bool withSameClasses,
                         const ModuleInfo& module) {
  for (const FunctionRef& candidate : info.FindMethods(method.GetScriptName().View())) {
    if (candidate->slot == kNoSlot && ParameterKindsMatch(method, *candidate, true, module) &&
        (!withSameClasses || NameSameClasses(method, *candidate))) {
      return candidate;
    }
  }
  return {};
}

// A method that overrides another gets its slot; the others come down as they are. Those that name
// the same classes for their parameters find each other first.
void InheritMethods(ClassInfo& info, const ClassInfo& superclass, const ModuleInfo& module) {
  FunctionList inherited;
  for (const FunctionRef& method : superclass.GetMethods()) {
    if (method->visibility != Visibility::kOwn) inherited.Append(method);
  }
  // In a single pass, an inherited method could use up an own overload that fits a later one
  // exactly.
  for (const bool withSameClasses : {true, false}) {
    FunctionList rest;
    for (const FunctionRef& method : inherited) {
      if (const FunctionRef override = FindOverride(*method, info, withSameClasses, module)) {
        // Goes along with the slot, which counts only for virtual methods; LayOutClass gives the
        // others 0.
        override->callKind = method->callKind;
        override->slot = method->slot;
        method->isOverridden = true;
      } else {
        rest.Append(method);
      }
    }
    inherited = std::move(rest);
  }
  for (const FunctionRef& method : inherited) info.AddMethod(method);
}

// The superclass must be complete.
void LayOutClass(ClassInfo& info, const ModuleInfo& module) {
  // A copy, since InheritMethods adds to the class's own list, and inherited methods must keep
  // their slots.
  const FunctionList ownMethods = info.GetMethods();
  for (const FunctionRef& method : ownMethods) method->slot = kNoSlot;
  if (const ClassRef& superclass = info.GetSuperclass()) {
    info.slotCount = superclass->slotCount;
    info.eventCount = superclass->eventCount;
    InheritFields(info, *superclass);
    info.InheritInterfaceNames(*superclass);
    InheritMethods(info, *superclass, module);
  }
  for (const FunctionRef& method : ownMethods) {
    if (method->slot != kNoSlot) continue;
    // Counts on from the superclass: behind 3 inherited slots the first new virtual method gets 3.
    method->slot = method->callKind == CallKind::kVirtual ? info.slotCount++ : 0;
  }
  for (const FunctionRef& event : info.GetEvents()) event->slot = info.eventCount++;
}

}  // namespace

void ResolveClasses(ModuleInfo& module) {
  BreakCircles(module);
  std::int64_t inheritedMembers = 0;
  for (const ClassRef& info : LinkClasses(module)) {
    if (info->isBuiltIn) continue;  // complete
    if (const ClassRef& superclass = info->GetSuperclass()) {
      // A superclass with 10 fields, 20 methods and 2 interfaces adds 10 + 20 + 80 = 110.
      inheritedMembers += superclass->GetFields().Count() + superclass->GetMethods().Count() +
                          kInterfaceWeight * superclass->GetInterfaceNames().Count();
      // The sum never goes down, so from here on each further class with a superclass loses it.
      if (inheritedMembers > kMostInheritedMembers) MakeRoot(*info);
    }
    LayOutClass(*info, module);
  }
}
