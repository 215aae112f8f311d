// Text in movies: strings for several regions, other encodings, line ends, and links.
//
// Encodings are the host's numbers (host/text.h); 0 is Halden Roman, the native one. Calls that change a text
// handle in place answer paramErr for NULL and for a handle without a block.
#pragma once

#include "kinemo/atoms.h"

extern "C" {

// --- Strings by region code: atoms of type 'text' under a parent atom, with the region code + 1 as their ID.

// Without a string for the region, that of region 0 or else of region -1; -1 when there is none of them.
// `found`, the region that it is for, and `text` may be NULL. Of a longer text it receives the first 255
// bytes.
OSErr ITextGetString(KMAtomContainer container, KMAtom parent, std::int16_t region, std::int16_t* found,
                     Str255 text);
// Adds the region's string or replaces it.
OSErr ITextAddString(KMAtomContainer container, KMAtom parent, std::int16_t region, ConstStr255Param text);
// The flags are not used. Always 0.
OSErr ITextRemoveString(KMAtomContainer container, KMAtom parent, std::int16_t region, std::uint32_t flags);

// --- Encodings

// Translates text by the library's own tables ('kmet' resources); without one for the two encodings the text
// stays as it is. Answers the length that the whole translated text has, even when `to` has less room; `to`
// NULL only measures, and it may be `from` itself.
Size KMReEncodeTextBuff(const void* from, void* to, Size length, Size room, TextEncoding source,
                        TextEncoding destination);
// The same for a whole handle. Text that cannot grow stays as it was.
OSErr KMReEncodeTextHandle(Handle text, TextEncoding source, TextEncoding destination);
OSErr KMReEncodeTextHandleToNative(Handle text, TextEncoding source);
OSErr KMReEncodeTextHandleFromNative(Handle text, TextEncoding destination);
// By the host's converter, which knows all encodings. paramErr, and the text as it was, when it is no text in
// the source encoding or has a character that the native one lacks.
OSErr KMReEncodeTextHandleToNativeUsingMR(Handle text, TextEncoding source);

// --- Line ends: CR LF, LF CR and LF become CR.

OSErr KMConvertLineFeeds(Handle text);
// Line ends, then the encoding, unless that is -1. The flags are not used.
OSErr KMTextToNativeText(Handle text, TextEncoding source, std::uint32_t flags);

// --- Links

// Takes a link in a text sample apart: A<url>T<target>M<>E<embed>, or <#chapter> in place of a part.
//
// Parameters, atoms with ID 1 in a container that may be NULL:
//   'text'  the link, zero-terminated, when `text` is NULL
//   'altd'  not 0: the form <url>:<target>, with the delimiter from 'delm'
//   'burl'  the URL that a relative one begins at
//   'clik'  where the mouse was, 16 bits v and 16 bits h; M adds it to the URL as ?h,v
//   'rhrf'  not 0: answer 'href' too
// Results, atoms with ID 1 in the container at `result`, which is made when it is NULL. Only parts that the
// link has are there, but always the last two:
//   'url ' 'targ' 'chap' 'mbed'  zero-terminated
//   'href'                       the link written anew
//   'auto' 'smap'                a byte, 1 when the link began with A or has an M
OSErr KMParseTextHREF(const char* text, std::int32_t length, KMAtomContainer parameters,
                      KMAtomContainer* result);

}  // extern "C"
