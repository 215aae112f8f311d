// Saving a movie.
#include "foundation/data_handlers.h"
#include "foundation/data_references.h"
#include "host/aliases.h"
#include "host/components.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/data_references.h"
#include "kinemo/movie_files.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "movie/track.h"
#include "moviefile/files/replacing_file.h"
#include "moviefile/flattening/flattening.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"
#include "objectmodel/movie_commands/command.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/paths.h"

namespace {

// Saves a movie where it is stored, under a path, or flattened into a file of its own. A path
// becomes a data reference that travels with its type as a Place. SaveMovie compares that place
// with the movie's source and with its media, and so decides whether what is there is updated or a
// new file replaces it. Whatever is opened for writing is closed after a failure too, and the
// error of the write goes before that of the close.
constexpr std::int16_t systemScript = -1;

// The reference can't be read without its type, so both travel together. An empty handle means
// that no place was found.
struct Place {
  OwnedHandle dataRef;
  OSType type = 0;
};

// The types are compared first, because a handler opened for one place is then asked about the
// reference of the other. A handler that can't be opened or can't compare makes the places
// unequal, so false also covers places that could not be checked.
bool operator==(const Place& one, const Place& other) {
  constexpr std::uint32_t forReading = 1;
  OwnedInstance handler;
  bool isSame = false;
  return one.type == other.type &&
         OpenADataHandler_priv(one.dataRef, one.type, nullptr, 0, nullptr, forReading, handler.out()) ==
             noErr &&
         DataHCompareDataRef(handler, other.dataRef, &isSame) == noErr && isSame;
}

// Where the movie itself is stored: nothing that its pictures and sounds merely come from.
OSErr findOwnPlace(Movie movie, Place* place) {
  constexpr OSErr movieHasNoDataRef = -2051;
  // The handle decides here, not the error: the anchor is asked only if the default reference left
  // none, and -2051 comes back only if both did.
  dropError("none is no error", GetMovieDefaultDataRef_priv(movie, place->dataRef.out(), &place->type));
  if (Handle{place->dataRef}) return noErr;
  dropError("none is no error",
            GetMovieAnchorDataRef_priv(movie, place->dataRef.out(), &place->type, nullptr));
  return Handle{place->dataRef} ? OSErr{noErr} : movieHasNoDataRef;
}

// Whether the movie was opened from there, or cut from the film that is there.
bool isSource(Movie movie, const Place& place) {
  Place source;
  // A movie whose reference can't be had counts as coming from somewhere else.
  return GetDataRefForMovie(movie, source.dataRef.out(), &source.type) == noErr && source == place;
}

// Whether pictures or sounds of the movie lie there.
bool holdsMediaData(Movie movie, const Place& place) {
  // Tracks are numbered from 1, so the last one has the number of the count itself.
  for (std::int32_t i = 1; i <= GetMovieTrackCount_priv(movie); ++i) {
    Media media = GetTrackMedia_priv(GetMovieIndTrack_priv(movie, i));
    std::int16_t count = 0;
    dropError("0 without a media", GetMediaDataRefCount_priv(media, &count));
    for (const std::int16_t index : upTo(count)) {
      Place its;
      if (GetMediaDataRef_priv(media, index, its.dataRef.out(), &its.type, nullptr) == noErr &&
          its == place) {
        return true;
      }
    }
  }
  return false;
}

// In a resource of the file where the movie is from.
OSErr updateResource(Movie movie, const Place& place, std::int16_t id) {
  // Only an alias can be resolved to the FSSpec that is opened below, so other types are refused
  // before any file is touched.
  if (place.type != 'alis') return invalidDataRef;
  FSSpec file{};
  bool changed = false;
  OSErr error = ResolveAlias(nullptr, place.dataRef, &file, &changed);
  if (error != noErr) return error;
  constexpr std::int8_t readWrite = 3;
  std::int16_t reference = 0;
  error = OpenMovieFile_priv(&file, &reference, readWrite);
  if (error != noErr) return error;
  error = UpdateMovieResource_priv(movie, reference, id, nullptr);
  const OSErr closed = CloseMovieFile_priv(reference);
  return error == noErr ? closed : error;
}

// With 'rsid' the movie goes into the resource of that number, without it into the storage. An
// 'rsid' that is there but can't be read is an error and doesn't fall back on the storage.
OSErr updateAt(const Place& place, Movie movie, ComponentMessage message) {
  std::int16_t id = 0;
  OSErr error = getParameter(message, 'rsid', 'shor', &id);
  if (error == noErr) return updateResource(movie, place, id);
  if (error != noSuchParameter) return error;
  constexpr std::uint32_t forWriting = 8;
  ComponentInstance storage = nullptr;
  error = OpenMovieStorage_priv(place.dataRef, place.type, forWriting, &storage);
  if (error != noErr) return error;
  error = UpdateMovieInStorage_priv(movie, storage);
  const OSErr closed = CloseMovieStorage_priv(storage);
  return error != noErr ? error : closed;
}

// A movie without a place fails here before anything is opened. SaveMovie gives a new movie its
// place after the first save.
OSErr UpdateMovie(KMOMovieObject& object, OSType, ComponentMessage message) {
  Place place;
  const OSErr error = findOwnPlace(object.movie(), &place);
  return error != noErr ? error : updateAt(place, object.movie(), message);
}

// The sign of offset chooses the call: 0 is a real offset and puts the movie at the very start,
// while the -1 of SaveMovie means that none was given and the movie is added.
OSErr saveInto(Movie movie, Handle dataRef, OSType type, OSType creator, std::int64_t offset, bool replaces) {
  const std::uint32_t flags =
      createMovieFileDontCreateResFile | (replaces ? std::uint32_t{createMovieFileDeleteCurFile} : 0);
  ComponentInstance storage = nullptr;
  OSErr error = CreateMovieStorage_priv(dataRef, type, creator, systemScript, flags, &storage, nullptr);
  if (error != noErr) return error;
  error = offset >= 0 ? PutMovieIntoStorage_priv(movie, storage, offset, 0)
                      : AddMovieToStorage_priv(movie, storage);
  const OSErr closed = CloseMovieStorage_priv(storage);
  return error == noErr ? closed : error;
}

OSErr SaveMovie(KMOMovieObject& object, OSType id, ComponentMessage message) {
  Owned<MRStringRef> path;
  OSErr error = getParameter(message, 'file', 'mrst', &path);
  // Only 'save' may do without a path. For 'svas' the missing parameter is returned as the error
  // by the next line.
  if (error == noSuchParameter && id == 'save') return UpdateMovie(object, id, message);
  if (error != noErr) return error;

  Place place;
  OSType creator = 'KNPL';
  std::int64_t offset = -1;
  bool replaces = true;
  error = KMNewDataReferenceFromFullPathMRString_priv(path, pathStyleOf(path), 0, place.dataRef.out(),
                                                      &place.type);
  if (error == noErr) error = getOptionalParameter(message, 'ctor', 'code', &creator);
  if (error == noErr) error = getOptionalParameter(message, 'offs', 'comp', &offset);
  if (error == noErr) error = getOptionalParameter(message, 'dele', 'bool', &replaces);
  if (error != noErr) return error;
  const Movie movie = object.movie();
  // A movie that came from this place is updated there, and the creator, 'offs' and 'dele' read
  // above have no effect on that.
  if (isSource(movie, place)) return updateAt(place, movie, message);
  if (holdsMediaData(movie, place)) {
    // Its pictures and sounds would go with the old file, and the old movie would open behind a new one.
    if (offset < 0) return updateAt(place, movie, message);
    // A given offset says where in the existing file the movie belongs, so the file must stay.
    // This also keeps the save away from the ReplacingFile below.
    replaces = false;
  }

  ReplacingFile file;
  // The movie is first written to the reference of the ReplacingFile, which takes the place only
  // after that went well. saveInto gets false for replaces, since takePlace does the replacing. If
  // begin fails, the movie is written straight to the place and replaces is passed on.
  if (replaces && file.begin(place.dataRef, place.type) == noErr) {
    error = saveInto(movie, file.dataRef(), place.type, creator, offset, false);
    if (error == noErr) error = file.takePlace();
  } else {
    error = saveInto(movie, place.dataRef, place.type, creator, offset, replaces);
  }
  // A new movie is from now on the one that is there.
  Place own;
  // Only a movie with neither a default nor an anchor reference is given this place. One that has
  // its own isn't pointed to the new file here, even after 'svas'.
  if (error == noErr && findOwnPlace(movie, &own) != noErr) {
    error = SetMovieDefaultDataRef_priv(movie, place.dataRef, place.type);
  }
  return error;
}

OSErr FlattenMovieToDataRef(KMOMovieObject& object, OSType, ComponentMessage message) {
  Owned<MRStringRef> path;
  Place place;
  bool isCompressed = false;
  OSType creator = 'KNPL';
  OSErr error = getParameter(message, 'file', 'mrst', &path);
  if (error == noErr) {
    error = KMNewDataReferenceFromFullPathMRString_priv(path, pathStyleOf(path), 0, place.dataRef.out(),
                                                        &place.type);
  }
  if (error == noErr) error = getOptionalParameter(message, 'cmpr', 'bool', &isCompressed);
  if (error == noErr) error = getOptionalParameter(message, 'ctor', 'code', &creator);
  if (error != noErr) return error;
  // Other movies that play from there would find other data.
  if (isSource(object.movie(), place) || holdsMediaData(object.movie(), place)) return dupFNErr;

  const std::uint32_t flags = flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData |
                              (isCompressed ? std::uint32_t{flattenCompressMovieResource} : 0);
  // The current file at the place is deleted for the new one, so the check above has to come
  // first.
  Movie flat =
      FlattenMovieDataToDataRef_priv(object.movie(), flags, place.dataRef, place.type, creator, systemScript,
                                     createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
  // NULL is the only sign of failure in the answer; the reason has to be fetched from
  // GetMoviesError.
  if (!flat) return GetMoviesError();
  // Only the file is wanted. The movie that was made for it belongs to this function and must be
  // disposed of, while the object keeps its own.
  DisposeMovie_priv(flat);
  return noErr;
}

constexpr MovieCommand filesRows[] = {
    {'save', SaveMovie}, {'svas', SaveMovie}, {'umov', UpdateMovie}, {'flat', FlattenMovieToDataRef}};

}  // namespace

// constinit has the table ready before any dynamic initialisation, so the order in which files are
// initialised doesn't matter to SendCommand.
constinit const std::span<const MovieCommand> fileCommands(filesRows);
