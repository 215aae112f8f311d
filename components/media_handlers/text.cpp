// Text: marking a part of it, and finding words.
#include <algorithm>

#include "adding_texts.h"
#include "handler.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/same_letters.h"
#include "kinemo/calls/media_kinds.h"
#include "kinemo/calls/standard.h"
#include "kinemo/tracks.h"
#include "render.h"

namespace {

// Who looked for a text marks as many characters as that has. What was found may have more, or fewer.
OSErr mark(MediaHandler* handler, TimeValue time, std::int16_t first, std::int16_t end,
           const RGBColor* color) {
  const FoundLetters& found = handler->found;
  // The caller of the find call knows only the length of the text it sought, so a mark that
  // matches the last find gets its end moved. With a find at 10, 6 characters sought and 7 found,
  // a request for 10 to 16 marks 10 to 17. A mark at another time or place keeps the end it was
  // given.
  if (time == found.time && first == found.first && end == first + found.sought)
    end = static_cast<std::int16_t>(first + found.count);
  handler->mark = {time, first, end, color ? *color : usualTextMark};
  handler->display.renderAgain();
  return noErr;
}

// --- Finding

enum FindFlags : std::int16_t {
  // Without this the sample at the starting time is passed over, unless findAround comes back to
  // it at the end.
  findInPresentSample = 0x1,
  findWithCase = 0x2,
  findBackward = 0x4,
  findAround = 0x8,  // goes on at the other end
  // Has an effect only together with findInPresentSample; other samples are searched whole.
  findFromOffset = 0x10,
};

struct FoundText {
  TimeValue time = -1, duration = 0;
  std::int32_t offset = 0, length = 0;
};

class TextSearch {
 public:
  TextSearch(MediaHandler* handler, MRStringRef text, std::int16_t flags)
      : handler_(handler), text_(text), flags_(flags) {}

  FoundText run(TimeValue from, std::int32_t offset) const {
    const TimeValue duration = GetTrackDuration(handler_->display.track);
    const ShownSample present = shownSampleAt(handler_, from);
    FoundText found;
    if (flags_ & findInPresentSample && findIn(present, flags_ & findFromOffset ? offset : -1, &found)) {
      return found;
    }
    const bool backward = flags_ & findBackward;
    // Both ends are exclusive. Going backward the end is -1, so that a sample at time 0 is still
    // looked at.
    if (search(backward ? present.start - 1 : present.end, backward ? -1 : duration, &found) ||
        !(flags_ & findAround)) {
      return found;
    }
    // The second stretch stops short of the present sample, which is then searched whole as the
    // last resort. That is left out when it was already searched whole at the beginning; a search
    // from an offset saw just a part of it, so it is repeated.
    if (!search(backward ? duration - 1 : 0, backward ? present.end - 1 : present.start, &found) &&
        !(flags_ & findInPresentSample && !(flags_ & findFromOffset))) {
      findIn(present, -1, &found);  // all of it, last
    }
    return found;
  }

 private:
  // Looks at one sample after the other from a time on, and ends at the other.
  bool search(TimeValue64 time, TimeValue64 end, FoundText* found) const {
    const bool backward = flags_ & findBackward;
    while (time >= 0 && (backward ? time > end : time < end)) {
      const ShownSample shown = shownSampleAt(handler_, static_cast<TimeValue>(time));
      if (findIn(shown, -1, found)) return true;
      time = backward ? shown.start - 1 : shown.end;
    }
    return false;
  }

  // The first place in the sample, or the last one when the search goes backward: behind an offset, or before
  // it, unless that is -1.
  bool findIn(const ShownSample& shown, std::int32_t offset, FoundText* found) const {
    MRStringRef string = nullptr;
    if (shown.number == 0 || copyTextOf(handler_, shown, &string) != noErr) return false;
    const bool backward = flags_ & findBackward;
    MRRange range{0, MRStringGetLength(string)};
    if (offset >= 0 && !backward) {
      // An offset behind the end leaves an empty range, not a negative length: 12 in a text of 10
      // gives location 10 and length 0.
      range.location = std::min<MRIndex>(offset, range.length);
      range.length -= range.location;
    }
    const std::uint32_t options = (flags_ & findWithCase ? 0u : std::uint32_t{kMRCompareCaseInsensitive}) |
                                  (backward ? std::uint32_t{kMRCompareBackwards} : 0u);
    MRRange place{};
    bool isThere = FindSameLetters(string, text_, range, options, &place);
    // Going backward the search starts from the end of the text, so hits at or behind the offset
    // are passed by shortening the range to one less than the end of the hit. For "abc" in
    // "abcabcabc" before offset 6, the hit at 6 cuts the range to 8, and the next hit, at 3, is
    // taken.
    while (isThere && offset >= 0 && backward && place.location >= offset) {
      range.length = place.location + place.length - 1;
      isThere = FindSameLetters(string, text_, range, options, &place);
    }
    MRRelease(string);
    if (isThere) {
      *found = {static_cast<TimeValue>(shown.start), static_cast<TimeValue>(shown.end - shown.start),
                static_cast<std::int32_t>(place.location), static_cast<std::int32_t>(place.length)};
    }
    return isThere;
  }

  MediaHandler* handler_;
  MRStringRef text_;
  std::int16_t flags_;
};

OSErr findNextText(MediaHandler* handler, MRStringRef text, std::int16_t flags, TimeValue start,
                   TimeValue* time, TimeValue* duration, std::int32_t* offset) {
  if (!text || !handler->display.track) return paramErr;
  const FoundText found = TextSearch(handler, text, flags).run(start, offset ? *offset : 0);
  store(time, found.time);
  store(duration, found.duration);
  // Finding nothing is no error: the time comes back as -1, and the caller's offset keeps its
  // value.
  if (found.time >= 0) store(offset, found.offset);
  // Kept for mark(), which needs both lengths to correct the end.
  handler->found = {found.time, found.offset, static_cast<std::int32_t>(MRStringGetLength(text)),
                    found.length};
  return noErr;
}

constexpr ComponentOperation textCalls[] = {
    {TextMediaAddTextSampleSelector, receiveCall<addTextSample>},
    {TextMediaHiliteTextSampleSelector, receiveCall<mark>},
    {TextMediaFindNextTextMRStringSelector, receiveCall<findNextText>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getTextPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getTextProperty>},
};

}  // namespace

constinit const Operations textOperations = textCalls;
