/*
 * Forwards the start and end of full-screen display through enter; the caller holds the state
 * pointer in between, passing its address first and its value later.
 */
#include "kinemo/full_screen.h"

#include "entry/enter.h"
#include "movie/full_screen.h"

OSErr BeginFullScreen(void** state, GDHandle screen, std::int16_t* width, std::int16_t* height,
                      WindowRef* window, const RGBColor* color, std::uint32_t flags) {
  return enter(BeginFullScreen_priv, state, screen, width, height, window, color, flags);
}
OSErr EndFullScreen(void* state, std::uint32_t flags) { return enter(EndFullScreen_priv, state, flags); }
