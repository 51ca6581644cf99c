// Brings our rules for line ends to PCRE, whose own newline modes differ from them: there CR LF can
// count as one line end, a multi-line ^ doesn't match behind the last line end of the text, and
// PCRE_NOTEOL keeps $ from matching before it.
#pragma once

#include <string>
#include <string_view>

#include "plugins/regex/matcher/line_ends.h"

// A pattern in which everything that asks for line ends asks for those of `type`. `pattern` is one
// that PCRE accepts; `compileFlags` and `execFlags` are the PCRE options it is compiled and
// executed with.
//
// The result means what it should only if it is compiled with NewlineFlag(type) besides.
std::string RewritePattern(std::string_view pattern, LineEndType type, int compileFlags,
                           int execFlags);

// PCRE's option for the newlines that come closest to the type.
int NewlineFlag(LineEndType type);
