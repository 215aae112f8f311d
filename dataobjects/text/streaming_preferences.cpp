/*
 * Writes three kinds of network settings as lines of text and reads them back. One `print` per
 * kind holds the format and takes the destination as a callable, which a macro supplies. For
 * reading, each form of text ends up in one CharBuff2 routine per kind. That routine hands a
 * position `at` from one line reader to the next and stops at the first failure, so formats and
 * readers must agree on the order of the lines.
 */
#include "dataobjects/text/streaming_preferences.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "dataobjects/text/chars.h"
#include "dataobjects/text/format.h"
#include "dataobjects/text/parsers.h"
#include "host/handle_contents.h"
#include "host/memory.h"

// ---- Printing

static constexpr std::int32_t cStringRoom = 1024;

// The low two bits choose the text, bit 0 for "Active" and bit 1 for "UseSystemPref"; higher bits
// are dropped. Flags of 0 give an empty line, which readFlagsLine accepts.
static const char* flagsText(std::uint32_t flags) {
  constexpr const char* texts[] = {"", "Active", "UseSystemPref", "Active+UseSystemPref"};
  return texts[flags & 3];
}

template <typename Print>
static std::int32_t print(const KMSProxyPref& pref, Print to) {
  // The plus turns a Big field into a plain number; without it the `auto` parameters of the
  // callables would take on the wrapper's own type.
  return to("%s\r%ld\r%ld\r%P", flagsText(pref.flags), +pref.port, +pref.seed, pref.serverName);
}

template <typename Print>
static std::int32_t print(const KMSTransportPref& pref, Print to) {
  return to("%O\r%ld\r%s\r%ld", +pref.protocol, +pref.port, flagsText(pref.flags), +pref.seed);
}

template <typename Print>
static std::int32_t print(Handle pref, Print to) {
  // The handle may come from a file, and end too early.
  const std::string bytes(bytesIn(pref));
  KMSNoProxyPref head;
  std::memcpy(&head, bytes.data(), std::min(bytes.size(), sizeof head));
  // The domains follow the head directly. c_str() ends them with a zero even if the handle has
  // none, and a handle no longer than the head prints an empty list.
  const char* const domains = bytes.size() > sizeof head ? bytes.c_str() + sizeof head : "";
  return to("%s\r%ld\r%s", head.flags & kmsNoProxyPrefUseSystem ? "UseSystemPref" : "", +head.seed, domains);
}

#define PRINTERS(Name, Type)                                                                         \
  std::int32_t Name##2TextHandle(Handle text, Type pref) {                                           \
    return print(pref, [&](auto... format) { return texthandleprintf(text, format...); });           \
  }                                                                                                  \
  std::int32_t Name##2CharBuff(char* text, std::int32_t room, Type pref) {                           \
    return print(pref, [&](auto... format) { return charbuffprintf(text, room, format...); });       \
  }                                                                                                  \
  std::int32_t Name##2PString(unsigned char* text, Type pref) {                                      \
    return print(pref, [&](auto... format) { return pstringprintf(text, format...); });              \
  }                                                                                                  \
  std::int32_t Name##2CString(char* text, Type pref) {                                               \
    return print(pref, [&](auto... format) { return cstringprintf(text, cStringRoom, format...); }); \
  }
PRINTERS(KMSProxyPref, const KMSProxyPref&)
PRINTERS(KMSTransportPref, const KMSTransportPref&)
PRINTERS(KMSNoProxyPref, Handle)
#undef PRINTERS

// ---- Reading. Each of these moves `at` behind the line end and tells whether the line was right.

static bool readLineEnd(const char*& at, const char* end) {
  while (at < end && isBlank(*at)) ++at;
  return at < end && *at++ == '\r';
}

// CharBuff2Long answers 0 for a missing number too, so success is told by whether `at` has moved.
static bool readWhole(const char*& at, const char* end, std::int32_t* number) {
  const char* const begin = at;
  *number = CharBuff2Long(at, static_cast<std::uint32_t>(end - at), &at);
  return at != begin;
}

static bool readNumberLine(const char*& at, const char* end, Big<std::int32_t>* field) {
  std::int32_t number = 0;
  if (!readWhole(at, end, &number)) return false;
  *field = number;
  return readLineEnd(at, end);
}

static bool readFlagsLine(const char*& at, const char* end, Big<std::uint32_t>* field) {
  static constexpr const char* keywords[] = {"active", "usesystempref", nullptr};
  *field = 0;
  std::int32_t number = 0;
  // An empty line stands for no flags and has to be caught before a number or a keyword is
  // demanded.
  if (at < end && *at == '\r') return readLineEnd(at, end);
  if (readWhole(at, end, &number)) {
    *field = static_cast<std::uint32_t>(number);
    return readLineEnd(at, end);
  }
  // The number found by StringLookup becomes a bit, so `keywords` must keep the order of the bits
  // in flagsText: bits 0 and 1 make 3 for both words.
  for (int words = 0; words < 2; ++words) {
    std::int32_t flag = 0;
    if (at == end || !StringLookup(&flag, at, static_cast<std::uint32_t>(end - at), keywords, &at))
      return false;
    *field |= 1u << flag;
    at = std::find_if_not(at, end, isBlank);
    // A plus demands a second word, so a text ending behind it fails. Behind the second word only
    // the line end is accepted.
    if (words == 1 || at == end || *at != '+') break;
    at = std::find_if_not(at + 1, end, isBlank);
  }
  return readLineEnd(at, end);
}

bool CharBuff2KMSProxyPref(KMSProxyPref* pref, const char* text, std::uint32_t length, const char** end) {
  const char *const last = text + length, *at = std::find_if_not(text, last, isBlank);
  const bool isRead = readFlagsLine(at, last, &pref->flags) && readNumberLine(at, last, &pref->port) &&
                      readNumberLine(at, last, &pref->seed);
  if (isRead) {
    // Everything behind the seed's line is the name, cut at the 255 characters a length byte can
    // state. With 300 left, `end` comes to lie 45 before the end of the text.
    pref->serverName[0] = static_cast<unsigned char>(std::min<std::ptrdiff_t>(last - at, 255));
    std::memcpy(pref->serverName + 1, at, pref->serverName[0]);
    at += pref->serverName[0];
  }
  if (end) *end = at;
  return isRead;
}

// The seed may be missing.
static bool readLastNumber(const char*& at, const char* end, Big<std::int32_t>* field) {
  std::int32_t number = 0;
  *field = 0;
  // This is the last line, so the text may stop here, also at a zero byte within the length, and
  // no line end is asked for.
  if (at == end || *at == 0) return true;
  const bool isRead = readWhole(at, end, &number);
  *field = number;
  return isRead;
}

bool CharBuff2KMSTransportPref(KMSTransportPref* pref, const char* text, std::uint32_t length,
                               const char** end) {
  const char *const last = text + length, *at = std::find_if_not(text, last, isBlank);
  OSType protocol = 0;
  const bool hasProtocol = CharBuff2OSType(&protocol, at, static_cast<std::uint32_t>(last - at), &at);
  pref->protocol = protocol;
  const bool isRead = hasProtocol && readLineEnd(at, last) && readNumberLine(at, last, &pref->port) &&
                      readFlagsLine(at, last, &pref->flags) && readLastNumber(at, last, &pref->seed);
  if (end) *end = at;
  return isRead;
}

// The list of domains has one on each line.
static OSErr storeNoProxyPref(Handle handle, const KMSNoProxyPref& pref, std::string domains) {
  while (domains.ends_with('\0')) domains.pop_back();
  // Lines become a list with commas and line feeds vanish, so "one\r\ntwo" is stored as "one,two".
  // Trailing zeros went first because exactly one is added below.
  std::replace(domains.begin(), domains.end(), '\r', ',');
  std::erase(domains, '\n');
  // The head replaces what the handle held and the domains are appended, so this order gives the
  // layout that `print` expects.
  const OSErr error = QRMemPtrToXHand(&pref, handle, sizeof pref);
  if (error != noErr) return error;
  return QRMemPtrAndHand(domains.c_str(), handle, static_cast<Size>(domains.size() + 1));
}

bool CharBuff2KMSNoProxyPref(Handle handle, const char* text, std::uint32_t length, const char** end) {
  const char *const last = text + length, *at = std::find_if_not(text, last, isBlank);
  KMSNoProxyPref pref;
  if (at < last) {
    constexpr std::string_view keyword = "usesystempref";
    const char* const word = at;
    kmstrncasecmp(word, keyword.data(), static_cast<std::uint32_t>(last - at), &at);
    if (at - word == static_cast<std::ptrdiff_t>(keyword.size())) pref.flags = kmsNoProxyPrefUseSystem;
  }
  // The handle is filled last, once both lines were right. It takes the whole rest of the text,
  // and therefore `last` is the place reported after a success.
  const bool isRead = readLineEnd(at, last) && readNumberLine(at, last, &pref.seed) &&
                      storeNoProxyPref(handle, pref, {at, last}) == noErr;
  // A failure also discards what the handle held before the call.
  if (!isRead) QRMemSetHandleSize(handle, 0);
  if (end) *end = isRead ? last : at;
  return isRead;
}

// Each form of text converts to a temporary Chars in the call, which lasts until the reading is
// done.
#define PARSERS(Name, Type)                                                                                \
  static bool to##Name(Type pref, const Chars& from, const char** end) {                                   \
    return CharBuff2##Name(pref, from.text, from.length, end);                                             \
  }                                                                                                        \
  bool CString2##Name(Type pref, const char* text, const char** end) { return to##Name(pref, text, end); } \
  bool PString2##Name(Type pref, ConstStr255Param text, const char** end) {                                \
    return to##Name(pref, text, end);                                                                      \
  }                                                                                                        \
  bool TextHandle2##Name(Type pref, Handle text, const char** end) { return to##Name(pref, text, end); }
PARSERS(KMSProxyPref, KMSProxyPref*)
PARSERS(KMSTransportPref, KMSTransportPref*)
PARSERS(KMSNoProxyPref, Handle)
