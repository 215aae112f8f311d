/*
 * Gives dialog controls what the host's controls lack: 32-bit values, snapping to a table, a
 * linked text item and a procedure to call on changes. The extra data lives in a handle attached
 * to the control; the getters and the setter use it when hasWideValues is set and otherwise go to
 * the host. ControlPort and StepTimer help with drawing and with repeated steps while a part is
 * held.
 */
#include "ui/controls/dialog_control.h"

#include <algorithm>

#include "host/clock.h"
#include "host/memory.h"
#include "kinemo/dialog_items.h"

// Null for a control without data, which most callers here allow for.
DialogControlData* dialogControlData(ControlRef control) {
  const Handle handle = GetControlDataHandle(control);
  return handle ? reinterpret_cast<DialogControlData*>(*handle) : nullptr;
}

DialogControlData* makeDialogControlData(ControlRef control) {
  // Cleared, so a new control has no wide values, no table and no linked item until somebody sets
  // them.
  const Handle handle = QRMemNewHandleClear(sizeof(DialogControlData));
  if (!handle) return nullptr;
  SetControlDataHandle(control, handle);
  // A reference that the program has set already is kept; disposeDialogControlData clears it only
  // if it is this handle.
  if (!GetControlReference(control)) SetControlReference(control, handle);
  auto* const data = reinterpret_cast<DialogControlData*>(*handle);
  data->minimum = GetControlMinimum(control);
  data->maximum = GetControlMaximum(control);
  data->value = GetControlValue(control);
  return data;
}

void disposeDialogControlData(ControlRef control) {
  const Handle handle = GetControlDataHandle(control);
  if (!handle) return;
  if (GetControlReference(control).to<Handle>() == handle) SetControlReference(control, {});
  // Detached before it is freed, so that nobody finds the old handle through the control.
  SetControlDataHandle(control, nullptr);
  QRMemDisposeHandle(handle);
}

std::int32_t GetExtendedControlMin(ControlRef control) {
  const DialogControlData* const data = dialogControlData(control);
  return data && data->hasWideValues ? data->minimum : GetControlMinimum(control);
}
std::int32_t GetExtendedControlMax(ControlRef control) {
  const DialogControlData* const data = dialogControlData(control);
  return data && data->hasWideValues ? data->maximum : GetControlMaximum(control);
}
std::int32_t GetExtendedControlValue(ControlRef control) {
  const DialogControlData* const data = dialogControlData(control);
  return data && data->hasWideValues ? data->value : GetControlValue(control);
}

namespace {

// Needs an ascending table with at least one value. Takes the nearest, and the upper one from the
// middle on: with 0, 10 and 25, 4 gives 0, 5 gives 10, 17 gives 25, and 30 stays at the last, 25.
std::int32_t snapped(const DialogControlSnapTable& table, std::int32_t value) {
  const std::int32_t* const end = table.values + table.count;
  const std::int32_t* const above = std::lower_bound(table.values, end, value);
  if (above == table.values) return *above;
  if (above == end) return end[-1];
  // In 64 bits, because the distance between two 32-bit values may not fit into 32.
  const std::int64_t low = above[-1], high = *above;
  return value == high || value >= low + (high - low) / 2 ? *above : above[-1];
}

}  // namespace

void SetExtendedControlValue(ControlRef control, std::int32_t value) {
  DialogControlData* const data = dialogControlData(control);
  if (data && data->snapTable && data->snapTable->count > 0) value = snapped(*data->snapTable, value);
  if (!data || !data->hasWideValues) {
    SetControlValue(control, asPlace(value));
    return;
  }
  data->value = value;
  // Another value of its own makes the host redraw the control.
  const std::int16_t minimum = GetControlMinimum(control);
  SetControlValue(control,
                  minimum == GetControlMaximum(control) ? minimum : asPlace(GetControlValue(control) + 1));
}

void selectLinkedItem(ControlRef control) {
  const DialogControlData* const data = dialogControlData(control);
  const auto item = static_cast<std::int16_t>(data ? data->linkedItem : 0);
  // From 0 to INT16_MAX selects the whole text. Item 0 means that none is linked.
  if (item) SelectDialogItemText(GetDialogFromWindow(GetControlOwner(control)), item, 0, INT16_MAX);
}

// The control must have its data by now. The linked item is written before the procedure is
// called, so that the procedure finds the new number there.
void announceDialogControl(ControlRef control) {
  const DialogControlData* const data = dialogControlData(control);
  if (const auto item = static_cast<std::int16_t>(data->linkedItem)) {
    const DialogRef dialog = GetDialogFromWindow(GetControlOwner(control));
    const std::int32_t value = GetExtendedControlValue(control);
    if (data->isFixed) {
      kmSetItemFixed(dialog, item, value, static_cast<std::int16_t>(data->fractionDigits));
    } else {
      kmSetItemNumber(dialog, item, value);
    }
    selectLinkedItem(control);
  }
  if (data->changed) data->changed(control, data->changedRefCon);
}

// The port and device are saved before SetPort replaces them; the colors and the font belong to
// the control's port and are read after it.
ControlPort::ControlPort(ControlRef control) : port_(GetWindowPort(GetControlOwner(control))) {
  GetGWorld(&previous_, &device_);
  SetPort(port_);
  GetForeColor(&foreground_);
  GetBackColor(&background_);
  GetPortText(port_, &font_);
}
ControlPort::~ControlPort() {
  // The window may have been closed meanwhile. Then there is nothing to restore in its port, but
  // the previous one is still set.
  if (!IsPortClosed(port_)) {
    SetPort(port_);
    SetPortText(port_, &font_);
    RGBForeColor(&foreground_);
    RGBBackColor(&background_);
  }
  SetGWorld(previous_, device_);
}

bool StepTimer::isDue(std::int32_t shortest) {
  const std::uint32_t now = TickCount();
  // The signed difference survives the wrap of the tick count: with next_ at 5 and now at
  // 0xFFFFFFFE it is -7, so the step is not due yet. A next_ of 0 lets the first step through at
  // once.
  if (next_ != 0 && static_cast<std::int32_t>(now - next_) < 0) return false;
  next_ = now + static_cast<std::uint32_t>(std::max(interval_, 0));
  // Each step shortens the wait by one tick down to shortest, so the steps get faster: from 10
  // with a shortest of 3, the waits are 10, 9, 8 and so on to 3.
  interval_ = std::max(interval_ - 1, shortest);
  return true;
}
