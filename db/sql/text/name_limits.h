// The longest names that SQL commands read, and so that an SQL dump can hold.
#pragma once

#include <cstddef>

constexpr std::size_t kMaxTableName = 127;
constexpr std::size_t kMaxFieldName = 503;
