// Compresses data with zlib: one component for each direction, between whole blocks of memory.
#include <zlib.h>

#include "host/components.h"
#include "kinemo/calls/data_codec.h"
#include "shared/whole_call.h"

namespace {

constexpr OSErr damagedData = -2002;  // what readers of stored movies answer too

OSErr errorOf(int result) {
  switch (result) {
    case Z_OK:
      return noErr;
    case Z_MEM_ERROR:
      return memFullErr;
    case Z_DATA_ERROR:
      return damagedData;
    default:
      return paramErr;
  }
}

OSErr decompress(Word, const Bytef* data, std::uint32_t size, Bytef* destination, std::uint32_t room) {
  uLongf written = room;
  // Data that ends early is as damaged as data that goes on past the room.
  const int result = uncompress(destination, &written, data, size);
  return errorOf(result == Z_BUF_ERROR ? Z_DATA_ERROR : result);
}

OSErr getRoomNeeded(Word, std::uint32_t size, std::uint32_t* room) {
  const uLong needed = compressBound(size);
  if (needed > UINT32_MAX) return paramErr;
  *room = static_cast<std::uint32_t>(needed);
  return noErr;
}

// `slop` is what decompressing takes beyond the size of the data, which is nothing.
OSErr compress(Word, const Bytef* data, std::uint32_t size, Bytef* destination, std::uint32_t room,
               std::uint32_t* written, std::uint32_t* slop) {
  if (!written) return paramErr;
  uLongf count = room;
  const int result = compress2(destination, &count, data, size, Z_BEST_COMPRESSION);
  *written = result == Z_OK ? static_cast<std::uint32_t>(count) : 0;
  if (slop) *slop = 0;
  return errorOf(result);
}

constexpr ComponentOperation decompressing[] = {{DataCodecDecompressSelector, receiveCall<decompress>}};
constexpr ComponentOperation compressing[] = {
    {DataCodecGetCompressBufferSizeSelector, receiveWhole<getRoomNeeded>},
    {DataCodecCompressSelector, receiveCall<compress>},
};

const ComponentRegistration registrations[] = {
    {{'ddec', 'zlib', 'vlmr', componentIsThreadSafe}, 1, "Zlib decompressor", decompressing},
    {{'dcom', 'zlib', 'vlmr', componentIsThreadSafe}, 1, "Zlib compressor", compressing},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
