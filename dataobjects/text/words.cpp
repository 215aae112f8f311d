// Text to Booleans, four-character codes and words.
#include <algorithm>
#include <cstring>

#include "dataobjects/text/chars.h"
#include "dataobjects/text/parsers.h"
#include "kinemo/errors.h"

// "TRUE" must be there in full, while any beginning of "FALSE" will do, so "f" is false but "t" is
// an error. Characters behind the word are ignored. The caller's length loses the leading white
// space but not the word, and on an error the result is left unwritten.
OSErr CharBuff2Boolean(bool* out, const char* text, std::uint32_t* length) {
  const char* const at = SkipCharBuffWhite(text, length);
  const auto beginsWith = [&](const char* word, std::uint32_t count) {
    return std::equal(at, at + count, word, [](char a, char b) { return upperCase(a) == b; });
  };
  if (*length >= 4 && beginsWith("TRUE", 4)) {
    *out = true;
  } else if (*length > 0 && beginsWith("FALSE", std::min(*length, 5u))) {
    *out = false;
  } else {
    return unsupportedConversion;
  }
  return noErr;
}

static OSErr toBoolean(bool* out, const Chars& from) {
  // CharBuff2Boolean changes the length it is given, so it gets a copy.
  std::uint32_t length = from.length;
  return CharBuff2Boolean(out, from.text, &length);
}
OSErr CString2Boolean(bool* out, const char* text) { return toBoolean(out, text); }
OSErr PString2Boolean(bool* out, ConstStr255Param text) { return toBoolean(out, text); }
OSErr TextHandle2Boolean(bool* out, Handle text) { return toBoolean(out, text); }

bool CharBuff2OSType(OSType* out, const char* text, std::uint32_t length, const char** end) {
  const auto isQuote = [](char c) { return c == '\'' || c == '"'; };
  *out = 0;
  if (length < 4) return false;
  const char* at = text;
  const char* const last = text + length;
  const bool isQuoted = isQuote(*at);
  if (isQuoted) ++at;
  if (last - at < 4) return false;
  Big<OSType> code;
  std::memcpy(&code, at, sizeof code);
  *out = code;
  at += sizeof code;
  // A quoted code needs six characters, quotes included. The closing quote may be of the other
  // kind, but without one the answer is false, although the code has already been stored.
  if (isQuoted && (at == last || !isQuote(*at++))) return false;
  if (end) *end = at;
  return true;
}

static bool toOSType(OSType* out, const Chars& from, const char** end) {
  return CharBuff2OSType(out, from.text, from.length, end);
}
bool CString2OSType(OSType* out, const char* text, const char** end) { return toOSType(out, text, end); }
bool PString2OSType(OSType* out, ConstStr255Param text, const char** end) { return toOSType(out, text, end); }
bool TextHandle2OSType(OSType* out, Handle text, const char** end) { return toOSType(out, text, end); }

void CopyNextWord(char* out, const char* text, const char** end, bool* isQuoted) {
  const char* at = SkipWhite(text);
  *isQuoted = *at == '"';
  if (*isQuoted) {
    // A quoted word may hold blanks and punctuation, and ends with the text if no second quote
    // comes. The room in out is not checked in either branch.
    for (++at; *at && *at != '"';) *out++ = *at++;
    if (*at) ++at;
  } else {
    // An unquoted word ends at the first character that is neither an ASCII letter nor a digit.
    // For "-5" it is empty and end stays at the minus sign, so a caller that loops must step on
    // itself.
    const auto isLetter = [](char c) { return upperCase(c) >= 'A' && upperCase(c) <= 'Z'; };
    while (isDigit(*at) || isLetter(*at)) *out++ = *at++;
  }
  *out = 0;
  if (end) *end = at;
}
