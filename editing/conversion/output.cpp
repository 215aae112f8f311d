/*
 * Decides where a conversion writes and what becomes of it if it fails. begin() must come first:
 * for a replacement it tries to set up a file beside the target, and if that is not possible it
 * lets the target be written directly. dataRef() then gives the place and notes that writing has
 * started. keep() moves a file from beside into its place or just marks the target as finished;
 * without it the destructor removes what was written directly, if the target was new or meant to
 * be replaced.
 */
#include "editing/conversion/output.h"

#include "foundation/data_handlers.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/movie_files.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/files/safe_save.h"
#include "moviefile/files/storage.h"
#include "moviefile/movie_files.h"

namespace {

OSErr openHandler(Handle dataRef, OSType type, std::uint32_t wanted, OwnedInstance* handler) {
  return OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, wanted, handler->out());
}

// Zero also stands for data that cannot be opened or measured, so such a target counts as empty.
std::int64_t sizeOf(Handle dataRef, OSType type) {
  OwnedInstance handler;
  std::int64_t size = 0;
  if (openHandler(dataRef, type, dataRefCanRead, &handler) != noErr || DataHOpenForRead(handler) != noErr)
    return 0;
  return HandlerStorage(handler).getSize(&size) == noErr ? size : 0;
}

}  // namespace

OSErr ConversionOutput::begin(Handle target, OSType type, bool replaces) {
  target_ = target;
  type_ = type;
  replaces_ = replaces;
  if (replaces) {
    const OSErr error = beside_.beginAlsoNew(target, type);
    isBeside_ = error == noErr;
    // Only dupFNErr leads on to writing directly into the target. Other errors end the conversion
    // here. With a file beside it, exists_ stays false, as it matters for direct writing alone.
    if (isBeside_ || error != dupFNErr) return error;
  }
  OwnedInstance handler;
  const OSErr error = openHandler(target, type, dataRefCanRead | dataRefCanWrite, &handler);
  FSRef file;
  exists_ = error == noErr && (hasData(handler) || findFileOf(handler, &file));  // a link can lead nowhere
  return error;
}

Handle ConversionOutput::dataRef() {
  // Even asking for the place counts as writing, since the caller may create something there at
  // once. The questions about old data therefore use target_ and beside_ themselves.
  isWritten_ = true;
  return isBeside_ ? beside_.dataRef() : target_;
}

OSErr ConversionOutput::getFile(FSSpec* file) {
  const OSErr error = ResolveAlias(nullptr, dataRef(), file, nullptr);
  // The file need not be there yet: its FSSpec is wanted for making it.
  return error == fnfErr ? OSErr{noErr} : error;
}

// False when the target is written directly, because then there is no old file left to compare
// with.
bool ConversionOutput::losesOldData() const { return isBeside_ && sizeOf(target_, type_) > 0; }

bool ConversionOutput::losesOldForNothing() {
  return losesOldData() && sizeOf(beside_.dataRef(), type_) == 0;
}

std::uint32_t ConversionOutput::creationFlags() const { return replaces_ ? createMovieFileDeleteCurFile : 0; }

OSErr ConversionOutput::keep(Movie movie) {
  OSErr error = noErr;
  // Without a file beside the target there is nothing to move, and keeping cannot fail. If moving
  // fails, isKept_ stays false.
  if (isBeside_) error = movie ? beside_.takePlace(movie) : beside_.takePlace();
  isKept_ = error == noErr;
  return error;
}

ConversionOutput::~ConversionOutput() {
  // A file that was there and was not to be replaced belongs to someone else, for example one to
  // which a movie resource was to be added. It is left alone even after a failure.
  const bool isOwn = !exists_ || replaces_;
  if (isWritten_ && isOwn && !isKept_ && !isBeside_)
    dropError("what was written of it is of no use, and of no harm",
              PrivateDeleteMovieStorage_priv(target_, type_));
}

// Files are compared first, so references of different types can still be found to be the same. If
// one of them leads to no file, the data handler compares them, but just for equal types. A first
// reference that cannot be opened is the same as nothing.
bool isSameData(Handle a, OSType typeA, Handle b, OSType typeB) {
  OwnedInstance first, second;
  if (openHandler(a, typeA, dataRefCanRead, &first) != noErr) return false;
  FSRef fileA, fileB;
  if (findFileOf(first, &fileA) && openHandler(b, typeB, dataRefCanRead, &second) == noErr &&
      findFileOf(second, &fileB)) {
    return FSCompareFSRefs(&fileA, &fileB) == noErr;
  }
  bool isSame = false;
  return typeA == typeB && DataHCompareDataRef(first, b, &isSame) == noErr && isSame;
}
