// Whole films through the delivered codec 'kfrm', and back.
#include <cmath>
#include <cstring>
#include <map>
#include <string>

#include "frame_codec.h"

namespace {

constexpr int width = 48, height = 32;

// A disc that moves over a picture.
Owned<VIPixelBufferRef> pictureOf(int number) {
  Owned<VIPixelBufferRef> buffer = coloredBuffer(width, height, 0);
  auto* row = static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(buffer));
  for (int v = 0; v < height; ++v, row += VIPixelBufferGetBytesPerRow(buffer)) {
    for (int h = 0; h < width; ++h) {
      const int x = h - 8 - 2 * number, y = v - 16;
      const bool isDisc = x * x + y * y < 36;
      const std::uint8_t pixel[] = {255, static_cast<std::uint8_t>(isDisc ? 250 : h * 5),
                                    static_cast<std::uint8_t>(v * 7), static_cast<std::uint8_t>(h * v)};
      std::memcpy(row + 4 * h, pixel, 4);
    }
  }
  return buffer;
}

struct EncodedFilm : Film {
  struct Data {
    std::string bytes;
    std::uint32_t displayNumber;
    std::uint16_t type;
  };
  std::vector<Data> data;  // in the order in which it is decoded

  EncodedFilm() {
    set('p ok', true);
    onFrame = [this](ICMCompressionSessionRef, ICMEncodedFrame frame) -> OSErr {
      data.push_back({{reinterpret_cast<const char*>(ICMEncodedFrameGetDataPtr(frame)),
                       ICMEncodedFrameGetDataSize(frame)},
                      ICMEncodedFrameGetDisplayNumber(frame),
                      ICMEncodedFrameGetFrameType(frame)});
      return noErr;
    };
  }
  void encode(int count) {
    for (int i = 0; i < count; ++i) {
      ASSERT_EQ(ICMCompressionSessionEncodeFrame(session, pictureOf(i), i * 60, 60, 3, nullptr, nullptr, 0),
                noErr);
    }
    ASSERT_EQ(complete(), noErr);
  }
  std::size_t size() const {
    std::size_t all = 0;
    for (const Data& each : data) all += each.bytes.size();
    return all;
  }
  std::string types() const {
    std::string all;
    for (const Data& each : data) all += static_cast<char>(each.type);
    return all;
  }
  // How far the pictures are from the original ones, at most, on average over a picture.
  double error() const;
};

double EncodedFilm::error() const {
  ImageDescriptionHandle description = nullptr;
  EXPECT_EQ(ICMCompressionSessionGetImageDescription(session, &description), noErr);
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, height, width};
  EXPECT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  ICMSequence sequence = nullptr;
  EXPECT_EQ(DecompressSequenceBegin(&sequence, description, world, nullptr, nullptr, nullptr, 0, nullptr, 0,
                                    512, anyCodec),
            noErr);
  double most = 0;
  for (const Data& each : data) {
    EXPECT_EQ(DecompressSequenceFrameS(sequence, each.bytes.data(),
                                       static_cast<std::int32_t>(each.bytes.size()), 0, nullptr, nullptr),
              noErr);
    const PixMapHandle map = GetPortPixMap(world);
    LockPixels(map);
    const char* const shown = GetPixBaseAddr(map);
    const Owned<VIPixelBufferRef> original = pictureOf(static_cast<int>(each.displayNumber) - 1);
    const auto* row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(original));
    double sum = 0;
    for (int v = 0; v < height; ++v, row += VIPixelBufferGetBytesPerRow(original)) {
      const auto* const drawn =
          reinterpret_cast<const std::uint8_t*>(shown) + v * KMGetPixMapHandleRowBytes(map);
      for (int i = 0; i < 4 * width; ++i) sum += i % 4 == 0 ? 0 : std::abs(row[i] - drawn[i]);
    }
    most = std::max(most, sum / (3 * width * height));
  }
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
  return most;
}

}  // namespace

TEST(EncodingFilms, LosesNothingAtTheBestQuality) {
  EncodedFilm film;
  film.set('qual', std::uint32_t{1024});
  film.set('b ok', true);
  film.set('kyfr', std::int32_t{6});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(9);
  EXPECT_EQ(film.types(), "IPBPBPIPB");
  std::vector<std::uint32_t> order;
  for (const auto& each : film.data) order.push_back(each.displayNumber);
  EXPECT_EQ(order, (std::vector<std::uint32_t>{1, 3, 2, 5, 4, 6, 7, 9, 8}));
  EXPECT_EQ(film.error(), 0);
}

TEST(EncodingFilms, KeepsItsRateInThreePasses) {
  EncodedFilm film;
  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  constexpr int count = 20, rate = 12000;
  film.set('imps', storage.get());
  film.set('b ok', true);
  film.set('qual', std::uint32_t{1024});
  film.set('aver', std::int32_t{rate});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  std::uint32_t mode = 0;
  ASSERT_TRUE(ICMCompressionSessionSupportsMultiPassEncoding(film.session, 0, &mode));
  int passes = 0;
  for (bool isLast = false; !isLast; ++passes) {
    isLast = mode & passEmitsFrames;
    ASSERT_EQ(ICMCompressionSessionBeginPass(film.session, mode, 0), noErr);
    film.encode(count);
    ASSERT_EQ(ICMCompressionSessionEndPass(film.session), noErr);
    bool isDone = false;
    while (!isDone) {
      ASSERT_EQ(ICMCompressionSessionProcessBetweenPasses(film.session, 0, &isDone, &mode), noErr);
    }
  }
  EXPECT_EQ(passes, 3);
  EXPECT_EQ(film.data.size(), std::size_t{count});
  EXPECT_LE(film.size(), std::size_t{rate} * count / 10);
  EXPECT_LT(film.error(), 16);
}

TEST(EncodingFilms, HeedsHardLimits) {
  EncodedFilm film;
  const ICMDataRateLimit limit{6000, 0.5F};
  film.set('hard', limit);
  film.set('qual', std::uint32_t{1024});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(20);
  for (std::size_t first = 0; first + 5 <= film.data.size(); ++first) {
    std::size_t sum = 0;
    for (std::size_t i = first; i < first + 5; ++i) sum += film.data[i].bytes.size();
    EXPECT_LE(sum, 6000u) << first;
  }
  EXPECT_LT(film.error(), 40);
}

// What comes from a file may be anything.
TEST(EncodingFilms, RefuseDamagedFrames) {
  EncodedFilm film;
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(2);
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), noErr);
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, height, width};
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  ICMSequence sequence = nullptr;
  ASSERT_EQ(DecompressSequenceBegin(&sequence, description, world, nullptr, nullptr, nullptr, 0, nullptr, 0,
                                    512, anyCodec),
            noErr);
  const auto draw = [&](const std::string& bytes) {
    return DecompressSequenceFrameS(sequence, bytes.data(), static_cast<std::int32_t>(bytes.size()), 0,
                                    nullptr, nullptr);
  };
  const std::string &key = film.data[0].bytes, &difference = film.data[1].bytes;
  EXPECT_EQ(draw(difference), damagedFrame) << "without the frame before";
  EXPECT_EQ(draw(key.substr(0, 19)), damagedFrame);
  EXPECT_EQ(draw(key.substr(0, key.size() - 1)), damagedFrame);
  for (const std::size_t at : {0, 5, 7, 9, 13}) {
    std::string damaged = key;
    damaged[at] = '\x7F';
    EXPECT_EQ(draw(damaged), damagedFrame) << at;
  }
  EXPECT_EQ(draw(key), noErr);
  EXPECT_EQ(draw(difference), noErr);
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
}
