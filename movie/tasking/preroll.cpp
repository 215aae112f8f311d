// Getting the media, and the sound device, ready to play.
#include <algorithm>

#include "host/clock.h"
#include "host/drop_error.h"
#include "host/new_windows.h"
#include "host/sound.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "movie/activation.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time_base.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"
#include "ui/interaction.h"

namespace {

struct Start {
  TimeValue time;
  Fixed rate;
};

// The first pass says where the movie begins, the second one, without a start, that all media know it.
OSErr prerollMedia(Media media, const Start* start) {
  // Media without a handler, and media of a disabled track, count as ready in both passes.
  Track track = (*media)->track;
  ComponentInstance handler = (*media)->handler;
  if (!handler || !((*track)->versionFlags & trackEnabled)) return noErr;
  if (!start) return static_cast<OSErr>(MediaPreRollComplete(handler));
  const bool coverageChanged = (*(*track)->movie)->coverage.dirty;
  const bool matrixChanged = (*track)->space.matrixChangePending;
  // The handler hears of a pending change of matrix or coverage before it prerolls, so that it
  // does not prepare for the old state.
  if (coverageChanged || matrixChanged) CallMediaMatrixChanged_priv(media, matrixChanged, coverageChanged);
  return ifAnswered(MediaPreRoll(handler, start->time, start->rate));
}

// Goes on after a failure, so one bad media does not keep the others from preparing, and answers
// the first error: results of 0, -5 and -7 give -5. The movie handle is tested before each turn
// because a handler may dispose of the movie.
OSErr prerollAll(Movie movie, const Start* start) {
  OSErr first = noErr;
  for (std::int32_t i = 0; *movie && i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    const OSErr error = media ? prerollMedia(media, start) : OSErr{noErr};
    if (first == noErr) first = error;
  }
  return first;
}

OSErr askWhetherDeviceRuns(Movie movie, bool* runs) {
  // Starts at 0, so a question that fails without an answer reads as a device that does not run.
  std::uint8_t answer = 0;
  const OSErr error = KMAudioContextSendMessage((*movie)->audioContext, audioSettings, audioDeviceRuns,
                                                getsAudioValue, 0, nullptr, &answer);
  *runs = answer != 0;
  return error;
}

// Where the device's notifications arrive on this thread's run loop, that must run, or the device never says
// that it has started.
bool waitsInRunLoop() {
  const MRRunLoopRef loop = AudioHardwareCopyRunLoop();
  const bool isOurs = loop && loop == MRRunLoopGetCurrent();
  // The copied reference is ours to release. Only its identity was needed.
  MRRelease(loop);
  return isOurs;
}

// Gives the device three seconds to start. Only an error of the first question counts.
OSErr waitForDevice(Movie movie) {
  // Both are in microseconds, so a step is 5 milliseconds.
  constexpr std::uint64_t longestWait = 3000000, step = 5000;
  bool runs = false;
  if (const OSErr error = askWhetherDeviceRuns(movie, &runs); error != noErr || runs) return error;
  std::uint64_t now = 0;
  Microseconds(&now);
  const std::uint64_t end = now + longestWait;
  const bool inRunLoop = waitsInRunLoop();
  do {
    if (inRunLoop) {
      // The last wait is cut to what is left: with 2000 microseconds to go it lasts 0.002 seconds,
      // not 0.005. The loop's condition keeps now below end, so the unsigned difference cannot
      // wrap.
      MRRunLoopRunFor(audioHardwareRunLoopMode, static_cast<double>(std::min(step, end - now)) / 1e6, true);
    } else {
      SleepMicroseconds(2);
    }
    // Whatever ran during the wait may have disposed of the movie or its audio context, so both
    // are tested before the device is asked again.
    if (!isMovie(movie) || !(*movie)->audioContext || askWhetherDeviceRuns(movie, &runs) != noErr) break;
    Microseconds(&now);
  } while (!runs && now < end);
  return noErr;
}

}  // namespace

OSErr PrerollMovie_priv(Movie movie, TimeValue time, Fixed rate) {
  // A rate of 1 is the smallest Fixed, 1/65536, and not normal speed. It is passed on as 0, which
  // stands for the movie's preferred rate.
  const OSErr error = PrivatePrerollMovie_priv(movie, time, rate == 1 ? 0 : rate);
  return recorded(error);
}

OSErr PrivatePrerollMovie_priv(Movie movie, TimeValue time, Fixed rate) {
  if (!isMovie(movie)) return invalidMovie;
  const UserIsLeftAlone alone(movie);
  if (rate == 0) rate = (*movie)->preferredRate;
  CheckCoverage_priv(movie, time);
  SetTimeBasePrerollRate_priv((*movie)->timeBase, rate);
  const Start start{time, rate};
  OSErr error = noErr;
  bool startedSound = false;
  {
    const DeferredAudioSummary deferred(movie);
    // Where the device is left alone, startedSound stays false and the wait further down is
    // skipped too.
    const bool leavesDevice = (*movie)->sound.rateFixed || (*movie)->clock.audioResetOption;
    startedSound = !leavesDevice && startRootSound(movie);
    error = prerollAll(movie, &start);
    // Must follow the first pass over all media. Its errors are not kept.
    prerollAll(movie, nullptr);
  }
  if (!isMovie(movie)) return error;
  if ((*movie)->sound.summaryPending)
    dropError("it is made again with the next change", PrivateUpdateMovieAudioSummaryInfo(movie));
  if (!isMovie(movie)) return error;
  WaitUntilSeen((*movie)->port);
  if (startedSound) {
    const OSErr ofDevice = waitForDevice(movie);
    // An error of the media goes before one of the device.
    if (error == noErr) error = ofDevice;
    if (!isMovie(movie)) return error;
  }
  coverageWasFoundFor(movie, time);
  (*movie)->preroll.rate = rate;
  (*movie)->preroll.time = time;
  return error;
}
