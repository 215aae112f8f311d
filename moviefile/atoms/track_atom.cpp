// The atom 'trak': one track with its media.
//
//   prfl  profile                     load  what to load before playing    tref  references to other tracks
//   tkhd  header, required            clip  clip region, or a matte        sloc  where its sound comes from
//   tapt  sizes, see apertures.cpp    matt  matte                          mdia  media
//                                     edts  edits, see edit_list.cpp       meta, udta  what describes it
//
// One that is damaged does not keep the others from opening. The movie has none in its place, but stores the atom
// again with those that nobody reads: who can repair it still finds it.
//
// Behind the header come the settings that are plain values, see movie/settings.h.
#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>
#include <utility>

#include "editing/alternates.h"
#include "editing/editing.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/dates.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "moviefile/atoms/headers.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/atoms/setting_atoms.h"
#include "moviefile/other_atoms.h"

namespace {

struct LoadSettings {
  Big<TimeValue> time, duration;
  Big<std::uint32_t> flags, defaultHints;
};

// The duration of a track is that of its edits, whatever its header says.
void correctDuration(Track track, MovieReading& reading) {
  const TrackEditEntry* const edits = trackEdits(track);
  std::int64_t sum = 0;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) sum += edits[i].trackDuration;
  const auto duration = static_cast<TimeValue>(std::clamp<std::int64_t>(sum, INT32_MIN, INT32_MAX));
  if (duration == (*track)->duration) return;
  (*track)->duration = duration;
  (*track)->tedmFlag = reading.correctedDurations = true;
}

// Both are cut to what fits, which leaves them exact enough.
Fixed ratio(TimeValue64 larger, TimeValue64 smaller) {
  const int excess = std::max(static_cast<int>(std::bit_width(static_cast<std::uint64_t>(larger))) - 31, 0);
  return FixDiv(static_cast<Fixed>(larger >> excess), static_cast<Fixed>(smaller >> excess));
}

// A track without edits plays its whole media, faster when that is longer than the track.
OSErr insertWholeMedia(Track track) {
  Media media = (*track)->media;
  if (!media) return noErr;
  const TimeValue64 inMedia = GetMediaDisplayDuration_priv(media);
  if (inMedia == 0) return noErr;
  const TimeValue duration = (*track)->duration;
  const TimeValue64 inMovie = mediaToTrackTime(media, inMedia, 0);
  if (std::min<TimeValue64>(duration, inMovie) <= 0) return noErr;
  const bool isSqueezed = inMovie > duration;
  const Fixed rate = isSqueezed ? ratio(inMedia, trackToMediaTime(track, duration, 0)) : fixedOne;
  (*track)->duration = 0;
  return InsertMediaIntoTrack_priv(track, 0, 0, inMedia, rate);
}

// What a track consists of, in the order in which it is written.
struct TrackPart {
  OSType atom;
  std::uint16_t flags;
  OSErr (*read)(PublicMovieReadState* state, Word track);
  OSErr (*write)(PublicMovieWriteState* state, Track track);
};

// clang-format off
constexpr TrackPart trackParts[] = {
    {'prfl', atomIsSingle, GetTrackProfileAtom, PutTrackProfileAtom},
    {'tkhd', atomIsSingle | atomIsRequired, GetTrackHeaderAtom, [](PublicMovieWriteState* state, Track track) {
       const OSErr error = PutTrackHeaderAtom_priv(state, track);
       return error == noErr ? putSettingAtoms(state, track) : error;
     }},
    {'tapt', atomIsSingle, GetTrackApertureModeDimensionsAtom, PutTrackApertureModeDimensionsAtom},
    {'load', atomIsSingle, GetTrackLoadSettingsAtom, PutTrackLoadSettingsAtom},
    {'clip', atomIsSingle, GetTrackClipAtom, [](PublicMovieWriteState* state, Track track) {
       return PutClipAtom_priv(state, (*track)->space.clipRgn, nullptr);
     }},
    {'matt', atomIsSingle, GetTrackMatteAtom, [](PublicMovieWriteState* state, Track track) {
       return PutClipAtom_priv(state, nullptr, (*track)->space.matte);
     }},
    {'edts', atomIsSingle, GetEditsAtom, PutEditsAtom_priv},
    {'tref', atomIsSingle, GetTrackReferenceAtom, [](PublicMovieWriteState* state, Track track) {
       return PutTrackReferenceAtom_priv(state, (*track)->trackReferences);
     }},
    {'sloc', atomIsSingle, GetTrackSoundLocalizationSettingsAtom, [](PublicMovieWriteState* state, Track track) {
       return PutHandleSizedAtom_priv(state, (*track)->sound.localization, 'sloc');
     }},
    {'mdia', atomIsSingle, GetMediaAtom, [](PublicMovieWriteState* state, Track track) {
       const Media media = (*track)->media;
       return media && (*media)->handler ? PutMediaAtom_priv(state, media, state->dataRef) : OSErr{noErr};
     }},
    {'meta', atomIsSingle, GetTrackMetaDataAtom, [](PublicMovieWriteState* state, Track track) {
       return PutMetaDataAtom(state, (*track)->metaData);
     }},
    {'udta', atomIsSingle, GetTrackUserDataAtom, [](PublicMovieWriteState* state, Track track) {
       return PutUserDataAtom_priv(state, (*track)->userData);
     }},
    {0, atomIsAnyOther, [](PublicMovieReadState* state, Word track) {
       return readOtherAtom(state, &(*track.to<Track>())->otherAtoms);
     }, [](PublicMovieWriteState* state, Track track) {
       return putOtherAtoms(state, (*track)->otherAtoms);
     }},
};
// clang-format on

OSErr readTrack(PublicMovieReadState* state, Track track, MovieReading& reading) {
  if (const OSErr error = readParts(state, trackParts, track, track)) return error;
  if ((*track)->edits.count == 0) {
    reading.playsWholeMedia = true;
    return insertWholeMedia(track);
  }
  correctDuration(track, reading);
  return noErr;
}

// A track that claims to go on behind the movie ends where the next one begins, as long as this is there. The bytes
// are those of whoever opens the movie.
class MendedSize {
 public:
  MendedSize(PublicMovieReadState* state, std::uint64_t movieEnd)
      : state_(state), start_(positionOf(state)), stored_(atomAt(state).size) {
    if (start_ + stored_ <= movieEnd) return;
    const auto rest = static_cast<std::uint32_t>(movieEnd - start_);
    error = LoadAtomOfSize(state, rest);
    if (error == noErr) set(sizeUpToNextTrack(rest));
  }
  ~MendedSize() {
    if (isMended_ && start_ >= state_->base) set(stored_);
  }
  MendedSize(const MendedSize&) = delete;
  MendedSize& operator=(const MendedSize&) = delete;
  OSErr error = noErr;

 private:
  char* atom() const { return *state_->buffer + (start_ - state_->base); }
  std::uint32_t sizeUpToNextTrack(std::uint32_t rest) const {
    AtomHead part;
    for (std::uint32_t size = sizeof part; rest - size >= sizeof part; size += part.size) {
      std::memcpy(&part, atom() + size, sizeof part);
      if (part.type == 'trak') return size;
      if (part.size < sizeof part || part.size > rest - size) break;
    }
    return rest;
  }
  void set(std::uint32_t size) {
    reinterpret_cast<AtomHead*>(atom())->size = size;
    isMended_ = true;
  }

  PublicMovieReadState* const state_;
  const std::uint64_t start_;
  const std::uint32_t stored_;
  bool isMended_ = false;
};

// Whether the error is about what is stored. Next time there may be more memory, or the track's media handler.
bool isDamage(OSErr error, Track track) {
  constexpr OSErr others[] = {memFullErr, dataStillArriving, userCanceledErr, componentNotThreadSafeErr};
  if (std::ranges::find(others, error) != std::end(others)) return false;
  const Media media = (*track)->media;
  return !media || (*media)->handler || (*media)->handlerDesc.type != 'mhlr';
}

// The movie keeps the atom in place of its track.
OSErr keepDamagedTrack(PublicMovieReadState* state, Track track, MovieReading& reading) {
  const Movie movie = reading.movie;
  if (const OSErr error = readOtherAtom(state, &(*movie)->info.otherAtoms)) return error;
  // Those that refer to it go on doing so.
  reading.lastMissingID = std::max(reading.lastMissingID, std::exchange((*track)->trackID, 0));
  // Tracks that are still to come may last longer than those before it.
  const MovieHeader header = headerOf(**movie, (*movie)->matrix);
  DisposeMovieTrack_priv(track);
  setHeader(**movie, header);
  return noErr;
}

}  // namespace

OSErr GetTrackAtom(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  const std::uint64_t start = positionOf(state);
  const MendedSize size(state, reading.end);
  if (size.error != noErr) return size.error;
  MoviesErrorScope steps;
  const Track track = PrivateNewMovieTrack_priv(reading.movie);
  if (const OSErr error = steps.error()) return error;
  OSErr error = readTrack(state, track, reading);
  if (error == noErr) error = steps.error();
  if (error == noErr && !(*track)->media) error = checkParts(state, start, {});
  if (error == noErr || !isDamage(error, track)) return error;
  goTo(state, start);
  if (const OSErr unread = keepDamagedTrack(state, track, reading)) return unread;
  if (reading.damage == noErr) reading.damage = error;
  steps.forget();
  return noErr;
}

OSErr PutTrackAtom_priv(PublicMovieWriteState* state, Track track) {
  return putAtom(state, 'trak', [&] {
    for (const TrackPart& part : trackParts) {
      if (const OSErr error = part.write(state, track)) return error;
    }
    return OSErr{noErr};
  });
}

OSErr GetTrackHeaderAtom(PublicMovieReadState* state, Word refCon) {
  TrackHeader header;
  if (const OSErr error = readRecord(state, &header)) return error;
  if (header.versionFlags >> 24 != 0) return badMovieAtom;
  TrackType& track = **refCon.to<Track>();
  setHeader(track, header);
  track.originalEnabled = track.versionFlags & trackEnabled;
  track.originalEnabledKnown = true;
  return noErr;
}

OSErr PutTrackHeaderAtom_priv(PublicMovieWriteState* state, Track track) {
  if ((*track)->seed) (*track)->modificationTime = universalTimeNow();
  TrackHeader header = headerOf(**track);
  header.versionFlags =
      (header.versionFlags & ~trackEnabled) | (isEnabledWhenSaved(track) ? trackEnabled : 0);
  return putRecordAtom(state, 'tkhd', header);
}

OSErr GetTrackReferenceAtom(PublicMovieReadState* state, Word track) {
  Handle& references = (*track.to<Track>())->trackReferences;
  const OSErr error = readHandle(state, &references);
  if (references) joinEqualTypes(references);
  return error;
}

// Other players take an empty reference for one to a track that is missing. So only those are stored that keep the places
// of others behind them: input maps, for example, name references by their place.
OSErr PutTrackReferenceAtom_priv(PublicMovieWriteState* state, Handle references) {
  if (!references) return noErr;
  // Those that could not be read are still stored.
  const bool mayBeStored = isValid(state->movie) && lacksTracks(state->movie);
  Handle copied = references;
  if (const OSErr error = QRMemHandToHand(&copied)) return error;
  const OwnedHandle copy(copied);
  const Size end = QRMemGetHandleSize(copy);
  char* stored = *copied;
  Size place = 0;
  while (end - place >= Size{sizeof(TrackReferenceAtom)}) {
    TrackReferenceAtom atom;
    std::memcpy(&atom, *copied + place, sizeof atom);
    const std::size_t size = atom.size;
    if (size < sizeof atom || size > static_cast<std::size_t>(end - place)) break;
    const auto ids = reinterpret_cast<Big<std::int32_t>*>(*copied + place + sizeof atom);
    std::size_t count = 0;
    for (std::size_t i = 0; i < (size - sizeof atom) / sizeof *ids; ++i) {
      if (!mayBeStored && !PrivateGetMovieTrack_priv(state->movie, ids[i])) ids[i] = 0;
      if (ids[i] != 0) count = i + 1;
    }
    place += static_cast<Size>(size);
    if (count == 0) continue;
    const std::size_t idsSize = count * sizeof *ids;
    atom.size = static_cast<std::uint32_t>(sizeof atom + idsSize);
    std::memmove(stored + sizeof atom, ids, idsSize);
    std::memcpy(stored, &atom, sizeof atom);
    stored += sizeof atom + idsSize;
  }
  // What is damaged stays as it is.
  std::memmove(stored, *copied + place, static_cast<std::size_t>(end - place));
  stored += end - place;
  if (stored == *copied) return noErr;
  QRMemSetHandleSize(copy, static_cast<Size>(stored - *copied));
  return PutHandleSizedAtom_priv(state, copy, 'tref');
}

OSErr GetTrackLoadSettingsAtom(PublicMovieReadState* state, Word track) {
  LoadSettings settings;
  const OSErr error = readRecord(state, &settings);
  if (error == noErr) {
    (*track.to<Track>())->preload = {settings.time, settings.duration, settings.flags, settings.defaultHints};
  }
  return error;
}
OSErr PutTrackLoadSettingsAtom(PublicMovieWriteState* state, Track track) {
  const auto& preload = (*track)->preload;
  if (!preload.flags && !preload.defaultHints) return noErr;
  return putRecordAtom(state, 'load',
                       LoadSettings{preload.time, preload.duration, preload.flags, preload.defaultHints});
}

OSErr GetTrackSoundLocalizationSettingsAtom(PublicMovieReadState* state, Word track) {
  return readHandle(state, &(*track.to<Track>())->sound.localization);
}
