/*
 * Decides which text encoding goes with a language code and converts texts for storage under it.
 * Codes come in two families: classic ones, which each imply an encoding, and packed ones, under
 * which text is UTF-8 or marked UTF-16. Conversions that would lose characters are found by
 * converting back and comparing, and are refused.
 */
#include "metadata/text_codes.h"

#include <new>

#include "foundation/text_encodings.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/metadata.h"
#include "metadata/language_codes.h"
#include "metadata/user_data_text.h"

namespace {

constexpr std::string_view highByteFirst = "\xFE\xFF", lowByteFirst = "\xFF\xFE";

TextEncoding classicEncodingOf(std::int16_t language) {
  // Roman is the answer if the lookup leaves this untouched, and also if it says that the encoding
  // is unknown.
  std::uint32_t encoding = encodingRoman;
  KMGetTextEncodingFromLangCode_priv(static_cast<std::uint16_t>(language), &encoding, nullptr, nullptr);
  constexpr std::uint32_t unknown = 0xFFFF;
  return encoding == unknown ? TextEncoding{encodingRoman} : encoding;
}

std::optional<std::string> convert(std::string_view text, TextEncoding from, TextEncoding to) {
  OwnedHandle converted;
  const OSErr error =
      KMTextConvertBufferToHandle(from, to, text.data(), static_cast<Size>(text.size()), converted.out());
  // Lack of memory is thrown, so that an empty result can only mean that the text did not convert.
  if (error == memFullErr) throw std::bad_alloc();
  if (error != noErr) return std::nullopt;
  return std::string(bytesIn(converted));
}

}  // namespace

bool isClassicCode(std::int16_t language) {
  // The cast turns negative codes into large numbers, so they do not pass as classic. By number,
  // 1024 is the last that does.
  return static_cast<std::uint16_t>(language) < 1025 || language == anyLanguage;
}

std::int16_t packedCodeOf(std::int16_t language) {
  if (!isClassicCode(language)) return language;
  std::uint16_t packed = 0;
  const bool isKnown =
      language != anyLanguage &&
      KMGetLanguageCodeInfo_priv(static_cast<std::uint16_t>(language), languagePackedOrClassic, nullptr,
                                 nullptr, &packed, nullptr, nullptr) == noErr;
  // A language without a packed code becomes undetermined, as does anyLanguage.
  return isKnown && packed ? static_cast<std::int16_t>(packed) : undeterminedLanguage;
}

TextEncoding encodingUnder(std::int16_t language, std::uint32_t dataType) {
  if (dataType == metaDataUTF8) return encodingUTF8;
  return dataType == metaDataUTF16 ? TextEncoding{encodingUTF16} : classicEncodingOf(language);
}
TextEncoding encodingUnder(std::int16_t language, std::string_view stored) {
  // A classic code settles the encoding by itself; byte order marks count only under a packed one.
  if (isClassicCode(language)) return classicEncodingOf(language);
  if (stored.starts_with(highByteFirst)) return encodingUTF16;
  return stored.starts_with(lowByteFirst) ? encodingUTF16LittleEndian : encodingUTF8;
}

bool isTextIn(std::string_view text, TextEncoding encoding) {
  const std::optional<std::string> unicode = convert(text, encoding, encodingUTF16);
  // Text that converts has to come back byte for byte, or it does not pass.
  return !unicode || convert(*unicode, encodingUTF16, encoding) == text;
}

std::optional<std::string> textUnder(std::int16_t language, std::string_view text, TextEncoding encoding) {
  const bool isWide = encoding == encodingUTF16 || encoding == encodingUTF16LittleEndian;
  const std::string_view mark = encoding == encodingUTF16 ? highByteFirst : lowByteFirst;
  // Only the mark that fits the encoding is removed. Under a packed code, the UTF-16 bytes FE FF
  // 00 41 become the single byte 41.
  if (isWide && text.starts_with(mark)) text.remove_prefix(mark.size());
  if (text.empty()) return std::string();  // other programs would show a mark without a text
  // Other programs take each text under a packed code for UTF-8.
  if (!isClassicCode(language)) {
    return encoding == encodingUTF8 ? std::string(text) : convert(text, encoding, encodingUTF8);
  }
  const TextEncoding wanted = classicEncodingOf(language);
  if (encoding == wanted) return std::string(text);
  // What the encoding lacks would be replaced, and not come back.
  const std::optional<std::string> unicode = convert(text, encoding, encodingUTF8);
  std::optional<std::string> stored = unicode ? convert(*unicode, encodingUTF8, wanted) : std::nullopt;
  // The comparison is made in UTF-8, where nothing is lost. A Chinese character put into Roman
  // would come back as something else, so the caller gets no text instead of a damaged one.
  const bool isWhole = stored && convert(*stored, wanted, encodingUTF8) == unicode;
  return isWhole ? stored : std::nullopt;
}
