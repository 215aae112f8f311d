#include "moviefile/files/replacing_file.h"

#include "foundation/data_handlers.h"
#include "host/aliases.h"
#include "host/file_moves.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/errors.h"
#include "movie/media_data.h"
#include "movie/uncounted_changes.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/files/safe_save.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"
#include "moviefile/other_atoms.h"

namespace {

OSErr openToRead(Handle dataRef, OSType type, OwnedInstance* handler) {
  return OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, dataRefCanRead, handler->out());
}

// The film that is about to be replaced, when the movie was opened from it or saved there. Nobody else saves it or
// takes its place while this is there.
class KnownTarget {
 public:
  // permErr when somebody else has changed or replaced the film since: his work, and what he still records, would
  // be lost.
  [[nodiscard]] OSErr hold(Movie movie, Handle dataRef, OSType type) {
    FSRef file;
    if (openToRead(dataRef, type, &handler_) != noErr || !findFileOf(handler_, &file)) return noErr;
    HandlerStorage storage(handler_);
    isKnown_ = wasFileReplaced(movie, file, storage) || isKnownFile(movie, file);
    if (!isKnown_) return noErr;
    if (DataHOpenForWrite(handler_) == permErr) return permErr;
    const OSErr error = checkVersion(movie, storage);
    return error == permErr || error == fnfErr ? OSErr{permErr} : OSErr{noErr};
  }
  bool isKnown() const { return isKnown_; }

 private:
  OwnedInstance handler_;
  bool isKnown_ = false;
};

// A link is one here: what is replaced behind it the host knows.
bool findItem(Handle dataRef, OSType type, FSRef* item) {
  OwnedInstance handler;
  OwnedHandle alias;
  return openToRead(dataRef, type, &handler) == noErr &&
         DataHGetDataRefAsType(handler, 'alis', alias.out()) == noErr && alias &&
         FSResolveAlias(nullptr, alias, item, nullptr) == noErr;
}

}  // namespace

OSErr ReplacingFile::begin(Handle target, OSType type) {
  const OSErr error = OpenADataHandler_priv(target, type, nullptr, 0, nullptr,
                                            dataRefCanRead | dataRefCanWrite, handler_.out());
  if (error != noErr) return error;
  return hasData(handler_) ? findPlace(target, type) : OSErr{fnfErr};
}

OSErr ReplacingFile::beginAlsoNew(Handle target, OSType type) {
  const OSErr error = begin(target, type);
  if (error != fnfErr || !handler_) return error;
  return CallComponentCanDo(handler_, DataHRenameFileSelector) ? findPlace(target, type) : OSErr{dupFNErr};
}

OSErr ReplacingFile::findPlace(Handle target, OSType type) {
  if (!canDataHPerformSafeSave(handler_, &useExchange_)) return dupFNErr;
  const ComponentResult error = DataHUseTemporaryDataRef(handler_, useExchange_ ? 2 : 1);
  if (error == permErr || error == paramErr) return static_cast<OSErr>(error);  // nobody may replace it
  if (error != noErr) return dupFNErr;
  target_ = target;
  type_ = type;
  return static_cast<OSErr>(DataHGetDataRef(handler_, dataRef_.out()));
}

OSErr ReplacingFile::takePlace() { return performSafeSave(type_, useExchange_, target_, dataRef_); }

OSErr ReplacingFile::takePlace(Movie movie) {
  KnownTarget known;
  OSErr error = known.hold(movie, target_, type_);
  if (error != noErr) return error;
  const bool isOwn = keepsDataOf(movie, target_, type_) || known.isKnown();
  // What could not be read is only in the old file.
  if (isOwn && isLostInCopies(movie)) return permErr;
  FSRef file, old;
  // The old one is not needed any more, and need not come out whole.
  const bool replacesFile =
      useExchange_ && findItem(dataRef_, type_, &file) && findItem(target_, type_, &old);
  error = replacesFile ? FSReplaceObject(&file, &old) : takePlace();
  OwnedInstance made;
  if (error != noErr || !isOwn || openToRead(target_, type_, &made) != noErr) return error;
  HandlerStorage storage(made);
  FilmVersion version(storage);
  version.read(storage);
  rememberVersion(movie, version);
  return noErr;
}

// What is left there is the old file, or a new one that is not whole. It is hidden, and nobody else would remove
// it while this program runs: so one refused request for memory does not count.
ReplacingFile::~ReplacingFile() {
  if (target_ && DataHDeleteFile(handler_) == memFullErr) DataHDeleteFile(handler_);
}

bool keepsDataOf(Movie movie, Handle dataRef, OSType type) {
  bool keeps = false;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    ComponentInstance handler = nullptr;
    bool isSame = false;
    if (MediaCompareDataRefBlob((*media)->handler, index, dataRef, type, &isSame) == noErr && isSame &&
        MediaGetDataHandler((*media)->handler, index, &handler) == noErr) {
      DataHOpenForRead(handler);
      keeps = true;
    }
  });
  return keeps;
}

OSErr moveDataRefs(Movie movie, Handle dataRef, OSType type) {
  const UncountedChanges uncounted(movie);
  OSErr error = noErr;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    if (error == noErr) error = SetMediaDataRef_priv(media, index, dataRef, type);
  });
  return error == noErr ? SetMovieDefaultDataRef_priv(movie, dataRef, type) : error;
}
