// The slider and the knob that the library brings for dialogs: controls of kind 1600 to 1615 and 1632 to
// 1647.
#pragma once

#include "host/controls.h"
#include "host/grevel/worlds.h"
#include "host/text.h"

// What the low 4 bits of a slider's kind leave out.
enum DialogSliderVariation : std::uint16_t {
  sliderClicksMissTicks = 0x1,
  sliderHasNoTicks = 0x2,
  sliderHasNoLabels = 0x4,
  sliderShowsNumbers = 0x8,  // in place of percentages and names, and only while it is moved
};

// The only values that a control may take, in ascending order. It stays the client's.
struct DialogControlSnapTable {
  std::int32_t count;
  std::int32_t values[1];
};

// What both controls keep. It is the handle in the control's reference value, unless the client had a value
// of its own there. Clients set what is marked so, and redraw the control.
//
// Packed where addresses have 4 bytes: the layout that callers there know.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct DialogControlData {
  std::int16_t font, fontSize;  // of values and labels
  std::uint8_t fontFace;
  Handle labels;  // names of values: a count, then each value with its text
  std::int32_t step;
  std::int32_t tickCount;  // that there is room for or not
  std::uint8_t hasTickLabels;
  std::uint8_t showsPercent;
  std::uint8_t clicksSnap;
  std::uint8_t thumbSnaps;         // set by clients
  std::uint8_t showsValueInMoves;  // in a balloon under the thumb
  std::uint8_t alwaysShowsValue;
  std::uint8_t isUpsideDown;  // set by clients
  std::int32_t margin;
  std::int32_t neededHeight;
  Rect track;  // where the control draws
  std::int16_t titleFont, titleFontSize;
  std::uint8_t titleFontFace;
  GWorldPtr offscreen;
  std::uint8_t hasWideValues;      // the next three hold the truth, not the control's own
  std::uint8_t isFixed;            // 16.16; set by clients
  std::uint8_t resetsWithCommand;  // set by clients
  std::int32_t minimum, maximum, value;
  std::int32_t resetValue;      // set by clients
  std::int32_t fractionDigits;  // set by clients; the low 16 bits count
  std::int32_t drawnTickCount;
  std::int16_t lowPercent, highPercent;
  std::int32_t hitPart;
  void (*changed)(ControlRef control, Word refCon);  // set by clients
  Word changedRefCon;
  std::int32_t linkedItem;            // of the dialog, which shows the value; set by clients, 0: none
  DialogControlSnapTable* snapTable;  // set by clients
  std::uint8_t isBusy;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(DialogControlData) == 106);
#endif
