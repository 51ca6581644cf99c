// Small functions and all their words. That programs do what they should is tested on an emulated
// machine; see tests/powerpc.
#include "script/code/powerpc_code_generator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

namespace {

using Words = std::vector<std::uint32_t>;

// Gathers instructions and scopes, and hands both to a code generator. Variables go into mScope,
// the scope that was begun last, so a function's variables must be declared after its
// BeginFunction and before the next one.
class Program {
 public:
  // The global scope takes index 0, where BeginFunction looks for the parent of a new function.
  Program() { mScopes.Append(mScope); }

  // A new variable of the main program, or of the function that is being written.
  IROperand Variable(const char* name, TypeKind kind = TypeKind::kInteger) {
    // Declares anew at each call, even for a name that is there already. The test of a function's
    // variables counts on this when it declares "x" thousands of times.
    return {mScope->Declare(name, kind), kind};
  }
  void Emit(IROpcode opcode, const IROperand& a = EmptyOperand, const IROperand& b = EmptyOperand,
            const IROperand& c = EmptyOperand) {
    mCode.Append({opcode, a, b, c, 0});
  }
  // A function starts with its label, then Symbl with the index of its scope: 1 for the first
  // function, 2 for the second. The scope must be appended before that, since the index is taken
  // from the count. Its parent is the global scope and not mScope, or a second function would be
  // nested in the first.
  void BeginFunction(const char* name) {
    mScope = MakeRef<Scope>(ScopeKind::kFunction, name, mScopes[0]);
    mScopes.Append(mScope);
    Emit(IROpcode::Label, NameOperand(name));
    Emit(IROpcode::Symbl, IntegerOperand(mScopes.Count() - 1));
  }
  // Null if the program is refused, as the last test expects.
  std::unique_ptr<CodeUnit> Generate() const { return PPCCodeGenerator().Generate(mCode, mScopes); }

 private:
  IRCode mCode;
  SmartRef<Scope> mScope = MakeRef<Scope>(ScopeKind::kGlobal, "", nullptr);
  SimpleVector<SmartRef<Scope>> mScopes;
};

IROperand DoubleOperand(double value) {
  return IROperand::FromConstant(ConstValue::OfDouble(value), TypeKind::kDouble);
}

// An instruction takes four bytes. Words that are data, such as the marker behind a call, come
// along in the same way.
Words WordsOf(const RelocatableCode& function) {
  Words words;
  for (std::uint32_t i = 0; i < function.Size(); i += 4) words.push_back(function.Read32At(i));
  return words;
}

// A line of the main program, between the instructions that make and remove its frame.
TEST(PowerPCCodeGeneratorTest, InstructionsAreTranslated) {
  using Emit = std::function<void(Program&)>;
  // The inner lambda copies the constant, because the temporary that it was made from is gone when
  // the case runs. The variable has the constant's kind, so no conversion gets into the words.
  const auto store = [](const IROperand& constant) -> Emit {
    return [=](Program& program) {
      const TypeKind kind = constant.GetType().kind;
      program.Emit(IROpcode::Store, constant, EmptyOperand, program.Variable("variable", kind));
    };
  };
  // result := a op b, with three variables
  const auto compute = [](IROpcode opcode, TypeKind kind, TypeKind resultKind) -> Emit {
    return [=](Program& program) {
      const IROperand a = program.Variable("a", kind);
      const IROperand b = program.Variable("b", kind);
      program.Emit(opcode, a, b, program.Variable("result", resultKind));
    };
  };
  constexpr TypeKind kInteger = TypeKind::kInteger;
  constexpr TypeKind kDouble = TypeKind::kDouble;

  const struct {
    const char* what;
    Emit emit;
    // What stands between the frame's instructions. Globals are addressed as 0(r2), because their
    // displacements stay 0 until the program is linked: 0x93E20000 is stw r31,0(r2).
    Words words;
  } cases[] = {
      {"small constant", store(IntegerOperand(-1)), {0x3BE0FFFF, 0x93E20000}},
      {"large constant", store(IntegerOperand(-40000)), {0x3FE0FFFF, 0x63FF63C0, 0x93E20000}},
      {"Double constant",
       store(DoubleOperand(1.5)),
       {0x3C003FF8, 0x60000000, 0x9001FFF8, 0x3C000000, 0x60000000, 0x9001FFFC, 0xCBE1FFF8,
        0xDBE20000}},
      {"Single constant",
       store(IROperand::FromConstant(ConstValue::OfSingle(1.5), TypeKind::kSingle)),
       {0x3C003FC0, 0x9001FFFC, 0xC3E1FFFC, 0xFC00F818, 0xD0020000}},
      {"a - b",
       compute(IROpcode::SubI, kInteger, kInteger),
       {0x83E20000, 0x83C20000, 0x7FBEF850, 0x93A20000}},
      {"a Mod b",
       compute(IROpcode::Mod, kInteger, kInteger),
       {0x83E20000, 0x83C20000, 0x7FBFF3D6, 0x7FBDF1D6, 0x7FBDF850, 0x93A20000}},
      {"a = b",
       compute(IROpcode::EQd, kDouble, TypeKind::kBoolean),
       {0xCBE20000, 0xCBC20000, 0xFC1FF000, 0x7FE00026, 0x57FF1FFE, 0x93E20000}},
      {"a + 1 twice: the second time, all is in registers",
       [](Program& program) {
         const IROperand a = program.Variable("a");
         const IROperand b = program.Variable("b");
         // The first round loads a into r31 and 1 into r30, and adds them into r29. The second
         // needs just add and stw. Its sum goes to r28, since r29 stands for b until the new value
         // is stored.
         for (int i = 0; i < 2; i++) program.Emit(IROpcode::AddI, a, OperandOne, b);
       },
       {0x83E20000, 0x3BC00001, 0x7FBFF214, 0x93A20000, 0x7F9FF214, 0x93820000}},
      {"0 isn't -0",
       [](Program& program) {
         // As numbers the two are equal, but the high word of -0 is 0x80000000 and that of 0 is 0.
         // So f31 can't serve for both, and f30 is loaded as well.
         program.Emit(IROpcode::AddD, DoubleOperand(0), DoubleOperand(-0.0),
                      program.Variable("a", kDouble));
       },
       {0x3C000000, 0x60000000, 0x9001FFF8, 0x3C000000, 0x60000000, 0x9001FFFC, 0xCBE1FFF8,
        0x3C008000, 0x60000000, 0x9001FFF8, 0x3C000000, 0x60000000, 0x9001FFFC, 0xCBC1FFF8,
        0xFFBFF02A, 0xDBA20000}},
      {"after a Poke the variable is read again",
       [](Program& program) {
         const IROperand a = program.Variable("a");
         // The Poke may hit any address, even that of a itself, so no register can be relied on
         // afterwards. That is why lwz r31,0(r2) appears a second time.
         program.Emit(IROpcode::PokeI, a, IntegerOperand(4), a);
         // A Boolean is made from the whole word at a + 8: cmpwi with 0, then mfcr and rlwinm
         // bring the "equal" bit to the lowest place, and xori turns it round. So anything but 0
         // becomes 1.
         program.Emit(IROpcode::PeekB, a, IntegerOperand(8), program.Variable("b"));
       },
       {0x83E20000, 0x93FF0004, 0x83E20000, 0x83DF0008, 0x2C1E0000, 0x7FC00026, 0x57DE1FFE,
        0x6BDE0001, 0x93C20000}},
      {"jumps forward and back",
       [](Program& program) {
         program.Emit(IROpcode::Label, IntegerOperand(1));
         // Both operands are the same constant, so one li serves and cmpw compares r31 with
         // itself. The ble at offset 8 jumps 8 bytes forward, to the end; the b at offset 12 jumps
         // 12 back, to offset 0.
         program.Emit(IROpcode::IfLEi, OperandZero, OperandZero, IntegerOperand(2));
         program.Emit(IROpcode::Jump, EmptyOperand, EmptyOperand, IntegerOperand(1));
         program.Emit(IROpcode::Label, IntegerOperand(2));
       },
       {0x3BE00000, 0x7C1FF800, 0x40810008, 0x4BFFFFF4}},
  };
  for (const auto& [what, emit, words] : cases) {
    Program program;
    emit(program);
    program.Emit(IROpcode::Stop);
    // The main program is function 0. Its instructions are those before the first BeginFunction.
    const Words all = WordsOf(program.Generate()->functions[0]);
    // stwu r1,d(r1) and, below, addi r1,r1,d. Only the upper halves are compared, as the lower
    // ones hold the size of the frame, which differs from case to case.
    const auto isFrame = [](std::uint32_t word) { return word >> 16 == 0x9421; };
    const auto isEnd = [](std::uint32_t word) { return word >> 16 == 0x3821; };
    const auto start = std::find_if(all.begin(), all.end(), isFrame);
    const auto end = std::find_if(all.begin(), all.end(), isEnd);
    // Registers are saved before the stwu and restored after the addi, so they don't show up here.
    EXPECT_EQ(Words(start + 1, end), words) << what;
  }
}

TEST(PowerPCCodeGeneratorTest, FunctionsHaveFrames) {
  Program program;
  program.Emit(IROpcode::Stop);

  program.BeginFunction("Sum");
  const IROperand a = program.Variable("a");
  const IROperand b = program.Variable("b", TypeKind::kDouble);
  const IROperand c = program.Variable("c");
  // Parameters are fetched from last to first, yet a is the first one and arrives in r3. The
  // Double b arrives in f1 and also uses up the places of r4 and r5, so c is in r6.
  for (const IROperand& parameter : {c, b, a}) {
    program.Emit(IROpcode::GetP, EmptyOperand, EmptyOperand, parameter);
  }
  program.Emit(IROpcode::AddI, a, c, a);
  // r29 still stands for a after the addition, so the result is stored from there without another
  // load.
  program.Emit(IROpcode::Rval, a);
  program.Emit(IROpcode::Retrn);

  program.BeginFunction("Caller");
  const IROperand exception = program.Variable("exception", TypeKind::kObject);
  program.Emit(IROpcode::PutP, OperandOne);
  program.Emit(IROpcode::Call, NameOperand("Sum"), EmptyOperand, program.Variable("x"));
  // What follows, up to label 1, is the clause. A call that returns normally has to jump over it.
  program.Emit(IROpcode::Catch, exception, EmptyOperand, IntegerOperand(1));
  program.Emit(IROpcode::Intrn, OperandOne);
  program.Emit(IROpcode::Label, IntegerOperand(1));
  program.Emit(IROpcode::Retrn);

  const std::unique_ptr<CodeUnit> unit = program.Generate();
  ASSERT_TRUE(unit);
  ASSERT_EQ(unit->functions.Count(), 3);
  EXPECT_EQ(WordsOf(unit->functions[0]), (Words{0x9421FFE0, 0x38210020, 0x4E800020}));
  // The frame has 64 bytes: the result at 32, a at 36, b at 40, c at 48, and the saved registers
  // from 52 on. These are stored at -12 to -4 before r1 moves, which is the same place.
  const Words sum = {
      0x93A1FFF4, 0x93C1FFF8, 0x93E1FFFC,              // stw r29 to r31
      0x9421FFC0,                                      // stwu r1,-64(r1)
      0x38000000,                                      // li r0,0
      0x90010024, 0x90010028, 0x9001002C, 0x90010030,  // stw r0,36(r1) to 48(r1): the variables
      0x90610024, 0xD8210028, 0x90C10030,              // stw r3; stfd f1; stw r6
      0x83E10024, 0x83C10030, 0x7FBFF214, 0x93A10024,  // a := a + c
      0x93A10020,                                      // stw r29,32(r1): the result
      0x80610020, 0x38210040,                          // lwz r3,32(r1); addi r1,r1,64
      0x83A1FFF4, 0x83C1FFF8, 0x83E1FFFC,              // lwz r29 to r31
      0x4E800020,                                      // blr
  };
  EXPECT_EQ(WordsOf(unit->functions[1]), sum);
  // The normal path leaves the marker by the b at offset 44, 24 bytes on to the stw of the result
  // at 68. From there the b at 72 goes to the end at 88. The b at 64 leads to the clause at 76.
  const Words caller = {
      0x93E1FFFC, 0x7C0802A6, 0x90010008,              // stw r31; mflr r0; stw r0,8(r1)
      0x9421FFD0,                                      // stwu r1,-48(r1)
      0x38000000, 0x90010020, 0x90010024,              // the variables
      0x3BE00001, 0x7FE3FB78,                          // li r31,1; mr r3,r31
      0x48000001, 0x80410014,                          // bl Sum; lwz r2,20(r1)
      0x48000018, 0x00000411, 0x00200000, 0x00000000,  // the marker, with the place of `exception`
      0x60000000, 0x4800000C,                          // nop; b to the clause
      0x90610024, 0x48000010,                          // stw r3,36(r1); b over the clause
      0x39820000, 0x48000001, 0x80410014,              // la r12; bl %__ptr_glue; lwz r2,20(r1)
      0x38210030, 0x80010008, 0x7C0803A6,              // addi r1,r1,48; lwz r0,8(r1); mtlr r0
      0x83E1FFFC, 0x4E800020,                          // lwz r31; blr
  };
  EXPECT_EQ(WordsOf(unit->functions[2]), caller);
  const SimpleVector<Relocation>& calls = unit->functions[2].GetRelocations();
  ASSERT_EQ(calls.Count(), 3);
  EXPECT_EQ(calls[0].name, ScriptString("Sum"));
  // The bl is the tenth word, so it lies at 9 * 4.
  EXPECT_EQ(calls[0].offset, 36u);
  EXPECT_EQ(calls[1].name, ScriptString("RuntimeStringCompare"));
  EXPECT_EQ(calls[1].kind, RelocationKind::kAddress);
}

TEST(PowerPCCodeGeneratorTest, WhatInstructionsCannotReachIsRefused) {
  // How much of something a program has: the most that is good, and how the program gets it.
  const struct {
    const char* what;
    // Each limit is tried from both sides: this count must give a unit, and one more must give
    // null.
    int most;
    std::function<void(Program&, int)> emit;
  } cases[] = {
      {"instructions under a condition", 8190,
       [](Program& program, int count) {
         // A conditional branch has a signed displacement of 16 bits. Over 8190 instructions it
         // goes 8191 * 4 = 32764 bytes; one more would make 32768, which doesn't fit.
         program.Emit(IROpcode::IfEQi, OperandOne, OperandOne, IntegerOperand(1));
         for (int i = 0; i < count; i++) program.Emit(IROpcode::NoOp);
         program.Emit(IROpcode::Label, IntegerOperand(1));
         program.Emit(IROpcode::Stop);
       }},
      {"global variables", 8190,
       [](Program& program, int count) {
         for (int i = 0; i < count; i++) {
           const std::string name = "x" + std::to_string(i);
           // The Store matters, since a global gets room only when an instruction uses it. The
           // names differ because globals are told apart by link name. 8190 integers take 32760
           // bytes.
           program.Emit(IROpcode::Store, OperandOne, EmptyOperand, program.Variable(name.c_str()));
         }
         program.Emit(IROpcode::Stop);
       }},
      {"variables of a function", 8180,
       [](Program& program, int count) {
         program.Emit(IROpcode::Stop);
         program.BeginFunction("f");
         // Here declaring is enough to take room in the frame. 8180 integers and the 32 bytes
         // below them make 32752; the next multiple of 16 is 32768, just more than a displacement
         // can be.
         for (int i = 0; i < count; i++) program.Variable("x");
         program.Emit(IROpcode::Retrn);
       }},
  };
  for (const auto& [what, most, emit] : cases) {
    for (const bool isGood : {true, false}) {
      Program program;
      emit(program, isGood ? most : most + 1);
      EXPECT_EQ(program.Generate() != nullptr, isGood) << what;
    }
  }
}

}  // namespace
