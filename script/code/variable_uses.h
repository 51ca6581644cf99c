// How a program uses its variables, which decides where the IA-32 code keeps them:
//
//   transient   the temporary results of an expression: in any register, and in memory only when
//               that is needed for something else
//   shared      others may change it: in memory, and read again after every call
//   neither     only its function changes it: in memory, and a register may stand for it from one
//               label to the next. The three that are named most have a register as their home.
//
//   total = total + values(i) * 2     element, read, product and sum are transient. `i` is neither,
//                                     unless a procedure gets it ByRef; `total` is shared if the
//                                     main program and a function name it.
//
// What stands in a loop counts ten times, once for each loop around it.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "script/code/ia32_assembler.h"
#include "script/ir/scope.h"

// How a program uses one of its variables.
struct VariableUse {
  // All instructions that name it follow each other without a label between them, the first one
  // writes it, and nobody has its address. So it needs no place in memory while a register holds
  // it, and none at all once it has been read for the last time.
  bool isTransient = true;
  // Calls and stores through addresses may change it: it is a field or a global variable that not
  // only the main program names, somebody has its address, or exceptions arrive in it.
  bool isShared = false;
  std::int32_t readsLeft = 0;  // the generator counts them down
  bool isStored = false;       // a transient one: its home has the value, too
  std::int32_t place = 0;      // in the function's frame, from its base; 0 as long as it has none

  double weight = 0;              // how often it is named; in a loop it counts ten times
  Register keeper = kNoRegister;  // its home in the whole function, if that is a register

  bool isWritten = false;
  std::int32_t function = -1;  // that named it first, and the piece of code without a label
  std::int32_t block = -1;
};

// Whether only exceptions need what follows the function's last Catch, at this instruction:
//   Catch slot; IfEQi slot, 0 -> normal; clean up and pass it on; normal:
bool IsForExceptions(const IRCode& program, std::int32_t index);

// Of all variables, found by going through the program once.
class VariableUses {
 public:
  explicit VariableUses(const IRCode& program);

  VariableUse& operator[](const Symbol& variable) { return mUses[&variable]; }
  // Those that the function names and none before it. The main program is number 0.
  const std::vector<const Symbol*>& OfFunction(std::int32_t number) { return mVariables[number]; }
  // The variable that a function returns when it ends at the label and has nothing to clean up;
  // null for other labels.
  const Symbol* ResultAt(std::int32_t label) const {
    const auto result = mResults.find(label);
    return result == mResults.end() ? nullptr : result->second;
  }
  // Whether a jump leads back to the label.
  bool IsLoop(std::int32_t label) const { return mLoopEnds.count(label); }
  auto begin() const { return mUses.begin(); }
  auto end() const { return mUses.end(); }

 private:
  void FindLoops(const IRCode& program);
  void FindResults(const IRCode& program);
  void Visit(const IRInstruction& instruction);
  void Read(const IROperand& operand);
  void Write(const IROperand& operand);
  // Leaves it in memory all the time.
  void Pin(const IROperand& operand);
  VariableUse* Mention(const IROperand& operand);

  std::unordered_map<const Symbol*, VariableUse> mUses;
  std::unordered_map<std::int32_t, std::vector<const Symbol*>> mVariables;
  std::unordered_map<std::int32_t, std::int32_t> mLoopEnds;  // by labels: the last jump back there
  std::unordered_map<std::int32_t, const Symbol*> mResults;  // by labels
  std::vector<std::int32_t> mLoops;                          // where those around this place end
  double mWeight = 1;                                        // of what is named here
  SimpleVector<IROperand> mArguments;                        // of the coming call, which reads them
  std::int32_t mFunction = 0;
  std::int32_t mBlock = 0;
};
