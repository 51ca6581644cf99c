/*
 * Checks the delimited format in both directions. WriteAll builds a text with AppendColumn, and
 * ReadAll takes it apart with FBL_DelimitedReader over a file in memory. Fixed cases pin the
 * written bytes and the spellings of other writers; random records go through both.
 */
#include "db/sql/text/delimited_text.h"

#include <gtest/gtest.h>

#include <random>

#include "db/kernel/storage/memory_file.h"

namespace {

using Records = std::vector<std::vector<std::string>>;

constexpr FBL_Delimiters kTabs{'\t', '\r'};
constexpr FBL_Delimiters kCommas{',', '\r'};

Records ReadAll(std::string_view text, const FBL_Delimiters& delimiters) {
  FBL_Cache cache(1 << 20, 1024);
  MemoryFile file(cache, {text.begin(), text.end()});
  // Before the reader, which asks for the file's length as soon as it is made.
  const FBL_OpenedFile opened(file);
  FBL_DelimitedReader reader(file, delimiters);
  Records records;
  while (reader.Next()) {
    auto& record = records.emplace_back(reader.ColumnCount());
    for (u32 i = 0; i < record.size(); ++i) reader.GetValue(i, record[i]);
  }
  return records;
}

std::string WriteAll(const Records& records, const FBL_Delimiters& delimiters) {
  std::string text;
  for (const auto& record : records) {
    for (const std::string& value : record) {
      AppendColumn(text, value, delimiters);
      text += delimiters.field;
    }
    // Replaces the field delimiter behind the last column, so a record must have a column.
    text.back() = delimiters.line;
  }
  return text;
}

}  // namespace

TEST(DelimitedTextTest, WritesQuotesByItsRule) {
  const struct {
    const char* value;
    const char* written;
  } cases[] = {
      {"", R"("")"},
      {"abc", R"("abc")"},
      {"a\"b", R"("a""b")"},
      {"\"x", R"(""x")"},
      {"x\"", R"("x""")"},
      {"a\"\"b", R"("a"""b")"},
      {"\"", R"(""")"},
      {",abc", R"(",abc")"},
      {"\r\r\nb\n", "\"\r\r\nb\n\""},
      {"a\"\"\"b", R"("a"""""b")"},
  };
  for (const auto& [value, written] : cases) {
    // The value stands first, last and alone, so its closing quote meets both delimiters.
    const Records records = {{value, "1", value}, {value}};
    const std::string text = WriteAll(records, kCommas);
    EXPECT_EQ(text, written + std::string(",\"1\",") + written + "\r" + written + "\r");
    EXPECT_EQ(ReadAll(text, kCommas), records) << text;
  }
}

TEST(DelimitedTextTest, ReadsWhatOthersWrite) {
  const FBL_Delimiters lineFeeds{'\t', '\n'};
  // An empty file has no record, but an empty line is one with a single empty column. A quote that
  // is never closed takes the rest of the file, line delimiter included.
  const struct {
    const char* text;
    FBL_Delimiters delimiters;
    Records records;
  } cases[] = {
      {"", kTabs, {}},
      {"a\tb\r\nc\t\r\n", kTabs, {{"a", "b"}, {"c", ""}}},
      {"a\tb\n\nc", lineFeeds, {{"a", "b"}, {""}, {"c"}}},
      {"a\vb\r", kTabs, {{"a\rb"}}},
      {"\"a\",,\"b\"\r\n,\r\n\r\n\"c\"", kCommas, {{"a", "", "b"}, {"", ""}, {""}, {"c"}}},
      {"1\r\"2\"\r", kCommas, {{"1"}, {"2"}}},
      {"\"open, to the end\r", kCommas, {{"open, to the end\r"}}},
  };
  for (const auto& [text, delimiters, records] : cases) {
    EXPECT_EQ(ReadAll(text, delimiters), records) << text;
  }
}

// Everything that the format can carry, with records longer than any buffer.
TEST(DelimitedTextTest, RandomValuesComeBack) {
  std::mt19937 random(7);
  // No vertical tab: it would come back as a carriage return.
  static constexpr std::string_view kCharacters = "ab\"\"\",,\r\r\n\n\t\x01\x80\xFF";
  Records records;
  for (int i = 0; i < 3000; ++i) {
    auto& record = records.emplace_back(1 + random() % 5);
    for (std::string& value : record) {
      u32 length = random() % 12;
      // Records 500, 1500 and 2500 get values beyond the 262,144 bytes that the reader's buffer
      // starts with.
      if (i % 1000 == 500) length = 300'000;
      while (value.size() < length) {
        const char next = kCharacters[random() % kCharacters.size()];
        // A quote with a delimiter behind it would end the column, so such a character is drawn
        // again.
        const bool endsColumn =
            !value.empty() && value.back() == '"' && (next == ',' || next == '\r');
        if (!endsColumn) value += next;
      }
    }
  }
  // Compared as a bool, so a failure doesn't print the long values.
  EXPECT_TRUE(ReadAll(WriteAll(records, kCommas), kCommas) == records);
}
