// The atom 'moov': a whole movie, without its samples.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "host/memory.h"
#include "metadata/metadata.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/movie_reader.h"
#include "moviefile/movie_writer.h"

namespace {

OSErr readMovie(PublicMovieReadState* state, MovieReading& reading) {
  if (!state->buffer) return paramErr;
  if (const OSErr error = LoadAtomOfSize(state, sizeof(AtomHead))) return error;
  const AtomHead head = atomAt(state);
  if (head.type != 'moov') return badAtom;
  reading.end = std::uint64_t{state->base} + state->offset + head.size;
  AtomListEntry parts[] = {
      {'prfl', atomIsSingle, GetMovieProfileAtom, &reading},
      {'mvhd', atomIsSingle, GetMovieHeaderAtom, &reading},
      {'mver', atomIsSingle, GetMovieFormatVersionAtom, &reading},
      {'clip', atomIsSingle, GetMovieClipAtom, &reading},
      {'trak', 0, GetTrackAtom, &reading},
      {'udta', atomIsSingle, GetMovieUserDataAtom, &reading},
      {'ctab', atomIsSingle, GetMovieColorTableAtom, &reading},
      {'mbfh', atomIsSingle, GetMovieBufferHintsAtom, &reading},
      {'mdra', atomIsSingle, GetMovieDataRefAlias, &reading},
      {'cmov', atomIsSingle, GetCompressedMovieAtom, &reading},
      {'rmra', atomIsSingle, GetPublicRefMovieRecordAtom, &reading},
      {'code', atomIsSingle, GetMoviePropertiesAtom, &reading},
      {'meta', atomIsSingle, GetMovieMetaDataAtom, &reading},
      {'mvex', atomIsSingle, GetMovieExtendsAtom, &reading},
  };
  const OSErr error = GetAtomList_priv(state, std::size(parts), parts);
  state->aliasMovie = reading.hasAlias;
  state->redirected = reading.openedReference;
  if (error != noErr) return error;
  if (!reading.hasHeader && !reading.hasAlias && !reading.hasCompressed) return badAtom;
  cloneFromLaterTracks(reading.movie);
  return noErr;
}

// Every track needs a number of its own, and the next one to come as well.
void settleTrackIDs(MovieType& movie) {
  const auto first = movie.tracks, last = first + movie.trackCount;
  for (auto track = first; track != last; ++track) {
    const std::int32_t id = (**track)->trackID;
    if (id >= movie.nextTrackID) movie.nextTrackID = id < INT32_MAX ? id + 1 : id;
  }
  if (std::count_if(first, last, [](Track track) { return (*track)->trackID == 0; }) <= 1) return;
  movie.nextTrackID = 0;
  std::for_each(first, last, [&](Track track) {
    (*track)->trackID = movie.nextTrackID++;
    if (Media media = (*track)->media) (*media)->cloneSourceTrackID = 0;  // it was an old number
  });
}

void settleMovie(MovieType& movie, const MovieReading& reading) {
  movie.nextTrackID = reading.nextTrackID;
  if (reading.correctedDurations || movie.duration < 0) {
    movie.duration = 0;
    std::for_each(movie.tracks, movie.tracks + movie.trackCount,
                  [&](Track track) { movie.duration = std::max(movie.duration, (*track)->duration); });
    movie.info.tedmFlag = true;
  }
  settleTrackIDs(movie);
  boundsChanged(reading.movie);
  if (movie.preferredRate == 0) movie.preferredRate = 0x10000;
  constexpr std::int16_t fullVolume = 255;
  movie.sound.mute = movie.preferredVolume < 0;
  movie.sound.preferredVolumeGain =
      movie.preferredVolume == fullVolume ? 1 : std::abs(static_cast<float>(movie.preferredVolume)) / 256;
}

}  // namespace

OSErr GetPublicMovie_priv(PublicMovieReadState* state, Movie movie) {
  MovieReading reading{};
  reading.movie = movie;
  OSErr error = paramErr;
  if (movie) {
    (*movie)->info.formatVersion = state->formatVersion = -1;
    error = readMovie(state, reading);
    settleMovie(**movie, reading);
  }
  // An error that a component recorded on the way counts too.
  return static_cast<OSErr>(RSetMoviesError_priv(error));
}

OSErr PrivateMakePublicMovie_priv(Movie movie, PublicMovieWriteState* state) {
  if (!state->buffer) return recorded(paramErr);
  if (!isValid(movie)) return invalidMovie;
  state->movie = movie;
  state->offset = 0;
  OSErr error = putAtom(state, 'moov', [&] {
    OSErr result = PutMovieProfileAtom(state, movie);
    if (result == noErr) result = PutMovieHeaderAtom_priv(state, movie);
    if (result == noErr) result = PutClipAtom_priv(state, (*movie)->space.clipRgn, nullptr);
    const auto colors = reinterpret_cast<Handle>((*movie)->info.colorTable);
    if (result == noErr) result = PutHandleSizedAtom_priv(state, colors, 'ctab');
    if (result == noErr) result = PutMovieBufferHintsAtom(state, movie);
    if (result == noErr) result = PutHandleSizedAtom_priv(state, (*movie)->info.propertyAtom, 'code');
    for (std::int32_t i = 0; i < (*movie)->trackCount && result == noErr; ++i) {
      result = PutTrackAtom_priv(state, (*movie)->tracks[i], state->dataRef);
    }
    if (result == noErr) result = PutMetaDataAtom(state, (*movie)->metaData);
    if (result == noErr) result = KMMetaDataPrivTunaraSyncToUserData((*movie)->metaData);
    if (result == noErr) result = PutUserDataAtom_priv(state, (*movie)->userData);
    return result;
  });
  if (error == noErr) {
    QRMemSetHandleSize(state->buffer, static_cast<Size>(state->offset));
    state->capacity = state->offset;
  }
  return recorded(error);
}
