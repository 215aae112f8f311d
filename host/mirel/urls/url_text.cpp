/*
 * Splits URL text into its parts, joins them again, and resolves one text against another. The
 * constructor cuts from the outside inwards and text() puts the marks back, so taking a URL apart
 * and joining it loses nothing. resolvedAgainst fills in from the base what the text leaves out,
 * and withoutDots then follows "." and "..". The encoding functions work byte by byte, which makes
 * them fit for names that are no UTF-8.
 */
#include "host/mirel/urls/url_text.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::string_view hexDigits = "0123456789ABCDEF";

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

int hexValue(char c) {
  if (isDigit(c)) return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

// The byte that "%" and two digits at this place stand for, or -1.
int escapedByte(std::string_view text, std::size_t at) {
  // The length is checked before the digits are read, so a "%" near the end of the text gives -1.
  if (text[at] != '%' || text.size() - at < 3) return -1;
  const int high = hexValue(text[at + 1]), low = hexValue(text[at + 2]);
  return high < 0 || low < 0 ? -1 : high << 4 | low;
}

std::string encode(std::string_view text, std::string_view unchanged) {
  std::string encoded;
  for (const char c : text) {
    // Letters are the ASCII ones only, so each byte of a longer UTF-8 character is escaped: "é"
    // becomes "%C3%A9".
    if (isLetter(c) || isDigit(c) || unchanged.find(c) != unchanged.npos) {
      encoded += c;
    } else {
      // A plain char may be negative, and the shift would then give an index outside hexDigits.
      const auto byte = static_cast<unsigned char>(c);
      encoded += {'%', hexDigits[byte >> 4], hexDigits[byte & 15]};
    }
  }
  return encoded;
}

// The length of the scheme at the front of the text; 0 when there is none.
std::size_t schemeLength(std::string_view text) {
  if (text.empty() || !isLetter(text[0])) return 0;
  std::size_t end = 1;
  while (end < text.size() && (isLetter(text[end]) || isDigit(text[end]) || text[end] == '+' ||
                               text[end] == '-' || text[end] == '.')) {
    ++end;
  }
  // Only a colon makes it a scheme: "http:" gives 4, while "a/b:c" stops at "/" and gives 0.
  return end < text.size() && text[end] == ':' ? end : 0;
}

// Takes away the part behind the first such mark and answers it.
std::optional<std::string> cutAt(std::string_view& text, char mark) {
  const std::size_t at = text.find(mark);
  if (at == text.npos) return std::nullopt;
  std::string part(text.substr(at + 1));
  text = text.substr(0, at);
  return part;
}

// Follows the names "." and "..". None leads above the root.
std::string withoutDots(std::string_view path) {
  const bool rooted = path.starts_with('/');
  if (rooted) path.remove_prefix(1);
  std::vector<std::string_view> names;
  while (true) {
    const std::size_t end = path.find('/');
    const bool last = end == path.npos;
    const std::string_view name = path.substr(0, end);
    const bool dots = name == "." || name == "..";
    // With no name left to take away, ".." is simply dropped.
    if (name == ".." && !names.empty()) names.pop_back();
    if (!dots) names.push_back(name);
    if (last) {
      // A closing "." or ".." leads to a folder, so an empty name is added to end the result with
      // "/": "/a/b/.." becomes "/a/".
      if (dots) names.push_back("");
      break;
    }
    path.remove_prefix(end + 1);
  }
  std::string result;
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (i > 0 || rooted) result += '/';
    result += names[i];
  }
  return result;
}

}  // namespace

UrlText::UrlText(std::string_view text) {
  // The order matters. A "?" behind "#" belongs to the fragment, and a ":" or "/" in either part
  // must not be taken for the end of a scheme or host.
  fragment = cutAt(text, '#');
  query = cutAt(text, '?');
  if (const std::size_t length = schemeLength(text)) {
    scheme = text.substr(0, length);
    text.remove_prefix(length + 1);
  }
  if (text.starts_with("//")) {
    text.remove_prefix(2);
    const std::size_t end = std::min(text.find('/'), text.size());
    authority = text.substr(0, end);
    text.remove_prefix(end);
  }
  path = text;
}

std::string UrlText::text() const {
  std::string text;
  if (scheme) text += *scheme + ":";
  if (authority) text += "//" + *authority;
  text += path;
  // The test is for presence, not for content: "a?" has an empty query and keeps its "?".
  if (query) text += "?" + *query;
  if (fragment) text += "#" + *fragment;
  return text;
}

void UrlText::endAtPath() {
  query.reset();
  fragment.reset();
}

UrlText UrlText::resolvedAgainst(const UrlText& base) const {
  UrlText result = *this;
  if (scheme) return result;
  result.scheme = base.scheme;
  if (authority) return result;
  result.authority = base.authority;
  if (path.empty()) {
    result.path = base.path;
    if (!query) result.query = base.query;
    return result;
  }
  if (!path.starts_with('/')) {
    const std::size_t folderEnd = base.path.rfind('/') + 1;  // 0 when there is no "/"
    const std::string folder = base.path.empty() && base.authority ? "/" : base.path.substr(0, folderEnd);
    result.path = folder + path;
  }
  result.path = withoutDots(result.path);
  return result;
}

std::optional<std::string> UrlText::host() const {
  if (!authority) return std::nullopt;
  std::string_view host = *authority;
  // Takes the last "@", so one within the user's part doesn't end it early.
  if (const std::size_t at = host.rfind('@'); at != host.npos) host.remove_prefix(at + 1);
  // An address in brackets has colons of its own, so the port is looked for behind the "]":
  // "[::1]:80" gives "[::1]". If the bracket never closes, the text is left whole.
  const std::size_t addressEnd = host.starts_with('[') ? host.find(']') : 0;
  if (addressEnd != host.npos) host = host.substr(0, host.find(':', addressEnd));
  if (host.empty()) return std::nullopt;
  return std::string(host);
}

bool UrlText::isFile() const {
  constexpr std::string_view file = "file";
  if (!scheme || scheme->size() != file.size()) return false;
  for (std::size_t i = 0; i < file.size(); ++i) {
    // Setting bit 0x20 makes capitals small, so "FILE" counts too.
    if (((*scheme)[i] | 0x20) != file[i]) return false;
  }
  return true;
}

bool isUrlText(std::string_view text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    // As unsigned values the bytes of longer UTF-8 characters are 0x80 and up and pass the test
    // for control characters.
    const auto c = static_cast<unsigned char>(text[i]);
    if (c <= ' ' || c == 0x7F) return false;
    if (std::string_view("\"<>\\^{|}`").find(text[i]) != std::string_view::npos) return false;
    if (c == '%' && escapedByte(text, i) < 0) return false;
  }
  return true;
}

// A colon is encoded too, or the first name of a relative text could pass for a scheme.
std::string encodeName(std::string_view name) { return encode(name, "-._~!$&'()*+,=@"); }
// "%" isn't among the unchanged ones, so "100%" is written "100%25" and decodePath gives back the
// same name.
std::string encodePath(std::string_view path) { return encode(path, "-._~!$&'()*+,=@/"); }

std::string decodePath(std::string_view path) {
  std::string decoded;
  for (std::size_t i = 0; i < path.size(); ++i) {
    const int byte = escapedByte(path, i);
    // A "%" without two digits stays as it is. Decoded bytes aren't looked at again, so "%2541"
    // gives "%41" and not "A".
    decoded += byte < 0 ? path[i] : static_cast<char>(byte);
    if (byte >= 0) i += 2;
  }
  return decoded;
}
