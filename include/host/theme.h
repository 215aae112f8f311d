// The look of the toolbox: each element is drawn in one place, for controls, dialogs, lists and windows, and
// for programs that draw such things themselves.
//
// All calls draw into the current port, in its coordinates, and leave its colours, pen and font as they were.
#pragma once

#include "host/grevel/ports.h"
#include "host/mirel/object.h"
#include "host/types.h"

enum ThemeDrawState : std::uint32_t {
  themeInactive = 0,
  themeActive = 1,
  themePressed = 2,
  themeUnavailable = 3
};

// --- Backgrounds

enum ThemeBrush : std::int16_t {
  dialogBackground = 1,
  inactiveDialogBackground = 2,
  alertBackground = 3,
  modelessDialogBackground = 5,
  listBackground = 10,
  whiteBackground = 31,
};
// What EraseRect and its like draw with from now on. The depth and whether the device has colours are those
// of where it will be drawn.
OSErr SetThemeBackground(ThemeBrush brush, std::int16_t depth, bool isColor);
RGBColor GetThemeBrushColor(ThemeBrush brush);

// The port's colours, patterns, pen and text mode, to put them back. `dispose` frees the state.
using ThemeDrawingState = struct OpaqueThemeState*;
OSErr GetThemeDrawingState(ThemeDrawingState* state);
OSErr SetThemeDrawingState(ThemeDrawingState state, bool dispose);
OSErr NormalizeThemeDrawingState();  // black on white, 1 x 1

// --- Text

enum ThemeFont : std::int16_t {
  themeSystemFont = 0,
  themeSmallSystemFont = 1,
  themeSmallEmphasizedSystemFont = 2,
  themeApplicationFont = 3,
  themeEmphasizedSystemFont = 4,
  themeCurrentPortFont = 200,
};
void UseThemeFont(ThemeFont font);
OSErr GetThemeFont(ThemeFont font, Str255 name, std::int16_t* size, std::uint8_t* style);

// Draws text in a font of the system into a rectangle of the current port, in as many lines as it takes.
void DrawThemeTextBox(MRStringRef text, ThemeFont font, const Rect* bounds);
// Draws one line, with the baseline at the pen.
OSErr DrawThemeText(MRStringRef text, ThemeFont font, ThemeDrawState state);
// The size that the text takes. `bounds->h` holds the width to wrap it to; `wrap` false: one line. The
// baseline, below 0, is counted from the bottom; its address may be NULL.
OSErr GetThemeTextDimensions(MRStringRef text, ThemeFont font, ThemeDrawState state, bool wrap, Point* bounds,
                             std::int16_t* baseline);

// Cuts a text to a width in the current port's font, with "..." in the place of what goes. 1 when it was cut. It
// may be in UTF-8 (host/stored_names.h).
enum TruncationPlace : std::int16_t { truncateEnd = 0, truncateMiddle = 0x4000 };
std::int16_t TruncString(std::int16_t width, Str255 text, TruncationPlace place);

// --- Frames

OSErr DrawThemeFocusRect(const Rect* rect, bool hasFocus);  // around the rectangle, 3 pixels wide
OSErr DrawThemeListBoxFrame(const Rect* rect, ThemeDrawState state);
OSErr DrawThemeEditTextFrame(const Rect* rect, ThemeDrawState state);
OSErr DrawThemePrimaryGroup(const Rect* rect, ThemeDrawState state);
OSErr DrawThemeSeparator(const Rect* rect, ThemeDrawState state);

// --- Buttons

enum ThemeButtonKind : std::uint16_t {
  themePushButton = 0,
  themeCheckBox = 1,
  themeRadioButton = 2,
  themeBevelButton = 3,
  themePopupButton = 5,
  themeDisclosureButton = 6,  // value 0 points right, 1 down
};
enum ThemeButtonAdornment : std::uint16_t {
  themeNoAdornment = 0,
  themeDefaultAdornment = 1,
  themeFocusAdornment = 4
};
struct ThemeButtonInfo {
  ThemeDrawState state;
  std::uint16_t value;
  std::uint16_t adornment;
};
// `previous` is what it looked like before; NULL: it was not there. `label`, which may be NULL, draws into
// the button.
using ThemeButtonLabelProcedure = void (*)(const Rect* bounds, ThemeButtonKind kind,
                                           const ThemeButtonInfo* info, Word data, std::int16_t depth,
                                           bool isColor);
OSErr DrawThemeButton(const Rect* rect, ThemeButtonKind kind, const ThemeButtonInfo* info,
                      const ThemeButtonInfo* previous, ThemeButtonLabelProcedure label, Word data);

// --- Tracks of scroll bars, sliders and progress bars

enum ThemeTrackKind : std::uint16_t {
  themeScrollBar = 0,
  themeMediumSlider = 2,
  themeProgressBar = 3,
  themeIndeterminateBar = 4,
};
enum ThemeTrackAttribute : std::uint16_t {
  trackIsHorizontal = 0x1,
  trackShowsThumb = 0x4,
  trackThumbIsNotGhost = 0x8,
};
enum ThemeThumbDirection : std::uint8_t { thumbPlain = 0, thumbUpward = 1, thumbDownward = 2 };
struct ThemeTrackDrawInfo {
  ThemeTrackKind kind;
  Rect bounds;
  std::int32_t minimum, maximum, value;
  std::uint16_t attributes;
  ThemeDrawState state;
  std::int32_t viewSize;          // of a scroll bar: how much of the range is seen
  ThemeThumbDirection direction;  // of a slider
  std::uint8_t phase;             // of an indeterminate bar
  std::int16_t pressedPart;       // see ControlPartCode; 0: none
};
OSErr DrawThemeTrack(const ThemeTrackDrawInfo* info);
OSErr GetThemeTrackThumbRgn(const ThemeTrackDrawInfo* info, RgnHandle thumb);
std::int16_t HitTestThemeTrack(const ThemeTrackDrawInfo* info, Point where);
OSErr DrawThemeTickMark(const Rect* rect, ThemeDrawState state);

// --- Icons: of the system's creator 'hlds', 'note', 'caut' and 'stop' are those of alerts.

using IconRef = const struct OpaqueIcon*;
OSErr GetIconRef(std::int16_t volume, OSType creator, OSType type, IconRef* icon);
OSErr ReleaseIconRef(IconRef icon);
OSErr PlotIconRef(const Rect* rect, IconRef icon);  // scaled to the rectangle

// A grey between two colours on a device, into `foreground`. False: the device has none.
bool GetGray(GDHandle device, const RGBColor* background, RGBColor* foreground);
