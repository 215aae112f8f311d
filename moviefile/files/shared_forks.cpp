// Reading and writing forks that are shared. Appended data waits in a buffer of the file.
#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "host/disk_size.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/write_buffer.h"

namespace {

// Hints for the host's caches.
constexpr std::uint16_t notCached = 0x20, furtherRequests = 0x08;

std::int64_t bufferEnd(const OpenFileRecord& record) REQUIRES(record.buffering) {
  return record.writeBufferOffset + std::int64_t{record.writeBufferFill};
}

// How much is written at once. It ends at a multiple of the buffer's size in the file: the host keeps files
// in pages, and writes that cut them take it half as long again.
std::uint32_t roomInBuffer(const OpenFileRecord& record) REQUIRES(record.buffering) {
  return record.writeBufferSize -
         static_cast<std::uint32_t>(record.writeBufferOffset % record.writeBufferSize);
}

// Whether a read goes as far as what waits. Behind it the fork has no data, only room.
bool reachesBuffer(const OpenFileRecord& record, std::int64_t offset, Size count) REQUIRES(record.buffering) {
  return record.writeBufferFill > 0 && offset + count > record.writeBufferOffset;
}

bool makeBuffer(OpenFileRecord& record) REQUIRES(record.buffering) {
  for (std::uint32_t size : {131072u, 65536u, 32768u}) {
    record.writeBuffer = QRMemNewHandle(static_cast<Size>(size));
    record.writeBufferSize = size;
    if (record.writeBuffer) return true;
  }
  return false;
}

// Where there is no room left, what was kept behind the data goes back first.
OSErr writeAt(std::int16_t reference, std::uint16_t mode, std::int64_t offset, Size count,
              const void* bytes) {
  const auto write = [&] { return FSWriteFork(reference, mode, offset, count, bytes, nullptr); };
  const OSErr error = write();
  return error == dskFulErr && FSSetForkSize(reference, fromEnd, 0) == noErr ? write() : error;
}

// All or nothing: half a sample would take the room that the movie needs.
OSErr writeAtEnd(std::int16_t reference, const char* bytes, Size count, Size* written) {
  Size done = 0;
  const OSErr error = FSWriteFork(reference, fromEnd | notCached, 0, count, bytes, &done);
  if (error == noErr) {
    *written += done;
  } else if (done > 0) {
    FSSetForkSize(reference, fromEnd, -std::int64_t{done});
  }
  return error;
}

constexpr std::int64_t roomStep = 0x20000;  // in which the disk is asked for room

// What is kept behind the data for saving: a movie atom grows with each sample, and may be written into the file of
// resources too. Besides, some disks write no byte in its old place, and give room back only in steps, and late. The rest
// is for what comes after a refusal, such as the film's chapters.
std::int64_t roomForSaving(const OpenFileRecord& record, std::int64_t end) REQUIRES(record.appending) {
  constexpr std::int64_t forSample = 96;
  const bool wasRefused = record.refusedAt > 0 && end < record.refusedAt + roomStep;
  return (wasRefused ? 2 : 4) * roomStep + 2 * record.movieSize + record.appendCount * forSample;
}

// Sees to it that the disk has room for more data, and behind that for saving: who records until the disk is full saves
// the film then. Without an error the data can wait in memory. After dskFulErr it has no place, after any other it may
// still have one.
OSErr keepRoom(std::int16_t reference, OpenFileRecord& record, std::int64_t end, Size count)
    REQUIRES(record.appending, record.buffering) {
  const std::int64_t forSaving = roomForSaving(record, end), last = end + count + forSaving;
  const bool isFirst = !record.writeBuffer, wasSeen = last <= record.roomSeen;
  // Who opens the file for each sample would make that room and give it back each time. Only a disk that is nearly full is
  // worth that: some lose room with each sample, so what was seen there is soon gone.
  constexpr std::int64_t plenty = 0x400000;
  if (isFirst && wasSeen && roomForFork(reference) >= count + forSaving + plenty) return noErr;
  record.keepsRoom = true;
  const std::int64_t needed = last + roomStep - last % roomStep - end;
  OSErr error = FSReserveForkRoom(reference, end, needed);
  // A disk that reserves none can at least say how much it has.
  const bool isThere =
      error == noErr || (error != dskFulErr && (wasSeen || roomForFork(reference) >= needed + roomStep));
  if (isThere) {
    if (!wasSeen) record.roomSeen = end + needed;
    return error;
  }
  record.roomSeen = 0;
  record.refusedAt = end;
  error = flushWriteBuffer(record);
  if (error != noErr) return error;
  // The movie comes behind the data. The rest goes back, for all else that saving writes.
  FSSetForkSize(reference, fromEnd, 0);
  dropError("what is left there has to do", FSReserveForkRoom(reference, end, (forSaving - roomStep) / 2));
  return dskFulErr;
}

// Puts bytes into the buffer and writes it out whenever it is full. What the disk refuses stays there.
OSErr appendToBuffer(OpenFileRecord& record, const char* bytes, Size count, Size* written)
    REQUIRES(record.buffering) {
  while (count > 0) {
    if (record.writeBufferFill == roomInBuffer(record)) {
      if (const OSErr error = flushWriteBuffer(record)) return error;
    }
    const Size part = std::min(count, static_cast<Size>(roomInBuffer(record) - record.writeBufferFill));
    std::memcpy(*record.writeBuffer + record.writeBufferFill, bytes, static_cast<std::size_t>(part));
    record.writeBufferFill += static_cast<std::uint32_t>(part);
    *written += part;
    bytes += part;
    count -= part;
  }
  return noErr;
}

// Reads what lies wholly in the buffer. What lies there in part is in the file afterwards.
OSErr readBuffered(std::int16_t reference, std::int64_t offset, Size count, void* bytes, bool* isDone) {
  const Kept<OpenFileRecord> open = keepOpenFile(reference);
  if (!open) return noErr;
  OpenFileRecord& record = *open.get();
  const Lock lock(record.buffering);
  if (!reachesBuffer(record, offset, count)) return noErr;
  *isDone = offset >= record.writeBufferOffset && offset + count <= bufferEnd(record);
  if (!*isDone) return flushWriteBuffer(record);
  std::memcpy(bytes, *record.writeBuffer + (offset - record.writeBufferOffset),
              static_cast<std::size_t>(count));
  return noErr;
}

OSErr flushBufferOf(const Kept<OpenFileRecord>& open) {
  if (!open) return noErr;
  OpenFileRecord& record = *open.get();
  const Lock lock(record.buffering);
  return flushWriteBuffer(record);
}

// Behind what waits, too.
OSErr findEnd(const Kept<OpenFileRecord>& open, std::int16_t reference, std::int64_t* end) {
  if (open) {
    OpenFileRecord& record = *open.get();
    const Lock lock(record.buffering);
    if (record.writeBufferFill > 0) {
      *end = bufferEnd(record);
      return noErr;
    }
  }
  return FSGetForkSize(reference, end);
}

// A film in fragments has the rest of its movie in them.
std::int64_t sizeOfMovie(const FileLayout& layout) {
  std::int64_t size = 0;
  for (const FileAtom& atom : layout.atoms) {
    if (atom.type == 'moov' || atom.type == 'moof') size += atom.size;
  }
  return size;
}

OSErr start(ForkRequest* request, OSErr (*begin)(ForkRequest*), std::int16_t reference, std::uint16_t mode,
            std::int64_t offset, void* buffer, Size count) {
  request->reference = reference;
  request->mode = mode;
  request->offset = offset;
  request->buffer = buffer;
  request->count = count;
  return begin(request);
}

}  // namespace

OSErr flushWriteBuffer(OpenFileRecord& record) {
  if (!record.writeBuffer || record.writeBufferFill == 0) return noErr;
  const OSErr error = writeAt(record.dataWrite.reference, fromStart | notCached, record.writeBufferOffset,
                              static_cast<Size>(record.writeBufferFill), *record.writeBuffer);
  if (error != noErr) return error;
  record.writeBufferOffset = bufferEnd(record);
  record.writeBufferFill = 0;
  return noErr;
}

OSErr dropWriteBuffer(OpenFileRecord& record) {
  const OSErr error = flushWriteBuffer(record);
  const OwnedHandle buffer(std::exchange(record.writeBuffer, nullptr));
  record.writeBufferFill = 0;
  // Gives back the rest of the room, and no byte that others may just write at the end. Some disks take milliseconds
  // for that, so it waits until nobody appends any more.
  if (std::exchange(record.keepsRoom, false) && record.dataWrite.reference)
    FSSetForkSize(record.dataWrite.reference, fromEnd, 0);
  return error;
}

OSErr DKRead64WithFlags_priv(std::int16_t reference, Size* count, void* buffer, std::int64_t offset,
                             ForkRequest* request, std::uint32_t flags) {
  if (!count) return paramErr;
  const auto mode = static_cast<std::uint16_t>(fromStart | (flags & 0x1 ? 0 : notCached) |
                                               (flags & 0x2 ? furtherRequests : 0));
  bool isDone = false;
  if (const OSErr error = readBuffered(reference, offset, *count, buffer, &isDone)) return error;
  if (!isDone) {
    if (request) return start(request, PBReadForkAsync, reference, mode, offset, buffer, *count);
    return FSReadFork(reference, mode, offset, *count, buffer, count);
  }
  if (!request) return noErr;
  request->result = noErr;
  request->actual = *count;
  if (request->completion) request->completion(request);
  return noErr;
}
OSErr DKRead64_priv(std::int16_t reference, Size* count, void* buffer, std::int64_t offset,
                    ForkRequest* request) {
  return DKRead64WithFlags_priv(reference, count, buffer, offset, request, 0);
}
OSErr DKReadWithFlags_priv(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset,
                           ForkRequest* request, std::uint32_t flags) {
  return DKRead64WithFlags_priv(reference, count, buffer, offset, request, flags);
}
OSErr DKRead_priv(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset,
                  ForkRequest* request) {
  return DKRead64_priv(reference, count, buffer, offset, request);
}

OSErr DKWrite64_priv(std::int16_t reference, Size count, const void* buffer, std::int64_t offset,
                     ForkRequest* request) {
  const Kept<OpenFileRecord> open = keepOpenFile(reference);
  if (!request) {
    const HeldEnd held(open);
    const OSErr error = flushBufferOf(open);
    return error != noErr ? error : writeAt(reference, fromStart, offset, count, buffer);
  }
  // The completion may use any file, so it runs without a lock.
  if (const OSErr error = flushBufferOf(open)) return error;
  return start(request, PBWriteForkAsync, reference, fromStart, offset, const_cast<void*>(buffer), count);
}
OSErr DKWrite_priv(std::int16_t reference, Size count, const void* buffer, std::uint32_t offset,
                   ForkRequest* request) {
  return DKWrite64_priv(reference, count, buffer, offset, request);
}

OSErr DKAppend64_priv(std::int16_t reference, Size* count, const void* buffer, std::int64_t* offset) {
  if (!count) return paramErr;
  const Size wanted = std::exchange(*count, 0);
  const auto bytes = static_cast<const char*>(buffer);
  const Kept<OpenFileRecord> open = keepOpenFile(reference);
  if (!open) return movieFileNotOpen;
  const HeldEnd held(open);
  OpenFileRecord& record = *open.get();
  record.appending.isHeld();
  std::int64_t end = 0;
  OSErr error = findEnd(open, reference, &end);
  if (error != noErr) return error;
  if (!record.mdatStarted) {
    ForkStorage storage(reference);
    FileLayout layout;
    error = repairEnd(storage, &layout);
    if (error == noErr) error = findEnd(open, reference, &end);
    if (error != noErr) return error;
    const std::int64_t before = std::exchange(record.movieSize, sizeOfMovie(layout));
    if (record.movieSize != before) record.appendCount = 0;  // it was saved
  }
  Size ignored = 0;
  if (end == 0) {
    error = writeAtEnd(reference, reinterpret_cast<const char*>(&movieFileStart), sizeof movieFileStart,
                       &ignored);
    if (error != noErr) return error;
    end = sizeof movieFileStart;
    record.mdatStarted = true;
  }
  const Lock lock(record.buffering);
  ++record.appendCount;
  error = keepRoom(reference, record, end, wanted + Size{sizeof mediaDataStart});
  if (error == dskFulErr) return error;
  const bool canWait =
      error == noErr && !record.writeBehindDisabled && (record.writeBuffer || makeBuffer(record));
  if (canWait) {
    if (record.writeBufferFill == 0) record.writeBufferOffset = end;
  } else if (record.writeBuffer) {
    error = flushWriteBuffer(record);
    if (error != noErr) return error;
    dropError("nothing is in it", dropWriteBuffer(record));
  }
  const auto append = [&](const char* from, Size size, Size* written) {
    record.buffering.isHeld();
    return canWait ? appendToBuffer(record, from, size, written) : writeAtEnd(reference, from, size, written);
  };
  if (!record.mdatStarted) {
    error = append(reinterpret_cast<const char*>(&mediaDataStart), sizeof mediaDataStart, &ignored);
    if (error != noErr) return error;
    record.mdatStarted = true;
    end += sizeof mediaDataStart;
  }
  if (offset) *offset = end;
  return append(bytes, wanted, count);
}
OSErr DKAppend_priv(std::int16_t reference, Size* count, const void* buffer, std::uint32_t* offset) {
  constexpr std::int64_t lastPlace = std::numeric_limits<std::uint32_t>::max() - sizeof mediaDataStart;
  const HeldEnd held(keepOpenFile(reference));  // nobody else appends in between
  std::int64_t end = 0, place = 0;
  if (count && DKGetEOF64_priv(reference, &end) == noErr && end > lastPlace) {
    *count = 0;
    return needs64BitPlace;
  }
  const OSErr error = DKAppend64_priv(reference, count, buffer, &place);
  if (error != noErr) return error;
  if (offset) *offset = static_cast<std::uint32_t>(place);
  return noErr;
}

OSErr DKBeginNewMediaData_priv(std::int16_t reference) {
  const Kept<OpenFileRecord> open = keepOpenFile(reference);
  if (!open) return movieFileNotOpen;
  const HeldEnd held(open);
  OpenFileRecord& record = *open.get();
  record.appending.isHeld();
  record.mdatStarted = false;
  return noErr;
}

OSErr DKGetEOF64_priv(std::int16_t reference, std::int64_t* size) {
  return findEnd(keepOpenFile(reference), reference, size);
}
OSErr DKGetEOF_priv(std::int16_t reference, std::uint32_t* size) {
  std::int64_t whole = 0;
  const OSErr error = DKGetEOF64_priv(reference, &whole);
  if (error != noErr) return error;
  if (whole > std::numeric_limits<std::uint32_t>::max()) return needs64BitPlace;
  *size = static_cast<std::uint32_t>(whole);
  return noErr;
}

OSErr DKFlush_priv(std::int16_t reference) {
  if (const OSErr error = flushBufferOf(keepOpenFile(reference))) return error;
  {
    const OpenFiles files;
    const OpenFileRecord* const record = files.find(reference);
    // Who writes knows what the disk refused before.
    if (record && reference == record->dataRead.reference && record->dataWrite.reference)
      reference = record->dataWrite.reference;
  }
  return FSFlushFork(reference);
}
