/*
 * Draws a movie's pictures with OpenGL into a part of a window, in step with the screen's
 * refreshes. build() sets up the drawing context, the visual context and the display link in that
 * order. The link's callback fetches a new image when there is one, swaps it into texture_ and
 * draws; when none came for a second it stops the link, and wake() starts it again. The main
 * thread passes in places and visibility; glMutex_ guards the drawing state and linkMutex_ the
 * running state.
 */
#include "ui/movie_views/gl_surface.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "host/mirel/owned.h"
#include "ui/movie_views/gl_functions.h"

namespace {

enum Parameter : std::uint32_t { bufferRectangle = 202, swapInterval = 222, surfaceOpacity = 236 };

// A false answer counts as failure only if the host also reports an error; where there is no
// getError to ask, it passes as success.
bool worked(bool answer) {
  const VGLFunctions& gl = windowedGL();
  return answer || !gl.getError || gl.getError() == 0;
}
bool set(VGLContext context, std::uint32_t parameter, std::int32_t value) {
  return !windowedGL().setInteger || worked(windowedGL().setInteger(context, parameter, &value));
}

std::int32_t whole(float value) { return static_cast<std::int32_t>(std::lround(value)); }

}  // namespace

std::unique_ptr<GLSurface> GLSurface::make(WindowRef window) {
  const VGLFunctions& gl = windowedGL();
  if (!gl.choosePixelFormat || !gl.createContext || !IsValidWindow(window)) return nullptr;
  std::unique_ptr<GLSurface> surface(new (std::nothrow) GLSurface);
  // If build() fails, the unique_ptr deletes the half-built surface, so the destructor must cope
  // with each stage at which build() can stop.
  return surface && surface->build(window) ? std::move(surface) : nullptr;
}

bool GLSurface::build(WindowRef window) {
  const VGLFunctions& gl = windowedGL();
  glMutex_ = KMMLCreateMutex();
  linkMutex_ = KMMLCreateMutex();
  if (!glMutex_ || !linkMutex_) return false;
  listensToDisplays_ =
      PVDisplayRegisterReconfigurationCallback(UXMovieContentViewDisplayNotification, this) == 0;
  constexpr std::int32_t attributes[] = {4, 50, 32, 96, 0};
  format_ = gl.choosePixelFormat(nullptr, 0, attributes);
  if (!format_) return false;
  context_ = gl.createContext(format_, nullptr);
  if (!context_) return false;
  if (gl.setDrawable && !worked(gl.setDrawable(context_, GetWindowPort(window)))) return false;
  if (!set(context_, swapInterval, 1) || !set(context_, surfaceOpacity, 1)) return false;
  if (!findContextUnder()) return false;
  if (KMOpenGLTextureContextCreate(nullptr, under_, formatUnder_, nullptr, &visualContext_) != noErr)
    return false;
  // Starts the idle time now: with 0 here, the first callback without an image would stop the
  // link.
  lastImageTime_ = VIGetCurrentHostTime();
  if (KMVisualContextSetImageAvailableCallback(visualContext_, UXMovieContentViewImageAvailableCallback,
                                               this))
    return false;
  return startLink();
}

bool GLSurface::findContextUnder() {
  const VGLFunctions& gl = windowedGL();
  const PVLFunctions& plain = plainGL();
  if (gl.getPVLContext) gl.getPVLContext(context_, &under_);
  if (gl.getPVLPixelFormat) gl.getPVLPixelFormat(format_, &formatUnder_);
  if (!formatUnder_ && plain.choosePixelFormat) {
    constexpr std::int32_t attributes[] = {8, 32, 96, 0};
    std::int32_t count = 0;
    plain.choosePixelFormat(attributes, &ownFormat_, &count);
    // A format from getPVLPixelFormat is not destroyed here; this one was made here, and
    // ownFormat_ makes the destructor destroy it.
    formatUnder_ = ownFormat_;
  }
  // Makes context_ current for a moment and reads which lower context that brought in, then puts
  // the earlier one back so that the caller's drawing goes on where it was.
  if (!under_ && gl.setCurrentContext && plain.getCurrentContext && plain.setCurrentContext) {
    PVLContext* const before = plain.getCurrentContext();
    gl.setCurrentContext(context_);
    under_ = plain.getCurrentContext();
    plain.setCurrentContext(before);
  }
  return under_ && formatUnder_;
}

bool GLSurface::startLink() {
  const PVDirectDisplayID display = PVMainDisplayID();
  if (VIDisplayLinkCreateWithPVDisplay(display, &link_) != noErr) return false;
  VIDisplayLinkSetCurrentPVDisplay(link_, display);
  if (VIDisplayLinkSetOutputCallback(link_, UXMovieContentViewOutputCallback, this) != noErr) return false;
  // The callback can come before VIDisplayLinkStart returns. The lock makes its look at isRunning_
  // wait until the value is written.
  const MutexHold hold(linkMutex_);
  isRunning_ = VIDisplayLinkStart(link_) == noErr;
  return isRunning_;
}

GLSurface::~GLSurface() {
  const VGLFunctions& gl = windowedGL();
  // New images would start the link again.
  if (visualContext_) KMVisualContextSetImageAvailableCallback(visualContext_, nullptr, nullptr);
  if (link_) {
    {
      const MutexHold hold(linkMutex_);
      if (std::exchange(isRunning_, false)) VIDisplayLinkStop(link_);
    }
    VIDisplayLinkRelease(link_);
  }
  if (listensToDisplays_) PVDisplayRemoveReconfigurationCallback(UXMovieContentViewDisplayNotification, this);
  // The texture and the contexts go after the link, whose callback draws with them.
  MRRelease(texture_);
  KMVisualContextRelease(visualContext_);
  if (ownFormat_ && plainGL().destroyPixelFormat) plainGL().destroyPixelFormat(ownFormat_);
  if (format_ && gl.destroyPixelFormat) gl.destroyPixelFormat(format_);
  if (context_ && gl.destroyContext) gl.destroyContext(context_);
  KMMLDestroyMutex(glMutex_);
  KMMLDestroyMutex(linkMutex_);
}

// --- Places, set by the main thread

void GLSurface::setWindow(WindowRef window) {
  const MutexHold hold(glMutex_);
  if (windowedGL().setDrawable && IsValidWindow(window))
    windowedGL().setDrawable(context_, GetWindowPort(window));
}

// The rectangle is in pixels from the window's lower edge. With a scale of 2, a window 600 high
// and a clip of 200 by 50 at (10, 100) in the window, fromBelow is 600 - 150 = 450 and the
// rectangle becomes 20, 900, 400, 100.
void GLSurface::setPlace(UXSize view, const UXRect& clip, const UXRect& clipInWindow, float windowHeight) {
  const VGLFunctions& gl = windowedGL();
  const float scale = scaleFactor();
  const MutexHold hold(glMutex_);
  size_ = {view.width * scale, view.height * scale};
  clip_ = {{clip.origin.x * scale, clip.origin.y * scale}, clip.width * scale, clip.height * scale};
  // No real size equals this, so the next draw sets the viewport again even if the clip moved and
  // the size did not.
  lastSize_ = {-1, -1};
  const float fromBelow = windowHeight - (clipInWindow.origin.y + clipInWindow.height);
  const std::int32_t rectangle[] = {whole(clipInWindow.origin.x * scale), whole(fromBelow * scale),
                                    whole(clip_.width), whole(clip_.height)};
  if (gl.setInteger) gl.setInteger(context_, bufferRectangle, rectangle);
  if (gl.enable) gl.enable(context_, bufferRectangle);
  if (gl.updateContext) gl.updateContext(context_);
}

void GLSurface::setVisible(bool visible) {
  const MutexHold hold(linkMutex_);
  isVisible_ = visible;
  // A link that went idle has isRunning_ false as well, so showing the view starts it again and
  // hiding the view leaves it alone.
  if (isRunning_ == visible) return;
  isRunning_ = visible;
  (visible ? VIDisplayLinkStart : VIDisplayLinkStop)(link_);
}

// --- Drawing

void GLSurface::render() {
  {
    const MutexHold hold(glMutex_);
    renderLocked();
  }
  KMVisualContextTask(visualContext_);
}

void GLSurface::renderLocked() {
  const PVLDispatch& draw = *under_->calls;
  void* const context = under_->context;
  if (!(size_ == lastSize_)) {
    // The viewport spans the whole view and may reach beyond the surface, which holds just the
    // clip. For a view of 400 by 300 pixels with a clip of 200 by 100 at (50, 20), it begins at x
    // = -50 and y = 20 + 100 - 300 = -180.
    draw.viewport(context, whole(-clip_.origin.x),
                  whole(clip_.origin.y + clip_.height - std::round(size_.height)), whole(size_.width),
                  whole(size_.height));
    draw.matrixMode(context, glProjection);
    draw.loadIdentity(context);
    // Lets the view run from 0 to 1 both ways, so drawTexture needs no sizes.
    draw.ortho(context, 0, 1, 0, 1, -1, 1);
    draw.matrixMode(context, glModelView);
    draw.loadIdentity(context);
    lastSize_ = size_;
  }
  if (texture_) {
    drawTexture();
  } else {
    draw.clearColor(context, 1, 1, 1, 1);
    draw.clear(context, glColorBuffer);
  }
  draw.flush(context);
  if (windowedGL().swapBuffers) windowedGL().swapBuffers(context_);
}

void GLSurface::drawTexture() {
  const PVLDispatch& draw = *under_->calls;
  void* const context = under_->context;
  float lowerLeft[2], lowerRight[2], upperRight[2], upperLeft[2];
  VIOpenGLTextureGetCleanTexCoords(texture_, lowerLeft, lowerRight, upperRight, upperLeft);
  const std::uint32_t target = VIOpenGLTextureGetTarget(texture_);
  if (target != lastTarget_) {
    if (lastTarget_) draw.disable(context, lastTarget_);
    draw.enable(context, target);
    lastTarget_ = target;
  }
  draw.bindTexture(context, target, VIOpenGLTextureGetName(texture_));
  draw.begin(context, glQuads);
  // The corners go round the edge of the quad; with two neighbours swapped it would cross itself.
  const struct {
    const float* inTexture;
    float x, y;
  } corners[] = {{lowerLeft, 0, 0}, {upperLeft, 0, 1}, {upperRight, 1, 1}, {lowerRight, 1, 0}};
  for (const auto& corner : corners) {
    draw.texCoord2f(context, corner.inTexture[0], corner.inTexture[1]);
    draw.vertex2f(context, corner.x, corner.y);
  }
  draw.end(context);
}

// --- Called by the display link, the visual context and the host

void GLSurface::noteImage(std::uint64_t hostTime) { lastImageTime_ = std::max(lastImageTime_, hostTime); }

void GLSurface::showNext(const VITimeStamp& now, const VITimeStamp& output) {
  if (KMVisualContextIsNewImageAvailable(visualContext_, &output)) {
    {
      const MutexHold hold(linkMutex_);
      noteImage(output.hostTime);
    }
    Owned<VIPixelBufferRef> image;
    KMVisualContextCopyImageForTime(visualContext_, nullptr, &output, image.out());
    {
      const MutexHold hold(glMutex_);
      // Under glMutex_ because render() draws with the same texture_ from the main thread. The old
      // image is let go once the new one has replaced it.
      MRRelease(std::exchange(texture_, image.give()));
      renderLocked();
    }
    KMVisualContextTask(visualContext_);
    return;
  }
  // A movie that shows nothing new costs nothing.
  const MutexHold hold(linkMutex_);
  // The clock's frequency is its number of ticks in a second. At 1000 ticks and a last image at
  // 5000, the link runs on up to 6000, and the first callback after that without a new image stops
  // it.
  const auto second = static_cast<std::uint64_t>(VIGetHostClockFrequency());
  if (isRunning_ && now.hostTime > lastImageTime_ + second) {
    isRunning_ = false;
    VIDisplayLinkStop(link_);
  }
}

// The time is noted even when the link is not started. If the view is hidden, setVisible(true)
// starts the link later; if build() has not made it yet, startLink does.
void GLSurface::wake(std::uint64_t hostTime) {
  const MutexHold hold(linkMutex_);
  noteImage(hostTime);
  if (!link_ || isRunning_ || !isVisible_) return;
  isRunning_ = VIDisplayLinkStart(link_) == noErr;
}

std::int32_t GLSurface::UXMovieContentViewOutputCallback(VIDisplayLinkRef, const VITimeStamp* now,
                                                         const VITimeStamp* output, std::uint64_t,
                                                         std::uint64_t*, void* surface) {
  static_cast<GLSurface*>(surface)->showNext(*now, *output);
  return 0;
}
void GLSurface::UXMovieContentViewImageAvailableCallback(KMVisualContext, const VITimeStamp* time,
                                                         Word surface) {
  surface.to<GLSurface*>()->wake(time ? time->hostTime : VIGetCurrentHostTime());
}
void GLSurface::UXMovieContentViewDisplayNotification(PVDirectDisplayID, std::uint32_t, void* data) {
  GLSurface& surface = *static_cast<GLSurface*>(data);
  const VGLFunctions& gl = windowedGL();
  const MutexHold hold(surface.glMutex_);
  // The callback is registered before build() makes the context, so a change of displays may find
  // none.
  if (!surface.context_) return;
  if (gl.setCurrentContext) gl.setCurrentContext(surface.context_);
  if (gl.updateContext) gl.updateContext(surface.context_);
}
