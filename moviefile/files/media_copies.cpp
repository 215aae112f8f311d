/*
 * Copies media data that a saved movie needs with it into the movie's file, and has the media
 * handlers know of that file while the movie is stored. putInto finds the data references that
 * need it, assures that their data is there, then calls store. For that the used chunks are
 * gathered into pieces; those that an earlier save put there unchanged are kept, the others are
 * appended. The list of copies stays with the media handler for the next save, while the note of
 * the file is withdrawn when the MediaCopies ends.
 */
#include "moviefile/files/media_copies.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/media_data.h"
#include "kinemo/media_handlers.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "moviefile/files/each_data_ref.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/storage.h"
#include "moviefile/former_data.h"

namespace {

using Copies = std::vector<MediaDataCopy>;
constexpr std::int64_t usualSize = 0x100000;

// Size and place stay out of the order. lower_bound in assureCopied and the test after it rely on
// that, so a list of copies has to be kept sorted this way.
bool isBefore(const MediaDataCopy& a, const MediaDataCopy& b) {
  return std::pair(a.file, a.start) < std::pair(b.file, b.start);
}

ComponentInstance handlerOf(Media media) { return (*media)->handler; }

bool needsCopy(Media media, std::int16_t index) {
  bool needs = false;
  return MediaGetPrivateInfo(handlerOf(media), mediaDataNeedsCopy, index, &needs) == noErr && needs;
}

// Which data reference the samples of a description use.
std::int16_t dataRefOf(Media media, std::int32_t description) {
  const OwnedHandle handle(QRMemNewHandle(0));
  const auto sample = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  // 0 matches no data reference, as those count from 1. A description that names 0 is taken to
  // mean the first.
  if (!sample || MediaGetSampleDescription(handlerOf(media), description, sample) != noErr) return 0;
  return std::max<std::int16_t>((*sample)->dataRefIndex, 1);
}

// What the samples use of the data, in pieces that are copied at once. None cuts a chunk, whose samples must
// lie side by side.
OSErr findUsed(Media media, std::int16_t index, Copies* used) {
  std::int32_t count = 0, lastDescription = 0;
  auto error = static_cast<OSErr>(MediaSTGetNumChunks(handlerOf(media), &count));
  bool isUsed = false;
  Copies chunks;
  for (std::int32_t number = 1; error == noErr && number <= count; ++number) {
    MediaChunkInfo info{};
    std::int64_t start = 0;
    std::int32_t size = 0;
    error = static_cast<OSErr>(MediaSTChunkNumToChunkInfo(handlerOf(media), number, &info));
    if (error == noErr)
      error = static_cast<OSErr>(MediaSTGetChunkOffset64Size(handlerOf(media), number, &start, &size));
    if (info.descriptionIndex != lastDescription) isUsed = dataRefOf(media, info.descriptionIndex) == index;
    lastDescription = info.descriptionIndex;
    if (isUsed && size > 0) chunks.push_back({start, size, 0, 0});
  }
  std::sort(chunks.begin(), chunks.end(), isBefore);
  for (const MediaDataCopy& chunk : chunks) {
    const std::int64_t end = chunk.start + chunk.size;
    MediaDataCopy* const last = used->empty() ? nullptr : &used->back();
    const std::int64_t lastEnd = last ? last->start + last->size : 0;
    const bool overlaps = last && chunk.start < lastEnd;
    // Overlapping chunks are joined whatever the size, or bytes would be copied twice. Adjoining
    // ones are joined up to 1048576 bytes: 600000 and 300000 make one piece, and a further 200000
    // begin the next. Behind a gap a new piece begins too.
    if (overlaps || (last && chunk.start == lastEnd && end - last->start <= usualSize)) {
      last->size = std::max(lastEnd, end) - last->start;
    } else {
      used->push_back(chunk);
    }
  }
  return error;
}

// Of a clip that was cut short the film may play no more than what is there. Zeros keep the place of what it lacks.
OSErr readWhatIsThere(MovieStorage& data, std::int64_t start, char* bytes, Size count) {
  const OSErr error = data.read(start, bytes, count);
  std::int64_t size = 0;
  if (error != eofErr || data.getSize(&size) != noErr) return error;
  // Of 300 bytes wanted at 900 in data of 1000 bytes, 100 are read and 200 become zeros. A start
  // behind the end gives zeros throughout and no error.
  const auto there = static_cast<Size>(std::clamp<std::int64_t>(size - start, 0, count));
  std::fill(bytes + there, bytes + count, '\0');
  return there > 0 ? data.read(start, bytes, there) : OSErr{noErr};
}

// One part of the data after the other, as large as fits into the buffer.
class Parts {
 public:
  explicit Parts(const Copies& wanted) {
    std::int64_t largest = 0;
    for (const MediaDataCopy& one : wanted) largest = std::max(largest, one.size);
    size_ = static_cast<Size>(std::min(largest, usualSize));
    // Twice the size: isThere puts the data into the first half and the file's bytes into the
    // second. Pieces have more than 0 bytes, so with one to copy size_ is above 0 and the loops
    // below advance.
    buffer_.reset(QRMemNewHandle(2 * size_));
  }
  explicit operator bool() const { return Handle{buffer_}; }

  OSErr append(MovieStorage& data, std::int16_t fork, MediaDataCopy* copy) {
    const HandleLock lock(buffer_);
    const HeldEnd held(keepOpenFile(fork));  // nobody else may append between the parts
    for (std::int64_t done = 0; done < copy->size;) {
      Size count = static_cast<Size>(std::min<std::int64_t>(copy->size - done, size_));
      std::int64_t place = 0;
      OSErr error = readWhatIsThere(data, copy->start + done, *Handle{buffer_}, count);
      // An ioErr of the source is renamed, so that assureCopied can tell it from an error of the
      // file written to, which passes unchanged.
      if (error == ioErr) return unresolvedDataRef;
      if (error == noErr) error = DKAppend64_priv(fork, &count, *Handle{buffer_}, &place);
      if (error != noErr) return error;
      // The later parts follow the first directly, because the file is held, so one place does for
      // the piece.
      if (done == 0) copy->place = place;
      done += count;
    }
    return noErr;
  }

  // The data in memory may have changed since it was copied, and the file may have been written anew. Of data
  // in files, which are large, both ends tell that.
  bool isThere(MovieStorage& data, std::int16_t fork, const MediaDataCopy& copy, bool compareAll) {
    const HandleLock lock(buffer_);
    char* const own = *Handle{buffer_};
    constexpr std::int64_t end = 0x1000;
    // A read that fails on either side counts as different, and the piece is then copied again.
    // Missing source bytes are zeros here as they were in the copy.
    const auto isSame = [&](std::int64_t offset, std::int64_t size) {
      Size count = static_cast<Size>(size);
      return readWhatIsThere(data, copy.start + offset, own, count) == noErr &&
             DKRead64_priv(fork, &count, own + size_, copy.place + offset, nullptr) == noErr &&
             std::memcmp(own, own + size_, static_cast<std::size_t>(size)) == 0;
    };
    // Above 8192 bytes the first and last 4096 are enough for data in files. size_ is then larger
    // than 4096 too, so an end fits into half the buffer.
    if (!compareAll && copy.size > 2 * end) return isSame(0, end) && isSame(copy.size - end, end);
    for (std::int64_t done = 0; done < copy.size; done += size_) {
      if (!isSame(done, std::min<std::int64_t>(copy.size - done, size_))) return false;
    }
    return true;
  }

 private:
  Size size_ = 0;
  OwnedHandle buffer_;
};

Copies copiesOf(Media media, std::int16_t index) {
  Handle known = nullptr;
  MediaGetPrivateInfo(handlerOf(media), mediaDataCopies, index, &known);
  const auto copies = rowsIn<const MediaDataCopy>(known);
  return {copies.begin(), copies.end()};
}

OSErr keepCopies(Media media, std::int16_t index, const Copies& copies) {
  OwnedHandle kept;
  auto error = QRMemPtrToHand(copies.data(), kept.out(), static_cast<Size>(copies.size() * sizeof copies[0]));
  if (error == noErr)
    error = static_cast<OSErr>(MediaSetPrivateInfo(handlerOf(media), mediaDataCopies, index, Handle{kept}));
  // The media handler owns the handle from here on; after an error it is freed here.
  if (error == noErr) kept.release();
  return error;
}

bool isInMemory(Media media, std::int16_t index) {
  OSType type = 0;
  return MediaGetDataRefBlob(handlerOf(media), index, nullptr, &type, nullptr) == noErr && type == 'hndl';
}

}  // namespace

OSErr flushMediaData(Movie movie) {
  OSErr error = noErr;
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    if (error != noErr) return;
    const ComponentResult flushed = MediaSetPrivateInfo(handlerOf(media), mediaDataIsFlushed, index, nullptr);
    if (!notImplemented(flushed)) error = static_cast<OSErr>(flushed);
  });
  return error;
}

AnyNames::AnyNames(Movie movie) : movie_(movie) {
  // The number 0 goes where assureCopied gives that of a file.
  const std::uint64_t anyName = 0;
  forEachDataRef(movie_, [&](Media media, std::int16_t index) {
    MediaSetPrivateInfo(handlerOf(media), mediaDataIsStoredIn, index, &anyName);
  });
}
AnyNames::~AnyNames() {
  forEachDataRef(movie_, [](Media media, std::int16_t index) {
    MediaSetPrivateInfo(handlerOf(media), mediaDataIsStoredIn, index, nullptr);
  });
}

std::vector<MediaCopies::Place> MediaCopies::missing(Movie movie) const {
  std::vector<Place> found;
  std::optional<FormerDataOfAll> data;
  const auto isInNewFile = [&](const Place& place) {
    if (isInMemory(place.media, place.index)) return false;
    // Made when first needed and kept for the data references that follow; a movie that has
    // nothing to copy but data in memory does without.
    if (!data) data.emplace(movie);
    // Following may change where the media finds its data, so the need is asked for again.
    return followIntoNewFile(place.media, place.index) && !needsCopy(place.media, place.index);
  };
  forEachDataRef(movie, [&](Media media, std::int16_t index) {
    const Place place{media, index};
    if (std::ranges::find(places_, place) == places_.end() && needsCopy(media, index) && !isInNewFile(place))
      found.push_back(place);
  });
  return found;
}

OSErr MediaCopies::putInto(const FSRef& file, Movie movie, const std::function<OSErr()>& store) {
  std::vector<Place> places = missing(movie);
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) followClips((*(*movie)->tracks[i])->media);
  for (;;) {
    OSErr error = assureCopied(places, file);
    if (error != noErr) return error;
    error = store();
    // store may run several times and has to cope with that. After fnfErr the data references are
    // looked through again, as one may need a copy now that did not before. When there is none,
    // the error is final.
    if (error == fnfErr) places = missing(movie);
    if (error != fnfErr || places.empty()) return error;
  }
}

OSErr MediaCopies::assureCopied(const std::vector<Place>& places, const FSRef& file) {
  if (places.empty()) return noErr;
  file_ = identityOf(file).number;
  std::int16_t fork = 0;
  OSErr error = DKOpenUnicodeWithFlags_priv(nullptr, openForReadingAndWriting, &fork, nullptr, nullptr, &file,
                                            0, nullptr, nullptr, 0);
  if (error != noErr) return error;
  for (const Place& each : places) {
    if (error == noErr) error = assureCopied(each, fork);
  }
  // Flushed after an error too. The data must be written before store puts a movie into the file
  // that refers to it.
  const OSErr flushed = DKFlush_priv(fork);
  dropError("all was written by DKFlush", DKClose_priv(fork));
  return error == noErr ? flushed : error;
}

OSErr MediaCopies::assureCopied(const Place& place, std::int16_t fork) {
  const auto [media, index] = place;
  Copies used;
  ComponentInstance handler = nullptr;
  OSErr error = findUsed(media, index, &used);
  if (error == noErr) error = static_cast<OSErr>(MediaGetDataHandler(handlerOf(media), index, &handler));
  Parts parts(used);
  if (error == noErr && !parts) error = memFullErr;
  if (error != noErr) return error;
  HandlerStorage data(handler);
  const bool compareAll = isInMemory(media, index);
  Copies copies = copiesOf(media, index);
  for (MediaDataCopy& one : used) {
    one.file = file_;
    const auto known = std::lower_bound(copies.begin(), copies.end(), one, isBefore);
    // A known copy counts for the same file, start and size, and then its bytes are compared.
    // After an error nothing more is appended.
    const bool isKnown = known != copies.end() && !isBefore(one, *known) && known->size == one.size;
    if (isKnown && parts.isThere(data, fork, *known, compareAll)) {
      one.place = known->place;
    } else if (error == noErr) {
      error = parts.append(data, fork, &one);
    }
  }
  // Its disk was pulled out, and another one has taken its place: the clip is missing until that is back.
  if (error == unresolvedDataRef) {
    // Marks the data reference as not resolved and leaves the copies and places_ as they were. If
    // that succeeds the save goes on without the clip.
    std::uint32_t attributes = 0;
    MediaGetDataRefBlob(handlerOf(media), index, nullptr, nullptr, &attributes);
    return static_cast<OSErr>(
        MediaSetDataRefBlobAttributes(handlerOf(media), index, attributes | dataRefWasNotResolved));
  }
  if (error != noErr) return error;
  // What is no longer used in this file drops from the list, copies in other files stay. Sorting
  // restores the order that lower_bound needs next time.
  std::erase_if(copies, [&](const MediaDataCopy& copy) { return copy.file == file_; });
  copies.insert(copies.end(), used.begin(), used.end());
  std::sort(copies.begin(), copies.end(), isBefore);
  error = keepCopies(media, index, copies);
  if (error != noErr) return error;
  // Entered before the handler is told, so that the destructor withdraws the note even if telling
  // fails.
  places_.push_back(place);
  return static_cast<OSErr>(MediaSetPrivateInfo(handlerOf(media), mediaDataIsStoredIn, index, &file_));
}

MediaCopies::~MediaCopies() {
  for (const Place& each : places_)
    MediaSetPrivateInfo(handlerOf(each.media), mediaDataIsStoredIn, each.index, nullptr);
}
