// Small services that streaming components share: identifiers, texts, and text that survives any transport.
#pragma once

#include "host/types.h"

extern "C" {

// Nothing needs to be started or ended: the library does that.
OSErr InitializeKMS();
OSErr TerminateKMS();

// Does nothing, and is there for components that were built to report what they do.
void kmsdebugf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A number that nobody else in this process has got; never 0.
std::uint32_t KMSGetLocalUniqueID();

// What an error means to the user, zero-terminated in at most `size` bytes. False when there is no text.
bool KMSGetErrorString(std::int32_t error, std::uint32_t size, char* text);

// The tag of the language of a region, such as "de-de", zero-terminated in a new handle; unknownStreamData
// when there is none. The other way a tag without its own region finds one of the same language, and 0 stands
// for none.
OSErr KMSRegionTagToLanguageTagString(std::int32_t region, Handle* tag);
OSErr KMSLanguageTagStringToRegionTag(const char* tag, std::int32_t* region);

// --- Base64, without line breaks. A handle that is answered is the caller's.

std::uint32_t KMSGetBase64MaxEncodeLength(std::uint32_t length);
std::uint32_t KMSGetBase64MaxDecodeLength(std::uint32_t length);
OSErr KMSBase64Encode(const void* bytes, std::uint32_t length, Handle* text);
// `size` is that of the buffer and becomes the length of what is in it. paramErr when it does not all fit.
OSErr KMSBase64EncodeToBuffer(const void* bytes, std::uint32_t length, char* text, std::uint32_t* size);
// What does not belong to the text, such as line breaks, is passed over.
OSErr KMSBase64Decode(const char* text, std::uint32_t length, Handle* bytes);
// Stops when the buffer is full; `length` becomes how much of the text was taken.
OSErr KMSBase64DecodeToBuffer(const char* text, std::uint32_t* length, void* bytes, std::uint32_t* size);

// --- Text of the system's script as UTF-8, and back. Characters have their Unicode numbers as bytes.
OSErr KMSConvertBufferToUTF8(const void* text, std::uint32_t length, Handle* utf8);
OSErr KMSConvertUTF8ToBuffer(const void* utf8, std::uint32_t length, Handle* text);
// Appends a UTF-16 unit; `pending`, 0 at first, keeps the first half of a pair.
OSErr KMSProcessRawDataIntoUTF8(std::uint32_t unit, Handle utf8, std::uint32_t* pending);

}  // extern "C"
