/*
 * Checks how frames are compressed, with a tiny compressor that is registered here as a component.
 * The fixture's begin() and add() start a sequence and pass it a frame; that leads to prepare(),
 * which says what pixels it wants, and then to compress(), once for each band or attempt. The
 * variables at the top connect the two sides: a test sets there what the compressor asks for or
 * claims, and reads there what it was given. The data is just two colors, so a test can tell from
 * it which pixels arrived.
 */
#include <algorithm>
#include <utility>
#include <vector>

#include "converter.h"
#include "halves.h"
#include "host/windows.h"

namespace {

// A compressor that stores the first and the last pixel of the top row.
std::int32_t similarity = 0;
OSType wantedFormat = 32;
// One entry for each call of compress(), true where nothing of an earlier frame may be used. Two
// entries after one frame mean that it was compressed a second time.
std::vector<bool> keyFrames;
std::vector<Rect> keptOutOf;  // the cursor, during the last frame
std::int16_t wantedWidth = 0, bandIncrement = 0;
std::vector<std::int32_t> bands;  // where each ended
// What compress() gives as the size of its data, whatever it has written. Tests change it to sizes
// that no frame can have.
std::int32_t claimedSize = sizeof(Halves);
// While this is set, compress() only keeps its parameters and returns; the test then finishes the
// frame through the completion in goingOn.
bool goesOnLater = false;
CodecCompressParams goingOn;

OSErr refuse(Word, CodecCompressParams*) { return -1; }
OSErr prepare(Word, CodecCompressParams* parameters) {
  parameters->wantedPixelFormat = wantedFormat;
  // One number serves for both sides, so 6 asks for a square of 6 by 6. With 0 the image keeps its
  // own size.
  parameters->wantedWidth = parameters->wantedHeight = wantedWidth;
  const std::uint32_t later = goesOnLater ? std::uint32_t{codecCompletesItself} : 0;
  *parameters->capabilities = {
      .flags = codecChoosesSize | later, .bandMinimum = 1, .bandIncrement = bandIncrement};
  return noErr;
}
// Inverted pixels are read by hand, as big-endian words of 32 bits, and turned back by the
// complement. So the tests can expect the same colors whatever format the compressor asked for.
std::uint32_t colorIn(const PixMap& source, std::int16_t h, std::int16_t v) {
  if (source.pixelFormat != Word(invertedFormat)) return pixelAt(&source, h, v);
  const char* row = source.baseAddr + std::ptrdiff_t{v} * KMGetPixMapPtrRowBytes(&source);
  return ~reinterpret_cast<const Big<std::uint32_t>*>(row)[h];
}
OSErr compress(Word, CodecCompressParams* parameters) {
  goingOn = *parameters;
  if (goesOnLater) return noErr;
  keyFrames.push_back(parameters->temporalQuality == 0);
  keptOutOf = GetCursorState().keptOutOf;
  const Rect& rect = parameters->sourceRect;
  // A copy, because the mark is set in it below and the caller's pixel map has to stay as it is.
  PixMap source = parameters->source;
  Rect inside;
  // The part of the frame inside the bounds has to be the whole frame; otherwise the reads below
  // would leave the pixels.
  EXPECT_TRUE(SectRect(&rect, &source.bounds, &inside) && inside == rect) << "the frame lies elsewhere";
  // The mark in rowBytes is what tells a pixel map from an old bitmap, and pixelAt() needs it to
  // read the colors.
  source.rowBytes = static_cast<std::int16_t>(source.rowBytes | pixelMapMark);
  // The right edge does not belong to the rectangle: with a width of 20 the last pixel is in
  // column 19.
  const auto last = static_cast<std::int16_t>(rect.right - 1);
  bands.push_back(parameters->stopLine);
  const Halves halves{colorIn(source, rect.left, rect.top), colorIn(source, last, rect.top)};
  std::memcpy(parameters->data, &halves, sizeof halves);
  parameters->dataSize = claimedSize;
  // A key frame is compared with nothing, so it reports 0; for other frames the number that the
  // test has set is given.
  parameters->similarity = parameters->temporalQuality == 0 ? 0 : similarity;
  return noErr;
}
OSErr describe(Word, CodecInfo* info) {
  info->formatFlags = 0x20;  // 32 bits
  return noErr;
}
constexpr ComponentOperation operations[] = {{ImageCodecGetCodecInfoSelector, receiveCall<describe>},
                                             {ImageCodecPreCompressSelector, receiveCall<prepare>},
                                             {ImageCodecBandCompressSelector, receiveCall<compress>}};
// There is no entry for compressing: prepare is refused, so no frame should ever come this far.
constexpr ComponentOperation refusals[] = {{ImageCodecGetCodecInfoSelector, receiveCall<describe>},
                                           {ImageCodecPreCompressSelector, receiveCall<refuse>}};
int known = 0;  // frames that went to a compressor for images that were compressed before
OSErr compressKnown(Word storage, CodecCompressParams* parameters) {
  ++known;
  return compress(storage, parameters);
}
// The first two calls are answered as before; only the compressing is counted, which shows where a
// frame went.
constexpr ComponentOperation knowing[] = {
    operations[0], operations[1], {ImageCodecBandCompressSelector, receiveCall<compressKnown>}};
constexpr std::uint32_t temporal = 0x400;

struct Compression : ::testing::Test {
  Compression() {
    // The one that refuses is registered first. So a sequence that may take any codec has to get
    // past it to the one that works.
    RegisterComponent({{'imco', 'half', 'none', temporal, 0}, 1, "Refuses", refusals, {}});
    RegisterComponent({{'imco', 'half', 'test', temporal, 0}, 1, "Halves", operations, {}});
    // The right half of the picture becomes blue, the left half stays white. This gives the two
    // colors that most tests look for in the data.
    RGBForeColor(&blueColor);
    PaintRect(&rightHalf);
  }
  // Ends whatever sequence the test left open. A test that ends its sequence early either begins
  // another one or sets the member to null.
  ~Compression() override { CDSequenceEnd(sequence); }

  OSErr begin(std::uint32_t temporalQuality, std::int32_t keyFrameRate) {
    return CompressSequenceBegin(&sequence, GetPortPixMap(canvas.world), nullptr, nullptr, nullptr, 0, 'half',
                                 anyCodec, 0x200, temporalQuality, keyFrameRate, nullptr, 0, description);
  }
  OSErr add(std::uint16_t flags = 0) {
    return CompressSequenceFrame(sequence, GetPortPixMap(canvas.world), nullptr, flags, &data, &dataSize,
                                 &answer, nullptr);
  }

  static constexpr RGBColor blueColor{0, 0, 0xFFFF};
  static constexpr Rect rightHalf{0, 10, 10, 20};
  const Canvas canvas{20, 10};
  // Begins as 1 by 1, so a width of 20 and a height of 10 can only have been written by the
  // sequence.
  const HalvesDescription description{1, 1};
  ICMSequence sequence = nullptr;
  Halves data{};
  std::int32_t dataSize = 0;
  std::uint8_t answer = 0;
};

}  // namespace

TEST_F(Compression, MakesFramesAndTheirDescription) {
  // Registered for the way back: the frame is decompressed and shown at the end.
  addHalvesCodec();
  ASSERT_EQ(begin(0, 0), noErr);
  EXPECT_EQ(description->width, 20);
  EXPECT_EQ(description->height, 10);
  EXPECT_EQ(description->depth, 32);
  // White and blue have only full or empty channels, so they come through 16 bits unchanged and
  // the same values can be expected for both formats.
  for (const OSType format : {32, 16}) {
    wantedFormat = format;
    data = {};
    ASSERT_EQ(add(), noErr);
    EXPECT_EQ(dataSize, 8);
    EXPECT_EQ(data.left, white);
    EXPECT_EQ(data.right, blue);
  }
  const Canvas back;
  Sequence shown(description, back.world);
  ASSERT_EQ(shown.draw(data.left, data.right), noErr);
  EXPECT_EQ(back.at(15, 5), blue);
}

TEST_F(Compression, RecordsOfAWindowOnlyWhatLiesInIt) {
  constexpr Rect place{40, 50, 55, 80}, all{0, 0, 15, 30};
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &place, &window), noErr);
  ShowWindow(window);
  const CGrafPtr port = GetWindowPort(window);
  SetGWorld(port, nullptr);
  RGBForeColor(&blueColor);
  PaintRect(&all);
  const PixMapHandle pixels = GetPortPixMap(port);
  ASSERT_EQ(CompressSequenceBegin(&sequence, pixels, nullptr, nullptr, nullptr, 0, 'half', anyCodec, 0x200, 0,
                                  0, nullptr, 0, description),
            noErr);
  EXPECT_EQ(description->width, 30);
  EXPECT_EQ(description->height, 15);
  wantedFormat = 32;
  const auto add = [&] {
    data = {};
    return CompressSequenceFrame(sequence, pixels, nullptr, 0, &data, &dataSize, &answer, nullptr);
  };
  ASSERT_EQ(add(), noErr);
  EXPECT_EQ(data.left, blue);
  EXPECT_EQ(data.right, blue);

  // The frames keep their size, for which the client has made room.
  SizeWindow(window, 60, 40, false);
  EXPECT_EQ(add(), noErr);
  EXPECT_EQ(data.right, blue);
  EXPECT_EQ(bands.back(), 15);
  // With a width of 20 the window no longer holds a frame that is 30 wide, so the frame is
  // refused.
  SizeWindow(window, 20, 40, false);
  EXPECT_EQ(add(), paramErr);
  DisposeWindow(window);
}

TEST_F(Compression, GivesTheCompressorWhatItWants) {
  // The compressor wants inverted pixels, which the canvas does not have, so this converter has to
  // stand between them.
  addConverter(Describes::itself, 'raw ');
  wantedFormat = invertedFormat;
  ASSERT_EQ(begin(0, 0), noErr);
  ASSERT_EQ(add(), noErr);
  EXPECT_EQ(data.left, white);
  EXPECT_EQ(data.right, blue);
  wantedWidth = 6;
  ASSERT_EQ(add(), noErr);
  EXPECT_EQ(data.left, white);
  EXPECT_EQ(data.right, blue);
  // The size that the compressor chose is also written into the description, as whoever reads the
  // frames needs it.
  EXPECT_EQ(description->width, 6);
  EXPECT_EQ(description->height, 6);
  wantedWidth = 0;

  // A large image comes in parts.
  bandIncrement = 16;
  const Canvas large(4000, 3001);
  constexpr Rect below{2000, 0, 3001, 4000};
  RGBForeColor(&blueColor);
  PaintRect(&below);
  bands.clear();
  const PixMapHandle pixels = GetPortPixMap(large.world);
  CDSequenceEnd(sequence);
  ASSERT_EQ(CompressSequenceBegin(&sequence, pixels, nullptr, nullptr, nullptr, 0, 'half', anyCodec, 0x200, 0,
                                  0, nullptr, 0, description),
            noErr);
  ASSERT_EQ(CompressSequenceFrame(sequence, pixels, nullptr, 0, &data, &dataSize, &answer, nullptr), noErr);
  ASSERT_EQ(bands.size(), 2u);
  // The first band ends at a multiple of the increment. The last one ends with the image: 3001 is
  // 187 * 16 + 9, so it is not a multiple.
  EXPECT_EQ(bands[0] % 16, 0);
  EXPECT_EQ(bands[1], 3001);
  // Each band writes its colors to the same place, so these belong to the second one. Blue means
  // that it began at row 2000 or below, where the paint starts.
  EXPECT_EQ(data.left, blue);
  bandIncrement = 0;
}

TEST_F(Compression, PutsKeyFramesWhereLittleIsAlike) {
  ASSERT_EQ(begin(0x200, 10), noErr);
  const struct {
    std::int32_t similarity;
    std::vector<bool> compressed;
  } frames[] = {{200, {true}}, {30, {false}}, {10, {false}}, {3, {false, true}}, {0x100, {false, true}}};
  for (const auto& [alike, compressed] : frames) {
    similarity = alike;
    keyFrames.clear();
    ASSERT_EQ(add(), noErr);
    EXPECT_EQ(keyFrames, compressed) << alike;
    // The answer is 0 for a frame that stands alone and something else for one that needs the
    // frame before.
    EXPECT_EQ(answer == 0, compressed.back()) << alike;
  }
  similarity = 200;
  keyFrames.clear();
  for (int i = 0; i < 12; ++i) add();
  // The last frame of the loop above ended as a key frame. With a rate of 10, the twelve frames
  // after it contain just one more.
  EXPECT_EQ(std::count(keyFrames.begin(), keyFrames.end(), true), 1);
}

TEST_F(Compression, TellsOfAFrameThatMustStandAlone) {
  RegisterComponent({{'imco', 'avc1', 'test', temporal, 0}, 1, "Frames", operations, {}});
  ASSERT_EQ(CompressSequenceBegin(&sequence, GetPortPixMap(canvas.world), nullptr, nullptr, nullptr, 0,
                                  'avc1', anyCodec, 0x200, 0x200, 10, nullptr, 0, description),
            noErr);
  std::vector<OSErr> told;
  ICMCompletionProcRecord completion{[](Word error, Word, Word refCon) -> ComponentResult {
                                       refCon.to<std::vector<OSErr>*>()->push_back(error.to<OSErr>());
                                       return noErr;
                                     },
                                     &told};
  // The second frame comes without the key frame flag and is turned down; the third has the flag
  // and is taken. The client learns of it through its completion procedure.
  for (const std::uint16_t flags : {std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{frameIsKeyFrame}}) {
    CompressSequenceFrame(sequence, GetPortPixMap(canvas.world), nullptr, flags, &data, &dataSize, &answer,
                          &completion);
  }
  EXPECT_EQ(told, (std::vector<OSErr>{noErr, frameMustStandAlone, noErr}));
}

TEST_F(Compression, LeavesCompressedImagesToTheCompressorThatKnowsThem) {
  ASSERT_EQ(begin(0, 0), noErr);
  EXPECT_EQ(add(wasCompressedBefore), noErr) << "any will do";
  CDSequenceEnd(sequence);
  constexpr std::uint32_t knowsCompressedImages = 0x200000;
  RegisterComponent({{'imco', 'half', 'know', knowsCompressedImages, 0}, 1, "Knows", knowing, {}});
  ASSERT_EQ(begin(0, 0), noErr);
  // An ordinary frame does not go to the compressor that knows compressed images; only the flag in
  // the next call leads there.
  ASSERT_EQ(add(), noErr);
  EXPECT_EQ(known, 0);
  ASSERT_EQ(add(wasCompressedBefore), noErr);
  EXPECT_EQ(known, 1);
}

TEST_F(Compression, TakesAFrameOnceThoughItLiesOnTwoScreens) {
  const ScreenSetup screens[] = {{{0, 0, 100, 100}, 32}, {{0, 100, 100, 200}, 32}};
  ConfigureScreens(screens, 2);
  // The port begins at column 50 and row 20, so the rectangle lies at columns 90 to 109 of the
  // screens. Its red half is on the first one and its green half on the second.
  constexpr Rect place{20, 50, 90, 180}, rect{10, 40, 20, 60};
  const CGrafPtr port = NewScreenPort(&place);
  SetGWorld(port, nullptr);
  constexpr RGBColor colors[] = {{0xFFFF, 0, 0}, {0, 0xFFFF, 0}};
  constexpr Rect halves[] = {{10, 40, 20, 50}, {10, 50, 20, 60}};
  for (int i = 0; i < 2; ++i) {
    RGBForeColor(&colors[i]);
    PaintRect(&halves[i]);
  }
  ASSERT_EQ(begin(0x200, 10), noErr);
  keyFrames.clear();
  EXPECT_EQ(
      CompressSequenceFrame(sequence, GetPortPixMap(port), &rect, 0, &data, &dataSize, &answer, nullptr),
      noErr);
  EXPECT_EQ(keyFrames.size(), 1u);
  EXPECT_EQ(data.left, red);
  EXPECT_EQ(data.right, green);
  // The cursor is kept away from the rectangle in the coordinates of the screens, {10, 40, 20, 60}
  // moved by 20 rows and 50 columns, and only while the frame is being read.
  EXPECT_EQ(keptOutOf, (std::vector<Rect>{{30, 90, 40, 110}}));
  EXPECT_TRUE(GetCursorState().keptOutOf.empty());
  std::int32_t number = 0;
  GetCSequenceFrameNumber(sequence, &number);
  EXPECT_EQ(number, 1);
  // Ends the sequence before its port goes, and leaves null so that the destructor does not end it
  // again.
  CDSequenceEnd(std::exchange(sequence, nullptr));
  DisposePort(port);
}

TEST_F(Compression, KeepsTheFrameBefore) {
  ASSERT_EQ(begin(0x200, 10), noErr);
  GWorldPtr previous = nullptr;
  // No frame has become the previous one yet, so there is no buffer to give out.
  EXPECT_EQ(GetCSequencePrevBuffer(sequence, &previous), paramErr);
  ASSERT_EQ(add(frameBecomesPrevious), noErr);
  ASSERT_EQ(GetCSequencePrevBuffer(sequence, &previous), noErr);
  EXPECT_EQ(pixelAt(*GetPortPixMap(previous), 15, 5), blue);
  // What was lost is missing there too.
  addHalvesCodec().swapsBelow = true;
  ASSERT_EQ(add(compressedFrameBecomesPrevious), noErr);
  EXPECT_EQ(pixelAt(*GetPortPixMap(previous), 15, 2), blue);
  EXPECT_EQ(pixelAt(*GetPortPixMap(previous), 15, 7), white);

  // So it is in a frame before that belongs to the client.
  const Canvas own(20, 10);
  CDSequenceEnd(sequence);
  ASSERT_EQ(CompressSequenceBegin(&sequence, GetPortPixMap(canvas.world), GetPortPixMap(own.world), nullptr,
                                  nullptr, 0, 'half', anyCodec, 0x200, 0x200, 10, nullptr, 0, description),
            noErr);
  ASSERT_EQ(add(compressedFrameBecomesPrevious), noErr);
  EXPECT_EQ(own.at(15, 2), blue);
  EXPECT_EQ(own.at(15, 7), white);
}

TEST_F(Compression, KeepsTheFrameBeforeTheNextOneIsDrawnInItsPlace) {
  ASSERT_EQ(begin(0x200, 10), noErr);
  ICMCompletionProcRecord completion{[](Word, Word, Word world) -> ComponentResult {
                                       SetGWorld(world.to<GWorldPtr>(), nullptr);
                                       // The client draws into the world as soon as it hears that
                                       // the frame is done. Blue in the previous frame shows that
                                       // it was copied before this call.
                                       EraseRect(&rightHalf);
                                       return noErr;
                                     },
                                     canvas.world};
  ASSERT_EQ(CompressSequenceFrame(sequence, GetPortPixMap(canvas.world), nullptr, frameBecomesPrevious, &data,
                                  &dataSize, &answer, &completion),
            noErr);
  EXPECT_EQ(canvas.at(15, 5), white) << "the client has heard of it";
  GWorldPtr previous = nullptr;
  ASSERT_EQ(GetCSequencePrevBuffer(sequence, &previous), noErr);
  EXPECT_EQ(pixelAt(*GetPortPixMap(previous), 15, 5), blue);
}

// The new frame would be all that it finds there, and nothing would be new.
TEST_F(Compression, LeavesTheFrameBeforeToACodecThatIsStillAtWork) {
  goesOnLater = true;
  ASSERT_EQ(begin(0x200, 10), noErr);
  // What each pass should find in the previous frame. The canvas starts blue and changes after
  // every frame, so the second pass sees blue, the third white and the fourth blue; the first has
  // nothing to compare.
  for (const std::uint32_t before : {0u, blue, white, blue}) {
    ASSERT_EQ(CompressSequenceFrame(sequence, GetPortPixMap(canvas.world), nullptr, frameBecomesPrevious,
                                    &data, &dataSize, &answer, completeSilently),
              noErr);
    PixMap previous = goingOn.previous;
    previous.rowBytes = static_cast<std::int16_t>(previous.rowBytes | pixelMapMark);
    if (before != 0) {
      EXPECT_EQ(pixelAt(&previous, 15, 5), before);
    }
    // Only now is the codec done, so the previous frame had to stay as it was until here. The new
    // one may take its place from this point on.
    goingOn.completion.procedure(noErr, sourceIsDone | destinationIsDone, goingOn.completion.refCon);
    if (canvas.at(15, 5) == blue) {
      EraseRect(&rightHalf);
    } else {
      PaintRect(&rightHalf);
    }
  }
}

TEST_F(Compression, HasTheSizeOfItsPixelsAndNotOfThePort) {
  const Canvas port(50, 40);
  // The current port is larger than the pixels that are passed, so a size of 50 by 40 in the
  // description would show that the wrong one was asked.
  SetGWorld(port.world, nullptr);
  ASSERT_EQ(begin(0, 0), noErr);
  EXPECT_EQ(description->width, 20);
  EXPECT_EQ(description->height, 10);
}

TEST_F(Compression, RefusesWhatIsGone) {
  // Makes a handle that is not null but was already disposed of, so a check against null alone
  // does not find it.
  const auto gone = [](Size size) {
    const Handle handle = QRMemNewHandleClear(size);
    QRMemDisposeHandle(handle);
    return handle;
  };
  const PixMapHandle pixels = GetPortPixMap(canvas.world);
  const auto noPixels = reinterpret_cast<PixMapHandle>(gone(sizeof(PixMap)));
  const auto noColors = reinterpret_cast<CTabHandle>(gone(sizeof(ColorTable)));
  const auto noDescription = reinterpret_cast<ImageDescriptionHandle>(gone(sizeof(ImageDescription)));
  const auto begin = [&](PixMapHandle source, PixMapHandle previous, CTabHandle colors,
                         ImageDescriptionHandle image) {
    return CompressSequenceBegin(&sequence, source, previous, nullptr, nullptr, 0, 'half', anyCodec, 0, 0, 0,
                                 colors, 0, image);
  };
  // In each of these calls one handle is gone and the others are good, so the error belongs to
  // that one.
  EXPECT_EQ(begin(noPixels, nullptr, nullptr, description), paramErr);
  EXPECT_EQ(begin(pixels, noPixels, nullptr, description), paramErr);
  EXPECT_EQ(begin(pixels, nullptr, noColors, description), paramErr);
  EXPECT_EQ(begin(pixels, nullptr, nullptr, noDescription), paramErr);
  std::int32_t size = 0;
  EXPECT_EQ(GetMaxCompressionSize(noPixels, nullptr, 0, 0, 'half', anyCodec, &size), paramErr);
  EXPECT_EQ(GetCompressionTime(noPixels, nullptr, 0, 'half', anyCodec, nullptr, nullptr, nullptr), paramErr);
  EXPECT_EQ(CompressImage(noPixels, nullptr, 0, 'half', description, &data), paramErr);

  const auto colors = reinterpret_cast<CTabHandle>(QRMemNewHandleClear(sizeof(ColorTable)));
  ASSERT_EQ(begin(pixels, nullptr, colors, description), noErr);
  EXPECT_EQ(CompressSequenceFrame(sequence, noPixels, nullptr, 0, &data, &dataSize, &answer, nullptr),
            paramErr);
  // The colors were there when the sequence began and go between two calls. So they have to be
  // checked with each frame, not only at the beginning.
  QRMemDisposeHandle(reinterpret_cast<Handle>(colors));
  EXPECT_EQ(add(), paramErr);
}

TEST_F(Compression, OutlivesTheWorldThatItBeganIn) {
  GWorldPtr world = nullptr;
  constexpr Rect bounds{0, 0, 10, 20};
  ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  ASSERT_EQ(begin(0, 0), noErr);
  ASSERT_EQ(add(), noErr);
  // Another port becomes the current one first, so that the world is not disposed of while it is
  // being drawn in.
  SetGWorld(canvas.world, nullptr);
  DisposeGWorld(world);
  EXPECT_EQ(add(), noErr);
  EXPECT_EQ(data.right, blue);
}

// Whoever stores such a frame would read beyond its buffer.
TEST_F(Compression, RefusesSizesThatNoFrameHas) {
  ASSERT_EQ(begin(0, 0), noErr);
  for (const std::int32_t size : {-1, INT32_MAX}) {
    // The compressor still writes its 8 bytes and only claims another size, which has to be
    // refused before anybody relies on it.
    claimedSize = size;
    EXPECT_EQ(add(), codecCannotDoIt);
  }
}

TEST_F(Compression, NeedsACompressorForTheDepth) {
  const PixMapHandle pixels = GetPortPixMap(canvas.world);
  const auto begin = [&](OSType type, std::int16_t depth) {
    return CompressSequenceBegin(&sequence, pixels, nullptr, nullptr, nullptr, depth, type, anyCodec, 0, 0, 0,
                                 nullptr, 0, description);
  };
  EXPECT_EQ(begin('none', 0), noCodec);
  // A beginning that fails leaves no sequence behind, so the destructor has nothing half made to
  // end.
  EXPECT_EQ(sequence, nullptr);
}
