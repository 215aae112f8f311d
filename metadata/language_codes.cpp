/*
 * Translates between the kinds of language code, and between them and the names of locales, with a
 * table from a resource. A look-up finds the row that has a code in one column; the other kinds
 * are then read from the same row. The functions reach the rows through Table, which wraps the
 * caller's handle or reads the resource for the call, and a call of several steps passes its Table
 * on so that it is read once. The locale functions at the end split or build names such as "de_CH"
 * and leave the language part to the same look-up.
 */
#include "metadata/language_codes.h"

#include <cstring>
#include <string_view>

#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"

namespace {

// A row of the resource 'ISOL' -19103, which begins with two bytes that nobody reads.
struct LanguageRow {
  // Three letters are followed by a blank, as in 'zho ', while two letters fill their 16 bits:
  // "de" is 0x6465.
  Big<std::uint32_t> letters3;
  Big<std::uint16_t> letters2, packed, classic, further;
};
// The rows are read in place from the resource, so the struct must match them byte for byte.
static_assert(sizeof(LanguageRow) == 12);
constexpr Size tableHeaderSize = 2;

// The given table, or one of its own that is read for this call.
class Table {
 public:
  // A given handle stays the caller's; own_ holds just the one read here. `error` must be tested
  // before rows are asked for.
  explicit Table(Handle given) : table_(given) {
    if (!given) {
      error = KMInitLanguageCodeResource_priv(own_.out());
      table_ = own_;
    }
  }
  std::int32_t rowCount() const {
    const Size size = QRMemGetHandleSize(table_);
    // Bytes that don't fill a row are ignored: a size of 26 gives (26 - 2) / 12 = 2 rows, and so
    // does 30.
    return size > tableHeaderSize
               ? static_cast<std::int32_t>((size - tableHeaderSize) / Size{sizeof(LanguageRow)})
               : 0;
  }
  // The number must be from 1 to rowCount(), which is not tested here. The reference points into
  // the table's memory and ends with it.
  const LanguageRow& row(std::int32_t number) const {
    return reinterpret_cast<const LanguageRow*>(*table_ + tableHeaderSize)[number - 1];
  }
  // Lets a Table be passed on as the given table of another look-up, which then reads no second
  // one.
  operator Handle() const { return table_; }

  OSErr error = noErr;

 private:
  Handle table_;
  OwnedHandle own_;
};

std::uint32_t codeIn(const LanguageRow& row, std::int32_t kind) {
  switch (kind) {
    case languageLetters2:
      return row.letters2;
    case languagePacked:
      return row.packed;
    case languageClassic:
      return row.classic;
    case languageFurther:
      return row.further;
    // Takes in kinds without a column too, so languagePackedOrClassic must be settled or refused
    // before.
    default:
      return row.letters3;
  }
}

// Relies on the constants of the 16-bit kinds following one another.
bool has16Bits(std::int32_t kind) { return kind >= languageLetters2 && kind <= languageFurther; }

std::int32_t settled(std::int32_t kind, std::uint32_t code) {
  if (kind != languagePackedOrClassic) return kind;
  // The first letter of a packed code adds at least 1 << 10 = 1024, so whatever is smaller must be
  // a classic number.
  return code > 1023 ? languagePacked : languageClassic;
}

// Up to four letters as a code, padded with blanks.
std::uint32_t lettersCode(std::string_view letters) {
  std::uint32_t code = 0;
  for (std::size_t i = 0; i < 4; ++i)
    code = code << 8 | static_cast<std::uint8_t>(i < letters.size() ? letters[i] : ' ');
  return code;
}

// Three letters as a packed code, which each language has for the older ones of some too ("ger" for "deu").
std::uint16_t packedLetters(std::uint32_t letters3) {
  // Five bits for each letter, with a = 1: 'deu ' gives 4 << 10 | 5 << 5 | 21 = 4277. The blank in
  // the lowest byte is left out.
  const auto letter = [&](int shift) { return ((letters3 >> shift) - 0x60) & 0x1F; };
  return static_cast<std::uint16_t>(letter(24) << 10 | letter(16) << 5 | letter(8));
}

// Whoever names no place, or one on the mainland or in Singapore, writes Chinese in its simple letters.
std::uint16_t classicChinese(std::uint32_t region) {
  constexpr std::uint16_t traditional = 19, simplified = 33;
  const bool isTraditional = region == 'TW  ' || region == 'HK  ' || region == 'MO  ';
  return isTraditional ? traditional : simplified;
}

// The language's part of a locale's name: its two letters if it has some, else three.
OSErr nameLanguage(std::uint32_t code, std::int32_t kind, std::string* name) {
  std::uint32_t letters3 = 0;
  std::uint16_t letters2 = 0;
  name->clear();
  const OSErr error = KMGetLanguageCodeInfo_priv(code, kind, &letters3, &letters2, nullptr, nullptr, nullptr);
  if (error != noErr) return error;
  // Two letters are moved to the top, where three have their first one, so that the loop can start
  // at 24 for both. It ends before the blank of a code such as 'fil '.
  const std::uint32_t letters = letters2 ? std::uint32_t{letters2} << 16 : letters3;
  for (int shift = 24; shift >= (letters2 ? 16 : 8); shift -= 8) *name += static_cast<char>(letters >> shift);
  return noErr;
}

}  // namespace

OSErr KMInitLanguageCodeResource_priv(Handle* table) {
  OSErr error = noErr;
  *table = KMGetDorvikResource_priv('ISOL', -19103, 0, &error);
  return error;
}

OSErr KMDisposeLanguageCodeResource_priv(Handle table) {
  return table ? QRMemDisposeHandle(table) : paramErr;
}

OSErr KMLookupLanguageCodeIndex_priv(Handle given, std::uint32_t code, std::int32_t kind, std::int32_t* row) {
  *row = 0;
  const Table table(given);
  if (table.error != noErr) return table.error;
  // Must come before the cut to 16 bits, which depends on the settled kind. The first row that
  // matches wins, so the order of rows matters where a code occurs twice.
  kind = settled(kind, code);
  if (has16Bits(kind)) code &= 0xFFFF;
  for (std::int32_t i = 1; i <= table.rowCount(); ++i) {
    if (codeIn(table.row(i), kind) != code) continue;
    *row = i;
    return noErr;
  }
  return noErr;
}

OSErr KMGetIndLanguageCode_priv(Handle given, std::int32_t row, std::int32_t kind, void* code) {
  const Table table(given);
  if (table.error != noErr) return table.error;
  // Row 0, the result of a look-up that found nothing, is refused here; KMGetLanguageCodeInfo_priv
  // relies on it.
  if (kind == languagePackedOrClassic || row < 1 || row > table.rowCount()) return paramErr;
  const std::uint32_t value = codeIn(table.row(row), kind);
  if (has16Bits(kind)) {
    *static_cast<std::uint16_t*>(code) = static_cast<std::uint16_t>(value);
  } else {
    *static_cast<std::uint32_t*>(code) = value;
  }
  return noErr;
}

OSErr KMGetLanguageCodeInfo_priv(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3,
                                 std::uint16_t* letters2, std::uint16_t* packed, std::uint16_t* classic,
                                 std::uint16_t* further) {
  const Table table(nullptr);
  if (table.error != noErr) return table.error;
  std::int32_t row = 0;
  dropError("row 0 is refused below", KMLookupLanguageCodeIndex_priv(table, code, kind, &row));
  // Older letters may have no row of their own: 'ger ' packs to 7346, and the row with that packed
  // code supplies the current letters.
  if (row == 0 && kind == languageLetters3)
    dropError("row 0 is refused below",
              KMLookupLanguageCodeIndex_priv(table, packedLetters(code), languagePacked, &row));
  // In the order of the constants, which count from 1. An unknown code fails at the first output
  // that is wanted, before anything is stored; if none is wanted, it goes unnoticed.
  void* const outputs[] = {letters3, letters2, packed, classic, further};
  for (std::int32_t wanted = languageLetters3; wanted <= languageFurther; ++wanted) {
    void* output = outputs[wanted - 1];
    if (!output) continue;
    if (const OSErr error = KMGetIndLanguageCode_priv(table, row, wanted, output); error != noErr)
      return error;
  }
  return noErr;
}

OSErr KMMapToISOLanguageCode_priv(std::uint32_t code, std::int32_t kind, std::uint32_t* letters3) {
  return KMGetLanguageCodeInfo_priv(code, kind, letters3, nullptr, nullptr, nullptr, nullptr);
}

bool KMEquivalentLanguageCodes_priv(std::uint32_t code1, std::int32_t kind1, std::uint32_t code2,
                                    std::int32_t kind2) {
  kind1 = settled(kind1, code1);
  kind2 = settled(kind2, code2);
  if (kind1 == kind2 && code1 == code2) return true;
  // Two classic numbers also tell how texts are written. Letters can be the older ones of a language.
  const bool areLetters = kind1 == languageLetters3 || kind1 == languagePacked;
  if (kind1 == kind2 && !areLetters) return false;
  // Both codes are replaced by the three letters of their rows and then compared, so 'ger ' equals
  // 'deu ' if they lead to the same row. A code that can't be mapped equals nothing but itself.
  return KMMapToISOLanguageCode_priv(code1, kind1, &code1) == noErr &&
         KMMapToISOLanguageCode_priv(code2, kind2, &code2) == noErr && code1 == code2;
}

OSErr KMMetaDataPrivGetLanguageCodeInfo(const char* locale, std::int32_t length, std::uint32_t* language,
                                        std::uint32_t* region, std::uint16_t* packed,
                                        std::uint16_t* classic) {
  if (!language && !region && !packed && !classic) return noErr;
  std::uint32_t foundLanguage = 0, foundRegion = 0;
  std::uint16_t foundPacked = 0, foundClassic = 0;
  // Ends at a zero byte or at the given length, whichever comes first, so the name needs no
  // terminator.
  const std::string_view whole(locale ? locale : "",
                               locale && length > 0 ? strnlen(locale, static_cast<std::size_t>(length)) : 0);
  const std::string_view token = whole.substr(0, whole.find_first_of(" \t"));
  const std::size_t separator = token.find_first_of("_-");
  if (separator != token.npos) {
    const std::string_view rest = token.substr(separator + 1);
    const std::string_view letters = rest.substr(0, rest.find_first_of("_-"));
    // The part right after the language has to be the region: "de_CH-1996" gives CH, while
    // "zh-Hant-TW" is refused because of "Hant".
    if (letters.size() != 2) return paramErr;
    foundRegion = lettersCode(letters);
  }
  // A name without a language, such as "_CH", is valid and gives only the region.
  if (const std::string_view letters = token.substr(0, separator); !letters.empty()) {
    if (letters.size() > 3) return paramErr;
    const bool hasTwoLetters = letters.size() == 2;
    const std::uint32_t code = hasTwoLetters ? lettersCode(letters) >> 16 : lettersCode(letters);
    const OSErr error =
        KMGetLanguageCodeInfo_priv(code, hasTwoLetters ? languageLetters2 : languageLetters3, &foundLanguage,
                                   nullptr, &foundPacked, &foundClassic, nullptr);
    if (error != noErr) return error;
    // The region decides here, so it must have been read before: "zh_TW" gives 19, "zh" gives 33.
    if (foundLanguage == 'zho ') foundClassic = classicChinese(foundRegion);
  }
  if (language) *language = foundLanguage;
  if (region) *region = foundRegion;
  if (packed) *packed = foundPacked;
  if (classic) *classic = foundClassic;
  return noErr;
}

OSErr KMMetaDataPrivGetLocaleCString(std::uint32_t language, std::uint32_t region, std::string* locale) {
  locale->clear();
  if (language == 0) return noErr;
  const OSErr error = nameLanguage(language, languageLetters3, locale);
  if (error != noErr || region == 0) return error;
  *locale += {'_', static_cast<char>(region >> 24), static_cast<char>(region >> 16)};
  return noErr;
}
OSErr KMMetaDataPrivGetLocaleCStringFromLangCode(std::uint16_t language, std::string* locale) {
  locale->clear();
  // 32767 is sorted out first, or it would be taken for a packed code, being above 1023.
  return language == 32767 ? OSErr{noErr} : nameLanguage(language, languagePackedOrClassic, locale);
}
