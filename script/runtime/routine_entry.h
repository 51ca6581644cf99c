#pragma once

// How generated code, and the gate into it, reach a C++ function. Here they call it like any other.
template <auto function>
decltype(function) EntryOf() {
  return function;
}
