/*
 * Works out which abilities a packetizer needs for a given track. findCapabilities first sets the
 * bits that come from the edit list, then adds those for pictures and for sound, depending on what
 * the media handler says about 'eyes' and 'ears'. Questions that a handler fails to answer add no
 * bit. The chapter test and the key test stand apart and change nothing.
 */
#include "streaming/track_capabilities.h"

#include <cstdlib>

#include "host/events.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/matrices.h"
#include "kinemo/tracks.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_regions.h"
#include "movie/track.h"
#include "movie/track_references.h"

namespace {

bool hasCharacteristic(Track track, OSType characteristic) {
  const Media media = GetTrackMedia_priv(track);
  bool has = false;
  // No media, or an error from the handler, counts as not having the characteristic.
  return media && MediaHasCharacteristic(GetMediaHandler_priv(media), characteristic, &has) == noErr && has;
}

std::uint32_t findTimeCapabilities(Track track) {
  constexpr Fixed tolerance = 0x20;
  std::uint32_t found = 0;
  TimeValue start = 0, duration = 0, mediaTime = 0, mediaDuration = 0;
  Fixed rate = 0;
  for (std::int32_t i = 1; i <= GetTrackEditCount(track); ++i) {
    // An edit that cannot be read ends the walk, and what was found before it stands.
    if (GetTrackEditInfo(track, i, &start, &duration, &mediaTime, &mediaDuration, &rate) != noErr) break;
    if (mediaTime < 0) {
      // A negative media time marks an empty edit. One at the very start of the track is not
      // counted as a gap.
      if (start > 0) found |= kmsGaps;
    } else if (std::abs(std::int64_t{rate} - fixedOne) > tolerance) {
      // Rates within 32/65536 of 1 pass as normal: 0x10020 does, 0x10021 does not. The 64-bit
      // difference cannot overflow.
      return found | kmsOtherRates;
    }
  }
  return found;
}

// Whether a picture of another layer comes into the way at some time.
bool overlaps(Track track) {
  const TimeValue duration = GetTrackDuration_priv(track);
  const RgnHandle own = GetTrackSegmentDisplayBoundsRgn_priv(track, 0, duration);
  if (!own) return false;
  bool found = false;
  const Movie movie = GetTrackMovie_priv(track);
  for (std::int32_t i = 1; !found && i <= GetMovieTrackCount_priv(movie); ++i) {
    const Track other = GetMovieIndTrack_priv(movie, i);
    // Tracks in the same layer, and those without a picture, do not count.
    if (other == track || GetTrackLayer_priv(other) == GetTrackLayer_priv(track) ||
        !hasCharacteristic(other, 'eyes')) {
      continue;
    }
    const RgnHandle its = GetTrackSegmentDisplayBoundsRgn_priv(other, 0, duration);
    if (!its) continue;
    // The intersection replaces the other track's region, so there is one region to dispose of in
    // each round.
    SectRgn(own, its, its);
    found = !EmptyRgn(its);
    DisposeRgn(its);
  }
  DisposeRgn(own);
  return found;
}

}  // namespace

bool isChapterTrack(Track track) {
  // This cheap test spares other tracks the search through the movie's references.
  if (mediaTypeOf(GetTrackMedia_priv(track)) != 'text') return false;
  const Movie movie = GetTrackMovie_priv(track);
  for (std::int32_t i = 1; i <= GetMovieTrackCount_priv(movie); ++i) {
    const Track other = GetMovieIndTrack_priv(movie, i);
    for (std::int32_t k = 1; k <= GetTrackReferenceCount_priv(other, 'chap'); ++k) {
      if (GetTrackReference_priv(other, 'chap', k) == track) return true;
    }
  }
  return false;
}

void findCapabilities(Track track, KMSPacketizerSearchInfo* info) {
  // The handler is used below only once hasCharacteristic has found a media and an answering
  // handler.
  const ComponentInstance handler = GetMediaHandler_priv(GetTrackMedia_priv(track));
  info->capabilities = findTimeCapabilities(track);
  if (hasCharacteristic(track, 'eyes')) {
    constexpr std::int32_t copy = 0, ditherCopy = 64;
    MatrixRecord matrix;
    GetTrackMatrix_priv(track, &matrix);
    // For a track without a picture `matrixType` keeps what the caller put there.
    info->matrixType = static_cast<std::uint8_t>(GetMatrixType(&matrix));
    std::int32_t mode = copy;
    RGBColor color{};
    if (MediaGetGraphicsMode(handler, &mode, &color) == noErr && mode != copy && mode != ditherCopy) {
      info->capabilities |= kmsGraphicsModes;
    }
    if (overlaps(track)) info->capabilities |= kmsOverlaps;
  }
  if (hasCharacteristic(track, 'ears')) {
    const std::int16_t volume = GetTrackVolume_priv(track);
    std::int16_t balance = 0;
    // 0x100 is full volume, and 0xFF, one step below, passes as full too. Half volume, 0x80, sets
    // the bit, and so does silence.
    if (volume != 0xFF && volume != 0x100) info->capabilities |= kmsVolume;
    if (MediaGetSoundBalance(handler, &balance) == noErr && balance != 0) info->capabilities |= kmsBalance;
  }
}

bool isOptionKeyDown() {
  std::uint8_t keys[16];
  GetKeys(keys);
  // The key map has one bit for each key code: code 58, for example, is bit 2 of byte 7.
  return keys[keyOption / 8] >> keyOption % 8 & 1;
}
