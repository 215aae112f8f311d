// Finding codecs, and drawing through them. At most: a search among 100 codecs of a type 12 times one among
// 10, a frame before which nothing has changed 1.1 times the codec's own call, a frame of 'raw ' 1.5 times a
// copy, and one of '2vuy' 1.5 times another library's conversion.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "host/grevel.h"
#include "imagesequence/chain/search.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"
#include "tests/imagesequence/invented_codecs.h"

#if __has_include(<libyuv.h>)
#include <libyuv.h>
#define HAS_YARDSTICK
#endif

namespace {

// Measures how a search for a codec chain grows with the number of codecs, and what a
// decompression sequence adds to the work on a frame. For the latter, a codec that merely copies
// rows is called directly by codecAlone and through a sequence by frame. The same showFrames also
// draws 'raw ' and '2vuy', whose counterparts are a memcpy and, where libyuv is present, its
// conversion. The sequence and its target are set up before the timed loop, so the loop holds the
// calls for frames alone.
constexpr std::int16_t width = 1920, height = 1080;

ImageDescription describe(OSType codec) {
  ImageDescription image{};
  image.size = sizeof image;
  image.codec = codec;
  image.width = width;
  image.height = height;
  image.depth = 32;
  image.colorTableID = -1;
  return image;
}

class World {
 public:
  World() {
    // A Rect is top, left, bottom, right, hence the height before the width.
    constexpr Rect bounds{0, 0, height, width};
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
  }
  ~World() { DisposeGWorld(world_); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;
  // Lets a World stand where a port is expected; the World still disposes of it.
  operator CGrafPtr() const { return world_; }

 private:
  GWorldPtr world_ = nullptr;
};

void search(benchmark::State& state) {
  InventedCodecs codecs;
  for (std::int64_t i = 0; i < state.range(0); ++i) {
    // The codecs take the same source and differ in cost, from 1000 to 1099 when there are 100, so
    // no two tie.
    const auto cost = static_cast<std::uint32_t>(1000 + i);
    codecs.add(static_cast<char>(i), 'srce', characterization({{{'srce', 0}, {32}, cost}}));
  }
  const OwnedHandle description(QRMemNewHandle(sizeof(ImageDescription)));
  const ImageDescription image = describe('srce');
  std::memcpy(*Handle{description}, &image, sizeof image);
  const World world;
  const ChainWish wish{nullptr,
                       reinterpret_cast<ImageDescriptionHandle>(Handle{description}),
                       world,
                       *GetPortPixMap(world),
                       {0, 0, height, width},
                       identityMatrix,
                       copyMode,
                       nullptr,
                       0x200,
                       anyCodec,
                       0};
  for (auto _ : state) {
    // A new search for each pass, so that nothing found by the object before can shorten this one.
    ChainSearch search(wish);
    const ChainStep* chain = nullptr;
    search.findBest(&chain);
    if (!chain) state.SkipWithError("no chain");
  }
}

// --- A codec that copies its data

OSErr prepare(Word, CodecDecompressParams* parameters) {
  // Asks for a destination of 32 bits, which lets draw copy rows as they are.
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}
OSErr draw(Word, CodecDecompressParams* parameters) {
  const PixMap& map = parameters->destination;
  // The data has rows of 1920 * 4 = 7680 bytes without gaps, but the destination may pad its rows,
  // so each side advances by its own step.
  const std::int32_t rowBytes = KMGetPixMapPtrRowBytes(&map);
  for (int row = 0; row < height; ++row) {
    std::memcpy(map.baseAddr + std::ptrdiff_t{row} * rowBytes, parameters->data + row * width * 4, width * 4);
  }
  return noErr;
}
constexpr ComponentOperation operations[] = {{ImageCodecPreDecompressSelector, receiveCall<prepare>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};

// The benchmark library may run a function several times to settle on a number of passes, and two
// benchmarks call this one. The static keeps it to a single registration.
Component addCopier() {
  static const Component codec =
      RegisterComponent({{'imdc', 'copy', 'test', 0, 0}, 1, "Copies", operations, {}});
  return codec;
}

void codecAlone(benchmark::State& state) {
  const OwnedInstance codec(OpenComponent(addCopier()));
  const World world;
  const std::vector<char> data(std::size_t{4} * width * height, 7);
  // Filled by hand with what draw reads: the data and the destination. The call that prepares is
  // left out, since draw uses nothing that prepare sets.
  CodecDecompressParams parameters{};
  parameters.data = data.data();
  parameters.destination = **GetPortPixMap(world);
  // Locked before the address is taken, since unlocked pixels may move and draw writes straight to
  // baseAddr.
  LockPixels(GetPortPixMap(world));
  parameters.destination.baseAddr = GetPixBaseAddr(GetPortPixMap(world));
  for (auto _ : state) ImageCodecBandDecompress(codec, &parameters);
}
BENCHMARK(codecAlone);

// The bytes per pixel must fit the type, since they set the size of the data: 4 give 8,294,400
// bytes a frame, 2 give 4,147,200.
void showFrames(benchmark::State& state, OSType type, std::size_t bytesPerPixel) {
  const World world;
  const std::vector<char> data(bytesPerPixel * width * height, 100);
  const ImageDescription image = describe(type);
  const OwnedHandle description(QRMemNewHandle(sizeof image));
  std::memcpy(*Handle{description}, &image, sizeof image);
  ICMSequence sequence = nullptr;
  DecompressSequenceBegin(&sequence, reinterpret_cast<ImageDescriptionHandle>(Handle{description}), world,
                          nullptr, nullptr, nullptr, copyMode, nullptr, 0, 0x200, anyCodec);
  for (auto _ : state) {
    if (DecompressSequenceFrameS(sequence, data.data(), static_cast<std::int32_t>(data.size()), 0, nullptr,
                                 nullptr) != noErr) {
      state.SkipWithError("not drawn");
    }
  }
  CDSequenceEnd(sequence);
}

void frame(benchmark::State& state) {
  // Has to come before the sequence begins, which looks for a codec of type 'copy'.
  addCopier();
  showFrames(state, 'copy', 4);
}
BENCHMARK(frame);

// --- Uncompressed video

void copy(benchmark::State& state) {
  const std::vector<char> data(std::size_t{4} * width * height, 7);
  std::vector<char> to(data.size());
  for (auto _ : state) {
    std::memcpy(to.data(), data.data(), data.size());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copy);

void rawFrame(benchmark::State& state) { showFrames(state, 'raw ', 4); }
BENCHMARK(rawFrame);
void videoFrame(benchmark::State& state) { showFrames(state, '2vuy', 2); }
BENCHMARK(videoFrame);

#ifdef HAS_YARDSTICK
void yardstick(benchmark::State& state) {
  const std::vector<std::uint8_t> data(std::size_t{2} * width * height, 100);
  // Two bytes per pixel become four, so the result takes twice the room.
  std::vector<std::uint8_t> to(2 * data.size());
  for (auto _ : state) {
    libyuv::UYVYToARGB(data.data(), width * 2, to.data(), width * 4, width, height);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(yardstick);
#endif

// The last one, since it takes the delivered codecs away.
BENCHMARK(search)->Arg(10)->Arg(100);

}  // namespace
