/*
 * Answers the graphics calls without drawing anything, and keeps its tally in one shared record
 * that graphicsRecord hands out. The functions that give out formats and contexts succeed with the
 * addresses of statics, so callers get pointers that are not null. The PVL table they lead to
 * ignores its calls, except that begin counts a picture and clear counts an empty frame.
 */
#include "tests/ui/graphics/graphics.h"

#include <algorithm>

static GraphicsRecord record;

template <typename... Parameters>
static void ignore(void*, Parameters...) {}

static const PVLDispatch calls = {
    .viewport = ignore,
    .matrixMode = ignore,
    .loadIdentity = ignore,
    .ortho = ignore,
    .enable = ignore,
    .disable = ignore,
    .bindTexture = ignore,
    .begin = [](void*, std::uint32_t) { ++record.pictures; },
    .texCoord2f = ignore,
    .vertex2f = ignore,
    .end = ignore,
    .clearColor = ignore,
    .clear = [](void*, std::uint32_t) { ++record.white; },
    .flush = ignore,
};
static PVLContext under{&calls, nullptr};
static int format, context;

extern "C" {
GraphicsRecord* graphicsRecord() { return &record; }
void* vglChoosePixelFormat(const void*, std::int32_t, const std::int32_t*) { return &format; }
void vglDestroyPixelFormat(void*) {}
// The comma gives the address once the count has gone up. Every context has this same address, so
// only the balance with vglDestroyContext tells how many there are.
void* vglCreateContext(void*, void*) { return ++record.contexts, &context; }
bool vglDestroyContext(void*) { return --record.contexts, true; }
bool vglUpdateContext(void*) { return true; }
bool vglSetDrawable(void*, CGrafPtr) { return true; }
bool vglSetCurrentContext(void*) { return true; }
void vglSwapBuffers(void*) {}
bool vglEnable(void*, std::uint32_t) { return true; }
bool vglSetInteger(void*, std::uint32_t parameter, const std::int32_t* value) {
  constexpr std::uint32_t bufferRectangle = 202;
  if (parameter == bufferRectangle) std::copy_n(value, 4, record.place);
  return true;
}
std::uint32_t vglGetError() { return 0; }
bool vglGetPVLContext(void*, PVLContext** out) { return *out = &under, true; }
bool vglGetPVLPixelFormat(void*, void** out) { return *out = &format, true; }
}
