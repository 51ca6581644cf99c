// The texts with which members are declared to the host, such as
// "Search(TargetString as String, SearchStartPosition as Integer) as RegExMatch".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace host {

enum class Kind { kNone, kBoolean, kInteger, kSingle, kDouble, kColor, kString, kObject };

struct Type {
  Kind kind = Kind::kNone;
  bool isArray = false;
  std::string className;  // of an object; empty for any class ("Object")
};

using Literal = std::variant<std::nullptr_t, bool, std::int32_t, double, std::string>;

struct Parameter {
  std::string name;
  Type type;
  std::optional<Literal> defaultValue;  // the caller may leave such a parameter out
};

struct Declaration {
  std::string name;
  std::vector<Parameter> parameters;
  Type result;  // kNone: a Sub

  // The least number of arguments that a call must give.
  std::size_t RequiredParameters() const;
};

// Both throw UsageError if the text can't be read, or names something that can't be passed to a
// plug-in (a parameter by reference).
Declaration ParseDeclaration(std::string_view text);
Type ParseType(std::string_view text);

// Names and keywords are the same in any case of their ASCII letters.
bool SameName(std::string_view a, std::string_view b);

}  // namespace host
