// Gives the host's MemoryBlock class access to its bytes: numbers, strings and copies.
//
// Numbers are stored in the machine's byte order, strings without a final NUL. A pointer is the
// address of bytes as an Integer, a handle the address of a word that holds such a pointer.
//
// Whatever lies outside a block raises an OutOfBoundsException, a missing block, pointer or handle
// a NilObjectException; nothing is written then, and the result is 0 or empty.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "glue/host_services.h"
#include "glue/plugin_main.h"

namespace {

std::int32_t MemoryBlockSize(HostObject* block) {
  if (block) return static_cast<HostMemoryBlock*>(block)->size;
  RaiseHostException("NilObjectException");
  return 0;
}

std::uint8_t* MemoryBlockData(HostObject* block) {
  return static_cast<HostMemoryBlock*>(block)->data;
}

// The `count` bytes at `offset` of the block; null, with an exception for the script, if not all of
// them lie in it.
std::uint8_t* BytesAt(HostObject* block, std::int32_t offset, std::int32_t count) {
  const std::int32_t size = MemoryBlockSize(block);
  if (!block) return nullptr;
  if (offset < 0 || count < 0 || std::int64_t{offset} + count > size) {
    RaiseHostException("OutOfBoundsException");
    return nullptr;
  }
  // Not null even for an empty block, which may have no memory.
  static std::uint8_t nothing;
  return MemoryBlockData(block) ? MemoryBlockData(block) + offset : &nothing;
}

// The bytes at an address that the script gives; null, with an exception, for none.
std::uint8_t* BytesAtPointer(std::uint32_t pointer) {
  if (!pointer) RaiseHostException("NilObjectException");
  return reinterpret_cast<std::uint8_t*>(pointer);
}

std::uint8_t* BytesAtHandle(std::uint32_t handle) {
  const std::uint8_t* word = BytesAtPointer(handle);
  if (!word) return nullptr;
  std::uint32_t pointer;
  std::memcpy(&pointer, word, sizeof pointer);
  return BytesAtPointer(pointer);
}

// The places may overlap.
void Move(std::uint8_t* destination, const void* source, std::int32_t count) {
  if (destination && source) std::memmove(destination, source, count);
}

std::uint32_t Address(HostObject* block, std::int32_t offset) {
  if (block) return reinterpret_cast<std::uint32_t>(MemoryBlockData(block)) + offset;
  RaiseHostException("NilObjectException");
  return 0;
}

double DoubleValue(HostObject* block, std::int32_t offset) {
  double value = 0;
  if (const std::uint8_t* bytes = BytesAt(block, offset, sizeof value)) {
    std::memcpy(&value, bytes, sizeof value);
  }
  return value;
}

void SetDoubleValue(HostObject* block, std::int32_t offset, double value) {
  Move(BytesAt(block, offset, sizeof value), &value, sizeof value);
}

HostBoolean Bool(HostObject* block, std::int32_t offset) {
  const std::uint8_t* byte = BytesAt(block, offset, 1);
  return byte && *byte != 0;
}

void SetBool(HostObject* block, std::int32_t offset, HostBoolean value) {
  if (std::uint8_t* byte = BytesAt(block, offset, 1)) *byte = value != 0;
}

HostString* GetString(HostObject* block, std::int32_t offset, std::int32_t numBytes) {
  const std::uint8_t* bytes = BytesAt(block, offset, numBytes);
  if (!bytes) return nullptr;
  HostString* const string = KeskBuildString(reinterpret_cast<const char*>(bytes), numBytes);
  if (!string && numBytes > 0) RaiseHostException("OutOfMemoryException");
  return string;
}

void SetString(HostObject* block, HostString* string, std::int32_t offset) {
  const std::int32_t length = HostStringLength(string);
  Move(BytesAt(block, offset, length), HostStringText(string), length);
}

constexpr std::int32_t kOSTypeSize = 4;

HostString* OSType(HostObject* block, std::int32_t offset) {
  return GetString(block, offset, kOSTypeSize);
}

// Stores the first four bytes of the string, with zeros in place of missing ones.
void SetOSType(HostObject* block, std::int32_t offset, HostString* string) {
  char code[kOSTypeSize] = {};
  std::memcpy(code, HostStringText(string), std::min(HostStringLength(string), kOSTypeSize));
  Move(BytesAt(block, offset, kOSTypeSize), code, kOSTypeSize);
}

// The first failure is the one that the script hears of: where there is no source, the destination
// isn't looked at.

void CopyBytesToBlock(HostObject* block, std::int32_t srcOfs, std::int32_t numBytes,
                      HostObject* destBlk, std::int32_t destOfs) {
  if (const std::uint8_t* source = BytesAt(block, srcOfs, numBytes)) {
    Move(BytesAt(destBlk, destOfs, numBytes), source, numBytes);
  }
}

void CopyBytes(HostObject* block, std::int32_t srcOfs, std::int32_t numBytes,
               std::int32_t destOfs) {
  CopyBytesToBlock(block, srcOfs, numBytes, block, destOfs);
}

void CopyBytesToMacPtr(HostObject* block, std::int32_t srcOfs, std::int32_t numBytes,
                       std::uint32_t destPtr) {
  if (const std::uint8_t* source = BytesAt(block, srcOfs, numBytes)) {
    Move(BytesAtPointer(destPtr), source, numBytes);
  }
}

void CopyBytesFromMacPtr(HostObject* block, std::uint32_t srcPtr, std::int32_t numBytes,
                         std::int32_t destOfs) {
  if (std::uint8_t* destination = BytesAt(block, destOfs, numBytes)) {
    Move(destination, BytesAtPointer(srcPtr), numBytes);
  }
}

void CopyBytesToMacHandle(HostObject* block, std::int32_t srcOfs, std::int32_t numBytes,
                          std::uint32_t destHandle) {
  if (const std::uint8_t* source = BytesAt(block, srcOfs, numBytes)) {
    Move(BytesAtHandle(destHandle), source, numBytes);
  }
}

void CopyBytesFromMacHandle(HostObject* block, std::uint32_t srcHandle, std::int32_t numBytes,
                            std::int32_t destOfs) {
  if (std::uint8_t* destination = BytesAt(block, destOfs, numBytes)) {
    Move(destination, BytesAtHandle(srcHandle), numBytes);
  }
}

PluginPropertyRecord properties[] = {
    {.name = "Size", .typeName = "Integer", .getter = Entry(MemoryBlockSize)}};

PluginMethodRecord methods[] = {
    {Entry(Address), nullptr, "Address(offset as Integer) as Integer"},
    {Entry(DoubleValue), Entry(SetDoubleValue), "DoubleValue(offset as Integer) as Double"},
    {Entry(Bool), Entry(SetBool), "Bool(offset as Integer) as Boolean"},
    {Entry(OSType), Entry(SetOSType), "OSType(offset as Integer) as String"},
    {Entry(GetString), nullptr, "GetString(offset as Integer, numBytes as Integer) as String"},
    {Entry(SetString), nullptr, "SetString(str as String, offset as Integer)"},
    {Entry(CopyBytes), nullptr,
     "CopyBytes(srcOfs as Integer, numBytes as Integer, destOfs as Integer)"},
    {Entry(CopyBytesToBlock), nullptr,
     "CopyBytes(srcOfs as Integer, numBytes as Integer, destBlk as MemoryBlock, "
     "destOfs as Integer)"},
    {Entry(CopyBytesToMacPtr), nullptr,
     "CopyBytesToMacPtr(srcOfs as Integer, numBytes as Integer, destPtr as Integer)"},
    {Entry(CopyBytesFromMacPtr), nullptr,
     "CopyBytesFromMacPtr(srcPtr as Integer, numBytes as Integer, destOfs as Integer)"},
    {Entry(CopyBytesToMacHandle), nullptr,
     "CopyBytesToMacHandle(srcOfs as Integer, numBytes as Integer, destHandle as Integer)"},
    {Entry(CopyBytesFromMacHandle), nullptr,
     "CopyBytesFromMacHandle(srcHandle as Integer, numBytes as Integer, destOfs as Integer)"},
};

PluginClassRecord memoryBlockExtension = {.name = "MemoryBlock",
                                          .properties = properties,
                                          .propertyCount = std::size(properties),
                                          .methods = methods,
                                          .methodCount = std::size(methods)};

void RegisterMemoryBlockExtension() {
  PluginRegisterClassExtension(&memoryBlockExtension);
}

}  // namespace

void RegisterPlugin() {
  RegisterMemoryBlockExtension();
}
