// Drawing with a graphics processor. Two bundles bring it, "velmar.vgl" for windows and "velmar.opengl" for
// contexts; neither is delivered. Who has them puts them into /System/Library/Frameworks/, and the functions
// below are found in them by name. Any may be missing.
#pragma once

#include <cstdint>

#include "host/grevel/ports.h"
#include "host/pixel_buffers.h"

// What a context draws with. The numbers are those of every OpenGL.
struct PVLDispatch {
  void (*viewport)(void* context, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height);
  void (*matrixMode)(void* context, std::uint32_t mode);
  void (*loadIdentity)(void* context);
  void (*ortho)(void* context, double left, double right, double bottom, double top, double near, double far);
  void (*enable)(void* context, std::uint32_t what);
  void (*disable)(void* context, std::uint32_t what);
  void (*bindTexture)(void* context, std::uint32_t target, std::uint32_t name);
  void (*begin)(void* context, std::uint32_t shape);
  void (*texCoord2f)(void* context, float s, float t);
  void (*vertex2f)(void* context, float x, float y);
  void (*end)(void* context);
  void (*clearColor)(void* context, float red, float green, float blue, float alpha);
  void (*clear)(void* context, std::uint32_t what);
  void (*flush)(void* context);
};
struct PVLContext {
  const PVLDispatch* calls;
  void* context;  // handed to them
};
inline constexpr std::uint32_t glQuads = 7, glModelView = 0x1700, glProjection = 0x1701,
                               glColorBuffer = 0x4000;

// Functions of "velmar.vgl". What answers a bool has failed when it is false and vglGetError is not 0.
using VGLPixelFormat = struct OpaqueVGLPixelFormat*;
using VGLContext = struct OpaqueVGLContext*;
struct VGLFunctions {
  VGLPixelFormat (*choosePixelFormat)(const void* displays, std::int32_t count,
                                      const std::int32_t* attributes);
  void (*destroyPixelFormat)(VGLPixelFormat format);
  VGLContext (*createContext)(VGLPixelFormat format, VGLContext shared);
  bool (*destroyContext)(VGLContext context);
  bool (*updateContext)(VGLContext context);
  bool (*setDrawable)(VGLContext context, CGrafPtr port);
  bool (*setCurrentContext)(VGLContext context);
  void (*swapBuffers)(VGLContext context);
  bool (*enable)(VGLContext context, std::uint32_t parameter);
  bool (*setInteger)(VGLContext context, std::uint32_t parameter, const std::int32_t* value);
  std::uint32_t (*getError)();
  bool (*getPVLContext)(VGLContext context, PVLContext** under);
  bool (*getPVLPixelFormat)(VGLPixelFormat format, void** under);
};
// Functions of "velmar.opengl".
struct PVLFunctions {
  std::int32_t (*choosePixelFormat)(const std::int32_t* attributes, void** format, std::int32_t* count);
  std::int32_t (*destroyPixelFormat)(void* format);
  PVLContext* (*getCurrentContext)();
  std::int32_t (*setCurrentContext)(PVLContext* context);
};

// Images for the graphics processor as textures. Here they lie in memory: their name is 0 until a bundle
// uploads them.
std::uint32_t VIOpenGLTextureGetTarget(VIPixelBufferRef texture);
std::uint32_t VIOpenGLTextureGetName(VIPixelBufferRef texture);
// The corners of the picture in the texture, two numbers each.
void VIOpenGLTextureGetCleanTexCoords(VIPixelBufferRef texture, float* lowerLeft, float* lowerRight,
                                      float* upperRight, float* upperLeft);
