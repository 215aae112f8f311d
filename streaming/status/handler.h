// A status handler inside the library. The calls are described in kinemo/status_handlers.h.
#pragma once

#include <memory>
#include <vector>

#include "kinemo/status_handlers.h"
#include "streaming/status/offscreen.h"
#include "streaming/status/wait_movie.h"

// Conductors and the client's procedure may dispose of a handler while it works, so whoever works with one
// holds it.
class StatusHandler {
 public:
  StatusHandler();
  ~StatusHandler();
  StatusHandler(const StatusHandler&) = delete;
  StatusHandler& operator=(const StatusHandler&) = delete;

  const KMSStatusHandler id;
  std::vector<KMSPresentation> presentations;
  LentHandle editList;
  std::uint32_t flags = 0;
  [[nodiscard]] OSErr setFlags(std::uint32_t newFlags, std::uint32_t mask);
  bool showsWaitMovie() const { return hasWaitMovie_ && !(flags & kmsShowsNoWaitMovie); }

  // --- What is told
  Str255 status = "", detail = "";
  OSErr error = noErr;
  char errorText[64] = "";
  std::uint32_t statusTime = 0;  // ticks
  std::int32_t statusNumber = 0, detailNumber = 0;
  bool isDirty = false;      // the texts must be drawn again
  bool showsDetail = false;  // the detail has taken the place of the status
  bool hasVisualPresentation = false, isPlaying = false, hasTimeStarted = false;
  void lookAtPresentations(bool looksAtTimes);
  void checkDetailTime();

  // --- Where it is shown
  KMSMediaParams media;
  KMVisualContext visualContext = nullptr;
  KMSSendDataRecord sendData{};
  WaitMovie waitMovie;
  [[nodiscard]] OSErr setupGWorlds(CGrafPtr port, GDHandle device);
  void leaveClosedPort();  // a client's window or world may go first, and so may the movie
  [[nodiscard]] OSErr setClip(RgnHandle clip);
  void setGraphicsMode(std::int16_t mode, const RGBColor* color);
  void setupMatrices();
  // The offscreen world is made when something is to be drawn, and goes as soon as it does not suit any more.
  void chooseOffscreen();
  void updateCompositeBufferIfNecessary();
  void drawIfNecessary(std::uint32_t idleFlags, std::uint32_t* result);

 private:
  void switchToOnscreen();
  bool isVisible() const;
  Rect area() const;
  void eraseTexts();
  void drawTexts();
  void drawErrorLine();
  void drawStringToVideoPort(ConstStr255Param text, const RGBColor& color, const Rect& band);
  void sendFrame();

  bool hasWaitMovie_ = true;
  bool wantsOffscreen_ = true;
  std::unique_ptr<OffscreenCompositor> offscreen_;
  const OwnedRgn texts_{NewRgn()};  // where there are some now
  OwnedHandle sentDescription_;
  std::uint32_t frameSequence_ = 9999;
};
using StatusHandlerRef = std::shared_ptr<StatusHandler>;

// NULL for an unknown number.
StatusHandlerRef findStatusHandler(KMSStatusHandler id);
// For a presentation that ends: it is in no handler any more.
void leaveStatusHandlers(KMSPresentation presentation);

// The library's texts for the user, by number; empty when there is none.
void statusText(std::int32_t status, Str255 text);
enum class ErrorFormat : std::int16_t { number = 1, numberAndText = 2, brief = 3 };
// The number takes the place of ^0, the text that of ^1.
void errorLine(ErrorFormat format, OSErr error, const char* text, Str255 line);
// Puts up to four texts in the places of the first "^0" to "^3" of another, which lies in a buffer of
// `capacity` bytes. NULL removes the mark.
void MyParamText(unsigned char* text, std::int32_t capacity, ConstStr255Param p0, ConstStr255Param p1,
                 ConstStr255Param p2, ConstStr255Param p3);
