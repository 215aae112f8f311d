// Text: drawing it, marking a part of it, and finding words.
#include <algorithm>
#include <string_view>

#include "adding_texts.h"
#include "handler.h"
#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/calls/media_kinds.h"
#include "kinemo/calls/standard.h"
#include "kinemo/text_descriptions.h"
#include "kinemo/tracks.h"
#include "render.h"
#include "text_samples.h"

namespace {

int widthOf(std::u16string_view text, std::size_t first, std::size_t count) {
  return UnicodeTextWidth(text.data() + first, static_cast<std::int32_t>(count));
}

bool endsParagraph(char16_t c) { return c == '\r' || c == '\n'; }

// Where the line that begins here ends: before the word that no longer fits, or at the end of the paragraph.
std::size_t endOfLine(std::u16string_view text, std::size_t first, std::int16_t width) {
  std::size_t end = first;
  for (int left = width; end < text.size() && !endsParagraph(text[end]); ++end) {
    left -= widthOf(text, end, 1);
    if (left >= 0) continue;
    const std::size_t space = text.rfind(' ', end);
    // A word that is too long for any line is cut.
    return space != std::u16string_view::npos && space > first ? space : std::max(end, first + 1);
  }
  return end;
}

class Page {
 public:
  Page(const TextDescription& description, const TextMark& mark, const Rect& track)
      : description_(description), mark_(mark), box_(description.box) {
    if (EmptyRect(&box_)) box_ = track;
    const TextSettings settings{description.font, description.face, description.fontSize, 1};
    CGrafPtr port = nullptr;
    GetPort(&port);
    SetPortText(port, &settings);
    GetFontMetrics(&metrics_);
  }

  void draw(std::u16string_view text) const {
    const RGBColor color = description_.color;
    const int height = description_.lineHeight > 0 ? +description_.lineHeight
                                                   : metrics_.ascent + metrics_.descent + metrics_.leading;
    int top = box_.top;
    for (std::size_t first = 0; first < text.size() && top < box_.bottom; top += std::max(height, 1)) {
      const std::size_t end = endOfLine(text, first, static_cast<std::int16_t>(box_.right - box_.left));
      const int left = leftOf(widthOf(text, first, end - first));
      drawMark(text, first, end,
               {static_cast<std::int16_t>(top), static_cast<std::int16_t>(left),
                static_cast<std::int16_t>(top + height), 0});
      RGBForeColor(&color);
      MoveTo(static_cast<std::int16_t>(left), static_cast<std::int16_t>(top + metrics_.ascent));
      DrawUnicodeText(text.data() + first, static_cast<std::int32_t>(end - first));
      // What ended the line is not shown.
      first = end < text.size() && (text[end] == ' ' || endsParagraph(text[end])) ? end + 1 : end;
    }
  }

 private:
  int leftOf(int width) const {
    const int room = box_.right - box_.left - width;
    if (description_.alignment == alignTextCenter) return box_.left + room / 2;
    return description_.alignment == alignTextRight ? box_.left + room : box_.left;
  }

  void drawMark(std::u16string_view text, std::size_t first, std::size_t end, Rect line) const {
    const std::size_t from = std::max(first, static_cast<std::size_t>(std::max<int>(mark_.first, 0)));
    const std::size_t to = std::min(end, static_cast<std::size_t>(std::max<int>(mark_.end, 0)));
    if (from >= to) return;
    line.left = static_cast<std::int16_t>(line.left + widthOf(text, first, from - first));
    line.right = static_cast<std::int16_t>(line.left + widthOf(text, from, to - from));
    RGBForeColor(&mark_.color);
    PaintRect(&line);
  }

  const TextDescription& description_;
  const TextMark& mark_;
  Rect box_;
  FontMetrics metrics_{};
};

OSErr mark(MediaHandler* handler, TimeValue time, std::int16_t first, std::int16_t end,
           const RGBColor* color) {
  handler->mark = {time, first, end, color ? *color : usualTextMark};
  handler->display.renderAgain();
  return noErr;
}

// --- Finding

enum FindFlags : std::int16_t {
  findInPresentSample = 0x1,
  findWithCase = 0x2,
  findBackward = 0x4,
  findAround = 0x8,  // goes on at the other end
  findFromOffset = 0x10,
};

struct FoundText {
  TimeValue time = -1, duration = 0;
  std::int32_t offset = 0;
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
    if (search(backward ? present.start - 1 : present.end, backward ? -1 : duration, &found) ||
        !(flags_ & findAround)) {
      return found;
    }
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
    if (offset >= 0 && backward) {
      range.length = std::min(range.length, offset + MRStringGetLength(text_) - 1);
    } else if (offset >= 0) {
      range.location = std::min<MRIndex>(offset, range.length);
      range.length -= range.location;
    }
    const std::uint32_t options = (flags_ & findWithCase ? 0u : std::uint32_t{kMRCompareCaseInsensitive}) |
                                  (backward ? std::uint32_t{kMRCompareBackwards} : 0u);
    MRRange place{};
    const bool isThere = MRStringFind(string, text_, range, options, &place);
    MRRelease(string);
    if (isThere) {
      *found = {static_cast<TimeValue>(shown.start), static_cast<TimeValue>(shown.end - shown.start),
                static_cast<std::int32_t>(place.location)};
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
  if (found.time >= 0) store(offset, found.offset);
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

OSErr renderText(MediaHandler* handler, const ShownSample& shown, Picture* picture) {
  OwnedHandle stored;
  TextDescription description;
  Owned<MRStringRef> text;
  OSErr error = copySampleDescription(handler, shown.number, stored.out());
  if (error == noErr && !readTextLook(stored, &description)) error = paramErr;
  if (error == noErr) error = copyTextOf(handler, shown, text.out());
  if (error != noErr) return error;
  Fixed width = 0, height = 0;
  GetTrackDimensions(handler->display.track, &width, &height);
  error = picture->create(FixRound(width), FixRound(height));
  if (error != noErr) return error;
  const SavedWorld saved;
  SetGWorld(picture->world(), nullptr);
  const RGBColor background = description.background;
  RGBBackColor(&background);
  const Rect all = picture->bounds();
  EraseRect(&all);
  const bool isMarked = handler->mark.time >= shown.start && handler->mark.time < shown.end;
  Page(description, isMarked ? handler->mark : markIn(handler, shown), all).draw(lettersOf(text));
  return noErr;
}
