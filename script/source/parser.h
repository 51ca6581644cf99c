#pragma once

// Parses the text that the lexer was reset to, and translates it on the way into the current
// context. Its declarations must have been mined. 0 if the whole text was parsed; otherwise 1, and
// the context has at least one error.
int yyparse();
