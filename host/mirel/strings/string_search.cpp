// Comparing strings, finding one in another, taking them apart and putting them together.
#include <algorithm>
#include <string_view>
#include <vector>

#include "host/errors.h"
#include "host/mirel/array.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mirel/strings/text.h"

namespace {

constexpr std::size_t nowhere = std::u16string_view::npos;

// The first place of a text in another, or the last.
std::size_t placeOf(std::u16string_view sought, std::u16string_view text, std::uint32_t options) {
  const bool isLast = options & kMRCompareBackwards;
  if (!(options & kMRCompareCaseInsensitive)) return isLast ? text.rfind(sought) : text.find(sought);
  const auto same = [](char16_t a, char16_t b) { return a == b || smallLetter(a) == smallLetter(b); };
  // Both searches return the end of the text when there is no match, which becomes nowhere below.
  const auto found = isLast ? std::find_end(text.begin(), text.end(), sought.begin(), sought.end(), same)
                            : std::search(text.begin(), text.end(), sought.begin(), sought.end(), same);
  return found == text.end() ? nowhere : static_cast<std::size_t>(found - text.begin());
}

// Where the text stands, in order. Of places that overlap the one that is met first counts.
std::vector<std::size_t> findAll(std::u16string_view text, std::u16string_view sought,
                                 std::uint32_t options) {
  std::vector<std::size_t> places;
  std::size_t place;
  // Each find cuts the text off where it starts, so the next one cannot overlap it: "aa" in "aaa"
  // is found at 1 from behind, but at 0 from the front. The sought text must not be empty, or
  // neither loop would end.
  if (options & kMRCompareBackwards) {
    for (; (place = placeOf(sought, text, options)) != nowhere; text = text.substr(0, place))
      places.push_back(place);
    // Callers get rising places whichever way the search went; the replacing below copies from
    // front to back.
    std::reverse(places.begin(), places.end());
    return places;
  }
  for (std::size_t from = 0; (place = placeOf(sought, text.substr(from), options)) != nowhere;) {
    // placeOf counts from the start of the part it was given, so the offset of that part is added.
    places.push_back(from + place);
    from += place + sought.size();
  }
  return places;
}

}  // namespace

// Orders by the value of the units, not by the rules of a language: "Z" comes before "a" unless
// case is ignored. The result is -1, 0 or 1.
std::int32_t MRStringCompare(MRStringRef a, MRStringRef b, std::uint32_t options) {
  const std::u16string_view first = a->view(), second = b->view();
  int order = 0;
  if (options & kMRCompareCaseInsensitive) {
    const auto [x, y] =
        std::mismatch(first.begin(), first.end(), second.begin(), second.end(),
                      [](char16_t one, char16_t other) { return smallLetter(one) == smallLetter(other); });
    // An ended string counts as -1, below every unit, so "ab" comes before "abc". Two that end
    // together give 0.
    const int unitX = x == first.end() ? -1 : smallLetter(*x),
              unitY = y == second.end() ? -1 : smallLetter(*y);
    order = unitX - unitY;
  } else {
    order = first.compare(second);
  }
  return order < 0 ? -1 : order > 0;
}

// An empty text is not found anywhere. The place reported counts from the start of the string, not
// of the range, and found stays untouched when there is none.
bool MRStringFind(MRStringRef string, MRStringRef find, MRRange range, std::uint32_t options,
                  MRRange* found) {
  if (!string || !find || find->units.count == 0) return false;
  range = string->units.cut(range);
  const std::size_t place =
      placeOf(find->view(), string->view().substr(range.location, range.length), options);
  if (place == nowhere) return false;
  if (found) *found = {range.location + static_cast<MRIndex>(place), find->units.count};
  return true;
}

// Builds the new content of the range aside and puts it in with one replace. For "a-b-c" and "-"
// the places are 1 and 3; "a", "b" and "c" are copied with the replacement between them. Without a
// replacement the finds are deleted. 0 means nothing was found or memory ran out.
MRIndex MRStringFindAndReplace(MRMutableStringRef string, MRStringRef find, MRStringRef with, MRRange range,
                               std::uint32_t options) {
  if (!string || !find || find->units.count == 0) return 0;
  range = string->units.cut(range);
  const std::u16string_view units = string->view();
  std::vector<std::size_t> places;
  // If the search throws, places stays empty and the string is left alone.
  withoutExceptions(
      [&] { places = findAll(units.substr(range.location, range.length), find->view(), options); });
  if (places.empty()) return 0;

  TextBuilder text;
  std::size_t done = 0;
  for (const std::size_t place : places) {
    text.add(units.substr(range.location + done, place - done));
    if (with) text.add(with->view());
    done = place + find->view().size();
  }
  text.add(units.substr(range.location + done, range.length - done));
  const bool replaced =
      text.isComplete() && string->units.replace(string->allocator, range, text.view().data(),
                                                 static_cast<MRIndex>(text.view().size()));
  return replaced ? static_cast<MRIndex>(places.size()) : 0;
}

// "a,,b" split at "," gives "a", "" and "b". A missing or empty separator is not found, so the
// whole string is the one part, and an empty string gives one empty part.
MRArrayRef MRStringSplit(MRStringRef string, MRStringRef separator) {
  if (!string) return nullptr;
  const Owned<MRMutableArrayRef> parts(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!parts) return nullptr;
  MRRange rest{0, string->units.count}, place;
  bool more = true;
  while (more) {
    more = MRStringFind(string, separator, rest, 0, &place);
    const MRIndex end = more ? place.location : string->units.count;
    const Owned<MRStringRef> part(
        MRStringCreateWithSubstring(nullptr, string, {rest.location, end - rest.location}));
    if (!part) return nullptr;
    const MRIndex count = MRArrayGetCount(parts);
    MRArrayAppendValue(parts, part);
    // Appending returns no result, so a count that did not grow is the sign of failure.
    if (MRArrayGetCount(parts) == count) return nullptr;
    if (more) rest = {end + place.length, string->units.count - end - place.length};
  }
  return MRArrayCreateCopy(nullptr, parts);
}

// The elements are cast without a check, so they must be strings. No elements give an empty
// string. Lack of memory is remembered by the builder and answered with NULL at the end.
MRStringRef MRStringJoin(MRArrayRef strings, MRStringRef separator) {
  if (!strings) return nullptr;
  TextBuilder text;
  for (MRIndex i = 0; i < MRArrayGetCount(strings); ++i) {
    if (i > 0 && separator) text.add(separator->view());
    text.add(static_cast<MRStringRef>(MRArrayGetValueAtIndex(strings, i))->view());
  }
  return text.string(nullptr);
}
