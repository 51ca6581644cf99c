// The parser's tables and actions, which make_parser makes from grammar/grammar.txt.
//
// A state looks up what to do with the next token in its row of the actions. Where the row has
// nothing, it reduces by its default rule, and without one it is an error. A state that has no row
// reduces before it reads a token: statements are translated right behind their line end.
#pragma once

#include <cstdint>

#include "script/ir/semantic_value.h"

struct ParserRule {
  std::uint8_t symbol;  // what it forms, counted from the first nonterminal
  std::uint8_t length;  // symbols that it takes from the stack
  bool endsOnError;     // whether the parse ends behind it if a translator has found an error
};

struct ParserAction {
  std::int16_t state;  // whose row this entry belongs to
  std::int16_t
      value;  // the next state, or a rule's number, negative; the end's state ends the parse
};

struct ParserState {
  std::int16_t row;          // where it begins in the actions; kNoRow if there is none
  std::int16_t gotos;        // where its row of the next states begins
  std::int16_t defaultRule;  // 0 if there is none
};

inline constexpr std::int16_t kNoRow = -1;

inline constexpr std::int32_t kEndSymbol = 0;
extern const std::uint8_t ParserSymbols[];  // by token number
extern const ParserState ParserStates[];
extern const ParserAction ParserActions[];
extern const std::int16_t ParserGotos[];
extern const ParserRule ParserRules[];  // from 1

// The value of what the rule forms. `top` points behind the values of its symbols, which it may
// take.
SemRef RunParserAction(std::int32_t rule, SemRef* top);
