// Comparing strings, finding one in another, taking them apart and putting them together.
#include <algorithm>
#include <string>
#include <vector>

#include "host/mirel/array.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mirel/text.h"

namespace {

// The units as the options let them count. Every unit keeps its place.
class Compared {
 public:
  // Without the case option this only refers to the caller's units, which must outlive it. With
  // the option it looks at a copy of its own in small letters.
  Compared(std::u16string_view units, std::uint32_t options) : units_(units) {
    if (!(options & kMRCompareCaseInsensitive)) return;
    small_.resize(units.size());
    std::transform(units.begin(), units.end(), small_.begin(), smallLetter);
    units_ = small_;
  }
  // The view may point into small_, so the view in a copy would still refer to the first object's
  // string.
  Compared(const Compared&) = delete;
  Compared& operator=(const Compared&) = delete;

  std::u16string_view view() const { return units_; }

 private:
  std::u16string small_;
  std::u16string_view units_;
};

// Where the text stands, in order. Of places that overlap the one that is met first counts.
std::vector<std::size_t> findAll(std::u16string_view text, std::u16string_view sought, bool backwards) {
  std::vector<std::size_t> places;
  std::size_t place = 0;
  if (!backwards) {
    // Going on behind each hit keeps the places apart. An empty sought text would not move on at
    // all, so it has to be refused before the call.
    for (; (place = text.find(sought, place)) != text.npos; place += sought.size()) places.push_back(place);
    return places;
  }
  // Each hit cuts the text off where it begins, so the next one must end before it. In "ababa",
  // "aba" is found at 2 this way, but at 0 going forwards.
  for (; (place = text.rfind(sought)) != text.npos; text = text.substr(0, place)) places.push_back(place);
  // Whoever replaces goes from front to back and needs the places rising.
  std::reverse(places.begin(), places.end());
  return places;
}

}  // namespace

std::int32_t MRStringCompare(MRStringRef a, MRStringRef b, std::uint32_t options) {
  // Both temporaries last until the end of the whole expression, so their views hold during the
  // comparison.
  const int order = Compared(a->view(), options).view().compare(Compared(b->view(), options).view());
  return order < 0 ? -1 : order > 0;
}

bool MRStringFind(MRStringRef string, MRStringRef find, MRRange range, std::uint32_t options,
                  MRRange* found) {
  if (!string || !find || find->units.count == 0) return false;
  range = string->units.cut(range);
  const Compared text(string->view().substr(range.location, range.length), options);
  const Compared sought(find->view(), options);
  const std::size_t place =
      options & kMRCompareBackwards ? text.view().rfind(sought.view()) : text.view().find(sought.view());
  if (place == std::u16string_view::npos) return false;
  // The place counts from the start of the range: a hit at 2 in a range from 5 is at 7.
  if (found) *found = {range.location + static_cast<MRIndex>(place), find->units.count};
  return true;
}

MRIndex MRStringFindAndReplace(MRMutableStringRef string, MRStringRef find, MRStringRef with, MRRange range,
                               std::uint32_t options) {
  if (!string || !find || find->units.count == 0) return 0;
  range = string->units.cut(range);
  const std::u16string_view units = string->view();
  const Compared compared(units.substr(range.location, range.length), options);
  const Compared sought(find->view(), options);
  // Places are found in the compared text, but the pieces below come from the units themselves, so
  // what is kept keeps its case.
  const std::vector<std::size_t> places =
      findAll(compared.view(), sought.view(), options & kMRCompareBackwards);
  if (places.empty()) return 0;

  TextBuilder text;
  // The end of the last match, counted within the range. Replacing "-" by "+" in "a-b-c" has
  // places 1 and 3: the loop adds "a+" and "b+", and the rest, "c", follows it.
  std::size_t done = 0;
  for (const std::size_t place : places) {
    text.add(units.substr(range.location + done, place - done));
    // Without a replacement the matches are just left out.
    if (with) text.add(with->view());
    done = place + find->view().size();
  }
  text.add(units.substr(range.location + done, range.length - done));
  // The new text is built apart and put in at one go, so `with` may be the string itself, and an
  // incomplete text leaves the string unchanged.
  const bool replaced =
      text.isComplete() && string->units.replace(string->allocator, range, text.view().data(),
                                                 static_cast<MRIndex>(text.view().size()));
  return replaced ? static_cast<MRIndex>(places.size()) : 0;
}

MRArrayRef MRStringSplit(MRStringRef string, MRStringRef separator) {
  if (!string) return nullptr;
  const Owned<MRMutableArrayRef> parts(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!parts) return nullptr;
  MRRange rest{0, string->units.count}, place;
  bool more = true;
  while (more) {
    // A null or empty separator is not found, which makes the whole string the only part.
    more = MRStringFind(string, separator, rest, 0, &place);
    const MRIndex end = more ? place.location : string->units.count;
    const Owned<MRStringRef> part(
        MRStringCreateWithSubstring(nullptr, string, {rest.location, end - rest.location}));
    if (!part) return nullptr;
    MRArrayAppendValue(parts, part);
    // Goes on behind the separator. One at the very end leaves a rest of length 0 and so an empty
    // last part.
    if (more) rest = {end + place.length, string->units.count - end - place.length};
  }
  return MRArrayCreateCopy(nullptr, parts);
}

MRStringRef MRStringJoin(MRArrayRef strings, MRStringRef separator) {
  if (!strings) return nullptr;
  TextBuilder text;
  for (MRIndex i = 0; i < MRArrayGetCount(strings); ++i) {
    if (i > 0 && separator) text.add(separator->view());
    // The elements are taken for strings without a check, so the caller must pass an array of
    // nothing else.
    text.add(static_cast<MRStringRef>(MRArrayGetValueAtIndex(strings, i))->view());
  }
  return text.string(nullptr);
}
