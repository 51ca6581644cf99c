/*
 * Checks the data that a translation builds up: instruction sequences and their operands, link
 * names, scopes and symbols, the values that grammar actions hand on, and the table of declared
 * functions. Instructions carry a running number as their line, so that a lost, doubled or
 * misplaced one shows after joining. Tests of names and scopes share a fixture that begins a
 * parse, because the functions they call take no context and report their errors in the one that
 * was begun.
 */
#include <gtest/gtest.h>

#include "script/ir/link_names.h"
#include "script/ir/source_context.h"

namespace {

// Instructions that are numbered by their lines.
IRCode MakeCode(std::int32_t first, std::int32_t count) {
  IRCode code;
  for (std::int32_t i = 0; i < count; i++) code.Append({IROpcode::NoOp, {}, {}, {}, first + i});
  return code;
}

TEST(IRCodeTest, JoinedCodeKeepsItsOrder) {
  IRCode all;
  std::int32_t count = 0;
  // Empty pieces, single instructions and long runs are mixed, 1056 instructions in all, so that
  // joins of very different sizes meet in one sequence.
  for (const std::int32_t size : {0, 3, 700, 1, 15, 16, 17, 0, 300, 2, 2}) {
    all.Append(MakeCode(count, size));
    count += size;
  }
  ASSERT_EQ(all.Count(), count);
  std::int32_t expected = 0;
  for (const IRInstruction& instruction : all) ASSERT_EQ(instruction.line, expected++);
  EXPECT_EQ(expected, count);
  for (std::int32_t i = count - 1; i >= 0; i--) ASSERT_EQ(all[i].line, i);
  for (const std::int32_t i : {500, 0, count - 1, 702, 703, 3, 2}) EXPECT_EQ(all[i].line, i);
  const IRCode taken = std::move(all);
  EXPECT_EQ(taken[count - 1].line, count - 1);
  EXPECT_TRUE(all.IsEmpty());
  EXPECT_EQ(all.begin(), all.end());
}

// An inner construct is patched before it is joined to the outer one, so its jumps no longer carry
// the marker when the outer one is patched. Patching after the join would send all three exits to
// the same label.
TEST(IRCodeTest, ExitsLeadToTheFirstEndAroundThem) {
  const auto exits = [](std::int32_t count) {
    IRCode code = MakeCode(0, 20);
    for (std::int32_t i = 0; i < count; i++) {
      code.Append({IROpcode::Jump, {}, {}, IntegerOperand(kExitMarker), 0});
    }
    return code;
  };
  IRCode inner = exits(2);
  inner.PatchJumps(kExitMarker, IntegerOperand(7));
  IRCode outer = exits(1);
  outer.Append(std::move(inner));
  outer.Append({IROpcode::Jump, {}, {}, IntegerOperand(kReturnMarker), 0});
  outer.PatchJumps(kExitMarker, IntegerOperand(8));
  outer.PatchJumps(kReturnMarker, IntegerOperand(9));
  std::string targets;
  for (const IRInstruction& instruction : outer) {
    if (instruction.opcode == IROpcode::Jump)
      targets += instruction.c.GetValue().ToString(TypeKind::kInteger).View();
  }
  // In order of the code: the outer exit goes to 8, the two inner ones keep 7, and the return
  // jump, which has a marker of its own, goes to 9.
  EXPECT_EQ(targets, "8779");
}

TEST(IROperandTest, Equality) {
  const auto text = [](const char* value) {
    return IROperand::FromConstant(ConstValue(value), TypeKind::kString);
  };
  EXPECT_EQ(text("a"), text("a"));
  EXPECT_FALSE(text("a") == text("A"));
  // Both read as the number 1, but an Integer and a Boolean are different constants.
  EXPECT_FALSE(OperandOne == OperandTrue);
  // Doubles are compared as numbers and not by their bits, in which the two zeros differ.
  EXPECT_EQ(IROperand::FromConstant(ConstValue::OfDouble(0.0), TypeKind::kDouble),
            IROperand::FromConstant(ConstValue::OfDouble(-0.0), TypeKind::kDouble));
  EXPECT_FALSE(EmptyOperand == OperandZero);
}

TEST(LinkNamesTest, Mangling) {
  ScriptString name = "C.Foo";
  for (const TypeDescriptor& type :
       {TypeDescriptor(TypeKind::kInteger), TypeDescriptor::Array(TypeKind::kString, 1),
        TypeDescriptor({TypeKind::kObject, "Pt"}), TypeDescriptor::ByRef({TypeKind::kObject, "Pt"}),
        TypeDescriptor(TypeKind::kObject), TypeDescriptor::ByRef(TypeKind::kDouble)}) {
    name = MangleParameterType(name, type);
  }
  // One code for each type in turn: i, As, o<Pt>, o<Pt>, o<Object>, d. Passing by reference leaves
  // no trace, and an object without a class name counts as Object.
  EXPECT_EQ(name.View(), "C.Foo%iAso<Pt>o<Pt>o<Object>d");
  EXPECT_EQ(InsertQualifier("A.B.c", "x").View(), "A.B.x#c");
  EXPECT_EQ(InsertQualifier("c", "x").View(), "x#c");
  EXPECT_EQ(InsertHashMark("A.b").View(), "A.#b");
  EXPECT_EQ(MangleMemberName("", "m").View(), "m");
}

class ContextTest : public testing::Test {
 protected:
  ContextTest() { BeginParse(mContext); }

  static SemRef Name(const char* name, TypeKind type = TypeKind::kInteger) {
    // A new identifier with no symbol behind it, so a lookup with it can succeed by its text only.
    const SemRef value = MakeRef<SemIdentifier>(name);
    value->SetType(type);
    return value;
  }

  SrcContext mContext;
};

TEST_F(ContextTest, NamesHideThoseAroundThem) {
  DeclareUnique(Name("Count"));
  EXPECT_EQ(OpenScope(ScopeKind::kFunction, "F"), 1);
  DeclareUnique(Name("count", TypeKind::kDouble));
  EXPECT_TRUE(LookupIdentifier(Name("COUNT"))->GetType().Is(TypeKind::kDouble));
  EXPECT_EQ(mContext.errors.Count(), 0);
  // Hiding the outer Count was no error; a second one in the same scope is, even in other letter
  // case.
  DeclareUnique(Name("COUNT"));
  ASSERT_EQ(mContext.errors.Count(), 1);
  EXPECT_EQ(mContext.errors[0].number, kErrorDeclaredTwice);
  CloseScope();
  EXPECT_TRUE(LookupIdentifier(Name("count"))->GetType().Is(TypeKind::kInteger));
  EXPECT_FALSE(LookupIdentifier(Name("other")));
}

TEST_F(ContextTest, SymbolsLieOneBehindTheOther) {
  OpenScope(ScopeKind::kClass, "C");
  Scope& scope = *mContext.currentScope;
  EXPECT_EQ(scope.Declare("a", TypeKind::kDouble)->GetOffset(), 0);
  const SmartRef<Symbol> b = scope.Declare("b", TypeKind::kInteger);
  EXPECT_EQ(b->GetOffset(), 8);
  EXPECT_EQ(b->GetLinkName().View(), "C.b");
  // Four bytes at offset 0 overlap the Double and end before byte 12, where b ends, so the size
  // stays at 12.
  scope.DeclareAt("c", TypeKind::kInteger, 0);
  EXPECT_EQ(scope.GetSize(), 12);
  EXPECT_EQ(scope.Lookup("B"), b);
}

TEST_F(ContextTest, TypingANameTypesWhatItDeclared) {
  const SemRef declared = Name("x", TypeKind::kNone);
  DeclareVariable(declared);
  // This identifier declared nothing, so only its own type changes. The one that was declared
  // holds the symbol and passes its type on to it.
  Name("x")->SetType(TypeKind::kString);  // another mention of it
  EXPECT_TRUE(LookupIdentifier(declared)->GetType().Is(TypeKind::kNone));
  declared->SetType(TypeKind::kColor);
  EXPECT_TRUE(LookupIdentifier(declared)->GetType().Is(TypeKind::kColor));
}

TEST(SemanticValueTest, ListsAndCode) {
  const auto code = [](std::int32_t first) {
    auto value = MakeRef<SemCode>();
    value->GetInstructions().Append(MakeCode(first, 1));
    return SemRef(value);
  };
  const SemRef one = MakeRef<SemConstant>(OperandOne);
  const SemRef text = MakeRef<SemConstant>(ScriptString("a"));
  const SemRef list = ValueListAppend(one, text);
  // The list is still held here, so appending to it works on a copy. That also lets it be appended
  // to itself without growing while it is read; the next line shows it unchanged.
  EXPECT_EQ(ValueListAppend(list, list)->ToString().View(), "[1,\"a\",1,\"a\"]");
  EXPECT_EQ(list->ToString().View(), "[1,\"a\"]");

  // The same two pieces of code stay separate members as a list, but become one piece as a
  // sequence of statements.
  EXPECT_EQ(Elements(ValueListAppend(code(0), code(1))).size(), 2u);
  EXPECT_EQ(CodeOrValueListAppend(code(0), code(1))->AsCode()->GetInstructions().Count(), 2);
  const SemRef joined = AppendValue(code(0), AppendValue({}, code(1)));
  const SemRef taken = code(2);
  joined->AsCode()->Append(taken);
  // The first call moved the instruction out, so 2 + 1 + 0 makes 3.
  joined->AsCode()->Append(taken);  // nothing runs twice
  EXPECT_EQ(joined->AsCode()->GetInstructions().Count(), 3);
}

TEST(SemanticValueTest, ConstantsBecomeIntegersByTruncation) {
  // 1e10 is beyond the range of an Integer and becomes the lowest one. That is written as a
  // subtraction because 2147483648 doesn't fit into an int before the minus sign applies.
  const std::pair<IROperand, std::int32_t> cases[] = {
      {IROperand::FromConstant(ConstValue::OfDouble(2.7), TypeKind::kDouble), 2},
      {IROperand::FromConstant(ConstValue::OfDouble(-2.7), TypeKind::kDouble), -2},
      {IROperand::FromConstant(ConstValue::OfSingle(1.5f), TypeKind::kSingle), 1},
      {IROperand::FromConstant(ConstValue::OfDouble(1e10), TypeKind::kDouble), -2147483647 - 1},
      {OperandTrue, 1},
  };
  for (const auto& [operand, expected] : cases) {
    SemConstant constant(operand);
    constant.SetType(TypeKind::kInteger);
    EXPECT_EQ(constant.GetValue().GetInteger(), expected);
  }
}

TEST(ModelTest, DeclarationsAreFoundByName) {
  ModuleInfo module;
  for (const char* const linkName : {"F", "F%i", "G"}) {
    const auto function = MakeRef<FunctionInfo>();
    function->SetName(linkName);
    // The first letter alone, so F and F%i are two overloads of F, which a search by script name
    // returns in the order they were added.
    function->SetScriptName(ScriptStringLeft(linkName, 1));
    module.AddFunction(function);
    // What is added behind a lookup is found, too.
    EXPECT_EQ(module.FindFunction(linkName), function);
  }
  EXPECT_EQ(module.FindFunctions("f").Count(), 2);
  EXPECT_EQ(module.FindFunctions("F")[1]->GetName().View(), "F%i");
  EXPECT_EQ(module.FindFunctions("H").Count(), 0);
  EXPECT_FALSE(module.FindClass("F"));
}

}  // namespace
