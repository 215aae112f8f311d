// Transfers between pixel buffers, against the plain arithmetic of their formats.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "host/errors.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "host/vistrel/rows/loops.h"
#include "imagesession/transfer/conversion.h"
#include "kinemo/kinemo.h"
#include "picture_parts.h"

// A client's memory ends with the last pixel, or with its pair.
TEST(Transfers, TouchNothingBehindTheLastPixel) {
  // Odd and even widths, each without scaling or with it. 10 by 4 from 1 by 200 both widens and
  // shrinks.
  const struct {
    int width, height, sourceWidth, sourceHeight;
  } cases[] = {{1, 3, 1, 3}, {13, 5, 13, 5}, {13, 5, 8, 9}, {10, 4, 1, 200}};
  for (const OSType format : {OSType{32}, OSType{'BGRA'}, OSType{'b64a'}, OSType{'2vuy'}, OSType{'yuvs'},
                              OSType{'r408'}, OSType{'v408'}}) {
    for (const auto& each : cases) {
      const PlainImage source('2vuy', each.sourceWidth, each.sourceHeight);
      // Rows without padding, so the last one ends exactly at size and whatever is written behind
      // it falls into the 64 bytes that follow.
      const std::size_t rowBytes = findPixelFormat(format)->bytesOf(static_cast<std::size_t>(each.width)),
                        size = rowBytes * static_cast<std::size_t>(each.height);
      std::vector<std::uint8_t> memory(size + 64, 0xA5);
      Owned<VIPixelBufferRef> destination;
      ASSERT_EQ(VIPixelBufferCreateWithBytes(nullptr, each.width, each.height, format, memory.data(),
                                             rowBytes, nullptr, nullptr, nullptr, destination.out()),
                noErr);
      ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination, 'lett', 0), noErr);
      // All 64 bytes still have to hold the value that the memory was filled with.
      EXPECT_EQ(std::count(memory.begin() + static_cast<std::ptrdiff_t>(size), memory.end(), 0xA5), 64)
          << nameOf(format) << ", " << each.width << " from " << each.sourceWidth;
    }
  }
}

// Cameras and decoders deliver planes in memory of their own, and say how long the rows of the first one are.
TEST(Transfers, TakePlanesFromMemoryOfClients) {
  for (const OSType format : {OSType{'y420'}, OSType{'a2vy'}}) {
    // Both sides are odd, so planes with fewer columns or rows than the picture have to be
    // rounded.
    const PlainImage picture(format, 19, 9);
    picture.fill(gradient);
    Owned<VIPixelBufferRef> wrapped;
    // Only one address and the length of the first plane's rows are given; where the other planes
    // begin has to follow from these. The memory stays that of picture, which lives longer than
    // the wrapper.
    ASSERT_EQ(
        VIPixelBufferCreateWithBytes(nullptr, 19, 9, format, VIPixelBufferGetBaseAddress(picture.buffer()),
                                     VIPixelBufferGetBytesPerRowOfPlane(picture.buffer(), 0), nullptr,
                                     nullptr, nullptr, wrapped.out()),
        noErr);
    const PlainImage source(wrapped);
    // Once in the same size and once enlarged.
    for (const Part& part : {Part{0, 0, 19, 9}, Part{0, 0, 27, 13}}) {
      SCOPED_TRACE(nameOf(format) + ", " + std::to_string(part.width));
      const PlainImage copy(32, part.width, part.height);
      ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(wrapped, copy.buffer(), 'sc2c', 0), noErr);
      EXPECT_LE(worstPixel(source, {0, 0, 19, 9}, copy, part), 8);
    }
  }
}

// Where pixels share nothing, a row of an odd number of them has no room for another one.
TEST(Transfers, KeepToPlanesOfOddWidth) {
  constexpr int width = 5, height = 2;
  constexpr std::uint8_t untouched = 0xA5;
  for (const OSType code : {OSType{'y420'}, OSType{'a2vy'}}) {
    const PixelFormat* const format = findPixelFormat(code);
    // The plane that has a byte for every pixel, which the next line makes sure of.
    const std::size_t single = code == 'y420' ? 0 : 1;
    ASSERT_EQ(format->bytesOf(width, single), std::size_t{width});
    std::array<std::array<std::uint8_t, 64>, 3> memory;
    PixelArea area{format, width};
    for (std::size_t i = 0; i < 3; ++i) {
      memory[i].fill(untouched);
      // The rows follow each other without a gap: a sixth pixel of the upper row would be the
      // first of the lower one.
      area.planes[i] = {memory[i].data(), static_cast<std::ptrdiff_t>(format->bytesOf(width, i))};
    }
    constexpr std::uint8_t white[4 * width] = {255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
                                               255, 255, 255, 255, 255, 255, 255, 255, 255, 255};
    // Starts at an even and at an odd pixel, and in both cases ends with the last one of the row:
    // five pixels from 0, four from 1.
    for (const int x : {0, 1}) {
      // From the last row up. If the upper row were written first, the lower one would cover what
      // had run over into it, and nothing would be noticed.
      for (int y = height - 1; y >= 0; --y) writeRow(area, x, y, width - x, white);
      for (int y = 0; y < height; ++y) {
        std::uint8_t pixels[4 * width] = {};
        readRow(area, x, y, width - x, pixels);
        EXPECT_EQ(std::memcmp(pixels, white, 4 * static_cast<std::size_t>(width - x)), 0) << x << ", " << y;
      }
      // Two rows of five bytes fill 0 to 9, so byte 10 is the first that the lower row could reach
      // by mistake.
      EXPECT_EQ(memory[single][width * height], untouched) << x;
    }
  }
}

// Long rows are converted in another way than short ones.
TEST(Transfers, GiveTheSameBytesForEveryLength) {
  for (const OSType format : {'2vuy', 'yuvs'}) {
    for (const bool is709 : {false, true}) {
      std::vector<std::uint8_t> video(4096);
      // The squares alone repeat after 256 bytes. The middle term moves each such block on by 31,
      // so that byte 0 is 0 and byte 256 is 31.
      for (std::size_t i = 0; i < video.size(); ++i)
        video[i] = static_cast<std::uint8_t>(i * i * 7 + i / 256 * 31 + i);
      // Two bytes of video make a pixel, and a pixel becomes four bytes, hence twice the size.
      std::vector<std::uint8_t> whole(video.size() * 2), single(whole.size());
      readPixels(format, video.data(), nullptr, video.size() / 2, is709, whole.data());
      // Four bytes are the smallest piece, as two pixels share their colour. Their eight bytes of
      // result belong at twice the offset, and must equal those of the one long call without any
      // tolerance.
      for (std::size_t i = 0; i < video.size(); i += 4) {
        readPixels(format, &video[i], nullptr, 2, is709, &single[2 * i]);
      }
      EXPECT_EQ(whole, single);
    }
  }
}

// Rows of packed colours: each number becomes the nearest of 256, and the other way round.
TEST(Transfers, GivePackedColorsTheirNearest) {
  constexpr int width = 301, height = 256;
  constexpr std::size_t parts = 4;
  for (const OSType format : {OSType{24}, OSType{'24BG'}, OSType{'L555'}, OSType{'5551'}, OSType{'L565'},
                              OSType{'B565'}, OSType{'RGBA'}, OSType{'b64a'}, OSType{'b48r'}}) {
    SCOPED_TRACE(nameOf(format));
    const PlainImage given(format, width, height), made(format, width, height);
    const PixelArea from = areaOf(given.buffer()), to = areaOf(made.buffer());
    const std::size_t bytes = from.format->bytesOf(width);
    std::vector<std::uint8_t> argb(parts * width), wanted(argb.size()), plain(bytes);
    // Begins with the same number in every format, so a failure can be repeated. Only the top byte
    // of each number is used, since the low bits of such a generator repeat after few steps.
    std::uint32_t number = 1;
    for (int y = 0; y < height; ++y) {
      for (std::size_t i = 0; i < bytes; ++i)
        from.row(y)[i] = static_cast<std::uint8_t>((number = number * 69069 + 1) >> 24);
      readRow(from, 0, y, width, argb.data());
      for (int x = 0; x < width; ++x) {
        const Pixel pixel = given.at(x, y);
        const double levels[] = {pixel.a, pixel.r, pixel.g, pixel.b};
        for (std::size_t i = 0; i < parts; ++i) {
          // The exact level is rounded to the nearest whole one: 131.6 has to be read as 132.
          wanted[parts * static_cast<std::size_t>(x) + i] = static_cast<std::uint8_t>(std::lround(levels[i]));
        }
      }
      ASSERT_EQ(argb, wanted) << y;

      // New levels for the other direction, alpha included, that owe nothing to the row just read.
      for (std::uint8_t& each : argb) each = static_cast<std::uint8_t>((number = number * 69069 + 1) >> 24);
      for (int x = 0; x < width; ++x) {
        const std::uint8_t* const pixel = &argb[parts * static_cast<std::size_t>(x)];
        made.set(x, y, {double(pixel[0]), double(pixel[1]), double(pixel[2]), double(pixel[3])});
      }
      // writeRow goes over the same row of the same buffer, so the plain result is put aside
      // first.
      std::copy_n(to.row(y), bytes, plain.begin());
      writeRow(to, 0, y, width, argb.data());
      ASSERT_TRUE(std::equal(plain.begin(), plain.end(), to.row(y))) << y;
    }
  }
}

TEST(Transfers, CorrectGamma) {
  for (const OSType s : plainFormats()) {
    for (const OSType format : plainFormats()) {
      for (const int width : {19, 27}) {
        SCOPED_TRACE(nameOf(s) + " to " + nameOf(format) + ", " + std::to_string(width));
        const PlainImage source(s, 19, 5), destination(format, width, 5);
        // Each row has one grey, from 0 to 200. The height stays 5 in the copy, so scaling the
        // width mixes no two greys.
        source.fill([](int, int y) { return Pixel{255, 50.0 * y, 50.0 * y, 50.0 * y}; });
        source.attach(kVIImageBufferGammaLevelKey, 2.2);
        destination.attach(kVIImageBufferGammaLevelKey, 1.8);
        ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination.buffer(), 0, 0),
                  noErr);
        const double tolerance = hasFewBits(s) || hasFewBits(format) ? 12 : 4.5;
        for (int y = 0; y < 5; ++y) {
          // Taken from what the source really holds, not from 50 * y, so that the rounding of its
          // format is not counted as an error of the transfer. A grey of 100 becomes 255 * (100 /
          // 255) ^ (2.2 / 1.8), about 81.
          const double expected = 255 * std::pow(source.at(0, y).g / 255, 2.2 / 1.8);
          EXPECT_NEAR(destination.at(width - 1, y).g, expected, tolerance) << y;
        }
      }
    }
  }
}

// A wide picture in a narrow place and the other way round.
TEST(Transfers, FitTheShape) {
  // With 'lett' the whole picture is shown between black bars: 64 by 32 in 40 by 40 becomes 40 by
  // 20, with 10 rows above. With 'trim' the place is filled and the picture cut: 80 by 20 is four
  // to one, so of 32 rows the middle 16 are left, from row 8 on. For 1 by 200 the cut would be
  // 0.16 columns wide, and is kept at one.
  const struct {
    OSType mode;
    int width, height;
    Part source, destination;
  } cases[] = {{'lett', 40, 40, {0, 0, 64, 32}, {0, 10, 40, 20}},
               {'lett', 80, 20, {0, 0, 64, 32}, {20, 0, 40, 20}},
               {'trim', 40, 40, {16, 0, 32, 32}, {0, 0, 40, 40}},
               {'trim', 80, 20, {0, 8, 64, 16}, {0, 0, 80, 20}},
               // Of so thin a part one column is left.
               {'trim', 1, 200, {31, 0, 1, 32}, {0, 0, 1, 200}},
               // Nothing is left of so thin a picture.
               {'lett', 1, 200, {0, 0, 64, 32}, {0, 100, 1, 0}}};
  PlainImage source(32, 64, 32);
  source.fill(gradient);
  for (const auto& each : cases) {
    PlainImage destination('2vuy', each.width, each.height);
    ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(source.buffer(), destination.buffer(), each.mode, 0),
              noErr);
    EXPECT_LE(worstPixel(source, each.source, destination, each.destination), 8);
    // Where the destination part has no height, this asks for black everywhere.
    EXPECT_TRUE(isBlackOutside(destination, each.destination));
  }
}

TEST(Transfers, HandOnWhatTheDestinationDoesNotStateItself) {
  PlainImage source('2vuy', 37, 23), plain('yuvs', 37, 23), rgb(32, 37, 23), other('yuvs', 37, 23);
  // Stated before the picture is filled, because the plain image computes its video values with
  // the matrix that it finds on the buffer.
  source.attach(kVIImageBufferYCbCrMatrixKey, kVIImageBufferYCbCrMatrix_ITU_R_709_2);
  source.fill(gradient);
  source.setAperture({30, 20, 0, 0});
  source.attach(kVIImageBufferGammaLevelKey, 2.2);
  // This one states a matrix of its own, which the transfer has to convert to, as the comparison
  // of colours shows.
  other.attach(kVIImageBufferYCbCrMatrixKey, kVIImageBufferYCbCrMatrix_ITU_R_601_4);
  ICMPixelConversionHelper helper;
  ASSERT_EQ(ICMCreatePixelConversionHelper(&helper), noErr);
  constexpr Part all{0, 0, 37, 23};
  // One helper serves all of them, and two come twice, so that nothing it remembers of one
  // destination may spoil the next.
  for (PlainImage* const each : {&plain, &rgb, &other, &rgb, &plain}) {
    ASSERT_EQ(ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), each->buffer(), helper, 0, 0),
              noErr);
    EXPECT_LE(worstPixel(source, all, *each, all), 4);
    EXPECT_TRUE(each->has(kVIImageBufferGammaLevelKey));
    // The source's aperture is not handed on: the whole picture was copied, and is compared as a
    // whole.
    EXPECT_FALSE(each->has(kVIImageBufferCleanApertureKey));
    // A matrix is of use only to video, so the RGB buffer gets none.
    EXPECT_EQ(each->has(kVIImageBufferYCbCrMatrixKey), each != &rgb);
  }
  ICMReleasePixelConversionHelper(helper);
  EXPECT_EQ(ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), rgb.buffer(), nullptr, 0, 0),
            paramErr);
}

// Whatever road is taken, the next picture goes into the next buffer.
TEST(Transfers, GoOnWithOtherBuffers) {
  for (const bool isOldSystem : {false, true}) {
    // The setting lasts beyond this test, so it is turned off again at the end.
    VIHidePixelFormatDescriptionCreateWithPixelFormatType(isOldSystem);
    for (const OSType d : {OSType{32}, OSType{'BGRA'}}) {
      ICMPixelConversionHelper helper;
      ASSERT_EQ(ICMCreatePixelConversionHelper(&helper), noErr);
      // Every round has new buffers and another red, 0, 50, 100 and 150. A helper that still read
      // from or wrote to an earlier buffer would give a wrong one.
      for (int i = 0; i < 4; ++i) {
        PlainImage source('BGRA', 20, 10), destination(d, 20, 10);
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

TEST(Transfers, AskForNoGammaOfAnEarlierBuffer) {
  ICMPixelConversionHelper helper;
  ASSERT_EQ(ICMCreatePixelConversionHelper(&helper), noErr);
  // The second destination states no gamma. The helper's world must then ask for 0, not for the
  // 1.8 of the first.
  for (const double gamma : {1.8, 0.0}) {
    const PlainImage source('BGRA', 20, 10), destination('RGBA', 20, 10);
    if (gamma != 0) destination.attach(kVIImageBufferGammaLevelKey, gamma);
    ASSERT_EQ(
        ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), destination.buffer(), helper, 0, 0),
        noErr);
    // The level is a fixed-point number with 16 bits of fraction: 1.8 is 117964.8, so it may be
    // off by the rounding.
    EXPECT_NEAR(KMGetPixMapHandleRequestedGammaLevel(GetPortPixMap(helper->world)), gamma * 65536, 1);
  }
  ICMReleasePixelConversionHelper(helper);
}

TEST(Transfers, GoOnAfterMemoryWasShort) {
  constexpr Part all{0, 0, 19, 9};
  const PlainImage source('BGRA', 19, 9);
  source.fill(gradient);
  int n = 0;
  // Each round lets memory fail one request later, with a new helper, until a round ends without a
  // failure because the copy needed fewer requests.
  for (bool happened = true; happened;) {
    SCOPED_TRACE(++n);
    ICMPixelConversionHelper helper;
    ASSERT_EQ(ICMCreatePixelConversionHelper(&helper), noErr);
    const PlainImage first('v210', 19, 9), next('v210', 19, 9);
    const auto copyTo = [&](const PlainImage& image) {
      return ICMCopyFromPixelBufferToPixelBufferWithHelper(source.buffer(), image.buffer(), helper, 0, 0);
    };
    OSErr error;
    {
      const MemoryFailure failure(n);
      error = copyTo(first);
      // Asked while the failure is still in force. The end of this block lifts it, so that the
      // second copy has all the memory it needs.
      happened = failure.happened();
    }
    // A copy may get by without the memory it was refused, but when it reports success the picture
    // has to be right.
    ASSERT_TRUE(error != noErr || worstPixel(source, all, first, all) <= 8);
    ASSERT_EQ(copyTo(next), noErr);
    ASSERT_LE(worstPixel(source, all, next, all), 8);
    ICMReleasePixelConversionHelper(helper);
  }
  // Shows that many requests were really refused. If none had been, the loop would have ended with
  // n at 1.
  EXPECT_GT(n, 50);
}
