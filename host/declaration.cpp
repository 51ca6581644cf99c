#include "host/declaration.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "host/host.h"

namespace host {
namespace {

char ToLower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

bool IsWordCharacter(char c) {
  char lower = ToLower(c);
  return (lower >= 'a' && lower <= 'z') || (c >= '0' && c <= '9') || c == '_';
}

Type TypeNamed(std::string_view name) {
  struct Simple {
    std::string_view name;
    Kind kind;
  };
  static constexpr Simple kSimpleTypes[] = {
      {"Boolean", Kind::kBoolean}, {"Integer", Kind::kInteger}, {"Single", Kind::kSingle},
      {"Double", Kind::kDouble},   {"Color", Kind::kColor},     {"String", Kind::kString},
      {"Object", Kind::kObject}};
  for (const Simple& simple : kSimpleTypes) {
    if (SameName(name, simple.name)) return {simple.kind, false, ""};
  }
  return {Kind::kObject, false, std::string(name)};
}

class Parser {
 public:
  explicit Parser(std::string_view text) : mText(text) {}

  Declaration ReadDeclaration() {
    while (TakeWord("Public") || TakeWord("Private") || TakeWord("Protected")) {
    }
    if (!TakeWord("Function")) TakeWord("Sub");
    Declaration declaration;
    declaration.name = ReadName();
    if (TakeMark('(') && !TakeMark(')')) {
      do {
        declaration.parameters.push_back(ReadParameter());
      } while (TakeMark(','));
      ExpectMark(')');
    }
    if (TakeWord("As")) declaration.result = ReadType();
    ExpectEnd();
    return declaration;
  }

  Type ReadWholeType() {
    Type type = ReadType();
    ExpectEnd();
    return type;
  }

 private:
  // [Optional] name[()] As type [= default]
  Parameter ReadParameter() {
    if (TakeWord("ByRef")) Fail("can't pass a parameter by reference");
    bool optional = TakeWord("Optional");
    TakeWord("ByVal");
    Parameter parameter;
    parameter.name = ReadName();
    bool isArray = TakeBrackets();
    if (!TakeWord("As")) Fail("expected As");
    parameter.type = ReadType();
    parameter.type.isArray |= isArray;
    if (TakeMark('=')) {
      parameter.defaultValue = ReadLiteral(parameter.type);
    } else if (optional) {
      parameter.defaultValue = Zero(parameter.type);
    }
    return parameter;
  }

  Type ReadType() {
    Type type = TypeNamed(ReadName());
    type.isArray = TakeBrackets();
    return type;
  }

  static Literal Zero(const Type& type) {
    if (type.isArray) return nullptr;
    switch (type.kind) {
      case Kind::kBoolean:
        return false;
      case Kind::kInteger:
      case Kind::kColor:
        return 0;
      case Kind::kSingle:
      case Kind::kDouble:
        return 0.0;
      case Kind::kString:
        return std::string();
      default:
        return nullptr;
    }
  }

  Literal ReadLiteral(const Type& type) {
    if (TakeWord("True")) return true;
    if (TakeWord("False")) return false;
    if (TakeWord("Nil")) return nullptr;
    if (TakeMark('"')) {
      std::size_t end = mText.find('"');
      if (end == mText.npos) Fail("expected a closing quote");
      std::string text(mText.substr(0, end));
      mText.remove_prefix(end + 1);
      return text;
    }
    SkipBlanks();
    double number = 0;
    auto [end, error] = std::from_chars(mText.data(), mText.data() + mText.size(), number);
    if (error != std::errc()) Fail("expected a value");
    mText.remove_prefix(static_cast<std::size_t>(end - mText.data()));
    if (type.kind == Kind::kInteger || type.kind == Kind::kColor) {
      if (!(std::abs(number) <= INT32_MAX) || number != std::trunc(number)) {
        Fail("expected an Integer");
      }
      return static_cast<std::int32_t>(number);
    }
    return number;
  }

  void SkipBlanks() {
    while (!mText.empty() && (mText[0] == ' ' || mText[0] == '\t')) mText.remove_prefix(1);
  }

  std::string_view PeekWord() {
    SkipBlanks();
    return mText.substr(
        0, static_cast<std::size_t>(std::find_if_not(mText.begin(), mText.end(), IsWordCharacter) -
                                    mText.begin()));
  }

  bool TakeWord(std::string_view word) {
    std::string_view next = PeekWord();
    if (!SameName(next, word)) return false;
    mText.remove_prefix(next.size());
    return true;
  }

  std::string ReadName() {
    std::string name(PeekWord());
    if (name.empty()) Fail("expected a name");
    mText.remove_prefix(name.size());
    return name;
  }

  bool TakeMark(char mark) {
    SkipBlanks();
    if (mText.empty() || mText[0] != mark) return false;
    mText.remove_prefix(1);
    return true;
  }

  void ExpectMark(char mark) {
    if (!TakeMark(mark)) Fail(std::string("expected ") + mark);
  }

  void ExpectEnd() {
    SkipBlanks();
    if (!mText.empty()) Fail("expected the end");
  }

  // "()" or, with several dimensions, "(,)".
  bool TakeBrackets() {
    if (!TakeMark('(')) return false;
    while (TakeMark(',')) {
    }
    ExpectMark(')');
    return true;
  }

  [[noreturn]] void Fail(const std::string& problem) {
    std::string rest = mText.empty() ? "at the end" : "before \"" + std::string(mText) + "\"";
    throw UsageError(problem + " " + rest);
  }

  std::string_view mText;
};

}  // namespace

bool SameName(std::string_view a, std::string_view b) {
  return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), [](char x, char y) {
           return ToLower(x) == ToLower(y);
         });
}

std::size_t Declaration::RequiredParameters() const {
  std::size_t required = parameters.size();
  while (required > 0 && parameters[required - 1].defaultValue) --required;
  return required;
}

Declaration ParseDeclaration(std::string_view text) {
  try {
    return Parser(text).ReadDeclaration();
  } catch (const UsageError& error) {
    throw UsageError("declaration \"" + std::string(text) + "\": " + error.what());
  }
}

Type ParseType(std::string_view text) {
  return Parser(text).ReadWholeType();
}

}  // namespace host
