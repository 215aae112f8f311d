/*
 * Describes a pixel buffer as a texture with a fixed target and the name 0, and gives the corners
 * of its image.
 */
#include "host/opengl.h"

// A rectangle, whose coordinates are pixels; the first row is the uppermost.
std::uint32_t VIOpenGLTextureGetTarget(VIPixelBufferRef) { return 0x84F5; }
std::uint32_t VIOpenGLTextureGetName(VIPixelBufferRef) { return 0; }

// Takes the buffer's full width and height, not fractions of 1: 640 by 480 gives (0, 480) at the
// lower left and (640, 0) at the upper right.
void VIOpenGLTextureGetCleanTexCoords(VIPixelBufferRef texture, float* lowerLeft, float* lowerRight,
                                      float* upperRight, float* upperLeft) {
  const auto width = static_cast<float>(VIPixelBufferGetWidth(texture)),
             height = static_cast<float>(VIPixelBufferGetHeight(texture));
  const auto set = [](float* corner, float h, float v) { corner[0] = h, corner[1] = v; };
  set(lowerLeft, 0, height);
  set(lowerRight, width, height);
  set(upperRight, width, 0);
  set(upperLeft, 0, 0);
}
