// The classes that every program finds in the host.

#include <cstdlib>
#include <cstring>

#include "host/runtime.h"

namespace host {
namespace {

// Subclasses need no destructor of their own: UnlockObject climbs from the object's class to
// RuntimeException, so the message is released once. A null message is passed over by
// UnlockString.
void DestroyException(HostObject* instance) {
  UnlockString(static_cast<HostException*>(instance)->message);
}

PluginPropertyRecord exceptionProperties[] = {
    {.name = "Message", .typeName = "String", .getter = kDirectField, .setter = kDirectField}};

// The root stands first because a class is refused if its superclass isn't registered yet. Sizes
// count only what a class adds to the head; the subclasses add nothing, so an instance of theirs
// can be treated as a HostException.
PluginClassRecord exceptionClasses[] = {
    {.name = "RuntimeException",
     .dataSize = sizeof(HostException) - sizeof(HostObject),
     .destructor = DestroyException,
     .properties = exceptionProperties,
     .propertyCount = std::size(exceptionProperties)},
    {.name = "NilObjectException", .superName = "RuntimeException"},
    {.name = "OutOfBoundsException", .superName = "RuntimeException"},
    {.name = "TypeMismatchException", .superName = "RuntimeException"},
    {.name = "IllegalCastException", .superName = "RuntimeException"},
    {.name = "OutOfMemoryException", .superName = "RuntimeException"},
    {.name = "StackOverflowException", .superName = "RuntimeException"},
};

// Called like a plug-in's function, so failures are kept by Guarded and thrown after the return.
// The instance arrives full of zeros and stays so on failure: no data, size 0.
void ConstructMemoryBlock(HostObject* instance, std::int32_t size) {
  auto* block = static_cast<HostMemoryBlock*>(instance);
  if (size < 0) {
    return Guarded(
        [] { Throw("OutOfBoundsException", "a MemoryBlock can't have a negative size"); });
  }
  // The extra byte makes a block of size 0 valid as well: one byte is asked for, so a null can
  // only mean that memory ran out.
  block->data = static_cast<std::uint8_t*>(std::calloc(1, static_cast<std::size_t>(size) + 1));
  if (!block->data) return Guarded([] { Throw("OutOfMemoryException", ""); });
  block->size = size;
}

// After a failed constructor the pointer is still null, which free accepts.
void DestroyMemoryBlock(HostObject* instance) {
  std::free(static_cast<HostMemoryBlock*>(instance)->data);
}

PluginMethodRecord memoryBlockMethods[] = {
    {Entry(ConstructMemoryBlock), nullptr, "MemoryBlock(size as Integer)"}};

PluginClassRecord memoryBlockClass = {.name = "MemoryBlock",
                                      .dataSize = sizeof(HostMemoryBlock) - sizeof(HostObject),
                                      .destructor = DestroyMemoryBlock,
                                      .methods = memoryBlockMethods,
                                      .methodCount = std::size(memoryBlockMethods)};

struct FolderItem : HostObject {
  HostString* path;
};

// The path is borrowed from the caller, so the object takes a reference of its own, which
// DestroyFolderItem gives back.
void ConstructFolderItem(HostObject* instance, HostString* path) {
  LockString(path);
  static_cast<FolderItem*>(instance)->path = path;
}

void DestroyFolderItem(HostObject* instance) {
  UnlockString(static_cast<FolderItem*>(instance)->path);
}

// With no setter given, a script can read the path but not change it.
PluginPropertyRecord folderItemProperties[] = {
    {.name = "NativePath", .typeName = "String", .getter = kDirectField}};

PluginMethodRecord folderItemMethods[] = {
    {Entry(ConstructFolderItem), nullptr, "FolderItem(path as String)"}};

PluginClassRecord folderItemClass = {.name = "FolderItem",
                                     .dataSize = sizeof(FolderItem) - sizeof(HostObject),
                                     .destructor = DestroyFolderItem,
                                     .properties = folderItemProperties,
                                     .propertyCount = std::size(folderItemProperties),
                                     .methods = folderItemMethods,
                                     .methodCount = std::size(folderItemMethods)};

struct Picture : HostObject {
  // Owned by the object and released with free; null until a constructor or NewPicture fills it
  // in.
  void* bitmap;
};

// The head of a packed bitmap. The colour table and the rows follow, each row padded to whole
// words.
struct BitmapHeader {
  std::uint32_t headerSize;
  std::int32_t width;
  std::int32_t height;  // negative: the top row comes first
  std::uint16_t planes;
  std::uint16_t bitsPerPixel;
  std::uint32_t compression;
  std::uint32_t imageSize;
  std::int32_t pixelsPerMetre[2];
  // 0 means a full table at up to 8 bits per pixel and none above that.
  std::uint32_t coloursUsed;
  std::uint32_t coloursImportant;
};
// The header is copied to and from the bitmap byte by byte, so padding between the fields would
// shift what follows.
static_assert(sizeof(BitmapHeader) == 40);

// Three pixels at 24 bits are 72 bits; 72 + 31 = 103, divided by 32 gives 3 words, so 12 bytes a
// row. Two rows and the header make 64. At 8 bits with no colour count, a table of 256 entries
// adds 1024 bytes.
std::size_t BitmapSize(const BitmapHeader& header) {
  std::size_t colours = header.coloursUsed;
  if (colours == 0 && header.bitsPerPixel <= 8) colours = std::size_t{1} << header.bitsPerPixel;
  std::size_t rowSize = (header.width * std::size_t{header.bitsPerPixel} + 31) / 32 * 4;
  return header.headerSize + colours * 4 +
         rowSize * static_cast<std::size_t>(std::abs(header.height));
}

void ConstructPicture(HostObject* instance, std::int32_t width, std::int32_t height) {
  // At this limit a row takes 30000 bytes and the whole bitmap 300000040, which even a 32-bit size
  // can hold.
  constexpr std::int32_t kLongestSide = 10'000;
  if (width <= 0 || height <= 0 || width > kLongestSide || height > kLongestSide) {
    return Guarded(
        [] { Throw("OutOfBoundsException", "a Picture's sides have 1 to 10000 pixels"); });
  }
  // The colour count stays 0, which at 24 bits means no table, so the rows start right behind the
  // header. They stay zero from calloc.
  BitmapHeader header{};
  header.headerSize = sizeof header;
  header.width = width;
  header.height = height;
  header.planes = 1;
  header.bitsPerPixel = 24;
  void* bitmap = std::calloc(1, BitmapSize(header));
  if (!bitmap) return Guarded([] { Throw("OutOfMemoryException", ""); });
  std::memcpy(bitmap, &header, sizeof header);
  static_cast<Picture*>(instance)->bitmap = bitmap;
}

void DestroyPicture(HostObject* instance) {
  std::free(static_cast<Picture*>(instance)->bitmap);
}

PluginMethodRecord pictureMethods[] = {
    {Entry(ConstructPicture), nullptr, "Picture(width as Integer, height as Integer)"}};

PluginClassRecord pictureClass = {.name = "Picture",
                                  .dataSize = sizeof(Picture) - sizeof(HostObject),
                                  .destructor = DestroyPicture,
                                  .methods = pictureMethods,
                                  .methodCount = std::size(pictureMethods)};

// The distance is 0 for the class itself and positive for a subclass, so both count; nil doesn't.
// The class is looked up by name since each host registers these records anew.
bool IsOf(HostObject* object, const PluginClassRecord& record) {
  return object && DistanceTo(object->hostClass, FindClass(record.name)) >= 0;
}

}  // namespace

void RegisterOwnClasses() {
  // By reference, because a HostClass points to its record; a copy would be gone after its round
  // of the loop.
  for (PluginClassRecord& record : exceptionClasses) RegisterClass(record);
  RegisterClass(memoryBlockClass);
  RegisterClass(folderItemClass);
  RegisterClass(pictureClass);
}

// Unlike the constructor, a negative size here gives null and raises nothing.
HostObject* NewMemoryBlock(std::int32_t size) {
  if (size < 0) return nullptr;
  HostObject* block = NewRawInstance(RequireClass(memoryBlockClass.name));
  ConstructMemoryBlock(block, size);
  return block;
}

// Skips the constructor, which would allocate a bitmap of its own. The picture's destructor will
// free the one passed in.
HostObject* NewPicture(void* bitmap) {
  HostObject* picture = NewRawInstance(RequireClass(pictureClass.name));
  static_cast<Picture*>(picture)->bitmap = bitmap;
  return picture;
}

// The span is a view into the object and ends with it. A picture's size is worked out from its
// header, so bitmaps of other depths that a plug-in handed over are measured too. Nil ends in the
// UsageError.
std::span<std::uint8_t> BytesOf(HostObject* object) {
  if (IsOf(object, memoryBlockClass)) {
    auto* block = static_cast<HostMemoryBlock*>(object);
    return {block->data, static_cast<std::size_t>(block->size)};
  }
  if (IsOf(object, pictureClass)) {
    void* bitmap = static_cast<Picture*>(object)->bitmap;
    if (!bitmap) return {};
    BitmapHeader header;
    std::memcpy(&header, bitmap, sizeof header);
    return {static_cast<std::uint8_t*>(bitmap), BitmapSize(header)};
  }
  throw UsageError("only a MemoryBlock or a Picture has bytes");
}

// No reference is added: to keep the path longer than the folder item, the caller must lock it.
HostString* PathOf(HostObject* folderItem) {
  return IsOf(folderItem, folderItemClass) ? static_cast<FolderItem*>(folderItem)->path : nullptr;
}

void Throw(const char* exceptionClass, std::string_view message) {
  HostObject* exception = NewInstance(RequireClass(exceptionClass));
  // Release hands the string's reference to the exception object, whose destructor gives it back.
  // In the same way Adopt takes over the single reference of the new instance instead of adding
  // one.
  static_cast<HostException*>(exception)->message = String(message).Release();
  throw RaisedException(Object::Adopt(exception));
}

}  // namespace host
