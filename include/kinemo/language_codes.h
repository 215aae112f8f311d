// The codes that languages have in different places.
#pragma once

#include "host/types.h"

// The kinds of code: 'deu ' is German by its three letters, 0x6465 by two; the packed code has the three
// letters in 5 bits each; the classic code is a small number.
enum LanguageCodeKind : std::int32_t {
  languageLetters3 = 1,
  languageLetters2 = 2,
  languagePacked = 3,
  languageClassic = 4,
  languageFurther = 5,
  languagePackedOrClassic = 6,  // as an argument: packed above 1023, else classic
};

extern "C" {

// The other codes of a language; any address may be NULL. paramErr for a code that is not known.
OSErr KMGetLanguageCodeInfo(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3,
                            std::uint16_t* letters2, std::uint16_t* packed, std::uint16_t* classic,
                            std::uint16_t* further);
OSErr KMMapToISOLanguageCode(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3);
// Whether two codes name the same language.
bool KMEquivalentLanguageCodes(std::uint32_t code1, std::int32_t kind1, std::uint32_t code2,
                               std::int32_t kind2);

}  // extern "C"
