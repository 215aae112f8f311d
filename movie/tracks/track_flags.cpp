// Tracks that are enabled or disabled, and where they are used.
#include "editing/alternates.h"
#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "movie/layers.h"
#include "movie/media_handlers.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/track_sound.h"
#include "movie/valid.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/held_files.h"
#include "moviefile/movie_status.h"

namespace {

// Switches tracks on and off, sets where they are used, and lets movie and handler know. Changes
// of these bits go through SetTrackFlags_priv, which stores them first and then tells the others.
// A track whose missing data has come back is switched on again here too. After calls to a handler
// the movie and the track are checked again before they are read.
constexpr std::uint32_t flagBits = 0x00FFFFFF;
// Passed in the value but left out of the mask, so it is not stored. It makes a change leave the
// seed and the mark trackWasSwitchedOff alone.
constexpr std::uint32_t keepsSeeds = 0x80000000;

void tellHandler(Track track, ComponentInstance handler, bool enabled) {
  Movie movie = (*track)->movie;
  bool needsSound = false;
  if (!(*movie)->output.audioSetupDisabled)
    dropError("the flag is the answer", needsMovieAudioContext(track, &needsSound));
  // The handler gets its audio context before it is enabled. The movie's clock is chosen anew only
  // if the client has not chosen one.
  if (enabled && needsSound) {
    if (KMAudioContext context = assureMovieAudioContext(movie)) {
      MediaSetParentAudioContext(handler, context);
      if (!(*movie)->clock.chosenByClient) ChooseMovieClock_priv(movie, 0);
    }
    if (!isMovie(movie)) return;
  }
  // The rate is told before the handler is enabled, so it starts with the movie's present one.
  if (enabled) MediaRateChanged(handler, (*movie)->effectiveRate);
  MediaEnable(handler, enabled);
}

}  // namespace

std::uint32_t GetTrackFlags_priv(Track track) {
  return isValid(track) ? (*track)->versionFlags & flagBits : 0;
}

void SetTrackFlags_priv(Track track, std::uint32_t value, std::uint32_t mask) {
  if (!isValid(track)) return;
  const std::uint32_t old = (*track)->versionFlags;
  // Only bits in the mask change: old 0x5 with value 0x2 and mask 0x3 gives 0x6.
  const std::uint32_t flags = (old & ~mask) | (value & mask);
  if (flags == old) return;
  (*track)->versionFlags = flags;
  if (!(value & keepsSeeds)) {
    // An ordinary switch overrides the mark; otherwise takeBackData could later enable a track
    // that was since disabled on request.
    if ((flags ^ old) & trackEnabled)
      (*track)->stateFlags &= static_cast<std::uint16_t>(~trackWasSwitchedOff);
    BumpTrackSeed_priv(track);
  }

  Movie movie = (*track)->movie;
  TrackUseChanged(track);
  if (!((flags ^ old) & trackEnabled)) {
    // Who reads ahead has to know at once whether the movie still uses the track.
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (handler && (*movie)->active && flags & trackEnabled && (flags ^ old) & trackUsage)
      MediaTimeChanged(handler);
    return;
  }

  const bool enabled = flags & trackEnabled;
  invalidateMovieTimeTableValidityInfo(movie);
  if (ComponentInstance handler = GetTrackMediaComponent_priv(track)) {
    // The handler of an inactive movie is not told of the switch here.
    if ((*movie)->active) tellHandler(track, handler, enabled);
    if (!isMovie(movie) || !isTrack(track)) return;
    if (!enabled) leaveDisplay(track);
  }
  noteReferencesChanged(movie);
}

bool GetTrackEnabled_priv(Track track) { return isValid(track) && (*track)->versionFlags & trackEnabled; }

void SetTrackEnabled_priv(Track track, bool enabled) {
  if (!isValid(track)) return;
  // Has to come before the test below, as it clears the mark of a track whose data is there again.
  if (enabled) takeBackData(track);
  if (enabled && (*track)->stateFlags & trackIsUnresolved) {
    RSetMoviesError_priv(trackDataMissing);
    return;
  }
  if (saveWhatPlays(track)) BumpTrackSeed_priv(track);
  SetTrackFlags_priv(track, enabled ? trackEnabled : 0, trackEnabled);
}

void takeBackData(Track track) {
  const Media media = (*track)->media;
  followClips(media);
  std::uint16_t& flags = (*track)->stateFlags;
  bool isBack = false;
  if (!(flags & trackIsUnresolved) || !media || !(*media)->handler ||
      MediaGetPrivateInfo((*media)->handler, mediaDataIsBack, 0, &isBack) != noErr || !isBack)
    return;
  // Cleared before the media is completed, because that step may set it again; the test after it
  // looks for just that.
  flags = static_cast<std::uint16_t>(flags & ~trackIsUnresolved);
  if (CallMediaGetMovieComplete(media, 0) != noErr || flags & trackIsUnresolved) return;
  PrivateUpdateMovieAlternates_priv((*track)->movie);
  // Of alternates another one may play by now.
  if (!(flags & trackWasSwitchedOff) || hasAlternates(track)) return;
  // Cleared by hand, since keepsSeeds makes SetTrackFlags_priv skip it. The seed is not raised by
  // this switch.
  flags = static_cast<std::uint16_t>(flags & ~trackWasSwitchedOff);
  SetTrackFlags_priv(track, keepsSeeds | trackEnabled, trackEnabled);
}

void lookForMissingData(Movie movie) {
  // Who asks a media this lets it look again.
  forEachDataRef(movie, [](Media media, std::int16_t index) { isOtherData((*media)->handler, index); });
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) takeBackData((*movie)->tracks[i]);
}

// Notes the state when first asked and keeps to it, so later switching does not change the answer.
bool GetOriginalTrackEnabled_priv(Track track) {
  if (!isValid(track)) return false;
  if (!(*track)->originalEnabledKnown) {
    (*track)->originalEnabled = (*track)->versionFlags & trackEnabled;
    (*track)->originalEnabledKnown = true;
  }
  return (*track)->originalEnabled;
}

std::uint32_t GetTrackUsage_priv(Track track) { return GetTrackFlags_priv(track) & trackUsage; }
void SetTrackUsage_priv(Track track, std::uint32_t usage) { SetTrackFlags_priv(track, usage, trackUsage); }
