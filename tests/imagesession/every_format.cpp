// Pictures from every pixel format to every other one, on each road that there is, against the plain
// arithmetic of the formats.
#include <gtest/gtest.h>

#include "deliveries.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "imagesession/decompression/options.h"
#include "imagesession/transfer/conversion.h"
#include "picture_parts.h"

namespace {

// One row of a table. The parts say which pixels of the source must land on which pixels of the
// destination. An aperture whose first number is 0 and a matrix that is null are not attached at
// all.
struct Case {
  const char* name;
  int width, height;  // of the destination
  std::array<int, 4> sourceAperture, destinationAperture;
  Part source, destination;
  MRStringRef sourceMatrix = nullptr, destinationMatrix = nullptr;
};

// The accuracy that both the sequence and the session are asked for. The session takes it by
// address and size, so it must stay an object of 32 bits.
constexpr std::int32_t exact = 0x3FF;

struct Description {
  // EXPECT and not ASSERT, as ASSERT returns from the function and fits neither a constructor nor
  // the roads below, which return a buffer.
  explicit Description(const PlainImage& image) : handle(QRMemNewHandleClear(sizeof(ImageDescription))) {
    EXPECT_EQ(ICMUpdateImageDescriptionForVIPixelBuffer(image.buffer(), *this, nullptr), noErr);
  }
  operator ImageDescriptionHandle() const { return reinterpret_cast<ImageDescriptionHandle>(Handle{handle}); }
  const OwnedHandle handle;
};

// Counts whole rows with their padding, which may be more than the width times the size of a
// pixel.
std::int32_t sizeOf(const PlainImage& image) {
  return static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(image.buffer())) * image.height();
}

// The case is not needed here: the buffers themselves carry the apertures and matrices that the
// test has attached.
Owned<VIPixelBufferRef> byTransfer(const PlainImage& from, const Case&, const PlainImage& to) {
  EXPECT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(from.buffer(), to.buffer(), 'sc2c', 0), noErr);
  return Owned<VIPixelBufferRef>::retained(to.buffer());
}

Owned<VIPixelBufferRef> bySequence(const PlainImage& from, const Case& each, const PlainImage& to) {
  // A Rect holds top, left, bottom, right in 16 bits, the last two exclusive: the part {4, 2, 10,
  // 4} becomes 2, 4, 6, 14.
  const auto rectOf = [](const Part& part) {
    const auto side = [](int place) { return static_cast<std::int16_t>(place); };
    return Rect{side(part.y), side(part.x), side(part.y + part.height), side(part.x + part.width)};
  };
  const Rect source = rectOf(each.source), destination = rectOf(each.destination),
             all = rectOf({0, 0, each.width, each.height});
  MatrixRecord matrix;
  RectMatrix(&matrix, &source, &destination);
  GWorldPtr world = nullptr;
  EXPECT_EQ(KMNewGWorldFromPtr(&world, VIPixelBufferGetPixelFormatType(to.buffer()), &all, nullptr, nullptr,
                               0, VIPixelBufferGetBaseAddress(to.buffer()),
                               static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(to.buffer()))),
            noErr);
  ICMSequence sequence = nullptr;
  EXPECT_EQ(DecompressSequenceBegin(&sequence, Description(from), world, nullptr, &source, &matrix, copyMode,
                                    nullptr, 0, exact, anyCodec),
            noErr);
  EXPECT_EQ(DecompressSequenceFrameS(sequence, VIPixelBufferGetBaseAddress(from.buffer()), sizeOf(from), 0,
                                     nullptr, nullptr),
            noErr);
  // The sequence was begun with this world as its target, so it ends before the world is disposed
  // of.
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
  return Owned<VIPixelBufferRef>::retained(to.buffer());
}

// Here the destination is only a pattern: its format, size and aperture become wishes, and the
// picture comes back in the buffer that the session delivers. If none is delivered, the result is
// empty and the caller has to check it.
Owned<VIPixelBufferRef> bySession(const PlainImage& from, const Case& each, const PlainImage& to) {
  const Owned<MRMutableDictionaryRef> wishes(MRDictionaryCreateMutableCopy(
      nullptr, attributesOf({{kVIPixelBufferPixelFormatTypeKey,
                              static_cast<std::int32_t>(VIPixelBufferGetPixelFormatType(to.buffer()))},
                             {kVIPixelBufferWidthKey, each.width},
                             {kVIPixelBufferHeightKey, each.height}})));
  if (const MRTypeRef aperture =
          VIBufferGetAttachment(to.buffer(), kVIImageBufferCleanApertureKey, nullptr)) {
    // The mode stretches each side on its own. This matters because 10 by 4 to 12 by 6 also
    // changes the shape.
    MRDictionarySetValue(wishes, kVIImageBufferCleanApertureKey, aperture);
    MRDictionarySetValue(wishes, kICMScalingModeKey, MRLiteral("StretchCleanAperture"));
  }
  Owned<ICMDecompressionSessionOptionsRef> options;
  EXPECT_EQ(ICMDecompressionSessionOptionsCreate(nullptr, options.out()), noErr);
  EXPECT_EQ(ICMDecompressionSessionOptionsSetProperty(options, 'idso', 'acur', sizeof exact, &exact), noErr);
  // Declared before the session, so that it is destroyed after it and outlives whatever the
  // session still reports while it is released.
  Deliveries deliveries;
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  Owned<ICMDecompressionSessionRef> session;
  EXPECT_EQ(
      ICMDecompressionSessionCreate(nullptr, Description(from), options, wishes, &record, session.out()),
      noErr);
  EXPECT_EQ(ICMDecompressionSessionDecodeFrame(session, VIPixelBufferGetBaseAddress(from.buffer()),
                                               sizeOf(from), nullptr, nullptr, nullptr),
            noErr);
  // The frame may lie in the session's own memory.
  return deliveries.all.empty() ? Owned<VIPixelBufferRef>() : deliveries.all.back().buffer;
}

// The tests loop over this table, so a new road takes part in all of them. They also compare the
// function pointer to tell which road they are on.
constexpr struct Road {
  const char* name;
  Owned<VIPixelBufferRef> (*carry)(const PlainImage& from, const Case& each, const PlainImage& to);
} roads[] = {{"transfer", byTransfer}, {"sequence", bySequence}, {"session", bySession}};

// The order of the arguments counts: grey to colours passes, as nothing is lost, but colours to
// grey does not.
bool areOfOneKind(const PlainImage& one, const PlainImage& other) {
  return one.isVideo() == other.isVideo() && (one.isGrey() || !other.isGrey());
}

// By how much a value is further away than the nearest one that the format has.
double worstError(const PlainImage& from, const Part& source, const PlainImage& to, const Part& destination) {
  double worst = 0;
  for (int y = 0; y < source.height; ++y) {
    for (int x = 0; x < source.width; ++x) {
      // Both are read as the formats' own numbers, pixel by pixel, so this makes sense only for
      // parts of equal size and pictures of one kind.
      const auto wanted = from.values(source.x + x, source.y + y),
                 got = to.values(destination.x + x, destination.y + y);
      for (std::size_t i = 0; i < 3; ++i) worst = std::max(worst, std::abs(wanted[i] - got[i]));
    }
  }
  // The nearest value is at most half a step away. With a step of 1, 100.4 kept as 100 gives -0.1,
  // but kept as 101 gives 0.1, which is too much.
  return worst - to.step() / 2;
}

}  // namespace

TEST(EveryFormat, KeepsThePictureOnEveryRoad) {
  const MRStringRef bt601 = kVIImageBufferYCbCrMatrix_ITU_R_601_4,
                    bt709 = kVIImageBufferYCbCrMatrix_ITU_R_709_2;
  // The parts of the apertures follow from their centred place, rounded down: (19 - 10) / 2 and (9
  // - 4) / 2 give 4 and 2, and with an offset of 1, (23 - 12) / 2 + 1 and (11 - 6) / 2 give 6 and
  // 2.
  const Case cases[] = {
      {"same size", 19, 9, {}, {}, {0, 0, 19, 9}, {0, 0, 19, 9}},
      {"larger", 27, 13, {}, {}, {0, 0, 19, 9}, {0, 0, 27, 13}},
      {"narrower", 9, 9, {}, {}, {0, 0, 19, 9}, {0, 0, 9, 9}},
      {"apertures", 23, 11, {10, 4, 0, 0}, {12, 6, 1, 0}, {4, 2, 10, 4}, {6, 2, 12, 6}},
      {"709", 19, 9, {}, {}, {0, 0, 19, 9}, {0, 0, 19, 9}, bt709},
      {"709 to 601", 19, 9, {}, {}, {0, 0, 19, 9}, {0, 0, 19, 9}, bt709, bt601},
      {"601 to 709, larger", 27, 13, {}, {}, {0, 0, 19, 9}, {0, 0, 27, 13}, bt601, bt709},
  };
  for (const Case& each : cases) {
    // The width alone tells, as each row of the table that scales changes it.
    const bool isSameSize = each.source.width == each.destination.width;
    for (const OSType s : plainFormats()) {
      const PlainImage source(s, 19, 9);
      if (each.sourceMatrix) source.attach(kVIImageBufferYCbCrMatrixKey, each.sourceMatrix);
      // Nothing of what lies outside may be seen.
      source.fill([&](int x, int y) {
        // Rows go in pairs: 4 and 5 both get the colours of row 4. Outside the part lies a strong
        // colour that would show if it leaked in through scaling.
        return each.source.contains(x, y) ? gradient(x, y / 2 * 2) : Pixel{255, 255, 0, 0};
      });
      if (each.sourceAperture[0]) source.setAperture(each.sourceAperture);
      for (const OSType d : plainFormats()) {
        for (const Road& road : roads) {
          // Only transfers turn one kind of video into the other.
          if (each.sourceMatrix && road.carry != byTransfer) continue;
          SCOPED_TRACE(std::string(road.name) + ", " + each.name + ", " + nameOf(s) + " to " + nameOf(d));
          // A fresh destination for each road, so that none can pass with the picture that another
          // one left.
          const PlainImage destination(d, each.width, each.height);
          if (each.destinationMatrix)
            destination.attach(kVIImageBufferYCbCrMatrixKey, each.destinationMatrix);
          if (each.destinationAperture[0]) destination.setAperture(each.destinationAperture);
          const Owned<VIPixelBufferRef> buffer = road.carry(source, each, destination);
          ASSERT_TRUE(buffer);
          const PlainImage carried(buffer);
          ASSERT_EQ(VIPixelBufferGetPixelFormatType(buffer), d);
          const bool isCoarse = hasFewBits(s) || hasFewBits(d);
          EXPECT_LE(worstPixel(source, each.source, carried, each.destination), isCoarse ? 16 : 8);
          // Scaling, another matrix, a change of kind or few bits alter the values by more than
          // one rounding, so only the other pairs must hit the nearest value.
          if (isSameSize && !each.destinationMatrix && areOfOneKind(source, carried) && !isCoarse) {
            EXPECT_LE(worstError(source, each.source, carried, each.destination), 1e-6);
          }
          // The sequence is left out, as it draws only where its matrix leads and does not clear
          // the rest.
          EXPECT_TRUE(road.carry == bySequence || isBlackOutside(carried, each.destination));
        }
      }
    }
  }
}

// Steps that are too small for 8 bits, also on the way from video to colours and back, and in other sizes.
TEST(EveryFormat, KeepsTheBitsOfDeepPictures) {
  constexpr int width = 24, height = 4;
  const MRStringRef bt601 = kVIImageBufferYCbCrMatrix_ITU_R_601_4,
                    bt709 = kVIImageBufferYCbCrMatrix_ITU_R_709_2;
  const auto caseOf = [](const char* name, int w, int h, MRStringRef matrix) {
    // The source matrix stays null because the test attaches it to the source itself, once for all
    // cases.
    return Case{name, w, h, {}, {}, {0, 0, width, height}, {0, 0, w, h}, nullptr, matrix};
  };
  const Case cases[] = {caseOf("same size", width, height, bt601), caseOf("709", width, height, bt709),
                        caseOf("doubled", 2 * width, 2 * height, bt601),
                        caseOf("halved", width / 2, height / 2, bt601)};
  const auto isDeep = [](OSType format) { return findPixelFormat(format)->isDeep(); };
  for (const OSType s : plainFormats()) {
    const PlainImage source(s, width, height);
    source.attach(kVIImageBufferYCbCrMatrixKey, bt601);
    // Each pixel adds 1/8, so the 24 pixels climb by just 2.875. In 8 bits this would become
    // stairs of 8 equal pixels.
    source.fill([](int x, int) { return Pixel{255, 90 + x / 8.0, 110 + x / 8.0, 140 + x / 8.0}; });
    for (const OSType d : plainFormats()) {
      if (!isDeep(s) || !isDeep(d)) continue;
      for (const Case& each : cases) {
        for (const Road& road : roads) {
          // Only transfers turn one kind of video into the other.
          if (each.destinationMatrix == bt709 && road.carry != byTransfer) continue;
          SCOPED_TRACE(std::string(road.name) + ", " + each.name + ", " + nameOf(s) + " to " + nameOf(d));
          const PlainImage destination(d, each.width, each.height);
          destination.attach(kVIImageBufferYCbCrMatrixKey, each.destinationMatrix);
          const PlainImage carried(road.carry(source, each, destination));
          // The rise from one pixel of the destination to the next: 1/8 at the same size, 1/16
          // doubled, 1/4 halved.
          const double step = double(width) / each.width / 8;
          // Two pixels at each end are left out, where scaling finds no neighbours on one side.
          for (int x = 2; x < each.width - 2; ++x) {
            // Takes the middle of the pixel back to the source. Halved, pixel 3 gives 3.5 / 4 -
            // 1/16 = 0.8125, just the mean of source pixels 6 and 7 with 0.75 and 0.875.
            const double more = (x + 0.5) * step - 0.5 / 8;
            // This hides the accuracy of the same name. Row 1 exists even in the halved picture,
            // which has two rows.
            const Pixel exact{255, 90 + more, 110 + more, 140 + more}, got = carried.at(x, 1);
            EXPECT_LE(difference(got, carried.isGrey() || source.isGrey() ? withoutColor(exact) : exact), 0.9)
                << x;
            // Catches stairs that the limit above lets through: a jump by 1 where 1/8 is due is
            // off by 0.875.
            EXPECT_NEAR(got.g - carried.at(x - 1, 1).g, step, 0.5) << x;
          }
        }
      }
    }
  }
}

// Black and white in turns are grey from afar.
TEST(EveryFormat, LeavesOutNoPixelWhenHalved) {
  // A road that takes every other pixel gets pure black or pure white here, while one that
  // averages each pair gets 127.5.
  const Case halved{"halved", 10, 5, {}, {}, {0, 0, 20, 10}, {0, 0, 10, 5}};
  for (const OSType s : plainFormats()) {
    const PlainImage source(s, 20, 10);
    source.fill([](int x, int) { return x % 2 ? Pixel{255, 255, 255, 255} : Pixel{255, 0, 0, 0}; });
    for (const OSType d : plainFormats()) {
      for (const Road& road : roads) {
        SCOPED_TRACE(std::string(road.name) + ", " + nameOf(s) + " to " + nameOf(d));
        const PlainImage destination(d, 10, 5);
        const Owned<VIPixelBufferRef> buffer = road.carry(source, halved, destination);
        ASSERT_TRUE(buffer);
        for (int x = 1; x < 9; ++x)
          EXPECT_NEAR(PlainImage(buffer).at(x, 2).g, 127.5, hasFewBits(s) || hasFewBits(d) ? 9 : 2) << x;
      }
    }
  }
}
