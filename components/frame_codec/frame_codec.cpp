// A codec for films, with frames that build on others: 'kfrm' (format.md).
#include <algorithm>
#include <string>

#include "codec.h"
#include "coding.h"
#include "kinemo/own_plug_ins/codec_abilities.h"
#include "shared/big_endian.h"

namespace {

// Registers a compressor and a decompressor for one codec type and describes the codec to callers.
// haldenComponents hands out both registrations from one Codec object, and the decompressor's
// carries the resource that abilities builds. describeCodec depends on none of that and fills in
// the caller's record from constants.
constexpr std::string_view name = "Kinemo Film";

// For the search for a chain of codecs: 32 bits come out where they are, and others move and convert them.
std::string abilities() {
  constexpr std::uint32_t drawsInPlace = 1;
  const std::string one = atom(wayFrom, words({codecType, 32})) + atom(wayTo, words({32})) +
                          atom(wayMatrices, words({drawsInPlace}));
  return atom(listOfWays, atom(codecWay, one)) + words({8, 0});
}

struct Codec {
  // Members are initialised in the order of their declaration: resources is made from this string
  // and all from resources, so the three must stay in this order.
  const std::string reads = abilities();
  const ComponentResource resources[1] = {{codecWays, 1, reads}};
  static constexpr std::uint32_t flags = componentIsThreadSafe | compressesTemporally;
  const ComponentRegistration all[2] = {
      {{'imdc', codecType, 'vlmr', flags, 0}, 1, name, decompressorOperations(), resources},
      {{'imco', codecType, 'vlmr', flags, 0}, 1, name, compressorOperations(), {}}};
};

}  // namespace

OSErr describeCodec(Word, CodecInfo* info) {
  constexpr std::uint32_t has32Bits = 0x20;
  *info = {};
  // The length comes first, 11 for this name, and the characters follow it.
  info->typeName[0] = static_cast<std::uint8_t>(name.size());
  std::copy(name.begin(), name.end(), info->typeName + 1);
  info->version = 1;
  info->vendor = 'vlmr';
  info->decompressFlags = info->compressFlags = compressesTemporally;
  info->formatFlags = has32Bits;
  info->compressionAccuracy = info->decompressionAccuracy = 200;
  info->compressionSpeed = info->decompressionSpeed = 100;
  info->compressionLevel = 150;
  info->minimumHeight = 1;
  return noErr;
}

const ComponentRegistration* haldenComponents(std::size_t* count) {
  // It is never deleted, so the pointer handed out holds until the process ends, even while other
  // static objects are being destroyed.
  static const Codec& codec = *new Codec;
  *count = std::size(codec.all);
  return codec.all;
}
