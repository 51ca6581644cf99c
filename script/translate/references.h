// References that change hands by more than an assignment.
#pragma once

#include "script/ir/source_context.h"

// Fills the destination with what the source variable holds, which is 0 afterwards. What the
// destination held is released last.
void MoveReference(const SemRef& destination, const IROperand& source, SemCode& code);

// Releases what a variable holds, which is 0 by then, whoever owns it.
void DropReference(const IROperand& place, SemCode& code);

// The source's value in the type, computed by code of its own, which stays apart until
// TakeComputedValue puts it at the end of `code`. AssignValue then takes over the reference of a
// temporary as it does right behind the code that fills it.
SemRef ComputeValue(SemRef source, const TypeDescriptor& type);
SemRef TakeComputedValue(SemRef computed, SemCode& code);
