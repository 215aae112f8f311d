/*
 * Splits URLs into server, path and file name, puts them together, and encodes or decodes their
 * characters. The splitting rests on finding "://": what follows up to the next slash is the
 * server, and a text without it counts as a path. Parsed parts point into the caller's URL and
 * have no zero byte of their own, whereas built texts are new pointers that the caller owns. File
 * names go through the path search, then decoding, then removal of anything that could lead to
 * another folder.
 */
#include <algorithm>
#include <string>

#include "host/errors.h"
#include "host/text.h"
#include "kinemo/error_numbers.h"
#include "streaming/toolkit/internet_texts.h"
#include "streaming/toolkit/texts.h"

namespace {

constexpr std::string_view schemeEnd = "://";

std::string_view viewOf(const char* text, std::int32_t length) {
  // Null or a length below one becomes an empty view, so callers need no checks of their own.
  return text && length > 0 ? std::string_view(text, static_cast<std::size_t>(length)) : std::string_view();
}

OSErr give(std::string_view text, Ptr* made) {
  return StringToCStringPtr(text.data(), static_cast<std::int32_t>(text.size()), made);
}

// A value of 0 does not tell "0" from a character that is no digit, hence the second test.
bool isHexDigit(char character) { return HexCharToValue(character) != 0 || character == '0'; }

// What may stand in a URL as it is: letters, digits and these.
bool isAcceptable(char character) {
  return IsAlphaChar(character) || (character >= '0' && character <= '9') ||
         (character && std::strchr("$&*+-./:;=?@_", character));
}

// The name in a URL's path, still encoded; false without one.
bool nameInPath(std::string_view url, std::string_view* name) {
  std::size_t start = url.find(schemeEnd);
  start = start == url.npos ? 0 : url.find('/', start + schemeEnd.size());
  if (start == url.npos || url.substr(start).size() <= 1) return false;
  std::string_view path = url.substr(start);
  if (url.starts_with('<') && path.ends_with('>')) path.remove_suffix(1);
  path = path.substr(0, path.find_first_of(";?\r\n"));
  *name = path.substr(path.rfind('/') + 1);
  return true;
}

}  // namespace

const char* INet_GetEndOfScheme(const char* url, std::int32_t length) {
  const std::size_t place = viewOf(url, length).find(schemeEnd);
  return place == std::string_view::npos ? nullptr : url + place + schemeEnd.size();
}

const char* INet_GetURLBody(const char* url, std::int32_t length) {
  const char* const server = INet_GetEndOfScheme(url, length);
  // With a scheme but no slash this is the end of the URL, an empty path. Without a scheme the
  // whole text is the path.
  return server ? std::find(server, url + length, '/') : url;
}

bool INet_ParseURLServer(const char* url, std::int32_t length, const char** host, std::int32_t* hostLength,
                         std::uint16_t* port, OSErr* portError) {
  const char* const start = INet_GetEndOfScheme(url, length);
  if (!start) return false;
  std::string_view server(start, static_cast<std::size_t>(INet_GetURLBody(url, length) - start));
  // Cutting off the query first keeps an "@" in it from being taken for the end of a password.
  server = server.substr(0, server.find_first_of("?#"));
  server.remove_prefix(server.rfind('@') + 1);
  // The colons of "[::1]" belong to the host.
  const std::size_t bracket = server.starts_with('[') ? server.find(']') : 0;
  // An opening bracket without a closing one leaves no port, and the rest is all host.
  const std::size_t colon = bracket == server.npos ? bracket : server.find(':', bracket);
  const std::string_view digits = colon == server.npos ? std::string_view() : server.substr(colon + 1);
  server = server.substr(0, colon);
  if (server.starts_with('[') && server.ends_with(']')) server = server.substr(1, server.size() - 2);
  if (host) *host = server.data();
  if (hostLength) *hostLength = static_cast<std::int32_t>(server.size());
  std::int32_t number = 0;
  LongStringToNum(digits.data(), static_cast<std::int32_t>(digits.size()), &number);
  if (port) *port = static_cast<std::uint16_t>(number);
  if (portError) *portError = noErr;
  return true;
}

OSErr INet_ConcatPartialURL(const char* base, const char* relative, std::uint32_t flags, Ptr* url) {
  if (!base || !relative) return paramErr;
  // A colon anywhere in the relative text makes it count as a full URL, which replaces the base.
  if (!*base || std::strchr(relative, ':')) return CStringToCStringPtr(relative, url);
  std::string whole = base;
  if (*relative == '/') {
    whole.resize(static_cast<std::size_t>(INet_GetURLBody(base, mystrlen(base)) - base));
  } else if (flags & 1) {
    if (!whole.ends_with('/')) whole += '/';
  } else {
    const std::size_t slash = whole.rfind('/');
    if (slash == whole.npos || slash == 0) return paramErr;
    whole.resize(slash + 1);
  }
  return give(whole + relative, url);
}

// The path is passed without its leading slash, which is added here. A user without a password
// still gets the colon, as in "user:@host". Null means that the new pointer could not be made.
Ptr INet_ConstructURL(const char* scheme, std::int32_t schemeLength, const char* user,
                      std::int32_t userLength, const char* password, std::int32_t passwordLength,
                      const char* host, std::int32_t hostLength, std::uint16_t port, const char* path,
                      std::int32_t pathLength) {
  std::string url(viewOf(scheme, schemeLength));
  url += schemeEnd;
  if (user && userLength > 0) {
    url += viewOf(user, userLength);
    url += ':';
    url += viewOf(password, passwordLength);
    url += '@';
  }
  url += viewOf(host, hostLength);
  if (port) url += ':' + std::to_string(port);
  url += '/';
  url += viewOf(path, pathLength);
  Ptr made = nullptr;
  give(url, &made);
  return made;
}

OSErr INet_GetURLFileName(const char* url, std::int32_t length, std::int32_t most, char* text, Ptr* made) {
  if (!text && !made) return paramErr;
  std::string name;
  std::string_view found;
  if (nameInPath(viewOf(url, length), &found)) {
    name = found;
    INet_DecodeReserveChars(name.data());
    // Decoding shortens the text, and a "%00" ends it early, so the string has to be cut at its
    // first zero byte.
    name.resize(std::strlen(name.c_str()));
  } else {
    const char* host = url;
    std::int32_t hostLength = length;
    // When there is no server, host and length keep their starting values and the whole URL serves
    // as the name.
    INet_ParseURLServer(url, length, &host, &hostLength, nullptr, nullptr);
    name = viewOf(host, hostLength);
  }
  name.erase(0, name.rfind('/') + 1);  // it may have been "%2F"
  // What is cut off may leave ".." behind.
  name.resize(std::strlen(name.c_str()));
  if (text) name.resize(std::min(name.size(), static_cast<std::size_t>(std::max(most, 0))));
  // This must come after the cut: "..a" with room for 2 becomes "..". The name may end up empty,
  // and that is no error.
  if (name == "." || name == "..") name.clear();
  if (!text) return give(name, made);
  MyStrnCpy(text, name.c_str(), most);
  return noErr;
}

OSErr INet_EncodeReserveChars(const char* text, std::int32_t length, std::uint32_t flags, Ptr* made) {
  if (!text || !made) return paramErr;
  *made = nullptr;
  const std::string_view whole = viewOf(text, length);
  std::size_t place = 0;
  if (flags & encodeKeepsServer) {
    place = whole.find("//");
    if (place == whole.npos) return unknownStreamData;
    place = whole.find('/', place + 2);
    // Without a slash behind the server everything is encoded from the start.
    if (place == whole.npos) place = 0;
  }
  std::string encoded(whole.substr(0, place));
  for (; place < whole.size(); ++place) {
    const char one = whole[place];
    // Both digits must lie inside the text. Once the "%" is kept, they pass as ordinary letters or
    // digits. Without the flag "%" becomes "%25".
    const bool isEncoded = flags & encodeKeepsEncoded && one == '%' && place + 2 < whole.size() &&
                           isHexDigit(whole[place + 1]) && isHexDigit(whole[place + 2]);
    if (isEncoded || isAcceptable(one) || (one == '#' && flags & encodeKeepsNumberSign)) {
      encoded += one;
    } else {
      char digits[2];
      BytesToHexChars(&one, 1, digits);
      encoded.append(1, '%').append(digits, 2);
    }
  }
  return give(encoded, made);
}

// Works in place, since the output never gets ahead of the input. It decodes once only: "%2541"
// becomes "%41".
void INet_DecodeReserveChars(char* text) {
  char* out = text;
  while (*text) {
    // The second digit is read only if the first is one, so a "%" at the end does not lead past
    // the zero byte.
    if (*text == '%' && isHexDigit(text[1]) && isHexDigit(text[2])) {
      *out++ = static_cast<char>(HexCharToValue(text[1]) * 16 + HexCharToValue(text[2]));
      text += 3;
    } else {
      *out++ = *text++;
    }
  }
  *out = 0;
}
