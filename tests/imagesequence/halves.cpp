/*
 * Registers fake decompressors and draws their frames of two colours into worlds that tests read
 * back. A codec's settings and notes sit in one of two static slots, and each slot has functions
 * of its own, picked by template argument. Preparing hands the slot's settings to the caller;
 * drawing notes the parameters and either paints at once or leaves the frame in last, which busy,
 * flush or close may then complete. Tests steer all this through the reference that addHalvesCodec
 * returns.
 */
#include "halves.h"

#include <array>
#include <cstring>
#include <utility>

#include "host/clock.h"

namespace {

// Each component needs functions of its own, which find their codec without an instance.
constexpr std::size_t most = 2;  // at a time
std::array<HalvesCodec, most> codecs;
std::size_t count = 0;

// Goes back from the centre of a destination pixel to the image. With an image 20 wide at double
// size, column 19 gives 19.5 / 2 = 9.75, left of the middle at 10, and column 20 gives 10.25,
// right of it.
std::uint32_t colorAt(const CodecDecompressParams& parameters, bool swapsBelow, int h, int v) {
  const auto& halves = *reinterpret_cast<const Halves*>(parameters.data);
  MatrixRecord inverse;
  InverseMatrix(parameters.matrix, &inverse);
  FixedPoint point{(h << 16) + 0x8000, (v << 16) + 0x8000};
  TransformFixedPoints(&inverse, &point, 1);
  const bool isLeft = point.x >> 16 < (*parameters.description)->width / 2;
  const bool isBelow = point.y >> 16 >= (*parameters.description)->height / 2;
  return isLeft != (isBelow && swapsBelow) ? halves.left : halves.right;
}

void paint(const CodecDecompressParams& parameters, const HalvesCodec& codec) {
  const bool seesColumns = codec.can.flags & (codecCanMask | codecMasksItself);  // of the mask
  const std::uint32_t inversion = parameters.destination.pixelFormat == Word(invertedFormat) ? 0xFFFFFFFF : 0;
  const PixMap& map = parameters.destination;
  const Rect& to = parameters.destinationRect;
  Rect area;
  SectRect(&to, &map.bounds, &area);
  for (int v = area.top; v < area.bottom; ++v) {
    for (int h = area.left; h < area.right; ++h) {
      if (const BitMap* mask = parameters.maskBits) {
        // The mask starts at the corner of the destination, not of the clipped area. Column 10 is
        // bit 0x20 of byte 1. For a codec without the mask flags, the first bit of a row decides
        // for the entire row.
        const int column = seesColumns ? h - to.left : 0, row = v - to.top;
        if (!(mask->baseAddr[row * mask->rowBytes + column / 8] << column % 8 & 0x80)) continue;
      }
      char* const rows = map.baseAddr + (v - map.bounds.top) * KMGetPixMapPtrRowBytes(&map);
      reinterpret_cast<Big<std::uint32_t>*>(rows)[h - map.bounds.left] =
          colorAt(parameters, codec.swapsBelow, h, v) ^ inversion;
    }
  }
}

template <std::size_t which>
OSErr prepare(Word, CodecDecompressParams* parameters) {
  ++codecs[which].asked;
  *parameters->capabilities = codecs[which].can;
  parameters->ownWidth = codecs[which].ownWidth;
  parameters->ownHeight = codecs[which].ownHeight;
  // Static, since the caller reads the list through a pointer after the return. A zero ends it.
  static constexpr Big<OSType> inverted[] = {invertedFormat, 0}, graphics[] = {'glop', 0};
  if (codecs[which].writesInverted || codecs[which].isForGraphics) {
    parameters->capabilities->wantedPixelSize = 0;
    parameters->wantedPixelFormats = codecs[which].isForGraphics ? graphics : inverted;
  }
  return noErr;
}

template <std::size_t which>
OSErr draw(Word, CodecDecompressParams* parameters) {
  HalvesCodec& codec = codecs[which];
  ++codec.drawn;
  // Noted before any return, so a refused frame counts too. The time is copied apart, as last
  // keeps just a pointer to it.
  codec.last = *parameters;
  if (parameters->time) codec.lastTime = *parameters->time;
  if (codec.answer != noErr) return codec.answer;
  if (parameters->progress.procedure) {
    SleepMicroseconds(static_cast<std::uint64_t>(codec.seconds * 1000000));
    // Reports a quarter, then a half; an answer other than noErr ends the frame unpainted.
    for (const Fixed done : {0x4000, 0x8000}) {
      if (parameters->progress.procedure(1, done, parameters->progress.refCon) != noErr) return codecAborted;
    }
  }
  // Frames with a time, or for graphics buffers, are only noted.
  if (!parameters->time && !codec.isForGraphics) paint(*parameters, codec);
  if (codec.isTransparentAbove && parameters->conditionFlags & codecConditionOwnMask) {
    const BitMap& drawn = *parameters->maskBits;
    // Clears from the top: with 4 bytes a row and a bottom of 10, these are 20 bytes, or 5 rows.
    std::memset(drawn.baseAddr, 0, static_cast<std::size_t>(drawn.rowBytes * drawn.bounds.bottom / 2));
  }
  return noErr;
}

void completeIfAsked(HalvesCodec& codec) {
  if (!codec.completesWhenAsked || !codec.last.sequence) return;
  // Emptied before the completion runs, so that a second call, even from inside it, finds no
  // sequence and completes nothing twice.
  const CodecDecompressParams last = std::exchange(codec.last, {});
  ICMCompletionProcRecord completion = last.completion;
  ICMDecompressComplete(last.sequence, noErr, sourceIsDone | destinationIsDone, &completion);
}

template <std::size_t which>
OSErr busy(Word, ICMSequence) {
  if (codecs[which].onBusy) codecs[which].onBusy();
  completeIfAsked(codecs[which]);
  return codecs[which].holdsFrames;
}
template <std::size_t which>
OSErr close(Word, ComponentInstance) {
  codecs[which].closedBy = std::this_thread::get_id();
  completeIfAsked(codecs[which]);
  return noErr;
}

// Drops the last frame that waits.
template <std::size_t which>
OSErr flush(Word) {
  HalvesCodec& codec = codecs[which];
  ++codec.flushed;
  if (codec.holdsUntilFlushed) codec.holdsFrames = false;
  completeIfAsked(codec);
  // A frame completed just above has left last empty. Another one with a time is reported with -1,
  // and once only, as its time is cleared afterwards.
  if (codec.last.time) {
    ICMDecompressComplete(codec.last.sequence, -1, sourceIsDone | destinationIsDone, &codec.last.completion);
  }
  codec.last.time = nullptr;
  return noErr;
}

template <std::size_t which>
OSErr setProperty(Word, OSType propertyClass, OSType property, std::uint32_t, const void*) {
  if (propertyClass != 'avad') return noSuchProperty;
  codecs[which].toldOfOutput.push_back(property);
  return noErr;
}

template <std::size_t which>
constexpr ComponentOperation operations[] = {
    {closeComponentSelector, receiveCall<close<which>>},
    {KMSetComponentPropertySelector, receiveCall<setProperty<which>>},
    {ImageCodecPreDecompressSelector, receiveCall<prepare<which>>},
    {ImageCodecBandDecompressSelector, receiveCall<draw<which>>},
    {ImageCodecBusySelector, receiveCall<busy<which>>},
    {ImageCodecFlushSelector, receiveCall<flush<which>>},
};

}  // namespace

// Slots are taken in turn. A third call resets the first slot, and with it what the earlier
// reference shows. The count may rise only after the slot is picked, or slot and functions would
// not match.
HalvesCodec& addHalvesCodec(OSType manufacturer) {
  HalvesCodec& codec = codecs[count % most];
  codec = {};
  const std::span<const ComponentOperation> functions =
      count++ % most == 0 ? std::span(operations<0>) : std::span(operations<1>);
  codec.component = RegisterComponent({{'imdc', 'half', manufacturer, 0, 0}, 1, "Halves", functions, {}});
  return codec;
}

Canvas::Canvas(std::int16_t width, std::int16_t height, std::int16_t depth) {
  const Rect bounds{0, 0, height, width};
  NewGWorld(&world, depth, &bounds, nullptr, nullptr, 0);
  // EraseRect works on the current port, so the new world must become it first. It stays current
  // afterwards.
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
}

std::uint32_t pixelAt(const PixMap* map, std::int16_t h, std::int16_t v) {
  RGBColor color;
  GetPixel(map, h, v, &color);
  // Components have 16 bits, of which the upper 8 are kept: 0x1234 gives 0x12. The top byte of the
  // result is set to 0xFF, to match constants such as red.
  const auto high = [](std::uint16_t value) { return std::uint32_t{value} >> 8; };
  return 0xFF000000 | high(color.red) << 16 | high(color.green) << 8 | high(color.blue);
}

std::uint32_t Canvas::at(std::int16_t h, std::int16_t v) const {
  return pixelAt(*GetPortPixMap(world), h, v);
}

Sequence::Sequence(ImageDescriptionHandle description, CGrafPtr port, const MatrixRecord* matrix,
                   RgnHandle mask, Component codec) {
  EXPECT_EQ(DecompressSequenceBegin(&sequence_, description, port, nullptr, nullptr, matrix, copyMode, mask,
                                    0, 0x200, codec),
            noErr);
}

OSErr Sequence::draw(std::uint32_t left, std::uint32_t right, std::uint16_t flags,
                     ICMCompletionProcRecord* completion, const ICMFrameTimeRecord* time) {
  const Halves halves{left, right};
  return DecompressSequenceFrameWhen(sequence_, &halves, sizeof halves, flags, &answers, completion, time);
}
