// Reads what a program declares, before it is translated.
#pragma once

#include "script/ir/declarations.h"

// Adds the program's declarations to the module, which has the built-in ones already, and links
// every class to its superclass. Reports nothing: what it doesn't understand, the parser finds.
void MineDeclarations(const char* text, ModuleInfo& module);

// The function that a declaration of the host's describes, such as "Sub Move(x As Integer)", and
// the variable of "Count As Integer". An empty handle if the text is neither. The lexer must be
// free.
FunctionRef ParseHostMethodDeclaration(const ScriptString& declaration);
SmartRef<VariableInfo> ParseHostPropertyDeclaration(const ScriptString& declaration);
