// What the lexer hands to the parser and the grammar's actions hand to each other: constants,
// names, pieces of code with the value that they compute, lists of these, and declared symbols.
#pragma once

#include <span>

#include "script/ir/intermediate_code.h"
#include "script/ir/scope.h"

class SemCode;
class SemBase;
using SemRef = SmartRef<SemBase>;  // an empty one stands for what isn't there

class SemBase : public Counted {
 public:
  virtual ~SemBase() = default;

  // As it would stand in the source, roughly. An identifier's text is its name.
  virtual ScriptString ToString() const { return "<null>"; }
  virtual bool IsList() const { return false; }
  virtual bool IsSymbol() const { return false; }
  virtual bool IsIdentifier() const { return false; }
  // The value as code, or null.
  virtual SemCode* AsCode() { return nullptr; }

  virtual void SetType(const TypeDescriptor&) {}
  virtual TypeDescriptor GetType() const { return {}; }
  virtual ConstValue GetValue() const { return {}; }
  // What instructions use the value by, once its own ones have run.
  virtual IROperand GetOperand() const { return EmptyOperand; }
};

class SemConstant : public SemBase {
 public:
  SemConstant(const ConstValue& value, const TypeDescriptor& type) : mValue(value), mType(type) {}
  explicit SemConstant(const ScriptString& text) : mValue(text), mType(TypeKind::kString) {}
  explicit SemConstant(const IROperand& constant)
      : mValue(constant.GetValue()), mType(constant.GetType()) {}

  ScriptString ToString() const override { return mValue.ToString(mType); }
  // A Single or Double that becomes an Integer is truncated; other types only read the number
  // otherwise.
  void SetType(const TypeDescriptor& type) override;
  TypeDescriptor GetType() const override { return mType; }
  ConstValue GetValue() const override { return mValue; }
  IROperand GetOperand() const override { return IROperand::FromConstant(mValue, mType); }

 private:
  ConstValue mValue;
  TypeDescriptor mType;
};

// A name in the source, and the symbol that it declared, if it did.
class SemIdentifier : public SemBase {
 public:
  explicit SemIdentifier(const ScriptString& name) : mName(name) {}

  ScriptString ToString() const override { return mName; }
  bool IsIdentifier() const override { return true; }
  // Of the declared symbol, too.
  void SetType(const TypeDescriptor& type) override;
  TypeDescriptor GetType() const override { return mType; }

  void SetSymbol(const SmartRef<Symbol>& symbol) { mSymbol = symbol; }

 private:
  ScriptString mName;
  TypeDescriptor mType;
  SmartRef<Symbol> mSymbol;
};

class SemSymbol : public SemBase {
 public:
  // Typed like the symbol.
  explicit SemSymbol(const SmartRef<Symbol>& symbol)
      : mSymbol(symbol), mType(symbol ? symbol->GetType() : TypeDescriptor()) {}
  SemSymbol(const SmartRef<Symbol>& symbol, const TypeDescriptor& type)
      : mSymbol(symbol), mType(type) {}

  ScriptString ToString() const override { return mSymbol ? mSymbol->GetName() : ScriptString(); }
  bool IsSymbol() const override { return true; }
  // How this value is used; the symbol keeps its own type.
  void SetType(const TypeDescriptor& type) override { mType = type; }
  TypeDescriptor GetType() const override { return mType; }
  IROperand GetOperand() const override { return {mSymbol, mType}; }

 private:
  SmartRef<Symbol> mSymbol;
  TypeDescriptor mType;
};

// Instructions, and the value that they compute, if any. Type and operand are those of the value.
class SemCode : public SemBase {
 public:
  explicit SemCode(SemRef result = {}) : mResult(std::move(result)) {}

  ScriptString ToString() const override { return "<code>"; }
  SemCode* AsCode() override { return this; }
  TypeDescriptor GetType() const override {
    return mResult ? mResult->GetType() : TypeDescriptor();
  }
  IROperand GetOperand() const override { return mResult ? mResult->GetOperand() : EmptyOperand; }

  const SemRef& GetResult() const { return mResult; }
  void SetResult(SemRef result) { mResult = std::move(result); }
  IRCode& GetInstructions() { return mInstructions; }
  const IRCode& GetInstructions() const { return mInstructions; }

  // A new instruction at the end, with the current source line.
  void Emit(IROpcode opcode, const IROperand& a = EmptyOperand, const IROperand& b = EmptyOperand,
            const IROperand& c = EmptyOperand);
  // Takes the instructions out of another value, if it has any; they go before those that use its
  // operand. What is appended again has nothing left to run twice.
  void Append(const SemRef& other);

  // Calls of routines, with their arguments:
  //   code.CallRoutine(RuntimeRoutine::RuntimeAddString, {left, right}, sum);
  void CallRoutine(RuntimeRoutine routine, std::initializer_list<IROperand> arguments = {},
                   const IROperand& result = EmptyOperand);

 private:
  IRCode mInstructions;
  SemRef mResult;
};

class SemList : public SemBase {
 public:
  explicit SemList(SimpleVector<SemRef> members) : mMembers(std::move(members)) {}

  ScriptString ToString() const override;
  bool IsList() const override { return true; }
  // Of every member.
  void SetType(const TypeDescriptor& type) override;

  void Append(SemRef value) { mMembers.Append(std::move(value)); }
  const SimpleVector<SemRef>& GetMembers() const { return mMembers; }

 private:
  SimpleVector<SemRef> mMembers;
};

// What a value that may be a list holds: nothing for an empty handle, the members of a list, or the
// value alone. It points into the value, or at the handle.
std::span<const SemRef> Elements(const SemRef& value);

// Lists of arguments, names and declarations: members stay apart. A list as an argument adds its
// members. Neither argument changes, but whoever passes the last handle of the first one spares the
// copy.
SemRef ValueListAppend(SemRef a, SemRef b);
// Sequences of statements: the code of both becomes one piece. Other values form a list.
SemRef CodeOrValueListAppend(SemRef a, SemRef b);
// Sequences of declarations: code absorbs what comes next.
SemRef AppendValue(SemRef a, SemRef b);
