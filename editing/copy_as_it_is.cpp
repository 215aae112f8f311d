#include "editing/copy_as_it_is.h"

#include "editing/alternates.h"
#include "editing/editing.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/files/media_copies.h"
#include "moviefile/movie_files.h"
#include "moviefile/open/from_properties.h"
#include "output/audio_extraction.h"
#include "output/audio_summary.h"
#include "output/movie_sound.h"

namespace {

// Of alternates the usual one is stored as playing, whichever suits this user.
void copyWhatPlays(Track from, Track to) {
  constexpr std::uint16_t kept = trackWasSwitchedOff;
  (*to)->stateFlags = static_cast<std::uint16_t>(((*to)->stateFlags & ~kept) | ((*from)->stateFlags & kept));
  // The copy has not looked for its data.
  const bool isMissing = (*from)->stateFlags & trackIsUnresolved;
  SetTrackEnabled_priv(to, GetTrackEnabled_priv(from) && !isMissing);
}

void copySound(Track from, Track to) {
  float gain = 1;
  bool isMute = false;
  if (GetTrackAudioGain_priv(from, &gain, 0) == noErr)
    dropError("a track without sound has none", SetTrackAudioGain_priv(to, gain, 0));
  if (GetTrackAudioMute_priv(from, &isMute, 0) == noErr)
    dropError("a track without sound has none", SetTrackAudioMute_priv(to, isMute, 0));
  std::int16_t bass = 0, treble = 0;
  const ComponentInstance handler = GetTrackMediaComponent_priv(from);
  if (handler && MediaGetSoundBassAndTreble(handler, &bass, &treble) == noErr)
    MediaSetSoundBassAndTreble(GetTrackMediaComponent_priv(to), bass, treble);
}

void takeAlong(Movie movie, Movie copy) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i], other = GetMovieTrack_priv(copy, (*track)->trackID);
    if (!other) continue;
    copyWhatPlays(track, other);
    copySound(track, other);
  }
  (*copy)->alternates.languageRegion = (*movie)->alternates.languageRegion;
  (*copy)->selectionTime = (*movie)->selectionTime;
  (*copy)->selectionDuration = (*movie)->selectionDuration;
  SetMovieTimeValue_priv(copy, GetMovieTime_priv(movie, nullptr));
}

}  // namespace

OSErr copyAsItIs(Movie movie, std::vector<KMNewMovieProperty> wishes, Movie* copy) {
  *copy = nullptr;
  OSErr error = noErr;
  const OwnedHandle stored(QRMemNewHandle(0, &error));
  if (error == noErr) {
    const AnyNames names(movie);
    error = PutMovieIntoHandle_priv(movie, stored);
  }
  if (error != noErr) return error;
  Handle place = stored;
  bool isTrue = true;
  wishes.insert(wishes.begin(), {'dloc', 'rezh', sizeof place, &place, 0});
  wishes.push_back({'mins', 'rdrn', sizeof isTrue, &isTrue, 0});
  wishes.push_back({'mins', 'aaln', sizeof isTrue, &isTrue, 0});
  error =
      NewMovieFromProperties_priv(static_cast<std::uint32_t>(wishes.size()), wishes.data(), 0, nullptr, copy);
  if (error != noErr) return error;
  const DeferredAudioSummary deferred(*copy);
  SetAutoTrackAlternatesEnabled_priv(*copy, false);
  error = KMCopyUnclonedMediaIntoClonedMedia_priv(movie, *copy);
  if (error == noErr) takeAlong(movie, *copy);
  return error;
}
