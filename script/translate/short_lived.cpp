#include "script/translate/short_lived.h"

#include <unordered_map>

SemRef FindShortLived(const IRCode& function) {
  std::unordered_map<const Symbol*, bool> isShortLived;
  SimpleVector<SmartRef<Symbol>> found;
  SimpleVector<const Symbol*> filled;
  for (std::int32_t i = 0; i < function.Count(); i++) {
    if (IsNilTest(function, i)) {
      i += kNilTestLength - 1;
      continue;
    }
    const auto& [opcode, a, b, c, line] = function[i];
    const bool isJump = opcode >= IROpcode::Jump && opcode <= IROpcode::IfLEi;
    if (isJump || opcode == IROpcode::Label) {
      for (const Symbol* const temporary : filled) isShortLived[temporary] = false;
      filled.Clear();
    }
    if (opcode == IROpcode::Catch) return {};
    if (opcode == IROpcode::Ref) isShortLived[a.GetSymbol().Get()] = false;

    const SmartRef<Symbol>& written = c.GetSymbol();
    if (!written || !written->IsOwnedTemporary() || !written->GetType().Is(TypeKind::kObject)) {
      continue;
    }
    if (isShortLived.emplace(written.Get(), true).second) found.Append(written);
    filled.Remove(written.Get());
    const bool isEmptied = opcode == IROpcode::Store && a.IsConstant();
    if (!isEmptied) filled.Append(written.Get());
  }

  SemRef temporaries;
  for (const SmartRef<Symbol>& temporary : found) {
    if (!isShortLived[temporary.Get()]) continue;
    temporaries = ValueListAppend(temporaries, MakeRef<SemSymbol>(temporary));
  }
  return temporaries;
}
