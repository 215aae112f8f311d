/*
 * Paints a small picture, compresses it, decompresses it into a second world and compares the two
 * pixel by pixel. The image data and its description belong together: compressed() fills both, so
 * it has to run before anything that reads the description. The decompressing calls that are given
 * no destination draw into the current port, which is why the receiving world is made right before
 * them. The same round trip is then repeated with a client's drawing procedure, with data that
 * comes in pieces, after a conversion, through a matte and from a recorded picture.
 */
#include "kinemo/single_images.h"

#include <cstring>
#include <string>

#include "descriptions.h"
#include "imagecodec/single_images.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "painted_world.h"

namespace {

// A Rect is top, left, bottom, right, so this is 33 rows of 50 columns. Neither number is a
// multiple of 4, so codecs that work in blocks of 4 by 4 pixels have incomplete blocks at the
// right and lower edges.
constexpr Rect bounds{0, 0, 33, 50};

// How many of the image's pixels are not where the matrix says. The original may have more colours.
int wrongPixels(const PaintedWorld& original, const PaintedWorld& copy, const MatrixRecord& matrix,
                int tolerance = 0) {
  int count = 0;
  for (int v = 0; v < bounds.bottom; ++v) {
    for (int h = 0; h < bounds.right; ++h) {
      // The middle of the pixel is mapped, not its corner, as a turn would put corners on the
      // wrong side of an edge. With the quarter turn used below, pixel 0, 0 has its middle at 0.5,
      // 0.5, which goes to 59.5, 5.5 and so to pixel 59, 5; its corner would give column 60.
      FixedPoint middle{h * 0x10000 + 0x8000, v * 0x10000 + 0x8000};
      TransformFixedPoints(&matrix, &middle, 1);
      const RGBColor a = original.at(h, v), b = copy.at(middle.x >> 16, middle.y >> 16);
      const auto isFar = [&](int one, int other) { return std::abs(one - other) > tolerance; };
      // A pixel counts once, however many of its components differ.
      count += isFar(a.red, b.red) || isFar(a.green, b.green) || isFar(a.blue, b.blue);
    }
  }
  return count;
}

// Returns the compressed bytes and fills the description. The world stays the current port
// afterwards, so a caller that wants to draw elsewhere must make or set another one first.
std::string compressed(const PaintedWorld& world, OSType type, const TestDescription& description) {
  std::int32_t size = 0;
  // The largest possible size is asked for first, because CompressImage is not told how much room
  // there is.
  EXPECT_EQ(GetMaxCompressionSize(world.pixels(), nullptr, 0, 1024, type, anyCodec, &size), noErr);
  std::string data(static_cast<std::size_t>(size), '\0');
  SetGWorld(world, nullptr);
  EXPECT_EQ(CompressImage(world.pixels(), nullptr, 1024, type, description, data.data()), noErr);
  EXPECT_LE(+description->dataSize, size);
  // Cut to what was really written, so that the length of the string can be used as the size of
  // the image.
  data.resize(static_cast<std::size_t>(description->dataSize));
  return data;
}

}  // namespace

// No pixel may change on the way, in any of these formats and depths, whether the image is drawn
// in place, moved or turned.
TEST(SingleImages, ComeBackAsTheyWere) {
  MatrixRecord quarterTurn = identityMatrix;
  // The turn about the origin sends the image to negative columns. Moving it by 60, 5 brings it to
  // columns 27 to 59 and rows 5 to 54, which lie within the 70 by 70 copy.
  RotateMatrix(&quarterTurn, 90 * 0x10000, 0, 0);
  TranslateMatrix(&quarterTurn, 60 * 0x10000, 5 * 0x10000);
  MatrixRecord moved = identityMatrix;
  TranslateMatrix(&moved, 7 * 0x10000, 3 * 0x10000);
  const struct {
    OSType type;
    std::int16_t depth;
  } cases[] = {{'rle ', 1},  {'rle ', 8}, {'rle ', 16}, {'rle ', 32}, {'smc ', 4}, {'rpza', 16},
               {'raw ', 32}, {'raw ', 8}, {'raw ', 36}, {'raw ', 40}};  // greys, as other programs know them
  for (const auto& [type, depth] : cases) {
    const PaintedWorld original(bounds, depth);
    const TestDescription description;
    const std::string data = compressed(original, type, description);
    EXPECT_EQ(description->width, 50);
    EXPECT_EQ(description->height, 33);
    EXPECT_EQ(description->depth, depth);
    for (const MatrixRecord& matrix : {identityMatrix, moved, quarterTurn}) {
      // It has the depth of the original, so no conversion of colours can add differences of its
      // own. A new world for each matrix keeps the previous drawing from being counted.
      const PaintedWorld copy({0, 0, 70, 70}, depth, false);
      ASSERT_EQ(PrivateDecompressImage({description, data.data()}, {.matrix = &matrix}), noErr);
      EXPECT_EQ(wrongPixels(original, copy, matrix), 0) << depth << " " << GetMatrixType(&matrix);
    }
  }
}

TEST(SingleImages, GoThroughAProcedureOfTheClient) {
  const PaintedWorld original(bounds);
  const TestDescription description;
  const std::string data = compressed(original, 'rle ', description);
  // The procedure captures nothing, so what it is given has to leave it through static variables.
  // Each call overwrites them and only the last one is seen.
  static Rect drawn;
  static std::int16_t drawnMode;
  static RGBColor last;
  const BitsProcedure bits = [](const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode,
                                RgnHandle) {
    drawn = *to;
    drawnMode = mode;
    // The right and bottom edges are exclusive, so this is the last pixel of the source, column 49
    // of row 32 when the whole image is passed.
    GetPixel(static_cast<const PixMap*>(source), static_cast<std::int16_t>(from->right - 1),
             static_cast<std::int16_t>(from->bottom - 1), &last);
  };
  // The port is too small to show any of it.
  const PaintedWorld port({0, 0, 1, 1}, 32, false);
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, 100 * 0x10000, 0);
  ASSERT_EQ(PrivateDecompressImage({description, data.data()},
                                   {.matrix = &matrix, .mode = blendMode, .bits = bits}),
            noErr);
  // Columns 0 to 50 moved by 100. The rectangle is not cut to the tiny port, and the whole image
  // has to arrive in the last call.
  EXPECT_EQ(drawn, (Rect{0, 100, 33, 150}));
  EXPECT_EQ(drawnMode, blendMode);
  EXPECT_EQ(last, original.at(49, 32));
}

TEST(SingleImages, AreCompressedAndReadInPieces) {
  // What the two procedures share: written collects the output, read is how much of it has been
  // handed out again, and buffer is the window through which both directions go.
  struct Pieces {
    std::string written;
    std::size_t read = 0;
    char buffer[4096];
  } pieces;
  const ICMFlushProcRecord flushing{[](Word data, Word size, Word refCon) -> ComponentResult {
                                      refCon.to<Pieces*>()->written.append(data.to<const char*>(),
                                                                           size.to<std::size_t>());
                                      return noErr;
                                    },
                                    &pieces};
  const ICMDataProcRecord loading{[](Word place, Word size, Word refCon) -> ComponentResult {
                                    Pieces& all = *refCon.to<Pieces*>();
                                    const auto count = size.to<std::size_t>();
                                    // Asking for more than is left is an error, so a decompressor
                                    // that reads beyond the image fails here. As read never
                                    // exceeds the size, the difference cannot wrap around.
                                    if (count > all.written.size() - all.read) return -1;
                                    // The next bytes go to the start of the buffer again, over the
                                    // ones before, and the caller's pointer is set back to match.
                                    std::memcpy(all.buffer, all.written.data() + all.read, count);
                                    all.read += count;
                                    *place.to<const char**>() = all.buffer;
                                    return noErr;
                                  },
                                  &pieces};
  const PaintedWorld original(bounds);
  for (const OSType codec : {OSType{'rle '}, OSType{'kfrm'}}) {
    // Without this the second codec would append to the output of the first, and the sizes below
    // would not agree.
    pieces.written.clear();
    pieces.read = 0;
    const TestDescription description;
    ASSERT_EQ(FCompressImage(original.pixels(), nullptr, 32, 1024, codec, anyCodec, nullptr,
                             wasCompressedBefore, 100, &flushing, nullptr, description, pieces.buffer),
              noErr);
    // The buffer was given as 100 bytes, so a smaller image would not show that it is written and
    // read in pieces.
    ASSERT_GT(pieces.written.size(), 100u);
    EXPECT_EQ(static_cast<std::size_t>(description->dataSize), pieces.written.size());
    std::int32_t size = 0;
    EXPECT_EQ(GetCompressedImageSize(description, pieces.buffer, 100, &loading, &size), noErr);
    EXPECT_EQ(static_cast<std::size_t>(size), pieces.written.size());
    // Set back so that the second call, which has all of the data at once and no procedure, cannot
    // pass with the answer of the first.
    size = 0;
    EXPECT_EQ(GetCompressedImageSize(description, pieces.written.data(), 0, nullptr, &size), noErr);
    EXPECT_EQ(static_cast<std::size_t>(size), pieces.written.size());
    // Measuring the image has used up the data, so the loading begins again before it is drawn.
    pieces.read = 0;
    const PaintedWorld copy(bounds, 32, false);
    ASSERT_EQ(PrivateDecompressImage({description, pieces.buffer, 100, &loading}, {}), noErr);
    EXPECT_EQ(wrongPixels(original, copy, identityMatrix), 0);
  }
}

TEST(SingleImages, AreConvertedAndCompared) {
  const PaintedWorld original(bounds);
  const TestDescription description, converted;
  const std::string data = compressed(original, 'rle ', description);
  // Far more than the 33 * 50 * 4 = 6600 bytes that the pixels need at 32 bits, since ConvertImage
  // is not told the size either.
  std::string other(100000, '\0');
  ASSERT_EQ(ConvertImage(description, data.data(), 0, nullptr, 0x200, 1024, 'raw ', anyCodec, converted,
                         other.data()),
            noErr);
  EXPECT_EQ(converted->codec, OSType{'raw '});
  const PaintedWorld copy(bounds, 32, false);
  ASSERT_EQ(PrivateDecompressImage({converted, other.data()}, {}), noErr);
  EXPECT_EQ(wrongPixels(original, copy, identityMatrix), 0);
  EXPECT_EQ(
      ConvertImage(nullptr, data.data(), 0, nullptr, 0x200, 1024, 'raw ', anyCodec, converted, other.data()),
      paramErr);

  Fixed similarity = 0;
  EXPECT_EQ(GetSimilarity(original.pixels(), nullptr, description, data.data(), &similarity), noErr);
  // The similarity is a fixed-point number with 0x10000 for equal images, so this asks for more
  // than 0.999.
  EXPECT_GT(similarity, 0xFFF0);
  // What lies outside of the pixels does not count.
  constexpr Rect beyond{-10, -10, 40, 60};
  EXPECT_EQ(GetSimilarity(original.pixels(), &beyond, description, data.data(), &similarity), noErr);
  EXPECT_LT(similarity, 0x1000);
  // The last rows weigh most.
  SetGWorld(original, nullptr);
  // Row 16 belongs to neither half. The erasures add up: the first comparison lacks rows 0 to 15
  // and stays above 0.99, the second lacks rows 17 to 32 as well and falls below a sixteenth. The
  // original is spoilt from here on.
  constexpr Rect upperHalf{0, 0, 16, 50}, lowerHalf{17, 0, 33, 50};
  EraseRect(&upperHalf);
  EXPECT_EQ(GetSimilarity(original.pixels(), nullptr, description, data.data(), &similarity), noErr);
  EXPECT_GT(similarity, 0xFF00);
  EraseRect(&lowerHalf);
  EXPECT_EQ(GetSimilarity(original.pixels(), nullptr, description, data.data(), &similarity), noErr);
  EXPECT_LT(similarity, 0x1000);
}

TEST(SingleImages, AreDrawnThroughMattesAndRecorded) {
  const PaintedWorld original(bounds);
  const TestDescription description;
  const std::string data = compressed(original, 'rle ', description);
  const PaintedWorld copy({0, 0, 70, 120}, 32, false);
  constexpr Rect twice{0, 0, 66, 100};
  ASSERT_EQ(DecompressImage(data.data(), description, copy.pixels(), nullptr, &twice, copyMode, nullptr),
            noErr);
  // Doubled, pixel 49, 32 covers columns 98 and 99 of rows 64 and 65, so this is its last corner.
  EXPECT_EQ(copy.at(99, 65), original.at(49, 32));

  // Only the dark half of the matte.
  const PaintedWorld matte(bounds, 8, false);
  constexpr Rect left{0, 0, 33, 25}, all{0, 0, 70, 120};
  // Goes into the matte, which is still the current port, and darkens columns 0 to 24. It must
  // come before the port is changed to the copy.
  PaintRect(&left);
  SetGWorld(copy, nullptr);
  // Removes the doubled image, so that white at column 25 means that nothing was drawn there.
  EraseRect(&all);
  ASSERT_EQ(FDecompressImage(data.data(), description, copy.pixels(), nullptr, nullptr, copyMode, nullptr,
                             matte.pixels(), nullptr, 0x300, anyCodec, 0, nullptr, nullptr),
            noErr);
  EXPECT_EQ(copy.at(24, 32), original.at(24, 32));
  EXPECT_EQ(copy.at(25, 32), (RGBColor{0xFFFF, 0xFFFF, 0xFFFF}));

  PicHandle picture = OpenPicture(&bounds);
  ASSERT_EQ(DecompressImage(data.data(), description, copy.pixels(), nullptr, &bounds, copyMode, nullptr),
            noErr);
  ClosePicture();
  // The picture has to keep the compressed data as it is, with at most 1000 bytes around it.
  EXPECT_LT(GetHandleSize(reinterpret_cast<Handle>(picture)), static_cast<Size>(data.size() + 1000));
  // Only the picture can bring the pixels back after this.
  EraseRect(&all);
  DrawPicture(picture, &bounds);
  EXPECT_EQ(GVError(), noErr);
  EXPECT_EQ(wrongPixels(original, copy, identityMatrix), 0);
  KillPicture(picture);
}
