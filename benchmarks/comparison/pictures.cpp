// Pictures of so many rows of 1920 pixels, beside the same work by libyuv.
#if __has_include(<libyuv.h>)
#include <libyuv.h>

#include <vector>

#include "benchmarks/comparison/comparison.h"
#include "benchmarks/comparison/film.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

namespace {

// Times the library's pixel work on images 1920 pixels wide, with the size of a comparison as
// their height, beside libyuv doing the like. Conversions and scaling go from one Buffer to
// another through a conversion helper; fades, decoding and CopyBits work on Worlds, where frames
// go through a decompression sequence. Images, helpers and sequences are set up before costOf
// runs, so that the bare calls are timed. Without libyuv.h none of these comparisons exist.
constexpr int width = 1920, height = 1080;
constexpr OSType colors = 'BGRA';

class Buffer {
 public:
  Buffer(OSType format, int columns, int rows) {
    VIPixelBufferCreate(nullptr, columns, rows, format, nullptr, buffer_.out());
  }
  operator VIPixelBufferRef() const { return buffer_; }
  // Planar and packed formats have calls of their own. For packed ones the index is not used.
  std::uint8_t* plane(std::size_t i = 0) const {
    void* const start = VIPixelBufferIsPlanar(buffer_) ? VIPixelBufferGetBaseAddressOfPlane(buffer_, i)
                                                       : VIPixelBufferGetBaseAddress(buffer_);
    return static_cast<std::uint8_t*>(start);
  }
  // No row length is asked for when the buffer is made, so rows may be longer than their pixels
  // and libyuv has to be told the distance.
  int rowBytes(std::size_t i = 0) const {
    return static_cast<int>(VIPixelBufferIsPlanar(buffer_) ? VIPixelBufferGetBytesPerRowOfPlane(buffer_, i)
                                                           : VIPixelBufferGetBytesPerRow(buffer_));
  }

 private:
  Owned<VIPixelBufferRef> buffer_;
};

double transfer(const Buffer& from, const Buffer& to) {
  // One helper serves all rounds, so making it is not counted. The two buffers may differ in
  // format or, as in halve, in size.
  ICMPixelConversionHelper helper;
  ICMCreatePixelConversionHelper(&helper);
  const double cost = costOf([&] { ICMCopyFromPixelBufferToPixelBufferWithHelper(from, to, helper, 0, 0); });
  ICMReleasePixelConversionHelper(helper);
  return cost;
}

// The formats are template arguments because a Job is a bare function that takes the size alone;
// each pair becomes a function of its own.
template <int from, int to>
double convert(int rows) {
  return transfer({static_cast<OSType>(from), width, rows}, {static_cast<OSType>(to), width, rows});
}

double colorsToPairs(int rows) {
  const Buffer from(colors, width, rows), to('2vuy', width, rows);
  // libyuv names channels from the high byte of a little-endian word, so its ARGB lies in memory
  // as B, G, R, A, just like 'BGRA'.
  return costOf(
      [&] { libyuv::ARGBToUYVY(from.plane(), from.rowBytes(), to.plane(), to.rowBytes(), width, rows); });
}
const Comparison toPairs("'BGRA' to '2vuy', by rows of 1920", height, 6, convert<'BGRA', '2vuy'>,
                         colorsToPairs);

double planesToColors(int rows) {
  const Buffer from('y420', width, rows), to(colors, width, rows);
  return costOf([&] {
    // Brightness comes first, then the two colour planes, which are half as wide and half as high;
    // each plane has a row length of its own.
    libyuv::I420ToARGB(from.plane(0), from.rowBytes(0), from.plane(1), from.rowBytes(1), from.plane(2),
                       from.rowBytes(2), to.plane(), to.rowBytes(), width, rows);
  });
}
const Comparison fromPlanes("'y420' to 'BGRA', by rows of 1920", height, 6, convert<'y420', 'BGRA'>,
                            planesToColors);

using PackedByYuv = int(const std::uint8_t*, int, std::uint8_t*, int, int, int);
// The libyuv function is a template argument as well, so this serves packed formats whose
// converters share one list of parameters.
template <int from, int to, PackedByYuv convert>
double packedByYuv(int rows) {
  const Buffer source(static_cast<OSType>(from), width, rows), made(static_cast<OSType>(to), width, rows);
  return costOf(
      [&] { convert(source.plane(), source.rowBytes(), made.plane(), made.rowBytes(), width, rows); });
}
// In memory, libyuv's RAW has red first, whereas its RGB24 has blue first.
const Comparison from24("24 bits to 'BGRA', by rows of 1920", height, 10, convert<24, colors>,
                        packedByYuv<24, colors, libyuv::RAWToARGB>);
const Comparison to24("'BGRA' to 24 bits, by rows of 1920", height, 10, convert<colors, 24>,
                      packedByYuv<colors, 24, libyuv::ARGBToRAW>);
const Comparison from16("'L565' to 'BGRA', by rows of 1920", height, 10, convert<'L565', colors>,
                        packedByYuv<'L565', colors, libyuv::RGB565ToARGB>);
const Comparison to16("'BGRA' to 'L565', by rows of 1920", height, 10, convert<colors, 'L565'>,
                      packedByYuv<colors, 'L565', libyuv::ARGBToRGB565>);

double halve(int rows) { return transfer({32, width, rows}, {32, width / 2, rows / 2}); }
double halvePlainly(int rows) {
  const Buffer from(32, width, rows), to(32, width / 2, rows / 2);
  return costOf([&] {
    // At exactly half the size the box filter averages 2 by 2 pixels into one.
    libyuv::ARGBScale(from.plane(), from.rowBytes(), width, rows, to.plane(), to.rowBytes(), width / 2,
                      rows / 2, libyuv::kFilterBox);
  });
}
const Comparison halved("32-bit pixels halved, by rows of 1920", height, 0, halve, halvePlainly);

// --- Frames of codecs

class World {
 public:
  explicit World(int rows) {
    // A Rect goes top, left, bottom, right, so the rows come third, and they must fit into 16
    // bits.
    const Rect bounds{0, 0, static_cast<std::int16_t>(rows), width};
    KMNewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    LockPixels(map());
    MakeImageDescriptionForPixMap(map(), &description_);
    // Something that is not quite simple.
    auto* const pixels = reinterpret_cast<Big<std::uint32_t>*>(data());
    const std::int32_t count = (*description_)->dataSize / 4;
    // The colour changes with the column: pixel 1 is 0xFF000303. The highest value added, 1919 *
    // 771 = 0x16937D, does not reach the top byte, which thus stays 0xFF.
    for (std::int32_t i = 0; i < count; ++i)
      pixels[i] = 0xFF000000 + static_cast<std::uint32_t>(i % width * 771);
  }
  ~World() {
    DisposeHandle(reinterpret_cast<Handle>(description_));
    DisposeGWorld(world_);
  }
  World(const World&) = delete;
  World& operator=(const World&) = delete;
  operator CGrafPtr() const { return world_; }
  PixMapHandle map() const { return GetPortPixMap(world_); }
  Ptr data() const { return GetPixBaseAddr(map()); }
  ImageDescriptionHandle description() const { return description_; }

 private:
  GWorldPtr world_ = nullptr;
  ImageDescriptionHandle description_ = nullptr;
};

double drawFrames(ImageDescriptionHandle description, const World& to, const void* data, std::int32_t size,
                  std::span<const World* const> sources = {}) {
  ICMSequence sequence = nullptr;
  DecompressSequenceBeginS(&sequence, description, nullptr, 0, to, nullptr, nullptr, nullptr, 0, nullptr, 0,
                           0, nullptr);
  std::int32_t number = 0;
  // The sources share one type and are told apart by number, 1 and 2 for fade. They are attached
  // before the first frame is drawn.
  for (const World* const each : sources) {
    ImageSequenceDataSource* source = nullptr;
    CDSequenceNewDataSource(sequence, &source, 'srcs', ++number, each->description(), nullptr, {});
    CDSequenceSetSourceData(source, each->data(), (*each->description())->dataSize);
  }
  const double cost = costOf([&] { DecompressSequenceFrameS(sequence, data, size, 0, nullptr, nullptr); });
  CDSequenceEnd(sequence);
  return cost;
}

double fade(int rows) {
  const World to(rows), one(rows), other(rows);
  ImageDescriptionHandle description = nullptr;
  MakeImageDescriptionForEffect('blnd', &description);
  (*description)->width = width;
  (*description)->height = static_cast<std::int16_t>(rows);
  KMAtomContainer values = nullptr;
  KMNewAtomContainer(&values);
  // One half in 16.16 fixed point. Start and end are both set to it, so all rounds draw the same
  // half-way frame, which matches the 128 of 256 in fadePlainly.
  const Big<Fixed> middle = 0x8000;
  for (const OSType when : {OSType{'strt'}, OSType{'endp'}}) {
    KMInsertChild(values, rootAtom, when, 1, 0, sizeof middle, &middle, nullptr);
  }
  const World* const sources[] = {&one, &other};
  const double cost =
      drawFrames(description, to, *values, static_cast<std::int32_t>(GetHandleSize(values)), sources);
  KMDisposeAtomContainer(values);
  DisposeHandle(reinterpret_cast<Handle>(description));
  return cost;
}
double fadePlainly(int rows) {
  const Buffer to(32, width, rows), one(32, width, rows), other(32, width, rows);
  return costOf([&] {
    libyuv::ARGBInterpolate(one.plane(), one.rowBytes(), other.plane(), other.rowBytes(), to.plane(),
                            to.rowBytes(), width, rows, 128);
  });
}
const Comparison faded("a frame of a cross-fade, by rows of 1920", height, 30, fade, fadePlainly);

double decode(int rows) {
  const World from(rows), to(rows);
  const Rect all{0, 0, static_cast<std::int16_t>(rows), width};
  const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
  std::int32_t size = 0;
  // Asks for the largest size first, so that the buffer can hold whatever CompressImage writes.
  // The real size then stands in the description and goes to drawFrames, which times the decoding
  // without the compression.
  GetMaxCompressionSize(from.map(), &all, 32, 0x3FF, 'kfrm', anyCodec, &size);
  std::vector<char> data(static_cast<std::size_t>(size));
  CompressImage(from.map(), &all, 0x3FF, 'kfrm', image, data.data());
  return drawFrames(image, to, data.data(), (*image)->dataSize);
}
double copyPlainly(int rows) {
  const Buffer from(32, width, rows), to(32, width, rows);
  return costOf(
      [&] { libyuv::ARGBCopy(from.plane(), from.rowBytes(), to.plane(), to.rowBytes(), width, rows); });
}
double copyBits(int rows) {
  const World from(rows), to(rows);
  const Rect all{0, 0, static_cast<std::int16_t>(rows), width};
  // Both rectangles are the same and the mode is copyMode, so pixels are neither scaled nor
  // blended, as in copyPlainly.
  return costOf([&] { CopyBits(*from.map(), *to.map(), &all, &all, copyMode, nullptr); });
}
const Comparison copied("pixels copied from world to world, by rows", height, 3, copyBits, copyPlainly);
const Comparison decoded("a frame of 'kfrm' beside a copy, by rows", height, 0, decode, copyPlainly);

}  // namespace
#endif
