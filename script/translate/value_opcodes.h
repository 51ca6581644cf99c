// The opcodes that read and write a value of a kind through its address.
#pragma once

#include "script/ir/intermediate_code.h"

IROpcode PeekOpcode(TypeKind kind);
IROpcode PokeOpcode(TypeKind kind);

// Texts and objects: whoever holds one holds a reference to it.
inline bool IsCounted(TypeKind kind) {
  return kind == TypeKind::kString || kind == TypeKind::kObject;
}
