#include "moviefile/open/other_formats.h"

#include "foundation/movies_error.h"
#include "host/memory.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/storage.h"
#include "moviefile/open/importer_choice.h"

bool isReadByImporter(ComponentInstance dataHandler) {
  HandlerStorage storage(dataHandler);
  std::int64_t size = 0;
  if (storage.getSize(&size) != noErr || size == 0) return false;
  FileAtom first;
  if (getAtom(storage, 0, &first) == noErr && first.size <= size && isFirstInMovieFile(first.type))
    return false;
  MoviesErrorScope steps;
  OwnedHandle dataRef;
  OSType type = 0;
  Component importer = nullptr;
  OSErr error = storage.getDataRef(dataRef.out(), &type);
  if (error == noErr) error = GetMovieImporterForDataRef_priv(type, dataRef, 0, &importer);
  steps.forget();
  return error == noErr || error == componentNotThreadSafeErr;
}
