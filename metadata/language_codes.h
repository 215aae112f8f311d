// The language table inside the library; the kinds of code are described in kinemo/language_codes.h.
#pragma once

#include <string>

#include "kinemo/language_codes.h"

[[nodiscard]] OSErr KMGetLanguageCodeInfo_priv(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3,
                                               std::uint16_t* letters2, std::uint16_t* packed,
                                               std::uint16_t* classic, std::uint16_t* further);
[[nodiscard]] OSErr KMMapToISOLanguageCode_priv(std::uint32_t code, std::int32_t kind,
                                                std::uint32_t* letters3);
bool KMEquivalentLanguageCodes_priv(std::uint32_t code1, std::int32_t kind1, std::uint32_t code2,
                                    std::int32_t kind2);

// A copy of the table for several look-ups. Rows count from 1; row 0 means that the code is not there. With
// NULL for the table the look-up reads it anew.
[[nodiscard]] OSErr KMInitLanguageCodeResource_priv(Handle* table);
[[nodiscard]] OSErr KMDisposeLanguageCodeResource_priv(Handle table);
[[nodiscard]] OSErr KMLookupLanguageCodeIndex_priv(Handle table, std::uint32_t code, std::int32_t kind,
                                                   std::int32_t* row);
// Stores 32 bits for the code of three letters, else 16.
[[nodiscard]] OSErr KMGetIndLanguageCode_priv(Handle table, std::int32_t row, std::int32_t kind, void* code);

// The parts of a locale's name such as "de_CH"; an empty name clears the outputs. Any of them may be NULL,
// and after an error they are as they were.
[[nodiscard]] OSErr KMMetaDataPrivGetLanguageCodeInfo(const char* locale, std::int32_t length,
                                                      std::uint32_t* language, std::uint32_t* region,
                                                      std::uint16_t* packed, std::uint16_t* classic);
// The name of a locale: "de_CH" for 'deu ' and 'CH  ', "fil" for 'fil ' and 0. Empty without a language, and
// after an error.
[[nodiscard]] OSErr KMMetaDataPrivGetLocaleCString(std::uint32_t language, std::uint32_t region,
                                                   std::string* locale);
// The same for a packed or classic language code; 32767 is no language.
[[nodiscard]] OSErr KMMetaDataPrivGetLocaleCStringFromLangCode(std::uint16_t language, std::string* locale);
