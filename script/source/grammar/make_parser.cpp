// Makes the parser's tables and actions from the grammar:  make_parser grammar.txt
// parser_tables.cpp
//
// The method is the classic LALR(1) construction: the states are sets of places within rules, and
// the tokens that may follow a finished rule in a state come from the transitions that lead there
// (DeRemer and Pennello, 1982).
#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "script/source/tokens.h"

namespace {

[[noreturn]] void Fail(const std::string& message) {
  std::cerr << "grammar: " << message << '\n';
  std::exit(1);
}

// The grammar.

struct Rule {
  // Symbols are indexes into Grammar::names, here and in right.
  int left = 0;
  std::vector<int> right;
  // Comes from the "left" lines of the grammar: each has a level one above the last, and a higher
  // level binds tighter.
  int precedence = 0;  // 0: none
  std::string action;
  bool endsOnError = false;
  std::string text;
};

// Terminals come first; 0 is the end of the text, 1 every token that the grammar doesn't know.
struct Grammar {
  std::vector<std::string> names = {"end", "unknown"};
  std::map<std::string, int> symbols;
  std::map<int, int> terminals;  // by token number
  // Levels by symbol, not by token number.
  std::map<int, int> precedences;
  int terminalCount = 0;
  std::vector<Rule> rules = {{}};  // the first is for the whole text: the program, then its end

  // Holds only once ReadGrammar has set terminalCount, behind the last terminal and before the
  // first nonterminal.
  bool IsTerminal(int symbol) const { return symbol < terminalCount; }
  int NonterminalCount() const { return static_cast<int>(names.size()) - terminalCount; }
};

// NEG's number isn't below kTokenLimit, so WriteTables leaves it out of ParserSymbols. It serves
// to give a rule its level, behind "as".
constexpr std::pair<const char*, int> kNamedTokens[] = {
    {"IDENTIFIER", IDENTIFIER}, {"NUMBER", NUMBER},         {"STRING", STRING},
    {"ASSIGN", ASSIGN},         {"GE_RELOP", GE_RELOP},     {"LE_RELOP", LE_RELOP},
    {"NE_RELOP", NE_RELOP},     {"REALNUMBER", REALNUMBER}, {"ENDL", ENDL},
    {"NEG", kTokenLimit},  // no token: the precedence of a sign
};

// 0 for the name of a nonterminal.
int TokenNumber(const std::string& word) {
  if (word.front() == '"') {
    const std::string text = word.substr(1, word.size() - 2);
    // A single character is its own token number.
    if (text.size() == 1) return text[0];
    const auto place = std::find(std::begin(kKeywords), std::end(kKeywords), text);
    if (place == std::end(kKeywords)) Fail("no such keyword: " + word);
    // The keyword tokens must be numbered in the order of kKeywords, starting at TK_IF: the third
    // word there gets TK_IF + 2.
    return TK_IF + static_cast<int>(place - std::begin(kKeywords));
  }
  for (const auto& [name, number] : kNamedTokens) {
    if (word == name) return number;
  }
  return 0;
}

std::vector<std::string> SplitWords(const std::string& text) {
  std::istringstream stream(text);
  return {std::istream_iterator<std::string>(stream), {}};
}

// A line of the file together with those that continue it.
struct Entry {
  bool isIndented;
  std::string text;
};

std::vector<Entry> ReadEntries(std::istream& file) {
  std::vector<Entry> entries;
  for (std::string line; std::getline(file, line);) {
    const std::size_t indent = line.find_first_not_of(' ');
    // Empty lines and notes are passed over without ending an entry, so they may stand between a
    // rule and its continuation.
    if (indent == std::string::npos || line[indent] == '#') continue;
    // The indent tells the kind of line: none for a name or a "left" line, one or two spaces for a
    // rule, more for the rest of the entry above.
    if (indent > 2 && !entries.empty()) {
      entries.back().text += ' ' + line.substr(indent);
    } else {
      entries.push_back({indent > 0, line.substr(indent)});
    }
  }
  return entries;
}

void AddTerminal(Grammar& grammar, const std::string& word) {
  const int token = TokenNumber(word);
  // Nonterminals have no token number, and neither do "left", "as" and "nothing", so they drop out
  // here.
  if (!token || grammar.symbols.count(word)) return;
  grammar.symbols[word] = grammar.terminals[token] = static_cast<int>(grammar.names.size());
  grammar.names.push_back(word);
}

Rule ReadRule(const Grammar& grammar, int left, const std::string& text) {
  Rule rule;
  rule.left = left;
  rule.text = grammar.names[left] + ": " + text;
  const std::size_t arrow = text.find(" ->");
  if (arrow != std::string::npos) {
    rule.endsOnError = text.compare(arrow + 3, 1, "!") == 0;
    // Skips " -> " or " ->! ", which are four and five characters long. Without an arrow the
    // action stays empty, and the whole text is the right side.
    rule.action = text.substr(arrow + (rule.endsOnError ? 5 : 4));
  }
  const std::vector<std::string> words = SplitWords(text.substr(0, arrow));
  for (std::size_t i = 0; i < words.size(); i++) {
    if (words[i] == "nothing") continue;
    const bool isPrecedence = words[i] == "as";
    if (isPrecedence) i++;
    const auto symbol = grammar.symbols.find(words.at(i));
    if (symbol == grammar.symbols.end()) Fail("no such symbol: " + words[i]);
    if (!isPrecedence) rule.right.push_back(symbol->second);
    // The last symbol with a level decides. In a rule such as "-" expression as NEG, the level of
    // the minus is replaced by that of NEG, which itself doesn't become part of the right side.
    const auto precedence = grammar.precedences.find(symbol->second);
    if (precedence != grammar.precedences.end()) rule.precedence = precedence->second;
  }
  return rule;
}

Grammar ReadGrammar(std::istream& file) {
  Grammar grammar;
  const std::vector<Entry> entries = ReadEntries(file);
  int level = 0;
  // Three passes: the terminals must all have numbers before the first nonterminal gets one, and
  // the nonterminals before a rule is read, since a rule may use a name that is defined further
  // down.
  for (const auto& [isIndented, text] : entries) {
    const bool isPrecedence = !isIndented && text.starts_with("left ");
    if (!isIndented && !isPrecedence) continue;
    if (isPrecedence) level++;
    // The action is cut off, so that words of its C++ code don't become terminals.
    for (const std::string& word : SplitWords(text.substr(0, text.find(" ->")))) {
      AddTerminal(grammar, word);
      if (isPrecedence && word != "left") grammar.precedences[grammar.symbols.at(word)] = level;
    }
  }
  grammar.terminalCount = static_cast<int>(grammar.names.size());
  for (const auto& [isIndented, text] : entries) {
    if (isIndented || text.back() != ':') continue;
    const std::string name = text.substr(0, text.size() - 1);
    if (!grammar.symbols.emplace(name, grammar.names.size()).second) Fail("twice: " + name);
    grammar.names.push_back(name);
  }
  // The first name defined in the file has the number terminalCount, so that is the program; 0 is
  // the end of the text.
  grammar.rules[0].right = {grammar.terminalCount, 0};
  int left = 0;
  for (const auto& [isIndented, text] : entries) {
    if (isIndented) {
      grammar.rules.push_back(ReadRule(grammar, left, text));
    } else if (text.back() == ':') {
      left = grammar.symbols[text.substr(0, text.size() - 1)];
    }
  }
  return grammar;
}

// The states.

struct Item {
  int rule;
  int position;  // symbols of the rule that have been read
  // The order lets a sorted list of items serve as a key in MakeStates.
  auto operator<=>(const Item&) const = default;
};
using Items = std::vector<Item>;

struct State {
  // Only the items that the state was entered with. What MakeStates adds to them follows from
  // them, so equal kernels mean the same state.
  Items kernel;
  std::map<int, int> transitions;  // by symbol
  std::vector<int> finishedRules;
};

std::vector<State> MakeStates(const Grammar& grammar) {
  std::vector<std::vector<int>> rulesOf(grammar.names.size());
  for (std::size_t i = 1; i < grammar.rules.size(); i++) {
    rulesOf[grammar.rules[i].left].push_back(static_cast<int>(i));
  }
  std::vector<State> states = {{{{0, 0}}, {}, {}}};
  std::map<Items, int> known = {{states[0].kernel, 0}};
  // The list grows while it is walked, and the loop ends when no new kernel turns up. Because
  // growing can move the states, they are reached by index each time.
  for (std::size_t number = 0; number < states.size(); number++) {
    Items items = states[number].kernel;
    std::set<int> expanded;
    std::map<int, Items> next;
    for (std::size_t i = 0; i < items.size(); i++) {
      // A copy, since items grows below and a reference into it could be left dangling.
      const auto [rule, position] = items[i];
      const std::vector<int>& right = grammar.rules[rule].right;
      if (position == static_cast<int>(right.size())) {
        states[number].finishedRules.push_back(rule);
        continue;
      }
      const int symbol = right[position];
      next[symbol].push_back({rule, position + 1});
      // Each nonterminal is opened once per state. Without this, a rule that begins with its own
      // left side would add itself forever.
      if (grammar.IsTerminal(symbol) || !expanded.insert(symbol).second) continue;
      for (const int begun : rulesOf[symbol]) items.push_back({begun, 0});
    }
    std::sort(states[number].finishedRules.begin(), states[number].finishedRules.end());
    for (auto& [symbol, kernel] : next) {
      // The same items can be found in a different order on another way; sorted, they are
      // recognized as one state.
      std::sort(kernel.begin(), kernel.end());
      const auto [place, isNew] = known.emplace(kernel, states.size());
      if (isNew) states.push_back({kernel, {}, {}});
      states[number].transitions[symbol] = place->second;
    }
  }
  return states;
}

std::vector<bool> FindNullable(const Grammar& grammar) {
  std::vector<bool> nullable(grammar.names.size());
  // Goes round until nothing changes, since a rule of nonterminals can become empty only after
  // they have. A rule without symbols passes in the first round, and terminals stay false.
  for (bool isChanged = true; isChanged;) {
    isChanged = false;
    for (std::size_t i = 1; i < grammar.rules.size(); i++) {
      const Rule& rule = grammar.rules[i];
      if (nullable[rule.left] || !std::all_of(rule.right.begin(), rule.right.end(),
                                              [&](int symbol) { return nullable[symbol]; })) {
        continue;
      }
      nullable[rule.left] = isChanged = true;
    }
  }
  return nullable;
}

// The tokens that can follow a rule which is finished in a state, by state and rule.
using Lookaheads = std::map<std::pair<int, int>, std::set<int>>;

Lookaheads FindLookaheads(const Grammar& grammar, const std::vector<State>& states) {
  const std::vector<bool> nullable = FindNullable(grammar);
  using Transition = std::pair<int, int>;  // a state and the nonterminal that it reads
  // At first only the tokens that can be read right behind the nonterminal; the rounds below add
  // the rest.
  std::map<Transition, std::set<int>> follow;
  std::map<Transition, std::set<Transition>> includes;  // whose followers follow here, too
  // By a finished rule and the state it ends in: the transitions over its left side that this rule
  // stands for.
  std::map<std::pair<int, int>, std::set<Transition>> lookbacks;
  const int stateCount = static_cast<int>(states.size());
  for (int start = 0; start < stateCount; start++) {
    for (const auto& [left, next] : states[start].transitions) {
      if (grammar.IsTerminal(left)) continue;
      std::set<int>& tokens = follow[{start, left}];
      for (const auto& [symbol, unused] : states[next].transitions) {
        if (grammar.IsTerminal(symbol)) tokens.insert(symbol);
        // If this symbol can be nothing, whatever follows it can also come right behind left.
        if (nullable[symbol]) includes[{start, left}].insert({next, symbol});
      }
      for (std::size_t i = 1; i < grammar.rules.size(); i++) {
        const Rule& rule = grammar.rules[i];
        if (rule.left != left) continue;
        // Walks the rule from start to the state where it is finished. The lookups can't fail: a
        // state that reads left also contains the rules of left at their beginning.
        int state = start;
        for (std::size_t at = 0; at < rule.right.size(); at++) {
          const int symbol = rule.right[at];
          // With nothing but empty symbols behind it, this symbol can be followed by whatever
          // follows left. In a: b c, where c can be nothing, that holds for both b and c.
          const bool isLast = std::all_of(rule.right.begin() + at + 1, rule.right.end(),
                                          [&](int later) { return nullable[later]; });
          if (!grammar.IsTerminal(symbol) && isLast) {
            includes[{state, symbol}].insert({start, left});
          }
          // Only after the check above, as includes needs the state in which the symbol is read,
          // not the one behind it.
          state = states[state].transitions.at(symbol);
        }
        lookbacks[{state, static_cast<int>(i)}].insert({start, left});
      }
    }
  }
  // The sets only grow and the tokens are limited, so this comes to an end even where transitions
  // include each other.
  for (bool isChanged = true; isChanged;) {
    isChanged = false;
    for (const auto& [transition, sources] : includes) {
      std::set<int>& tokens = follow[transition];
      const std::size_t size = tokens.size();
      for (const Transition& source : sources) {
        const std::set<int>& added = follow[source];
        tokens.insert(added.begin(), added.end());
      }
      isChanged |= tokens.size() != size;
    }
  }
  Lookaheads lookaheads;
  for (const auto& [place, transitions] : lookbacks) {
    // One state can finish the rule for several transitions; the tokens of all of them count.
    for (const Transition& transition : transitions) {
      lookaheads[place].insert(follow[transition].begin(), follow[transition].end());
    }
  }
  return lookaheads;
}

// The tables.

// What a state does with a token: go on to a state, or finish a rule, whose number is negative.
struct ActionRow {
  // A value is never 0: no transition leads back to state 0, and rule 0 ends in a state of its
  // own, which needs no token.
  std::map<int, int> actions;
  int defaultRule = 0;
  bool needsToken = false;
};

// Whether the rule is finished although the token could be read: it binds tighter, or as tightly.
bool FinishesFirst(const Grammar& grammar, const Rule& rule, int token) {
  const auto precedence = grammar.precedences.find(token);
  // A conflict can be settled only if both sides have a level; otherwise it ends the run.
  if (!rule.precedence || precedence == grammar.precedences.end()) {
    Fail("conflict at " + grammar.names[token] + " behind " + rule.text);
  }
  // With + at level 1 and * at 2, a finished product in front of + is closed (2 >= 1), while a
  // finished sum in front of * reads on (1 < 2). Equal levels close first, so a - b - c becomes (a
  // - b) - c.
  return rule.precedence >= precedence->second;
}

ActionRow MakeRow(const Grammar& grammar, const State& state, int number,
                  const Lookaheads& lookaheads) {
  ActionRow row;
  for (const auto& [symbol, next] : state.transitions) {
    if (grammar.IsTerminal(symbol)) row.actions[symbol] = next;
  }
  // With a single finished rule and no token to read there is nothing to choose.
  row.needsToken = !row.actions.empty() || state.finishedRules.size() != 1;
  if (!row.needsToken) {
    row.defaultRule = state.finishedRules[0];
    return row;
  }
  for (const int rule : state.finishedRules) {
    for (const int token : lookaheads.at({number, rule})) {
      // Leaves an entry that is already there as it is. If that is negative, another rule claims
      // the same token, which no level can settle; if it is positive, the token could also be
      // read.
      const auto [place, isNew] = row.actions.emplace(token, -rule);
      if (isNew) continue;
      if (place->second < 0) Fail("two rules end alike: " + grammar.rules[rule].text);
      if (FinishesFirst(grammar, grammar.rules[rule], token)) place->second = -rule;
    }
  }
  // What most tokens lead to is the default.
  std::ptrdiff_t most = 0;
  for (const int rule : state.finishedRules) {
    const auto count = std::count_if(row.actions.begin(), row.actions.end(),
                                     [&](const auto& action) { return action.second == -rule; });
    // Rules come in ascending order, so of two with the same count the lower number wins.
    if (count > most) {
      most = count;
      row.defaultRule = rule;
    }
  }
  // These entries would only repeat the default. Afterwards the row no longer tells tokens that
  // suit the default rule from tokens that suit nothing.
  std::erase_if(row.actions, [&](const auto& action) {
    return row.defaultRule && action.second == -row.defaultRule;
  });
  return row;
}

// Rows of a table laid over each other, so that their entries fall into each other's gaps.
class PackedRows {
 public:
  // Names the row that owns the value, so that a lookup at start + column can tell a hit from an
  // entry of another row. A row of -1 is a gap.
  struct Entry {
    int row = -1;
    int value = 0;
  };

  int Add(int row, const std::map<int, int>& columns) {
    int start = 0;
    // Takes the first start where all columns fall on free places. If a row with columns 2 and 5
    // lies at 0, one with 2 and 3 collides at 0 and fits at 1, on places 3 and 4. Behind the last
    // entry everything is free, so the search ends.
    while (!std::all_of(columns.begin(), columns.end(),
                        [&](const auto& column) { return IsFree(start + column.first); })) {
      start++;
    }
    for (const auto& [column, value] : columns) {
      const std::size_t place = start + column;
      if (place >= mEntries.size()) mEntries.resize(place + 1);
      mEntries[place] = {row, value};
    }
    return start;
  }
  // Every column of every row can be looked up.
  void Close(int columnCount) { mEntries.resize(mEntries.size() + columnCount); }
  const std::vector<Entry>& GetEntries() const { return mEntries; }

 private:
  bool IsFree(std::size_t place) const {
    return place >= mEntries.size() || mEntries[place].row < 0;
  }

  std::vector<Entry> mEntries;
};

// $n as C++: the symbol's value, moved out of the stack, or one in front of the rule.
std::string ExpandAction(const Rule& rule) {
  std::string code;
  const std::string& action = rule.action;
  for (std::size_t i = 0; i < action.size(); i++) {
    if (action[i] != '$') {
      code += action[i];
      continue;
    }
    std::size_t length = 0;
    const int index = std::stoi(action.substr(i + 1), &length);
    // Moves to the last digit of the number; the loop's own step then goes past it.
    i += length;
    // Here top points behind the last value: for three symbols $1 is top[-3], $3 is top[-1], and
    // $0 is top[-4], just in front of the rule.
    const int offset = static_cast<int>(rule.right.size()) - index + 1;
    const std::string value = "top[-" + std::to_string(offset) + "]";
    // A moved value is gone, so an action can use each $n of its rule only once. $0 doesn't belong
    // to the rule and stays where it is.
    code += index > 0 ? "std::move(" + value + ")" : value;
  }
  return code;
}

void WriteActions(std::ostream& out, const Grammar& grammar) {
  out << "SemRef RunParserAction(std::int32_t rule, SemRef* top) {\n  switch (rule) {\n";
  for (std::size_t i = 1; i < grammar.rules.size(); i++) {
    const Rule& rule = grammar.rules[i];
    // The default case below already hands on the first value, which is what "$1" asks for and
    // what a rule without an action gets. An empty rule gives an empty SemRef there.
    if (rule.action.empty() || rule.action == "$1") continue;
    out << "    case " << i << ":  // " << rule.text << "\n      return " << ExpandAction(rule)
        << ";\n";
  }
  out << "    default:\n"
         "      return ParserRules[rule].length ? std::move(top[-ParserRules[rule].length])"
         " : SemRef();\n  }\n}\n";
}

void WriteTables(std::ostream& out, const Grammar& grammar) {
  const std::vector<State> states = MakeStates(grammar);
  const Lookaheads lookaheads = FindLookaheads(grammar, states);
  PackedRows actions;
  PackedRows gotos;
  out << "const ParserState ParserStates[] = {\n";
  int rowless = 0;
  for (int number = 0; number < static_cast<int>(states.size()); number++) {
    const ActionRow row = MakeRow(grammar, states[number], number, lookaheads);
    std::map<int, int> next;
    for (const auto& [symbol, state] : states[number].transitions) {
      // Columns of this table count from the first nonterminal.
      if (!grammar.IsTerminal(symbol)) next[symbol - grammar.terminalCount] = state;
    }
    rowless += !row.needsToken;
    // Each state's place in the table is its number, and -1 stands for the row of a state that
    // needs no token.
    out << "    {" << (row.needsToken ? actions.Add(number, row.actions) : -1) << ", "
        << gotos.Add(number, next) << ", " << row.defaultRule << "},\n";
  }
  actions.Close(grammar.terminalCount);
  out << "};\n\nconst ParserAction ParserActions[] = {\n";
  for (const auto& [row, value] : actions.GetEntries()) {
    out << "    {" << row << ", " << value << "},\n";
  }
  out << "};\n\nconst std::int16_t ParserGotos[] = {\n";
  // Written without the rows' numbers: an LR parser looks up a goto only for a nonterminal that
  // the state can read, so it can't hit a foreign entry.
  for (const auto& entry : gotos.GetEntries()) out << "    " << entry.value << ",\n";
  // Rule 0 has no real left side. Its fixed line keeps the others at the places that their numbers
  // name.
  out << "};\n\nconst ParserRule ParserRules[] = {\n    {0, 0, false},\n";
  for (std::size_t i = 1; i < grammar.rules.size(); i++) {
    const Rule& rule = grammar.rules[i];
    out << "    {" << rule.left - grammar.terminalCount << ", " << rule.right.size() << ", "
        << (rule.endsOnError ? "true" : "false") << "},\n";
  }
  out << "};\n\nconst std::uint8_t ParserSymbols[] = {\n    0,\n";
  // From token number to symbol; what the grammar doesn't use becomes 1, "unknown". The table
  // holds bytes, so a terminal's number can't go above 255.
  for (int token = 1; token < kTokenLimit; token++) {
    const auto symbol = grammar.terminals.find(token);
    out << "    " << (symbol == grammar.terminals.end() ? 1 : symbol->second) << ",\n";
  }
  out << "};\n\n";
  std::cout << grammar.rules.size() - 1 << " rules, " << grammar.NonterminalCount()
            << " nonterminals, " << states.size() << " states, " << rowless
            << " of which need no token\n";
}

}  // namespace

int main(int argumentCount, char** arguments) {
  if (argumentCount != 3) Fail("expected the grammar's file and that of the result");
  std::ifstream file(arguments[1]);
  if (!file) Fail("can't be read");
  const Grammar grammar = ReadGrammar(file);
  // Opened only after the grammar has been read, since opening empties the file: a mistake that
  // ReadGrammar finds leaves the old result in place.
  std::ofstream out(arguments[2]);
  out << "// Made by make_parser from grammar.txt.\n#include \"script/source/parser_tables.h\"\n\n"
         "#include \"script/source/parser_actions.h\"\n#include \"script/source/tokens.h\"\n\n";
  WriteTables(out, grammar);
  WriteActions(out, grammar);
  // Closing writes out what is still buffered, so the check below notices a failure there, too.
  out.close();
  if (!out) Fail("the result can't be written");
}
