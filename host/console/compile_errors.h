#pragma once

namespace console {

// What the number of a compile error means.
const char* DescribeCompileError(int number);

}  // namespace console
