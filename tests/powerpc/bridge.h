#pragma once

#include <cstdint>

// Calls a function of the program by its descriptor, with one argument. It is the gate of linked
// programs.
extern "C" std::uint32_t PowerPCGate(const void* function, void* argument);
