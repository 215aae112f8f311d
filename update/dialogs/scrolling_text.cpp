#include "update/dialogs/scrolling_text.h"

#include <algorithm>
#include <climits>

#include "host/controls.h"
#include "host/grevel.h"
#include "host/theme.h"
#include "update/dialogs/dialogs.h"
#include "update/dialogs/drawing.h"

namespace {

TEHandle textOfBar(ControlRef bar) { return GetControlReference(bar).to<TEHandle>(); }

void scrollTo(int line, TEHandle text) {
  const SavedWorld before;
  SetPort((*text)->port);
  const SavedColors colors;
  BackColor(whiteColor);
  TEScroll(0, (*text)->scrolled - line * (*text)->lineHeight, text);
}

// By how many lines each part of the bar scrolls.
int linesOf(std::int16_t part) {
  constexpr int page = 5;
  return part == upPart         ? -1
         : part == downPart     ? 1
         : part == pageUpPart   ? -page
         : part == pageDownPart ? page
                                : 0;
}

void scrollByPart(ControlRef bar, std::int16_t part) {
  const int value = GetControlValue(bar);
  const int next = std::clamp<int>(value + linesOf(part), GetControlMinimum(bar), GetControlMaximum(bar));
  if (next == value) return;
  scrollTo(next, textOfBar(bar));
  SetControlValue(bar, static_cast<std::int16_t>(next));
}

void followThumb(ControlRef bar, Point start) {
  if (TrackControl(bar, start) != 0) scrollTo(GetControlValue(bar), textOfBar(bar));
}

// The text in the item's place, with room around it.
TEHandle makeText(DialogRef dialog, std::int16_t item, const std::u16string& contents) {
  const DrawingInDialog drawing(dialog);
  SetPortText(GetDialogPort(dialog), &dialogText);
  Rect bounds = boundsOf(dialog, item);
  constexpr std::int16_t margin = 4;
  InsetRect(&bounds, margin, margin);
  const TEHandle text = TENew(&bounds, &bounds);
  if (text) {
    FontMetrics metrics;
    GetFontMetrics(&metrics);
    (*text)->lineHeight = static_cast<std::int16_t>(metrics.ascent + metrics.descent);
    TESetUnicodeText(contents.data(), static_cast<std::int32_t>(contents.size()), text);
    TECalText(text);
  }
  return text;
}

}  // namespace

OSErr ScrollingText::show(DialogRef dialog, std::int16_t textItem, std::int16_t barItem,
                          const std::u16string& text) {
  text_.reset(makeText(dialog, textItem, text));
  if (!text_) return memFullErr;
  const TERec& record = **text_;
  const int height = std::max<int>(1, record.lineHeight), room = record.view.bottom - record.view.top;
  const int beyond = std::max(0, record.lineCount * height - room);
  const int mostLines = std::min((beyond + height - 1) / height, INT16_MAX);
  const Rect place = boundsOf(dialog, barItem);
  const ControlRef bar = NewControl(GetDialogWindow(dialog), &place, nullptr, true, 0, 0,
                                    static_cast<std::int16_t>(mostLines), scrollBar, text_.get());
  if (!bar) return memFullErr;
  SetDialogItem(dialog, barItem, controlItem | disabledItem, bar, &place);
  return noErr;
}

bool drawScrollingText(DialogRef dialog, std::int16_t textItem, std::int16_t barItem) {
  ControlRef scroll = nullptr;
  if (GetDialogItemAsControl(dialog, barItem, &scroll) != noErr) return false;
  const auto text = textOfBar(scroll);
  if (!text) return false;
  const DrawingInDialog drawing(dialog);
  Rect bounds = boundsOf(dialog, textItem);
  if (hasThemes()) {
    Rect frame = bounds;
    InsetRect(&frame, 1, 1);
    constexpr std::int16_t scrollBarWidth = 15;
    frame.right = static_cast<std::int16_t>(frame.right + scrollBarWidth);
    DrawThemeEditTextFrame(&frame, themeActive);
  } else {
    FrameRect(&bounds);
  }
  InsetRect(&bounds, 1, 1);
  BackColor(whiteColor);
  EraseRect(&bounds);
  const Rect view = (*text)->view;
  TEUpdate(&view, text);
  return true;
}

void scrollText(DialogRef dialog, const EventRecord& event, std::int16_t barItem) {
  ControlRef own = nullptr, hit = nullptr;
  if (event.what != eventMouseDown || GetDialogItemAsControl(dialog, barItem, &own) != noErr) return;
  const SavedWorld before;
  SetPort(GetDialogPort(dialog));
  Point where = event.where;
  GlobalToLocal(&where);
  const std::int16_t part = FindControl(where, GetDialogWindow(dialog), &hit);
  if (!hit || hit != own) return;
  if (part == thumbPart) {
    followThumb(hit, where);
  } else if (linesOf(part) != 0) {
    HandleControlClick(hit, where, event.modifiers, scrollByPart);
  }
}
