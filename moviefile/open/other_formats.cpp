#include "moviefile/open/other_formats.h"

#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/named_files.h"
#include "movie/records.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/files/safe_save.h"
#include "moviefile/files/storage.h"
#include "moviefile/held_files.h"
#include "moviefile/open/importer_choice.h"

OSErr checkIsNotImported(ComponentInstance dataHandler) {
  HandlerStorage storage(dataHandler);
  std::int64_t size = 0;
  OSErr error = storage.getSize(&size);
  if (isShortage(error)) return error;
  if (error != noErr || size == 0) return noErr;
  FileAtom first;
  if (getAtom(storage, 0, &first) == noErr && first.size <= size && isFirstInMovieFile(first.type))
    return noErr;
  MoviesErrorScope steps;
  OwnedHandle dataRef;
  OSType type = 0;
  Component importer = nullptr;
  error = storage.getDataRef(dataRef.out(), &type);
  if (error == noErr) error = GetMovieImporterForDataRef_priv(type, dataRef, choiceTriesAllImages, &importer);
  steps.forget();
  if (isShortage(error)) return error;
  return error == noErr || error == componentNotThreadSafeErr ? noMovieFound : OSErr{noErr};
}

// Any film can claim that, but no stranger knows the moment. A copy has another: also one that came with its film, which an
// empty file of the user that lies there could be too. Cards and sticks give their files other numbers each time.
static bool isNewDataFile(const FileIdentity& known, const FSRef& file) {
  const FileIdentity there = identityOf(file);
  if (known.number == 0 || there.seconds != known.seconds || there.nanoseconds != known.nanoseconds)
    return false;
  return there.seconds != 0 || there.number == known.number;
}

OSErr checkIsForMedia(Media media, std::int16_t dataRefIndex, ComponentInstance dataHandler) {
  FileNaming naming;
  MediaGetPrivateInfo((*media)->handler, mediaFileNaming, dataRefIndex, &naming);
  FSRef file;
  if (!naming.isByFilm || !findFileOf(dataHandler, &file) || isKnownFile((*(*media)->track)->movie, file))
    return noErr;
  HandlerStorage storage(dataHandler);
  FileLayout layout;
  if (const OSErr error = readLayout(storage, &layout))
    return isShortage(error) ? error : OSErr{noMovieFound};
  // A film can store what it likes of a clip: in an empty file there is none.
  std::int64_t size = 0;
  const bool hasItsClip =
      storage.getSize(&size) == noErr && size > 0 && hasClip((*media)->handler, dataRefIndex);
  const bool isKnown = hasItsClip || isNewDataFile(naming.newFile, file);
  return isKnown && layout.movies().empty() ? OSErr{noErr} : OSErr{noMovieFound};
}

OSErr checkRoomForMovie(Handle dataRef, OSType type, bool isWithMovie) {
  OwnedInstance handler;
  const OSErr unopened =
      OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, dataRefCanRead, handler.out());
  if (unopened != noErr || !hasData(handler)) return noErr;  // nothing is there yet
  if (const OSErr imported = checkIsNotImported(handler)) return imported;
  HandlerStorage storage(handler);
  FileLayout layout;
  const OSErr error = readLayout(storage, &layout);
  if (error != noErr) return error == eofErr ? OSErr{noMovieFound} : error;
  return isWithMovie && !layout.movies().empty() ? OSErr{dupFNErr} : OSErr{noErr};
}
