/*
 * Keeps the symbols and constants of nested scopes and assigns each symbol its offset and link
 * name. Every declaration goes through Add, which makes the symbol and the room for it; only the
 * named ones are then entered for lookup. Lookups walk from a scope outwards through its parents.
 * Symbols and constants are searched separately, so a constant further in doesn't hide a variable
 * further out.
 */
#include "script/ir/scope.h"

#include <algorithm>

#include "script/ir/link_names.h"

Scope::Scope(ScopeKind kind, const ScriptString& name, SmartRef<Scope> parent)
    : mParent(std::move(parent)), mKind(kind) {
  // Reads mParent, since the parameter has been moved from. A nameless scope inside another adds
  // nothing, so its symbols are qualified like those of its parent.
  mQualifier = !mParent         ? name
               : name.IsEmpty() ? mParent->mQualifier
                                : MangleMemberName(mParent->mQualifier, name);
}

SmartRef<Symbol> Scope::Declare(const ScriptString& name, const TypeDescriptor& type) {
  return DeclareAt(name, type, mDataSize);
}

SmartRef<Symbol> Scope::DeclareAt(const ScriptString& name, const TypeDescriptor& type,
                                  std::int32_t offset) {
  SmartRef<Symbol> symbol = Add(name, type, offset, Ownership::kOwned);
  // The first symbol of a name keeps the entry; a later one still gets its place and is reached
  // through the returned handle.
  if (!mNames.Find(name.View())) mNames.Add(name, symbol);
  return symbol;
}

SmartRef<Symbol> Scope::DeclareHidden(const ScriptString& name, const TypeDescriptor& type,
                                      Ownership ownership) {
  return Add(name, type, mDataSize, ownership);
}

SmartRef<Symbol> Scope::Add(const ScriptString& name, const TypeDescriptor& type,
                            std::int32_t offset, Ownership ownership) {
  mSymbols.Append(
      MakeRef<Symbol>(name, MangleMemberName(mQualifier, name), type, mKind, offset, ownership));
  // The maximum matters for symbols laid over older ones: with 12 bytes in use, an Integer at 0
  // ends at 4 and must not shrink the scope, or the next symbol would overlap.
  mDataSize = std::max(mDataSize, offset + SizeOfType(type));
  return mSymbols.Top();
}

SmartRef<Symbol> Scope::Lookup(std::string_view name, const Scope** where) const {
  for (const Scope* scope = this; scope; scope = scope->mParent.Get()) {
    if (const SmartRef<Symbol>* const symbol = scope->mNames.Find(name)) {
      // Left untouched when nothing is found.
      if (where) *where = scope;
      return *symbol;
    }
  }
  return {};
}

bool Scope::Contains(const SmartRef<Symbol>& symbol) const {
  return std::find(mSymbols.begin(), mSymbols.end(), symbol) != mSymbols.end();
}

void Scope::AddConstant(const ScriptString& name, const IROperand& value) {
  if (!mConstants.Find(name.View())) mConstants.Add(name, value);
}

const IROperand* Scope::LookupConstant(std::string_view name) const {
  for (const Scope* scope = this; scope; scope = scope->mParent.Get()) {
    if (const IROperand* const value = scope->mConstants.Find(name)) return value;
  }
  return nullptr;
}
