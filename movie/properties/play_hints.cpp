/*
 * Keeps playback hints and preload settings in the records of movies, tracks and media, and passes
 * changes on to whatever does the playing. A hint change on a movie goes into its own record, then
 * to the sequence of its composite buffer, then to the media of its tracks, whose setter stores it
 * again and tells the handler. An object that fails isValid is left as it was.
 */
#include "movie/play_hints.h"

#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/sequence_parameters.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

constexpr std::uint32_t sequenceHint = 0x400000;  // also holds for the sequence of the composite buffer
constexpr std::uint32_t sequenceFlag = 0x100;

// Bits outside the mask survive, and bits of flags outside it are ignored: hints 0x5 with flags
// 0x2 and mask 0x3 become 0x6.
void change(std::uint32_t& hints, std::uint32_t flags, std::uint32_t mask) {
  hints = (hints & ~mask) | (flags & mask);
}

}  // namespace

void SetMoviePlayHints_priv(Movie movie, std::uint32_t flags, std::uint32_t mask) {
  if (!isValid(movie)) return;
  change((*movie)->info.playHints, flags, mask);
  // The mask decides whether the sequence is touched at all, and the flags whether its bit is set
  // or cleared.
  if ((*movie)->coverage.compositeSequence && mask & sequenceHint) {
    SetDSequenceFlags((*movie)->coverage.compositeSequence, flags & sequenceHint ? sequenceFlag : 0,
                      sequenceFlag);
  }
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    if (Media media = (*(*movie)->tracks[i])->media) SetMediaPlayHints_priv(media, flags, mask);
  }
}

void SetMediaPlayHints_priv(Media media, std::uint32_t flags, std::uint32_t mask) {
  if (!isValid(media)) return;
  change((*media)->playHints, flags, mask);
  // The hints are already stored at this point, so a media without a handler still reports them
  // through GetMediaPlayHints_priv.
  if (!(*media)->handler) return;
  MediaSetPlayHints((*media)->handler, flags, mask);
  dropError("the pictures stay as they are until the next change",
            movieVisualContextRecalc((*(*media)->track)->movie));
}

void GetMediaPlayHints_priv(Media media, std::uint32_t* hints) {
  if (!isValid(media)) return;
  if (hints) {
    *hints = (*media)->playHints;
  } else {
    // There is no result to return, so a missing pointer is reported through the movies error.
    RSetMoviesError_priv(paramErr);
  }
}

void SetTrackLoadSettings_priv(Track track, TimeValue time, TimeValue duration, std::uint32_t flags,
                               std::uint32_t hints) {
  if (!isValid(track)) return;
  (*track)->preload = {time, duration, flags, hints};
  // The seed moves with each call, even if the settings are the same as before.
  BumpTrackSeed_priv(track);
}

void GetTrackLoadSettings_priv(Track track, TimeValue* time, TimeValue* duration, std::uint32_t* flags,
                               std::uint32_t* hints) {
  if (!isValid(track)) return;
  const TrackPreload& preload = (*track)->preload;
  // Each pointer may be null, so callers can ask for just the settings they need.
  if (time) *time = preload.time;
  if (duration) *duration = preload.duration;
  if (flags) *flags = preload.flags;
  if (hints) *hints = preload.defaultHints;
}

void SetMovieVideoOutput_priv(Movie movie, ComponentInstance output) {
  if (!isValid(movie)) return;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    // Disabled tracks and tracks without a handler are passed over.
    if (handler && (*track)->versionFlags & trackEnabled) MediaVideoOutputChanged(handler, output);
  }
}
