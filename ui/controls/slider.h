// One call to a slider: what its procedure works with, in the control's window and font.
#pragma once

#include "host/theme.h"
#include "ui/controls/dialog_control.h"

struct SliderCall {
  explicit SliderCall(ControlRef control);

  // For what is drawn into the current port.
  void useTitleFont() const;
  void useValueFont() const;

  // The middle of the thumb, or a tick, for a value.
  std::int16_t placeOf(std::int32_t value) const;
  Rect thumb(std::int32_t value) const;
  ThemeTrackDrawInfo trackInfo() const;

  const ControlRef control;
  DialogControlData* data;  // NULL before it is made
  const ControlPort port;
  Rect bounds, track;

 private:
  void useFont(std::int16_t font, std::int16_t size, std::uint8_t face) const;
};

// Where the labels begin, below track and ticks. Upside down they come first.
inline constexpr int labelsBelowTrack = 23;

void drawSlider(const SliderCall& slider, bool showBalloon);
// The outline of the balloon under the thumb. Draws nothing.
void makeBalloon(const SliderCall& slider, RgnHandle region);

// `force` redraws also when the value stays. The client hears of it.
void ChangeControlValue(ControlRef control, std::int32_t value, bool showBalloon, bool force);
