// Messages in the manner of HTTP, URLs, and Internet addresses. Texts are counted unless they are said to be
// C texts; names of fields and parameters are found whatever their case.
#pragma once

#include "streaming/toolkit/buffers.h"

// --- Writing messages

// Appends "name: value" and a line end. paramErr also for a name or value with a line end in it, which would
// smuggle in another header.
[[nodiscard]] OSErr INet_ConcatHeader(KMSStringBuffer* buffer, const char* name, const char* value);
[[nodiscard]] OSErr INet_ConcatUserAgent(KMSStringBuffer* buffer, const char* value);
// The pointer holds a C text of this length and grows with it.
[[nodiscard]] OSErr CatCharToPtr(Ptr* text, std::int32_t* length, char character);

// --- Reading messages. NULL or false when something is not there.

// What the field says, with the lines that continue it. The length may be NULL.
const char* INet_FindFieldBody(const char* data, std::int32_t length, const char* name,
                               std::int32_t* bodyLength);
const char* INet_FindField(const char* data, std::int32_t length, const char* name,
                           std::int32_t* fieldLength);
[[nodiscard]] OSErr INet_GetFieldBody(const char* data, std::int32_t length, const char* name, Ptr* made);
bool INet_GetContentLengthFromHeader(const char* data, std::int32_t length, std::uint32_t* contentLength);

inline constexpr std::uint32_t lineEndMayBeReturn = 1;  // or a zero byte
const char* INet_FindLineEnd(const char* data, std::int32_t length, std::uint32_t flags);

struct ResponseLineParams {
  const char* line;
  std::int32_t lineLength;  // with its end
  std::uint32_t status;
  const char* reason;         // NULL without one
  std::int32_t reasonLength;  // without the line's end
};
struct ResponseParams {
  const char* message;
  std::int32_t headerLength;  // up to the body
  ResponseLineParams line;
  const char* fields;
  std::int32_t fieldsLength;  // up to the body
};
bool INet_FindResponseLineParams(const char* data, std::int32_t length, std::uint32_t flags,
                                 ResponseLineParams* params);
const char* INet_FindMessageBodyStart(const char* data, std::int32_t length);
bool INet_GetResponseParams(const char* data, std::int32_t length, std::uint32_t flags,
                            ResponseParams* params);

// The value behind "name=", or without a name the first word. Blanks, line ends and , ; ! separate.
bool INet_GetArbitraryParamBody(const char* text, std::int32_t length, const char* name, const char** start,
                                std::int32_t* valueLength);
// Up to the next comma or else the next "!" of a C text.
bool INet_GetSection(const char* text, const char** start, std::int32_t* length);

// --- URLs

const char* INet_GetEndOfScheme(const char* url, std::int32_t length);  // behind "://", or NULL
const char* INet_GetURLBody(const char* url, std::int32_t length);      // where the path begins
// The host stands behind a user's name and password, which are left out. Every address may be NULL.
bool INet_ParseURLServer(const char* url, std::int32_t length, const char** host, std::int32_t* hostLength,
                         std::uint16_t* port, OSErr* portError);
// C texts. 1: the base is a folder even without a "/" at its end.
[[nodiscard]] OSErr INet_ConcatPartialURL(const char* base, const char* relative, std::uint32_t flags,
                                          Ptr* url);
Ptr INet_ConstructURL(const char* scheme, std::int32_t schemeLength, const char* user,
                      std::int32_t userLength, const char* password, std::int32_t passwordLength,
                      const char* host, std::int32_t hostLength, std::uint16_t port, const char* path,
                      std::int32_t pathLength);
// A name that is safe in a folder: never a path and never "..". Into `text`, which has room for a zero byte
// besides, or else into a new pointer.
[[nodiscard]] OSErr INet_GetURLFileName(const char* url, std::int32_t length, std::int32_t most, char* text,
                                        Ptr* made);

enum EncodeFlags : std::uint32_t {
  encodeKeepsServer = 0x2,
  encodeKeepsNumberSign = 0x4,
  encodeKeepsEncoded = 0x10000  // "%20" stays as it is
};
[[nodiscard]] OSErr INet_EncodeReserveChars(const char* text, std::int32_t length, std::uint32_t flags,
                                            Ptr* made);
void INet_DecodeReserveChars(char* text);

// --- Addresses

bool INet_AddressStringToNum(const char* text, std::int32_t length, std::uint32_t* number);
void INet_NumToAddressString(std::uint32_t number, std::uint16_t port, char* text);

// How streaming plug-ins name a peer. What is reserved here is theirs.
struct KMSNetAddress {
  OSType transport;  // 'udp ' or 'tcp '
  std::uint8_t reserved[60];
  std::uint8_t kind;  // 4
  std::uint8_t reservedToo[3];
  std::uint32_t address;  // 0 when only the name is known
  std::uint8_t reservedAsWell[12];
  std::uint16_t nameLength;
  char name[2];  // and more
};
static_assert(offsetof(KMSNetAddress, kind) == 64 && offsetof(KMSNetAddress, address) == 68 &&
              offsetof(KMSNetAddress, nameLength) == 84 && offsetof(KMSNetAddress, name) == 86);
bool INet_IsMulticastNetAddress(const KMSNetAddress* address);
