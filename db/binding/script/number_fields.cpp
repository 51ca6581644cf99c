// YBoolean, and the classes of all kinds of numbers: YByte to YDouble.
#include <algorithm>
#include <iterator>

#include "db/binding/script/typed_field.h"

namespace {

// ---- Columns of Booleans: a block has one bit for each record, from the lowest bit of its first
// byte on

void SetColumn(HostObject* instance, HostObject* block) {
  Plain<YDK_Boolean>("Boolean_SetColumn...", instance, [block](YDK_Boolean& field) {
    BF_BOOL* const kernel = field.GetBoolean();
    // A nil block, or a field that has no kernel object, changes nothing and records no failure.
    if (!kernel || !block) return;
    kernel->SetColumn(memoryBlockGetPtr(block), static_cast<u32>(memoryBlockGetSize(block)));
  });
}

HostObject* GetColumn(HostObject* instance) {
  return Plain<YDK_Boolean>(
      "Boolean_GetColumn...", instance, [](YDK_Boolean& field) -> HostObject* {
        BF_BOOL* const kernel = field.GetBoolean();
        if (!kernel) return nullptr;
        constexpr u8 kTrue = 1;
        // The range starts and ends at the same value, true, so the result is a set with one bit
        // for each record, set where the field is true.
        const auto records = kernel->FindRange(&kTrue, true, &kTrue, true);
        // Scripts expect room for at least one record more than there are, in whole words.
        const u32 recordCount = records->BitCount();
        // Whole bytes, then whole words, then one word more: 24 records need 3 bytes and get 4,
        // while 25 need 4 bytes and get 8. No records give an empty block, not null.
        const u32 size = recordCount == 0 ? 0 : ((recordCount + 7) / 8 / 4 + 1) * 4;
        HostObject* const block = newMemoryBlock(static_cast<i32>(size));
        // The copy doesn't check the room in the block, so the size above must cover all bytes of
        // the set.
        if (block) std::ranges::copy(records->Bytes(), memoryBlockGetPtr(block));
        return block;
      });
}

PluginClassRecord& BooleanClass() {
  // These tables are static because the class record keeps only their addresses and counts, not
  // copies.
  static PluginPropertyRecord properties[] = {NumberProperty<"Boolean", YDK_Boolean>()};
  static PluginMethodRecord methods[] = {
      PlainConstructor<"Boolean", YDK_Boolean>(),
      FlagsConstructor<"Boolean", YDK_Boolean>(),
      {Entry(SetColumn), nullptr, "SetColumn(inBlock as MemoryBlock)"},
      {Entry(GetColumn), nullptr, "GetColumn() as MemoryBlock"},
  };
  static PluginClassRecord record = FieldClass("YBoolean", properties, methods);
  return record;
}

// Each pair of name and kit class is an instantiation of its own, with its own static tables and
// record. The name "Byte" gives the class YByte and trace texts such as "Byte_GetValue...".
template <TraceText name, class Kit>
PluginClassRecord& NumberClass() {
  static PluginPropertyRecord properties[] = {NumberProperty<name, Kit>()};
  static PluginMethodRecord methods[] = {PlainConstructor<name, Kit>(),
                                         FlagsConstructor<name, Kit>()};
  static PluginClassRecord record = FieldClass(kText<"Y", name>, properties, methods);
  return record;
}

}  // namespace

// The records are built during the first call. The span shows a static array, so it stays valid
// afterwards.
std::span<PluginClassRecord* const> NumberFieldClasses() {
  static PluginClassRecord* const classes[] = {
      &BooleanClass(),
      &NumberClass<"Byte", YDK_Byte>(),
      &NumberClass<"Short", YDK_Short>(),
      &NumberClass<"UShort", YDK_UShort>(),
      &NumberClass<"Medium", YDK_Medium>(),
      &NumberClass<"UMedium", YDK_UMedium>(),
      &NumberClass<"Long", YDK_Long>(),
      &NumberClass<"ULong", YDK_ULong>(),
      &NumberClass<"LLong", YDK_LLong>(),
      &NumberClass<"ULLong", YDK_ULLong>(),
      &NumberClass<"Float", YDK_Float>(),
      &NumberClass<"Double", YDK_Double>(),
  };
  return classes;
}
