// The atom 'moov': a whole movie, without its samples.
#include <algorithm>
#include <cmath>

#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "metadata/metadata.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/atoms/setting_atoms.h"
#include "moviefile/movie_reader.h"
#include "moviefile/movie_writer.h"

namespace {

OSErr putTracks(PublicMovieWriteState* state, Movie movie) {
  OSErr error = noErr;
  for (std::int32_t i = 0; i < (*movie)->trackCount && error == noErr; ++i) {
    error = PutTrackAtom_priv(state, (*movie)->tracks[i]);
  }
  return error;
}

// What a movie consists of, in the order in which it is written. Some atoms are only read.
struct MoviePart {
  // It is 0 in the entry that takes the atoms no other entry names.
  OSType atom;
  std::uint16_t flags;
  OSErr (*read)(PublicMovieReadState* state, Word reading);
  OSErr (*write)(PublicMovieWriteState* state, Movie movie);
};

// clang-format off
constexpr MoviePart movieParts[] = {
    {'prfl', atomIsSingle, GetMovieProfileAtom, PutMovieProfileAtom},
    {'mvhd', atomIsSingle, GetMovieHeaderAtom, [](PublicMovieWriteState* state, Movie movie) {
       const OSErr error = PutMovieHeaderAtom_priv(state, movie);
       return error == noErr ? putSettingAtoms(state, movie) : error;
     }},
    {'clip', atomIsSingle, GetMovieClipAtom, [](PublicMovieWriteState* state, Movie movie) {
       return PutClipAtom_priv(state, (*movie)->space.clipRgn, nullptr);
     }},
    {'ctab', atomIsSingle, GetMovieColorTableAtom, [](PublicMovieWriteState* state, Movie movie) {
       return PutHandleSizedAtom_priv(state, reinterpret_cast<Handle>((*movie)->info.colorTable), 'ctab');
     }},
    {'mbfh', atomIsSingle, GetMovieBufferHintsAtom, PutMovieBufferHintsAtom},
    {'code', atomIsSingle, GetMoviePropertiesAtom, [](PublicMovieWriteState* state, Movie movie) {
       return PutHandleSizedAtom_priv(state, (*movie)->info.propertyAtom, 'code');
     }},
    {'trak', atomMayBeTooLong, GetTrackAtom, putTracks},
    {'meta', atomIsSingle, GetMovieMetaDataAtom, [](PublicMovieWriteState* state, Movie movie) {
       const OSErr error = PutMetaDataAtom(state, (*movie)->metaData);
       // This has to come before 'udta' is written, the next entry, or the stored user data would
       // lack what the sync changes.
       return error == noErr ? KMMetaDataPrivTunaraSyncToUserData((*movie)->metaData) : error;
     }},
    {'udta', atomIsSingle, GetMovieUserDataAtom, [](PublicMovieWriteState* state, Movie movie) {
       return PutUserDataAtom_priv(state, (*movie)->userData);
     }},
    {0, atomIsAnyOther, [](PublicMovieReadState* state, Word reading) {
       return readOtherAtom(state, &(*reading.to<MovieReading*>()->movie)->info.otherAtoms);
     }, [](PublicMovieWriteState* state, Movie movie) {
       return putOtherAtoms(state, (*movie)->info.otherAtoms);
     }},
    {'mver', atomIsSingle, GetMovieFormatVersionAtom, nullptr},
    {'mvex', atomIsSingle, GetMovieExtendsAtom, nullptr},
    {'mdra', atomIsSingle, GetMovieDataRefAlias, nullptr},
    {'cmov', atomIsSingle, GetCompressedMovieAtom, nullptr},
    {'rmra', atomIsSingle, GetPublicRefMovieRecordAtom, nullptr},
};
// clang-format on

OSErr readMovie(PublicMovieReadState* state, MovieReading& reading) {
  if (!state->buffer) return paramErr;
  if (const OSErr error = LoadAtomOfSize(state, sizeof(AtomHead))) return error;
  const AtomHead head = atomAt(state);
  if (head.type != 'moov') return badMovieAtom;
  const std::uint64_t start = positionOf(state);
  // Added in 64 bits, since the sum may not fit in 32. With base 1000, offset 24 and size 500 the
  // movie ends at 1524; GetMovieHeaderAtom leaps there when another movie was opened instead.
  reading.end = std::uint64_t{state->base} + state->offset + head.size;
  const OSErr error = readParts(state, movieParts, &reading, reading.movie);
  // Set ahead of the test for errors, so that the state tells of a redirection even when the
  // reading failed.
  state->aliasMovie = reading.hasAlias;
  state->redirected = reading.openedReference;
  if (error != noErr) return error;
  // Something has to say what the movie is: its own header, a reference to another movie or a
  // compressed form.
  if (!reading.hasHeader && !reading.hasAlias && !reading.hasCompressed) return badMovieAtom;
  // A lost track is an error only when no other is left; otherwise the movie opens with the rest.
  if (reading.damage != noErr && (*reading.movie)->trackCount == 0) return reading.damage;
  // A film that looks empty would be saved so.
  const bool isPlain = !reading.hasAlias && !reading.hasCompressed && !reading.openedReference;
  if (isPlain && (*reading.movie)->trackCount == 0) {
    if (const OSErr hidden = checkParts(state, start, {})) return hidden;
  }
  cloneFromLaterTracks(reading.movie);
  return noErr;
}

// Every track needs a number of its own, and the next one to come as well.
void settleTrackIDs(MovieType& movie) {
  const auto first = movie.tracks, last = first + movie.trackCount;
  for (auto track = first; track != last; ++track) {
    const std::int32_t id = (**track)->trackID;
    // Tracks 2 and 5 with a next number of 3 give 6. INT32_MAX stays as it is, since one more
    // would overflow.
    if (id >= movie.nextTrackID) movie.nextTrackID = id < INT32_MAX ? id + 1 : id;
  }
  // A single 0 is still a number of its own; two or more are not.
  if (std::count_if(first, last, [](Track track) { return (*track)->trackID == 0; }) <= 1) return;
  movie.nextTrackID = 0;
  // All tracks are numbered anew from 0 in list order: three become 0, 1 and 2, and the next
  // number is 3.
  std::for_each(first, last, [&](Track track) {
    (*track)->trackID = movie.nextTrackID++;
    if (Media media = (*track)->media) (*media)->cloneSourceTrackID = 0;  // it was an old number
  });
}

void settleMovie(MovieType& movie, const MovieReading& reading) {
  movie.nextTrackID = reading.nextTrackID;
  // The number of a track that could not be read is not given to a new one: with 7 missing and 5
  // next, the next becomes 8.
  if (reading.lastMissingID >= movie.nextTrackID && reading.lastMissingID < INT32_MAX)
    movie.nextTrackID = reading.lastMissingID + 1;
  // The stored duration no longer fits if durations were corrected or tracks are missing, and a
  // negative one fits nothing. The longest track then decides: 600 and 900 give 900, and no track
  // gives 0.
  const bool isCorrected = reading.correctedDurations || reading.damage != noErr || movie.duration < 0;
  if (isCorrected || reading.playsWholeMedia) {
    movie.duration = 0;
    std::for_each(movie.tracks, movie.tracks + movie.trackCount,
                  [&](Track track) { movie.duration = std::max(movie.duration, (*track)->duration); });
  }
  movie.info.tedmFlag |= isCorrected;
  settleTrackIDs(movie);
  boundsChanged(reading.movie);
  // A rate of 0 would leave the movie standing still when it is played at its preferred rate.
  if (movie.preferredRate == 0) movie.preferredRate = fixedOne;
  constexpr std::int16_t fullVolume = 255;
  // The sign mutes and the size is the volume in 256ths: -128 is mute with a gain of 0.5, and 256
  // is 1. The value 255 counts as full and not as 0.996.
  movie.sound.mute = movie.preferredVolume < 0;
  movie.sound.preferredVolumeGain =
      movie.preferredVolume == fullVolume ? 1 : std::abs(static_cast<float>(movie.preferredVolume)) / 256;
}

}  // namespace

OSErr GetPublicMovie_priv(PublicMovieReadState* state, Movie movie) {
  MovieReading reading{};
  reading.movie = movie;
  OSErr error = paramErr;
  // The version stays -1 unless an 'mver' is read.
  if (movie) {
    (*movie)->info.formatVersion = state->formatVersion = -1;
    error = readMovie(state, reading);
    // Done after a failure too, so that the numbers, duration and volume fit what has been read by
    // then.
    settleMovie(**movie, reading);
  }
  // An error that a component recorded on the way counts too.
  return static_cast<OSErr>(RSetMoviesError_priv(error));
}

OSErr PrivateMakePublicMovie_priv(Movie movie, PublicMovieWriteState* state) {
  if (!state->buffer) return recorded(paramErr);
  if (!isValid(movie)) return invalidMovie;
  // Its tracks have gone already. A client that hears of its end would save nothing in place of the film.
  if ((*movie)->disposing) return recorded(invalidMovie);
  if (const OSErr error = finishImport(movie)) return recorded(error);
  state->movie = movie;
  state->offset = 0;
  OSErr error = putAtom(state, 'moov', [&] {
    for (const MoviePart& part : movieParts) {
      if (const OSErr result = part.write ? part.write(state, movie) : OSErr{noErr}) return result;
    }
    return OSErr{noErr};
  });
  if (error == noErr) {
    // While it is written, the buffer may be longer than its contents. It is cut to what was
    // written, and the capacity has to follow, or later writing would run past the end.
    QRMemSetHandleSize(state->buffer, static_cast<Size>(state->offset));
    state->capacity = state->offset;
  }
  return recorded(error);
}
