#pragma once

#include <algorithm>
#include <cstdint>

#include "script/base/script_string.h"

// The bytes from `start` up to `end`, as far as the text has them.
inline ScriptString ByteRange(const ScriptString& text, std::int64_t start, std::int64_t end) {
  start = std::max<std::int64_t>(start, 0);
  end = std::min<std::int64_t>(end, text.Length());
  if (start >= end) return {};
  return ScriptStringMid(text, static_cast<std::int32_t>(start),
                         static_cast<std::int32_t>(end - start));
}
