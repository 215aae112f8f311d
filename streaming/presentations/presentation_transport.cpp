/*
 * Carries out a client's transport calls by handing them to the presentation's conductor. Preview,
 * preroll and start share request(), which lets them through only from a fitting Transport state
 * and reports a refusal by callback, so noErr from them does not mean that the conductor agreed.
 * Stop, skip and the rate calls look the presentation up with findWithConductor and return their
 * errors directly. Stopping the whole presentation puts it back to idle whatever it was doing, and
 * from there the others may begin again.
 */
#include "foundation/library_in_use.h"
#include "host/clock.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/error_numbers.h"
#include "kinemo/status_handlers.h"
#include "movie/time_base.h"
#include "streaming/presentations/presentation.h"

namespace {

// Asks the conductor for something, unless the presentation is in the middle of something else. What comes of
// it is told to the status handler and the client, not to the caller.
template <typename Ask>
OSErr request(KMSPresentation id, KMSStream stream, Transport wanted, OSType answer, Ask ask) {
  const LibraryInUse library;  // clients who hear of something may leave it
  const PresentationRef presentation = findPresentation(id);
  if (!presentation) return paramErr;
  const Transport before = presentation->transport;
  // Prerolling and starting, for example, are no states to begin from. Previewing may give way to
  // a preroll or a start, but not to a second preview.
  const bool isPossible = before == Transport::idle || before == Transport::prerolled ||
                          (before == Transport::previewing && wanted != Transport::previewing);
  // Stays as it is when the state forbids the request, so a busy presentation gives the same error
  // as one without a conductor.
  OSErr error = noConductor;
  if (presentation->conductor && isPossible) {
    // Set before the conductor is asked, so that what it reports during the call already meets the
    // new state. A refusal brings the old state back.
    presentation->transport = wanted;
    error = static_cast<OSErr>(ask(*presentation));
    if (error != noErr) presentation->transport = before;
  }
  if (error != noErr) {
    if (presentation->statusHandler) showError(*presentation, error, nullptr);
    presentation->tell(error, answer, stream);
  }
  // A preroll asked for while prerolling, say, changes no state, tells the client noConductor and
  // still ends here with noErr.
  return noErr;
}

}  // namespace

OSErr KMSPresPreview(KMSPresentation id, KMSStream stream, const std::int64_t* time, Fixed rate,
                     std::uint32_t flags) {
  if (!time) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    return request(id, stream, Transport::previewing, 'pvak', [&](Presentation& presentation) {
      KMSStatusHPreviewNotification(presentation.statusHandler, time, rate, flags);
      return KMSCondPreview(presentation.conductor, stream, time, rate, flags);
    });
  });
}

OSErr KMSPresPreroll64(KMSPresentation id, KMSStream stream, const std::int64_t* time, Fixed rate,
                       std::uint32_t flags) {
  if (!time) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    return request(id, stream, Transport::prerolling, 'pack', [&](Presentation& presentation) {
      KMSStatusHPrerollNotification(presentation.statusHandler, time, rate, flags);
      const ComponentResult error = KMSCondPreroll(presentation.conductor, stream, time, rate, flags);
      // The clock of the instant-on wait starts once the conductor has accepted the preroll; a
      // refused one leaves the wait as it was.
      if (error == noErr && presentation.isInstantOn()) {
        auto& wait = presentation.wait;
        Microseconds(&wait.start);
        wait.isOver = false;
        wait.isRunning = wait.hasSecondTimeout = true;
      }
      return error;
    });
  });
}
OSErr KMSPresPreroll(KMSPresentation id, KMSStream stream, std::uint32_t time, Fixed rate,
                     std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    // The 32 bits are unsigned and widened first, so 0xFFFFFFFF means 4294967295 and not a
    // negative time.
    const std::int64_t longTime = time;
    return KMSPresPreroll64(id, stream, &longTime, rate, flags);
  });
}

OSErr KMSPresStart(KMSPresentation id, KMSStream stream, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    return request(id, stream, Transport::starting, 'sack', [&](Presentation& presentation) {
      awaitEnd(presentation);
      KMSStatusHStartNotification(presentation.statusHandler, flags);
      return KMSCondStart(presentation.conductor, stream, flags);
    });
  });
}

// Does not go through request(), since a stop has to get through during a preroll or a start as
// well. Stream 0 stands for the whole presentation; stopping a single stream leaves the transport
// state and the time base alone.
OSErr KMSPresStop(KMSPresentation id, KMSStream stream, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    constexpr std::uint32_t stopsTime = 1;
    const LibraryInUse library;
    PresentationRef presentation;
    if (const OSErr error = findWithConductor(id, &presentation)) return error;
    const bool isAll = stream == 0;
    if (isAll) {
      presentation->transport = Transport::idle;
      // The time base of a sender keeps its rate with flags 0 and halts with flags 1. One that
      // does not send halts either way.
      if (!(presentation->flags & kmsSends) || flags & stopsTime)
        SetTimeBaseRate_priv(presentation->timeBase, 0);
    }
    const ComponentResult error = KMSCondStop(presentation->conductor, stream, flags);
    // Done even after an error from KMSCondStop, as the presentation already counts as idle; that
    // error is still the one returned.
    if (isAll) {
      KMSCondSetRate(presentation->conductor, 0);
      KMSStatusHStopNotification(presentation->statusHandler, flags);
    }
    return static_cast<OSErr>(error);
  });
}

OSErr KMSPresSkipTo64(KMSPresentation id, const std::int64_t* time) {
  PresentationRef presentation;
  if (const OSErr error = findWithConductor(id, &presentation)) return error;
  if (!time) return paramErr;
  const TimeRecord record{*time, presentation->timeScale, nullptr};
  // For a negative time the start of the time base is moved there before the time is set: -600 at
  // a scale of 600 puts both one second before 0. Later skips to 0 or beyond leave the start where
  // it is.
  if (*time < 0) SetTimeBaseStartTime_priv(presentation->timeBase, &record);
  SetTimeBaseTime_priv(presentation->timeBase, &record);
  return noErr;
}
OSErr KMSPresSkipTo(KMSPresentation id, std::uint32_t time) {
  const std::int64_t longTime = time;
  return KMSPresSkipTo64(id, &longTime);
}

// The time base is lent, not given: it goes when the presentation does, so the client must not
// dispose of it. On an error *base is not written.
OSErr KMSPresGetTimeBase(KMSPresentation id, TimeBase* base) {
  if (!base) return paramErr;
  PresentationRef presentation;
  const OSErr error = findWithConductor(id, &presentation);
  if (error == noErr) *base = presentation->timeBase;
  return error;
}
OSErr KMSPresGetTimeScale(KMSPresentation id, TimeScale* scale) {
  if (!scale) return paramErr;
  PresentationRef presentation;
  const OSErr error = findWithConductor(id, &presentation);
  if (error == noErr) *scale = presentation->timeScale;
  return error;
}

OSErr KMSPresSetPreferredRate(KMSPresentation id, Fixed rate, std::uint32_t flags) {
  PresentationRef presentation;
  OSErr error = findWithConductor(id, &presentation);
  if (error == noErr) {
    error = static_cast<OSErr>(KMSCondSetPreferredRate(presentation->conductor, rate, flags));
  }
  // Kept only after the conductor has accepted it, so KMSPresGetPreferredRate never gives a rate
  // that was refused here.
  if (error == noErr) presentation->preferredRate = rate;
  return error;
}
OSErr KMSPresGetPreferredRate(KMSPresentation id, Fixed* rate) {
  if (!rate) return paramErr;
  PresentationRef presentation;
  const OSErr error = findWithConductor(id, &presentation);
  if (error == noErr) *rate = presentation->preferredRate;
  return error;
}
