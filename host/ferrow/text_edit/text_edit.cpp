/*
 * Keeps an editable text field in a port: a record with the text, a selection of two offsets, a
 * font and two rectangles. Of the lines only a count is stored; code that needs them breaks the
 * text anew at the width of the destination, inside an EditPort that makes the field's port and
 * font current. Keys pass through typeInto, which either moves the selection with TESetSelect or
 * changes the text in replaceSelection, and both redraw the view. Cutting, copying and pasting go
 * through one string shared by all fields, which is written to and read from the scrap.
 */
#include "host/text_edit.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "host/big.h"
#include "host/clock.h"
#include "host/ferrow/text_edit/keys.h"
#include "host/ferrow/text_edit/lines.h"
#include "host/ferrow/theme/look.h"
#include "host/ferrow/views/view.h"
#include "host/grevel/mapping.h"
#include "host/grevel/port.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/scrap.h"
#include "host/text/units.h"

namespace {

// 16 × 1,048,576 = 16,777,216 characters, at two bytes each 33,554,432 bytes.
constexpr Size mostText = 16 << 20;  // characters
constexpr Size unitSize = sizeof(UniChar);

// A view straight into the block, not a copy: it holds only until the text is next changed, so it
// is taken anew at each use.
std::u16string_view textOf(const TERec& edit) {
  return {reinterpret_cast<const UniChar*>(*edit.text), static_cast<std::size_t>(edit.length)};
}

// What was cut or copied last.
std::u16string& cutText() {
  // Made at the first call and shared by all fields, so that text cut in one can be pasted into
  // another.
  static Lasting<std::u16string> text;
  return *text;
}

// Its text goes on beyond the edge of its view.
bool hasOneLine(const TERec& edit) { return edit.destination.right <= edit.destination.left; }

// What was copied as a whole line ends with a line break. A field of one line would seem empty behind it.
std::u16string inOneLine(std::u16string_view text) {
  constexpr std::u16string_view breaks = u"\r\n";
  // Text of nothing but breaks gives npos, and npos + 1 wraps to 0, so the line is empty. For
  // "ab\r\n" the last other character is at 1 and 2 characters stay.
  std::u16string line(text.substr(0, text.find_last_not_of(breaks) + 1));
  // Each break that is left inside becomes a space of its own, so "a\r\nb" gets two.
  std::ranges::replace_if(
      line, [&](char16_t c) { return breaks.find(c) != breaks.npos; }, u' ');
  return line;
}

// Makes the field's port and font current for one scope. Text is broken and measured in the
// current font, so linesOf, leftOf, placeOf and offsetNear need one of these alive in their
// caller.
class EditPort {
 public:
  // The clip is taken from the field's port directly, because members are set up before the body
  // makes that port current.
  explicit EditPort(const TERec& edit) : clip_(*edit.port) {
    GetPort(&port_);
    SetPort(edit.port);
    GetPortText(edit.port, &text_);
    SetPortText(edit.port, &edit.font);
  }
  ~EditPort() {
    // Counts on the field's port being current again by now. Its text settings go back first, then
    // the port that was current before.
    CGrafPtr port;
    GetPort(&port);
    SetPortText(port, &text_);
    SetPort(port_);
  }
  EditPort(const EditPort&) = delete;
  EditPort& operator=(const EditPort&) = delete;

  void clipTo(const Rect& rect) const { clip_.cutTo(rect); }

 private:
  CGrafPtr port_;
  // Belongs to the field's port, not to port_.
  TextSettings text_;
  const KeptClip clip_;
};

// Callers take a line from the result without asking whether there is one, so they count on at
// least one line, even for empty text.
std::vector<TextLine> linesOf(const TERec& edit) {
  return breakLines(textOf(edit), edit.destination.right - edit.destination.left);
}

// Of the first line, in the port; it may lie far outside.
int topOf(const TERec& edit) { return edit.destination.top - edit.scrolled; }

// Kept free at the right edge, so that a caret behind the last letter still falls inside.
constexpr int caretWidth = 1;

// In a destination from 0 to 200 a line of 50 pixels starts at 149 when it is flush right (150
// less the caret) and at 75 when centred. A line wider than the destination starts at its left
// edge, because the indent is held at 0 or more.
int leftOf(const TERec& edit, const TextLine& line) {
  const Rect& all = edit.destination;
  const int width = widthOfLine(visiblePart(textOf(edit), line));
  // The default follows the direction of each line, so lines of one text may stand at different
  // sides.
  const bool isToRight =
      edit.justification == flushRight || (edit.justification == flushDefault && line.runsToLeft);
  // A field of one line has no width of its own to align in, so text that fits is set against the
  // view. With a right edge of 100 and a width of 30 it starts at 69. Wider text starts at the
  // left of the destination, which TEScroll moves.
  if (isToRight && hasOneLine(edit) && width < edit.view.right - edit.view.left - caretWidth)
    return edit.view.right - caretWidth - width;
  const int free = all.right - all.left - width;
  return all.left + std::max(isToRight ? free - caretWidth : edit.justification == center ? free / 2 : 0, 0);
}

// Where the caret before an offset stands, and the offset whose caret is nearest to a place.
int placeOf(const TERec& edit, const TextLine& line, int offset) {
  const LineInUse use(line);
  const std::u16string_view text = visiblePart(textOf(edit), line);
  // Offsets in the record count from the start of the text, those of the text calls from the start
  // of the line. That is why line.start is taken off here and added in offsetNear.
  return leftOf(edit, line) +
         UnicodeTextPlace(text.data(), static_cast<std::int32_t>(text.size()), offset - line.start);
}
int offsetNear(const TERec& edit, const TextLine& line, int place) {
  const LineInUse use(line);
  const std::u16string_view text = visiblePart(textOf(edit), line);
  return line.start +
         UnicodeTextOffset(text.data(), static_cast<std::int32_t>(text.size()), place - leftOf(edit, line));
}

std::size_t lineAt(const std::vector<TextLine>& lines, int offset) {
  std::size_t line = 0;
  while (line + 1 < lines.size() && lines[line + 1].start <= offset) ++line;
  return line;
}

bool runsToLeftAt(const TERec& edit, int offset) {
  const EditPort port(edit);
  const std::vector<TextLine> lines = linesOf(edit);
  return lines[lineAt(lines, offset)].runsToLeft;
}

Point pointOf(const TERec& edit, int offset) {
  const EditPort port(edit);
  const std::vector<TextLine> lines = linesOf(edit);
  const std::size_t i = lineAt(lines, offset);
  return {cut(topOf(edit) + (static_cast<int>(i) + 1) * edit.lineHeight),
          cut(placeOf(edit, lines[i], offset))};
}

// The clock alone decides, no state is kept: the caret shows in the first 32 of each 64 ticks. At
// tick 100 it is hidden, as 100 % 64 is 36.
bool showsCaret(const TERec& edit) {
  constexpr std::uint32_t blink = 32;
  return edit.isActive && edit.selectionStart == edit.selectionEnd && TickCount() % (2 * blink) < blink;
}

// Erases and repaints what area and view share. In each line the selection goes first, since it
// would otherwise cover the letters.
void draw(const TERec& edit, const Rect& area) {
  const EditPort port(edit);
  const PenAndColors colors;
  Rect visible;
  if (!SectRect(&edit.view, &area, &visible)) return;
  // Lines are drawn whole, so without the clip one that is only partly in sight would paint beyond
  // the area.
  port.clipTo(visible);
  EraseRect(&visible);
  const std::vector<TextLine> lines = linesOf(edit);
  const OwnRegion selected;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const TextLine& line = lines[i];
    const int top = topOf(edit) + static_cast<int>(i) * edit.lineHeight;
    // Lines that end above are passed over, and the first that begins below ends the loop, as
    // those after it lie lower still.
    if (top + edit.lineHeight <= visible.top) continue;
    if (top >= visible.bottom) break;
    const LineInUse use(line);
    const int left = leftOf(edit, line);
    const std::u16string_view seen = visiblePart(textOf(edit), line);
    const auto count = static_cast<std::int32_t>(seen.size());
    // Cuts the selection to this line. For a line from 10 to 20, a selection from 5 to 14 becomes
    // 10 to 14; outside the selection both ends meet and nothing is painted.
    const int from = std::clamp<int>(edit.selectionStart, line.start, line.visibleEnd),
              to = std::clamp<int>(edit.selectionEnd, line.start, line.visibleEnd);
    if (edit.isActive && from < to) {
      const Rect place{cut(top), cut(left), cut(top + edit.lineHeight), cut(left)};
      // Where text runs in both directions, neighbouring offsets may stand apart on the line. A
      // region can hold such separate pieces, a rectangle cannot.
      GetUnicodeTextRegion(seen.data(), count, from - line.start, to - line.start, &place, selected);
      RGBForeColor(&selection);
      PaintRgn(selected);
    }
    RGBForeColor(&ink);
    MoveTo(cut(left), cut(top + edit.fontAscent));
    DrawUnicodeText(seen.data(), count);
  }
  // In the dark half of the blink nothing is drawn here, and the erasing above has already taken
  // the caret away.
  if (showsCaret(edit)) {
    const std::size_t i = lineAt(lines, edit.selectionStart);
    const int top = topOf(edit) + static_cast<int>(i) * edit.lineHeight;
    const int h = placeOf(edit, lines[i], edit.selectionStart);
    ::line(top, h, top + edit.lineHeight - 1, h, ink);
  }
}

// Typing, deleting and pasting all end here; empty text only deletes. Needs 0 <= selectionStart <=
// selectionEnd <= length, which TESetSelect keeps.
void replaceSelection(TEHandle handle, std::u16string_view text) {
  TERec& edit = **handle;
  const Size replaced = edit.selectionEnd - edit.selectionStart;
  // The selection is counted as gone already: a full field with 10 characters selected still takes
  // 10. What goes beyond is dropped from the end of the new text.
  const Size length = std::min<Size>(static_cast<Size>(text.size()), mostText - (edit.length - replaced));
  // Without a pattern to look for, Munger replaces the given bytes at the offset. A null
  // replacement would make it change nothing, so empty text still needs a pointer that is not
  // null.
  Munger(edit.text, edit.selectionStart * unitSize, nullptr, replaced * unitSize,
         text.empty() ? u"" : text.data(), length * unitSize);
  // Length and selection have not been touched yet, so they still fit the old text.
  if (MemError() != noErr) return;
  edit.length = static_cast<std::int32_t>(GetHandleSize(edit.text) / unitSize);
  // With 3 to 5 selected and 4 characters put in, both ends become 7: the caret stands behind the
  // new text.
  edit.selectionStart = edit.selectionEnd = static_cast<std::int32_t>(edit.selectionStart + length);
  TECalText(handle);
  draw(edit, edit.view);
}

// The offset that lies so many lines further, at about the same place.
int offsetInOtherLine(const TERec& edit, int start, int step) {
  const EditPort port(edit);
  const std::vector<TextLine> lines = linesOf(edit);
  const std::size_t now = lineAt(lines, start);
  // From the first line up goes to the very start, from the last line down to the very end. This
  // keeps the index below in range for the steps of -1 and 1 that offsetAfterKey passes.
  if (step < 0 && now == 0) return 0;
  if (step > 0 && now + 1 == lines.size()) return edit.length;
  const TextLine& from = lines[now];
  // A step of -1 becomes the largest std::size_t, and the sum wraps round to the right line: from
  // 3 to 2.
  const TextLine& to = lines[now + static_cast<std::size_t>(step)];
  // The place is measured from the present offset and not remembered, so after a short line the
  // caret does not return to its former column.
  return offsetNear(edit, to, placeOf(edit, from, start));
}

// These codes arrive in the same stream as text. A code without a case in typeInto or
// offsetAfterKey is typed in as a character, so a new key needs a case there.
enum TextKey : UniChar {
  home = 1,
  end = 4,
  backspace = 8,
  pageUp = 11,
  pageDown = 12,
  left = 28,
  right = 29,
  up = 30,
  down = 31,
  forwardDelete = 127
};

// Turns away null, an emptied handle and a block of another size. The record must therefore keep
// exactly this size.
bool isTextEdit(TEHandle edit) {
  return edit && *edit && GetHandleSize(reinterpret_cast<Handle>(edit)) == sizeof(TERec);
}

}  // namespace

// Takes the current port and its present font, so both must be set before. The cleared record
// starts inactive, without text, with the caret at 0.
TEHandle TENew(const Rect* destination, const Rect* view) {
  const auto handle = reinterpret_cast<TEHandle>(NewHandleClear(sizeof(TERec)));
  const Handle text = NewHandle(0);
  if (!handle || !text) {
    if (handle) DisposeHandle(reinterpret_cast<Handle>(handle));
    if (text) DisposeHandle(text);
    return nullptr;
  }
  // Functions here hold references to the record across calls that may move memory, so it stays
  // locked for its whole life.
  HLock(reinterpret_cast<Handle>(handle));
  TERec& edit = **handle;
  edit.destination = *destination;
  edit.view = *view;
  GetPort(&edit.port);
  GetPortText(edit.port, &edit.font);
  edit.text = text;
  TECalText(handle);
  return handle;
}
void TEDispose(TEHandle edit) {
  if (!isTextEdit(edit)) return;
  // Only the record leads to the inner blocks, so they go first. The one for bytes exists only
  // after TEGetText.
  DisposeHandle((*edit)->text);
  if ((*edit)->bytes) DisposeHandle((*edit)->bytes);
  DisposeHandle(reinterpret_cast<Handle>(edit));
}

// Replaces the whole text and puts the caret at its end, but draws nothing. A negative count is
// taken as 0, and if the copy fails the length and selection stay.
void TESetUnicodeText(const UniChar* text, std::int32_t count, TEHandle handle) {
  if (!isTextEdit(handle)) return;
  TERec& edit = **handle;
  const Size length = std::clamp<Size>(count, 0, mostText);
  if (QRMemPtrToXHand(text, edit.text, length * unitSize) != noErr) return;
  edit.length = static_cast<std::int32_t>(length);
  edit.selectionStart = edit.selectionEnd = edit.length;
  TECalText(handle);
}
void TESetText(const void* text, Size length, TEHandle edit) {
  if (!text && length > 0) return;
  withoutExceptions([&] {
    length = std::clamp<Size>(length, 0, mostText);
    const std::u16string units = unitsOf({static_cast<const char*>(text), static_cast<std::size_t>(length)});
    // Relies on unitsOf making one unit of each byte, since the length in bytes serves as the
    // count of units.
    TESetUnicodeText(units.data(), static_cast<std::int32_t>(length), edit);
  });
}
// The result belongs to the field: the next call fills the same block again and TEDispose frees
// it, so callers must not dispose of it.
Handle TEGetText(TEHandle handle) {
  if (!isTextEdit(handle)) return {};
  return withoutExceptions([&]() -> Handle {
    TERec& edit = **handle;
    const std::string roman = romanOf(textOf(edit));
    if (!edit.bytes) edit.bytes = NewHandle(0);
    const auto size = static_cast<Size>(roman.size());
    return edit.bytes && QRMemPtrToXHand(roman.data(), edit.bytes, size) == noErr ? edit.bytes : nullptr;
  });
}

// Has to run after each change of text or font, because drawing and hit testing use the height and
// ascent left here. An ascent of 12, a descent of 3 and a leading of 1 give lines of 16.
void TECalText(TEHandle handle) {
  if (!isTextEdit(handle)) return;
  withoutExceptions([&] {
    TERec& edit = **handle;
    const EditPort port(edit);
    FontMetrics font;
    GetFontMetrics(&font);
    edit.lineHeight = cut(font.ascent + font.descent + font.leading);
    edit.fontAscent = font.ascent;
    edit.lineCount = static_cast<std::int32_t>(linesOf(edit).size());
  });
}
// Shows at the next drawing. The lines need no new count, as alignment does not change where they
// break.
void TESetAlignment(TextJustification justification, TEHandle edit) {
  if (!isTextEdit(edit)) return;
  (*edit)->justification = justification;
}

void TEIdle(TEHandle handle) {
  if (!isTextEdit(handle)) return;
  withoutExceptions([&] {
    const TERec& edit = **handle;
    if (!edit.isActive || edit.selectionStart != edit.selectionEnd) return;
    const Point caret = pointOf(edit, edit.selectionStart);
    // A strip of three pixels is enough for the blink: a caret at 50 repaints 49 up to 52.
    const Rect place{cut(caret.v - edit.lineHeight), cut(caret.h - 1), caret.v, cut(caret.h + 2)};
    draw(edit, place);
  });
}
void TEUpdate(const Rect* rect, TEHandle edit) {
  if (!isTextEdit(edit)) return;
  withoutExceptions([&] { draw(**edit, *rect); });
}

// Sideways both edges of the destination move, so its width and the line breaks stay. Up and down
// only scrolled changes: a dv of -16 adds 16 to it, and topOf comes out 16 higher up.
void TEScroll(std::int32_t dh, std::int32_t dv, TEHandle edit) {
  if (!isTextEdit(edit)) return;
  withoutExceptions([&] {
    OffsetRect(&(*edit)->destination, cut(dh), 0);
    (*edit)->scrolled -= dv;
    draw(**edit, (*edit)->view);
  });
}
void TESelView(TEHandle handle) {
  if (!isTextEdit(handle)) return;
  withoutExceptions([&] {
    const TERec& edit = **handle;
    const Point place = pointOf(edit, edit.selectionEnd);
    const int top = place.v - edit.lineHeight, height = heightOf(edit.view);
    int dv = 0, dh = 0;
    // With a view from 0 to 100 and the foot of the line at 130, dv is -30. The top is looked at
    // afterwards, so it wins where both do not fit.
    if (place.v > edit.view.bottom) dv = edit.view.bottom - place.v;
    if (top + dv < edit.view.top) dv = edit.view.top - top;
    // A view lower than one line cannot show it whole, so this overrules both steps above.
    if (height < edit.lineHeight) dv = edit.view.top + topOfOnlyLine(height, edit.lineHeight) - top;
    // The right edge itself is already outside: a caret at 100 in a view that ends at 100 moves by
    // -1.
    if (place.h >= edit.view.right) dh = edit.view.right - 1 - place.h;
    if (place.h + dh < edit.view.left) dh = edit.view.left - place.h;
    if (dh || dv) TEScroll(dh, dv, handle);
  });
}

// A line of 16 in a field of 21 starts at (21 - 15) / 2 = 3. In a field of 12 it starts at -1,
// since the division rounds towards zero.
int topOfOnlyLine(int heightOfField, int heightOfLine) {
  constexpr int gap = 1;  // to the next line
  return (heightOfField - (heightOfLine - gap)) / 2;
}

// Only works out the new offset and moves nothing. No value means that the key is not one for
// moving. The handle is not checked here, so callers must do that.
std::optional<int> offsetAfterKey(TEHandle handle, int offset, UniChar key) {
  const TERec& edit = **handle;
  switch (key) {
    case home:
      return 0;
    case end:
      return edit.length;
    case left:
    case right:
      // Offsets grow in reading order, so in a line that runs to the left the left arrow leads to
      // the next letter.
      return (key == left) != runsToLeftAt(edit, offset) ? letterBefore(textOf(edit), offset)
                                                         : letterAfter(textOf(edit), offset);
    case up:
    case down:
      return offsetInOtherLine(edit, offset, key == up ? -1 : 1);
    default:
      return std::nullopt;
  }
}

void typeInto(TEHandle handle, UniChar character) {
  if (!isTextEdit(handle)) return;
  withoutExceptions([&] {
    TERec& edit = **handle;
    const bool hasSelection = edit.selectionStart < edit.selectionEnd;
    switch (character) {
      case backspace:
        // Without a selection the letter before the caret becomes one, and is then deleted like
        // any other.
        if (!hasSelection) edit.selectionStart = letterBefore(textOf(edit), edit.selectionStart);
        replaceSelection(handle, {});
        break;
      case forwardDelete:
        if (!hasSelection) edit.selectionEnd = letterAfter(textOf(edit), edit.selectionEnd);
        replaceSelection(handle, {});
        break;
      // Caught here, as the default case would type their codes into the text.
      case pageUp:
      case pageDown:
        break;
      default:
        if (const auto offset = offsetAfterKey(handle, edit.selectionEnd, character)) {
          // Sideways a selection is left at its edge.
          const int edge = *offset < edit.selectionEnd ? edit.selectionStart : edit.selectionEnd;
          // With 3 to 8 selected, left leads to 7, which is below 8, so the caret goes to 3; right
          // leaves it at 8. Other keys move on from the end of the selection.
          const bool isLeft = hasSelection && (character == left || character == right);
          TESetSelect(isLeft ? edge : *offset, isLeft ? edge : *offset, handle);
        } else {
          replaceSelection(handle, {&character, 1});
        }
    }
  });
}

void TEKey(char character, TEHandle edit) { typeInto(edit, unitOf(character)); }

void TESetSelect(std::int32_t start, std::int32_t end, TEHandle handle) {
  if (!isTextEdit(handle)) return;
  withoutExceptions([&] {
    TERec& edit = **handle;
    // The start is clamped first and then bounds the end: in a text of 10, a call with 12 and 4
    // gives 10 and 10.
    edit.selectionStart = std::clamp<std::int32_t>(start, 0, edit.length);
    edit.selectionEnd = std::clamp<std::int32_t>(end, edit.selectionStart, edit.length);
    draw(edit, edit.view);
  });
}

void TEDelete(TEHandle edit) {
  if (!isTextEdit(edit)) return;
  withoutExceptions([&] { replaceSelection(edit, {}); });
}
static OSErr copySelection(TEHandle handle) {
  return withoutExceptions([&]() -> OSErr {
    const TERec& edit = **handle;
    if (edit.selectionStart == edit.selectionEnd) return noErr;  // what was copied before stays
    cutText() = textOf(edit).substr(static_cast<std::size_t>(edit.selectionStart),
                                    static_cast<std::size_t>(edit.selectionEnd - edit.selectionStart));
    return TEToScrap();
  });
}
void TECopy(TEHandle edit) {
  if (!isTextEdit(edit)) return;
  copySelection(edit);
}
void TECut(TEHandle edit) {
  if (!isTextEdit(edit)) return;
  // The text goes only when the copy has succeeded, so a scrap that fails does not lose it.
  if (copySelection(edit) == noErr) TEDelete(edit);
}
void TEPaste(TEHandle edit) {
  if (!isTextEdit(edit)) return;
  withoutExceptions([&] {
    // On an error cutText keeps what it had, and that is pasted.
    TEFromScrap();
    replaceSelection(edit, hasOneLine(**edit) ? inOneLine(cutText()) : cutText());
  });
}

std::int32_t TEGetOffset(Point local, TEHandle handle) {
  if (!isTextEdit(handle)) return {};
  return withoutExceptionsOr<std::int32_t>(0, [&] {
    const TERec& edit = **handle;
    const EditPort port(edit);
    const std::vector<TextLine> lines = linesOf(edit);
    // The max avoids a division by zero. Places above or below the text fall to the first or last
    // line through the clamp.
    const int row = (local.v - topOf(edit)) / std::max<int>(edit.lineHeight, 1);
    const TextLine& line =
        lines[static_cast<std::size_t>(std::clamp(row, 0, static_cast<int>(lines.size()) - 1))];
    return static_cast<std::int32_t>(offsetNear(edit, line, local.h));
  });
}

// Draws through a field that lives only for this call. It is never active, so neither caret nor
// selection shows, and text beyond the box is clipped.
void TETextBox(const void* text, Size length, const Rect* box, TextJustification justification) {
  EraseRect(box);
  const TEHandle edit = TENew(box, box);
  if (!edit) return;
  TESetText(text, length, edit);
  TESetAlignment(justification, edit);
  TEUpdate(box, edit);
  TEDispose(edit);
}

OSErr TEToScrap() {
  return withoutExceptions([&] {
    const std::string roman = romanOf(cutText());
    const std::vector<Big<UniChar>> units(cutText().begin(), cutText().end());
    // Both forms are ready before the scrap is cleared, so running out of memory while converting
    // leaves the old contents in place.
    ClearScrap();
    const OSErr error = PutScrapFlavor('TEXT', roman.data(), static_cast<Size>(roman.size()));
    if (error != noErr) return error;
    return PutScrapFlavor('utxt', units.data(), static_cast<Size>(units.size()) * unitSize);
  });
}
OSErr TEFromScrap() {
  return withoutExceptions([&]() -> OSErr {
    const OwnedHandle bytes(NewHandle(0));
    if (!bytes) return memFullErr;
    // The form with full characters is preferred; 'TEXT' serves only when it cannot be had.
    // TEToScrap writes the units as Big<UniChar>, so both sides must agree on that.
    const bool isUnicode = GetScrapFlavorData('utxt', bytes) == noErr;
    const OSErr error = isUnicode ? OSErr{noErr} : GetScrapFlavorData('TEXT', bytes);
    if (error != noErr) return error;
    const auto size = static_cast<std::size_t>(GetHandleSize(bytes));
    if (isUnicode) {
      const auto* const first = reinterpret_cast<const Big<UniChar>*>(*Handle{bytes});
      // An odd last byte is dropped: 7 bytes give 3 units.
      cutText().assign(first, first + size / sizeof(UniChar));
    } else {
      cutText() = unitsOf({*Handle{bytes}, size});
    }
    return noErr;
  });
}
