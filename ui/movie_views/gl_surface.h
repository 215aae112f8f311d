// The pictures of a movie on a surface of the graphics processor: a visual context brings them, a display
// link draws them at each refresh of the screen.
//
// The display link's thread and whoever reports new images come here too. They ask no view: the main thread
// leaves the places here, under `glMutex_`. Of the two locks none is held while the other is taken, and none
// while somebody waits for the display link.
#pragma once

#include <memory>

#include "host/opengl.h"
#include "host/views.h"
#include "host/vistrel.h"
#include "kinemo/mutexes.h"
#include "kinemo/visual_contexts.h"

class GLSurface {
 public:
  // NULL when the host cannot do it.
  static std::unique_ptr<GLSurface> make(WindowRef window);
  ~GLSurface();
  GLSurface(const GLSurface&) = delete;
  GLSurface& operator=(const GLSurface&) = delete;

  KMVisualContext visualContext() const { return visualContext_; }

  void setWindow(WindowRef window);
  // The visible part of a view, in its coordinates and in those of the window, whose height counts because
  // the surface is measured from below.
  void setPlace(UXSize view, const UXRect& clip, const UXRect& clipInWindow, float windowHeight);
  void render();
  // The display link rests while nobody sees the view.
  void setVisible(bool visible);

 private:
  GLSurface() = default;
  bool build(WindowRef window);
  bool findContextUnder();
  bool startLink();
  void renderLocked();
  void drawTexture();
  void noteImage(std::uint64_t hostTime);
  void wake(std::uint64_t hostTime);
  void showNext(const VITimeStamp& now, const VITimeStamp& output);

  static std::int32_t UXMovieContentViewOutputCallback(VIDisplayLinkRef link, const VITimeStamp* now,
                                                       const VITimeStamp* output, std::uint64_t flagsIn,
                                                       std::uint64_t* flagsOut, void* surface);
  static void UXMovieContentViewImageAvailableCallback(KMVisualContext context, const VITimeStamp* time,
                                                       Word surface);
  static void UXMovieContentViewDisplayNotification(PVDirectDisplayID display, std::uint32_t flags,
                                                    void* surface);

  KMMLMutex* glMutex_ = nullptr;    // the context, the texture and the places
  KMMLMutex* linkMutex_ = nullptr;  // whether the link runs, and the last image's time
  VGLPixelFormat format_ = nullptr;
  VGLContext context_ = nullptr;
  PVLContext* under_ = nullptr;  // the one that draws
  void* formatUnder_ = nullptr;
  void* ownFormat_ = nullptr;  // made here because the other one is not told
  KMVisualContext visualContext_ = nullptr;
  bool listensToDisplays_ = false;

  VIPixelBufferRef texture_ = nullptr;
  std::uint32_t lastTarget_ = 0;
  UXSize size_{}, lastSize_{-1, -1};
  UXRect clip_{};

  VIDisplayLinkRef link_ = nullptr;
  bool isRunning_ = false, isVisible_ = true;
  std::uint64_t lastImageTime_ = 0;
};
