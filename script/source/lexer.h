// Turns the text of a program, or of a declaration, into tokens. One text is read at a time.
#pragma once

#include "script/ir/semantic_value.h"

// The text must stay as it is, and end with a NUL, until the next reset.
void ResetLexer(const char* text);

// The next token; its value is in TokenValue.
std::int32_t NextToken();
extern SemRef TokenValue;
