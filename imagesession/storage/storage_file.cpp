/*
 * Keeps pieces of data in a file, each found by a time and an index. The bytes go to the file at
 * once, while the sorted list of where they lie stays in memory until the destructor writes it
 * out. set opens a data area when a piece first needs new room, closeArea states its size, and
 * writeIndex puts the list behind it, in that order. open goes the other way: it walks the atoms
 * to the index and checks each entry before the file is accepted. A file that fails these checks
 * is closed and left unchanged.
 */
#include "imagesession/storage/storage_file.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <tuple>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mirel/url.h"
#include "kinemo/error_numbers.h"

namespace {

struct FileType {
  Big<std::uint32_t> size = 20;
  Big<OSType> type = 'ftyp', brand = 'imps';
  Big<std::uint32_t> version = 1;
  Big<OSType> compatible = 'imps';
};
// These structures are read and written as raw bytes, so padding between their fields would change
// the format.
static_assert(sizeof(FileType) == 20);

struct AtomHead {
  Big<std::uint32_t> size;
  Big<OSType> type;
};
struct LongAtomHead : AtomHead {
  Big<std::int64_t> longSize;
};
// Together the two heads take 16 bytes, as many as a LongAtomHead, so closeArea can put that in
// their place without moving the data. The size of 0 stands until then; readIndex would reject it,
// but an area left open lies behind the old index, where the search has already ended.
struct AreaHead {
  AtomHead wide{8u, 'wide'}, data{0u, 'impd'};
};
struct IndexHead : AtomHead {
  Big<std::uint32_t> version;
};
static_assert(sizeof(AreaHead) == 16 && sizeof(LongAtomHead) == 16 && sizeof(IndexHead) == 12);

}  // namespace

StorageFile::~StorageFile() {
  // closeArea must come first: it takes the area's size from end_, which writeIndex moves. If it
  // fails, no new index is written and the old one remains valid.
  if (fork_ && isKept_ && closeArea() == noErr) dropError("the old index still counts", writeIndex());
  if (fork_) FSCloseFork(fork_);
  // A file that never got an index could not be opened, nor made anew.
  if (isOurs_ && (!isKept_ || oldIndex_ == 0)) FSDeleteObject(&file_);
}

// The count that was read is not looked at; callers go by the error alone.
OSErr StorageFile::read(std::int64_t offset, void* bytes, std::size_t size) const {
  Size actual;
  return FSReadFork(fork_, fromStart, offset, static_cast<Size>(size), bytes, &actual);
}
OSErr StorageFile::write(std::int64_t offset, const void* bytes, std::size_t size) const {
  Size actual;
  return FSWriteFork(fork_, fromStart, offset, static_cast<Size>(size), bytes, &actual);
}

OSErr StorageFile::make(const FSRef& folder, std::u16string_view name) {
  const auto* const units = reinterpret_cast<const UniChar*>(name.data());
  OSErr error = FSCreateFileUnicode(&folder, name.size(), units, 0, nullptr, &file_);
  if (error != noErr) return error;
  // Set as soon as the file exists, so that the destructor deletes it if a later step fails.
  isOurs_ = true;
  const FileType type;
  error = FSOpenFork(&file_, openForReadingAndWriting, &fork_);
  if (error == noErr) error = write(0, &type, sizeof type);
  end_ = sizeof type;
  if (error != noErr) isKept_ = false;  // nobody gets to know this file
  return error;
}

OSErr StorageFile::open(const FSRef& folder, std::u16string_view name) {
  const auto* const units = reinterpret_cast<const UniChar*>(name.data());
  OSErr error = FSMakeFSRefUnicode(&folder, name.size(), units, 0, &file_);
  if (error == noErr) error = FSOpenFork(&file_, openForReadingAndWriting, &fork_);
  if (error == noErr) error = readIndex();
  if (error == noErr) {
    isOurs_ = true;
  } else if (fork_) {
    // With fork_ at 0 the destructor writes no index, and with isOurs_ still false it does not
    // delete the file. Both matter when the file belongs to somebody else.
    FSCloseFork(std::exchange(fork_, std::int16_t{0}));
  }
  return error;
}

OSErr StorageFile::readIndex() {
  std::int64_t size;
  if (const OSErr error = FSGetForkSize(fork_, &size)) return error;
  FileType type;
  if (size < std::int64_t{sizeof type}) return noStorageFile;
  if (const OSErr error = read(0, &type, sizeof type)) return error;
  const bool isStorage = type.size >= sizeof type && type.size <= size && type.type == 'ftyp' &&
                         type.brand == 'imps' && type.version == 1;
  if (!isStorage) return noStorageFile;
  for (std::int64_t at = type.size; at + std::int64_t{sizeof(IndexHead)} <= size;) {
    LongAtomHead head{};
    // An index without pieces is only 12 bytes long and may end the file, so a full LongAtomHead
    // cannot always be read.
    const bool isShort = size - at < std::int64_t{sizeof head};
    if (const OSErr error = read(at, &head, isShort ? sizeof(IndexHead) : sizeof head)) return error;
    const bool isLong = head.size == 1;
    const std::int64_t length = isLong ? +head.longSize : std::int64_t{head.size};
    // The smallest length allowed is that of the head itself, so each round moves forward and the
    // loop ends even on a damaged file.
    if (length < (isLong ? 16 : 8) || length > size - at || (isLong && isShort)) return noStorageFile;
    if (head.type == 'imps') {
      const std::int64_t headSize = isLong ? 20 : 12;
      Big<std::uint32_t> version;
      if (length < headSize) return noStorageFile;
      if (const OSErr error = read(at + headSize - 4, &version, sizeof version)) return error;
      if (version != 0) return noStorageFile;
      oldIndex_ = at;
      // Whatever a run that broke off left behind is written over.
      end_ = at + length;
      return readPieces(at + headSize, length - headSize, at);
    }
    at += length;
  }
  return noStorageFile;
}

OSErr StorageFile::readPieces(std::int64_t offset, std::int64_t size, std::int64_t dataEnd) {
  if (size % std::int64_t{sizeof(Piece)} != 0) return noStorageFile;
  pieces_.resize(static_cast<std::size_t>(size) / sizeof(Piece));
  if (pieces_.empty()) return noErr;
  if (const OSErr error = read(offset, pieces_.data(), pieces_.size() * sizeof(Piece))) return error;
  for (std::size_t i = 0; i < pieces_.size(); ++i) {
    Piece& piece = pieces_[i];
    // Cut to 32 bits before the order is checked, so that the check sees the same values as later
    // searches.
    piece.index = static_cast<std::int32_t>(+piece.index);
    const std::int64_t start = piece.offset, length = piece.size;
    // The sum of start and length could overflow for numbers from a damaged file; dataEnd - length
    // cannot, once length is known to lie between 0 and INT32_MAX.
    if (start < std::int64_t{sizeof(FileType)} || length < 0 || length > INT32_MAX ||
        start > dataEnd - length) {
      return noStorageFile;
    }
    if (i == 0) continue;
    const Piece& last = pieces_[i - 1];
    // Equal keys are refused too: placeOf searches by halves and needs a strictly rising order.
    if (std::pair(+last.time, +last.index) >= std::pair(+piece.time, +piece.index)) return noStorageFile;
  }
  return noErr;
}

// Gives the first piece that is not before this time and index. That may be a later piece or the
// end, so isAt has to confirm a match.
StorageFile::Pieces::const_iterator StorageFile::placeOf(std::int64_t time, std::int32_t index) const {
  return std::lower_bound(
      pieces_.begin(), pieces_.end(), std::pair(time, std::int64_t{index}),
      [](const Piece& piece, const auto& key) { return std::pair(+piece.time, +piece.index) < key; });
}
bool StorageFile::isAt(Pieces::const_iterator place, std::int64_t time, std::int32_t index) const {
  return place != pieces_.end() && place->time == time && place->index == index;
}

OSErr StorageFile::set(std::int64_t time, std::int32_t index, MRDataRef data) {
  const auto place = pieces_.begin() + (placeOf(time, index) - pieces_.begin());
  const bool isThere = isAt(place, time, index);
  if (!data) {
    if (isThere) pieces_.erase(place);
    return noErr;
  }
  const std::int64_t size = MRDataGetLength(data);
  // A piece is written over in place only if the new data is no longer. The room shrinks with it:
  // after 100 bytes are replaced by 60, a later 80 go to the end of the file.
  const bool fits = isThere && place->size >= size;
  // Room first: what is written must get into the index.
  if (!isThere && pieces_.size() == pieces_.capacity()) pieces_.reserve(2 * pieces_.size() + 1);
  // In a new file end_ is 20, so the area opens at 20 and its data starts at 36. A first piece of
  // 100 bytes moves end_ to 136.
  if (!fits && area_ == 0) {
    const AreaHead head;
    if (const OSErr error = write(end_, &head, sizeof head)) return error;
    area_ = end_;
    end_ += sizeof head;
  }
  const std::int64_t offset = fits ? +place->offset : end_;
  if (size > 0) {
    if (const OSErr error = write(offset, MRDataGetBytes(data), static_cast<std::size_t>(size))) return error;
  }
  if (!fits) end_ += size;
  const Piece piece{time, std::int64_t{index}, offset, size};
  // Searched again because reserve may have moved the pieces, which leaves the first iterator
  // invalid.
  const auto now = pieces_.begin() + (placeOf(time, index) - pieces_.begin());
  if (isThere) {
    *now = piece;
  } else {
    pieces_.insert(now, piece);
  }
  return noErr;
}

OSErr StorageFile::find(std::int64_t from, ICMMultiPassStorageStep step, std::int64_t* time) const {
  *time = -1;
  if (pieces_.empty()) return noErr;
  switch (step) {
    case firstTimeStamp:
      *time = pieces_.front().time;
      return noErr;
    case lastTimeStamp:
      *time = pieces_.back().time;
      return noErr;
    case previousTimeStamp: {
      // With the lowest index this finds the first piece at or after from, and the one before it
      // has the closest earlier time. With pieces at 10, 10 and 20, the time before 20 is 10.
      const auto place = placeOf(from, INT32_MIN);
      if (place != pieces_.begin()) *time = std::prev(place)->time;
      return noErr;
    }
    case nextTimeStamp: {
      // Searching from the next time skips all pieces at from itself. The largest time has no next
      // one, and adding 1 would overflow.
      const auto place = from == INT64_MAX ? pieces_.end() : placeOf(from + 1, INT32_MIN);
      if (place != pieces_.end()) *time = place->time;
      return noErr;
    }
  }
  return paramErr;
}

OSErr StorageFile::copy(std::int64_t time, std::int32_t index, MRDataRef* data) const {
  *data = nullptr;
  const auto place = placeOf(time, index);
  // A missing piece is no error: the caller gets noErr and NULL. An empty piece gives data of
  // length 0 instead.
  if (!isAt(place, time, index)) return noErr;
  const auto size = static_cast<MRIndex>(+place->size);
  Owned<MRMutableDataRef> made(MRDataCreateMutable(allocator_, size));
  if (!made) return memFullErr;
  MRDataSetLength(made, size);
  if (MRDataGetLength(made) != size) return memFullErr;
  if (size > 0) {
    const OSErr error = read(place->offset, MRDataGetMutableBytes(made), static_cast<std::size_t>(size));
    if (error != noErr) return error;
  }
  *data = made.give();
  return noErr;
}

OSErr StorageFile::closeArea() {
  if (area_ == 0) return noErr;
  const std::int64_t start = std::exchange(area_, 0), size = end_ - start;
  // For an area from 20 to 136 this writes 108 at offset 28, the size of 'impd' without the 8
  // bytes of 'wide'. Beyond INT32_MAX one long head replaces both, and its size counts all 16
  // bytes of head.
  if (size - 8 <= INT32_MAX) {
    const Big<std::uint32_t> stated = static_cast<std::uint32_t>(size - 8);
    return write(start + 8, &stated, sizeof stated);
  }
  const LongAtomHead head{{1u, 'impd'}, size};
  return write(start, &head, sizeof head);
}

OSErr StorageFile::writeIndex() {
  const std::size_t size = pieces_.size() * sizeof(Piece);
  const IndexHead head{{static_cast<std::uint32_t>(sizeof head + size), 'imps'}, 0u};
  const std::int64_t start = end_;
  OSErr error = write(start, &head, sizeof head);
  if (error == noErr && size > 0) error = write(start + std::int64_t{sizeof head}, pieces_.data(), size);
  if (error != noErr) return error;
  end_ = start + static_cast<std::int64_t>(sizeof head + size);
  // Cuts off what an earlier run may have left behind the new index. The flush comes before the
  // old index is marked, so that the file has a complete index at each moment.
  error = FSSetForkSize(fork_, fromStart, end_);
  if (error == noErr) error = FSFlushFork(fork_);
  // Until here the old index is the one that counts.
  const Big<OSType> unused = 'free';
  if (error == noErr && oldIndex_ != 0) error = write(oldIndex_ + 4, &unused, sizeof unused);
  oldIndex_ = start;
  return error;
}

MRStringRef StorageFile::copyDescription() const {
  const Owned<MRURLRef> url(MRURLCreateFromFSRef(nullptr, &file_));
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral(
          "deleteWhenDone: %s, fileRef: \"%@\", forkRefNum: %d, impdAtomOffset: %lld, impsAtomOffset: %lld, "
          "nextDataOffset: %lld, locationsArray: %d"),
      isKept_ ? "false" : "true", url.get(), int{fork_}, static_cast<long long>(area_),
      static_cast<long long>(oldIndex_), static_cast<long long>(end_), static_cast<int>(pieces_.size()));
}
