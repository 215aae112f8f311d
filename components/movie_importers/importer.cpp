/*
 * Reads imported data that may still be arriving, finds atoms in it and completes the track of an
 * import. Opening an Input measures it, and the size and arrived count noted then bound what later
 * reads accept. A read that may not wait fails when its bytes are missing and sets a mark, which
 * validateDataRef turns into dataStillArriving.
 */
#include "importer.h"

#include <algorithm>
#include <string>

#include "host/contents_lock.h"
#include "host/drop_error.h"
#include "host/files.h"
#include "host/fixed.h"
#include "kinemo/data_handlers.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "shared/reading_data.h"

OSErr Input::open() {
  OSErr error = OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanRead, handler_.out());
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(handler_));
  if (error == noErr) error = measure();
  // After an error what has come can still be read, and often has all that a film needs to open.
  return error != noErr && available_ > 0 && getDataSize(handler_, &size_) == noErr ? OSErr{noErr} : error;
}

OSErr Input::measure() {
  const std::int64_t before = size_;
  ComponentResult result = getFinalDataSize(handler_, &size_);
  if (result == dataStillArriving && waits_) {
    // Servers tell it before the first byte, or not at all.
    char first;
    // With waits_ set this blocks until something has come, and then the handler is asked once
    // more. Neither the byte nor the result of the read matters.
    readData(handler_, 0, &first, sizeof first);
    result = getFinalDataSize(handler_, &size_);
  }
  const bool tellsAvailable = getArrivedDataSize(handler_, &available_) == noErr;
  // Who may not wait and has nothing yet gets dataStillArriving back. Otherwise an unknown end
  // becomes openSize, so that reading can begin.
  if (result == dataStillArriving && (waits_ || available_ > 0)) {
    size_ = openSize;
    result = noErr;
  }
  if (result != noErr) {
    size_ = before;
  } else if (!tellsAvailable) {
    available_ = size_;
  }
  return static_cast<OSErr>(result);
}

std::int32_t Input::speed() const {
  std::int32_t speed = 0;
  return DataHGetDataRate(handler_, 0, &speed) == noErr ? std::max(speed, 0) : 0;
}

bool Input::isWritten() const {
  std::uint8_t grows = 0;
  if (KMGetComponentProperty(handler_, 'dhlr', dataHandlerGrows, sizeof grows, &grows, nullptr) == noErr)
    return grows != 0;
  OwnedHandle path;
  FSRef file;
  if (KMGetDataReferenceFullPath(dataRef, type, posixPathStyle, path.out()) != noErr) return false;
  const std::string text(*Handle{path}, static_cast<std::size_t>(GetHandleSize(path)));
  return FSPathMakeRef(text.c_str(), &file, nullptr) == noErr && isWrittenByOthers(file);
}

std::int64_t Input::sizeWithin(std::int64_t most) {
  char last;
  // Reading the last wanted byte shows whether all of them exist. If `most` is 1000 and that
  // fails, measuring again may find the end at 300, which is then the answer.
  if (size_ == openSize && most > 0 && !read(most - 1, &last))
    dropError("the size that was known stays", measure());
  return std::min(size_, most);
}

bool Input::lacks(std::int64_t place, std::int64_t count) const {
  std::int64_t available = 0;
  const ComponentResult result = askForData(handler_, place, count);
  if (!notImplemented(result)) return result == dataStillArriving;
  return getArrivedDataSize(handler_, &available) == noErr && place + count > available;
}

bool Input::read(std::int64_t place, void* bytes, std::int64_t count) const {
  // Subtracting avoids a sum that could overflow: with size 100 and place 90, a count of 10 passes
  // and 11 fails.
  if (place < 0 || count < 0 || place > size_ || count > size_ - place) return false;
  if (!waits_ && place + count > available_ && lacks(place, count)) {
    isLate_ = true;
    return false;
  }
  return readData(handler_, place, bytes, count) == noErr;
}

OSErr setDontBlock(ImporterState* state, bool dontBlock) {
  state->waits = !dontBlock;
  return noErr;
}

bool findAtom(const Input& input, std::int64_t place, AtomPlace* atom) {
  Big<std::uint32_t> head[2];
  Big<std::int64_t> longSize;
  if (!input.read(place, &head)) return false;
  *atom = {head[1], place, head[0], sizeof head};
  if (atom->size == 0) atom->size = input.size() - place;
  // A size of 1 means that the real one follows in 64 bits, so the head grows from 8 to 16 bytes.
  if (atom->size == 1) {
    if (!input.read(place + atom->headSize, &longSize)) return false;
    atom->headSize += sizeof longSize;
    atom->size = longSize;
  }
  // No atom is smaller than its head, so walking from one end to the next advances by at least 8
  // bytes.
  return atom->size >= atom->headSize && atom->size <= input.size() - place;
}

bool readContents(const Input& input, const AtomPlace& atom, std::string* contents) {
  contents->resize(static_cast<std::size_t>(atom.size - atom.headSize));
  return input.read(atom.start + atom.headSize, contents->data(), atom.size - atom.headSize);
}

OSErr finishTrack(const ImportCall& call, Track track, OSErr error) {
  const Media media = GetTrackMedia(track);
  if (error == noErr) error = InsertMediaIntoTrack(track, call.start, 0, GetMediaDuration(media), fixedOne);
  if (error != noErr) {
    DisposeMovieTrack(track);
    return error;
  }
  if (call.usedTrack) *call.usedTrack = track;
  // The track's duration includes the empty time before the start: with start 600 and a duration
  // of 1500, 900 were added.
  if (call.added) *call.added = GetTrackDuration(track) - call.start;
  return noErr;
}
