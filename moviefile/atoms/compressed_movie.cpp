// A movie atom that is stored compressed:
//
//   moov
//     cmov
//       dcom  who can decompress it
//       cmvd  the size of the movie atom, then the compressed movie atom
#include "moviefile/atoms/compressed_movie.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <string_view>

#include "foundation/data_handlers.h"
#include "host/components.h"
#include "host/memory.h"
#include "kinemo/calls/data_codec.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/files/storage.h"
#include "moviefile/movie_reader.h"

namespace {

constexpr OSType usualCompressor = 'zlib';

struct CompressedMovie {
  AtomHead movie, compressed, compressorHead;
  Big<OSType> compressor;
  AtomHead dataHead;
  Big<std::uint32_t> size;
};
static_assert(sizeof(CompressedMovie) == 40);

OSErr readCompression(PublicMovieReadState* state, Word refCon) {
  Big<OSType> compressor;
  const OSErr error = readRecord(state, &compressor);
  if (error == noErr) refCon.to<MovieReading*>()->compressor = compressor;
  return error;
}

// Where and how large the samples are, and how long they last: of plain sound, and of a film in which nothing moves, that is
// the same number again and again.
std::int64_t sizeOfTables(std::string_view atoms, std::size_t level = 0) {
  constexpr OSType path[] = {'moov', 'trak', 'mdia', 'minf', 'stbl'};
  std::int64_t all = 0;
  for (AtomHead head; atoms.size() >= sizeof head;) {
    std::memcpy(&head, atoms.data(), sizeof head);
    const std::size_t size = std::min<std::size_t>(head.size, atoms.size());
    if (size < sizeof head) break;
    if (level == std::size(path)) {
      all += head.type == 'stsd' ? 0 : static_cast<std::int64_t>(size);
    } else if (head.type == path[level]) {
      all += sizeOfTables(atoms.substr(sizeof head, size - sizeof head), level + 1);
    }
    atoms.remove_prefix(size);
  }
  return all;
}

// A thousand times as much can come out as went in, but only when it says the same again and again. A few kB would keep
// programs busy for minutes.
std::int64_t usualMost(Size compressed) {
  constexpr std::int64_t always = 1 << 19, each = 16;
  return always + each * compressed;
}
constexpr std::int64_t mostInTables = 16 << 20;  // a day of sound has fewer packets

bool isUsual(Handle movie, std::int64_t most) {
  const std::int64_t size = QRMemGetHandleSize(movie);
  return size <= most || (size <= most + mostInTables &&
                          size - sizeOfTables({*movie, static_cast<std::size_t>(size)}) <= most);
}

// A film of thousands of clips has as many tracks that are alike. But it is large itself.
std::int64_t sizeOfFile(const PublicMovieReadState& state) {
  Component component = nullptr;
  OwnedInstance handler;
  std::int64_t size = 0;
  const bool isOpen =
      state.parentDataRef &&
      chooseDataHandler(state.parentDataRef, state.parentDataRefType, dataRefCanRead, &component) == noErr &&
      OpenAComponent(component, handler.out()) == noErr &&
      DataHSetDataRef(handler, state.parentDataRef) == noErr && DataHOpenForRead(handler) == noErr;
  return isOpen && HandlerStorage(handler).getSize(&size) == noErr ? size : 0;
}

OSErr decompress(const PublicMovieReadState& state, OSType compressor, Handle data, OwnedHandle* movie) {
  Big<std::uint32_t> size;
  const Size dataSize = QRMemGetHandleSize(data) - Size{sizeof size};
  if (dataSize < 0) return badMovieAtom;
  std::memcpy(&size, *data, sizeof size);
  constexpr std::uint32_t largest = 255 << 20;  // many times the largest movie atom that is any use
  const std::int64_t most = usualMost(dataSize);
  if (size > largest || (size > most + mostInTables && size > most + sizeOfFile(state))) return badMovieAtom;
  OwnedInstance decompressor;
  OSErr error = OpenADefaultComponent('ddec', compressor, decompressor.out());
  if (error != noErr) return error;
  // Cleared, since there may be less than was said.
  movie->reset(QRMemNewHandleClear(static_cast<Size>(size), &error));
  if (error != noErr) return error;
  const HandleLock lockData(data), lockMovie(*movie);
  error = static_cast<OSErr>(
      DataCodecDecompress(decompressor, *data + sizeof size, dataSize, *Handle{*movie}, std::uint32_t{size}));
  if (error == noErr && !isUsual(*movie, most) && !isUsual(*movie, most + sizeOfFile(state)))
    return badMovieAtom;
  return error;
}

OSErr readCompressedMovie(PublicMovieReadState* state, Word refCon) {
  const auto reading = refCon.to<MovieReading*>();
  if (reading->compressor == 0) return badMovieAtom;
  Handle read = nullptr;
  OSErr error = GetHandleAtom_priv(state, &read);
  if (error != noErr || !read) return error;
  OwnedHandle data(read), movie;
  error = decompress(*state, reading->compressor, data, &movie);
  data.reset();
  if (error != noErr) return error;

  PublicMovieReadState inner = *state;
  inner.buffer = movie;
  inner.offset = inner.base = inner.allocated = 0;
  inner.dataEnd = static_cast<std::uint32_t>(QRMemGetHandleSize(movie));
  inner.headerVersion = inner.partialRead = inner.fileReference = 0;
  inner.resource = nullptr;
  inner.startPosition = 0;
  inner.fillProc = getNoDataMH;
  inner.isDecompressed = true;
  error = GetPublicMovie_priv(&inner, reading->movie);
  reading->nextTrackID = static_cast<std::int16_t>((*reading->movie)->nextTrackID);
  // What the inner movie atom leads to counts for the outer one.
  state->openedMovie = inner.openedMovie;
  reading->hasAlias |= inner.aliasMovie;
  reading->openedReference |= inner.redirected;
  return error;
}

}  // namespace

OSErr GetCompressedMovieAtom(PublicMovieReadState* state, Word refCon) {
  auto& reading = *refCon.to<MovieReading*>();
  reading.hasCompressed = true;
  // One inside the other could go on for ever.
  if (reading.hasHeader || reading.hasAlias || state->isDecompressed) return badMovieAtom;
  AtomListEntry parts[] = {
      {'cmvd', atomIsSingle | atomIsRequired, readCompressedMovie, refCon},
      {'dcom', atomIsSingle | atomIsRequired, readCompression, refCon},
  };
  return GetAtomList_priv(state, 2, parts);
}

OSErr compressMovieResource(Handle movie) {
  const Size size = QRMemGetHandleSize(movie);
  OwnedInstance compressor;
  OSErr error = OpenADefaultComponent('dcom', usualCompressor, compressor.out());
  std::uint32_t most = 0;
  if (error == noErr) error = static_cast<OSErr>(DataCodecGetCompressBufferSize(compressor, size, &most));
  if (error != noErr) return error;
  constexpr Size headSize = sizeof(CompressedMovie);
  const OwnedHandle compressed(QRMemNewHandle(headSize + static_cast<Size>(most), &error));
  if (error != noErr) return error;
  std::uint32_t dataSize = 0, slop = 0;
  {
    const HandleLock lock(movie);
    error = static_cast<OSErr>(
        DataCodecCompress(compressor, *movie, size, *Handle{compressed} + headSize, most, &dataSize, &slop));
  }
  if (error != noErr) return error;
  if (dataSize > most) return paramErr;
  if (!isUsual(movie, usualMost(static_cast<Size>(dataSize)))) return noErr;  // no reader would believe it
  constexpr std::uint32_t atomHead = sizeof(AtomHead);
  const std::uint32_t all = dataSize + std::uint32_t{sizeof(CompressedMovie)};
  const CompressedMovie head{{all, 'moov'},
                             {all - atomHead, 'cmov'},
                             {atomHead + std::uint32_t{sizeof(OSType)}, 'dcom'},
                             usualCompressor,
                             {dataSize + atomHead + std::uint32_t{sizeof(Big<std::uint32_t>)}, 'cmvd'},
                             static_cast<std::uint32_t>(size)};
  std::memcpy(*Handle{compressed}, &head, sizeof head);
  return QRMemPtrToXHand(*Handle{compressed}, movie, static_cast<Size>(all));
}
