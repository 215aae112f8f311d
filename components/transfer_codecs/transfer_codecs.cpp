// Decompressors for uncompressed images, which lead a chain of codecs from one pixel format to another, one
// for the marked tiles of such images, and a compressor for 'raw '.
#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "codecs.h"
#include "host/components.h"
#include "host/grevel/transfer.h"
#include "host/pixel_formats.h"
#include "image.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/codec_abilities.h"
#include "kinemo/own_plug_ins/tile_images.h"
#include "kinemo/pixel_formats.h"
#include "shared/big_endian.h"
#include "shared/whole_call.h"

namespace {

// What the search for a chain of codecs reads.
std::string abilitiesOf(OSType type, const std::string& formats) {
  constexpr std::uint32_t everyMatrix = 0x3FFFFF, everyShape = 4, always = 2, yes = 1;
  const std::string modes = words({copyMode, blendMode, transparentMode, ditherMode, 0x100, 0x101, 0x102});
  return atom(
             listOfWays,
             atom(codecWay, atom(wayFrom, words({type, 0})) + atom(wayTo, formats) +
                                atom(wayMatrices, words({everyMatrix})) + atom(wayClip, words({everyShape})) +
                                atom(wayExtracts, words({yes})) + atom(wayMasks, words({always})) +
                                atom(wayModes, modes) + atom(wayTakesAnyBit, words({yes})))) +
         words({8, 0});
}

OSErr getInfo(Word, CodecInfo* info) {
  constexpr std::string_view name = "Uncompressed";
  constexpr std::uint32_t lossless = 0x400;
  *info = {};
  info->typeName[0] = static_cast<std::uint8_t>(name.size());
  std::copy(name.begin(), name.end(), info->typeName + 1);
  info->version = 1;
  info->vendor = 'vlmr';
  info->decompressFlags = info->compressFlags = lossless;
  info->formatFlags = 0x7FF;  // all depths
  info->compressionAccuracy = info->decompressionAccuracy = 255;
  info->compressionSpeed = info->decompressionSpeed = 100;
  info->minimumHeight = 1;
  return noErr;
}

// Whether something is lost where 32 bits lie between the two.
bool needDirectWay(const PixelFormat& from, const PixelFormat& to) {
  return (from.kind == PixelKind::video && to.kind == PixelKind::video) || (from.isDeep() && to.isDeep());
}

// What a codec draws into. 32 bits lead everywhere; the fewer other ways there are the fewer chains lead
// through a format that has less than both of its ends.
std::vector<OSType> destinationsOf(OSType type) {
  const PixelFormat* const own = findPixelFormat(type);
  if (!own) {
    std::vector<OSType> all{32, 24, 16, 8, 4, 2, 1};
    for (const PixelFormat& format : pixelFormats()) {
      if (!isDepth(format.code)) all.push_back(format.code);
    }
    return all;
  }
  // Its own pixels come first: they only have to be copied.
  std::vector<OSType> all{type, 32};
  for (const PixelFormat& format : pixelFormats()) {
    if (format.code != type && needDirectWay(*own, format)) all.push_back(format.code);
  }
  return all;
}

// The four-character ones, with a 0 at the end of each list.
const Big<OSType>* wantedFormatsOf(OSType type) {
  static const auto& lists = *new std::map<OSType, std::vector<Big<OSType>>>([] {
    std::map<OSType, std::vector<Big<OSType>>> lists;
    const auto add = [&](OSType type) {
      for (const OSType format : destinationsOf(type)) {
        if (!isDepth(format)) lists[type].push_back(format);
      }
      lists[type].push_back(0u);
    };
    add('raw ');
    for (const PixelFormat& format : pixelFormats()) {
      if (!isDepth(format.code)) add(format.code);
    }
    return lists;
  }());
  const auto found = lists.find(type);
  return (found == lists.end() ? lists.at('raw ') : found->second).data();
}

OSErr prepare(Word, CodecDecompressParams* parameters) {
  const ImageDescription& image = **parameters->description;
  const bool isBlit = image.codec == tileCodec;
  if (!isBlit && !isKnownImage(image)) return codecCannotDoIt;
  const OSType format = formatOf(parameters->destination);
  const bool isRaw = image.codec == 'raw ' || isBlit;
  // Data that comes in pieces comes once.
  const std::int16_t step = parameters->dataProc.procedure ? 0 : 1;
  *parameters->capabilities = {
      .flags = codecCanScale | codecCanMask | codecCanTransform | codecCanTransferMode | codecCanExtract |
               codecTakesAnyBit | codecWritesDestinationColors,
      .wantedPixelSize = isRaw && isDepth(format) ? parameters->destination.pixelSize : std::int16_t{32},
      .bandMinimum = 1,
      .bandIncrement = step};
  parameters->wantedPixelFormats = wantedFormatsOf(image.codec);
  return noErr;
}

// Each frame is done when the call returns, so none waits that could be dropped.
OSErr flushFrameAtTime(Word, Word, Word) { return noErr; }

constexpr ComponentOperation readingOperations[] = {
    {ImageCodecGetCodecInfoSelector, receiveWhole<getInfo>},
    {ImageCodecPreDecompressSelector, receiveWhole<prepare>},
    {ImageCodecBandDecompressSelector, receiveWhole<drawImage>},
    {ImageCodecTrimImageSelector, receiveCall<trimImage>},
    {ImageCodecGetCompressedImageSizeSelector, receiveCall<getSizeOfImage>},
    {ImageCodecFlushFrameAtTimeSelector, receiveCall<flushFrameAtTime>},
};
constexpr ComponentOperation tileOperations[] = {
    {ImageCodecGetCodecInfoSelector, receiveWhole<getInfo>},
    {ImageCodecPreDecompressSelector, receiveWhole<prepare>},
    {ImageCodecBandDecompressSelector, receiveWhole<drawTiles>},
    {ImageCodecFlushFrameAtTimeSelector, receiveCall<flushFrameAtTime>},
};
constexpr ComponentOperation writingOperations[] = {
    {ImageCodecGetCodecInfoSelector, receiveWhole<getInfo>},
    {ImageCodecGetMaxCompressionSizeSelector, receiveCall<getMostBytes>},
    {ImageCodecPreCompressSelector, receiveWhole<prepareCompression>},
    {ImageCodecBandCompressSelector, receiveWhole<compressImage>},
};

class Codecs {
 public:
  Codecs() {
    // They point into each other's texts.
    abilities_.reserve(pixelFormats().size() + 2);
    reads_.reserve(pixelFormats().size() + 2);
    add('raw ', readingOperations);
    add(tileCodec, tileOperations);
    for (const PixelFormat& format : pixelFormats()) {
      if (!isDepth(format.code)) add(format.code, readingOperations);
    }
    all.push_back(
        {{'imco', 'raw ', 'vlmr', componentIsThreadSafe, 0}, 1, "Uncompressed", writingOperations, writes_});
  }

  std::vector<ComponentRegistration> all;

 private:
  void add(OSType type, std::span<const ComponentOperation> operations) {
    std::string list;
    for (const OSType format : destinationsOf(type)) append(&list, format);
    abilities_.push_back(abilitiesOf(type, list));
    reads_.push_back({codecWays, 1, abilities_.back()});
    all.push_back({{'imdc', type, 'vlmr', componentIsThreadSafe, 0},
                   1,
                   "Uncompressed",
                   operations,
                   std::span(&reads_.back(), 1)});
  }

  std::vector<std::string> abilities_;
  std::vector<ComponentResource> reads_;
  const std::string depths_ = words({32, 16, 8, 4, 2, 1, 34, 36, 40});
  const ComponentResource writes_[1] = {{codecFormats, 1, depths_}};
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const Codecs& codecs = *new Codecs;
  *count = codecs.all.size();
  return codecs.all.data();
}
