#include <algorithm>
#include <unordered_set>

#include "script/base/check.h"
#include "script/translate/emitters.h"
#include "script/translate/references.h"
#include "script/translate/translators.h"
#include "script/translate/value_opcodes.h"

namespace {

RuntimeRoutine LockRoutine(TypeKind kind) {
  return kind == TypeKind::kString ? RuntimeRoutine::RuntimeLockString
                                   : RuntimeRoutine::RuntimeLockObject;
}

RuntimeRoutine UnlockRoutine(TypeKind kind) {
  return kind == TypeKind::kString ? RuntimeRoutine::RuntimeUnlockString
                                   : RuntimeRoutine::RuntimeUnlockObject;
}

// Puts the value where the destination lies or leads to.
void EmitStore(const IROperand& value, const SemRef& destination, SemCode& code) {
  const TypeDescriptor type = destination->GetType();
  const IROpcode opcode =
      type.Is(TypeKind::kByRef) ? PokeOpcode(type.elementKind) : IROpcode::Store;
  code.Emit(opcode, value, EmptyOperand, destination->GetOperand());
}

//   x = f()          previous := x; x := value; value := 0; unlock previous
//   x = y            lock y; previous := x; x := y; unlock previous
void StoreCounted(const SemRef& destination, const IROperand& value, bool isHandedOver,
                  SemCode& code) {
  const TypeDescriptor place = destination->GetType();
  const TypeKind kind = place.ValueKind();
  const IROperand previous = NewTemporary(kind, "previous", Ownership::kBorrowed)->GetOperand();
  if (!isHandedOver && !value.IsConstant()) code.CallRoutine(LockRoutine(kind), {value});
  code.Emit(place.Is(TypeKind::kByRef) ? PeekOpcode(kind) : IROpcode::Store,
            destination->GetOperand(), EmptyOperand, previous);
  EmitStore(value, destination, code);
  if (isHandedOver) code.Emit(IROpcode::Store, OperandZero, EmptyOperand, value);
  code.CallRoutine(UnlockRoutine(kind), {previous});
}

bool IsOwnedTemporary(const IROperand& operand) {
  return !operand.IsConstant() && operand.GetSymbol()->IsOwnedTemporary();
}

// What a variable holds when its scope ends. Nobody looks at the variables of a function any more;
// destructors can still see those of the program and of an object.
void FinalizeSymbol(const SmartRef<Symbol>& symbol, ScopeKind scopeKind, SemCode& code) {
  const SemRef variable = MakeRef<SemSymbol>(symbol);
  const TypeKind kind = symbol->GetType().kind;
  if (kind == TypeKind::kArray) {
    EmitArrayDisposal(variable, code);
  } else if (IsCounted(kind) && scopeKind == ScopeKind::kFunction) {
    code.CallRoutine(UnlockRoutine(kind), {variable->GetOperand()});
  } else if (IsCounted(kind)) {
    EmitReleaseValue(variable, code);
  } else {
    Check(kind != TypeKind::kNone, "Finalization");
  }
}

}  // namespace

void MoveReference(const SemRef& destination, const IROperand& source, SemCode& code) {
  StoreCounted(destination, source, true, code);
}

void DropReference(const IROperand& place, SemCode& code) {
  const TypeKind kind = place.GetType().kind;
  const IROperand previous = NewTemporary(kind, "previous", Ownership::kBorrowed)->GetOperand();
  code.Emit(IROpcode::Store, place, EmptyOperand, previous);
  code.Emit(IROpcode::Store, OperandZero, EmptyOperand, place);
  code.CallRoutine(UnlockRoutine(kind), {previous});
}

void AssignValue(const SemRef& destination, SemRef source, SemCode& code) {
  if (!Check(destination && source, "Assignments")) return;
  const TypeDescriptor type = destination->GetType().ValueType();
  const SemRef given = source->IsSymbol() ? source : SemRef();
  const SemRef value = ConvertValue(std::move(source), type, code);
  if (type.Is(TypeKind::kArray)) {
    ReportCompileError(kErrorWholeArray);
  } else if (!IsCounted(type.kind)) {
    Check(!type.Is(TypeKind::kNone), "Assignments");
    EmitStore(value->GetOperand(), destination, code);
  } else {
    const bool isHandedOver = value != given && IsOwnedTemporary(value->GetOperand());
    StoreCounted(destination, value->GetOperand(), isHandedOver, code);
  }
}

SemRef ComputeValue(SemRef source, const TypeDescriptor& type) {
  auto computed = MakeRef<SemCode>();
  computed->SetResult(ConvertValue(std::move(source), type, *computed));
  return computed;
}

SemRef TakeComputedValue(SemRef computed, SemCode& code) {
  SemRef result = computed->AsCode()->GetResult();
  code.Append(std::move(computed));
  return MakeRef<SemCode>(std::move(result));
}

SemRef KeepReference(const IROperand& borrowed, SemCode& code) {
  const SemRef kept = NewTemporary(borrowed.GetType(), "kept");
  StoreCounted(kept, borrowed, false, code);
  return kept;
}

void EmitReleaseValue(const SemRef& value, SemCode& code) {
  const IROperand operand = value->GetOperand();
  const bool isOwned = !operand.IsConstant() && !operand.GetSymbol()->IsBorrowed();
  if (isOwned && IsCounted(value->GetType().kind)) DropReference(operand, code);
}

void ReleaseTemporaries(SemCode& code, std::int32_t first) {
  const IRCode& instructions = code.GetInstructions();
  std::unordered_set<const Symbol*> seen;
  SimpleVector<SmartRef<Symbol>> filled;
  for (std::int32_t i = instructions.Count() - 1; i >= first; i--) {
    const auto& [opcode, a, b, c, line] = instructions[i];
    const SmartRef<Symbol>& symbol = c.GetSymbol();
    if (!symbol || !symbol->IsOwnedTemporary() || !symbol->GetType().Is(TypeKind::kObject))
      continue;
    const bool isLast = seen.insert(symbol.Get()).second;
    const bool isEmptied = opcode == IROpcode::Store && a.IsConstant();
    if (isLast && !isEmptied) filled.Append(symbol);
  }
  for (std::int32_t i = filled.Count() - 1; i >= 0; i--) {
    EmitReleaseValue(MakeRef<SemSymbol>(filled[i]), code);
  }
}

SemRef EndStatement(SemRef statement) {
  if (SemCode* const code = statement ? statement->AsCode() : nullptr) ReleaseTemporaries(*code);
  return statement;
}

namespace {

SemRef FinalizeSymbols(const Scope& scope, const SemRef& excluded, bool areTexts) {
  auto code = MakeRef<SemCode>();
  const std::span<const SemRef> kept = Elements(excluded);
  // Releasing makes temporaries in its turn, which hold nothing at the end.
  const std::int32_t count = scope.GetSymbols().Count();
  for (std::int32_t i = 0; i < count; i++) {
    const SmartRef<Symbol> symbol = scope.GetSymbols()[i];
    const bool isKept = std::any_of(kept.begin(), kept.end(), [&](const SemRef& value) {
      return value->GetOperand().GetSymbol() == symbol;
    });
    const bool isText = symbol->GetType().Is(TypeKind::kString);
    if (!symbol->IsBorrowed() && !isKept && isText == areTexts) {
      FinalizeSymbol(symbol, scope.GetKind(), *code);
    }
  }
  return code;
}

}  // namespace

SemRef FinalizeObjects(const Scope& scope, const SemRef& excluded) {
  return FinalizeSymbols(scope, excluded, false);
}

SemRef FinalizeTexts(const Scope& scope) {
  return FinalizeSymbols(scope, {}, true);
}

SemRef FinalizeScope(const Scope& scope, const SemRef& excluded) {
  SemRef code = FinalizeObjects(scope, excluded);
  code->AsCode()->Append(FinalizeTexts(scope));
  return code;
}
