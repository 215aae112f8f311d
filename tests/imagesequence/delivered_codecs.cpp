// Images of the delivered types on screens of every depth, in every place.
#include <vector>

#include "halves.h"

namespace {

constexpr Rect bounds{0, 0, 40, 60}, upperLeft{0, 0, 20, 30}, lowerRight{20, 30, 40, 60};

// Red above on the left, blue below on the right, compressed.
struct Frame {
  Frame(OSType type, std::int16_t depth) {
    const Canvas canvas(bounds.right, bounds.bottom, depth);
    constexpr RGBColor colors[] = {{0xFFFF, 0, 0}, {0, 0, 0xFFFF}};
    RGBForeColor(&colors[0]);
    PaintRect(&upperLeft);
    RGBForeColor(&colors[1]);
    PaintRect(&lowerRight);
    const PixMapHandle pixels = GetPortPixMap(canvas.world);
    ICMSequence sequence = nullptr;
    EXPECT_EQ(CompressSequenceBegin(&sequence, pixels, nullptr, nullptr, nullptr, depth, type, anyCodec, 1024,
                                    0, 0, nullptr, 0, description),
              noErr);
    std::uint8_t similarity = 0;
    EXPECT_EQ(CompressSequenceFrame(sequence, pixels, nullptr, 0, data.data(), &size, &similarity, nullptr),
              noErr);
    CDSequenceEnd(sequence);
  }

  const TestDescription description;
  std::vector<char> data = std::vector<char>(100000);
  std::int32_t size = 0;
};

std::vector<MatrixRecord> places() {
  MatrixRecord doubled = identityMatrix, turned = identityMatrix, partlyOutside = identityMatrix;
  ScaleMatrix(&doubled, 0x20000, 0x20000, 0, 0);
  RotateMatrix(&turned, 90 * 0x10000, 0, 0);
  TranslateMatrix(&turned, 100 * 0x10000, 0);
  TranslateMatrix(&partlyOutside, -10 * 0x10000, 5 * 0x10000);
  return {identityMatrix, doubled, turned, partlyOutside};
}

}  // namespace

TEST(DeliveredCodecs, ReachScreensOfEveryDepthInEveryPlace) {
  const struct {
    OSType type;
    std::int16_t depth;
  } cases[] = {{'rle ', 32}, {'rle ', 16}, {'rle ', 8}, {'rpza', 16}, {'smc ', 8}, {'raw ', 32}, {'raw ', 8}};
  for (const auto& [type, depth] : cases) {
    const Frame frame(type, depth);
    for (const std::int16_t screenDepth : {32, 16, 8}) {
      const ScreenSetup setup{{0, 0, 300, 300}, screenDepth};
      ConfigureScreens(&setup, 1);
      constexpr Rect window{50, 50, 250, 250};
      const CGrafPtr port = NewScreenPort(&window);
      for (const MatrixRecord& matrix : places()) {
        SCOPED_TRACE(testing::Message() << static_cast<char>(type >> 16) << depth << " to " << screenDepth);
        Sequence sequence(frame.description, port, &matrix);
        ASSERT_EQ(DecompressSequenceFrameS(sequence, frame.data.data(), frame.size, 0, nullptr, nullptr),
                  noErr);
        FixedPoint points[] = {{15 << 16, 10 << 16}, {45 << 16, 30 << 16}};
        TransformFixedPoints(&matrix, points, 2);
        const PixMap* screen = *(*GetMainDevice())->pixMap;
        const auto colorAt = [&](const FixedPoint& point) {
          return pixelAt(screen, static_cast<std::int16_t>(50 + (point.x >> 16)),
                         static_cast<std::int16_t>(50 + (point.y >> 16)));
        };
        EXPECT_EQ(colorAt(points[0]), red);
        EXPECT_EQ(colorAt(points[1]), blue);
      }
      DisposePort(port);
    }
  }
}

// Red, black, half blue, and the same again.
TEST(DeliveredCodecs, RecordEveryPictureFromEveryFormat) {
  constexpr Rect all{0, 0, 40, 50}, half{0, 26, 40, 50};
  constexpr std::uint32_t black = 0xFF000000,
                          colors[][2] = {{red, red}, {black, black}, {black, blue}, {black, blue}};
  const struct {
    OSType format, type;
    std::int16_t depth;
  } cases[] = {{32, 'rle ', 32},     {32, 'rle ', 16},     {'BGRA', 'rle ', 32}, {'2vuy', 'rle ', 32},
               {'2vuy', 'rle ', 16}, {'BGRA', 'rpza', 16}, {'v308', 'rle ', 32}};
  for (const auto& [format, type, depth] : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << format << " " << type << " " << std::dec << depth);
    const Canvas drawn(50, 40), shown(50, 40);
    GWorldPtr source = nullptr;
    ASSERT_EQ(KMNewGWorld(&source, format, &all, nullptr, nullptr, 0), noErr);
    const PixMapHandle pixels = GetPortPixMap(source);
    const TestDescription description;
    ICMSequence writer = nullptr;
    ASSERT_EQ(CompressSequenceBegin(&writer, pixels, nullptr, nullptr, nullptr, depth, type, anyCodec, 1024,
                                    type == 'rle ' ? 1024u : 0u, 100, nullptr, 0, description),
              noErr);
    std::vector<char> data(100000);
    std::vector<std::int32_t> sizes;
    ICMSequence reader = nullptr;
    for (const auto& [left, right] : colors) {
      const auto paint = [](const Rect& rect, std::uint32_t color) {
        const auto part = [&](int shift) {
          return static_cast<std::uint16_t>((color >> shift & 0xFF) * 0x101);
        };
        const RGBColor painted{part(16), part(8), part(0)};
        RGBForeColor(&painted);
        PaintRect(&rect);
      };
      SetGWorld(drawn.world, nullptr);
      paint(all, left);
      paint(half, right);
      ForeColor(blackColor);
      CodecCopyBits(*GetPortPixMap(drawn.world), *pixels, &all, &all, copyMode, nullptr);
      ASSERT_EQ(GVError(), noErr);
      std::uint8_t similarity = 0;
      std::int32_t size = 0;
      ASSERT_EQ(CompressSequenceFrame(writer, pixels, nullptr, frameBecomesPrevious, data.data(), &size,
                                      &similarity, nullptr),
                noErr);
      sizes.push_back(size);
      if (!reader) {
        ASSERT_EQ(DecompressSequenceBegin(&reader, description, shown.world, nullptr, nullptr, nullptr,
                                          copyMode, nullptr, 0, 0x200, anyCodec),
                  noErr);
      }
      ASSERT_EQ(DecompressSequenceFrameS(reader, data.data(), size, 0, nullptr, nullptr), noErr);
      for (const int shift : {0, 8, 16}) {
        EXPECT_NEAR(static_cast<int>(shown.at(10, 20) >> shift & 0xFF),
                    static_cast<int>(left >> shift & 0xFF), 8);
        EXPECT_NEAR(static_cast<int>(shown.at(40, 20) >> shift & 0xFF),
                    static_cast<int>(right >> shift & 0xFF), 8);
      }
    }
    if (type == 'rle ') {
      EXPECT_LT(sizes[3], sizes[2]) << "nothing is new";
    }
    CDSequenceEnd(reader);
    CDSequenceEnd(writer);
    DisposeGWorld(source);
  }
}
