// Texts to read and to edit, and groups with a title.
#include <cstring>
#include <utility>
#include <vector>

#include "host/clock.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/input.h"
#include "host/ferrow/text_edit/keys.h"
#include "host/ferrow/text_edit/lines.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/memory.h"
#include "host/mirel/string.h"
#include "host/text_edit.h"

namespace {

constexpr OSType textTag = 'text', stringTag = 'cfst', selectionTag = 'sele', textEditTag = 'than';

// For the string tag a new string is made, but only if there is room for its reference, so asking
// for the size alone makes none. For the other tag the full length is reported even if fewer bytes
// fit: 10 characters into 4 bytes copy 4 and report 10. No terminator is added.
OSErr giveText(const std::u16string& text, OSType tag, Size size, void* data, Size* actual) {
  if (tag == stringTag) {
    *actual = sizeof(MRStringRef);
    if (data && size >= *actual) {
      *static_cast<MRStringRef*>(data) =
          MRStringCreateWithCharacters(nullptr, text.data(), static_cast<MRIndex>(text.size()));
    }
    return noErr;
  }
  const std::string bytes = romanOf(text);
  *actual = static_cast<Size>(bytes.size());
  if (data) std::memcpy(data, bytes.data(), std::min(bytes.size(), static_cast<std::size_t>(size)));
  return noErr;
}
// With the string tag, data points to a reference to a string and not to characters.
std::u16string takeText(OSType tag, Size size, const void* data) {
  if (tag == stringTag) return unitsOf(*static_cast<const MRStringRef*>(data));
  return unitsOf({static_cast<const char*>(data), static_cast<std::size_t>(size)});
}
bool isText(OSType tag) { return tag == textTag || tag == stringTag; }

class StaticText : public ControlState {
 public:
  using ControlState::ControlState;
  void draw(const Rect& rect) override {
    FontMetrics font;
    GetFontMetrics(&font);
    const int height = font.ascent + font.descent + font.leading;
    int top = rect.top;
    const std::u16string text = withParameters(title);
    const std::vector<TextLine> lines = breakLines(text, rect.right - rect.left);
    for (std::size_t i = 0; i < lines.size(); ++i, top += height) {
      const LineInUse use(lines[i]);
      std::u16string_view shown = visiblePart(text, lines[i]);
      // The last one that is seen shows by its dots that there is more.
      const bool isLast = i + 1 < lines.size() && top + height + font.ascent > rect.bottom;
      // The rest of the whole text is passed instead of this line's share, so that it is too long
      // for the width and gets cut.
      if (isLast) shown = std::u16string_view(text).substr(static_cast<std::size_t>(lines[i].start));
      drawLine({cut(top), rect.left, cut(top + height), rect.right}, shown, lines[i].sideOfStart(),
               inkOf(drawState()));
      if (isLast) break;
    }
  }
  std::int16_t partAt(const Rect&, Point) override { return 0; }
  OSErr setData(OSType tag, Size size, const void* data) override {
    if (isText(tag)) {
      title = takeText(tag, size, data);
      show();
      return noErr;
    }
    // A font style is accepted but has no effect.
    return tag == fontStyleTag ? OSErr{noErr} : ControlState::setData(tag, size, data);
  }
  OSErr getData(OSType tag, Size size, void* data, Size* actual) override {
    return isText(tag) ? giveText(title, tag, size, data, actual)
                       : ControlState::getData(tag, size, data, actual);
  }
};

class EditText : public ControlState {
 public:
  explicit EditText(UXViewRef view) : ControlState(view) { ownPart = 5; }
  ~EditText() override { TEDispose(edit_); }

  void draw(const Rect& rect) override {
    fill(rect, paper);
    frame(rect, hasFocus ? accent : edgeOf(drawState()));
    if (!edit_) return;
    BackColor(whiteColor);
    (*edit_)->isActive = hasFocus && UXViewIsActive(view);
    TEUpdate(&rect, edit_);
  }

  // The text is laid out anew when the place or the title is another one.
  void changed() override {
    // The text record needs the window's port, so it cannot be made in the constructor. Until the
    // view is in a window the title just waits in the state, and the changed() called by
    // finishControl brings it in.
    const WindowRef window = UXViewGetWindow(view);
    if (!window) return;
    const CurrentPort port(window->port);
    const Rect inside = inset(place(), 2);
    const bool isNew = !edit_;
    if (isNew) edit_ = TENew(&inside, &inside);
    if (!edit_) return;
    Rect& destination = (*edit_)->destination;
    destination = (*edit_)->view = inside;
    // Where there is room for one line only, it goes on beyond the field's edge.
    if (const int line = (*edit_)->lineHeight; heightOf(inside) < 2 * line) {
      // This name hides the member of the same name up to the end of the block: here it is the
      // visible rectangle of the text, not the control's view.
      Rect& view = (*edit_)->view;
      InsetRect(&view, 0, -1);
      destination.right = destination.left;
      destination.top = cut(view.top + topOfOnlyLine(heightOf(view), line));
    }
    (*edit_)->scrolled = 0;
    // press() keeps the title equal to the text, so a mere change of place or value does not set
    // the text again.
    if (isNew || title != text()) setText(title);
    TECalText(edit_);
  }

  bool takesFocus() const override { return true; }
  void focusChanged() override {
    // Selects the whole text when the focus arrives, but leaves a selection that is already there.
    // After a click, follow() then replaces it with the place that was clicked.
    if (edit_ && hasFocus && (*edit_)->selectionStart == (*edit_)->selectionEnd) select(0, INT32_MAX);
  }

  std::int16_t follow(Point start, std::uint32_t modifiers) override {
    const WindowRef window = UXViewGetWindow(view);
    if (!hasFocus) SetKeyboardFocus(window, view, focusNext);
    if (!edit_) return 0;
    // Events can be handled while the mouse is followed, and the program may remove the control.
    // The view and its state are both held, since the loop and the return after the release still
    // use them.
    const UXViewRef held = UXViewRetain(view);
    const std::shared_ptr<ControlState> self = view->control;
    std::int32_t last = TEGetOffset(start, edit_);
    const TextRange pressed = pressedPart(last, modifiers);
    selectFrom(pressed, last);
    followMouse([&](Point mouse) {
      // Ends the tracking once the view is no longer in a window.
      if (!UXViewGetWindow(view)) return false;
      const std::int32_t now = TEGetOffset(localOf(mouse), edit_);
      if (now != last) selectFrom(pressed, now);
      last = now;
      return true;
    });
    UXViewRelease(held);
    return ownPart;
  }

  std::int16_t press(UniChar character, std::int16_t, std::uint32_t modifiers) override {
    if (!edit_) return 0;
    if (modifiers & modifierCommand) {
      switch (character) {
        case 'x':
          TECut(edit_);
          break;
        case 'c':
          TECopy(edit_);
          break;
        case 'v':
          TEPaste(edit_);
          break;
        case 'a':
          select(0, INT32_MAX);
          // Returns early because selecting does not alter the text, so the title needs no update.
          return ownPart;
        default:
          return 0;
      }
    } else if (character == '\t' || character == '\r' || character == 3 || character == 27 ||
               character == functionKey) {
      return 0;  // for the dialog
    } else if (!(modifiers & modifierShift && extendByKey(character))) {
      typeInto(edit_, character);
    }
    // getData and changed() rely on the title, so it has to follow each edit. If it did not, the
    // next changed() would find a difference and put the old text back.
    title = text();
    TESelView(edit_);
    show();
    return ownPart;
  }

  void idle() override {
    if (edit_ && hasFocus) TEIdle(edit_);
  }

  OSErr setData(OSType tag, Size size, const void* data) override {
    if (isText(tag)) {
      title = takeText(tag, size, data);
      changed();
      show();
      return noErr;
    }
    // Two numbers of 16 bits, start and end, make up the 4 bytes.
    if (tag == selectionTag && size >= 4) {
      const auto* const range = static_cast<const std::int16_t*>(data);
      select(range[0], range[1]);
      return noErr;
    }
    return tag == fontStyleTag ? OSErr{noErr} : ControlState::setData(tag, size, data);
  }
  OSErr getData(OSType tag, Size size, void* data, Size* actual) override {
    if (isText(tag)) return giveText(title, tag, size, data, actual);
    if (tag == textEditTag) {
      *actual = sizeof edit_;
      // This is the record itself and not a copy. The control still owns it and disposes of it in
      // its destructor.
      if (data && size >= *actual) *static_cast<TEHandle*>(data) = edit_;
      return noErr;
    }
    if (tag == selectionTag && edit_) {
      *actual = 4;
      const std::int16_t range[] = {cut((*edit_)->selectionStart), cut((*edit_)->selectionEnd)};
      if (data && size >= *actual) std::memcpy(data, range, sizeof range);
      return noErr;
    }
    return ControlState::getData(tag, size, data, actual);
  }

 private:
  void setText(const std::u16string& text) {
    TESetUnicodeText(text.data(), static_cast<std::int32_t>(text.size()), edit_);
  }
  // Copies the text out of the record, whose length counts UTF-16 units. The record must exist, so
  // callers check edit_ first.
  std::u16string text() const {
    return {reinterpret_cast<const UniChar*>(*(*edit_)->text), static_cast<std::size_t>((*edit_)->length)};
  }
  void select(std::int32_t start, std::int32_t end) {
    if (!edit_) return;  // there was no memory for it
    (*edit_)->isActive = hasFocus;
    TESetSelect(start, end, edit_);
  }

  // What stays selected while the mouse goes on: a word after a double click, with Shift from where the
  // selection began.
  TextRange pressedPart(int offset, std::uint32_t modifiers) {
    constexpr std::uint32_t soon = 32;
    const std::uint32_t now = TickCount();
    // A press is a double click if it falls on the same offset less than 32 ticks, about half a
    // second, after the last one. The exchange comes first so that the offset is remembered in any
    // case. The unsigned difference stays right when the tick count wraps round.
    const bool isDouble = std::exchange(lastPress_, offset) == offset && now - lastTime_ < soon;
    lastTime_ = now;
    if (modifiers & modifierShift) return {anchor(), anchor()};
    return isDouble ? wordAt(text(), offset) : TextRange{offset, offset};
  }
  // The pressed part always stays selected and the far end follows the offset. With a word from 4
  // to 9, offset 12 selects 4 to 12 and keeps 4 in place. Offset 2 selects 2 to 9 and keeps 9.
  void selectFrom(TextRange part, int offset) {
    anchor_ = offset < part.start ? part.end : part.start;
    select(std::min(part.start, offset), std::max(part.end, offset));
  }
  // The end of the selection that stays where it is. A program may have selected something else meanwhile.
  int anchor() const {
    return anchor_ == (*edit_)->selectionEnd ? (*edit_)->selectionEnd : (*edit_)->selectionStart;
  }
  // Moves the end that is not the anchor. The offset is empty for a key that does not move, and
  // then the selection is untouched and the key is left to press().
  bool extendByKey(UniChar key) {
    const int start = (*edit_)->selectionStart, end = (*edit_)->selectionEnd, stays = anchor();
    const auto offset = offsetAfterKey(edit_, stays == end ? start : end, key);
    if (offset) selectFrom({stays, stays}, *offset);
    return offset.has_value();
  }

  // Null until changed() finds a window, and also if the record could not be made, so the methods
  // that can run earlier check it.
  TEHandle edit_ = nullptr;
  // -1 is no offset in a text, so the first press cannot pass for the second of a double click.
  int anchor_ = 0, lastPress_ = -1;
  std::uint32_t lastTime_ = 0;
};

class GroupBox : public ControlState {
 public:
  // The feature lets AutoEmbedControl choose the box as a container for controls that lie within
  // it.
  explicit GroupBox(UXViewRef view) : ControlState(view) { view->features |= viewHoldsViews; }
  bool isOpaque() const override { return false; }
  void draw(const Rect& rect) override {
    Rect group = rect;
    if (!title.empty()) {
      constexpr int titleHeight = 16;
      drawLine({rect.top, cut(rect.left + 6), cut(rect.top + titleHeight), rect.right}, title, -1,
               inkOf(drawState()));
      // The frame begins below the title. With the top at 10, the title takes 10 to 26 and the
      // frame starts at 26. Without a title it has the whole rectangle.
      group.top = cut(group.top + titleHeight);
    }
    DrawThemePrimaryGroup(&group, drawState());
  }
  std::int16_t partAt(const Rect&, Point) override { return 0; }
};

}  // namespace

MadeControl makeText(UXViewRef view, std::int16_t kind) {
  // As with the panes, the variation in the low four bits plays no part in the choice.
  switch (kind & ~15) {
    case staticText:
      return std::make_shared<StaticText>(view);
    case editText:
      return std::make_shared<EditText>(view);
    case groupBox:
      return std::make_shared<GroupBox>(view);
    default:
      return nullptr;
  }
}
