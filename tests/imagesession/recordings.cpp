// Short films from every pixel format through every delivered compressor, by sequence and by session, and
// back.
#include <string>
#include <utility>
#include <vector>

#include "deliveries.h"
#include "plain_image.h"
#include "tests/imagecodec/descriptions.h"
#include "tests/imagesequence/halves.h"

namespace {

// Neither is a multiple of four, so compressors that work in blocks of 4 by 4 pixels have a last
// column and row of blocks that is only partly filled. The odd height also leaves a last row
// without a partner.
constexpr std::int16_t width = 50, height = 41;
constexpr std::uint32_t black = 0xFF000000;
// In the session's scale of 600 to the second, so 20 is a thirtieth of a second.
constexpr TimeValue64 duration = 20;
// Of the left and the right half. In the last frame nothing is new.
constexpr std::uint32_t pictures[][2] = {{red, red}, {black, black}, {black, blue}, {black, blue}};

struct Compressor {
  OSType type;
  std::int16_t depth;  // 0: that of the pixels
  // Whether frames may hold only what is new. It sets the temporal quality of a sequence and 'p
  // ok' of a session, and the test then wants the last frame to be smaller.
  bool hasDifferences;
};

// What either way of recording fills in and either way of playing reads. The frames make sense
// only in their order, since one may build on those before it.
struct Recording {
  struct Frame {
    std::string data;
    TimeValue64 duration;
  };
  TestDescription description;
  std::vector<Frame> frames;
};

PlainImage imageOf(OSType format, const std::uint32_t (&halves)[2]) {
  PlainImage image(format, width, height);
  image.fill([&](int x, int) -> Pixel {
    // The right half begins at column 26, which is even: formats in which two neighbours share
    // their colour never mix both halves in a pair. The block of columns 24 to 27 does hold both.
    const std::uint32_t color = halves[x >= width / 2 + 1];
    const auto part = [&](int shift) { return static_cast<double>(color >> shift & 0xFF); };
    return {255, part(16), part(8), part(0)};
  });
  return image;
}

// The recording goes out through a pointer because ASSERT macros return without a value, which
// only a void function allows.
void recordBySequence(OSType format, const Compressor& compressor, Recording* recording) {
  // A Rect is top, left, bottom, right, so the height comes before the width.
  constexpr Rect bounds{0, 0, height, width};
  ICMSequence sequence = nullptr;
  for (const auto& halves : pictures) {
    const PlainImage image = imageOf(format, halves);
    GWorldPtr world = nullptr;
    // The world uses the memory of the image instead of its own, with the length that the buffer
    // gives its rows. The image therefore has to outlive the world.
    ASSERT_EQ(KMNewGWorldFromPtr(&world, format, &bounds, nullptr, nullptr, 0,
                                 VIPixelBufferGetBaseAddress(image.buffer()),
                                 static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(image.buffer()))),
              noErr);
    const PixMapHandle pixels = GetPortPixMap(world);
    // Begun with the first picture, as this needs pixels to look at. Later pictures lie in other
    // worlds, so each is passed again with its frame.
    if (!sequence) {
      // A key frame rate of 100 is more than the four pictures, so it forces no second key frame.
      // A temporal quality of 0 asks for no differences.
      ASSERT_EQ(CompressSequenceBegin(&sequence, pixels, nullptr, nullptr, nullptr, compressor.depth,
                                      compressor.type, anyCodec, 1024, compressor.hasDifferences ? 1024u : 0u,
                                      100, nullptr, 0, recording->description),
                noErr);
    }
    std::int32_t most = 0, size = 0;
    ASSERT_EQ(
        GetMaxCompressionSize(pixels, &bounds, compressor.depth, 1024, compressor.type, anyCodec, &most),
        noErr);
    std::string data(static_cast<std::size_t>(most), '\0');
    // The flag makes this picture the one that the next is compared with. Without it the fourth
    // could not be found equal to the third.
    ASSERT_EQ(CompressSequenceFrame(sequence, pixels, nullptr, frameBecomesPrevious, data.data(), &size,
                                    nullptr, nullptr),
              noErr);
    // Checked before the string is cut to size: a larger size would make it grow and hide that
    // more was written than had been promised.
    ASSERT_LE(size, most);
    data.resize(static_cast<std::size_t>(size));
    recording->frames.push_back({data, duration});
    DisposeGWorld(world);
  }
  CDSequenceEnd(sequence);
}

// Takes the same pictures as recordBySequence, but the settings are properties and the frames
// arrive through a callback.
void recordBySession(OSType format, const Compressor& compressor, Recording* recording) {
  Owned<ICMCompressionSessionOptionsRef> options;
  ASSERT_EQ(ICMCompressionSessionOptionsCreate(nullptr, options.out()), noErr);
  // The size passed on is that of the argument's own type, so callers have to give exactly the
  // type that the property has. Hence the conversions to 32 bits below.
  const auto set = [&](OSType property, auto value) {
    EXPECT_EQ(ICMCompressionSessionOptionsSetProperty(options, 'icso', property, sizeof value, &value),
              noErr);
  };
  set('p ok', compressor.hasDifferences);
  // With 0 the property stays unset, and the choice of a depth is left to the session.
  if (compressor.depth) set('deep', static_cast<std::uint32_t>(compressor.depth));
  set('qual', std::uint32_t{1024});
  const ICMEncodedFrameOutputRecord output{
      [](Word frames, ICMCompressionSessionRef, OSErr, ICMEncodedFrame frame, void*) -> OSErr {
        // The bytes are copied, so the recording needs nothing of the encoded frame once the
        // callback has returned.
        frames.to<std::vector<Recording::Frame>*>()->push_back(
            {{reinterpret_cast<const char*>(ICMEncodedFrameGetDataPtr(frame)),
              ICMEncodedFrameGetDataSize(frame)},
             ICMEncodedFrameGetDecodeDuration(frame)});
        return noErr;
      },
      &recording->frames, nullptr};
  Owned<ICMCompressionSessionRef> session;
  ASSERT_EQ(ICMCompressionSessionCreate(nullptr, width, height, compressor.type, 600, options, nullptr,
                                        &output, session.out()),
            noErr);
  TimeValue64 time = 0;
  for (const auto& halves : pictures) {
    const PlainImage image = imageOf(format, halves);
    ASSERT_EQ(
        ICMCompressionSessionEncodeFrame(session, image.buffer(), time, duration, 3, nullptr, nullptr, 0),
        noErr);
    time += duration;
  }
  // A session may hold frames back. This brings out the rest before they are counted.
  ASSERT_EQ(ICMCompressionSessionCompleteFrames(session, true, 0, 0), noErr);
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(session, &description), noErr);
  // The recording is played after this session has been released, so it gets a copy of the
  // description in its own handle.
  const auto from = reinterpret_cast<Handle>(description),
             to = reinterpret_cast<Handle>(recording->description.get());
  ASSERT_EQ(QRMemPtrToXHand(*from, to, QRMemGetHandleSize(from)), noErr);
}

using Colors = std::pair<std::uint32_t, std::uint32_t>;

// Every frame is drawn over the last one on the same canvas, as differences need. After each, a
// pixel of the bottom row stands for the left half and one of the last column for the right, both
// in blocks that are partly filled.
std::vector<Colors> playBySequence(const Recording& recording) {
  std::vector<Colors> shown;
  const Canvas canvas(width, height);
  Sequence sequence(recording.description, canvas.world);
  for (const Recording::Frame& frame : recording.frames) {
    EXPECT_EQ(DecompressSequenceFrameS(sequence, frame.data.data(),
                                       static_cast<std::int32_t>(frame.data.size()), 0, nullptr, nullptr),
              noErr);
    shown.emplace_back(canvas.at(5, height - 1), canvas.at(width - 1, 5));
  }
  return shown;
}

std::vector<Colors> playBySession(const Recording& recording) {
  std::vector<Colors> shown;
  // Declared before the session, as is the record, so both outlive it.
  Deliveries deliveries;
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  Owned<ICMDecompressionSessionRef> session;
  EXPECT_EQ(ICMDecompressionSessionCreate(nullptr, recording.description, nullptr,
                                          attributesOf({{kVIPixelBufferPixelFormatTypeKey, 32}}), &record,
                                          session.out()),
            noErr);
  for (const Recording::Frame& frame : recording.frames) {
    EXPECT_EQ(ICMDecompressionSessionDecodeFrame(session, frame.data.data(), frame.data.size(), nullptr,
                                                 nullptr, nullptr),
              noErr);
  }
  for (const Delivery& each : deliveries.all) {
    // Reports that bring no picture are passed over, so that what is shown can be matched with the
    // pictures by index.
    if (!each.buffer) continue;
    const auto at = [&](int x, int y) {
      const char* const row = static_cast<const char*>(VIPixelBufferGetBaseAddress(each.buffer)) +
                              static_cast<std::size_t>(y) * VIPixelBufferGetBytesPerRow(each.buffer);
      // The buffer holds alpha, red, green and blue in this order of bytes. The plus turns the
      // big-endian number into a plain one, which is what the lambda then returns.
      return +reinterpret_cast<const Big<std::uint32_t>*>(row)[x];
    };
    shown.emplace_back(at(5, height - 1), at(width - 1, 5));
  }
  return shown;
}

// The factor repeats one byte in all three colours: 0x4C becomes 0x4C4C4C. Alpha stays 0, which
// isAlike does not look at.
std::uint32_t inGrey(std::uint32_t color) {
  const auto part = [&](int shift) { return static_cast<double>(color >> shift & 0xFF); };
  return static_cast<std::uint32_t>(greyOf({255, part(16), part(8), part(0)})) * 0x10101;
}

bool isAlike(std::uint32_t color, std::uint32_t other) {
  constexpr int tolerance = 10;
  for (const int shift : {0, 8, 16}) {
    // Signed, because the difference of unsigned numbers would wrap: 250 against 255 gives -5 and
    // passes, 244 gives -11 and does not.
    const int difference = static_cast<int>(color >> shift & 0xFF) - static_cast<int>(other >> shift & 0xFF);
    if (difference < -tolerance || difference > tolerance) return false;
  }
  return true;
}

}  // namespace

TEST(Recordings, KeepEveryPictureFromEveryFormat) {
  constexpr Compressor compressors[] = {{'rle ', 0, true},   {'rle ', 16, true}, {'smc ', 8, true},
                                        {'rpza', 16, false}, {'kfrm', 0, true},  {'raw ', 0, false}};
  for (const Compressor& compressor : compressors) {
    for (const OSType format : plainFormats()) {
      // A single pixel is enough to ask the format. Its recordings can only show the brightness of
      // the colours.
      const bool isGrey = PlainImage(format, 1, 1).isGrey();
      for (const auto record : {recordBySequence, recordBySession}) {
        SCOPED_TRACE(nameOf(format) + " to " + nameOf(compressor.type) + std::to_string(compressor.depth) +
                     (record == recordBySession ? " by session" : " by sequence"));
        Recording recording;
        record(format, compressor, &recording);
        // A failed ASSERT in record leaves only that function. This count ends the test if it left
        // before the fourth frame.
        ASSERT_EQ(recording.frames.size(), 4u);
        TimeValue64 sum = 0;
        for (const Recording::Frame& frame : recording.frames) sum += frame.duration;
        EXPECT_EQ(sum, 4 * duration);
        if (compressor.hasDifferences) {
          // The third frame turns the right half from black to blue and the fourth changes
          // nothing, so it has to be the smaller one.
          EXPECT_LT(recording.frames[3].data.size(), recording.frames[2].data.size());
        }
        // Recordings of both kinds are played in both ways, so that each way of playing has to
        // read what either way of recording made.
        for (const auto play : {playBySequence, playBySession}) {
          const std::vector<Colors> shown = play(recording);
          ASSERT_EQ(shown.size(), 4u);
          for (std::size_t i = 0; i < shown.size(); ++i) {
            const auto& [left, right] = pictures[i];
            EXPECT_TRUE(isAlike(shown[i].first, isGrey ? inGrey(left) : left))
                << std::hex << i << ": " << shown[i].first;
            EXPECT_TRUE(isAlike(shown[i].second, isGrey ? inGrey(right) : right))
                << std::hex << i << ": " << shown[i].second;
          }
        }
      }
    }
  }
}
