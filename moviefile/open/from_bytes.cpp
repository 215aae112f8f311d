/*
 * Opens movies whose bytes lie at a known place: in a handle, in an open data fork, behind a
 * client's callback or behind a data handler. Handles go through openFromHandle, which reads from
 * memory; the other sources end in openFromSource, which fetches bytes through a callback and an
 * address. A data handler is wrapped in a StoragePlace and then treated like a client's callback.
 * These addresses point at locals of the caller, so they hold just until the opening call returns.
 * Errors pass through recorded on their way out.
 */
#include "moviefile/open/from_bytes.h"

#include "editing/clipboard.h"
#include "foundation/aliases.h"
#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/errors.h"
#include "kinemo/threads.h"
#include "movie/ask_handler.h"
#include "movie/media_handlers.h"
#include "moviefile/atoms/read_target.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/storage.h"
#include "moviefile/open/opened_movie.h"

namespace {

// As an offset to NewMovieFromDataFork64Priv this stands for wherever the fork's mark is now.
constexpr std::int64_t presentPosition = -1;

// A movie in a resource has its data beside it.
OwnedHandle aliasOfResourceFile(Handle stored) {
  // Stays empty when a thread guard mode is set, when the handle belongs to no resource file, or
  // when no alias can be made. The last is no reason to stop, so its error is dropped.
  OwnedHandle alias;
  if (KMGetThreadGuardMode() != 0) return alias;
  const std::int16_t file = HomeResFile(stored);
  if (file >= 0 && ResourceError() == noErr)
    dropError("its data may lie elsewhere", PiltAliasFromOpenFile_priv(file, alias.out()));
  return alias;
}

// The movie atom is in memory as a whole, so the state gets the handle as its buffer and a fill
// procedure that brings nothing.
OSErr openFromHandle(Movie* movie, Handle stored, std::uint32_t flags, bool* changed, Handle dataRef,
                     OSType dataRefType, const MovieCreationOptions* options) {
  OpenedMovie opened(movie, flags, options);
  if (const OSErr error = opened.check()) return error;
  const OwnedHandle alias = aliasOfResourceFile(stored);
  PublicMovieReadState state{};
  state.buffer = stored;
  state.dataEnd = stored ? static_cast<std::uint32_t>(QRMemGetHandleSize(stored)) : 0;
  state.fillProc = getNoDataMH;
  // The file that the handle was loaded from goes before the caller's data reference.
  if (alias) return opened.read(&state, changed, alias, 'alis');
  return opened.read(&state, changed, dataRef, dataRef ? dataRefType : OSType{0});
}

// Opens a movie atom of this size from a prepared source. When there is no memory for all of it at once, it
// is read bit by bit.
OSErr openFromSource(OpenedMovie& opened, const MovieSource& source, std::uint32_t size, bool* changed,
                     Handle dataRef, OSType dataRefType, const MovieCreationOptions* options,
                     Handle parent = nullptr) {
  // The source is handed on by address and must live until this returns. Each round starts with a
  // fresh state, since a failed read has used the one before.
  OSErr error = noErr;
  bool isWhole = false;
  for (bool inParts = false;; inParts = true) {
    PublicMovieReadState state{};
    state.readRefCon = &source;
    // Without a parent of its own the data reference is the parent too. Both share one type, so a
    // parent must be of the type of the data reference.
    state.parentDataRef = parent ? parent : dataRef;
    state.parentDataRefType = dataRefType;
    error = SetUpGetPartials(&state, false, inParts, &isWhole, size, options);
    if (error != noErr) return error;
    MoviesErrorScope attempt;
    error = opened.read(&state, changed, dataRef, dataRefType);
    // Owned from here on, so the buffer is given back at the end of the round, before the next one
    // asks for memory.
    const OwnedHandle buffer(state.buffer);
    // Another round is worth it just when memory ran out with the whole atom in the buffer; the
    // next asks for parts.
    if (error != memFullErr || !isWhole) return error;
    // The failed round must not leave its error behind when the next one succeeds.
    attempt.forget();
  }
}

// Packs the client's callback and its own refCon together, because a source carries a single
// address.
struct UserProc {
  GetMovieUPP getData;
  Word refCon;
};
OSErr readFromUser(std::uint32_t position, std::uint32_t count, void* destination, Word refCon) {
  const auto& user = *refCon.to<const UserProc*>();
  return user.getData(static_cast<std::int32_t>(position), static_cast<std::int32_t>(count), destination,
                      user.refCon);
}

}  // namespace

OSErr NewMovieFromHandlePriv(Movie* movie, Handle stored, std::uint32_t flags, bool* changed,
                             const MovieCreationOptions* options) {
  // Checked before the clip's files are asked for.
  if (!GetAppGlobals_priv()) return recorded(noMoviesOnThread);
  const auto files = filesOfClip(stored);
  // The caller's options are const, so the files go into a copy. They are lent by plain pointer,
  // and `files` keeps them alive until the opening is done.
  MovieCreationOptions own = options ? *options : MovieCreationOptions{};
  own.files = files.get();
  return recorded(openFromHandle(movie, stored, flags, changed, nullptr, 0, &own));
}
OSErr NewMovieFromHandle_priv(Movie* movie, Handle stored, std::uint32_t flags, bool* changed) {
  return NewMovieFromHandlePriv(movie, stored, flags, changed, nullptr);
}
OSErr NewMovieForDataRefFromHandle_priv(Movie* movie, Handle stored, std::uint32_t flags, bool* changed,
                                        Handle dataRef, OSType dataRefType) {
  return recorded(openFromHandle(movie, stored, flags, changed, dataRef, dataRefType, nullptr));
}

OSErr NewMovieFromDataForkDoGuts_priv(Movie* movie, Handle alias, std::int16_t fork, std::int64_t offset,
                                      std::uint32_t size, std::uint32_t flags, bool* changed,
                                      const MovieCreationOptions* options) {
  // The caller vouches for the offset and size: the type of the atom is not looked at here.
  OpenedMovie opened(movie, flags, options);
  if (const OSErr error = opened.check()) return recorded(error);
  const DataForkMovie place{offset, size, fork};
  return recorded(
      openFromSource(opened, {dataForkGetFileData, &place}, size, changed, alias, 'alis', options));
}

OSErr NewMovieFromDataFork64Priv(Movie* movie, std::int16_t fork, std::int64_t offset, std::uint32_t flags,
                                 bool* changed, const MovieCreationOptions* options) {
  // Serves for the check alone, before the fork is touched; NewMovieFromDataForkDoGuts_priv makes
  // another for the reading.
  const OpenedMovie opened(movie, flags, options);
  OwnedHandle alias;
  OSErr error = opened.check();
  if (error == noErr) error = PiltAliasFromOpenFile_priv(fork, alias.out());
  // Overwrites the parameter, so that the head and later the whole atom are read from the same
  // real position.
  if (error == noErr && offset == presentPosition) error = FSGetForkPosition(fork, &offset);
  AtomHead head;
  Size count = sizeof head;
  if (error == noErr) error = DKRead64_priv(fork, &count, &head, offset, nullptr);
  // The head has no value until the read succeeds, which is why each step waits for noErr.
  if (error == noErr && head.type != 'moov') error = noMovieFound;
  if (error != noErr) return recorded(error);
  return NewMovieFromDataForkDoGuts_priv(movie, alias, fork, offset, head.size, flags, changed, options);
}
OSErr NewMovieFromDataFork64_priv(Movie* movie, std::int16_t fork, std::int64_t offset, std::uint32_t flags,
                                  bool* changed) {
  return NewMovieFromDataFork64Priv(movie, fork, offset, flags, changed, nullptr);
}
OSErr NewMovieFromDataFork_priv(Movie* movie, std::int16_t fork, std::int32_t offset, std::uint32_t flags,
                                bool* changed) {
  // Widening keeps the sign, so an offset of -1 still means the present position.
  return NewMovieFromDataFork64_priv(movie, fork, offset, flags, changed);
}

OSErr NewMovieFromUserProcPriv(Movie* movie, std::uint32_t flags, bool* changed, GetMovieUPP getData,
                               Word refCon, Handle dataRef, OSType dataRefType,
                               const MovieCreationOptions* options, Handle source) {
  OpenedMovie opened(movie, flags, options);
  const OSErr error = getData ? opened.check() : OSErr{paramErr};
  if (error != noErr) return recorded(error);
  // Position 0 of the callback is the start of the movie atom. The head is fetched once here for
  // its type and size, and the opening then asks for the bytes again. An error of the callback is
  // reported as noMovieFound.
  AtomHead head{};
  if (getData(0, sizeof head, &head, refCon) != noErr || head.type != 'moov') return recorded(noMovieFound);
  const UserProc user{getData, refCon};
  return recorded(openFromSource(opened, {readFromUser, &user}, head.size, changed, dataRef,
                                 dataRefType ? dataRefType : OSType{'alis'}, options, source));
}
OSErr NewMovieFromUserProc_priv(Movie* movie, std::uint32_t flags, bool* changed, GetMovieUPP getData,
                                Word refCon, Handle dataRef, OSType dataRefType) {
  return NewMovieFromUserProcPriv(movie, flags, changed, getData, refCon, dataRef, dataRefType, nullptr);
}

// Offsets count from the start of the atom: with a position of 1000, offset 8 reads at 1008.
OSErr newMovieFromDataRef64GetProc(std::int32_t offset, std::int32_t size, void* destination, Word place) {
  const auto& from = *place.to<const StoragePlace*>();
  HandlerStorage storage(from.dataHandler);
  const OSErr error = storage.read(from.position + offset, destination, Size{size});
  // When the place brings a size, a plain head is written over what was read, so the reader finds
  // an ordinary movie atom. With a size of 5000 the first bytes become 5000 and 'moov'. A request
  // that starts later or is shorter than a head is left as read.
  if (error == noErr && from.size != 0 && offset == 0 && size >= std::int32_t{sizeof(AtomHead)})
    *static_cast<AtomHead*>(destination) = {from.size, 'moov'};
  return error;
}

OSErr NewMovieFromStorageOffsetPriv(Movie* movie, ComponentInstance dataHandler, std::int64_t offset,
                                    std::uint32_t flags, bool* changed, const MovieCreationOptions* options) {
  const OpenedMovie opened(movie, flags, options);
  if (const OSErr error = opened.check()) return recorded(error);
  HandlerStorage storage(dataHandler);
  std::int64_t size = 0;
  AtomHead head;
  // Without a size, reading tells what is wrong.
  const bool isKnown = storage.getSize(&size) == noErr;
  // With 100 bytes of data and a head of 8, offset 92 still passes and 93 is eofErr.
  if (isKnown && offset + std::int64_t{sizeof head} > size) return recorded(eofErr);
  OSErr error = storage.read(offset, &head, sizeof head);
  if (error == noErr && head.type != 'moov') error = noMovieFound;
  ComponentDescription description{};
  OwnedHandle dataRef;
  // The subtype of a data handler is the type of the data references it serves, and goes along
  // with the reference below.
  if (error == noErr) error = GetComponentInfo(dataHandler, &description, nullptr);
  if (error == noErr) error = static_cast<OSErr>(DataHGetDataRef(dataHandler, dataRef.out()));
  if (error != noErr) return recorded(error);
  // The size stays 0, as the head at this offset was just found to be a plain one.
  const StoragePlace place{dataHandler, offset};
  return NewMovieFromUserProcPriv(movie, flags, changed, newMovieFromDataRef64GetProc, &place, dataRef,
                                  description.subtype, options);
}
OSErr NewMovieFromStorageOffset_priv(Movie* movie, ComponentInstance dataHandler, std::int64_t offset,
                                     std::uint32_t flags, bool* changed) {
  return NewMovieFromStorageOffsetPriv(movie, dataHandler, offset, flags, changed, nullptr);
}
OSErr NewMovieFromStorage_priv(Movie* movie, std::uint32_t flags, ComponentInstance dataHandler) {
  return NewMovieFromStorageOffsetPriv(movie, dataHandler, 0, flags, nullptr, nullptr);
}
