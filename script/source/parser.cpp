#include "script/source/parser.h"

#include <utility>
#include <vector>

#include "script/source/lexer.h"
#include "script/source/parser_actions.h"
#include "script/source/parser_tables.h"

namespace {

// Nesting ends here; it also bounds how deep the translation can go.
constexpr std::size_t kLargestStack = 10000;
constexpr std::size_t kFirstStack = 200;

// What has been read and not yet become part of something larger. Each state has the value of the
// symbol that led to it; the first has none.
class ParserStack {
 public:
  ParserStack() {
    mStates.reserve(kFirstStack);
    mValues.reserve(kFirstStack);
  }

  std::int32_t GetState() const { return mStates.back(); }
  SemRef* Top() { return mValues.data() + mValues.size(); }

  // False when it is full.
  bool Push(std::int32_t state, SemRef value) {
    mStates.push_back(static_cast<std::int16_t>(state));
    mValues.push_back(std::move(value));
    return mStates.size() < kLargestStack;
  }
  void Pop(std::size_t count) {
    mStates.resize(mStates.size() - count);
    mValues.resize(mValues.size() - count);
  }

 private:
  std::vector<std::int16_t> mStates;
  std::vector<SemRef> mValues;
};

constexpr std::int32_t kNoSymbol = -1;

// The next token as the tables know it.
std::int32_t ReadSymbol() {
  const std::int32_t token = NextToken();
  return token <= 0 ? kEndSymbol : ParserSymbols[token];
}

// A state to go to, or a rule that is finished, negative; 0 for an error. Reads a token only where
// it makes a difference, since what a rule translates gets the lines that were read by then.
std::int32_t ChooseAction(const ParserState& state, std::int32_t number, std::int32_t& symbol) {
  if (state.row != kNoRow) {
    if (symbol == kNoSymbol) symbol = ReadSymbol();
    const ParserAction& action = ParserActions[state.row + symbol];
    if (action.state == number) return action.value;
  }
  return -state.defaultRule;
}

}  // namespace

int yyparse() {
  BeginProgram();
  ParserStack stack;
  std::int32_t symbol = kNoSymbol;
  for (bool hasRoom = stack.Push(0, {}); hasRoom;) {
    const std::int32_t action =
        ChooseAction(ParserStates[stack.GetState()], stack.GetState(), symbol);
    if (action > 0) {
      if (symbol == kEndSymbol) return 0;
      symbol = kNoSymbol;
      hasRoom = stack.Push(action, std::move(TokenValue));
      continue;
    }
    if (action == 0) {
      ReportParserError(kErrorSyntax);
      return 1;
    }
    const ParserRule& rule = ParserRules[-action];
    SemRef value = RunParserAction(-action, stack.Top());
    if (rule.endsOnError && HasReportedError()) return 1;
    stack.Pop(rule.length);
    const std::int32_t next = ParserGotos[ParserStates[stack.GetState()].gotos + rule.symbol];
    hasRoom = stack.Push(next, std::move(value));
  }
  ReportParserError(kErrorTooDeep);
  return 1;
}
