/*
 * Builds a movie file in stages around samples that other code writes. create opens the handler,
 * puts down `ftyp`, keeps room for the movie and starts the media data. Once the samples are
 * there, finish measures the file, corrects the size of the media data and puts the movie in front
 * or at the end. cutBack undoes a try that failed. They share start_, base_ and reserve_, which
 * create sets, so it has to come first.
 */
#include "moviefile/flattening/flat_file.h"

#include <string>

#include "foundation/data_handlers.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/errors.h"
#include "kinemo/movie_files.h"
#include "moviefile/atoms/compressed_movie.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/storage.h"
#include "moviefile/movie_files.h"

namespace {

constexpr std::int64_t headSize = 8;

// Opens the handler for writing as long as it lives.
class Writing {
 public:
  explicit Writing(ComponentInstance handler)
      : handler_(handler), error_(static_cast<OSErr>(DataHOpenForWrite(handler))) {}
  ~Writing() { end(noErr); }
  Writing(const Writing&) = delete;
  Writing& operator=(const Writing&) = delete;
  OSErr error() const { return error_; }
  // Closing can fail too. Answers the first error.
  OSErr end(OSErr error) {
    // The first call closes. A later one, such as the destructor's, hands its error back
    // untouched, and so does one on a handler that did not open.
    if (!isOpen_) return error;
    isOpen_ = false;
    const auto closed = static_cast<OSErr>(DataHCloseForWrite(handler_));
    return error == noErr ? closed : error;
  }

 private:
  const ComponentInstance handler_;
  const OSErr error_;
  bool isOpen_ = error_ == noErr;
};

OSErr setSize(ComponentInstance handler, std::int64_t size) {
  const ComponentResult result = DataHSetFileSize64(handler, &size);
  if (!notImplemented(result)) return static_cast<OSErr>(result);
  // The short call is for sizes that fit into 32 bits: 5,000,000,000 >> 32 is 1, so that size
  // fails when the 64-bit call is missing.
  return size >> 32 == 0 ? static_cast<OSErr>(DataHSetFileSize(handler, size)) : OSErr{-1310};
}

}  // namespace

OSErr FlatFile::create(OSType creator, std::uint32_t creationFlags, Handle fileType, std::int64_t reserve) {
  OSErr error = OpenADataHandler_priv(dataRef_, dataRefType_, nullptr, 0, nullptr,
                                      dataRefCanRead | dataRefCanWrite, handler_.out());
  if (error != noErr) return error;
  const bool replaces = creationFlags & createMovieFileDeleteCurFile;
  const bool withoutResources = creationFlags & createMovieFileDontCreateResFile;
  ComponentResult made = DataHCreateFileWithFlags(handler_, creator, replaces, withoutResources);
  if (notImplemented(made)) made = DataHCreateFile(handler_, creator, replaces);
  // A file that is already there is no failure: what it holds ends at start_, and the new atoms go
  // behind that.
  if (made != noErr && made != dupFNErr) return static_cast<OSErr>(made);
  DataHSetHaldenOSFileType(handler_, 'MooV');

  Writing writing(handler_);
  HandlerStorage storage(handler_);
  error = writing.error();
  if (error == noErr) error = closeEnd(storage);
  if (error == noErr) error = storage.getSize(&start_);
  if (error != noErr) return error;
  base_ = start_;
  if (fileType) {
    const HandleLock lock(fileType);
    const Size size = QRMemGetHandleSize(fileType);
    if (storage.write(base_, *fileType, size) == noErr) base_ += size;
  }
  // From here on cutBack has something to undo. It is set before the room is made, so that a
  // failure there is covered too.
  isMade_ = true;
  reserve_ = reserve;
  // With base_ at 32 and a reserve of 1000 the file grows to 1032 bytes, and the media data starts
  // there.
  if (reserve > 0) error = setSize(handler_, base_ + reserve);
  if (error == noErr) error = storage.write(base_ + reserve, &mediaDataStart, sizeof mediaDataStart);
  return writing.end(error);
}

void FlatFile::cutBack(bool isMadeAgain) {
  if (!isMade_) return;
  const Writing writing(handler_);
  if (writing.error() == noErr) setSize(handler_, isMadeAgain ? start_ : base_);
}

// The size counts from the place on, where there is room for a long head.
OSErr FlatFile::writeDataHead(std::int64_t place, std::int64_t size) {
  HandlerStorage storage(handler_);
  // The short form spends 8 bytes on the atom in front: 1008 bytes from the place on give `mdat` a
  // size of 1000. From 4,294,967,304 on, the long form starts at the place itself and counts the
  // whole length in 64 bits.
  if (size - headSize <= UINT32_MAX) {
    MediaDataStart head = mediaDataStart;
    head.mediaData.size = static_cast<std::uint32_t>(size - headSize);
    return storage.write(place, &head, sizeof head);
  }
  struct {
    AtomHead head{1, 'mdat'};
    Big<std::int64_t> size;
  } head;
  head.size = size;
  return storage.write(place, &head, sizeof head);
}

// What the movie leaves of its room becomes a free atom, or belongs to the media data when it is too small.
OSErr FlatFile::fillReserve(std::int64_t movieSize, std::int64_t dataSize) {
  const std::int64_t rest = reserve_ - movieSize, place = base_ + movieSize;
  if (rest < 0) return invalidMovie;
  if (rest == 0) return noErr;
  // Too little for a head: with 5 bytes left, the media data begins 5 bytes earlier and grows by
  // 5. The samples do not move, so the places stored in the movie still hold.
  if (rest < headSize) return writeDataHead(place, dataSize + rest);
  HandlerStorage storage(handler_);
  // A reserve of 1000 and a movie of 900 give a free atom of 100 bytes, 8 of head and 92 zeros.
  const AtomHead head{static_cast<std::uint32_t>(rest), 'free'};
  const std::string zeros(static_cast<std::size_t>(rest - headSize), '\0');
  const OSErr error = storage.write(place, &head, sizeof head);
  return error == noErr ? storage.write(place + headSize, zeros.data(), static_cast<Size>(zeros.size()))
                        : error;
}

OSErr FlatFile::finish(Movie movie, bool withMovie, bool compressed, std::int64_t* needed) {
  Writing writing(handler_);
  HandlerStorage storage(handler_);
  OSErr error = writing.error();
  if (error == noErr) error = writeRest(movie, withMovie, compressed, needed);
  storage.movieWasWritten();
  if (error == noErr) error = storage.flush();
  return writing.end(error);
}

OSErr FlatFile::writeRest(Movie movie, bool withMovie, bool compressed, std::int64_t* needed) {
  HandlerStorage storage(handler_);
  std::int64_t end = 0;
  OSErr error = storage.getSize(&end);
  // Counts the head of the media data too, as writeDataHead expects.
  const std::int64_t dataSize = end - base_ - reserve_;
  if (error == noErr) error = writeDataHead(base_ + reserve_, dataSize);
  if (error != noErr || !withMovie) return error;

  OwnedHandle stored(QRMemNewHandle(0));
  if (!stored) return memFullErr;
  error = PutMovieForDataRefIntoHandle_priv(movie, dataRef_, dataRefType_, stored);
  if (error == noErr && compressed) error = compressMovieResource(stored);
  if (error != noErr) return error;
  const Size size = QRMemGetHandleSize(stored);
  // A compressed movie is always put first.
  if (size > reserve_ && (reserve_ > 0 || compressed)) {
    *needed = size;
    return movieNeedsMore;
  }
  const HandleLock lock(stored);
  // Without a reserve the movie goes to the old end, right behind the media data whose size was
  // just fixed.
  error = storage.write(reserve_ > 0 ? base_ : end, *Handle{stored}, size);
  return error == noErr && reserve_ > 0 ? fillReserve(size, dataSize) : error;
}
