/*
 * Writes a movie file part by part, keeping room for an atom in front of data whose length is not
 * known yet. create() comes first and leaves the file open; beginPart() puts placeholder heads at
 * the end, the data is appended, and endPart() replaces the placeholders with the atom and the
 * final heads. The start and size of the room are kept between the two. The length of the data is
 * taken from the end of the file, so nothing else may be appended meanwhile.
 */
#include "moviefile/flattening/fragment_file.h"

#include <algorithm>

#include "foundation/data_handlers.h"
#include "host/drop_error.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/errors.h"
#include "kinemo/movie_files.h"
#include "moviefile/atoms/reading.h"

namespace {

constexpr OSErr atomTooLarge = -333;
constexpr std::int64_t atomHeadSize = sizeof(AtomHead);

// Two atoms without contents, or one with a long size.
struct Heads {
  AtomHead first, second;
};
struct LongHead {
  AtomHead head;
  Big<std::int64_t> size;
};

template <typename Record>
void append(std::vector<char>& bytes, const Record& record) {
  const auto* const from = reinterpret_cast<const char*>(&record);
  bytes.insert(bytes.end(), from, from + sizeof record);
}

}  // namespace

// Works out the heads so that the data need not move. With a rest of 20 and data of 100, a free
// atom of 20 fills the room and the data atom has 108. With a rest of 3 the data atom begins right
// behind the other and has 100 + 16 + 3 = 119.
PartHeads makePartHeads(std::int64_t rest, std::int64_t dataSize, bool allowsFreeAtoms) {
  PartHeads heads;
  // A rest of 1 to 7 bytes cannot hold the head of a free atom.
  const bool isFree = allowsFreeAtoms && (rest == 0 || rest >= atomHeadSize);
  if (isFree && rest > 0) append(heads.behindAtom, AtomHead{static_cast<std::uint32_t>(rest), 'free'});
  // The data atom begins behind its room, or where the other atom ends.
  std::vector<char>& bytes = isFree ? heads.behindRoom : heads.behindAtom;
  const std::int64_t size = isFree ? dataSize + atomHeadSize : dataSize + 2 * atomHeadSize + rest;
  if (size > UINT32_MAX) {
    // A size of 1 says that the real one follows in 64 bits. This head takes the 16 bytes of the
    // two short ones; where the size counted only the second of them, 8 are added.
    append(bytes, LongHead{{1, 'mdat'}, isFree ? size + atomHeadSize : size});
  } else if (isFree) {
    append(bytes, Heads{{8, 'free'}, {static_cast<std::uint32_t>(size), 'mdat'}});
  } else {
    append(bytes, Heads{{static_cast<std::uint32_t>(size), 'mdat'}, {8, 'free'}});
  }
  return heads;
}

FragmentFile::~FragmentFile() { dropError("whoever has made the film closes it himself", close()); }

OSErr FragmentFile::create(OSType creator, OSType fileType) {
  OSErr error = OpenADataHandler_priv(dataRef_, dataRefType_, nullptr, 0, nullptr,
                                      dataRefCanRead | dataRefCanWrite, handler_.out());
  if (error != noErr) return error;
  constexpr std::uint32_t creationFlags = 3;
  ComponentResult made = DataHCreateFileWithFlags(handler_, creator, true, creationFlags);
  // Handlers that do not know the call with flags get the plain one.
  if (notImplemented(made)) made = DataHCreateFile(handler_, creator, true);
  if (made != noErr) return static_cast<OSErr>(made);
  if (fileType) DataHSetHaldenOSFileType(handler_, fileType);
  return open();
}

OSErr FragmentFile::open() {
  const auto error = static_cast<OSErr>(DataHOpenForWrite(handler_));
  isOpen_ = error == noErr;
  return error;
}

OSErr FragmentFile::close() {
  if (!isOpen_) return noErr;
  // Cleared first, so that closing again, as the destructor does, has no effect even after a
  // failure. The file is closed even if flushing fails, and the earlier error is the one reported.
  isOpen_ = false;
  HandlerStorage storage(handler_);
  const OSErr error = storage.flush();
  const auto closed = static_cast<OSErr>(DataHCloseForWrite(handler_));
  return error == noErr ? closed : error;
}

OSErr FragmentFile::getEnd(std::int64_t* end) { return HandlerStorage(handler_).getSize(end); }

OSErr FragmentFile::add(Handle atoms) {
  std::int64_t end = 0;
  const OSErr error = getEnd(&end);
  const HandleLock lock(atoms);
  return error == noErr ? HandlerStorage(handler_).write(end, *atoms, QRMemGetHandleSize(atoms)) : error;
}

// For an atom of 1000 bytes at 5000, the room ends at 6008 and the data begins at 6024. The 8
// bytes more let a free atom fit behind an atom of the size announced.
OSErr FragmentFile::beginPart(std::int64_t atomSize, std::int64_t* dataPlace) {
  if (atomSize < atomHeadSize) return noAtom;
  if (atomSize > UINT32_MAX - atomHeadSize) return atomTooLarge;
  HandlerStorage storage(handler_);
  OSErr error = getEnd(&partStart_);
  roomSize_ = atomSize + atomHeadSize;
  const std::int64_t roomEnd = partStart_ + roomSize_;
  const Heads room{{8, 'free'}, {static_cast<std::uint32_t>(atomSize), 'free'}};
  // A data atom of size 0 reaches to the end of the file, so it takes in whatever is appended.
  constexpr Heads data{{8, 'free'}, {0, 'mdat'}};
  if (error == noErr) error = storage.setSize(roomEnd);
  if (error == noErr) error = storage.write(roomEnd, &data, sizeof data);
  // Written last: these heads lead a reader on to the data head, which is there by then.
  if (error == noErr) error = storage.write(partStart_, &room, sizeof room);
  *dataPlace = roomEnd + std::int64_t{sizeof data};
  return error;
}

OSErr FragmentFile::copyData(ComponentInstance source, std::int64_t offset, std::int64_t size,
                             std::int64_t place) {
  constexpr std::int64_t bufferSize = 0x20000;
  buffer_.resize(bufferSize);
  HandlerStorage from(source), to(handler_);
  for (std::int64_t done = 0; done < size;) {
    // 300000 bytes go in parts of 131072, 131072 and 37856. An error leaves the parts already
    // copied.
    const auto part = static_cast<Size>(std::min(size - done, bufferSize));
    OSErr error = from.read(offset + done, buffer_.data(), part);
    if (error == noErr) error = to.write(place + done, buffer_.data(), part);
    if (error != noErr) return error;
    done += part;
  }
  return noErr;
}

// Whoever reads the file meanwhile finds whole atoms at any time.
OSErr FragmentFile::endPart(Handle atom, bool allowsFreeAtoms) {
  const std::int64_t size = atom ? QRMemGetHandleSize(atom) : 0;
  if (size < atomHeadSize) return noAtom;
  // The atom may have outgrown its announced size by up to 8 bytes. Beyond that it would run into
  // what follows the room.
  if (size > roomSize_) return atomTooLarge;
  std::int64_t end = 0;
  OSErr error = getEnd(&end);
  if (error != noErr) return error;
  const std::int64_t roomEnd = partStart_ + roomSize_;
  const PartHeads heads =
      makePartHeads(roomSize_ - size, end - roomEnd - std::int64_t{sizeof(Heads)}, allowsFreeAtoms);
  HandlerStorage storage(handler_);
  if (!heads.behindRoom.empty()) {
    error = storage.write(roomEnd, heads.behindRoom.data(), static_cast<Size>(heads.behindRoom.size()));
  }
  std::vector<char> bytes(*atom, *atom + size);
  // These may reach past the room, over the placeholder heads, but not into the data: at most 16
  // bytes follow the atom when there is no rest.
  bytes.insert(bytes.end(), heads.behindAtom.begin(), heads.behindAtom.end());
  // The head of the atom comes last: until then nobody takes its contents for more than unknown atoms.
  if (error == noErr) {
    error = storage.write(partStart_ + atomHeadSize, bytes.data() + atomHeadSize,
                          static_cast<Size>(bytes.size()) - Size{atomHeadSize});
  }
  return error == noErr ? storage.write(partStart_, bytes.data(), Size{atomHeadSize}) : error;
}
