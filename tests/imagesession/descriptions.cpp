// Pixel buffers and image descriptions that say the same.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <numeric>
#include <vector>

#include "host/errors.h"
#include "host/grevel/errors.h"
#include "host/memory.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/decompression/wrapping.h"
#include "imagesession/numbers.h"
#include "imagesession/pixels/syv9.h"
#include "imagesession/transfer/narrowing.h"
#include "kinemo/kinemo.h"

namespace {

// A constant such as '2vuy' has type int, so pixel formats can stand beside widths and heights in
// the same list.
Owned<MRDictionaryRef> dictionaryOf(std::initializer_list<std::pair<MRStringRef, std::int32_t>> numbers) {
  Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, value] : numbers) MRDictionaryAddValue(dictionary, key, newNumber(value));
  return Owned<MRDictionaryRef>(dictionary.give());
}
// The offsets move the centre of the aperture away from the centre of the buffer. They are not the
// position of its corner.
Owned<MRDictionaryRef> apertureOf(std::int32_t width, std::int32_t height, std::int32_t x, std::int32_t y) {
  return dictionaryOf({{kVIImageBufferCleanApertureWidthKey, width},
                       {kVIImageBufferCleanApertureHeightKey, height},
                       {kVIImageBufferCleanApertureHorizontalOffsetKey, x},
                       {kVIImageBufferCleanApertureVerticalOffsetKey, y}});
}

// Each test starts with a 720 by 486 buffer without attachments and with a description that is all
// zeros.
struct Descriptions : ::testing::Test {
  // EXPECT, because the ASSERT macros return from the function, which a constructor does not
  // allow.
  Descriptions() { EXPECT_EQ(VIPixelBufferCreate(nullptr, 720, 486, '2vuy', nullptr, buffer.out()), noErr); }
  void attach(MRStringRef key, MRTypeRef value) {
    VIBufferSetAttachment(buffer, key, value, kVIAttachmentModeShouldPropagate);
  }
  ImageDescriptionHandle description() const {
    // A handle of characters seen as a handle of a description. The fixture goes on owning it, so
    // nobody disposes of the result.
    return reinterpret_cast<ImageDescriptionHandle>(Handle{handle});
  }

  Owned<VIPixelBufferRef> buffer;
  OwnedHandle handle{QRMemNewHandleClear(sizeof(ImageDescription))};
};

}  // namespace

TEST_F(Descriptions, SayWhatIsAttached) {
  bool changed = false;
  // The description is still zeros here, so the first update has to fill it in and say so.
  ASSERT_EQ(ICMUpdateImageDescriptionForVIPixelBuffer(buffer, description(), &changed), noErr);
  EXPECT_TRUE(changed);
  EXPECT_EQ((*description())->codec, OSType{'2vuy'});
  // Two bytes for each pixel: 720 * 2 = 1440 in a row, 699840 in all.
  EXPECT_EQ((*description())->dataSize, 1440 * 486);
  // Nothing was attached in between. The variable is still true from the first call, so the second
  // one has to write false into it.
  ASSERT_EQ(ICMUpdateImageDescriptionForVIPixelBuffer(buffer, description(), &changed), noErr);
  EXPECT_FALSE(changed);

  // In the buffer's own coordinates this starts at x = (720 - 704) / 2 + 0 = 8 and y = (486 - 480)
  // / 2 - 2 = 1, which is what is expected of the other buffer below.
  attach(kVIImageBufferCleanApertureKey, apertureOf(704, 480, 0, -2));
  attach(kVIImageBufferPixelAspectRatioKey,
         dictionaryOf({{kVIImageBufferPixelAspectRatioHorizontalSpacingKey, 10},
                       {kVIImageBufferPixelAspectRatioVerticalSpacingKey, 11}}));
  attach(kVIImageBufferFieldCountKey, newNumber(2));
  attach(kVIImageBufferFieldDetailKey, kVIImageBufferFieldDetailSpatialFirstLineLate);
  attach(kVIImageBufferGammaLevelKey, newNumber(2.2));
  // The chroma location is given for the top field alone. The way back yields the bottom field as
  // well, with the same value.
  attach(kVIImageBufferChromaLocationTopFieldKey, kVIImageBufferChromaLocation_DV420);
  ASSERT_EQ(ICMUpdateImageDescriptionForVIPixelBuffer(buffer, description(), &changed), noErr);
  EXPECT_TRUE(changed);

  // And back, from the description to another buffer over the same pixels.
  const auto size = static_cast<std::size_t>(+(*description())->dataSize);
  Owned<VIPixelBufferRef> other;
  // Each call goes over the same description and puts its result into the same variable, so only
  // the data, its length and the flags differ.
  const auto create = [&](void* data, std::size_t length, std::uint32_t flags) {
    return ICMCreateVIPixelBufferForImageData(nullptr, description(), data, length, flags, nullptr, nullptr,
                                              nullptr, other.out());
  };
  void* const pixels = VIPixelBufferGetBaseAddress(buffer);
  // No data is not an error. There is just no buffer then.
  EXPECT_EQ(create(nullptr, 0, 0), noErr);
  EXPECT_EQ(other.get(), nullptr);
  // One byte less than dataSize says is too little.
  EXPECT_EQ(create(pixels, size - 1, 0), paramErr);
  // With this flag the new buffer gets pixels of its own, as the differing base address shows.
  ASSERT_EQ(create(pixels, size, 1), noErr);
  EXPECT_NE(VIPixelBufferGetBaseAddress(other), pixels);
  const CleanRect clean = icmGetPixelBufferCleanRect(other, 0);
  EXPECT_EQ((std::array{clean.x, clean.y, clean.width, clean.height}), (std::array{8, 1, 704, 480}));
  // 704 * 10 / (480 * 11) = 7040 / 5280 = 4 / 3, from the spacing of 10 to 11 that was attached to
  // the first buffer.
  EXPECT_NEAR(icmGetPixelBufferPixelAndPictureAspectRatio(other, 704, 480).picture, 4 / 3.0, 1e-9);
  for (const MRStringRef key : {kVIImageBufferFieldCountKey, kVIImageBufferFieldDetailKey,
                                kVIImageBufferChromaLocationBottomFieldKey}) {
    // The first buffer has no attachment for the bottom field, so the bottom one of the copy is
    // compared with the top one of the original.
    const MRStringRef same =
        key == kVIImageBufferChromaLocationBottomFieldKey ? kVIImageBufferChromaLocationTopFieldKey : key;
    EXPECT_TRUE(
        MREqual(VIBufferGetAttachment(other, key, nullptr), VIBufferGetAttachment(buffer, same, nullptr)));
  }
  (*description())->codec = 'none';
  // No pixel buffer can be made for this codec. It comes last because the description is of no
  // more use afterwards.
  EXPECT_EQ(create(pixels, size, 0), depthErr);
}

// The film's colours stay, but not everybody writes its numbers with the film's matrix.
TEST_F(Descriptions, NameTheMatrixOfTheBuffer) {
  constexpr ColorParameters film{'nclc', 1, 1, 1};
  // A second description serves just to turn the three codes into a colour space object, which can
  // then be attached to the buffer.
  const OwnedHandle source(QRMemNewHandleClear(sizeof(ImageDescription)));
  const auto ofFilm = reinterpret_cast<ImageDescriptionHandle>(Handle{source});
  (*ofFilm)->size = static_cast<std::int32_t>(sizeof(ImageDescription));
  (*ofFilm)->codec = '2vuy';
  (*ofFilm)->colorTableID = -1;
  ASSERT_EQ(ICMImageDescriptionSetProperty(ofFilm, 'idsc', 'nclc', sizeof film, &film), noErr);
  MRTypeRef space = nullptr;
  ASSERT_EQ(ICMImageDescriptionGetProperty(ofFilm, 'idsc', 'pvcs', sizeof space, &space, nullptr), noErr);
  // The getter hands over a reference, which is released at the end of the test.
  const Owned<MRTypeRef> owned(space);
  attach(kVIImageBufferPVColorSpaceKey, space);
  // The order matters, since attachments stay on the buffer from one round to the next. The case
  // without a matrix must come first, and it yields 6 although the colour space was made with
  // matrix 1. After that the attached matrix decides: 1 for 709, 6 for 601.
  const std::pair<MRStringRef, std::uint16_t> cases[] = {
      {nullptr, 6}, {kVIImageBufferYCbCrMatrix_ITU_R_709_2, 1}, {kVIImageBufferYCbCrMatrix_ITU_R_601_4, 6}};
  for (const auto& [matrix, code] : cases) {
    if (matrix) attach(kVIImageBufferYCbCrMatrixKey, matrix);
    // Whoever does not care whether something changed may pass null.
    ASSERT_EQ(ICMUpdateImageDescriptionForVIPixelBuffer(buffer, description(), nullptr), noErr);
    ColorParameters colors{};
    ASSERT_EQ(ICMImageDescriptionGetProperty(description(), 'idsc', 'nclc', sizeof colors, &colors, nullptr),
              noErr);
    // The primaries stay those of the film in each case. Only the matrix follows the attachment.
    EXPECT_EQ(colors.primaries, 1);
    EXPECT_EQ(colors.matrix, code);
  }
}

// The data itself tells where its planes lie.
TEST_F(Descriptions, RefusePlanesOutsideOfTheData) {
  // A reference into the handle's block, so it holds as long as the block is neither moved nor
  // disposed of.
  ImageDescription& image = **description();
  image.size = static_cast<std::int32_t>(sizeof image);
  image.codec = 'a2vy';
  image.width = 7;
  image.height = 4;
  image.colorTableID = -1;
  // Two records of 16 bytes together, then four rows with 16 bytes of colours and four with 7 of
  // alpha, 108 bytes in all. Colours come in pairs of pixels, so a width of 7 takes up four pairs,
  // 4 * 4 = 16 bytes.
  constexpr std::int32_t size = 16 + 4 * (16 + 7);
  // In the first case the colours end at 16 + 4 * 16 = 80 and the alpha at 80 + 4 * 7 = 108,
  // exactly the end. The others each break one thing: alpha ends at 109, alpha lies far outside, a
  // colour row has 14 bytes and so no room for the fourth pair, and the colours begin before the
  // data.
  const struct {
    VIPlaneRecord colors, alpha;
    OSErr result;
  } cases[] = {{{16, 16}, {80, 7}, noErr},
               {{16, 16}, {81, 7}, paramErr},
               {{16, 16}, {0x30000000, 7}, paramErr},
               {{16, 14}, {80, 7}, paramErr},
               {{-16, 16}, {80, 7}, paramErr}};
  for (const auto& each : cases) {
    std::vector<char> data(size);
    // Both records stand at the front of the case, so a single copy puts them at the head of the
    // data.
    std::memcpy(data.data(), &each, 2 * sizeof(VIPlaneRecord));
    // Declared after the data, so the buffer is released before the memory that it may lie over.
    Owned<VIPixelBufferRef> planar;
    EXPECT_EQ(ICMCreateVIPixelBufferForImageData(nullptr, description(), data.data(), data.size(), 0, nullptr,
                                                 nullptr, nullptr, planar.out()),
              each.result)
        << each.alpha.offset;
  }
}

TEST_F(Descriptions, PassOverAperturesThatDoNotFit) {
  // One pixel wider than the buffer.
  attach(kVIImageBufferCleanApertureKey, apertureOf(721, 480, 0, 0));
  EXPECT_FALSE(icmGetPixelBufferCleanRect(buffer, 0).hasAperture);
  // The size fits, but the offset pushes the aperture out of the picture. It must not wrap around
  // and land inside again.
  attach(kVIImageBufferCleanApertureKey, apertureOf(704, 480, INT32_MAX, 0));
  EXPECT_FALSE(icmGetPixelBufferCleanRect(buffer, 0).hasAperture);
  // The ordinary aperture has to go first, so that what is found from here on can only come from
  // the preferred one.
  VIBufferRemoveAttachment(buffer, kVIImageBufferCleanApertureKey);
  attach(kVIImageBufferPreferredCleanApertureKey, apertureOf(704, 480, 0, 0));
  EXPECT_FALSE(icmGetPixelBufferCleanRect(buffer, 0).hasAperture);
  EXPECT_TRUE(
      icmGetPixelBufferCleanRect(buffer, acceptPreferredAperture | adoptPreferredAperture).hasAperture);
  // The call before has adopted the preferred aperture, so now it is found without any flags. The
  // order of these two lines is what the test is about.
  EXPECT_TRUE(icmGetPixelBufferCleanRect(buffer, 0).hasAperture);
  // The full size alone is not enough. The aperture has to lie in the middle, too.
  EXPECT_FALSE(icmPixelBufferWidthAndHeightMatchCleanAperture(buffer, apertureOf(720, 486, 0, 2)));
  EXPECT_TRUE(icmPixelBufferWidthAndHeightMatchCleanAperture(buffer, apertureOf(720, 486, 0, 0)));
}

TEST(BufferAttributes, AreCompletedFromOthers) {
  const Owned<MRDictionaryRef> narrow = dictionaryOf({{kVIPixelBufferWidthKey, 320}});
  const Owned<MRDictionaryRef> video = dictionaryOf({{kVIPixelBufferWidthKey, 640},
                                                     {kVIPixelBufferHeightKey, 480},
                                                     {kVIPixelBufferPixelFormatTypeKey, '2vuy'}});
  // Own attributes win, then those of the others, then the size that is passed in with format 32.
  // In the first case the width 320 is the own one, while height and format come from the video.
  // The dictionaries are borrowed here, so narrow and video have to outlive the table.
  const struct {
    std::uint32_t mode;
    MRDictionaryRef own, others;
    std::int32_t width, height, format;
  } cases[] = {{0, narrow, video, 320, 480, '2vuy'},
               {0, nullptr, nullptr, 720, 486, 32},
               {0, video, narrow, 640, 480, '2vuy'},
               {1, video, nullptr, 640, 480, '2vuy'},
               {2, narrow, video, 320, 480, '2vuy'}};
  for (const auto& each : cases) {
    Owned<MRDictionaryRef> usable;
    ASSERT_EQ(ICMCreateUsablePixelBufferAttributes(nullptr, each.mode, 720, 486, each.own, each.others,
                                                   usable.out()),
              noErr);
    EXPECT_EQ(wholeNumberIn(usable, kVIPixelBufferWidthKey), each.width);
    EXPECT_EQ(wholeNumberIn(usable, kVIPixelBufferHeightKey), each.height);
    EXPECT_EQ(wholeNumberIn(usable, kVIPixelBufferPixelFormatTypeKey), each.format);
  }
}

TEST(Syv9, InterpolatesColours) {
  constexpr int width = 8, height = 6;
  // Each luma is a sample of two bytes, of which the second one counts. The 96 bytes simply run
  // from 0 to 95, so each one tells its own position.
  std::array<std::uint8_t, width * height * 2> lumas;
  std::iota(lumas.begin(), lumas.end(), std::uint8_t{0});
  // Each colour sample stands for 4 by 4 pixels, so a width of 8 needs two in a row, and a height
  // of 6 is rounded up to two rows. The second bytes hold the values: blue 10 and 30 above 50 and
  // 70, red 5 everywhere.
  const std::uint8_t cb[2][4] = {{0, 10, 0, 30}, {0, 50, 0, 70}}, cr[2][4] = {{9, 5, 9, 5}, {9, 5, 9, 5}};
  std::vector<char> scratch(icm_GetScratchByteCountFor_syv9_2vuy(width, height));
  std::array<std::array<std::uint8_t, width * 2>, height> pairs{};
  icm_Copy_syv9_2vuy({lumas.data(), width * 2}, {cb[0], 4}, {cr[0], 4}, pairs[0].data(), width * 2, width,
                     height, scratch.data());
  // The blue bytes of the four pairs of pixels in a row. The plus signs turn them into ints, so
  // they compare with the expected arrays and print as numbers.
  const auto blues = [&](int row) {
    return std::array{+pairs[row][0], +pairs[row][4], +pairs[row][8], +pairs[row][12]};
  };
  // The samples belong to columns 0 and 4. The pair between them gets the mean, (10 + 30) / 2 =
  // 20, and the last pair, which has no sample to its right, repeats 30.
  EXPECT_EQ(blues(0), (std::array{10, 20, 30, 30}));
  // Row 2 lies halfway between the sample rows 0 and 4: (10 + 50) / 2 = 30.
  EXPECT_EQ(blues(2), (std::array{30, 40, 50, 50}));
  // Three quarters of the way down: (10 + 3 * 50) / 4 = 40.
  EXPECT_EQ(blues(3), (std::array{40, 50, 60, 60}));
  // Below the last row of samples there is nothing to mix with, so it is repeated.
  EXPECT_EQ(blues(5), (std::array{50, 60, 70, 70}));
  EXPECT_EQ(pairs[5][14], 5);
  // The luma of the second pixel in row 1 is the second byte of its sample, 16 + 3 = 19.
  EXPECT_EQ(pairs[1][3], lumas[width * 2 + 3]);
}

// As a decompressor delivers it, in a world of planes.
TEST(Syv9, PartsOfWorldsBecomePixelBuffers) {
  const ICMPixelFormatInfo info{sizeof info, 3, {16, 16, 16}, 0, {1, 4, 4}, {1, 4, 4}};
  // Worlds in this format can only be laid out once its planes are known: three of 16 bits, the
  // second and third with a quarter of the width and of the height. So this comes before the world
  // is made.
  ICMSetPixelFormatInfo('syv9', &info);
  // Top, left, bottom, right: the part is the lower right quarter, 8 pixels wide and 4 high.
  constexpr Rect bounds{0, 0, 8, 16}, part{4, 8, 8, 16};
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorld(&world, 'syv9', &bounds, nullptr, nullptr, 0), noErr);
  const PixMapHandle map = GetPortPixMap(world);
  // The base address is taken after locking, so that it stays valid while the planes are filled.
  LockPixels(map);
  const Ptr base = GetPixBaseAddr(map);
  const auto* const planes = reinterpret_cast<const PlaneRecord*>(base);
  // Finds the second byte of a sample, going by the offsets and row lengths that the world itself
  // keeps at its base.
  const auto sample = [&](int plane, int x, int y) -> char& {
    return base[planes[plane].offset + y * planes[plane].rowBytes + 2 * x + 1];
  };
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 16; ++x) {
      sample(0, x, y) = static_cast<char>(16 * y + x);
      // Sixteen pixels write into the same colour sample. All of them write the same value,
      // because it changes at multiples of 8 across and, for the third plane, of 4 down.
      sample(1, x / 4, y / 4) = static_cast<char>(x / 8 * 100);
      sample(2, x / 4, y / 4) = static_cast<char>(y / 4 * 50);
    }
  }
  // As large as the part, since buffers from the pool have one fixed size.
  const Owned<MRDictionaryRef> attributes = dictionaryOf({{kVIPixelBufferWidthKey, 8},
                                                          {kVIPixelBufferHeightKey, 4},
                                                          {kVIPixelBufferPixelFormatTypeKey, '2vuy'}});
  VIPixelBufferPoolRef pool = nullptr;
  ASSERT_EQ(VIPixelBufferPoolCreate(nullptr, nullptr, attributes, &pool), noErr);
  std::vector<char> scratch;
  Owned<VIPixelBufferRef> buffer;
  ASSERT_EQ(icmCreate2vuyVIPixelBufferFromsyv9GWorld(pool, world, part, &scratch, &buffer), noErr);
  const auto* const row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(buffer)) +
                          3 * VIPixelBufferGetBytesPerRow(buffer);
  // Row 3 of the part is row 7 of the world, and column 0 is column 8. So blue is 8 / 8 * 100 =
  // 100, red is 7 / 4 * 50 = 50, and the lumas are 120 and 121.
  EXPECT_EQ((std::array{+row[0], +row[1], +row[2], +row[3]}), (std::array{100, 16 * 7 + 8, 50, 16 * 7 + 9}));
  // The whole world is 16 by 8, which does not fit the pool's buffers of 8 by 4.
  EXPECT_EQ(icmCreate2vuyVIPixelBufferFromsyv9GWorld(pool, world, bounds, &scratch, &buffer), paramErr);
  VIPixelBufferPoolRelease(pool);
  DisposeGWorld(world);
}

TEST(Narrowing, KeepsAnEvenColour) {
  // A row of one colour: bytes 0 and 2 of each four are 40 and 90, the odd ones 200. The pattern
  // repeats every four bytes, so a narrowed row can be compared with the wide one at the same
  // index.
  std::array<std::uint8_t, 704 * 2> row;
  for (std::size_t i = 0; i < row.size(); ++i)
    row[i] = static_cast<std::uint8_t>(i % 2 ? 200 : i % 4 ? 90 : 40);
  for (const bool toHalf : {false, true}) {
    std::array<std::uint8_t, 640 * 2> narrow{};
    (toHalf ? icm_Scale_2vuy_704w_320w : icm_Scale_2vuy_704w_640w)(row.data(), narrow.data());
    // The narrower result fills just the first half of the array, 320 * 2 = 640 bytes.
    for (std::size_t i = 0; i < narrow.size() / (toHalf ? 2 : 1); ++i) ASSERT_NEAR(narrow[i], row[i], 1) << i;
  }
}
