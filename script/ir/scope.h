// The names of a program while it is translated, and where their values lie.
#pragma once

#include <cstdint>
#include <string_view>

#include "script/base/name_map.h"
#include "script/ir/intermediate_code.h"

// Where the symbols of a scope lie at run time.
enum class ScopeKind : std::uint8_t {
  kGlobal,    // in the program's data block, each under its link name; modules, too
  kFunction,  // in the function's frame, below its base
  kClass,     // in the object that SetMe named last
};

// Who gives back the text or object that a variable holds.
enum class Ownership : std::uint8_t {
  kOwned,     // the variable: it holds a reference, which clean-up and refilling release
  kBorrowed,  // somebody else, who keeps it for as long as the variable is read
};

// A place for a value: a variable, parameter, field or temporary.
class Symbol : public Counted {
 public:
  Symbol(ScriptString name, ScriptString linkName, TypeDescriptor type, ScopeKind storageClass,
         std::int32_t offset, Ownership ownership)
      : mName(std::move(name)),
        mLinkName(std::move(linkName)),
        mType(std::move(type)),
        mOffset(offset),
        mStorageClass(storageClass),
        mOwnership(ownership) {}

  const ScriptString& GetName() const { return mName; }
  // Qualified by the scopes around it; tells globals apart.
  const ScriptString& GetLinkName() const { return mLinkName; }
  const TypeDescriptor& GetType() const { return mType; }
  void SetType(const TypeDescriptor& type) { mType = type; }
  // In the scope's data.
  std::int32_t GetOffset() const { return mOffset; }
  ScopeKind GetStorageClass() const { return mStorageClass; }
  bool IsBorrowed() const { return mOwnership == Ownership::kBorrowed; }
  // Made by NewTemporary, and owned. No name in a source ends so.
  bool IsOwnedTemporary() const { return !IsBorrowed() && mName.View().ends_with(']'); }

 private:
  ScriptString mName;
  ScriptString mLinkName;
  TypeDescriptor mType;
  std::int32_t mOffset;
  ScopeKind mStorageClass;
  Ownership mOwnership;
};

class Scope : public Counted {
 public:
  Scope(ScopeKind kind, const ScriptString& name, SmartRef<Scope> parent);

  ScopeKind GetKind() const { return mKind; }
  const SmartRef<Scope>& GetParent() const { return mParent; }

  // A new symbol behind the others, or at a given place in the scope's data. An older symbol of the
  // same name stays, and stays the one that is found.
  SmartRef<Symbol> Declare(const ScriptString& name, const TypeDescriptor& type);
  SmartRef<Symbol> DeclareAt(const ScriptString& name, const TypeDescriptor& type,
                             std::int32_t offset);
  // One that no lookup finds.
  SmartRef<Symbol> DeclareHidden(const ScriptString& name, const TypeDescriptor& type,
                                 Ownership ownership);

  // The symbol of that name here or in the nearest scope around it, or an empty handle. `where`,
  // when given, gets the scope that has it.
  SmartRef<Symbol> Lookup(std::string_view name, const Scope** where = nullptr) const;
  // Only this very symbol counts, and only here.
  bool Contains(const SmartRef<Symbol>& symbol) const;

  // Of a function's scope only, and borrowed, since the clean-up deals with them by itself: where a
  // raised exception is put; and the function's result.
  SmartRef<Symbol> exceptionSlot;
  SmartRef<Symbol> resultSlot;

  const SimpleVector<SmartRef<Symbol>>& GetSymbols() const { return mSymbols; }
  std::int32_t GetSize() const { return mDataSize; }

  // Named constants have a list of their own. The first of a name counts.
  void AddConstant(const ScriptString& name, const IROperand& value);
  // Null if neither this scope nor one around it has it.
  const IROperand* LookupConstant(std::string_view name) const;

 private:
  SmartRef<Symbol> Add(const ScriptString& name, const TypeDescriptor& type, std::int32_t offset,
                       Ownership ownership);

  SmartRef<Scope> mParent;
  ScopeKind mKind;
  ScriptString mQualifier;  // its own name behind those of the scopes around it
  SimpleVector<SmartRef<Symbol>> mSymbols;
  std::int32_t mDataSize = 0;
  NameMap<SmartRef<Symbol>> mNames;
  NameMap<IROperand> mConstants;
};
