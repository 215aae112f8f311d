// What status handlers say, in the library's own words.
#include <algorithm>
#include <string_view>

#include "foundation/resource_file.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "streaming/status/handler.h"
#include "streaming/toolkit/texts.h"

namespace {

constexpr std::int16_t statusTexts = -18225;
constexpr std::int16_t unknownStatus = 4;
constexpr int longest = 31;

void textAt(std::int16_t index, Str255 text) {
  text[0] = 0;
  if (KMGetDorvikIndString_priv(statusTexts, index, 0, text) != noErr) text[0] = 0;
  // Shortens the length byte alone: a text of 40 characters counts as 31 from here on.
  text[0] = std::min<unsigned char>(text[0], longest);
}

// Which text belongs to a status; 0 for one that has none of its own.
std::int16_t indexOf(std::int32_t status) {
  // Indexed by status - 1, so status 2 gives text 18. The number of entries must match the range
  // tested below.
  constexpr std::int16_t usual[] = {5, 18, 6, 7, 19, 8, 9, 10, 11, 12, 13, 14, 15, 16, 20, 21, 22};
  constexpr std::int16_t notices[] = {23, 24, 25, 26};
  if (status >= 1 && status <= 17) return usual[status - 1];
  if (status >= 50 && status <= 53) return notices[status - 50];
  return status == 100 ? std::int16_t{17} : std::int16_t{0};
}

// To where a status record points.
void answer(std::int32_t status, char* text) {
  if (!text) return;
  Str255 found;
  statusText(status, found);
  CopyPToCStrn(found, text, longest);
}

}  // namespace

// Zero gives an empty text. A status without a text of its own, such as 99, gets the general one
// with its number appended, so it can still be told from others.
void statusText(std::int32_t status, Str255 text) {
  text[0] = 0;
  if (status == 0) return;
  const std::int16_t index = indexOf(status);
  textAt(index ? index : unknownStatus, text);
  if (!index) pnumcat(text, status);
}

void errorLine(ErrorFormat format, OSErr error, const char* text, Str255 line) {
  Str255 number = "", words;
  pnumcat(number, error);
  CopyCToPStr(text, words);
  // The values of ErrorFormat are themselves indices into the list of texts, 1 to 3, just before
  // unknownStatus. Renumbering them would pick other texts.
  textAt(static_cast<std::int16_t>(format), line);
  MyParamText(line, sizeof(Str255), number, words, nullptr, nullptr);
}

void MyParamText(unsigned char* text, std::int32_t capacity, ConstStr255Param p0, ConstStr255Param p1,
                 ConstStr255Param p2, ConstStr255Param p3) {
  if (!text || capacity < 1) return;
  // One byte of the buffer is for the length, so a capacity of 64 leaves room for 63 characters.
  const auto most = static_cast<std::size_t>(std::min(capacity - 1, 255));
  const Owned<MRStringRef> pattern = nameFromStored(charactersOf(text).substr(0, most));
  const Owned<MRMutableStringRef> joined(pattern ? MRStringCreateMutableCopy(nullptr, pattern) : nullptr);
  char mark[] = "^0";
  // Each mark is replaced once, where it is first found. With "-50" for p0 and null for p1, "Error
  // ^0: ^1" becomes "Error -50: ".
  for (const ConstStr255Param with : {p0, p1, p2, p3}) {
    const Owned<MRStringRef> marked = nameFromStored(mark),
                             other = nameFromStored(with ? charactersOf(with) : std::string_view());
    ++mark[1];
    // The work is done on a copy, so the caller's text stays as it was when a string can't be
    // made.
    if (!joined || !marked || !other) return;
    MRRange place{};
    if (MRStringFind(joined, marked, {0, MRStringGetLength(joined)}, 0, &place))
      MRStringReplace(joined, place, other);
  }
  Str255 whole;
  copyStoredName(joined, whole);
  // Whether the result fits is known only in its stored form, so it loses its end bit by bit and
  // is converted again until it does.
  for (; whole[0] > most; copyStoredName(joined, whole))
    MRStringReplace(joined, {MRStringGetLength(joined) - 1, 1}, MRLiteral(""));
  copyText(charactersOf(whole), text);
}

void KMSStatusHGetStatusString(KMSStatusRecord* status, bool fillsText, bool fillsDetail) {
  if (!status) return;
  // The two halves are independent, and one whose pointer is null is passed over.
  if (fillsText) answer(status->status, status->text);
  if (fillsDetail) answer(status->detail, status->detailText);
}
