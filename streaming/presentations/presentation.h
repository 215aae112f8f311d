// A presentation inside the library. The calls are described in kinemo/presentations.h.
#pragma once

#include <memory>
#include <vector>

#include "foundation/atoms.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/conductors.h"
#include "kinemo/streaming_logs.h"
#include "kinemo/time_callbacks.h"

enum class Transport { idle, previewing, prerolling, prerolled, starting, started };

// Clients may dispose of a presentation while it calls them, so whoever works with one holds it.
class Presentation {
 public:
  Presentation();
  ~Presentation();
  Presentation(const Presentation&) = delete;
  Presentation& operator=(const Presentation&) = delete;

  bool isInstantOn() const { return startMode && startMode->mode == 'inst'; }
  void tell(OSErr error, OSType type, Word parameters) const {
    if (notification) notification(error, type, parameters, refCon);
  }

  const KMSPresentation id;
  OwnedInstance conductor;
  struct Stream {
    KMSStream id;
    ComponentInstance mediaComponent;
  };
  std::vector<Stream> streams;
  KMSNotificationUPP notification = nullptr;
  Word refCon;
  std::uint32_t flags = 0;
  OwnedContainer atoms;  // what it was made from
  OwnedHandle editList;

  const TimeBase timeBase;
  TimeScale timeScale = 600;
  Fixed preferredRate = fixedOne;
  KMSClockNotification clock{};
  KMSDurationNotification duration{};
  bool isLeft = false;  // by the program, without its time base: it can only be disposed of
  KMCallBack atEnd = nullptr;
  bool isEndAwaited = false;
  Transport transport = Transport::idle;

  KMSMediaParams mediaParams;
  KMVisualContext visualContext = nullptr;
  bool isEnabled = false, isPresenting = false;

  KMSStatusHandler statusHandler = 0;
  bool ownsStatusHandler = false, sendsMediaParams = false, showsError = false;
  char statusText[64] = "", detailText[64] = "";

  // An instant-on presentation says little until it plays, or until this has taken too long.
  KMSStartMode* startMode = nullptr;
  struct {
    std::uint64_t start = 0;                         // microseconds
    std::int64_t timeout = 1000, secondTimeout = 0;  // milliseconds
    bool isRunning = false, hasSecondTimeout = false, isOver = false;
  } wait;

  KMSLoggingRecord logging{};  // owns its log
};
using PresentationRef = std::shared_ptr<Presentation>;

// NULL for an unknown number.
PresentationRef findPresentation(KMSPresentation id);
PresentationRef findPresentationOfStream(KMSStream stream);
// The presentation that a call is about, by its own number or that of a stream; it has a conductor.
[[nodiscard]] OSErr GetPresDataPresOrStream(KMSPresentation id, KMSStream stream, PresentationRef* found);
[[nodiscard]] OSErr findWithConductor(KMSPresentation id, PresentationRef* found);

// What a presentation's conductor reports to.
ComponentResult KMSPresD_ConductorNotification(Word error, Word type, Word parameters, Word presentation);
// The media begin, so there is nothing to wait for any more.
void endInstantOn(Presentation& presentation);
// Lets the client hear of the end, when it is known.
void awaitEnd(Presentation& presentation);
// Time bases call back where movies are served. Clients who only idle their presentations hear of it here, also
// when somebody has gone behind the end.
void tellEndIfReached(Presentation& presentation);
// Until the next try works; then noErr takes it away.
void showError(Presentation& presentation, OSErr error, const char* text);
void IdleThisPresentation(Presentation& presentation, KMSIdleParams* params);

[[nodiscard]] OSErr KMSPresD_OpenConductorFromData(Presentation& presentation, OSType type, const void* data,
                                                   std::int64_t length);
[[nodiscard]] OSErr KMSPresNewStreamInternal(KMSPresentation id, OSType type, const void* data,
                                             std::uint32_t length, ComponentInstance component,
                                             std::uint32_t flags, KMSStream* stream);

// Gives the status handler all that it shows itself by.
void KMSPresDUpdateStatusHandler(const Presentation& presentation);

// Starts a log when the user wants one, and hands it to the conductor.
void startLogging(Presentation& presentation);
