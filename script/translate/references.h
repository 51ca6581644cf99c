// References that change hands by more than an assignment.
#pragma once

#include "ir/semantic_value.h"

// Fills the destination with what the source variable holds, which is 0 afterwards. What the
// destination held is released last.
void MoveReference(const SemRef& destination, const IROperand& source, SemCode& code);

// Releases what a variable holds, which is 0 by then, whoever owns it.
void DropReference(const IROperand& place, SemCode& code);
