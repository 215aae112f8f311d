/*
 * Keeps account of what each window still has to draw, counted from the corner of its content.
 * Invalidating adds the seen part of an area to `update`, and validating takes it away.
 * BeginUpdate moves `update` onto the stack `updating` and narrows the port's visible area to it;
 * EndUpdate pops it and widens the port again. sendUpdate tells a window of its update and looks
 * afterwards whether BeginUpdate was called.
 */
#include "host/ferrow/windows/updates.h"

#include <algorithm>
#include <atomic>

#include "host/clock.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/port.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screen_use.h"

namespace {

// Since when the program draws an update; 0: it doesn't.
std::atomic<std::uint64_t> drawnSince = 0;

// Acts only when the first open update begins or the last one ends. Nested updates, or those of a
// second window, keep the time of the first.
void noteUpdates() {
  const bool isDrawn =
      std::ranges::any_of(allWindows(), [](WindowRef each) { return !each->updating.empty(); });
  if (isDrawn == (drawnSince != 0)) return;
  drawnSince = isDrawn ? HostNanoseconds() : 0;
  noteChange();
}

// Only what is seen needs drawing.
void addUpdate(WindowRef window, const SpanList& area) {
  // `shown` is global, from when the content stood at shownCorner. With that corner at h 200, v
  // 100, the global place h 250, v 120 becomes h 50, v 20, which can be compared with `area`.
  SpanList shown = window->shown;
  offset(shown, -window->shownCorner.h, -window->shownCorner.v);
  combine(shown, area, SetOperation::intersect, shown);
  // A new update after an empty one is offered at once. If something was pending already, it stays
  // left for later.
  if (window->update.empty()) window->isUpdateLeft = false;
  combine(window->update, shown, SetOperation::unite, window->update);
}

// Cuts what the port shows to what is being updated, or no longer.
void setVisible(OpaqueWindow& window) {
  // Worked out before the ScreenChange begins, which then spans only the assignment.
  const SpanList visible = drawablePart(window);
  const ScreenChange change;
  window.port->visible = visible;
}

bool needsUpdate(const OpaqueWindow& window) { return !window.isMinimized && !window.update.empty(); }

}  // namespace

// Starts from the seen part and cuts it with every open update, so nested ones can only narrow it.
// With none open, all that is seen can be drawn.
SpanList drawablePart(const OpaqueWindow& window) {
  if (window.isMinimized) return {};
  const Point corner = cornerInPort(window);
  SpanList part = window.shown;
  offset(part, -window.shownCorner.h, -window.shownCorner.v);
  for (const SpanList& update : window.updating) combine(part, update, SetOperation::intersect, part);
  offset(part, corner.h, corner.v);
  return part;
}

OSErr InvalWindowRect(WindowRef window, const Rect* rect) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidWindow(window) || !rect) return paramErr;
    addUpdate(window, SpanList(fromPort(*window, *rect)));
    return noErr;
  });
}

OSErr InvalWindowRgn(WindowRef window, RgnHandle region) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidWindow(window) || !region) return paramErr;
    SpanList area;
    readRegion(region, area);
    const Point corner = cornerInPort(*window);
    // The region comes in port coordinates; updates are kept from the content's corner.
    offset(area, -corner.h, -corner.v);
    addUpdate(window, area);
    return noErr;
  });
}

OSErr ValidWindowRect(WindowRef window, const Rect* rect) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidWindow(window) || !rect) return paramErr;
    combine(window->update, SpanList(fromPort(*window, *rect)), SetOperation::subtract, window->update);
    return noErr;
  });
}

void BeginUpdate(WindowRef window) {
  if (!IsValidWindow(window)) return;
  window->hasBegunUpdate = true;
  window->isUpdateLeft = false;
  withoutExceptions([&] {
    // Room is made first: if memory is short here, `update` has not been moved away and nothing is
    // lost.
    window->updating.reserve(window->updating.size() + 1);
    window->updating.push_back(std::move(window->update));
    // A moved-from list need not be empty.
    window->update.clear();
    setVisible(*window);
  });
  noteUpdates();
}

// Without a matching BeginUpdate this does nothing. The pop must come before setVisible, which
// reads what is left in `updating`. If that throws, updateScreens has to bring the port up to
// date.
void EndUpdate(WindowRef window) {
  if (!IsValidWindow(window) || window->updating.empty()) return;
  window->updating.pop_back();
  noteUpdates();
  const bool isWhole = withoutExceptions([&] {
    setVisible(*window);
    return true;
  });
  if (!isWhole) updateScreens();
}

// Gives the start of a drawing that is less than a second old, else 0, so a slow program is not
// waited for without end. Begun at 5 s, it is reported at 5.4 s but not at 6.2 s. The atomic is
// read once, so test and result agree.
std::uint64_t halfDrawnUpdate() {
  constexpr std::uint64_t patience = 1'000'000'000;
  const std::uint64_t since = drawnSince;
  return HostNanoseconds() - since < patience ? since : 0;
}

WindowRef windowToUpdate() {
  for (const WindowRef window : allWindows()) {
    if (window->isVisible && !window->isUpdateLeft && needsUpdate(*window)) return window;
  }
  return nullptr;
}

void offerLeftUpdates() {
  for (const WindowRef window : allWindows()) window->isUpdateLeft = false;
}

void sendUpdate(WindowRef window) {
  // Cleared first, so that afterwards hasBegunUpdate tells whether this event led to a
  // BeginUpdate. If not, the update is dropped, except after memFullErr, when it stays for another
  // try.
  window->hasBegunUpdate = window->isUpdateLeft = false;
  const OSErr result = tellWindow(window, windowUpdate);
  // Who does not want to draw is not asked for ever.
  if (IsValidWindow(window) && !window->hasBegunUpdate && result != memFullErr) window->update.clear();
}

void UpdateWindows() {
  withoutExceptions([&] {
    // Goes through a copy, because handlers may change the list; hence also the check of each
    // window.
    for (const WindowRef window : std::vector(allWindows())) {
      if (IsValidWindow(window) && window->hasStandardHandler && needsUpdate(*window)) sendUpdate(window);
    }
  });
}
