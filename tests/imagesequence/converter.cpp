/*
 * Registers decompressors whose behaviour a test sets and whose calls it can count, each in one of
 * two shared slots. addConverter resets a slot and registers the operations for it; these are
 * templates over the slot number, which is how plain functions find their slot. prepare announces
 * what the slot can do, then draw transforms the pixels at once or, for a frame with a time, puts
 * it in waiting until a flush or the test completes it. Making a world or lending memory is
 * refused unless the slot allows it.
 */
#include "converter.h"

#include "invented_codecs.h"

namespace {

Converter converters[2];
int count = 0;

template <int which>
OSErr prepare(Word, CodecDecompressParams* parameters) {
  *parameters->capabilities = converters[which].can;
  // Static, since the parameters take just the address of the list, which must still be there
  // after this call; the zero ends it.
  static constexpr Big<OSType> formats[] = {invertedFormat, 0};
  if ((*parameters->description)->codec == 'raw ') parameters->wantedPixelFormats = formats;
  if (converters[which].showsOverlay) parameters->capabilities->flags |= codecShowsOverlay;
  return noErr;
}

template <int which>
OSErr draw(Word, CodecDecompressParams* parameters) {
  ++converters[which].drawn;
  converters[which].last = *parameters;
  if (converters[which].answer != noErr || converters[which].showsOverlay) return converters[which].answer;
  if (parameters->time) {
    converters[which].waiting.push_back(*parameters);
    return noErr;
  }
  const PixMap& map = parameters->destination;
  const Rect &to = parameters->destinationRect, &from = parameters->sourceRect;
  MatrixRecord inverse;
  // The loops go over the destination and look back into the source, so that scaling up leaves no
  // holes.
  InverseMatrix(parameters->matrix, &inverse);
  const ImageDescription& image = **parameters->description;
  // Rows are taken to be equally long and to fill the data: 800 bytes for 10 rows give 80 a row.
  // The height must not be zero.
  const std::int32_t rowBytes =
      (parameters->dataSize ? parameters->dataSize : +image.dataSize) / image.height;
  const bool isInverted = image.codec == invertedFormat, inverts = map.pixelFormat == Word(invertedFormat);
  // Pixels are flipped just when one side is inverted and the other is not; two inverted sides or
  // two ordinary ones make this a plain copy.
  const std::uint32_t inversion = isInverted != inverts ? 0xFFFFFFFF : 0;
  Rect area;
  SectRect(&to, &map.bounds, &area);
  for (int v = area.top; v < area.bottom; ++v) {
    for (int h = area.left; h < area.right; ++h) {
      if (const BitMap* mask = parameters->maskBits) {
        const int column = h - to.left, row = v - to.top;
        // The mask starts at the corner of destinationRect, with the leftmost pixel in the highest
        // bit: column 10 is in byte 1, and a shift by 2 brings its bit to 0x80.
        if (!(mask->baseAddr[row * mask->rowBytes + column / 8] << column % 8 & 0x80)) continue;
      }
      // Half a pixel is added to look up the middle of each one: at double size from 0, column 5
      // gives 5.5 / 2 = 2.75, thus source column 2.
      FixedPoint point{(h << 16) + 0x8000, (v << 16) + 0x8000};
      TransformFixedPoints(&inverse, &point, 1);
      const int x = point.x >> 16, y = point.y >> 16;
      if (x < from.left || x >= from.right || y < from.top || y >= from.bottom) continue;
      const auto* row =
          reinterpret_cast<const Big<std::uint32_t>*>(parameters->data + std::ptrdiff_t{y} * rowBytes);
      char* const rows = map.baseAddr + std::ptrdiff_t{v - map.bounds.top} * KMGetPixMapPtrRowBytes(&map);
      reinterpret_cast<Big<std::uint32_t>*>(rows)[h - map.bounds.left] = row[x] ^ inversion;
    }
  }
  return noErr;
}

template <int which>
OSErr makeWorld(Word, CodecDecompressParams* parameters, GWorldPtr* world, Word) {
  if (!converters[which].makesWorlds) return codecCannotDoIt;
  ++converters[which].worlds;
  const ImageDescription& image = **parameters->description;
  const Rect bounds{0, 0, image.height, image.width};
  return KMNewGWorld(world, invertedFormat, &bounds, nullptr, nullptr, 0);
}
template <int which>
OSErr lendMemory(Word, CodecDecompressParams* parameters, Word, ICMMemoryDisposedUPP gone, Word refCon) {
  Converter& converter = converters[which];
  if (!converter.lendsMemory) return codecCannotDoIt;
  const ImageDescription& image = **parameters->description;
  constexpr int isPixMap = 0x8000;
  converter.lent.assign(std::size_t{4} * image.width * image.height, 0);
  converter.memoryGone = gone;
  converter.memoryRefCon = refCon;
  parameters->destination.baseAddr = converter.lent.data();
  // The high bit marks a pixel map beside the row length: a width of 20 gives 0x8000 | 80 =
  // 0x8050. From a width of 8192 on, the length would run into that bit.
  parameters->destination.rowBytes = static_cast<std::int16_t>(isPixMap | 4 * image.width);
  return noErr;
}
template <int which>
OSErr takeMemoryBack(Word, Word) {
  converters[which].lent.clear();
  return noErr;
}
// Drops the frame that came first, or the one of this time.
OSErr drop(std::vector<CodecDecompressParams>& waiting, const TimeRecord* time) {
  for (std::size_t i = 0; i < waiting.size(); ++i) {
    // Copied, since the frame leaves the list before it is completed and erasing destroys the
    // element.
    CodecDecompressParams frame = waiting[i];
    if (time && frame.time->value != time->value) continue;
    waiting.erase(waiting.begin() + static_cast<std::ptrdiff_t>(i));
    ICMDecompressComplete(frame.sequence, -1, sourceIsDone | destinationIsDone, &frame.completion);
    break;
  }
  return noErr;
}
template <int which>
OSErr flushFrame(Word, Word) {
  return drop(converters[which].waiting, nullptr);
}
template <int which>
OSErr flushFrameAt(Word, const TimeRecord* time, Word) {
  return drop(converters[which].waiting, time);
}
template <int which>
OSErr flush(Word) {
  while (!converters[which].waiting.empty()) drop(converters[which].waiting, nullptr);
  return noErr;
}

template <int which>
OSErr lockWorld(Word, GWorldPtr) {
  ++converters[which].locks;
  return noErr;
}
template <int which>
OSErr unlockWorld(Word, GWorldPtr) {
  --converters[which].locks;
  return noErr;
}
template <int which>
OSErr moveLastFrame(Word, const void* pixels) {
  converters[which].movedTo = pixels;
  return noErr;
}

template <int which>
OSErr disposeWorld(Word, GWorldPtr world) {
  --converters[which].worlds;
  DisposeGWorld(world);
  return noErr;
}

// The entry for dropping a frame at a time must stay last, as addConverter cuts off the last one
// for a converter that cannot do that.
template <int which>
constexpr ComponentOperation operations[] = {
    {ImageCodecPreDecompressSelector, receiveCall<prepare<which>>},
    {ImageCodecBandDecompressSelector, receiveCall<draw<which>>},
    {ImageCodecNewImageGWorldSelector, receiveCall<makeWorld<which>>},
    {ImageCodecNewImageBufferMemorySelector, receiveCall<lendMemory<which>>},
    {ImageCodecDisposeMemorySelector, receiveCall<takeMemoryBack<which>>},
    {ImageCodecLockBitsSelector, receiveCall<lockWorld<which>>},
    {ImageCodecUnlockBitsSelector, receiveCall<unlockWorld<which>>},
    {ImageCodecChangeLastFrameDataPtrHACKSelector, receiveCall<moveLastFrame<which>>},
    {ImageCodecFlushSelector, receiveCall<flush<which>>},
    {ImageCodecFlushFrameSelector, receiveCall<flushFrame<which>>},
    {ImageCodecDisposeImageGWorldSelector, receiveCall<disposeWorld<which>>},
    {ImageCodecFlushFrameAtTimeSelector, receiveCall<flushFrameAt<which>>},  // not all can do this
};

}  // namespace

Converter& addConverter(Describes what, OSType type, bool dropsAnyFrame) {
  const std::string clips = atom('clip', words({4})) + atom('sxtr', words({1}));
  constexpr std::uint32_t everything = 0x3FFFFF, onScreenOnly = 0x10;
  constexpr std::uint32_t cost = 1;  // so that it is preferred to the delivered codecs
  // An ordinary converter describes two directions: from its type to 32-bit pixels, and from those
  // to inverted ones.
  const std::string abilities =
      what == Describes::anOverlay
          ? characterization({{{type, 0},
                               {32},
                               0,
                               everything,
                               clips + atom('requ', words({onScreenOnly})) + atom('ovly', words({1}))}})
          : characterization({{{type, 0}, {32}, cost, everything, clips},
                              {{'raw ', 32}, {invertedFormat}, cost, everything, clips}});
  const ComponentResource resource{'ccha', 1, abilities};
  const std::span<const ComponentResource> resources(&resource, what == Describes::nothing ? 0 : 1);
  ICMPixelFormatInfo info{.size = sizeof info, .bitsPerPixel = {32}};
  ICMSetPixelFormatInfo(invertedFormat, &info);
  // Slots alternate, so a third converter takes over the slot of the first, and the reference
  // returned for that one then shows the new one.
  const int which = count++ % 2;
  Converter& converter = converters[which];
  converter = {};
  converter.showsOverlay = what == Describes::anOverlay;
  const std::span<const ComponentOperation> all =
      which == 0 ? std::span(operations<0>) : std::span(operations<1>);
  converter.component = RegisterComponent({{'imdc', type, 'test', 0, 0},
                                           1,
                                           "Converter",
                                           dropsAnyFrame ? all : all.first(all.size() - 1),
                                           resources});
  return converter;
}
