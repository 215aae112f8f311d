// Text in movies, inside the library. The calls with `_priv` are described in kinemo/text.h.
#pragma once

#include "kinemo/text.h"

[[nodiscard]] OSErr ITextGetString_priv(KMAtomContainer container, KMAtom parent, std::int16_t region,
                                        std::int16_t* found, Str255 text);
[[nodiscard]] OSErr ITextAddString_priv(KMAtomContainer container, KMAtom parent, std::int16_t region,
                                        ConstStr255Param text);
[[nodiscard]] OSErr ITextRemoveString_priv(KMAtomContainer container, KMAtom parent, std::int16_t region,
                                           std::uint32_t flags);

// --- Encodings

// The encoding of a text whose encoding is not known, or does not matter.
inline constexpr TextEncoding unknownEncoding = 0xFFFFFFFF;
TextEncoding GetDefaultNativeEncoding();

Size ReEncodeTextBuff(const void* from, void* to, Size length, Size room, TextEncoding source,
                      TextEncoding destination);
Size ReEncodeTextBuffToNative(const void* from, void* to, Size length, Size room, TextEncoding source);
Size ReEncodeTextBuffFromNative(const void* from, void* to, Size length, Size room, TextEncoding destination);
Size KMReEncodeTextBuff_priv(const void* from, void* to, Size length, Size room, TextEncoding source,
                             TextEncoding destination);

[[nodiscard]] OSErr ReEncodeTextHandle(Handle text, TextEncoding source, TextEncoding destination);
[[nodiscard]] OSErr ReEncodeTextHandleToNative(Handle text, TextEncoding source);
[[nodiscard]] OSErr ReEncodeTextHandleFromNative(Handle text, TextEncoding destination);
[[nodiscard]] OSErr KMReEncodeTextHandle_priv(Handle text, TextEncoding source, TextEncoding destination);
[[nodiscard]] OSErr KMReEncodeTextHandleToNative_priv(Handle text, TextEncoding source);
[[nodiscard]] OSErr KMReEncodeTextHandleFromNative_priv(Handle text, TextEncoding destination);

// By the host's converter, to any encoding.
[[nodiscard]] OSErr KMReEncodeTextHandleUsingMR(Handle text, TextEncoding source, TextEncoding destination);
[[nodiscard]] OSErr ReEncodeTextHandleToNativeUsingMR(Handle text, TextEncoding source);
[[nodiscard]] OSErr KMReEncodeTextHandleToNativeUsingMR_priv(Handle text, TextEncoding source);

// --- Line ends

// CR LF, LF CR and the other one of the two become CR, or with Unix LF. paramErr for NULL.
[[nodiscard]] OSErr ConvertLFandCRtoHalden(Handle text);
[[nodiscard]] OSErr ConvertLineFeeds(Handle text);
[[nodiscard]] OSErr ConvertLFandCRtoUnix(Handle text);
// CR, and the encoding of Windows as far as there is a table for it.
[[nodiscard]] OSErr ConvertLFandCRtoWin(Handle text);
[[nodiscard]] OSErr KMConvertLineFeeds_priv(Handle text);
[[nodiscard]] OSErr KMTextToNativeText_priv(Handle text, TextEncoding source, std::uint32_t flags);

// --- Links. Texts that are answered end in a zero and are for free().

[[nodiscard]] OSErr KMParseTextHREF_priv(const char* text, std::int32_t length, KMAtomContainer parameters,
                                         KMAtomContainer* result);

// Writes a link: the text alone, or A<text>T<target>E<embed> as far as there are these parts. A target and an
// embed text may be NULL or empty.
[[nodiscard]] OSErr FormatHREF(const char* text, Size length, bool hasA, const char* target,
                               Size targetLength, const char* embed, Size embedLength, char** link,
                               Size* linkLength);

// A copy of the bytes with a zero behind them and room for more.
[[nodiscard]] OSErr DupString(const void* bytes, Size length, Size extraRoom, char** copy);
