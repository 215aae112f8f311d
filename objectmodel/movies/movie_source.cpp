// Where a movie's data lies, and of what kind it is.

#include "foundation/atoms.h"
#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/components.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/errors.h"
#include "kinemo/graphics_importers.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "movie/track.h"
#include "moviefile/movie_references.h"
#include "moviefile/open/can_open.h"
#include "moviefile/open/importer_choice.h"
#include "moviefile/security_policy.h"
#include "objectmodel/movies/movie_lookups.h"

namespace {

// Returned by GetDataRefForMovie when the movie's default, its anchor and all its media yield no
// data reference.
constexpr OSErr movieHasNoDataRef = -2051;

// The first type of a list.
void readMIMETypeList(KMAtomContainer list, Str255 type) {
  // Without a list, or without a 'mime' atom in it, `type` keeps what it held. The callers
  // therefore rely on GetMovieMIMEType having emptied it first.
  const KMAtom atom = list ? KMFindChildByIndex_priv(list, rootAtom, 'mime', 1, nullptr) : 0;
  std::int32_t size = 0;
  void* data = nullptr;
  if (atom && KMGetAtomDataPtr_priv(list, atom, &size, &data) == noErr) {
    copyText({static_cast<const char*>(data), static_cast<std::size_t>(size)}, type);
  }
}

OSErr askImageImporter(Handle dataRef, OSType dataRefType, Str255 type) {
  OwnedInstance importer;
  OSErr error = GetGraphicsImporterForDataRefWithFlags(dataRef, dataRefType, importer.out(), 1);
  // The error of the first try is dropped; only that of the second one reaches the caller.
  if (error != noErr) error = GetGraphicsImporterForDataRefWithFlags(dataRef, dataRefType, importer.out(), 0);
  if (error != noErr) return error;
  OwnedContainer list;
  error = static_cast<OSErr>(GraphicsImportGetMIMETypeList(importer, list.out()));
  // A list that names no type is no error: the caller then gets noErr and an empty `type`.
  if (error == noErr) readMIMETypeList(list, type);
  return error;
}

// Whether the library reads the data itself.
bool isMovieFile(Handle dataRef, OSType dataRefType) {
  // Stays false when the call fails, and both the error and the flag are looked at, so that a
  // failure counts as "no movie".
  bool isMovie = false;
  return CanKinemoOpenDataRef_priv(dataRef, dataRefType, nullptr, &isMovie, nullptr, canOpenWithoutReading) ==
             noErr &&
         isMovie;
}

OSErr askImporter(Handle dataRef, OSType dataRefType, Str255 type) {
  MoviesErrorScope steps;
  Component component = nullptr;
  OSErr error = GetMovieImporterForDataRef_priv(dataRefType, dataRef, 0, &component);
  // Finding no importer is not yet a failure, since data that the library opens itself needs none.
  // Other errors go back to the caller as they are.
  if (error == noHandlerFound && isMovieFile(dataRef, dataRefType)) {
    steps.forget();
    copyText("video/kinemo", type);
    return noErr;
  }
  if (error != noErr) return error;
  ComponentDescription description{};
  GetComponentInfo(component, &description, nullptr);
  // The importer found here stands for still images, so the question goes on to the graphics
  // importer for the same data.
  if (description.subtype == 'grip') return askImageImporter(dataRef, dataRefType, type);
  // The type is known from the subtype alone, and the component need not be opened.
  if (description.subtype == 'MOV ') {
    copyText("video/kinemo", type);
    return noErr;
  }
  OwnedInstance importer;
  error = OpenAComponent(component, importer.out());
  if (error != noErr) return error;
  OwnedContainer list;
  error = static_cast<OSErr>(MovieImportGetMIMETypeList(importer, list.out()));
  if (error == noErr) readMIMETypeList(list, type);
  return error;
}

}  // namespace

// Tries the places in order: the movie's default, its anchor, then the media of each track. An
// answer counts only when the call succeeds and the handle is not NULL. GetMovieMIMEType takes the
// handle into an OwnedHandle, so a caller has to release what it gets.
OSErr GetDataRefForMovie(Movie movie, Handle* dataRef, OSType* type) {
  *dataRef = nullptr;
  if (GetMovieDefaultDataRef_priv(movie, dataRef, type) == noErr && *dataRef) return noErr;
  if (GetMovieAnchorDataRef_priv(movie, dataRef, type, nullptr) == noErr && *dataRef) return noErr;
  const std::int32_t tracks = GetMovieTrackCount_priv(movie);
  for (std::int32_t i = 1; i <= tracks; ++i) {
    Media media = GetTrackMedia_priv(GetMovieIndTrack_priv(movie, i));
    // Must start at 0: for a track without a media the count is not filled in, and the loop below
    // then has nothing to do.
    std::int16_t count = 0;
    dropError("0 without a media", GetMediaDataRefCount_priv(media, &count));
    for (const std::int16_t index : upTo(count)) {
      if (GetMediaDataRef_priv(media, index, dataRef, type, nullptr) == noErr && *dataRef) return noErr;
    }
  }
  return movieHasNoDataRef;
}

OSErr GetMovieMIMEType(Movie movie, Str255 type) {
  // An empty string means "not known" from here on, also beside noErr.
  type[0] = 0;
  OwnedHandle dataRef;
  OSType dataRefType = 0;
  OSErr error = GetDataRefForMovie(movie, dataRef.out(), &dataRefType);
  if (error != noErr) return error;
  std::int32_t status = 0;
  // Asked before a data handler is chosen or opened, so that data which the policy refuses is not
  // touched. The refusal's own status becomes the result.
  if (!KMSecurityPolicyCanUseDataRef(KMGetMovieSecurityPolicy(movie, nullptr), dataRef, dataRefType,
                                     &status)) {
    return static_cast<OSErr>(status);
  }
  constexpr std::uint32_t forReading = 1;
  OwnedInstance handler;
  Component component = nullptr;
  error = chooseDataHandler(dataRef, dataRefType, forReading, &component);
  if (error == noErr) error = OpenAComponent(component, handler.out());
  if (error == noErr) error = static_cast<OSErr>(DataHSetDataRef(handler, dataRef));
  if (error != noErr) return error;
  // The data handler is asked first. An empty answer counts as none, and then the importers have
  // to say.
  if (DataHGetMIMEType(handler, type) == noErr && type[0] > 0) return noErr;
  // The handler may have left something in `type` before it failed, and askImporter does not write
  // it in every case.
  type[0] = 0;
  return askImporter(dataRef, dataRefType, type);
}
