// Unicode text in samples, subtitles and metadata, and the encodings of languages. Encodings are the host's
// numbers (host/text.h); here 0x08000100 is UTF-8, and encodings of Unicode without format or with format 4
// or 5 are 16-bit text with the high or the low byte first. paramErr for any other encoding, and for missing
// arguments.
#pragma once

#include "host/types.h"

extern "C" {

// How many bytes some characters take, behind others that are skipped; and how many characters some bytes
// hold. In 16-bit text a surrogate pair counts as two characters; in UTF-8 it is one.
OSErr KMCountBytesForCharacters(const void* text, TextEncoding encoding, std::uint32_t skip,
                                std::uint32_t characters, std::uint32_t* bytes);
OSErr KMCountCharactersForBytes(const void* text, TextEncoding encoding, std::uint32_t offset,
                                std::uint32_t bytes, std::uint32_t* characters);

OSErr KMConvertCharacterToBytes(std::uint32_t character, TextEncoding encoding, void* buffer,
                                std::uint32_t size, std::uint32_t* bytes);
OSErr KMConvertBytesToCharacter(const void* bytes, std::uint32_t length, TextEncoding encoding,
                                std::uint32_t* character);

// The same for UTF-8 alone.
OSErr KMCountUTF8BytesForCharacters(const void* text, std::uint32_t skip, std::uint32_t characters,
                                    std::uint32_t* bytes);
OSErr KMCountCharactersForUTF8Bytes(const void* text, std::uint32_t offset, std::uint32_t bytes,
                                    std::uint32_t* characters);
OSErr KMConvertUnicodeCharacterToUTF8Bytes(std::uint32_t character, void* buffer, std::uint32_t size,
                                           std::uint32_t* bytes);
OSErr KMConvertUTF8BytesToUnicodeCharacter(const void* bytes, std::uint32_t length, std::uint32_t* character);

// Looks for a byte-order mark and answers the format (2 UTF-8, 4 high byte first, 5 low byte first) and the
// text behind it. Without a mark it is UTF-8.
void KMIdentifyTextBufferFormat(const void* buffer, std::uint32_t length, std::uint32_t* format,
                                const void** text, std::uint32_t* textLength);

// Converts text into a new handle, which the caller disposes of.
OSErr KMTextConvertBufferToHandle(TextEncoding source, TextEncoding destination, const void* bytes,
                                  Size length, Handle* text);

// The encoding, the encoding on Windows and the script of a language; 0xFFFF, 0xFFFF and 32 for one that is
// not known. Any address may be NULL. The second form takes an ISO 639-2 code: 'eng '.
void KMGetTextEncodingFromLangCode(std::uint16_t language, std::uint32_t* encoding,
                                   std::uint32_t* windowsEncoding, std::int16_t* script);
OSErr KMGetTextEncodingFromISOLangCode(std::uint32_t language, std::uint32_t* encoding,
                                       std::uint32_t* windowsEncoding, std::int16_t* script);

// The codes in the name of a locale such as "de_CH": the language and the region as letters, the packed
// language code and the classic one. Any address may be NULL; paramErr, and nothing stored, for a language
// that is not known.
OSErr KMGetLanguageCodeInfoFromLocale(const char* locale, std::int32_t length, std::uint32_t* language,
                                      std::uint32_t* region, std::uint16_t* packed, std::uint16_t* classic);

}  // extern "C"
