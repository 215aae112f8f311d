// Transfers between pixel buffers, against the plain arithmetic of their formats.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "host/errors.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "imagesession/pixels/loops.h"
#include "kinemo/kinemo.h"
#include "kinemo/pixel_transfers.h"

namespace {

constexpr OSType formats[] = {32, 'BGRA', 'b64a', '2vuy', 'yuvs', 'a2vy', 'r408', 'v408'};

std::string nameOf(OSType format) {
  if (format < 0x10000) return std::to_string(format);
  const Big<OSType> stored = format;
  return {reinterpret_cast<const char*>(&stored), 4};
}

struct Pixel {
  double a, r, g, b;
};

struct Video {
  double y, cb, cr;  // 0 to 1, and around 0
};
Video videoOf(const Pixel& p, bool is709) {
  const double kr = is709 ? 0.2126 : 0.299, kb = is709 ? 0.0722 : 0.114;
  const double y = kr * p.r + (1 - kr - kb) * p.g + kb * p.b;
  return {y / 255, (p.b - y) / 2 / (1 - kb) / 255, (p.r - y) / 2 / (1 - kr) / 255};
}
Pixel pixelOf(double a, const Video& v, bool is709) {
  const double kr = is709 ? 0.2126 : 0.299, kb = is709 ? 0.0722 : 0.114;
  const double r = v.y + 2 * (1 - kr) * v.cr, b = v.y + 2 * (1 - kb) * v.cb;
  const double g = (v.y - kr * r - kb * b) / (1 - kr - kb);
  const auto limited = [](double value) { return std::clamp(value * 255, 0.0, 255.0); };
  return {a, limited(r), limited(g), limited(b)};
}

// One pixel at a time, with the bytes where the format has them.
class Image {
 public:
  Image(OSType format, int width, int height) : format_(format) {
    EXPECT_NE(KMGetPixelSize(format), 0);  // the library describes 'a2vy' to the system when it starts
    EXPECT_EQ(VIPixelBufferCreate(nullptr, width, height, format, nullptr, buffer_.out()), noErr)
        << nameOf(format);
  }
  VIPixelBufferRef buffer() const { return buffer_; }
  int width() const { return VIPixelBufferGetWidth(buffer_); }
  int height() const { return VIPixelBufferGetHeight(buffer_); }
  bool is709 = false;

  Pixel at(int x, int y) const {
    const std::uint8_t* const p = place(x, y);
    const auto chroma = [](double c) { return (c - 128) / 224; };
    switch (format_) {
      case 'BGRA':
        return {double(p[3]), double(p[2]), double(p[1]), double(p[0])};
      case 'b64a':
        return {p[0] + p[1] / 256.0, p[2] + p[3] / 256.0, p[4] + p[5] / 256.0, p[6] + p[7] / 256.0};
      case 'r408':
        return pixelOf(p[0], {p[1] / 219.0, chroma(p[2]), chroma(p[3])}, is709);
      case 'v408':
        return pixelOf((p[3] - 16) * 255 / 219.0, {(p[1] - 16) / 219.0, chroma(p[0]), chroma(p[2])}, is709);
      case '2vuy':
      case 'yuvs':
      case 'a2vy': {
        const int y0 = format_ == 'yuvs' ? 0 : 1, cb = 1 - y0;
        const double alpha = format_ == 'a2vy' ? *alphaPlace(x, y) : 255;
        return pixelOf(alpha, {(p[y0 + x % 2 * 2] - 16) / 219.0, chroma(p[cb]), chroma(p[cb + 2])}, is709);
      }
      default:
        return {double(p[0]), double(p[1]), double(p[2]), double(p[3])};
    }
  }

  void set(int x, int y, const Pixel& pixel) {
    std::uint8_t* const p = place(x, y);
    const auto byte = [](double value) { return static_cast<std::uint8_t>(std::lround(value)); };
    const Video v = videoOf(pixel, is709);
    const std::uint8_t luma = byte(16 + 219 * v.y), blue = byte(128 + 224 * v.cb),
                       red = byte(128 + 224 * v.cr);
    const std::uint8_t a = byte(pixel.a), r = byte(pixel.r), g = byte(pixel.g), b = byte(pixel.b);
    const auto store = [&](std::initializer_list<std::uint8_t> bytes) {
      std::copy(bytes.begin(), bytes.end(), p);
    };
    switch (format_) {
      case 'BGRA':
        return store({b, g, r, a});
      case 'b64a':
        return store({a, a, r, r, g, g, b, b});
      case 'r408':
        return store({a, static_cast<std::uint8_t>(luma - 16), blue, red});
      case 'v408':
        return store({blue, luma, red, byte(16 + pixel.a * 219 / 255)});
      case '2vuy':
      case 'yuvs':
      case 'a2vy': {
        const int y0 = format_ == 'yuvs' ? 0 : 1, cb = 1 - y0;
        p[y0 + x % 2 * 2] = luma;
        p[cb] = blue;
        p[cb + 2] = red;
        if (format_ == 'a2vy') *alphaPlace(x, y) = a;
        return;
      }
      default:
        return store({a, r, g, b});
    }
  }

  void fill(const std::function<Pixel(int, int)>& color) {
    for (int y = 0; y < height(); ++y) {
      for (int x = 0; x < width(); ++x) set(x, y, color(x, y));
    }
  }

  void attach(MRStringRef key, double number) {
    VIBufferSetAttachment(buffer_, key,
                          Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberFloat64, &number)),
                          kVIAttachmentModeShouldPropagate);
  }
  void setAperture(const int (&sides)[4]) {
    const MRStringRef keys[] = {kVIImageBufferCleanApertureWidthKey, kVIImageBufferCleanApertureHeightKey,
                                kVIImageBufferCleanApertureHorizontalOffsetKey,
                                kVIImageBufferCleanApertureVerticalOffsetKey};
    const Owned<MRMutableDictionaryRef> aperture(
        MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
    for (int i = 0; i < 4; ++i) {
      MRDictionaryAddValue(aperture, keys[i],
                           Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &sides[i])));
    }
    VIBufferSetAttachment(buffer_, kVIImageBufferCleanApertureKey, aperture,
                          kVIAttachmentModeShouldPropagate);
  }

 private:
  std::uint8_t* place(int x, int y) const {
    const bool isPlanar = VIPixelBufferIsPlanar(buffer_);
    auto* const base = static_cast<std::uint8_t*>(isPlanar ? VIPixelBufferGetBaseAddressOfPlane(buffer_, 0)
                                                           : VIPixelBufferGetBaseAddress(buffer_));
    const std::size_t rowBytes =
        isPlanar ? VIPixelBufferGetBytesPerRowOfPlane(buffer_, 0) : VIPixelBufferGetBytesPerRow(buffer_);
    const bool isPair = format_ == '2vuy' || format_ == 'yuvs' || format_ == 'a2vy';
    return base + y * rowBytes + (isPair ? x / 2 * 4 : format_ == 'b64a' ? x * 8 : x * 4);
  }
  std::uint8_t* alphaPlace(int x, int y) const {
    return static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddressOfPlane(buffer_, 1)) +
           y * VIPixelBufferGetBytesPerRowOfPlane(buffer_, 1) + x;
  }

  OSType format_;
  Owned<VIPixelBufferRef> buffer_;
};

Pixel gradient(int x, int y) {
  const int pair = x / 2 * 2;
  return {255.0 - y, 60.0 + 2 * pair, 180.0 - 2 * y, 90.0 + pair + y};
}

double difference(const Pixel& a, const Pixel& b) {
  return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

// The part of a buffer that is read or written.
struct Part {
  int x, y, width, height;
  bool contains(int h, int v) const { return h >= x && h < x + width && v >= y && v < y + height; }
};

// The largest difference to the source's pixels, each looked up where it must come from.
double worstPixel(const Image& from, const Part& source, const Image& to, const Part& destination) {
  double worst = 0;
  const bool isScaled = source.width != destination.width || source.height != destination.height;
  for (int y = destination.y; y < destination.y + destination.height; ++y) {
    for (int x = destination.x; x < destination.x + destination.width; ++x) {
      const int h = source.x + (2 * (x - destination.x) + 1) * source.width / (2 * destination.width);
      const int v = source.y + (2 * (y - destination.y) + 1) * source.height / (2 * destination.height);
      double least = difference(to.at(x, y), from.at(h, v));
      for (int other = h - 1; isScaled && other <= h + 1; ++other) {
        if (source.contains(other, v)) least = std::min(least, difference(to.at(x, y), from.at(other, v)));
      }
      worst = std::max(worst, least);
    }
  }
  return worst;
}

bool isBlackOutside(const Image& image, const Part& part) {
  for (int y = 0; y < image.height(); ++y) {
    for (int x = 0; x < image.width(); ++x) {
      if (!part.contains(x, y) && difference(image.at(x, y), {255, 0, 0, 0}) > 0) return false;
    }
  }
  return true;
}

bool hasAttachment(const Image& image, MRStringRef key) {
  return VIBufferGetAttachment(image.buffer(), key, nullptr) != nullptr;
}

}  // namespace

TEST(Transfers, KeepThePictureBetweenAllFormats) {
  const struct {
    const char* name;
    int width, height;  // of the destination
    OSType mode;
    int sourceAperture[4], destinationAperture[4];
    Part source, destination;
  } cases[] = {
      {"same size", 37, 23, 0, {}, {}, {0, 0, 37, 23}, {0, 0, 37, 23}},
      {"larger", 51, 31, 0, {}, {}, {0, 0, 37, 23}, {0, 0, 51, 31}},
      {"narrower", 19, 23, 0, {}, {}, {0, 0, 37, 23}, {0, 0, 19, 23}},
      {"apertures", 41, 29, 'sc2c', {20, 11, 0, 2}, {24, 15, 0, -1}, {8, 8, 20, 11}, {8, 6, 24, 15}},
  };
  for (const auto& each : cases) {
    for (const OSType s : formats) {
      Image source(s, 37, 23);
      source.fill(gradient);
      if (each.sourceAperture[0]) source.setAperture(each.sourceAperture);
      for (const OSType d : formats) {
        SCOPED_TRACE(std::string(each.name) + ", " + nameOf(s) + " to " + nameOf(d));
        Image destination(d, each.width, each.height);
        if (each.destinationAperture[0]) destination.setAperture(each.destinationAperture);
        ASSERT_EQ(
            icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination.buffer(), each.mode, 0),
            noErr);
        EXPECT_LE(worstPixel(source, each.source, destination, each.destination), 8);
        EXPECT_TRUE(d == 'b64a' || isBlackOutside(destination, each.destination));
      }
    }
  }
}

// Long rows are converted in another way than short ones.
TEST(Transfers, GiveTheSameBytesForEveryLength) {
  for (const OSType format : {'2vuy', 'yuvs'}) {
    for (const bool is709 : {false, true}) {
      std::vector<std::uint8_t> video(4096);
      for (std::size_t i = 0; i < video.size(); ++i)
        video[i] = static_cast<std::uint8_t>(i * i * 7 + i / 256 * 31 + i);
      std::vector<std::uint8_t> whole(video.size() * 2), single(whole.size());
      readPixels(format, video.data(), nullptr, video.size() / 2, is709, whole.data());
      for (std::size_t i = 0; i < video.size(); i += 4) {
        readPixels(format, &video[i], nullptr, 2, is709, &single[2 * i]);
      }
      EXPECT_EQ(whole, single);
    }
  }
}

TEST(Transfers, CorrectGamma) {
  for (const OSType s : {32, int{'2vuy'}, int{'yuvs'}, int{'a2vy'}}) {
    for (const OSType d : {32, int{'2vuy'}, int{'yuvs'}, int{'a2vy'}}) {
      for (const int width : {37, 51}) {
        SCOPED_TRACE(nameOf(s) + " to " + nameOf(d) + ", " + std::to_string(width));
        Image source(s, 37, 5), destination(d, width, 5);
        source.fill([](int, int y) { return Pixel{255, 50.0 * y, 50.0 * y, 50.0 * y}; });
        source.attach(kVIImageBufferGammaLevelKey, 2.2);
        destination.attach(kVIImageBufferGammaLevelKey, 1.8);
        ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination.buffer(), 0, 0),
                  noErr);
        for (int y = 0; y < 5; ++y) {
          const double expected = 255 * std::pow(50.0 * y / 255, 2.2 / 1.8);
          EXPECT_NEAR(destination.at(width - 1, y).g, expected, 4.5) << y;
        }
      }
    }
  }
}

// A wide picture in a narrow place and the other way round.
TEST(Transfers, FitTheShape) {
  const struct {
    OSType mode;
    int width, height;
    Part source, destination;
  } cases[] = {{'lett', 40, 40, {0, 0, 64, 32}, {0, 10, 40, 20}},
               {'lett', 80, 20, {0, 0, 64, 32}, {20, 0, 40, 20}},
               {'trim', 40, 40, {16, 0, 32, 32}, {0, 0, 40, 40}},
               {'trim', 80, 20, {0, 8, 64, 16}, {0, 0, 80, 20}},
               // Nothing is left of so thin a picture.
               {'lett', 1, 200, {0, 0, 64, 32}, {0, 100, 1, 0}}};
  Image source(32, 64, 32);
  source.fill(gradient);
  for (const auto& each : cases) {
    Image destination('2vuy', each.width, each.height);
    ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination.buffer(), each.mode, 0),
              noErr);
    EXPECT_LE(worstPixel(source, each.source, destination, each.destination), 8);
    EXPECT_TRUE(isBlackOutside(destination, each.destination));
  }
}

TEST(Transfers, HandOnWhatTheDestinationDoesNotStateItself) {
  const auto state709 = [](Image& image) {
    VIBufferSetAttachment(image.buffer(), kVIImageBufferYCbCrMatrixKey, kVIImageBufferYCbCrMatrix_ITU_R_709_2,
                          kVIAttachmentModeShouldPropagate);
    image.is709 = true;
  };
  Image source('2vuy', 37, 23), plain('yuvs', 37, 23), rgb(32, 37, 23), other('yuvs', 37, 23);
  state709(source);
  source.fill(gradient);
  source.setAperture({30, 20, 0, 0});
  source.attach(kVIImageBufferGammaLevelKey, 2.2);
  VIBufferSetAttachment(other.buffer(), kVIImageBufferYCbCrMatrixKey, kVIImageBufferYCbCrMatrix_ITU_R_601_4,
                        kVIAttachmentModeShouldPropagate);
  plain.is709 = true;  // as the copy will say
  ICMPixelConversionHelper helper;
  ASSERT_EQ(ICMCreatePixelConversionHelper(&helper), noErr);
  constexpr Part all{0, 0, 37, 23};
  for (Image* const each : {&plain, &rgb, &other, &rgb, &plain}) {
    ASSERT_EQ(ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), each->buffer(), helper, 0, 0),
              noErr);
    EXPECT_LE(worstPixel(source, all, *each, all), 4);
    EXPECT_TRUE(hasAttachment(*each, kVIImageBufferGammaLevelKey));
    EXPECT_FALSE(hasAttachment(*each, kVIImageBufferCleanApertureKey));
    EXPECT_EQ(hasAttachment(*each, kVIImageBufferYCbCrMatrixKey), each != &rgb);
  }
  ICMReleasePixelConversionHelper(helper);
  EXPECT_EQ(ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), rgb.buffer(), nullptr, 0, 0),
            paramErr);
}

// Whatever road is taken, the next picture goes into the next buffer.
TEST(Transfers, GoOnWithOtherBuffers) {
  for (const bool isOldSystem : {false, true}) {
    VIHidePixelFormatDescriptionCreateWithPixelFormatType(isOldSystem);
    for (const OSType d : {OSType{32}, OSType{'BGRA'}}) {
      ICMPixelConversionHelper helper;
      ASSERT_EQ(ICMCreatePixelConversionHelper(&helper), noErr);
      for (int i = 0; i < 4; ++i) {
        Image source('BGRA', 20, 10), destination(d, 20, 10);
        source.fill([&](int, int) { return Pixel{255, i * 50.0, 0, 9}; });
        ASSERT_EQ(ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), destination.buffer(), helper,
                                                                0, 0),
                  noErr);
        EXPECT_EQ(destination.at(19, 9).r, i * 50) << nameOf(d);
      }
      ICMReleasePixelConversionHelper(helper);
    }
  }
  VIHidePixelFormatDescriptionCreateWithPixelFormatType(false);
}
