#pragma once

#include <string_view>

#include "db/regex/byte_set.h"
#include "db/regex/regex_code.h"

namespace regex {

// What is wrong with a pattern, as a constant text.
struct PatternError {
  const char* text;
};

struct CompiledCode {
  Code code;
  int groupCount = 0;  // capturing groups
};

// Turns a pattern into byte code. `fold` may be null: then ignoring case has no effect.
// Throws PatternError and std::bad_alloc.
CompiledCode CompileToCode(std::string_view pattern, bool ignoreCase, const CaseTable* fold);

}  // namespace regex
