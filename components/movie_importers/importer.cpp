#include "importer.h"

#include "kinemo/data_handlers.h"

OSErr Input::open() {
  OSErr error = OpenADataHandler(dataRef, type, nullptr, 0, nullptr, dataRefCanRead, handler_.out());
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(handler_));
  return error == noErr ? measure() : error;
}

OSErr Input::measure() {
  const auto error = static_cast<OSErr>(DataHGetFileSize64(handler_, &size_));
  if (DataHGetAvailableFileSize64(handler_, &available_) != noErr) available_ = size_;
  return error;
}

bool Input::read(std::int64_t place, void* bytes, std::int64_t count) const {
  return place >= 0 && count >= 0 && place <= size_ && count <= size_ - place &&
         DataHScheduleData64(handler_, bytes, &place, static_cast<Size>(count), 0, nullptr, nullptr) == noErr;
}

bool Input::isDefaultOf(Movie movie) const {
  OwnedHandle other;
  OSType otherType = 0;
  bool isSame = false;
  return GetMovieDefaultDataRef(movie, other.out(), &otherType) == noErr && Handle{other} &&
         otherType == type && DataHCompareDataRef(handler_, Handle{other}, &isSame) == noErr && isSame;
}

OSErr finishTrack(const ImportCall& call, Track track, OSErr error) {
  const Media media = GetTrackMedia(track);
  if (error == noErr) error = InsertMediaIntoTrack(track, call.start, 0, GetMediaDuration(media), 0x10000);
  if (error != noErr) {
    DisposeMovieTrack(track);
    return error;
  }
  if (call.usedTrack) *call.usedTrack = track;
  if (call.added) *call.added = GetTrackDuration(track) - call.start;
  return noErr;
}
