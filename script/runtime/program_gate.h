#pragma once

#include <cstdint>

// Calls a function of the running program from C++, as "cdecl" with one argument, and gives what it
// returns in eax. It is the only way into generated code. An exception that leaves the function
// continues in the function of the program that called the library. Everything that this run set
// up, such as its address and registers, is as before on return.
std::uint32_t EnterProgram(const void* function, void* argument);
