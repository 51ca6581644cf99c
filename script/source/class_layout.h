#pragma once

#include "script/ir/declarations.h"

// Links every class of the module to its superclass, hands the members down, and decides where the
// fields lie and which slots the methods and events have.
//
// Where classes inherit in a circle, the first of them in the source loses its superclass. So does
// a class that would inherit more than a program could use. The translation of its Inherits line
// notices.
void ResolveClasses(ModuleInfo& module);
