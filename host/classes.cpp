// The classes and functions that the host knows, from the records that describe them.

#include <cstring>

#include "host/runtime.h"

namespace host {
namespace {

// The accessors of fields that the host reads and writes itself. `offset` counts from the start of
// the instance.
template <class Field>
Field& FieldAt(HostObject* instance, std::uint32_t offset) {
  // Goes through char* because the offset counts bytes, not objects.
  return *reinterpret_cast<Field*>(reinterpret_cast<char*>(instance) + offset);
}

// Raises the exception inside Guarded, since the accessors are called as plain HostFunctions,
// which no exception may leave. The accessor then returns normally, with an empty result or
// without writing.
bool IsNil(HostObject* instance) {
  if (instance) return false;
  Guarded([] { Throw("NilObjectException", ""); });
  return true;
}

// Slot is the type that crosses the boundary, Field the one stored in the instance. They differ
// for a Boolean, which is a whole word outside but one byte inside; reading four bytes would take
// in its neighbours.
template <class Slot, class Field = Slot>
Slot ReadField(HostObject* instance, std::uint32_t offset) {
  return IsNil(instance) ? Slot() : static_cast<Slot>(FieldAt<Field>(instance, offset));
}

// The cast to Field matters for Booleans: through bool, a word of 2 is stored as 1.
template <class Slot, class Field = Slot>
void WriteField(HostObject* instance, std::uint32_t offset, Slot value) {
  if (!IsNil(instance)) FieldAt<Field>(instance, offset) = static_cast<Field>(value);
}

// The caller gets a reference of its own, while the field keeps the one it has.
template <class Counted, void Lock(Counted*)>
Counted* ReadCounted(HostObject* instance, std::uint32_t offset) {
  if (IsNil(instance)) return nullptr;
  Counted* value = FieldAt<Counted*>(instance, offset);
  Lock(value);
  return value;
}

template <class Counted, void Lock(Counted*), void Unlock(Counted*)>
void WriteCounted(HostObject* instance, std::uint32_t offset, Counted* value) {
  if (IsNil(instance)) return;
  // Locks the new value before unlocking the old, as they may be the same: a count of 1 then goes
  // to 2 and back to 1 instead of reaching 0 in between. The field already holds the new value
  // when the old one is released.
  Lock(value);
  Unlock(std::exchange(FieldAt<Counted*>(instance, offset), value));
}

HostFunction FieldReader(const Type& type) {
  switch (type.kind) {
    case Kind::kBoolean:
      return Entry(ReadField<HostBoolean, std::uint8_t>);
    case Kind::kSingle:
      return Entry(ReadField<float>);
    case Kind::kDouble:
      return Entry(ReadField<double>);
    case Kind::kString:
      return Entry(ReadCounted<HostString, LockString>);
    case Kind::kObject:
      return Entry(ReadCounted<HostObject, LockObject>);
    // Kinds not listed are read as one 32-bit word, as an Integer is. FieldWriter must make the
    // same choices, or a value would be read at another width than it was written.
    default:
      return Entry(ReadField<std::int32_t>);
  }
}

HostFunction FieldWriter(const Type& type) {
  switch (type.kind) {
    case Kind::kBoolean:
      return Entry(WriteField<HostBoolean, bool>);
    case Kind::kSingle:
      return Entry(WriteField<float>);
    case Kind::kDouble:
      return Entry(WriteField<double>);
    case Kind::kString:
      return Entry(WriteCounted<HostString, LockString, UnlockString>);
    case Kind::kObject:
      return Entry(WriteCounted<HostObject, LockObject, UnlockObject>);
    default:
      return Entry(WriteField<std::int32_t>);
  }
}

Property DescribeProperty(const PluginPropertyRecord& record, std::uint32_t dataOffset) {
  Property property{record.name,   record.typeName, ParseType(record.typeName),
                    record.getter, record.setter,   0};
  if (record.getter == kDirectField) property.getter = FieldReader(property.type);
  if (record.setter == kDirectField) property.setter = FieldWriter(property.type);
  // The offset counts from the start of the instance: data at 20 and a field at 4 within it give
  // 24. The record's dataOffset must be final by now. If only one accessor is direct, the
  // plug-in's own one is passed the offset too and ignores it.
  if (record.getter == kDirectField || record.setter == kDirectField) {
    property.parameter = dataOffset + record.fieldOffset;
  }
  return property;
}

Method DescribeMethod(const PluginMethodRecord& record) {
  if (!record.function) throw UsageError(std::string(record.declaration) + " has no function");
  return {record.declaration, ParseDeclaration(record.declaration), record.function,
          record.assignmentSetter};
}

// Goes through all classes, not just this one, since a derived class remembers pointers into the
// vectors of its ancestors, and push_back may move their elements.
void AddMembers(HostClass& hostClass, const PluginClassRecord& record) {
  // What derived classes found here may move.
  for (auto& known : Current().classes) {
    known->methodsByName.clear();
    known->propertiesByName.clear();
  }
  for (std::uint32_t i = 0; i < record.propertyCount; ++i) {
    hostClass.properties.push_back(DescribeProperty(record.properties[i], record.dataOffset));
  }
  for (std::uint32_t i = 0; i < record.methodCount; ++i) {
    hostClass.methods.push_back(DescribeMethod(record.methods[i]));
  }
  for (std::uint32_t i = 0; i < record.eventCount; ++i) {
    RegisterEvent(record.events[i]);
    // Points to the plug-in's own record instead of copying it, so the record has to stay in
    // place.
    hostClass.events.push_back(&record.events[i]);
  }
}

void CheckVersion(const PluginClassRecord& record) {
  if (record.version != 5) {
    throw UsageError(std::string("class record of ") + record.name + ": version is not 5");
  }
}

}  // namespace

// Remembers a class under the spelling that was asked for. A miss isn't remembered, so a class
// registered later is found.
HostClass* FindClass(std::string_view name) {
  FoundByName<HostClass*>& found = Current().classesByName;
  if (const auto known = found.find(name); known != found.end()) return known->second;
  for (auto& hostClass : Current().classes) {
    if (!SameName(hostClass->name, name)) continue;
    found.emplace(name, hostClass.get());
    return hostClass.get();
  }
  return nullptr;
}

HostClass& RequireClass(std::string_view name) {
  if (HostClass* hostClass = FindClass(name)) return *hostClass;
  throw UsageError("there is no class " + std::string(name));
}

// The superclass must be registered first, because its size decides where the new class's data
// starts. The record is written to, so it can't be constant.
void RegisterClass(PluginClassRecord& record) {
  CheckVersion(record);
  if (FindClass(record.name)) {
    throw UsageError(std::string("there is a class ") + record.name + " already");
  }
  auto hostClass = std::make_unique<HostClass>();
  hostClass->name = record.name;
  hostClass->record = &record;
  if (record.superName) {
    hostClass->super = &RequireClass(record.superName);
    hostClass->instanceSize = hostClass->super->instanceSize;
  }
  // Must come before AddMembers, which works out the offsets of direct fields from it.
  record.dataOffset = hostClass->instanceSize;
  // Rounds the data up to whole words: 5 bytes take 8, and 8 stay 8. With a superclass of 20
  // bytes, 5 bytes of data start at 20 and the instance has 28.
  hostClass->instanceSize += (record.dataSize + 3) & ~3u;
  AddMembers(*hostClass, record);
  // Added last, so a class whose members can't be described is never found by name.
  Current().classes.push_back(std::move(hostClass));
}

void RegisterClassExtension(PluginClassRecord& record) {
  CheckVersion(record);
  // The instance size of the class, and the data offsets of classes derived from it, are settled
  // already, so an extension can only add members.
  if (record.dataSize != 0 || record.constructor || record.destructor) {
    throw UsageError(std::string("the extension of ") + record.name + " wants data of its own");
  }
  AddMembers(RequireClass(record.name), record);
}

void RegisterFunction(PluginMethodRecord& record) {
  Current().functions.push_back(DescribeMethod(record));
}

// Gives 0 for the class itself, 1 for its direct superclass and so on, or -1 if the ancestor isn't
// in the chain. A null class gives -1 as well.
int DistanceTo(const HostClass* hostClass, const HostClass* ancestor) {
  int steps = 0;
  for (; hostClass; hostClass = hostClass->super, ++steps) {
    if (hostClass == ancestor) return steps;
  }
  return -1;
}

}  // namespace host
