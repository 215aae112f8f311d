/*
 * Takes what a conductor reports, brings the presentation up to date and passes the news on to the
 * client. Reports enter at KMSPresD_ConductorNotification, which follows the transport, handles
 * the data by its type and decides whether the client hears of it. IdleThisPresentation drives the
 * status handler and the conductor and ends an instant-on wait that has lasted too long. The two
 * meet in the wait record, which decides how much an instant-on client is told. The end of the
 * presentation is announced by a time callback or by tellEndIfReached, whichever comes first.
 */
#include <algorithm>
#include <cstring>

#include "foundation/library_in_use.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/calls/stream_conductor.h"
#include "kinemo/status_handlers.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "streaming/presentations/presentation.h"
#include "streaming/toolkit/texts.h"

namespace {

std::uint64_t now() {
  std::uint64_t time = 0;
  Microseconds(&time);
  return time;
}

void endOfPresentation(KMCallBack, Word id) {
  // The callback carries a number, not a pointer, so one that comes after the presentation has
  // gone finds nothing.
  const PresentationRef presentation = findPresentation(id.to<KMSPresentation>());
  if (!presentation) return;
  // Cleared before the client is told, so that the client may start again and await a new end from
  // within the call.
  presentation->isEndAwaited = false;
  presentation->tell(noErr, 'pdon', 0);
}

// Time starts to run only here, once the conductor has acknowledged the start.
void hasStarted(Presentation& presentation) {
  KMSStatusHTimeStartNotification(presentation.statusHandler);
  SetTimeBaseRate_priv(presentation.timeBase, fixedOne);
  KMSCondSetRate(presentation.conductor, fixedOne);
}

void changeDuration(Presentation& presentation, const KMSDurationNotification& duration) {
  constexpr std::int64_t unknown = INT64_MAX;
  // An unknown duration leaves the former one and its callback in force.
  if (duration.duration == unknown) return;
  presentation.duration = duration;
  if (presentation.isEndAwaited) CancelCallBack_priv(presentation.atEnd);
  // The old callback was set for the old duration, and awaitEnd would return at once if the flag
  // were still set.
  presentation.isEndAwaited = false;
  awaitEnd(presentation);
}

void changeClock(Presentation& presentation, const KMSClockNotification& clock) {
  // A time base that follows another one takes its time from there, so it gets no clock of its
  // own.
  if (GetTimeBaseMasterTimeBase_priv(presentation.timeBase)) return;
  // The first clock offered stays until its owner takes it back. While A's clock is in use, one
  // from B is ignored, and so is a NULL from B; a NULL from A removes it.
  if (clock.clock ? presentation.clock.clock != nullptr : presentation.clock.owner != clock.owner) return;
  SetTimeBaseMasterClock_priv(presentation.timeBase, clock.clock, nullptr);
  presentation.clock = clock.clock ? clock : KMSClockNotification{};
}

// --- Status

enum Status : std::int32_t {
  statusNone = 0,
  firstOfConnecting = 5,
  statusBuffering = 12,
  statusBufferingSeconds = 17,
  lastOfConnecting = 49,
  statusNotice = 50,
  statusProgress = 52,
  statusFurtherProgress = 53
};

// Puts a number in the place of the mark in a text, which is then the presentation's own.
void insertNumber(char** text, char (&buffer)[64], double number) {
  if (!*text) return;
  // The text may already lie in the buffer, so it is copied out before the buffer is written over.
  Str255 whole, digits;
  CopyCToPStr(*text, whole);
  printDecimal(number, 1, digits);
  const OwnedHandle made(NewHandle(0));
  // On failure the text stays as it was, mark included.
  if (!made || KMSSubstituteAndAppend(whole, digits, 0, made) != noErr) return;
  MyStrnCpy(buffer, *Handle{made}, sizeof buffer - 1);
  *text = buffer;
}

bool isEmpty(const char* text) { return !text || !*text; }

void showStatus(Presentation& presentation, KMSStatusRecordEx* record) {
  // A reference, so the texts filled in below also reach the client, who is told with the same
  // record.
  KMSStatusRecord& status = record->status;
  const bool lacksText = isEmpty(status.text), lacksDetail = isEmpty(status.detailText);
  // Missing texts are put into the presentation's own buffers, because the record still points to
  // them after this returns.
  if (lacksText) status.text = presentation.statusText;
  if (lacksDetail) status.detailText = presentation.detailText;
  if (lacksText || lacksDetail) KMSStatusHGetStatusString(&status, lacksText, lacksDetail);
  const auto insert = [&](double number) {
    insertNumber(&status.text, presentation.statusText, number);
    insertNumber(&status.detailText, presentation.detailText, number);
  };
  // The value is a Fixed, so 0x320000 is shown as 50.
  if (status.status == statusProgress) insert(record->value / double{fixedOne});
  std::int32_t time = 0;  // how long it has to buffer yet, in microseconds
  if (status.status == statusBuffering && !presentation.isInstantOn() &&
      KMSCondGetInfo(presentation.conductor, 0, 'btms', &time) == noErr) {
    // Only the texts of the status with seconds are borrowed; the number passed to the handler
    // stays that of plain buffering.
    KMSStatusRecord buffering{statusBufferingSeconds, presentation.statusText, statusBufferingSeconds,
                              presentation.detailText};
    KMSStatusHGetStatusString(&buffering, true, true);
    status.text = buffering.text;
    status.detailText = buffering.detailText;
    // Cut to whole milliseconds: 2345678 microseconds become 2.345 seconds.
    const std::int32_t milliseconds = time / 1000;
    insert(milliseconds / 1000.0);
  }
  KMSStatusHSetCurrentStatus(presentation.statusHandler, status.status, status.text, status.detail,
                             status.detailText);
}

// Whether the client is told.
bool takeStatus(Presentation& presentation, KMSStatusRecordEx* record) {
  const std::int32_t status = record->status.status;
  // Buffering shows that data arrive, so it stops the wait altogether. Other steps of connecting
  // only take away the second timeout.
  if (status == statusBuffering) presentation.wait.isRunning = presentation.wait.hasSecondTimeout = false;
  if (status >= firstOfConnecting && status <= lastOfConnecting) presentation.wait.hasSecondTimeout = false;
  bool isTold = !presentation.isInstantOn() || presentation.wait.isOver;
  if (presentation.statusHandler) {
    showStatus(presentation, record);
    // A status handler already shows the status, so an instant-on client is not told even when the
    // wait is over.
    isTold = !presentation.isInstantOn();
  }
  // These statuses reach the client in every mode.
  return isTold || status == statusNone || status == statusNotice || status == statusProgress ||
         status == statusFurtherProgress;
}

bool handleStatus(Presentation& presentation, KMSStatusRecord* status) {
  // Widened so that takeStatus serves both kinds of record. The plain part is copied back, as it
  // may have gained texts.
  KMSStatusRecordEx extended{*status, 1, 0, 0, {}};
  const bool isTold = takeStatus(presentation, &extended);
  *status = extended.status;
  return isTold;
}

}  // namespace

void endInstantOn(Presentation& presentation) {
  if (!presentation.statusHandler || !presentation.startMode) return;
  const bool isInstantOn = presentation.isInstantOn();
  KMSStatusHSetInfo(presentation.statusHandler, 'iomd', &isInstantOn);
  // With the wait over, a client without a status handler would hear every status again; one with
  // a handler still hears only the few that always pass.
  presentation.wait.isRunning = false;
  presentation.wait.isOver = true;
}

void showError(Presentation& presentation, OSErr error, const char* text) {
  presentation.showsError = error != noErr;
  KMSStatusHSetCurrentError(presentation.statusHandler, error, text);
}

void tellEndIfReached(Presentation& presentation) {
  const auto& [reserved, scale, duration] = presentation.duration;
  TimeRecord time{};
  // Read in the scale of the duration, so the two can be compared directly.
  if (presentation.isEndAwaited) GetTimeBaseTime_priv(presentation.timeBase, scale, &time);
  if (!presentation.isEndAwaited || time.value < duration) return;
  // Cancelled first, or the callback could announce the same end a second time.
  CancelCallBack_priv(presentation.atEnd);
  endOfPresentation(presentation.atEnd, presentation.id);
}

void awaitEnd(Presentation& presentation) {
  const auto& [reserved, scale, duration] = presentation.duration;
  // A scale of 0 means that no duration has been reported yet.
  if (scale <= 0 || presentation.isEndAwaited) return;
  if (!presentation.atEnd) presentation.atEnd = NewCallBack_priv(presentation.timeBase, callBackAtTime);
  if (!presentation.atEnd) return;
  // Callbacks know times of 32 bits; in whole seconds they reach far enough.
  const bool isLong = duration > INT32_MAX;
  // One second is added because the division rounds down, and the end must not be told early. At
  // scale 90000 a duration of 4500000000 becomes 50001 seconds at scale 1.
  const std::int64_t time = isLong ? duration / scale + 1 : duration;
  if (time > INT32_MAX) return;
  // Set only if the callback was accepted; otherwise a later call may try again.
  presentation.isEndAwaited =
      CallMeWhen_priv(presentation.atEnd, endOfPresentation, presentation.id, callBackForward,
                      static_cast<std::int32_t>(time), isLong ? 1 : scale) == noErr;
}

// What its conductor tells of the transport. Answers to anything else change nothing.
void followTransport(Presentation& presentation, OSErr error, OSType type) {
  const auto reach = [&](Transport next) {
    // A failed preroll or start goes back to idle, not to the step before it.
    presentation.transport = error == noErr ? next : Transport::idle;
  };
  // An acknowledgement counts only while it is awaited, so one that comes late cannot start a
  // presentation that has been stopped.
  if (type == 'pack' && presentation.transport == Transport::prerolling) {
    reach(Transport::prerolled);
  } else if (type == 'sack' && presentation.transport == Transport::starting) {
    reach(Transport::started);
    if (error == noErr) hasStarted(presentation);
  }
}

// What comes with data. False: the client does not hear of it.
bool takeData(Presentation& presentation, OSType type, void* data) {
  switch (type) {
    case 'mnst': {
      KMSNewStreamNotification& wanted = *static_cast<KMSNewStreamNotification*>(data);
      // The new stream's number is written into the conductor's own record, which is how the
      // conductor learns it.
      dropError("its conductor sees that there is no stream",
                KMSPresNewStreamInternal(presentation.id, wanted.dataType, wanted.data, wanted.dataLength,
                                         wanted.conductor, wanted.flags, &wanted.stream));
      return true;
    }
    case 'dura':
      changeDuration(presentation, *static_cast<const KMSDurationNotification*>(data));
      return true;
    case 'stgn': {
      const KMSStream gone = *static_cast<const KMSStream*>(data);
      // Forgotten before the client is told, so a lookup made from within that call no longer
      // finds the stream.
      std::erase_if(presentation.streams, [&](const Presentation::Stream& one) { return one.id == gone; });
      return true;
    }
    case 'stch': {
      const auto& changed = *static_cast<const KMSStreamNotification*>(data);
      for (Presentation::Stream& one : presentation.streams) {
        if (one.id == changed.stream) one.mediaComponent = changed.mediaComponent;
      }
      KMSStatusHStreamChangedNotification(presentation.statusHandler);
      return true;
    }
    case 'stax':
      // Only the two kinds of status can keep news from the client.
      return takeStatus(presentation, static_cast<KMSStatusRecordEx*>(data));
    case 'stat':
      return handleStatus(presentation, static_cast<KMSStatusRecord*>(data));
    default:
      return true;
  }
}

ComponentResult KMSPresD_ConductorNotification(Word errorWord, Word typeWord, Word parameters, Word id) {
  const LibraryInUse library;  // clients who hear of it may leave it
  const PresentationRef found = findPresentation(id.to<KMSPresentation>());
  if (!found) return noErr;
  Presentation& presentation = *found;
  const OSErr error = errorWord.to<OSErr>();
  const OSType type = typeWord.to<OSType>();
  void* const data = parameters.to<void*>();
  // Done before the client is told, so on 'pack' it finds the presentation already prerolled and
  // may start it.
  followTransport(presentation, error, type);
  if (type == 'smdc') endInstantOn(presentation);
  // With both timeouts at 0, a running wait ends at the first idle that finds a millisecond gone.
  if (type == 'nbrm') presentation.wait.timeout = presentation.wait.secondTimeout = 0;
  const bool isTold = !data || takeData(presentation, type, data);
  if (error != noErr && presentation.statusHandler) {
    // Only 'err ' brings a text, and its data is a pointer to the pointer.
    const char* const text = data && type == 'err ' ? *static_cast<const char* const*>(data) : nullptr;
    showError(presentation, error, text);
  } else if (presentation.showsError && (type == 'pack' || type == 'sack' || type == 'pvak')) {
    showError(presentation, noErr, "");  // this time it works
  }
  if (isTold) presentation.tell(error, type, parameters);
  // Comes after the client was told, so a master time base that the client sets on hearing of it
  // is respected.
  if (data && type == 'clok') changeClock(presentation, *static_cast<const KMSClockNotification*>(data));
  return noErr;
}

void IdleThisPresentation(Presentation& presentation, KMSIdleParams* params) {
  KMSIdleParams own{};
  // Without a record from the caller, one is made with the present time, and its result is dropped
  // at the end.
  if (!params) {
    TimeRecord time{};
    GetTimeBaseTime_priv(presentation.timeBase, presentation.timeScale, &time);
    own.time = time.value;
    params = &own;
  }
  KMSStatusHIdle(presentation.statusHandler, params);
  // The conductor gets a copy of the time, so the caller's record keeps its own.
  std::int64_t time = params->time;
  std::uint32_t result = 0;
  KMSCondIdle(presentation.conductor, params->reserved, &time, params->flags, &result);
  // Added to the result, so what the status handler has put there is not lost.
  params->result |= result;

  auto& wait = presentation.wait;
  if (!wait.isRunning) return;
  const std::int64_t elapsed = static_cast<std::int64_t>(now() - wait.start) / 1000;
  // Either limit ends the wait. With the usual timeout of 1000, 1000 ms still wait and 1001 do
  // not; a second timeout of 300 ends it from 301.
  if (elapsed <= wait.timeout && !(wait.hasSecondTimeout && elapsed > wait.secondTimeout)) return;
  // Set before the client is told, so an idle from within that call does not end the wait twice.
  wait.isRunning = false;
  wait.isOver = true;
  if (!presentation.statusHandler) return;
  const bool isInstantOn = false;
  if (presentation.startMode) KMSStatusHSetInfo(presentation.statusHandler, 'iomd', &isInstantOn);
  presentation.statusText[0] = presentation.detailText[0] = 0;
  // The client has missed the statuses held back so far, so it is now told the one that the
  // handler currently shows. The emptied buffers receive its texts.
  KMSStatusRecord status{0, presentation.statusText, 0, presentation.detailText};
  KMSStatusHGetCurrentStatus(presentation.statusHandler, &status);
  presentation.tell(noErr, 'stat', &status);
}
