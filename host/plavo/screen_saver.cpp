/*
 * Holds the screen saver back until a deadline, which callers push thirty seconds ahead while
 * their port has a visible part on a screen.
 */
#include "host/plavo/screen_saver.h"

#include <atomic>

#include "host/clock.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/screen_saver.h"

namespace {

constexpr std::uint64_t second = 1'000'000'000, halfMinute = 30 * second;
std::atomic<std::uint64_t> heldUntil = 0;

bool isSeen(CGrafPtr port) {
  const ScreenUse use;
  if (!IsValidPort(port) || !port->pixMap || !*port->pixMap || !screenOf(*port->pixMap)) return false;
  const OwnedRgn visible(NewRgn());
  if (!visible) return false;
  GetPortVisRgn(port, visible.get());
  return !EmptyRgn(visible.get());
}

}  // namespace

bool isScreenSaverHeld() { return HostNanoseconds() < heldUntil; }

void HoldScreenSaver(CGrafPtr port) {
  const std::uint64_t now = HostNanoseconds(), until = now + halfMinute;
  // A deadline that would move by less than a second stays, which spares frequent callers the look
  // at the port: one set at 100 s for 130 s is renewed from 101 s on.
  if (until < heldUntil + second || !isSeen(port)) return;
  if (heldUntil.exchange(until) <= now) noteChange();  // the display's thread may sleep
}
