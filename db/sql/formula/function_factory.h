// The functions that formulas can call.
#pragma once

#include <memory>
#include <string_view>

#include "db/kernel/field/item.h"

class OBL_ExpressionParser;

// Makes the item of a function call. The parser stands on the "(" behind the name; the arguments
// are read from it, and it then stands on the token behind the last of them, which has to be ")".
// Null, with nothing read, when there is no function of that name. ASCII letter case doesn't count.
std::unique_ptr<OBL_Item> MakeFunctionItem(OBL_ExpressionParser& parser, std::string_view name);
