#pragma once

#include <array>
#include <cstdint>

namespace platform {

// How one byte of a text sorts. Texts are compared by their base letters first; where these are all
// the same, by the first difference in accents, then by the first difference in case.
struct LetterOrder {
  // Base letter, from 1. 0 leaves the byte out until all else is equal: hyphens and apostrophes, so
  // that "co-op" stands beside "coop".
  std::uint8_t base = 0;
  // The second base letter of a ligature, 0 for all others.
  std::uint8_t secondBase = 0;
  std::uint8_t accent = 0;
  std::uint8_t letterCase = 0;
};

using TextOrder = std::array<LetterOrder, 256>;

// Western European languages in code page 1252: signs, digits, letters; a, A, á, Á, b. Stored
// indexes depend on it: never change it.
extern const TextOrder kWesternOrder;

// -1, 0 or 1 by the order of the locale profile. 0 only for identical bytes. A text sorts after
// each of its own beginnings. Bytes may be 0.
int CompareText(const char* a, std::uint32_t aLength, const char* b, std::uint32_t bLength);

// The same order, in which texts that differ in nothing but the case of letters are equal.
int CompareTextIgnoringCase(const char* a, std::uint32_t aLength, const char* b,
                            std::uint32_t bLength);

// Whether the text begins with the prefix when accents and case are ignored.
//
// The texts that do so lie side by side in the order of CompareText, though among them those that
// really begin with the prefix may not. To find these, go up from the first text that isn't below
// the prefix as long as this holds, and compare the bytes of each.
bool HasSameBaseLetters(const char* text, std::uint32_t textLength, const char* prefix,
                        std::uint32_t prefixLength);

}  // namespace platform
