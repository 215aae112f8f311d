// Full-screen mode.
#pragma once

#include "kinemo/full_screen.h"

[[nodiscard]] OSErr BeginFullScreen_priv(void** state, GDHandle screen, std::int16_t* width,
                                         std::int16_t* height, WindowRef* window, const RGBColor* color,
                                         std::uint32_t flags);
[[nodiscard]] OSErr EndFullScreen_priv(void* state, std::uint32_t flags);

// For a process that leaves the library: gives back the screens that it still has.
void endAllFullScreens();
