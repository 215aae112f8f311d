// Films of the delivered types through decompression sessions, also on several threads at once.
#include <thread>

#include "deliveries.h"
#include "tests/imagesequence/halves.h"

namespace {

constexpr std::int16_t width = 60, height = 40;
constexpr std::uint32_t colors[] = {red, green, blue};

// On white, a square that changes its place and colour with every frame.
Rect placeOf(int frame) {
  // The corner moves by the side of the square, so squares meet only at their corners: frame 1
  // covers 8 to 16, frame 2 covers 16 to 24. Earlier squares therefore stay visible in later
  // frames.
  const auto corner = static_cast<std::int16_t>(8 * frame);
  return {corner, corner, static_cast<std::int16_t>(corner + 8), static_cast<std::int16_t>(corner + 8)};
}

struct Film {
  // Failures are noted with EXPECT, because ASSERT returns from its function and cannot be used in
  // a constructor.
  Film(OSType type, std::int16_t depth) {
    const Canvas canvas(width, height, depth);
    const PixMapHandle pixels = GetPortPixMap(canvas.world);
    ICMSequence sequence = nullptr;
    // Temporal quality 0 makes frames of 'raw ' stand alone. The other types may store
    // differences, which need the picture before them; a key frame rate of 100 demands no second
    // key frame among three.
    const std::uint32_t temporalQuality = type == 'raw ' ? 0 : 1024;
    EXPECT_EQ(CompressSequenceBegin(&sequence, pixels, nullptr, nullptr, nullptr, depth, type, anyCodec, 1024,
                                    temporalQuality, 100, nullptr, frameBecomesPrevious, description),
              noErr);
    for (int i = 0; i < 3; ++i) {
      const std::uint32_t argb = colors[i];
      // Multiplying by 0x101 repeats the byte, so 0xFF becomes 0xFFFF and 0 stays 0.
      const auto part = [&](int shift) { return static_cast<std::uint16_t>((argb >> shift & 0xFF) * 0x101); };
      const RGBColor color{part(16), part(8), part(0)};
      const Rect place = placeOf(i);
      RGBForeColor(&color);
      PaintRect(&place);
      std::vector<char> data(100000);
      std::int32_t size = 0;
      std::uint8_t similarity = 0;
      EXPECT_EQ(CompressSequenceFrame(sequence, pixels, nullptr, frameBecomesPrevious, data.data(), &size,
                                      &similarity, nullptr),
                noErr);
      data.resize(static_cast<std::size_t>(size));
      frames.push_back(std::move(data));
    }
    CDSequenceEnd(sequence);
  }

  // Session and deliveries are local and the film is only read, so threads can play at the same
  // time. Kept buffers are checked after the last frame, which shows that later frames left them
  // alone; others are checked inside the procedure.
  void play(MRDictionaryRef attributes, bool keepsBuffers = true) const {
    Deliveries deliveries;
    deliveries.keepsBuffers = keepsBuffers;
    int count = 0;
    if (!keepsBuffers) deliveries.onDelivery = [&](const Delivery& each) { check(each.buffer, count++); };
    const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
    // Declared after the deliveries and so destroyed before them: the procedure may still be
    // called while the session ends.
    Owned<ICMDecompressionSessionRef> session;
    ASSERT_EQ(
        ICMDecompressionSessionCreate(nullptr, description, nullptr, attributes, &record, session.out()),
        noErr);
    for (const std::vector<char>& frame : frames) {
      ASSERT_EQ(
          ICMDecompressionSessionDecodeFrame(session, frame.data(), frame.size(), nullptr, nullptr, nullptr),
          noErr);
    }
    ASSERT_EQ(deliveries.all.size(), 3u);
    for (const Delivery& each : deliveries.all) {
      if (keepsBuffers) check(each.buffer, count++);
    }
  }
  static void check(VIPixelBufferRef buffer, int shown) {
    ASSERT_NE(buffer, nullptr);
    // With shown = 1 the points (4, 4) and (12, 12) must be red and green, while (20, 20) is still
    // white.
    for (int i = 0; i < 3; ++i) {
      const int corner = placeOf(i).left + 4;
      EXPECT_EQ(colorAt(buffer, corner, corner), i <= shown ? colors[i] : white) << shown << ", " << i;
    }
    EXPECT_EQ(colorAt(buffer, width - 1, 0), white);
  }
  static std::uint32_t colorAt(VIPixelBufferRef buffer, int x, int y) {
    const auto* const row = static_cast<const char*>(VIPixelBufferGetBaseAddress(buffer)) +
                            static_cast<std::size_t>(y) * VIPixelBufferGetBytesPerRow(buffer);
    // Any format but 16 is read as four bytes per pixel. The top byte is overwritten with 0xFF, so
    // the comparison ignores it.
    if (VIPixelBufferGetPixelFormatType(buffer) == 16) {
      const std::uint32_t stored = reinterpret_cast<const Big<std::uint16_t>*>(row)[x];
      // Five bits are stretched to eight: 31 becomes 255 and 0 stays 0, so the film's pure colours
      // compare exactly.
      const auto part = [&](int shift) { return (stored >> shift & 31) * 255 / 31; };
      return 0xFF000000 | part(10) << 16 | part(5) << 8 | part(0);
    }
    return 0xFF000000 | reinterpret_cast<const Big<std::uint32_t>*>(row)[x];
  }

  const TestDescription description;
  std::vector<std::vector<char>> frames;
};

}  // namespace

TEST(DecodingFilms, KeepsWhatHasNotChanged) {
  const Owned<MRDictionaryRef> wanted = attributesOf({{kVIPixelBufferPixelFormatTypeKey, 32}});
  const struct {
    OSType type;
    std::int16_t depth;
  } cases[] = {{'rle ', 32}, {'rle ', 16}, {'rle ', 8}, {'smc ', 8}, {'raw ', 32}, {'raw ', 8}};
  for (const auto& [type, depth] : cases) {
    // The shift by 16 leaves the second letter of the type, so 'rle ' at 32 bits is traced as
    // "l32" and 'smc ' at 8 as "m8".
    SCOPED_TRACE(testing::Message() << static_cast<char>(type >> 16) << depth);
    const Film film(type, depth);
    film.play(nullptr);
    film.play(nullptr, false);
    film.play(wanted);
  }
}

TEST(DecodingFilmsThreads, HaveASessionEach) {
  // The films are compressed here, before a thread starts, so only decompression runs in parallel.
  const Film films[] = {{'rle ', 32}, {'raw ', 32}, {'rle ', 32}, {'raw ', 32}};
  std::vector<std::thread> threads;
  for (const Film& film : films) {
    threads.emplace_back([&] {
      for (int i = 0; i < 5; ++i) film.play(nullptr);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(DecodingFilmsThreads, SessionsEndWhileTheirFramesAreCompleted) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags |= codecCompletesItself;
  const HalvesDescription description;
  const Halves halves{red, blue};
  const Owned<MRDictionaryRef> larger =
      attributesOf({{kVIPixelBufferWidthKey, 40}, {kVIPixelBufferHeightKey, 20}});
  Deliveries deliveries;
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  // Of four rounds, two have the plain size and end here, one is larger and ends here, and the
  // last is larger and ends in the procedure.
  for (int i = 0; i < 40; ++i) {
    Owned<ICMDecompressionSessionRef> session;
    ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, description, nullptr, i % 2 ? larger.get() : nullptr,
                                            &record, session.out()),
              noErr);
    // Every fourth one has nobody but its client's procedure to release it.
    if (i % 4 == 3) deliveries.onDelivery = [&](const Delivery&) { session.reset(); };
    ASSERT_EQ(ICMDecompressionSessionDecodeFrame(session, &halves, sizeof halves, nullptr, nullptr, nullptr),
              noErr);
    // The completion is copied into the thread, which then needs neither codec.last nor the
    // session variable.
    std::thread codecsThread([completion = codec.last.completion] {
      completion.procedure(noErr, sourceIsDone | destinationIsDone, completion.refCon);
    });
    // Runs while the other thread may be completing the frame, so either side can be first. In the
    // fourth rounds this thread keeps away from the variable, since the procedure resets it.
    if (i % 4 != 3) session.reset();
    // The join must come before onDelivery is cleared and the session variable goes out of scope,
    // as the thread may use both.
    codecsThread.join();
    deliveries.onDelivery = nullptr;
  }
  // One delivery per round: a session that ends early must not swallow its frame, and the buffers
  // stay readable without it.
  ASSERT_EQ(deliveries.all.size(), 40u);
  for (const Delivery& each : deliveries.all) {
    ASSERT_EQ(each.result, noErr);
    EXPECT_EQ(Film::colorAt(each.buffer, 0, 0), red);
  }
}
