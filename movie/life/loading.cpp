/*
 * Loads a stretch of a movie, track or media into memory by turning movie time into media time and
 * handing it to the media handler. A movie is cut into steps, each step goes to the enabled
 * tracks, each track cuts it along its edits, and each piece ends in MediaLoadIntoRam. When the
 * pieces are through, LoadMediaIntoRamComplete_priv tells the handler so, even if a piece failed;
 * a track loaded with loadPartOnly leaves that call out. The public calls first finish the import
 * up to the end of the stretch where a movie or track is loaded.
 */
#include "movie/loading.h"

#include <algorithm>

#include "editing/editing.h"
#include "editing/progress.h"
#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/data_size.h"
#include "movie/edits.h"
#include "movie/load_state.h"
#include "movie/records.h"
#include "movie/time_scale.h"

namespace {

template <typename Action>
void forEachEnabledTrack(Movie movie, Action action) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if ((*track)->versionFlags & trackEnabled) action(track);
  }
}

}  // namespace

// --- Movies

OSErr LoadMovieIntoRam_priv(Movie movie, TimeValue time, TimeValue duration, std::uint32_t flags) {
  if (!isValid(movie)) return invalidMovie;
  // Added in 64 bits, since time and duration can each fit in a TimeValue while their sum does
  // not.
  if (const OSErr error = finishImport(movie, TimeValue64{time} + duration)) return recorded(error);
  const ProgressRun progress(movie, progressLoadMovie, [&](std::int64_t* size) {
    dropError("only the progress is shown by it", GetMovieDataSize64_priv(movie, time, duration, size));
  });
  constexpr std::uint32_t inOnePass = 0x1E;
  const std::int64_t end = std::int64_t{time} + duration;
  // With one of the inOnePass bits the whole duration is one step; otherwise a step is two
  // seconds, so that the tracks are loaded side by side. At scale 600 a duration of 3000 is loaded
  // as 1200, 1200 and 600. The minimum of 1 keeps the loop moving when the duration or scale is 0.
  const std::int64_t step =
      std::max<std::int64_t>(flags & inOnePass ? duration : std::int64_t{(*movie)->timeScale} * 2, 1);
  OSErr result = noErr;
  std::uint32_t pass = firstLoadPass;
  // An error ends the loop only after its step, so the other tracks still get theirs.
  for (std::int64_t t = time; result == noErr && t < end; t += step, pass = laterLoadPass) {
    const auto length = static_cast<TimeValue>(std::min(step, end - t));
    forEachEnabledTrack(movie, [&](Track track) {
      // Whoever stops it means all of it; after other errors the rest is loaded.
      if (result == stoppedByProgress) return;
      const OSErr error =
          PrivateLoadTrackIntoRam_priv(track, static_cast<TimeValue>(t), length, flags | pass);
      if (result == noErr) result = recorded(error);
    });
  }
  // Runs after a failed load too. An error from here is set as the Movies error but does not
  // change the result.
  forEachEnabledTrack(movie, [&](Track track) {
    if ((*track)->media) RSetMoviesError_priv(LoadMediaIntoRamComplete_priv((*track)->media));
  });
  return result;
}

// --- Tracks

OSErr PrivateLoadTrackIntoRam_priv(Track track, TimeValue time, TimeValue duration, std::uint32_t flags) {
  const Media media = (*track)->media;
  if (!isMedia(media)) return noErr;  // the edits of a media that was disposed of are still there
  const std::int64_t start = std::max(time, 0);
  // Reckoned from the time as given, not from the clipped start: time -100 with duration 300 loads
  // 0 to 200.
  const std::int64_t end = std::min<std::int64_t>(std::int64_t{time} + duration, (*track)->duration);
  OSErr result = noErr;
  const std::int32_t first = GetTrackEditIndex_priv(track, limitedTimeValue(start));
  TimeValue editsStart = 0;
  dropError("a track without edits begins at 0",
            GetTrackEditInfo_priv(track, first, &editsStart, nullptr, nullptr, nullptr, nullptr));
  std::int64_t editStart = editsStart;
  // Edit indexes count from 1 and the array from 0. The maximum also lets an index of 0 begin at
  // the first edit.
  for (std::int32_t i = std::max(first - 1, 0); i < (*track)->edits.count && editStart < end; ++i) {
    const TrackEditEntry edit = trackEdits(track)[i];
    const std::int64_t editEnd = editStart + edit.trackDuration;
    const std::int64_t from = std::max(start, editStart), to = std::min(end, editEnd);
    // A negative media time marks an empty edit, which has nothing to load but still takes up
    // track time, so editStart moves on below.
    if (edit.mediaTime >= 0 && from < to) {
      const auto toMedia = [&](TimeValue64 trackTime) {
        return trackToMediaTime(track, trackTime, edit.mediaRate);
      };
      const TimeValue64 before = toMedia(from - editStart), after = toMedia(editEnd - to);
      // What lies outside the stretch is taken off both ends of the edit. With equal scales and
      // rate 1, an edit of 600 asked for 150 to 450 gives before 150, after 150 and a duration of
      // 300.
      const TimeValue64 mediaDuration = toMedia(edit.trackDuration) - before - after;
      const OSErr error = PrivateLoadMediaIntoRam_priv(media, edit.mediaTime + before, mediaDuration, flags);
      if (result == noErr) result = error;
      if (error == stoppedByProgress) return error;
      // Only the first piece handed to the media may carry the flag; skipped edits leave it set
      // for the next one.
      flags &= ~firstLoadPass;
    }
    editStart = editEnd;
  }
  return result;
}

OSErr LoadTrackIntoRam_priv(Track track, TimeValue time, TimeValue duration, std::uint32_t flags) {
  if (!isValid(track)) return invalidTrack;
  if (const OSErr error = finishImport((*track)->movie, TimeValue64{time} + duration)) return recorded(error);
  // A part is loaded without progress and without the completing call.
  if (flags & loadPartOnly) {
    return recorded(PrivateLoadTrackIntoRam_priv(track, time, duration, flags | firstLoadPass));
  }
  const ProgressRun progress((*track)->movie, progressLoadTrack, [&](std::int64_t* size) {
    dropError("only the progress is shown by it", GetTrackDataSize64_priv(track, time, duration, size));
  });
  const OSErr error = PrivateLoadTrackIntoRam_priv(track, time, duration, flags | firstLoadPass);
  if ((*track)->media) LoadMediaIntoRamComplete_priv((*track)->media);
  return recorded(error);
}

// --- Media

OSErr PrivateLoadMediaIntoRam_priv(Media media, TimeValue64 time, TimeValue64 duration, std::uint32_t flags) {
  // Having nothing to load is no error here, so a track whose media has no handler does not stop
  // the others.
  if (!isMedia(media) || !(*media)->handler) return noErr;
  // A call can tell times as wide as an address.
  const auto told = [](TimeValue64 value) {
    // Where an address has 32 bits, a longer time is held at the limit instead of wrapping round.
    return static_cast<std::intptr_t>(std::clamp<TimeValue64>(value, INTPTR_MIN, INTPTR_MAX));
  };
  return static_cast<OSErr>(MediaLoadIntoRam((*media)->handler, told(time), told(duration), flags));
}

OSErr LoadMediaIntoRamComplete_priv(Media media) {
  if (!isMedia(media)) return invalidMedia;
  return (*media)->handler ? static_cast<OSErr>(MediaLoadIntoRamComplete((*media)->handler)) : OSErr{noErr};
}

OSErr LoadMediaIntoRam_priv(Media media, TimeValue time, TimeValue duration, std::uint32_t flags) {
  if (!isValid(media)) return invalidMedia;
  const TimeValue64 end = (*media)->displayEndTime;
  // A time right at the end still passes, with a duration of 0. With an end of 600, time 500 and
  // duration 300 are cut to 100.
  if (time > end) return recorded(noSampleAtTime);
  duration = static_cast<TimeValue>(std::min<std::int64_t>(duration, end - time));
  const ComponentInstance handler = (*media)->handler;
  const ProgressRun progress((*(*media)->track)->movie, progressLoadMedia,
                             [&](std::int64_t* size) { MediaGetDataSize64(handler, time, duration, size); });
  const OSErr error = PrivateLoadMediaIntoRam_priv(media, time, duration, flags | firstLoadPass);
  LoadMediaIntoRamComplete_priv(media);
  return recorded(error);
}
