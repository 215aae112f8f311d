/*
 * Starts SDL's parts, one thread at a time, and hands out the desk's functions as one table behind
 * a single C symbol.
 */
#include "host/desk/library.h"

#include "host/desk/clipboard.h"
#include "host/desk/desk.h"
#include "host/desk/display.h"
#include "host/desk/points.h"
#include "host/desk/sound.h"
#include "host/mutex.h"

bool startPart(Uint32 part) {
  static Mutex mutex;
  const Lock lock(mutex);
  // SDL reads the hints while a part starts, so they must be set before.
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
  return SDL_InitSubSystem(part) == 0;
}

extern "C" __attribute__((visibility("default"))) const Desk* haldenDesk() {
  // In the order of Desk's members; it is static, so the pointer stays valid after the return.
  static constexpr Desk desk{connectDisplay,   displayPlaces,    pixelsInPoint,  keepsMenusInWindows,
                             setClipboardText, getClipboardText, addSoundDevices};
  return &desk;
}
