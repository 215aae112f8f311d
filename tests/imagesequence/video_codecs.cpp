// Films of codecs that know nothing but one video format, in widths that no row length is made for.
#include <vector>

#include "halves.h"
#include "video_codec.h"

namespace {

// Paints a chequer of coloured cells, compresses it into one frame of a codec that takes a single
// video format, then decompresses that frame and compares colours. colorOfCell serves both sides:
// paintCells draws by it, and the comparison asks it again. The global videoCodec must be set for
// each case first, since brightness takes the pixel layout from it. The description passed to the
// compressing sequence then opens the reader.
constexpr std::int16_t cell = 10, height = 45;
constexpr std::uint32_t colors[] = {red, green, blue, 0xFFFFFF00, white, 0xFF404040, 0xFFA0C0E0};

// Neighbours differ, being one colour apart sideways and three downwards: column 5, row 4 gives 17
// % 7 = 3, yellow.
std::uint32_t colorOfCell(int column, int row) { return colors[(column + row * 3) % std::size(colors)]; }

void paintCells(std::int16_t width) {
  for (std::int16_t v = 0; v < height; v += cell) {
    for (std::int16_t h = 0; h < width; h += cell) {
      const std::uint32_t color = colorOfCell(h / cell, v / cell);
      const auto part = [&](int shift) {
        // Repeats the byte in both halves of a 16-bit component: 0xA0 becomes 0xA0A0.
        return static_cast<std::uint16_t>((color >> shift & 0xFF) * 0x101);
      };
      const RGBColor painted{part(16), part(8), part(0)};
      const Rect rect{v, h, static_cast<std::int16_t>(v + cell), static_cast<std::int16_t>(h + cell)};
      RGBForeColor(&painted);
      PaintRect(&rect);
    }
  }
  // The foreground colour stays with the port, and QuickDraw tints copied pictures with any but
  // black.
  ForeColor(blackColor);
}

void expectAlike(std::uint32_t shown, std::uint32_t wanted) {
  for (const int shift : {0, 8, 16}) {
    // Conversion to video and back rounds, hence the tolerance; the top byte is not compared.
    EXPECT_NEAR(static_cast<int>(shown >> shift & 0xFF), static_cast<int>(wanted >> shift & 0xFF), 6);
  }
}

// Brightness as the frame has it; nothing for formats that pack it.
int brightness(const std::vector<char>& frame, std::int32_t rowBytes, int h, int v) {
  // Both layouts have brightness in a pixel's second byte, so pixel 2 of a 'v308' row is at 2 * 3
  // + 1 = 7.
  const int pixelBytes = videoCodec.format == 'v308' ? 3 : 2;
  return static_cast<std::uint8_t>(frame[static_cast<std::size_t>(v * rowBytes + h * pixelBytes + 1)]);
}

}  // namespace

TEST(VideoCodecs, KeepTheirPicturesInEveryWidth) {
  addVideoCodec();
  // 61 leaves half a pair in '2vuy', and neither 50 nor 854 is a multiple of the six pixels that
  // 'v210' packs together.
  const struct {
    VideoCodec codec;
    std::int16_t width;
  } cases[] = {{{'2vuy', 1}, 50},  {{'2vuy', 1}, 61},   {{'2vuy', 1}, 854}, {{'v308', 1}, 50},
               {{'v308', 1}, 61},  {{'v210', 1}, 50},   {{'v210', 1}, 854}, {{'2vuy', 16}, 50},
               {{'2vuy', 16}, 61}, {{'2vuy', 16}, 854}, {{'v308', 16}, 61}, {{'v210', 16}, 50},
               {{'v210', 16}, 854}};
  for (const auto& [codec, width] : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << codec.format << std::dec << ", blocks of " << codec.block
                                    << ", " << width);
    videoCodec = codec;
    const Canvas source(width, height);
    paintCells(width);
    const TestDescription description;
    const std::int32_t rowBytes = codec.rowBytes(width), rows = codec.rows(height);
    // The filler makes padding that the compressor leaves unwritten differ from the edge.
    std::vector<char> frame(static_cast<std::size_t>(rowBytes * rows), '\x55');
    ICMSequence writer = nullptr;
    const PixMapHandle pixels = GetPortPixMap(source.world);
    ASSERT_EQ(CompressSequenceBegin(&writer, pixels, nullptr, nullptr, nullptr, 0, 'vide', anyCodec, 0x200, 0,
                                    0, nullptr, 0, description),
              noErr);
    std::int32_t size = 0;
    ASSERT_EQ(CompressSequenceFrame(writer, pixels, nullptr, 0, frame.data(), &size, nullptr, nullptr),
              noErr);
    CDSequenceEnd(writer);
    ASSERT_EQ(size, rowBytes * rows);
    // What fills the last blocks repeats the edge.
    if (codec.block > 1 && codec.format != 'v210') {
      // The last column of the last block: 61 in blocks of 16 gives 76 / 16 * 16 - 1 = 63.
      const int right = (width + codec.block - 1) / codec.block * codec.block - 1;
      const int edge = brightness(frame, rowBytes, width - 1, 3);
      EXPECT_NEAR(brightness(frame, rowBytes, width, 3), edge, 2);
      EXPECT_NEAR(brightness(frame, rowBytes, right, 3), edge, 2);
      EXPECT_NEAR(brightness(frame, rowBytes, 3, rows - 1), brightness(frame, rowBytes, 3, height - 1), 2);
      EXPECT_NEAR(brightness(frame, rowBytes, right, rows - 1),
                  brightness(frame, rowBytes, width - 1, height - 1), 2);
    }

    // Room for the frame moved by 13, with 7 pixels to spare.
    const Canvas shown(static_cast<std::int16_t>(width + 20), height + 20);
    Sequence reader(description, shown.world);
    for (const std::int16_t offset : {0, 13}) {
      SCOPED_TRACE(testing::Message() << "moved by " << offset);
      MatrixRecord matrix = identityMatrix;
      TranslateMatrix(&matrix, offset * 0x10000, offset * 0x10000);
      SetDSequenceMatrix(reader, &matrix);
      ASSERT_EQ(DecompressSequenceFrameS(reader, frame.data(), size, 0, nullptr, nullptr), noErr);
      const auto expectAt = [&](int h, int v) {
        SCOPED_TRACE(testing::Message() << "at " << h << ", " << v);
        expectAlike(shown.at(static_cast<std::int16_t>(h + offset), static_cast<std::int16_t>(v + offset)),
                    colorOfCell(h / cell, v / cell));
      };
      for (int v = cell / 2; v < height; v += cell) {
        for (int h = cell / 2; h < width; h += cell) expectAt(h, v);
      }
      // The loops stop at row 35 and, for a width of 61, at column 55; this reaches the cut cells
      // at the corner.
      expectAt(width - 1, height - 1);
      // The first pixel beyond the frame stays white, so padding must not be drawn.
      EXPECT_EQ(shown.at(static_cast<std::int16_t>(width + offset), offset), white);
    }
    if (HasFailure()) break;
  }
}
