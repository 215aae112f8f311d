#include "kinemo/language_codes.h"

#include "entry/enter.h"
#include "metadata/language_codes.h"

OSErr KMGetLanguageCodeInfo(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3,
                            std::uint16_t* letters2, std::uint16_t* packed, std::uint16_t* classic,
                            std::uint16_t* further) {
  return enter(KMGetLanguageCodeInfo_priv, code, kind, letters3, letters2, packed, classic, further);
}
OSErr KMMapToISOLanguageCode(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3) {
  return enter(KMMapToISOLanguageCode_priv, code, kind, letters3);
}
bool KMEquivalentLanguageCodes(std::uint32_t code1, std::int32_t kind1, std::uint32_t code2,
                               std::int32_t kind2) {
  return enter(KMEquivalentLanguageCodes_priv, code1, kind1, code2, kind2);
}
