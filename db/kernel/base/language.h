// Languages: how string fields compare and sort their values. Stored indexes are in this order.
#pragma once

#include <string_view>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

class FBL_Language;

// Negative, 0 or positive.
using FBL_CompareFunction = i32 (*)(const char* a, u32 aLength, const char* b, u32 bLength,
                                    const FBL_Language* language);

// Unsigned bytes; of two texts that agree as far as the shorter one goes, that one is smaller.
i32 CompareBinary(const char* a, u32 aLength, const char* b, u32 bLength,
                  const FBL_Language* language);

// -1, 0 or 1 by the one ordering table of code page 1252, whatever the language and the machine.
i32 CompareLocale(const char* a, u32 aLength, const char* b, u32 bLength,
                  const FBL_Language* language);

class FBL_Language {
 public:
  // "ASCII" compares bytes, every other name by the ordering table.
  explicit FBL_Language(std::string_view name);

  const FBL_String& GetName() const { return mName; }
  bool IsBinary() const { return mCompare == CompareBinary; }

  i32 Compare(std::string_view a, std::string_view b) const {
    return mCompare(a.data(), static_cast<u32>(a.size()), b.data(), static_cast<u32>(b.size()),
                    this);
  }

  // For searching the texts that begin with a prefix: they need not lie side by side in this order
  // ("abc", "Abc", "abd" for "ab"), but all lie in the run, upwards from the prefix itself, for
  // which this is true. Scan that run and take the texts that really begin with the prefix.
  bool InPrefixRun(std::string_view text, std::string_view prefix) const;

 private:
  FBL_String mName;
  FBL_CompareFunction mCompare;
};

// (sublanguage << 16) | primary language of a known name, else 0. Letter case counts.
u32 LookupLanguageIds(std::string_view name);

// The process-wide list of the languages asked for so far. It starts with "ASCII"; languages live
// until TermLanguages, so callers keep plain pointers to them.
void InitLanguages();
void TermLanguages();
FBL_Language* GetDefaultLanguage();  // "ASCII", or null before InitLanguages

// Null, empty and unknown names give the default language.
FBL_Language* FindOrAddLanguage(const char* name);
