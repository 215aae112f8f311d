// What the slider and the knob share: their record, and values of 32 bits.
#pragma once

#include <vector>

#include "host/collections.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/mirel/owned.h"
#include "kinemo/dialog_controls.h"

std::int32_t DialogSliderCDEF(std::int16_t variation, ControlRef control, std::int16_t message,
                              Word parameter);
std::int32_t DialogKnobCDEF(std::int16_t variation, ControlRef control, std::int16_t message, Word parameter);

// NULL: there was no memory for it.
DialogControlData* dialogControlData(ControlRef control);
// A cleared record, in the control and, where that is free, in its reference value. NULL without memory.
DialogControlData* makeDialogControlData(ControlRef control);
void disposeDialogControlData(ControlRef control);

std::int32_t GetExtendedControlMin(ControlRef control);
std::int32_t GetExtendedControlMax(ControlRef control);
std::int32_t GetExtendedControlValue(ControlRef control);
// Goes to the nearest value of the snap table, where there is one.
void SetExtendedControlValue(ControlRef control, std::int32_t value);

// Shows the value in the linked item, and tells the client.
void announceDialogControl(ControlRef control);
void selectLinkedItem(ControlRef control);

// The host redraws a control whose value is set, and that comes back here: a busy one does nothing.
class BusyControl {
 public:
  explicit BusyControl(DialogControlData& data) : data_(data) { data.isBusy = 1; }
  ~BusyControl() { data_.isBusy = 0; }
  BusyControl(const BusyControl&) = delete;
  BusyControl& operator=(const BusyControl&) = delete;

 private:
  DialogControlData& data_;
};

// Keeps a control while it follows the mouse: its client hears of every step, and may dispose of it.
class FollowingControl {
 public:
  explicit FollowingControl(ControlRef control) : control_(UXViewRetain(control)) {}
  ~FollowingControl() { UXViewRelease(control_); }
  FollowingControl(const FollowingControl&) = delete;
  FollowingControl& operator=(const FollowingControl&) = delete;

  bool isThere() const { return GetControlOwner(control_); }
  bool goesOn() const { return isThere() && StillDown(); }

 private:
  const ControlRef control_;
};

// The control's window as the current port; port, colours and font are as before at the end.
class ControlPort {
 public:
  explicit ControlPort(ControlRef control);
  ~ControlPort();
  ControlPort(const ControlPort&) = delete;
  ControlPort& operator=(const ControlPort&) = delete;

  CGrafPtr port() const { return port_; }
  const TextSettings& font() const { return font_; }

 private:
  CGrafPtr previous_ = nullptr, port_;
  GDHandle device_ = nullptr;
  RGBColor foreground_, background_;
  TextSettings font_;
};

inline bool isDimmed(ControlRef control) { return GetControlHilite(control) >= disabledPart; }
constexpr std::int16_t asPlace(std::int64_t place) {
  return static_cast<std::int16_t>(place < -32768 ? -32768 : place > 32767 ? 32767 : place);
}

// Knows when the next step of a pressed control is due: each one comes sooner than the last.
class StepTimer {
 public:
  bool isDue(std::int32_t shortest);
  void restart() { interval_ = first; }

 private:
  static constexpr std::int32_t first = 10;
  std::int32_t interval_ = first;
  std::uint32_t next_ = 0;
};
