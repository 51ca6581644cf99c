/*
 * Puts a plain record and C-style functions in front of regex::Expression, turning its exceptions
 * into error texts and result codes. Compiling replaces the record's expression and refreshes its
 * register count and fast map. Both ways of searching then meet in one helper, which makes room in
 * the registers, runs the expression and copies the groups out. The case table is shared by the
 * whole process and handed over while compiling, so it must be installed before that.
 */
#include "db/regex/regex_pattern.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "db/regex/regex_search.h"

namespace {

constexpr std::uint32_t kLeastRegisters = 10;

regex::CaseTable caseTable;
bool hasCaseTable = false;

// If a realloc fails, `allocated` keeps the old figure, which still holds for both arrays even
// when only the first has grown. Four registers get room for ten, so a later pattern with eight
// needs no new memory.
bool MakeRoom(RegexRegisters& registers, std::uint32_t count) {
  if (registers.allocated < count || registers.allocated < kLeastRegisters) {
    const std::uint32_t room = std::max(count, kLeastRegisters);
    for (std::int32_t** array : {&registers.starts, &registers.ends}) {
      void* grown = std::realloc(*array, room * sizeof(std::int32_t));
      if (!grown) return false;
      *array = static_cast<std::int32_t*>(grown);
    }
    registers.allocated = room;
  }
  registers.count = count;
  return true;
}

// The first match between two positions, and its end.
std::int32_t Search(RegexPattern* pattern, const char* text, std::int32_t size, std::int32_t start,
                    std::int32_t last, RegexRegisters* registers, std::int32_t& end) {
  // An uncompiled record counts 0 registers, yet entry 0 is written for it too. With a count of 1
  // the group loop below never touches the null expression.
  const std::int32_t count = std::max(pattern->registerCount, 1);
  if (registers && !MakeRoom(*registers, count)) return kRegexGaveUp;
  std::int32_t found = start;
  end = start;
  if (pattern->expression) {
    try {
      found = pattern->expression->Search({text, static_cast<std::size_t>(size)}, start, last,
                                          pattern->fastMap, registers != nullptr, end);
    } catch (const std::bad_alloc&) {
      return kRegexGaveUp;
    }
  }
  if (found < 0 || !registers) return found;
  registers->starts[0] = found;
  registers->ends[0] = end;
  for (std::int32_t group = 1; group < count; ++group) {
    registers->starts[group] = pattern->expression->GroupStart(group);
    registers->ends[group] = pattern->expression->GroupEnd(group);
  }
  return found;
}

}  // namespace

void SetRegexCaseTable(const std::uint8_t* table) {
  // Callers install the same table again and again, maybe while another thread compiles: then
  // nothing is written.
  if (table && std::memcmp(table, caseTable.data(), caseTable.size()) != 0) {
    std::memcpy(caseTable.data(), table, caseTable.size());
  }
  if (hasCaseTable != (table != nullptr)) hasCaseTable = table != nullptr;
}

RegexPatternPtr NewRegexPattern(bool ignoreCase) {
  RegexPatternPtr pattern(static_cast<RegexPattern*>(std::calloc(1, sizeof(RegexPattern))));
  if (!pattern) return nullptr;
  pattern->fastMap = static_cast<std::uint8_t*>(std::calloc(256, 1));
  // The deleter can run on this half-built record because calloc left its pointers null.
  if (!pattern->fastMap) return nullptr;
  pattern->options = ignoreCase ? kRegexIgnoreCase : 0;
  return pattern;
}

const char* CompileRegexPattern(const char* pattern, std::int32_t length, RegexPattern* record) {
  delete record->expression;
  // Cleared before `new`, which may throw: otherwise the record would keep a dangling pointer, to
  // be deleted again later.
  record->expression = nullptr;
  record->registerCount = 0;
  try {
    record->expression = new regex::Expression({pattern, static_cast<std::size_t>(length)},
                                               (record->options & kRegexIgnoreCase) != 0,
                                               hasCaseTable ? &caseTable : nullptr);
  } catch (const regex::PatternError& error) {
    return error.text;
  } catch (const std::bad_alloc&) {
    return "memory exhausted";
  }
  record->registerCount = record->expression->GroupCount() + 1;
  if (record->fastMap) {
    std::memcpy(record->fastMap, record->expression->First().bytes.data(), 256);
  }
  return nullptr;
}

void FreeRegexPattern(RegexPattern* record) {
  if (!record) return;
  delete record->expression;
  std::free(record->fastMap);
  std::free(record);
}

std::int32_t SearchRegex(RegexPattern* pattern, const char* text, std::int32_t size,
                         std::int32_t start, std::int32_t range, RegexRegisters* registers) {
  if (start < 0 || start > size) return kRegexNoMatch;
  // The check above keeps size - start from being negative, as std::clamp needs. With size 3,
  // start 1 and range 3, the last start is 1 + 2 = 3, where an empty match still fits.
  const std::int32_t last = start + std::clamp(range, 0, size - start);
  std::int32_t end;
  return Search(pattern, text, size, start, last, registers, end);
}

std::int32_t MatchRegexAt(RegexPattern* pattern, const char* text, std::int32_t size,
                          std::int32_t position, RegexRegisters* registers) {
  if (position < 0 || position > size) return kRegexNoMatch;
  std::int32_t end;
  const std::int32_t found = Search(pattern, text, size, position, position, registers, end);
  // An empty match gives 0, so only negative results mean failure.
  return found < 0 ? found : end - position;
}
