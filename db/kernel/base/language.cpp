#include "db/kernel/base/language.h"

#include <algorithm>
#include <string>

#include "db/kernel/base/array.h"
#include "platform/text_order.h"

namespace {

struct KnownLanguage {
  std::string_view name;
  u16 primary;
  u16 sublanguage;
};

constexpr KnownLanguage kKnownLanguages[] = {
    {"Afrikaans", 0x36, 0},    {"Albanian", 0x1C, 0},        {"Arabic", 0x01, 0},
    {"Armenian", 0x2B, 0},     {"Bangladesh", 0x45, 0},      {"Basque", 0x2D, 0},
    {"Byelorussian", 0x23, 0}, {"Bulgarian", 0x02, 0},       {"Catalan", 0x03, 0},
    {"Chinese", 0x04, 0},      {"Croatian", 0x1A, 0},        {"Czech", 0x05, 0},
    {"Danish", 0x06, 0},       {"Dutch", 0x13, 0},           {"English", 0x09, 0},
    {"Estonian", 0x25, 0},     {"Farsi", 0x29, 0},           {"Finnish", 0x0B, 0},
    {"French", 0x0C, 0},       {"French Canadian", 0x0C, 3}, {"German", 0x07, 0},
    {"Greek", 0x08, 0},        {"Hebrew", 0x0D, 0},          {"Hindi", 0x39, 0},
    {"Hungarian", 0x0E, 0},    {"Icelandic", 0x0F, 0},       {"Indonesian", 0x21, 0},
    {"Italian", 0x10, 0},      {"Japanese", 0x11, 0},        {"Korean", 0x12, 0},
    {"Latvian", 0x26, 0},      {"Lithuanian", 0x27, 0},      {"Norwegian", 0x14, 0},
    {"Polish", 0x15, 0},       {"Portuguese", 0x16, 0},      {"Romanian", 0x18, 0},
    {"Russian", 0x19, 0},      {"Slovakian", 0x1B, 0},       {"Slovenian", 0x24, 0},
    {"Spanish", 0x0A, 0},      {"Swedish", 0x1D, 0},         {"Simplified Chinese", 0x04, 2},
    {"Thai", 0x1E, 0},         {"Turkish", 0x1F, 0},         {"Traditional Chinese", 0x04, 1},
    {"Ukrainian", 0x22, 0},    {"Vietnamese", 0x2A, 0},
};

FBL_Array<FBL_Language*> sLanguages(10, true);

}  // namespace

i32 CompareBinary(const char* a, u32 aLength, const char* b, u32 bLength, const FBL_Language*) {
  const i32 difference = std::char_traits<char>::compare(a, b, std::min(aLength, bLength));
  if (difference != 0) return difference < 0 ? -1 : 1;
  return static_cast<i32>(aLength - bLength);
}

i32 CompareLocale(const char* a, u32 aLength, const char* b, u32 bLength, const FBL_Language*) {
  return platform::CompareText(a, aLength, b, bLength);
}

FBL_Language::FBL_Language(std::string_view name)
    : mName(name), mCompare(name == "ASCII" ? CompareBinary : CompareLocale) {}

bool FBL_Language::InPrefixRun(std::string_view text, std::string_view prefix) const {
  if (IsBinary()) return text.starts_with(prefix);
  return platform::HasSameBaseLetters(text.data(), static_cast<u32>(text.size()), prefix.data(),
                                      static_cast<u32>(prefix.size()));
}

u32 LookupLanguageIds(std::string_view name) {
  for (const KnownLanguage& known : kKnownLanguages) {
    if (known.name == name) return static_cast<u32>(known.sublanguage) << 16 | known.primary;
  }
  return 0;
}

void InitLanguages() {
  if (sLanguages.IsEmpty()) sLanguages.Append(new FBL_Language("ASCII"));
}

void TermLanguages() {
  sLanguages.DeleteItems();
}

FBL_Language* GetDefaultLanguage() {
  return sLanguages.GetItem(1);
}

FBL_Language* FindOrAddLanguage(const char* name) {
  if (!name || !*name) return GetDefaultLanguage();
  for (FBL_Language* language : sLanguages) {
    if (language->GetName() == name) return language;
  }
  if (LookupLanguageIds(name) == 0) return GetDefaultLanguage();
  sLanguages.Append(new FBL_Language(name));
  return sLanguages.GetItem(sLanguages.Count());
}
