// Decompressors for uncompressed images, which lead a chain of codecs from one pixel format to another, one
// for the marked tiles of such images, and a compressor for 'raw '.
#include <iterator>
#include <string>

#include "codecs.h"
#include "formats.h"
#include "host/components.h"
#include "host/grevel/transfer.h"
#include "image.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/pixel_formats.h"
#include "shared/whole_call.h"

namespace {

void append(std::string* bytes, std::uint32_t number) {
  const Big<std::uint32_t> stored = number;
  bytes->append(reinterpret_cast<const char*>(&stored), sizeof stored);
}
std::string words(std::initializer_list<std::uint32_t> numbers) {
  std::string bytes;
  for (const std::uint32_t number : numbers) append(&bytes, number);
  return bytes;
}
std::string atom(OSType type, const std::string& contents) {
  return words({static_cast<std::uint32_t>(8 + contents.size()), type}) + contents;
}

// What the search for a chain of codecs reads.
std::string abilitiesOf(OSType type, const std::string& formats) {
  constexpr std::uint32_t everyMatrix = 0x3FFFFF, everyShape = 4, always = 2, yes = 1;
  const std::string modes = words({copyMode, blendMode, transparentMode, ditherMode, 0x100, 0x101, 0x102});
  return atom('chrs',
              atom('cha ', atom('srct', words({type, 0})) + atom('dstp', formats) +
                               atom('mtrx', words({everyMatrix})) + atom('clip', words({everyShape})) +
                               atom('sxtr', words({yes})) + atom('mmsk', words({always})) +
                               atom('xfer', modes) + atom('bish', words({yes})))) +
         words({8, 0});
}

OSErr openInstance(Word, ComponentInstance) {
  registerFormats();
  return noErr;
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

// With a 0 at the end of each.
struct FormatLists {
  FormatLists() {
    for (std::size_t i = 0; i < std::size(codedFormats); ++i) all[i] = single[i][0] = codedFormats[i];
  }
  const Big<OSType>* only(OSType format) const {
    std::size_t i = 0;
    while (codedFormats[i] != format) ++i;
    return single[i];
  }

  Big<OSType> all[std::size(codedFormats) + 1]{}, single[std::size(codedFormats)][2]{};
};

OSErr prepare(Word, CodecDecompressParams* parameters) {
  const ImageDescription& image = **parameters->description;
  const bool isBlit = image.codec == 'blit';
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
  // Other formats than 'raw ' only go to 32 and to themselves.
  static const auto& lists = *new FormatLists;
  parameters->wantedPixelFormats = isRaw ? lists.all : lists.only(image.codec);
  return noErr;
}

// Each frame is done when the call returns, so none waits that could be dropped.
OSErr flushFrameAtTime(Word, Word, Word) { return noErr; }

constexpr ComponentOperation readingOperations[] = {
    {openComponentSelector, receiveCall<openInstance>},
    {ImageCodecGetCodecInfoSelector, receiveWhole<getInfo>},
    {ImageCodecPreDecompressSelector, receiveWhole<prepare>},
    {ImageCodecBandDecompressSelector, receiveWhole<drawImage>},
    {ImageCodecTrimImageSelector, receiveCall<trimImage>},
    {ImageCodecGetCompressedImageSizeSelector, receiveCall<getSizeOfImage>},
    {ImageCodecFlushFrameAtTimeSelector, receiveCall<flushFrameAtTime>},
};
constexpr ComponentOperation tileOperations[] = {
    {openComponentSelector, receiveCall<openInstance>},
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
    std::string formats = words({32, 24, 16, 8, 4, 2, 1});
    for (const OSType code : codedFormats) append(&formats, code);
    add(0, 'raw ', formats, readingOperations);
    add(1, 'blit', formats, tileOperations);
    for (std::size_t i = 0; i < std::size(codedFormats); ++i) {
      add(i + 2, codedFormats[i], words({codedFormats[i], 32}), readingOperations);
    }
    all[std::size(all) - 1] = {
        {'imco', 'raw ', 'vlmr', componentIsThreadSafe, 0}, 1, "Uncompressed", writingOperations, writes_};
  }

  ComponentRegistration all[std::size(codedFormats) + 3];

 private:
  void add(std::size_t i, OSType type, const std::string& formats,
           std::span<const ComponentOperation> operations) {
    abilities_[i] = abilitiesOf(type, formats);
    reads_[i] = {'ccha', 1, abilities_[i]};
    all[i] = {{'imdc', type, 'vlmr', componentIsThreadSafe, 0},
              1,
              "Uncompressed",
              operations,
              std::span(&reads_[i], 1)};
  }

  std::string abilities_[std::size(codedFormats) + 2];
  ComponentResource reads_[std::size(codedFormats) + 2];
  const std::string depths_ = words({32, 16, 8, 4, 2, 1, 34, 36, 40});
  const ComponentResource writes_[1] = {{'cpix', 1, depths_}};
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const Codecs& codecs = *new Codecs;
  *count = std::size(codecs.all);
  return codecs.all;
}
