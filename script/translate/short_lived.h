// Temporaries that hold an object only for a moment: whatever fills them empties them again before
// the next jump or label. So a function has to release them only when it ends by an exception.
#pragma once

#include "script/ir/source_context.h"

// None if the function has clauses, for normal flow can go on there after an exception.
SemRef FindShortLived(const IRCode& function);
