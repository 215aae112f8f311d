// A compressed image of 1080p in a picture, beside the same image by itself. At most: 1.25 times as long.
#include <benchmark/benchmark.h>

#include <vector>

#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

// Draws one 'rpza' image into a 32-bit world, directly and by playing a picture in which the same
// drawing was recorded. CompressedImage paints its subject, compresses it and then serves as the
// source for both benchmarks. Its constructor also makes its world the current port, so it has to
// exist before OpenPicture and DrawPicture are called.
constexpr Rect bounds{0, 0, 1080, 1920};

class CompressedImage {
 public:
  CompressedImage() {
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    SetGWorld(world_, nullptr);
    // 960 bars of two pixels fill the width of 1920. The red part stays below 65536 (959 * 68 =
    // 65212), while the green part wraps from i = 72 on, where 65592 becomes 56.
    for (std::int16_t i = 0; i < 960; ++i) {
      const RGBColor color{static_cast<std::uint16_t>(i * 68), static_cast<std::uint16_t>(i * 911), 0x8000};
      const Rect bar{0, static_cast<std::int16_t>(2 * i), 1080, static_cast<std::int16_t>(2 * i + 2)};
      RGBForeColor(&color);
      PaintRect(&bar);
    }
    const RGBColor black{};
    RGBForeColor(&black);
    std::int32_t size = 0;
    GetMaxCompressionSize(GetPortPixMap(world_), nullptr, 16, 512, 'rpza', anyCodec, &size);
    // The buffer has the greatest size the codec may need, and is not cut afterwards.
    data.resize(static_cast<std::size_t>(size));
    CompressImage(GetPortPixMap(world_), nullptr, 512, 'rpza', description(), data.data());
  }
  ~CompressedImage() { DisposeGWorld(world_); }
  CompressedImage(const CompressedImage&) = delete;
  CompressedImage& operator=(const CompressedImage&) = delete;

  ImageDescriptionHandle description() const {
    return reinterpret_cast<ImageDescriptionHandle>(Handle{description_});
  }
  OSErr draw() const {
    return DecompressImage(data.data(), description(), GetPortPixMap(world_), nullptr, &bounds, copyMode,
                           nullptr);
  }
  std::vector<char> data;

 private:
  GWorldPtr world_ = nullptr;
  // Members are initialized before the constructor's body runs, so the handle is there when
  // CompressImage gets it.
  const OwnedHandle description_{QRMemNewHandleClear(sizeof(ImageDescription))};
};

void ByItself(benchmark::State& state) {
  const CompressedImage image;
  for (auto _ : state) {
    if (image.draw() != noErr) state.SkipWithError("not drawn");
  }
}
BENCHMARK(ByItself);

void InPicture(benchmark::State& state) {
  const CompressedImage image;
  const PicHandle picture = OpenPicture(&bounds);
  image.draw();
  ClosePicture();
  for (auto _ : state) {
    DrawPicture(picture, &bounds);
    // DrawPicture returns nothing, so its error has to be asked for afterwards.
    if (GVError() != noErr) state.SkipWithError("not drawn");
  }
  KillPicture(picture);
}
BENCHMARK(InPicture);

}  // namespace
