#include "moviefile/open/other_formats.h"

#include <algorithm>
#include <cstddef>
#include <string>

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

// Whoever has not read the file can tell at most what the heads of its atoms are and how the library begins all of its own
// files, and guess a few bytes, or silence, but not where that ends.
static bool haveAll(MovieStorage& storage, const FileLayout& layout, const std::vector<ClipMark>& marks) {
  constexpr std::uint32_t largestSize = FileNaming::largestMark;
  constexpr std::int64_t endOfPlaceHolder = offsetof(MovieFileStart, mediaData);
  bool isAnyLarge = false, isAnyTelling = false, areAllStored = true, areToTheEnd = false;
  for (const ClipMark& mark : marks) {
    const std::int64_t start = mark.start;
    const std::uint32_t size = mark.size;
    const bool isInData = std::ranges::any_of(layout.atoms, [&](const FileAtom& atom) {
      return atom.type == 'mdat' && start >= atom.start + atom.headSize &&
             start - atom.start <= std::min(atom.size, layout.fileEnd - atom.start) - size;
    });
    const std::string silence(std::min(size, largestSize), '\0');
    std::string bytes = silence;
    if (!isInData || size > largestSize ||
        storage.read(start, bytes.data(), static_cast<Size>(size)) != noErr ||
        (mark.all != 0 ? checksumOf(bytes) != mark.all : bytes != silence))
      return false;
    const bool isOwn = start + size > endOfPlaceHolder;
    isAnyLarge |= isOwn && size >= FileNaming::leastMark;
    isAnyTelling |= isOwn && FileNaming::isTelling(mark);
    areAllStored &= mark.all != 0;
    areToTheEnd |= start + size == layout.fileEnd;
  }
  return (isAnyTelling && areAllStored) || (isAnyLarge && areToTheEnd);
}

OSErr checkIsForMedia(Media media, std::int16_t dataRefIndex, ComponentInstance dataHandler) {
  FileNaming naming;
  MediaGetPrivateInfo((*media)->handler, mediaFileNaming, dataRefIndex, &naming);
  FSRef file;
  if (!naming.isByFilm || !findOpenFileOf(dataHandler, &file) || isKnownFile((*(*media)->track)->movie, file))
    return noErr;
  HandlerStorage storage(dataHandler);
  FileLayout layout;
  if (const OSErr error = readLayout(storage, &layout))
    return isShortage(error) ? error : OSErr{noMovieFound};
  const bool isKnown = isNewDataFile(naming.newFile, file) || (haveAll(storage, layout, naming.marks) &&
                                                               !hasLostClip((*media)->handler, dataRefIndex));
  if (!isKnown || layout.isFilm()) return noMovieFound;
  naming.newFile = identityOf(file);  // whatever comes into it now
  MediaSetPrivateInfo((*media)->handler, mediaFileNaming, dataRefIndex, &naming);
  return noErr;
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
