// Images of the delivered types on screens of every depth, in every place.
#include <cstdlib>
#include <optional>
#include <vector>

#include "halves.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/alpha_modes.h"
#include "kinemo/errors.h"

namespace {

// Compresses small pictures of flat or varied colours, plays them back through decompression
// sequences and reads pixels of the result to see whether the colours arrive where matrix, matte
// or port puts them. Frame and Differences compress in their constructors: one makes a single
// picture, the other a film of three frames that build on each other. VideoWorld turns a canvas
// into another pixel format and back for comparison. Frames of differences have to reach one
// reader in the order they were written, because each holds only what changed since the one
// before.
constexpr Rect bounds{0, 0, 40, 60}, upperLeft{0, 0, 20, 30}, lowerRight{20, 30, 40, 60};

// Red above on the left, blue below on the right, compressed.
struct Frame {
  // Temporal quality 0 and key frame rate 0 make this a picture that needs no earlier one. Errors
  // are checked with EXPECT_EQ because ASSERT_EQ returns from the function, which a constructor
  // does not allow.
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

  // Members are initialised before the constructor body runs, so the description and the buffer
  // are ready when the compressor fills them. The buffer keeps its full 100000 bytes; only the
  // first size bytes belong to the picture.
  const TestDescription description;
  std::vector<char> data = std::vector<char>(100000);
  std::int32_t size = 0;
};

// Matrices for a picture 60 wide and 40 high. Factors and distances are 16.16 fixed point, so
// 0x20000 is 2.0 and 0x10000 is one pixel. All results leave the two points that the tests look at
// inside a window of 200 by 200; a new matrix has to do the same.
std::vector<MatrixRecord> places() {
  MatrixRecord doubled = identityMatrix, turned = identityMatrix, partlyOutside = identityMatrix;
  ScaleMatrix(&doubled, 0x20000, 0x20000, 0, 0);
  RotateMatrix(&turned, 90 * 0x10000, 0, 0);
  // Turning by 90 degrees about the origin takes (x, y) to (-y, x), all of it left of column 0.
  // Moving by 100 brings it back into view: (15, 10) ends at (90, 15) and (45, 30) at (70, 45).
  TranslateMatrix(&turned, 100 * 0x10000, 0);
  // The ten leftmost columns fall outside, but (15, 10) is still seen, at (5, 15).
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
        // The shift by 16 leaves the second letter of the type, because three of the four types
        // here begin with r: 'rle ' shows as l, 'rpza' as p, 'raw ' as a.
        SCOPED_TRACE(testing::Message() << static_cast<char>(type >> 16) << depth << " to " << screenDepth);
        Sequence sequence(frame.description, port, &matrix);
        ASSERT_EQ(DecompressSequenceFrameS(sequence, frame.data.data(), frame.size, 0, nullptr, nullptr),
                  noErr);
        // Points in the picture, x first, whereas a Rect begins with its top. (15, 10) is the
        // middle of upperLeft and (45, 30) the middle of lowerRight, so scaling and turning leave
        // them well away from the edges of their colours.
        FixedPoint points[] = {{15 << 16, 10 << 16}, {45 << 16, 30 << 16}};
        TransformFixedPoints(&matrix, points, 2);
        const PixMap* screen = *(*GetMainDevice())->pixMap;
        // The matrix works in the coordinates of the port, while the pixel map of the screen
        // counts from the corner of the screen. The window begins at 50, 50, so (15, 10) under the
        // identity matrix is read at (65, 60).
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

// The rows of two fields were filmed one after the other.
TEST(DeliveredCodecs, KeepFieldsApartWhenAnotherCodecScalesThem) {
  const Canvas rows(60, 40);
  for (std::int16_t v = 0; v < 40; ++v) {
    constexpr RGBColor colors[] = {{0xFFFF, 0, 0}, {0, 0, 0xFFFF}};
    // Even rows become red and odd rows blue, so each field has a single colour and any mixing of
    // the two shows at once.
    RGBForeColor(&colors[v % 2]);
    MoveTo(0, v);
    // A line includes the pixel it ends on, so moving by 59 from column 0 fills all 60 columns.
    LineBy(59, 0);
  }
  const TestDescription description;
  std::vector<char> data(20000);
  ASSERT_EQ(FCompressImage(GetPortPixMap(rows.world), &bounds, 32, 1024, 'rle ', anyCodec, nullptr, 0, 0,
                           nullptr, nullptr, description, data.data()),
            noErr);
  constexpr FieldInformation twoFields{2, 1};
  // The picture was compressed like any other. Only this property tells the reader that its rows
  // belong to two fields.
  ASSERT_EQ(ICMImageDescriptionSetProperty(description, 'idsc', 'fiel', sizeof twoFields, &twoFields), noErr);
  const Canvas canvas;
  MatrixRecord lower = identityMatrix;
  // 0xC000 is 0.75, which makes 30 rows out of 40. Each field of 20 rows has to become 15 rows by
  // itself.
  ScaleMatrix(&lower, 0x10000, 0xC000, 0, 0);
  Sequence sequence(description, canvas.world, &lower);
  SetDSequenceAccuracy(sequence, 1024);
  ASSERT_EQ(DecompressSequenceFrameS(sequence, data.data(), description->dataSize, 0, nullptr, nullptr),
            noErr);
  // Rows must still alternate after scaling. Were the picture scaled as a whole, row 5 would come
  // from about row 6.7 of the source, between a red and a blue one; scaled by field, it comes from
  // odd rows only. The first and last four of the 30 rows are left out.
  for (std::int16_t v = 4; v < 26; ++v) EXPECT_EQ(canvas.at(30, v), v % 2 ? blue : red) << v;
}

namespace {

// A film whose frames only say what is new: red, then blue below on the right, then green above on the left.
struct Differences {
  // Paints one change after another on the same canvas and compresses after each. Passing
  // frameBecomesPrevious has the writer keep each picture as the one that the next is compared
  // with, and a key frame rate of 100 is far more than the three frames need.
  Differences() {
    const Canvas source(60, 40);
    const PixMapHandle pixels = GetPortPixMap(source.world);
    ICMSequence writer = nullptr;
    EXPECT_EQ(CompressSequenceBegin(&writer, pixels, nullptr, nullptr, nullptr, 32, 'rle ', anyCodec, 1024,
                                    1024, 100, nullptr, 0, description),
              noErr);
    constexpr std::pair<RGBColor, Rect> news[] = {
        {{0xFFFF, 0, 0}, bounds}, {{0, 0, 0xFFFF}, lowerRight}, {{0, 0xFFFF, 0}, upperLeft}};
    for (const auto& [color, place] : news) {
      RGBForeColor(&color);
      PaintRect(&place);
      // The reference is taken anew in each round, since emplace_back may move the vectors that
      // are already in the list.
      std::vector<char>& frame = frames.emplace_back(20000);
      std::int32_t size = 0;
      EXPECT_EQ(CompressSequenceFrame(writer, pixels, nullptr, frameBecomesPrevious, frame.data(), &size,
                                      nullptr, nullptr),
                noErr);
      // Cutting the buffer to what was written lets show() take the length of the data from the
      // vector.
      frame.resize(static_cast<std::size_t>(size));
    }
    CDSequenceEnd(writer);
  }
  // Hands back the result instead of checking it, because a frame that is out of sight is expected
  // to return emptyImage. The reader must have been given the frames before index already.
  OSErr show(ICMSequence reader, std::size_t index) const {
    const std::vector<char>& frame = frames[index];
    return DecompressSequenceFrameS(reader, frame.data(), static_cast<std::int32_t>(frame.size()), 0, nullptr,
                                    nullptr);
  }

  const TestDescription description;
  std::vector<std::vector<char>> frames;
};

}  // namespace

// Whatever happens to the picture, the rest of it is still there.
TEST(DeliveredCodecs, KeepFilmsOfDifferencesWholeWhereverTheyGo) {
  const Differences film;
  std::vector<MatrixRecord> wanted = places();
  MatrixRecord moved = identityMatrix, mirrored = identityMatrix;
  TranslateMatrix(&moved, 70 * 0x10000, 50 * 0x10000);
  // Mirrors left and right: x becomes 60 - x, so (15, 10) is looked for at (45, 10) and (45, 30)
  // at (15, 30).
  mirrored.a = -0x10000;
  mirrored.tx = 60 * 0x10000;
  wanted.insert(wanted.end(), {moved, mirrored});
  for (const MatrixRecord& matrix : wanted) {
    // The position in the list names the case, from 0 for the identity to 5 for the mirrored one.
    // It works only while the loop takes the matrices by reference.
    SCOPED_TRACE(&matrix - wanted.data());
    const Canvas canvas(200, 200);
    Sequence reader(film.description, canvas.world);
    ASSERT_EQ(film.show(reader, 0), noErr);
    // The matrix changes between a complete frame and one that brings only the blue part. The red
    // at the new place can therefore only come from what the reader kept of frame 0.
    SetDSequenceMatrix(reader, &matrix);
    ASSERT_EQ(film.show(reader, 1), noErr);
    FixedPoint points[] = {{15 << 16, 10 << 16}, {45 << 16, 30 << 16}};
    TransformFixedPoints(&matrix, points, 2);
    const auto colorAt = [&](const FixedPoint& point) {
      return canvas.at(static_cast<std::int16_t>(point.x >> 16), static_cast<std::int16_t>(point.y >> 16));
    };
    EXPECT_EQ(colorAt(points[0]), red);
    EXPECT_EQ(colorAt(points[1]), blue);
  }
}

// Also a line that crosses all rows, and where frames may build on others only from the third on.
TEST(DeliveredCodecs, StoreLittleMoreThanWhatMoves) {
  constexpr std::int16_t width = 80, height = 60;
  for (const auto& [type, depth] :
       {std::pair<OSType, std::int16_t>{'rle ', 32}, {'rle ', 16}, {'rle ', 8}, {'smc ', 8}, {'kfrm', 32}}) {
    const Canvas source(width, height, depth);
    const PixMapHandle pixels = GetPortPixMap(source.world);
    for (std::int16_t at = 0; at < width * height; ++at) {
      const auto v = static_cast<std::int16_t>(at / width), h = static_cast<std::int16_t>(at % width);
      // The products are cut to 16 bits, so the colours keep jumping from pixel to pixel. A
      // complete frame then stays large, and the sizes compared below mean something.
      const RGBColor color{static_cast<std::uint16_t>(h * h * 771), static_cast<std::uint16_t>(v * h * 1799),
                           static_cast<std::uint16_t>(v * 4369)};
      const Rect pixel{v, h, static_cast<std::int16_t>(v + 1), static_cast<std::int16_t>(h + 1)};
      RGBForeColor(&color);
      PaintRect(&pixel);
    }
    const TestDescription description;
    ICMSequence writer = nullptr;
    ASSERT_EQ(CompressSequenceBegin(&writer, pixels, nullptr, nullptr, nullptr, depth, type, anyCodec, 1024,
                                    0, 100, nullptr, 0, description),
              noErr);
    std::vector<char> data(50000);
    std::int32_t sizes[4];
    for (std::int16_t i = 0; i < 4; ++i) {
      // A column one pixel wide and as high as the picture: 60 of 4800 pixels, but some in every
      // row. It takes the colour of the last pixel painted above, as no other is set.
      const Rect line{0, i, height, static_cast<std::int16_t>(i + 1)};
      PaintRect(&line);
      // Frames 0 and 1 may not refer to others, frames 2 and 3 may. The quality is set before each
      // frame because it applies to the frames compressed after it.
      const std::uint32_t temporalQuality = i < 2 ? 0 : 1024;
      EXPECT_EQ(SetCSequenceQuality(writer, 1024, temporalQuality), noErr);
      ASSERT_EQ(CompressSequenceFrame(writer, pixels, nullptr, frameBecomesPrevious, data.data(), &sizes[i],
                                      nullptr, nullptr),
                noErr);
    }
    CDSequenceEnd(writer);
    // Without temporal quality the second frame has to be about as large as the first, although
    // only one column changed. The last frame may hold differences and has to stay below a
    // quarter.
    EXPECT_GT(sizes[1], sizes[0] / 2) << static_cast<char>(type >> 24) << depth;
    // The first letter is enough here, as r, s and k differ.
    EXPECT_LT(sizes[3], sizes[0] / 4) << static_cast<char>(type >> 24) << depth;
  }
}

// A program can draw over what is shown, and a reader that knows of it keeps the last frame for that.
TEST(DeliveredCodecs, SayWhenFramesBeginToBuildOnOthers) {
  const Canvas source(60, 40), shown(60, 40);
  const PixMapHandle pixels = GetPortPixMap(source.world);
  const TestDescription description;
  ICMSequence writer = nullptr;
  ASSERT_EQ(CompressSequenceBegin(&writer, pixels, nullptr, nullptr, nullptr, 32, 'rle ', anyCodec, 1024, 0,
                                  100, nullptr, 0, description),
            noErr);
  std::optional<Sequence> reader;
  std::vector<char> data(20000);
  constexpr RGBColor colors[] = {{0xFFFF, 0, 0}, {0, 0, 0xFFFF}};
  for (int i = 0; i < 4; ++i) {
    // Only the first frame is denied differences; from the second on, the writer may build on what
    // it kept.
    EXPECT_EQ(SetCSequenceQuality(writer, 1024, i == 0 ? 0 : 1024), noErr);
    SetGWorld(source.world, nullptr);
    RGBForeColor(&colors[i % 2]);
    PaintRect(i == 0 ? &bounds : &lowerRight);
    std::int32_t size = 0;
    std::uint8_t similarity = 0;
    ASSERT_EQ(CompressSequenceFrame(writer, pixels, nullptr, frameBecomesPrevious, data.data(), &size,
                                    &similarity, nullptr),
              noErr);
    // A similarity of 0 marks a frame that needs no other, and a reader may begin there. The
    // emplace ends the reader before it, if there was one. Frame 0 has to report 0, or there would
    // be no reader to draw with below.
    if (similarity == 0) reader.emplace(description, shown.world);
    SetGWorld(shown.world, nullptr);
    // Wipes out the picture that was shown. A frame that brings only the lower right must
    // therefore make the reader draw the rest from its own copy, or the check at (5, 5) finds no
    // red.
    EraseRect(&bounds);
    ASSERT_EQ(DecompressSequenceFrameS(*reader, data.data(), size, 0, nullptr, nullptr), noErr);
    EXPECT_EQ(shown.at(5, 5), red) << i;
    EXPECT_EQ(shown.at(45, 30), i % 2 ? blue : red) << i;
  }
  CDSequenceEnd(writer);
}

// Whether it was kept as it is, or as whoever reads it will see it. A frame that was not kept is no part of the film.
TEST(DeliveredCodecs, BuildOnTheFrameThatWasKeptLast) {
  constexpr std::uint16_t asItIs = frameBecomesPrevious, asItIsRead = compressedFrameBecomesPrevious,
                          notKept = 0;
  // Each notKept frame is followed by one that is kept. That one has to be compared with the last
  // kept frame, not with the one just before it.
  constexpr std::uint16_t frames[] = {asItIs,     asItIsRead, asItIsRead, asItIs,    notKept,
                                      asItIsRead, notKept,    asItIs,     asItIsRead};
  constexpr RGBColor colors[] = {{0xFFFF, 0, 0}, {0, 0, 0xFFFF}, {0xFFFF, 0xFFFF, 0xFFFF}};
  for (const OSType type : {'rle ', 'kfrm'}) {
    const Canvas shown(43, 21), source(43, 21);
    const PixMapHandle pixels = GetPortPixMap(source.world);
    const TestDescription description;
    ICMSequence writer = nullptr;
    ASSERT_EQ(CompressSequenceBegin(&writer, pixels, nullptr, nullptr, nullptr, 32, type, anyCodec, 1024,
                                    1024, 100, nullptr, 0, description),
              noErr);
    std::optional<Sequence> reader;
    std::vector<char> data(20000);
    // Frame 4 paints blue and is dropped, but the blue stays on the source. Frame 5 thus has to
    // bring its own white and what is left of that blue, and would lack the blue if the writer had
    // taken frame 4 as the previous one.
    for (int i = 0; i < std::ssize(frames); ++i) {
      // What one frame brings, the next but one takes away.
      const auto at = [i](int step) { return static_cast<std::int16_t>(step * (i % 3 == 2 ? i - 2 : i)); };
      // Every third frame paints white over the place of the one two before: frames 3 and 5 both
      // begin at row 6, column 12. The furthest place, in frame 7, ends at row 19 and column 37,
      // inside the 21 by 43 pixels.
      const Rect news{at(2), at(4), static_cast<std::int16_t>(at(2) + 5),
                      static_cast<std::int16_t>(at(4) + 9)};
      SetGWorld(source.world, nullptr);
      RGBForeColor(&colors[i % 3]);
      PaintRect(&news);
      std::int32_t size = 0;
      ASSERT_EQ(
          CompressSequenceFrame(writer, pixels, nullptr, frames[i], data.data(), &size, nullptr, nullptr),
          noErr);
      // The reader never sees a dropped frame, and the source is ahead of what is shown, so there
      // is nothing to compare in this round.
      if (frames[i] == notKept) continue;
      if (!reader) reader.emplace(description, shown.world);
      ASSERT_EQ(DecompressSequenceFrameS(*reader, data.data(), size, 0, nullptr, nullptr), noErr);
      int differing = 0;
      for (std::int16_t v = 0; v < 21; ++v) {
        // All pixels have to match exactly, so leftovers outside the newest rectangle count as
        // well.
        for (std::int16_t h = 0; h < 43; ++h) differing += shown.at(h, v) != source.at(h, v);
      }
      EXPECT_EQ(differing, 0) << static_cast<char>(type >> 24) << " " << i;
    }
    CDSequenceEnd(writer);
  }
}

namespace {

// A canvas in another format, and back.
class VideoWorld {
 public:
  // The copy makes the conversion, so the world begins with the picture of the canvas in the new
  // format.
  VideoWorld(OSType format, const Canvas& canvas) {
    const Rect all = (**GetPortPixMap(canvas.world)).bounds;
    EXPECT_EQ(KMNewGWorld(&world, format, &all, nullptr, nullptr, 0), noErr);
    CodecCopyBits(*GetPortPixMap(canvas.world), map(), &all, &all, copyMode, nullptr);
  }
  ~VideoWorld() { DisposeGWorld(world); }
  // The destructor disposes of the world, so a copy would dispose of the same one again.
  VideoWorld(const VideoWorld&) = delete;
  VideoWorld& operator=(const VideoWorld&) = delete;

  PixMap* map() const { return *GetPortPixMap(world); }
  // Converts the whole world back to a canvas for every call and then compares one pixel. The
  // bounds have to begin at 0, 0, as their right and bottom serve as width and height.
  bool isAlike(std::int16_t h, std::int16_t v, std::uint32_t color) const {
    const Canvas canvas(map()->bounds.right, map()->bounds.bottom);
    CodecCopyBits(map(), *GetPortPixMap(canvas.world), &map()->bounds, &map()->bounds, copyMode, nullptr);
    const std::uint32_t shown = canvas.at(h, v);
    const auto differs = [&](int shift) {
      // Each of the three colour channels may be off by up to 6, since formats such as '2vuy' do
      // not keep colours exactly. The casts to int matter: unsigned numbers would wrap where shown
      // is the darker one.
      return std::abs(static_cast<int>(shown >> shift & 0xFF) - static_cast<int>(color >> shift & 0xFF)) > 6;
    };
    return !differs(0) && !differs(8) && !differs(16);
  }

  GWorldPtr world = nullptr;
};

}  // namespace

// Whoever loads more of the data closes the world that the frame is drawn into.
TEST(DeliveredCodecs, StopWhenTheirWorldGoesWhileTheyLoad) {
  const Frame frame('rle ', 32);
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  const Sequence sequence(frame.description, world);
  // The third argument is the world given beside the procedure in the record. Disposing of it here
  // is why the test does not do so at its end.
  const ICMDataProcRecord loading{[](Word, Word, Word closed) -> ComponentResult {
                                    DisposeGWorld(closed.to<GWorldPtr>());
                                    return noErr;
                                  },
                                  world};
  ASSERT_EQ(SetDSequenceDataProc(sequence, &loading, 4096), noErr);
  // Any error will do; what counts is that the call comes back and does not claim success.
  EXPECT_NE(DecompressSequenceFrameS(sequence, frame.data.data(), frame.size, 0, nullptr, nullptr), noErr);
}

// A film is made of pictures from several worlds.
TEST(VideoWorlds, MayHaveAnotherFormatForEachFrame) {
  const Canvas source(20, 10), shown(20, 10);
  const TestDescription description;
  ICMSequence writer = nullptr;
  ASSERT_EQ(CompressSequenceBegin(&writer, GetPortPixMap(source.world), nullptr, nullptr, nullptr, 32, 'rle ',
                                  anyCodec, 1024, 0, 0, nullptr, 0, description),
            noErr);
  const Sequence reader(description, shown.world);
  constexpr Rect all{0, 0, 10, 20};
  constexpr RGBColor color{0xFFFF, 0, 0};
  SetGWorld(source.world, nullptr);
  RGBForeColor(&color);
  PaintRect(&all);
  // The writer was begun with a pixel map of 32 bits, yet each round hands it another format.
  // Small numbers are depths, the others pixel formats by name.
  for (const OSType format : {OSType{'BGRA'}, OSType{16}, OSType{'2vuy'}, OSType{24}, OSType{32}}) {
    SCOPED_TRACE(format);
    const VideoWorld world(format, source);
    std::vector<char> data(20000);
    std::int32_t size = 0;
    ASSERT_EQ(CompressSequenceFrame(writer, GetPortPixMap(world.world), nullptr, 0, data.data(), &size,
                                    nullptr, nullptr),
              noErr);
    ASSERT_EQ(DecompressSequenceFrameS(reader, data.data(), size, 0, nullptr, nullptr), noErr);
    const std::uint32_t pixel = shown.at(7, 3);
    // Limits instead of an exact red, because the way through some of these formats rounds the
    // colours.
    EXPECT_GT(pixel >> 16 & 0xFF, 0xF8u);
    EXPECT_LT(pixel & 0xFF, 8u);
  }
  CDSequenceEnd(writer);
}

TEST(VideoWorlds, AreDrawnIntoThroughMattesOfVideo) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas blank(20, 10), matte(20, 10);
  // Black in the matte lets the image through and white holds it back. Only rows 0 to 4 are
  // painted, so row 2 shows the two halves and row 7 stays white as before.
  constexpr Rect top{0, 0, 5, 20};
  PaintRect(&top);
  for (const OSType format : {OSType{32}, OSType{'BGRA'}, OSType{'2vuy'}}) {
    for (const OSType matteFormat : {OSType{32}, OSType{'2vuy'}}) {
      SCOPED_TRACE(testing::Message() << std::hex << format << " through " << matteFormat);
      const VideoWorld shown(format, blank), mask(matteFormat, matte);
      Sequence sequence(description, shown.world);
      SetDSequenceMatte(sequence, GetPortPixMap(mask.world), nullptr);
      ASSERT_EQ(sequence.draw(red, blue), noErr);
      EXPECT_TRUE(shown.isAlike(5, 2, red));
      EXPECT_TRUE(shown.isAlike(15, 2, blue));
      EXPECT_TRUE(shown.isAlike(5, 7, white));
    }
  }
}

// Buffers on the way are rectangles, and white where no image is.
TEST(VideoWorlds, ShowNothingBesideTurnedImages) {
  const struct {
    OSType from, to;
    bool hasMatte;
  } cases[] = {
      {'BGRA', 'b64a', false}, {'v410', 16, false}, {8, 40, false}, {32, 32, true}, {32, 'BGRA', true}};
  // The part of 12 by 12 is moved to 9, 9, which puts its centre at 15, 15, the point it turns
  // about. Its corners reach about 8.5 pixels from there, so it stays within the 30 by 30 at any
  // angle.
  constexpr Rect all{0, 0, 30, 30}, part{0, 0, 12, 12};
  const Canvas black(30, 30);
  PaintRect(&all);
  for (const auto& [from, to, hasMatte] : cases) {
    for (const int angle : {20, 45, 75}) {
      SCOPED_TRACE(testing::Message() << std::hex << from << " to " << to << std::dec << " by " << angle);
      const VideoWorld source(from, black), shown(to, black), matte(32, black);
      MatrixRecord matrix = identityMatrix;
      TranslateMatrix(&matrix, 9 << 16, 9 << 16);
      RotateMatrix(&matrix, angle << 16, 15 << 16, 15 << 16);
      ImageDescriptionHandle description = nullptr;
      ASSERT_EQ(MakeImageDescriptionForPixMap(GetPortPixMap(source.world), &description), noErr);
      // Declared before the sequence, so that the description is released only after the sequence
      // has ended.
      const OwnedHandle owned(reinterpret_cast<Handle>(description));
      Sequence sequence(description, shown.world, &matrix);
      SetDSequenceSrcRect(sequence, &part);
      if (hasMatte) SetDSequenceMatte(sequence, GetPortPixMap(matte.world), nullptr);
      ASSERT_EQ(
          DecompressSequenceFrame(sequence, GetPixBaseAddr(GetPortPixMap(source.world)), 0, nullptr, nullptr),
          noErr);
      for (std::int16_t y = 0; y < 30; ++y) {
        // Image and background are both black. A buffer that is white beside the turned image
        // would show as soon as a single pixel of it were copied along.
        for (std::int16_t x = 0; x < 30; ++x) ASSERT_TRUE(shown.isAlike(x, y, 0)) << x << ", " << y;
      }
    }
  }
}

// Neither a codec nor Grevel mixes like this into 24 bits: whoever asks for it must hear that.
TEST(VideoWorlds, DoNotClaimToHaveBeenDrawnInto) {
  addHalvesCodec();
  constexpr Rect all{0, 0, 10, 20};
  // The world draws straight into this memory, 60 bytes for each of 10 rows, so it has to outlast
  // the world.
  std::vector<char> pixels(3 * 20 * 10);
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorldFromPtr(&world, 24, &all, nullptr, nullptr, 0, pixels.data(), 3 * 20), noErr);
  {
    Sequence sequence(HalvesDescription(), world);
    SetDSequenceTransferMode(sequence, straightAlphaBlendMode, nullptr);
    // The refusal must come as an error. The same sequence then has to draw with copyMode, which
    // shows that only the mode was turned down.
    EXPECT_EQ(sequence.draw(red, blue), noCodec);
    SetDSequenceTransferMode(sequence, copyMode, nullptr);
    EXPECT_EQ(sequence.draw(red, blue), noErr);
    EXPECT_EQ(pixels[0], '\xFF');
  }
  DisposeGWorld(world);
}

TEST(VideoWorlds, ReachSeveralScreensAtOnce) {
  const ScreenSetup screens[] = {{{0, 0, 100, 100}, 32}, {{0, 100, 100, 200}, 16}};
  ConfigureScreens(screens, 2);
  // The window covers columns 50 to 179 and so crosses the border of the screens at 100. The
  // target begins 20 columns inside it and is 60 wide: columns 70 to 99 fall on the first screen,
  // 100 to 129 on the second.
  constexpr Rect place{20, 50, 90, 180}, to{10, 20, 50, 80};
  const Canvas painted(60, 40);
  constexpr RGBColor color{0, 0, 0xFFFF};
  RGBForeColor(&color);
  PaintRect(&bounds);
  const VideoWorld source('2vuy', painted);
  const CGrafPtr port = NewScreenPort(&place);
  SetGWorld(port, nullptr);
  CodecCopyBits(source.map(), *GetPortPixMap(port), &bounds, &to, copyMode, nullptr);
  EXPECT_EQ(pixelAt(*(*GetMainDevice())->pixMap, 75, 40), blue);
  EXPECT_EQ(pixelAt(*(*GetNextDevice(GetMainDevice()))->pixMap, 110, 40), blue);
  DisposePort(port);
}

TEST(DeliveredCodecs, KeepFilmsOfDifferencesWholeWhileTheyAreOutOfSight) {
  const Differences film;
  constexpr Rect window{50, 50, 250, 250};
  const CGrafPtr port = NewScreenPort(&window);
  const auto colorAt = [&](std::int16_t h, std::int16_t v) {
    return pixelAt(*(*GetMainDevice())->pixMap, static_cast<std::int16_t>(50 + h),
                   static_cast<std::int16_t>(50 + v));
  };
  const OwnedRgn visible(NewRgn()), nothing(NewRgn());
  GetPortVisRgn(port, visible.get());
  // With 2, frames 0 and 2 are seen and frame 1 is not; with 1, frame 0 is out of sight and frame
  // 1 is the first one seen.
  for (const std::size_t last : {2u, 1u}) {
    for (const bool isMoved : {false, true}) {
      SCOPED_TRACE(testing::Message() << last << (isMoved ? " moved away" : " hidden"));
      SetGWorld(port, nullptr);
      EraseRect(&window);
      Sequence reader(film.description, port);
      MatrixRecord away = identityMatrix;
      TranslateMatrix(&away, 5000 * 0x10000, 0);
      for (std::size_t i = 0; i <= last; ++i) {
        const bool isSeen = i == last || (last == 2 && i == 0);
        if (isMoved) {
          SetDSequenceMatrix(reader, isSeen ? &identityMatrix : &away);
        } else {
          SetPortVisRgn(port, isSeen ? visible.get() : nothing.get());
        }
        // A frame that cannot be seen reports emptyImage, but the reader still has to take it in,
        // because the frames after it build on it.
        EXPECT_EQ(film.show(reader, i), isSeen ? OSErr{noErr} : OSErr{emptyImage});
      }
      EXPECT_EQ(colorAt(45, 10), red);
      // With 2, this blue was brought only by the unseen frame 1. With 1, it is the red around it
      // that comes from an unseen frame, frame 0.
      EXPECT_EQ(colorAt(45, 30), blue);
      EXPECT_EQ(colorAt(15, 10), last == 2 ? green : red);
    }
  }
  SetPortVisRgn(port, visible.get());
  DisposePort(port);
}
