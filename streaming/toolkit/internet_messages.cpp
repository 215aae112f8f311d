/*
 * Builds header lines and takes apart messages in the manner of HTTP. The readers copy nothing
 * except where a new pointer is asked for: they return places inside the caller's data with
 * lengths, so the data must outlive the results. Field lookups share one search that also takes in
 * continued lines. The response parser first finds where the body starts, then reads the first
 * line, and takes what lies between as the fields.
 */
#include <algorithm>
#include <string>

#include "host/errors.h"
#include "host/text.h"
#include "streaming/toolkit/internet_texts.h"
#include "streaming/toolkit/texts.h"

namespace {

// strchr also finds the terminating zero, so a zero byte has to be ruled out first.
bool isSeparator(char character) { return character && std::strchr(" \f\v\t\r\n,;!", character); }
bool hasLineEnd(const char* text) { return text && std::any_of(text, text + std::strlen(text), isLineEnd); }

// The line that begins with "name: ".
const char* findField(const char* data, std::int32_t length, const char* name, const char** body,
                      const char** end) {
  // The colon and the blank are part of what is compared, so "Name:value" without the blank is not
  // found.
  std::string start(name, strnlen(name, 255));
  start += ": ";
  const char* const behind = data + std::max(length, 0);
  for (const char *line = data, *lineEnd = nullptr; (line = GetNextLine(line, behind, 0, &lineEnd));
       line = lineEnd) {
    const auto prefix = static_cast<std::int32_t>(start.size());
    if (!StartsWith(line, static_cast<std::int32_t>(lineEnd - line), start.c_str(), prefix)) continue;
    *body = line + prefix;
    *end = lineEnd;
    for (;;) {  // a line that begins with a blank goes on with this one
      // The line end is stepped over as "\r\n", "\r" or "\n". The line ends between continued
      // lines stay in the body: "A: x\r\n y" has the body "x\r\n y".
      const char* next = *end;
      if (next < behind && *next == '\r') ++next;
      if (next < behind && *next == '\n') ++next;
      if (next == *end || next >= behind || *next != ' ') return line;
      *end = std::find_if(next, behind, [](char one) { return !one || isLineEnd(one); });
    }
  }
  return nullptr;
}

void tell(std::int32_t* length, const char* start, const char* end) {
  if (length) *length = static_cast<std::int32_t>(end - start);
}

}  // namespace

// A null value gives an empty one, "name: " and the line end. The line is put together first so
// that the buffer gets it in one append.
OSErr INet_ConcatHeader(KMSStringBuffer* buffer, const char* name, const char* value) {
  if (!buffer || !name || hasLineEnd(name) || hasLineEnd(value)) return paramErr;
  std::string header = name;
  header += ": ";
  if (value) header += value;
  header += "\r\n";
  return KMSStringBufferConcatenateString(buffer, header.data(), static_cast<std::uint32_t>(header.size()));
}

OSErr INet_ConcatUserAgent(KMSStringBuffer* buffer, const char* value) {
  return INet_ConcatHeader(buffer, "User-Agent", value);
}

OSErr CatCharToPtr(Ptr* text, std::int32_t* length, char character) {
  // Room for the new character and the zero byte: with a length of 3, five bytes. If growing
  // fails, text and length are unchanged.
  if (GetPtrSize(*text) < *length + 2) {
    SetPtrSize(*text, *length + 2);
    if (const OSErr error = MemError()) return error;
  }
  (*text)[(*length)++] = character;
  (*text)[*length] = 0;
  return noErr;
}

const char* INet_FindFieldBody(const char* data, std::int32_t length, const char* name,
                               std::int32_t* bodyLength) {
  const char *body = nullptr, *end = nullptr;
  if (!findField(data, length, name, &body, &end)) return nullptr;
  tell(bodyLength, body, end);
  return body;
}

const char* INet_FindField(const char* data, std::int32_t length, const char* name,
                           std::int32_t* fieldLength) {
  const char *body = nullptr, *end = nullptr;
  const char* const field = findField(data, length, name, &body, &end);
  if (field) tell(fieldLength, field, end);
  return field;
}

// The caller owns the new pointer, which is null after any error. A missing field is a paramErr,
// just as null arguments are.
OSErr INet_GetFieldBody(const char* data, std::int32_t length, const char* name, Ptr* made) {
  if (!made) return paramErr;
  *made = nullptr;
  std::int32_t bodyLength = 0;
  const char* const body = data && name ? INet_FindFieldBody(data, length, name, &bodyLength) : nullptr;
  return body ? StringToCStringPtr(body, bodyLength, made) : paramErr;
}

bool INet_GetContentLengthFromHeader(const char* data, std::int32_t length, std::uint32_t* contentLength) {
  std::int32_t bodyLength = 0;
  const char* const body = INet_FindFieldBody(data, length, "Content-Length", &bodyLength);
  *contentLength = body ? TokenToLong(body, bodyLength, 0, nullptr) : 0;
  // True says that the field is there, not that its text was a number.
  return body;
}

// Returns the place behind the line end. A "\n" anywhere in the data wins over an earlier "\r", so
// "a\rb\n" counts as one line even with the flag set. A zero byte is the last resort, and then the
// result points at it, not behind it.
const char* INet_FindLineEnd(const char* data, std::int32_t length, std::uint32_t flags) {
  const char* const end = data + std::max(length, 0);
  const char* found = std::find(data, end, '\n');
  if (found != end) return found + 1;
  if (!(flags & lineEndMayBeReturn)) return nullptr;
  found = std::find(data, end, '\r');
  if (found != end) return found + 1;
  found = std::find(data, end, '\0');
  return found != end ? found : nullptr;
}

// "HTTP/1.1 404 Not Found\r\n" gives status 404, a reason of 9 characters and a line length of 24,
// which counts the line end. Without a second blank the status runs to the end of the line and the
// reason stays null. On failure the line pointer stays null.
bool INet_FindResponseLineParams(const char* data, std::int32_t length, std::uint32_t flags,
                                 ResponseLineParams* params) {
  *params = {};
  const char* const behind = INet_FindLineEnd(data, length, flags);
  if (!behind) return false;
  const char* end = behind;
  while (end > data && isLineEnd(end[-1])) --end;
  const char* const first = std::find(data, end, ' ');
  if (first == end) return false;
  const char* const second = std::find(first + 1, end, ' ');
  bool isNumber = false;
  params->status =
      TokenToLong(first + 1, static_cast<std::int32_t>(second - first - 1), tokenIsNumberOnly, &isNumber);
  if (!isNumber) return false;
  params->line = data;
  tell(&params->lineLength, data, behind);
  if (second != end) {
    params->reason = second + 1;
    tell(&params->reasonLength, params->reason, end);
  }
  return true;
}

const char* INet_FindMessageBodyStart(const char* data, std::int32_t length) {
  const char* const end = data + std::max(length, 0);
  // A message that begins with a line end has no header, so its body follows at once.
  if (length >= 2 && data[0] == '\r' && data[1] == '\n') return data + 2;
  if (length >= 1 && data[0] == '\n') return data + 1;
  for (const std::string_view mark : {"\r\n\r\n", "\n\n"}) {
    const char* const found = std::search(data, end, mark.begin(), mark.end());
    // Further line ends are skipped too. The result may equal the end of the data, which means an
    // empty body and differs from null, where no blank line was found.
    if (found != end) return std::find_if_not(found + mark.size(), end, isLineEnd);
  }
  return nullptr;
}

bool INet_GetResponseParams(const char* data, std::int32_t length, std::uint32_t flags,
                            ResponseParams* params) {
  *params = {};
  const char* const body = INet_FindMessageBodyStart(data, length);
  // The body comes first because a header without its closing blank line is not complete yet.
  if (!body || !INet_FindResponseLineParams(data, length, flags, &params->line)) return false;
  params->message = data;
  tell(&params->headerLength, data, body);
  params->fields = data + params->line.lineLength;
  // With "HTTP/1.1 200 OK\r\nA: b\r\n\r\n" the line takes 17 bytes and the header 25, which leaves
  // 8 for the fields, blank line included. The maximum keeps the length from going below zero.
  tell(&params->fieldsLength, params->fields, std::max(body, params->fields));
  return true;
}

bool INet_GetArbitraryParamBody(const char* text, std::int32_t length, const char* name, const char** start,
                                std::int32_t* valueLength) {
  const char* const end = text + std::max(length, 0);
  const auto ends = [](char one) { return !one || isSeparator(one); };
  if (!name) {
    *start = text;
    // Leading separators are not skipped here, so a text that begins with one gives an empty word
    // and still true.
    tell(valueLength, text, std::find_if(text, end, ends));
    return true;
  }
  std::string wanted(name, strnlen(name, 63));
  wanted += '=';
  const std::size_t compared = std::min<std::size_t>(wanted.size(), 63);
  for (const char* token = text; token < end && *token;) {
    token = std::find_if_not(token, end, isSeparator);
    const char* const behind = std::find_if(token, end, ends);
    const auto size = static_cast<std::size_t>(behind - token);
    // In "a=1; port=80" the token "a=1" is too short for "port=", and "port=80" matches with its
    // first 5 characters, leaving "80". Asking for the size first keeps the comparison inside the
    // token.
    if (size >= wanted.size() &&
        KMSStringUtil_IsEqualChars(token, static_cast<std::int32_t>(compared), wanted.data(),
                                   static_cast<std::int32_t>(compared), 0)) {
      *start = token + wanted.size();
      tell(valueLength, *start, behind);
      return true;
    }
    if (behind == token) break;
    token = behind;
  }
  return false;
}

// The comma is looked for in the whole text before "!" is, so "a!b,c" gives "a!b". Separators at
// the start are skipped, so a caller can go on from the end of the last section. False means that
// nothing was left.
bool INet_GetSection(const char* text, const char** start, std::int32_t* length) {
  while (isSeparator(*text)) ++text;
  const char* end = std::strchr(text, ',');
  if (!end) end = std::strchr(text, '!');
  if (!end) end = text + std::strlen(text);
  *start = text;
  tell(length, text, end);
  return end != text;
}
