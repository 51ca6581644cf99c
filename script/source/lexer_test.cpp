/*
 * Feeds short texts to the lexer and compares what comes out with the expected tokens, values and
 * line numbers. The lexer's state is global: ResetLexer starts it on a text, NextToken moves it
 * on, and TokenValue holds the value of the token read last. So each text needs a reset first, and
 * a value is read before the next token is asked for.
 */
#include "script/source/lexer.h"

#include <gtest/gtest.h>

#include <limits>

#include "script/ir/source_context.h"
#include "script/source/tokens.h"

namespace {

// The tokens with their values: characters and keywords as they are, names in brackets.
std::string Tokens(const std::string& text) {
  ResetLexer(text.c_str());
  std::string tokens;
  for (std::int32_t token; (token = NextToken()) != kEndOfText;) {
    if (!tokens.empty()) tokens += ' ';
    switch (token) {
      case IDENTIFIER:
        tokens += "<" + std::string(TokenValue->ToString().View()) + ">";
        break;
      case NUMBER:
      case REALNUMBER:
      case STRING:
        tokens += TokenValue->ToString().View();
        // The d tells a REALNUMBER from a NUMBER of the same value: 00000000001 comes out as 1d.
        if (token == REALNUMBER) tokens += "d";
        break;
      case ASSIGN:
        tokens += ":=";
        break;
      case ENDL:
        tokens += "|";
        break;
      case ELLIPSIS:
      case RANGE:
        tokens += token == RANGE ? ".." : "...";
        break;
      case GE_RELOP:
      case LE_RELOP:
      case NE_RELOP:
        tokens += token == GE_RELOP ? ">=" : token == LE_RELOP ? "<=" : "<>";
        break;
      default:
        // A token below 256 is its own character. The rest index kKeywords from TK_IF, so the
        // constants must keep the table's order, and IF prints in the table's spelling, If.
        tokens += token < 256 ? std::string(1, static_cast<char>(token)) : kKeywords[token - TK_IF];
    }
  }
  return tokens;
}

// Line ends and comments in a row give one ENDL, and none before the first token. &h123456789
// keeps its low 32 bits, 0x23456789 or 591751049.
TEST(LexerTest, Tokens) {
  const std::pair<const char*, const char*> cases[] = {
      {"1.5e3 15E-1 1e .5e3", "1500d 1.5d 1d 0.5d <e3>"},
      {"999999999 2147483647 2147483648 00000000001", "999999999 2147483647 2.14748e+09d 1d"},
      {"1..5 a...b a..b", "1d 0.5d <a> ... <b> <a> .. <b>"},
      {"&HFF &hffffffff &H &B101 &O17 &h123456789", "255 -1 0 5 15 591751049"},
      {"a & b <= >= <> < > \\ ; ^", "<a> & <b> <= >= <> < > \\ ; ^"},
      {"\"a \"\"quoted\"\" word\" \"\" \"open", "\"a \"quoted\" word\" \"\" \"open\""},
      {"IF rEm x", "If |"},
      {"Remark ~Cleanup Stra\xdf"
       "e9 1a",
       "<Remark> <~Cleanup> <Stra\xdf"
       "e9> 1 <a>"},
      {"#If #else #foo #", "#if #else # #"},
      {"\n\n  \t\nx 'c\n// c\nRem c\r\r\ny", "<x> | <y>"},
      {"a / b // c", "<a> / <b> |"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Tokens(text), expected) << text;
}

// Later equal signs compare, as do those in brackets and those behind a leading keyword other than
// Me. In f 1 = x, the 1 stands between name and sign, so that compares too.
TEST(LexerTest, TheFirstEqualSignBehindANameAssigns) {
  const std::pair<const char*, const char*> cases[] = {
      {"x = y = 1", "<x> := <y> = 1"},
      {"a.b(i = 1).c = 2", "<a> . <b> ( <i> = 1 ) . <c> := 2"},
      {"Me.x = 1", "Me . <x> := 1"},
      {"For i = 1", "For <i> = 1"},
      {"If (a + b) = c Then", "If ( <a> + <b> ) = <c> Then"},
      {"Return (a) = b", "Return ( <a> ) = <b>"},
      {"f 1 = x", "<f> 1 = <x>"},
      {"f a, b = x", "<f> <a> , <b> = <x>"},
      // A comment leaves no trace in the next line.
      {"Rem note\nx = 1", "<x> := 1"},
      {"(\nx = 1", "( | <x> := 1"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Tokens(text), expected) << text;
}

double ReadNumber(const std::string& text) {
  ResetLexer(text.c_str());
  NextToken();
  return TokenValue->GetValue().GetNumber(TokenValue->GetType().kind);
}

// Digits and exponent count together: a 1 with 400 zeros is too large for a double, but with e-400
// it is exactly 1.
TEST(LexerTest, Numbers) {
  const double infinity = std::numeric_limits<double>::infinity();
  EXPECT_EQ(ReadNumber("0.3"), 0.3);
  EXPECT_EQ(ReadNumber("1.7976931348623157e308"), 1.7976931348623157e308);
  EXPECT_EQ(ReadNumber("1e400"), infinity);
  EXPECT_EQ(ReadNumber("1e99999999999999999999"), infinity);
  EXPECT_EQ(ReadNumber(std::string(400, '9')), infinity);
  EXPECT_EQ(ReadNumber("1e-400"), 0);
  EXPECT_EQ(ReadNumber("0." + std::string(400, '0') + "1"), 0);
  EXPECT_EQ(ReadNumber("0e99999999999"), 0);
  EXPECT_EQ(ReadNumber("1" + std::string(400, '0') + "e-400"), 1);
  EXPECT_EQ(ReadNumber("0." + std::string(400, '0') + "1e401"), 1);
}

// The second literal has 2049 characters between its outer quotes and 2047 in its value, as each
// doubled quote becomes one.
TEST(LexerTest, LongStrings) {
  const std::string quotes = "\"\"";
  const std::pair<std::string, std::string> cases[] = {
      {std::string(3000, 'a'), std::string(3000, 'a')},
      {std::string(2045, 'a') + quotes + quotes, std::string(2045, 'a') + "\"\""},
  };
  for (const auto& [literal, expected] : cases) {
    const std::string text = '"' + literal + "\" x";
    ResetLexer(text.c_str());
    NextToken();
    EXPECT_EQ(TokenValue->GetValue().GetText().View(), expected);
    EXPECT_EQ(NextToken(), IDENTIFIER);
  }
}

TEST(LexerTest, LinesAreCountedOutsideStrings) {
  ResetLexer("x\r\n\r\ny \"a\nb\" z");
  // Reads x, a single ENDL for both line ends, and y. Lines count from 0, and \r\n is one end.
  for (int i = 0; i < 3; i++) NextToken();
  EXPECT_EQ(TokenValue->ToString().View(), "y");
  EXPECT_EQ(CurrentLine(), 2);
  NextToken();
  NextToken();
  EXPECT_EQ(CurrentLine(), 2);
}

}  // namespace
