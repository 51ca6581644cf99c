#pragma once

namespace platform {

// Receives a text that ends with a 0 byte, valid during the call. It must not throw.
using DebugSink = void (*)(const char* text);

// Where traces go from now on; null, as at the start, drops them.
void SetDebugSink(DebugSink sink);

// Hands the text on as it is, without adding a line end.
void WriteDebugOutput(const char* text);

}  // namespace platform
