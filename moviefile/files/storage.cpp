/*
 * Gives forks and data handlers one set of calls for reading, writing, measuring and saving a
 * movie file. The fork side goes through the shared fork calls, so it also counts and reads data
 * that still waits in their buffer; the handler side tries the 64 bit calls before the 32 bit
 * ones. Both save through putMovieInto, which afterwards tells the storage that the movie is
 * written, so that later samples start a new atom. Atoms are read by getAtom over either kind, and
 * walk goes from one to the next for the two exported functions.
 */
#include "moviefile/files/storage.h"

#include "foundation/aliases.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/errors.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/movie_writer.h"
#include "moviefile/write_target.h"

namespace {

constexpr OSErr beyond32Bits = -1310;

// Asks with 64 bits, or else with 32.
template <typename Long, typename Short>
OSErr ask(std::int64_t offset, Long withLong, Short withShort) {
  // The place was copied before this call, so the second try uses the one first asked for, even if
  // the handler changes its own through the pointer. Any error but a missing call is the final
  // answer.
  ComponentResult result = withLong();
  if (notImplemented(result)) {
    // 0xFFFFFFFF shifts to 0 and goes on to the short call; 0x100000000 shifts to 1 and is refused
    // before the handler sees it.
    if (offset < 0 || offset >> 32 != 0) return beyond32Bits;
    result = withShort(static_cast<std::uint32_t>(offset));
  }
  return static_cast<OSErr>(result);
}

// Writes the movie atom through a target that is told where to write.
OSErr putMovieInto(PublicMovieWriteState target, MovieStorage& storage, Movie movie, std::int64_t offset,
                   std::int64_t limit) {
  const std::int16_t reference = target.fileReference;
  OwnedHandle dataRef;
  OSErr error = storage.getDataRef(dataRef.out(), &target.dataRefType);
  if (error != noErr) return error;
  target.dataRef = dataRef;
  target.startPosition = offset;
  error = SetUpPutPartials_priv(&target, false, reference);
  // Takes the buffer over even when the set-up failed, so each way out from here on frees it.
  const OwnedHandle buffer(target.buffer);
  target.limit = limit;
  if (error == noErr) error = PrivateMakePublicMovie_priv(movie, &target);
  // Told after a failure too, because part of the movie may be in the file by then.
  storage.movieWasWritten();
  return error == noErr ? CleanupPutPartials_priv(&target) : error;
}

OSErr walk(MovieStorage& storage, std::int64_t* place, OSType* type, std::int64_t* size,
           std::int32_t* headSize) {
  FileAtom atom{};
  // An error leaves the place where it was, while type and size still show what was read up to
  // then. An atom of 32 bytes at place 100 moves it to 132; getAtom has made sure that this sum
  // can't overflow.
  const OSErr error = getAtom(storage, *place, &atom);
  *type = atom.type;
  if (size) *size = atom.isOpen ? 0 : atom.size;
  if (headSize) *headSize = atom.headSize;
  if (error != noErr) return error;
  if (atom.isOpen) return noMovieFound;
  *place += atom.size;
  return noErr;
}

}  // namespace

OSErr ForkStorage::read(std::int64_t offset, void* bytes, Size count) {
  // The count that comes back can be dropped, since a read that meets the end of the fork is an
  // error already.
  return DKRead64_priv(fork_, &count, bytes, offset, nullptr);
}
OSErr ForkStorage::write(std::int64_t offset, const void* bytes, Size count) {
  return DKWrite64_priv(fork_, count, bytes, offset, nullptr);
}
OSErr ForkStorage::getSize(std::int64_t* size) { return DKGetEOF64_priv(fork_, size); }
OSErr ForkStorage::getDataRef(Handle* dataRef, OSType* type) {
  *type = 'alis';
  return PiltAliasFromOpenFile_priv(fork_, dataRef);
}
OSErr ForkStorage::putMovie(Movie movie, std::int64_t offset, std::int64_t limit) {
  return putMovieInto({.fileReference = fork_}, *this, movie, offset, limit);
}
OSErr ForkStorage::flush() { return DKFlush_priv(fork_); }
OSErr ForkStorage::setSize(std::int64_t size) {
  const HeldEnd held(keepOpenFile(fork_));  // nothing may be appended between the two
  // Writes nothing itself, but sends out what waits in the buffer. If 300 bytes waited at 1000 and
  // the file were cut to 500 first, a later flush would put them at 1000 and make it 1300 long
  // again.
  const OSErr error = DKWrite64_priv(fork_, 0, "", 0, nullptr);
  return error == noErr ? FSSetForkSize(fork_, fromStart, size) : error;
}
void ForkStorage::movieWasWritten() {
  // The next append then looks at the end of the file anew and begins another media data atom.
  dropError("only forks that the library has open have media data", DKBeginNewMediaData_priv(fork_));
}
OSErr ForkStorage::findFile(FSRef* file, bool* isFile) {
  *isFile = true;
  return GetOpenFileInfo(fork_, nullptr, file, nullptr);
}

OSErr HandlerStorage::read(std::int64_t offset, void* bytes, Size count) {
  return ask(
      offset, [&] { return DataHScheduleData64(handler_, bytes, &offset, count, 0, nullptr, nullptr); },
      [&](std::uint32_t place) {
        return DataHScheduleData(handler_, bytes, place, count, 0, nullptr, nullptr);
      });
}
OSErr HandlerStorage::write(std::int64_t offset, const void* bytes, Size count) {
  return ask(
      offset, [&] { return DataHWrite64(handler_, bytes, &offset, count, nullptr, 0); },
      [&](std::uint32_t place) { return DataHWrite(handler_, bytes, place, count, nullptr, 0); });
}
OSErr HandlerStorage::getSize(std::int64_t* size) {
  const OSErr error = ask(
      0, [&] { return DataHGetFileSize64(handler_, size); },
      [&](std::uint32_t) {
        // Without a sign, so a file of 3 GB stays positive when it is widened.
        std::uint32_t shortSize = 0;
        const ComponentResult result = DataHGetFileSize(handler_, &shortSize);
        *size = shortSize;
        return result;
      });
  // No data is as large as this, and callers write behind what they are told.
  constexpr std::int64_t tooLarge = std::int64_t{1} << 62;
  // Below 2^62 a caller can add as much again to the size without overflow.
  return error == noErr && (*size < 0 || *size >= tooLarge) ? OSErr{ioErr} : error;
}
OSErr HandlerStorage::getDataRef(Handle* dataRef, OSType* type) {
  ComponentDescription description{};
  // The subtype of a data handler is the type of the data references it serves.
  const OSErr error = GetComponentInfo(handler_, &description, nullptr);
  *type = description.subtype;
  return error == noErr ? static_cast<OSErr>(DataHGetDataRef(handler_, dataRef)) : error;
}
OSErr HandlerStorage::putMovie(Movie movie, std::int64_t offset, std::int64_t limit) {
  constexpr std::int16_t byDataHandler = -1;
  return putMovieInto({.fileReference = byDataHandler, .dataHandler = handler_}, *this, movie, offset, limit);
}
OSErr HandlerStorage::flush() {
  const ComponentResult result = DataHFlushData(handler_);
  // A handler without this call counts as flushed, so that saving doesn't fail on it.
  return notImplemented(result) ? OSErr{noErr} : static_cast<OSErr>(result);
}
OSErr HandlerStorage::setSize(std::int64_t size) {
  return ask(
      size, [&] { return DataHSetFileSize64(handler_, &size); },
      [&](std::uint32_t shortSize) { return DataHSetFileSize(handler_, shortSize); });
}
void HandlerStorage::movieWasWritten() { DataHSetMovieUsageFlags(handler_, 1); }
bool HandlerStorage::isShared() {
  ComponentDescription description{};
  // If this fails, the subtype stays 0 and the answer is no.
  GetComponentInfo(handler_, &description, nullptr);
  return description.subtype == 'alis' || description.subtype == 'url ';
}
OSErr HandlerStorage::findFile(FSRef* file, bool* isFile) {
  if (isReplaced(handler_)) return fnfErr;
  // A plain "no file" isn't final: the alias is tried next.
  const OSErr error = findFileOf(handler_, file, isFile);
  if (error != noErr || *isFile) return error;
  // It may have another name by now.
  OwnedHandle alias;
  // Filled in by the resolving below and read after it, so the order of that chain matters. An
  // unchanged reference leaves the first answer standing, and a failure there only means that no
  // file was found.
  bool isChanged = false;
  *isFile = DataHGetDataRefAsType(handler_, 'alis', alias.out()) == noErr && alias &&
            DataHResolveDataRef(handler_, alias, &isChanged, true) == noErr && isChanged &&
            FSResolveAlias(nullptr, alias, file, nullptr) == noErr;
  return noErr;
}

OSErr MovieStorage::check(Movie movie) {
  FSRef file;
  bool isFile = false;
  const OSErr error = findFile(&file, &isFile);
  // The order counts: `file` is filled only when one was found, and without a movie there is
  // nothing to compare it with. A storage that is no file passes.
  const bool isOfOthers =
      error == noErr && isFile && movie && !isKnownFile(movie, file) && playsFromFormerFile(movie, file);
  return isOfOthers ? OSErr{fnfErr} : error;
}

OSErr getAtom(MovieStorage& storage, std::int64_t place, FileAtom* atom) {
  *atom = {.start = place};
  std::int64_t end = 0;
  OSErr error = storage.getSize(&end);
  if (error != noErr) return error;
  AtomHead head;
  // One to seven bytes left over at the end count as the end, too.
  if (end - place < std::int64_t{sizeof head}) return eofErr;
  error = storage.read(place, &head, sizeof head);
  if (error != noErr) return error;
  atom->type = head.type;
  atom->size = head.size;
  atom->headSize = sizeof head;
  atom->isOpen = head.size == 0;
  // With 1000 bytes in the file and the atom at 200, its size becomes 800.
  if (atom->isOpen) atom->size = end - place;
  // A size of 1 says that the real one follows the head in 64 bits, so the head grows from 8 to 16
  // bytes.
  if (head.size == 1) {
    Big<std::int64_t> size;
    atom->headSize += sizeof size;
    if (end - place < atom->headSize) return eofErr;
    error = storage.read(place + std::int64_t{sizeof head}, &size, sizeof size);
    if (error != noErr) return error;
    atom->size = size;
  }
  // No file is as long as that, so nothing that is added to it can be too large.
  const bool isSound = atom->size >= atom->headSize && atom->size <= INT64_MAX - place;
  // A size of 5 is refused, as it would end inside its own head; so is a negative one. One that
  // goes past the end of the file is let through, and the next step of a walk then gets eofErr.
  return isSound ? OSErr{noErr} : noMovieFound;
}

OSErr getNextDataForkAtom_priv(std::int16_t fork, std::int64_t* place, OSType* type, std::int64_t* size,
                               std::int32_t* headSize) {
  // Made anew for each call: how far a walk has come is kept in the caller's place alone.
  ForkStorage storage(fork);
  return walk(storage, place, type, size, headSize);
}
OSErr getNextDataForkAtomUsingDataHandler_priv(ComponentInstance dataHandler, std::int64_t* place,
                                               OSType* type, std::int64_t* size, std::int32_t* headSize) {
  HandlerStorage storage(dataHandler);
  return walk(storage, place, type, size, headSize);
}
