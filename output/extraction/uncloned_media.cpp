// Data that a copy of a movie cannot reach by itself.
#include <algorithm>
#include <vector>

#include "host/components.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/data_handlers.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/media_data.h"
#include "movie/activation.h"
#include "movie/media_data.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/held_files.h"
#include "output/audio_extraction.h"
#include "output/extraction/record.h"

namespace {

// Calls one of two operations: not every data handler knows the one for large files.
template <typename First, typename Second>
OSErr either(First first, Second second) {
  const ComponentResult result = first();
  return static_cast<OSErr>(notImplemented(result) ? second() : result);
}

OSErr copyData(ComponentInstance from, ComponentInstance to) {
  std::int64_t size = 0;
  OSErr error = either([&] { return DataHGetFileSize64(from, &size); },
                       [&] {
                         std::int32_t small = 0;
                         const ComponentResult result = DataHGetFileSize(from, &small);
                         size = small;
                         return result;
                       });
  constexpr std::int64_t largestPiece = 1 << 20;
  std::vector<char> piece(static_cast<std::size_t>(std::clamp<std::int64_t>(size, 0, largestPiece)));
  for (std::int64_t offset = 0; error == noErr && offset < size;) {
    const std::int64_t count = std::min(size - offset, largestPiece);
    char* const bytes = piece.data();
    error = either([&] { return DataHScheduleData64(from, bytes, &offset, count, 0, nullptr, nullptr); },
                   [&] { return DataHScheduleData(from, bytes, offset, count, 0, nullptr, nullptr); });
    if (error == noErr) {
      error = either([&] { return DataHWrite64(to, bytes, &offset, count, nullptr, 0); },
                     [&] { return DataHWrite(to, bytes, offset, count, nullptr, 0); });
    }
    offset += count;
  }
  return error;
}

// What the movie may use, its copy may use too, although that comes from memory, where other rules can hold.
OSErr allowReference(ComponentInstance from, ComponentInstance to, std::int16_t index) {
  OwnedHandle dataRef;
  OSType type = 0;
  const ComponentResult result = MediaGetDataRefBlob(from, index, dataRef.out(), &type, nullptr);
  return static_cast<OSErr>(result == noErr ? MediaSetDataRefBlob(to, index, dataRef, type) : result);
}

OSErr copyReference(ComponentInstance from, ComponentInstance to, std::int16_t index) {
  ComponentInstance source = nullptr, destination = nullptr;
  copyNaming(from, index, to, index);
  std::uint32_t attributes = 0;
  MediaGetDataRefBlob(from, index, nullptr, nullptr, &attributes);
  if (attributes & dataRefWasNotResolved) {
    MediaSetDataRefBlobAttributes(to, index, attributes);  // a gap is one in the copy, too
    return noErr;
  }
  if (MediaGetDataHandler(from, index, &source) != noErr || !source) return noErr;
  if (MediaGetDataHandler(to, index, &destination) == refusedByPolicy) {
    if (const OSErr error = allowReference(from, to, index)) return error;
  }
  // Its name may lead to another file by now.
  const std::int32_t read = dataSourceOf(from, index);
  if (read && readFromSource(to, index, read) == noErr) {
    MediaSetDataRefBlobAttributes(to, index, 0);
    return noErr;
  }
  constexpr std::uint32_t cannotBeShared = 0x8;
  std::uint32_t flags = 0;
  if (DataHGetInfoFlags(source, &flags) != noErr || !(flags & cannotBeShared)) return noErr;
  if (MediaBeginEdits(to, index) != noErr) return noErr;
  OSErr error = static_cast<OSErr>(MediaGetDataHandler(to, index, &destination));
  if (error == noErr && destination) error = copyData(source, destination);
  const auto ended = static_cast<OSErr>(MediaEndEdits(to, index));
  return error == noErr ? ended : error;
}

OSErr copyTrack(Track track, Movie clone) {
  const Track other = GetMovieTrack_priv(clone, (*track)->trackID);
  ComponentInstance const from = GetTrackMediaComponent_priv(track);
  ComponentInstance const to = other ? GetTrackMediaComponent_priv(other) : nullptr;
  if (!from || !to) return noErr;
  std::int16_t count = 0, otherCount = 0;
  dropError("0 without a media", GetMediaDataRefCount_priv((*track)->media, &count));
  dropError("0 without a media", GetMediaDataRefCount_priv((*other)->media, &otherCount));
  for (const std::int16_t index : upTo(count)) {
    if (count != otherCount) return noSuchDataRef;
    const OSErr error = copyReference(from, to, index);
    if (error != noErr) return error;
  }
  return noErr;
}

}  // namespace

OSErr KMCopyUnclonedMediaIntoClonedMedia_priv(Movie source, Movie clone) {
  return withoutExceptions([&]() -> OSErr {
    if (!isValid(source) || !isValid(clone)) return invalidMovie;
    const bool wasActive = (*clone)->active;
    SetMovieActive_priv(clone, false);
    OSErr error = noErr;
    for (std::int32_t i = 0; error == noErr && i < (*source)->trackCount; ++i)
      error = copyTrack((*source)->tracks[i], clone);
    SetMovieActive_priv(clone, wasActive);
    return error;
  });
}
