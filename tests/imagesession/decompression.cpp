// Decompression sessions with a decompressor that does what the test wants.
#include <algorithm>

#include "deliveries.h"
#include "host/clock.h"
#include "host/grevel/errors.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "imagesession/buffer_attachments.h"
#include "tests/imagecodec/descriptions.h"
#include "tests/imagesequence/halves.h"

namespace {

// The flags of a frame that is finished in a single call. When source and destination are
// completed separately, they are spread over two calls.
constexpr std::uint32_t lastWithFrame = trackingLastCall | trackingReleaseSource | trackingEmitsFrame;

// In a buffer of 32 bits or 'BGRA'.
std::uint32_t colorAt(VIPixelBufferRef buffer, int x, int y) {
  const auto* const row = static_cast<const char*>(VIPixelBufferGetBaseAddress(buffer)) +
                          static_cast<std::size_t>(y) * VIPixelBufferGetBytesPerRow(buffer);
  const std::uint32_t stored = reinterpret_cast<const Big<std::uint32_t>*>(row)[x];
  // 'BGRA' has blue first in memory: opaque red lies there as 00 00 FF FF, is read as 0x0000FFFF
  // and swapped to 0xFFFF0000. Alpha is part of the result, so a comparison covers it too.
  return VIPixelBufferGetPixelFormatType(buffer) == 'BGRA' ? __builtin_bswap32(stored) : stored;
}

// Holds a session on the codec of halves and collects what it delivers. The session is declared
// after the deliveries and thus destroyed first, so calls made while it ends still find them.
// Tests change codec.can before they open a session.
struct Decompression : ::testing::Test {
  // Can be called repeatedly within a test, for instance after the codec's abilities or the
  // description have changed. A failed ASSERT leaves only this method, not the test that called
  // it.
  void open(ICMDecompressionSessionOptionsRef options = nullptr, MRDictionaryRef attributes = nullptr) {
    const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
    ASSERT_EQ(
        ICMDecompressionSessionCreate(nullptr, description, options, attributes, &record, session.out()),
        noErr);
  }
  // Hands over one picture with a left and a right colour and returns the error for the test to
  // judge. The frame's number becomes its refCon; it starts at 1 and goes on counting when another
  // session is opened.
  OSErr decode(std::uint32_t left, std::uint32_t right, const ICMFrameTimeRecord* time = nullptr,
               ICMDecompressionFrameOptionsRef options = nullptr) {
    const Halves halves{left, right};
    return ICMDecompressionSessionDecodeFrame(session, &halves, sizeof halves, options, time,
                                              frameNumber(++decoded));
  }
  // Times count in units of 1/600 second on the fixture's own time base, so at(30) is a twentieth
  // of a second. The rate 0x10000 is 1.0 as a fixed-point number.
  ICMFrameTimeRecord at(wide value, std::int32_t duration = 0) const {
    return {.value = value,
            .scale = 600,
            .base = base,
            .duration = duration,
            .rate = 0x10000,
            .recordSize = sizeof(ICMFrameTimeRecord)};
  }
  // What the decompressor does when a frame's time has come.
  static OSErr complete(const CodecDecompressParams& frame, std::int16_t flags = both,
                        VIPixelBufferRef buffer = nullptr) {
    // The frame is const but the calls take a pointer, so they get a copy. The stored frame can
    // thus be completed in two parts, or once too often.
    auto completion = frame.completion;
    if (buffer) return ICMDecompressCompleteWithBuffer(frame.sequence, noErr, flags, &completion, buffer);
    return ICMDecompressCompleteS(frame.sequence, noErr, flags, &completion);
  }
  // Needs at least one delivery, as back() of an empty container is undefined. The reference
  // should not be held across another delivery.
  const Delivery& last() const { return deliveries.all.back(); }

  static constexpr std::int16_t both = sourceIsDone | destinationIsDone;
  HalvesCodec& codec = addHalvesCodec();
  HalvesDescription description;
  const TimeBase base = NewTimeBase();
  Deliveries deliveries;
  Owned<ICMDecompressionSessionRef> session;
  std::uintptr_t decoded = 0;
};

// Adds a visual context in which the session's frames appear, and a clock that the test moves by
// hand, so that what is visible at a moment does not depend on how fast the test runs.
struct DecompressionForContexts : Decompression {
  DecompressionForContexts() {
    EXPECT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context.out()), noErr);
  }
  // Hides both parameters of the inherited open: in these tests the session is always made for the
  // context. With false it starts unconnected and its frames do not show up there.
  void open(bool connects) {
    const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
    ASSERT_EQ(ICMDecompressionSessionCreateForVisualContextWithOptionalConnect(
                  nullptr, description, nullptr, context, &record, session.out(), connects),
              noErr);
  }
  // Returns null when the context has nothing to show at present, which is no error. The caller
  // owns the returned reference.
  Owned<VIPixelBufferRef> imageNow() const {
    Owned<VIPixelBufferRef> image;
    EXPECT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
    return image;
  }

  StoppedClock clock;
  Owned<KMVisualContext> context;
};

}  // namespace

TEST_F(Decompression, BringsFramesInTheWantedBuffers) {
  const auto sized = [](std::int32_t width, std::int32_t height, std::int32_t format) {
    return attributesOf({{kVIPixelBufferWidthKey, width},
                         {kVIPixelBufferHeightKey, height},
                         {kVIPixelBufferPixelFormatTypeKey, format}});
  };
  // Wishes beside the buffer they must lead to. Without wishes the picture's own 20 x 10 at 32
  // bits counts, a lone format leaves the size alone, and a width of 0 or a height of -1 is passed
  // over like a missing one.
  const struct {
    Owned<MRDictionaryRef> attributes;
    OSType format;
    std::int32_t width, height;
  } cases[] = {{{}, 32, 20, 10},
               {sized(20, 10, 32), 32, 20, 10},
               {sized(40, 30, 'BGRA'), 'BGRA', 40, 30},
               {sized(8, 4, 32), 32, 8, 4},
               {attributesOf({{kVIPixelBufferPixelFormatTypeKey, 'BGRA'}}), 'BGRA', 20, 10},
               {sized(0, -1, 32), 32, 20, 10}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.width);
    // Each case counts its own two deliveries, so those of the case before have to go.
    deliveries.all.clear();
    open(nullptr, each.attributes);
    ASSERT_EQ(decode(red, blue), noErr);
    ASSERT_EQ(decode(green, white), noErr);
    ASSERT_EQ(deliveries.all.size(), 2u);
    // The first buffer is kept, and stays as it was.
    const std::uint32_t colors[][2] = {{red, blue}, {green, white}};
    for (int i = 0; i < 2; ++i) {
      const Delivery& delivery = deliveries.all[i];
      EXPECT_EQ(delivery.result, noErr);
      EXPECT_EQ(delivery.flags, lastWithFrame);
      // No time was handed over with these frames, so neither time nor duration may be called
      // valid.
      EXPECT_EQ(delivery.validTimes, 0u);
      ASSERT_NE(delivery.buffer.get(), nullptr);
      EXPECT_EQ(VIPixelBufferGetPixelFormatType(delivery.buffer), each.format);
      ASSERT_EQ(VIPixelBufferGetWidth(delivery.buffer), each.width);
      ASSERT_EQ(VIPixelBufferGetHeight(delivery.buffer), each.height);
      // The first pixel lies in the left half and the last one in the right half, whatever size
      // the picture was scaled to.
      EXPECT_EQ(colorAt(delivery.buffer, 0, 0), colors[i][0]);
      EXPECT_EQ(colorAt(delivery.buffer, each.width - 1, each.height - 1), colors[i][1]);
    }
    // Another address does not make it necessary to ask the codec anew.
    const int asked = codec.asked;
    decode(red, blue);
    EXPECT_EQ(codec.asked, asked);
  }
  // 40000 is beyond 32767, the largest coordinate in a Rect, so the session is refused when it is
  // created and not at its first frame.
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  EXPECT_EQ(ICMDecompressionSessionCreate(nullptr, description, nullptr, sized(40000, 10, 32), &record,
                                          session.out()),
            paramErr);
}

TEST_F(Decompression, FillsBuffersOfEveryFormat) {
  // The formats differ in depth, order and colour model, so the test does not read them itself. It
  // has each buffer converted to 32 bits and looks at the colours there.
  for (const std::int32_t format : {16, 24, 'b64a', '2vuy', 'yuvs', 'a2vy', 'v210', 'v410', 'y420', 'L565'}) {
    SCOPED_TRACE(format);
    const Owned<MRDictionaryRef> wanted = attributesOf({{kVIPixelBufferPixelFormatTypeKey, format}});
    open(nullptr, wanted);
    ASSERT_EQ(decode(red, blue), noErr);
    ASSERT_EQ(last().flags, lastWithFrame);
    EXPECT_TRUE(VIPixelBufferIsCompatibleWithAttributes(last().buffer, wanted));
    Owned<VIPixelBufferRef> colors;
    ASSERT_EQ(VIPixelBufferCreate(nullptr, 20, 10, 32, nullptr, colors.out()), noErr);
    ASSERT_EQ(icmTestCopyFromPixelBufferToPixelBuffer(last().buffer, colors, 0, 0), noErr);
    const std::uint32_t left = colorAt(colors, 3, 3), right = colorAt(colors, 19, 9);
    // Conversion to fewer bits or to luma and chroma rounds, so the colours need only be close:
    // the strong component above 240, the absent one below 15.
    EXPECT_TRUE((left >> 16 & 0xFF) > 240 && (left & 0xFF) < 15) << left;
    EXPECT_TRUE((right >> 16 & 0xFF) < 15 && (right & 0xFF) > 240) << right;
  }
}

TEST_F(Decompression, TellsWhenAFrameFails) {
  open();
  codec.answer = noFrameData;
  // The error reaches the client twice, as the result of the call and in a single delivery. That
  // delivery releases the source but brings no buffer.
  EXPECT_EQ(decode(red, blue), noFrameData);
  ASSERT_EQ(deliveries.all.size(), 1u);
  EXPECT_EQ(last().result, noFrameData);
  EXPECT_EQ(last().flags, trackingLastCall | trackingReleaseSource);
  EXPECT_EQ(last().buffer.get(), nullptr);
  codec.answer = noErr;
  // A frame that is decoded but not displayed succeeds with the same flags as the failed one. Only
  // the result tells the two apart.
  ICMFrameTimeRecord hidden = at(0);
  hidden.base = nullptr;
  hidden.flags = frameIsNotDisplayed;
  EXPECT_EQ(decode(red, blue, &hidden), noErr);
  EXPECT_EQ(last().flags, trackingLastCall | trackingReleaseSource);
  // A size without data is refused before anything is decoded.
  EXPECT_EQ(ICMDecompressionSessionDecodeFrame(session, nullptr, 4, nullptr, nullptr, nullptr), paramErr);
}

TEST_F(Decompression, ReportsWaitingFramesWithTheirOwnTimes) {
  // Has to be set before the session opens. The codec then returns from decoding without finishing
  // the frame, and the test completes it later through complete().
  codec.can.flags |= codecCompletesItself | codecKeepsFrames;
  Owned<ICMDecompressionSessionOptionsRef> options;
  ASSERT_EQ(ICMDecompressionSessionOptionsCreate(nullptr, options.out()), noErr);
  // One tenth of a second, which is 60 units on the scale of 600 used by the frames.
  const TimeRecord tenth{1, 10, nullptr};
  ASSERT_EQ(ICMDecompressionSessionOptionsSetProperty(options, 'idso', 'futu', sizeof tenth, &tenth), noErr);
  SetTimeBaseRate(base, 0x10000);
  open(options);
  CodecDecompressParams frames[3];
  for (int i = 0; i < 3; ++i) {
    // The frames follow each other without a gap: 30 to 50, 50 to 70 and 70 to 90.
    const ICMFrameTimeRecord time = at(30 + 20 * i, 20);
    ASSERT_EQ(decode(red, blue, &time), noErr);
    frames[i] = codec.last;
    // A tenth of a second earlier, as far as there is time.
    EXPECT_EQ(codec.lastTime.value, std::max(0, 20 * i - 30));
  }
  EXPECT_TRUE(deliveries.all.empty());
  *reinterpret_cast<Big<std::uint32_t>*>(frames[0].destination.baseAddr) = green;
  // Green was written straight into the waiting frame's destination, so finding it in the delivery
  // proves that the client gets the very memory the codec drew in.
  complete(frames[0]);
  // Source and destination are reported one after the other, which makes two deliveries for this
  // frame. Only the second is the last call and brings the picture.
  complete(frames[1], sourceIsDone);
  complete(frames[1], destinationIsDone);
  ASSERT_EQ(deliveries.all.size(), 3u);
  EXPECT_EQ(deliveries.all[0].flags, lastWithFrame);
  EXPECT_EQ(colorAt(deliveries.all[0].buffer, 0, 0), green);
  EXPECT_EQ(deliveries.all[1].flags, trackingReleaseSource);
  EXPECT_EQ(deliveries.all[2].flags, trackingLastCall | trackingEmitsFrame);
  for (const Delivery& each : deliveries.all) {
    EXPECT_EQ(each.validTimes, displayTimeIsValid | displayDurationIsValid);
    // The client sees the times it gave, not the earlier ones meant for the codec: refCon 1
    // belongs to 30 and refCon 2 to 50.
    EXPECT_EQ(each.time, 10 + 20 * static_cast<wide>(each.refCon));
    EXPECT_EQ(each.duration, 20);
  }
  // The rest is dropped with the session.
  session.reset();
  // The third frame was never completed. Ending the session still makes a last call for it,
  // without a picture, so a client can let go of what it tied to the refCon.
  EXPECT_EQ(last().refCon, 3u);
  EXPECT_TRUE(last().flags & trackingLastCall);
  EXPECT_FALSE(last().flags & trackingEmitsFrame);
}

TEST_F(Decompression, DecodesAtOnceWhenNobodyCanWait) {
  open();
  const ICMFrameTimeRecord time = at(600, 20);
  // The frame is due one second ahead, the time base stands at its start and this codec does not
  // complete frames later. The frame is turned down without any delivery.
  EXPECT_EQ(decode(red, blue, &time), frameNotScheduled);
  EXPECT_TRUE(deliveries.all.empty());
  // From here on the session decodes such a frame within the call. The delivery still carries the
  // time 600, and giving the same time twice does no harm.
  ASSERT_EQ(setProperty(session, 'cwer', true), noErr);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(decode(red, blue, &time), noErr);
  ASSERT_EQ(deliveries.all.size(), 2u);
  EXPECT_EQ(last().flags, lastWithFrame);
  EXPECT_EQ(last().time, 600);
  EXPECT_EQ(last().duration, 20);
  EXPECT_EQ(last().validTimes, displayTimeIsValid | displayDurationIsValid);
}

TEST_F(Decompression, ShowsALateFrameWhileTheClockStandsStill) {
  codec.can.flags |= codecCompletesItself | codecKeepsFrames;
  open();
  // The time base is set but gets no rate, so it stays at 100. A frame for 100 is then already
  // due, while one for 200 lies ahead.
  SetTimeBaseValue(base, 100, 600);
  // The value needs more than 32 bits, so it also shows that the time is not cut short on its way.
  ASSERT_EQ(setProperty(session, 'nsti', ICMNonScheduledDisplayTime{wide{1} << 40, 1000, 0}), noErr);
  const ICMFrameTimeRecord late = at(100), early = at(200);
  ASSERT_EQ(decode(red, blue, &late), noErr);
  // On a clock that stands still the late frame's turn would not come, so the codec is given
  // another clock for it. The client is still told 100.
  EXPECT_TRUE(codec.lastTime.flags & frameHasOwnClock);
  complete(codec.last);
  EXPECT_EQ(last().time, 100);
  const auto now = propertyOf<ICMNonScheduledDisplayTime>(session, 'nsti');
  // Compared in whole seconds, here 1099511627, because the session may answer with another scale
  // than 1000.
  EXPECT_EQ(now.value / now.scale, (wide{1} << 40) / 1000);
  ASSERT_EQ(decode(red, blue, &early), noErr);
  // This frame is not late, so it stays on the client's time base.
  EXPECT_EQ(codec.lastTime.base, base);
}

TEST_F(Decompression, KnowsFramesApartThatAreDecodedTogether) {
  codec.can.flags |= codecCompletesItself;
  open();
  CodecDecompressParams frames[3];
  const std::uint32_t colors[] = {red, green, blue};
  // All three are handed over before one is completed, so each needs a buffer and a completion of
  // its own.
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(decode(colors[i], white), noErr);
    frames[i] = codec.last;
  }
  // Completed out of order, the second and third frame before the first. The refCon starts at 1,
  // so refCon - 1 finds the colour that belongs to the delivery.
  for (const int i : {1, 2}) complete(frames[i]);
  for (const Delivery& each : deliveries.all) EXPECT_EQ(colorAt(each.buffer, 0, 0), colors[each.refCon - 1]);
  EXPECT_EQ(deliveries.all.size(), 2u);
  complete(frames[1]);  // once more says nothing
  complete(frames[0]);
  EXPECT_EQ(deliveries.all.size(), 3u);
  EXPECT_EQ(last().refCon, 1u);
}

TEST_F(Decompression, TakesBuffersFromTheDecompressor) {
  codec.can.flags |= codecCompletesItself;
  open();
  // The codec may answer with a buffer from the session's pool or with one it made itself. The
  // second has neither the size nor the format of the session's buffers and is still passed on
  // unchanged.
  for (const bool isFromPool : {true, false}) {
    ASSERT_EQ(decode(red, blue), noErr);
    ASSERT_NE(codec.last.bufferPool, nullptr);
    Owned<VIPixelBufferRef> buffer;
    if (isFromPool) {
      ASSERT_EQ(VIPixelBufferPoolCreatePixelBuffer(nullptr, codec.last.bufferPool, buffer.out()), noErr);
    } else {
      ASSERT_EQ(VIPixelBufferCreate(nullptr, 30, 10, 'BGRA', nullptr, buffer.out()), noErr);
    }
    complete(codec.last, both, buffer);
    EXPECT_EQ(last().buffer.get(), buffer.get());
  }
}

TEST_F(Decompression, LeavesBuffersOfTheGraphicsProcessorToTheDecompressor) {
  // Set before the session opens, because it decides what kind of pool the codec finds in its
  // parameters.
  codec.isForGraphics = true;
  codec.can.flags |= codecCompletesItself;
  open();
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(decode(red, blue), noErr);
    EXPECT_EQ(codec.last.bufferFormat, OSType{'glop'});
    Owned<VIPixelBufferRef> buffer;
    // The codec fetches the buffer itself, as there is no memory for it to draw in. The pool
    // already knows the picture's width of 20.
    ASSERT_EQ(VIOpenGLBufferPoolCreateOpenGLBuffer(nullptr, codec.last.bufferPool, buffer.out()), noErr);
    EXPECT_EQ(wholeNumberIn(VIOpenGLBufferGetAttributes(buffer), kVIOpenGLBufferWidth), 20);
    complete(codec.last, both, buffer);
    EXPECT_EQ(last().buffer.get(), buffer.get());
  }
  const int asked = codec.asked;
  ASSERT_EQ(decode(red, blue), noErr);
  EXPECT_EQ(codec.asked, asked);
  // Without a buffer from the codec the session has nothing to deliver, so completing with noErr
  // still reports noImageBuffer.
  complete(codec.last);
  EXPECT_EQ(last().result, noImageBuffer) << "there is no picture anywhere";
}

TEST_F(Decompression, DecodesIntoAForcedBuffer) {
  open();
  Owned<VIPixelBufferRef> buffer;
  ASSERT_EQ(VIPixelBufferCreate(nullptr, 20, 10, 32, nullptr, buffer.out()), noErr);
  Owned<ICMDecompressionFrameOptionsRef> options, copy;
  ASSERT_EQ(ICMDecompressionFrameOptionsCreateForSession(nullptr, session, options.out()), noErr);
  // A property is passed by address and size, so the reference needs a variable of its own. The
  // variable owns nothing; buffer does.
  const VIPixelBufferRef forced = buffer;
  ASSERT_EQ(ICMDecompressionFrameOptionsSetProperty(options, 'idfo', 'vipb', sizeof forced, &forced), noErr);
  const bool isDifference = true;
  ASSERT_EQ(ICMDecompressionFrameOptionsSetProperty(options, 'idfo', 'diff', 1, &isDifference), noErr);
  ASSERT_EQ(ICMDecompressionFrameOptionsCreateCopy(nullptr, options, copy.out()), noErr);
  // The copy has to hold the buffer and the difference flag by itself, since only the copy is used
  // from here on.
  options.reset();
  ASSERT_EQ(decode(red, blue, nullptr, copy), noErr);
  EXPECT_EQ(last().buffer.get(), forced);
  // The option becomes a flag of the frame, and the codec is also handed the client's options
  // themselves.
  EXPECT_TRUE(codec.last.frameFlags & frameIsDifference);
  EXPECT_EQ(codec.last.frameOptions, copy.get());
  EXPECT_EQ(ICMDecompressionFrameOptionsSetProperty(copy, 'none', 'diff', 1, &isDifference), noSuchProperty);

  // Also where the pixels are converted on their way.
  const Owned<MRDictionaryRef> wanted = attributesOf({{kVIPixelBufferPixelFormatTypeKey, 'BGRA'}});
  open(nullptr, wanted);
  ASSERT_EQ(VIPixelBufferCreate(nullptr, 20, 10, 'BGRA', nullptr, buffer.out()), noErr);
  const VIPixelBufferRef other = buffer;
  // Setting the property again replaces the first buffer. The new one has the format this session
  // asks for.
  ASSERT_EQ(ICMDecompressionFrameOptionsSetProperty(copy, 'idfo', 'vipb', sizeof other, &other), noErr);
  ASSERT_EQ(decode(red, blue, nullptr, copy), noErr);
  EXPECT_EQ(last().buffer.get(), other);
}

TEST_F(Decompression, HasADuctForEachKindOfImage) {
  open();
  HalvesDescription broad(40, 10);
  // A session with one duct takes only descriptions that suit it; 40 pixels instead of 20 in width
  // are refused until several ducts are allowed.
  EXPECT_EQ(setProperty(session, 'idsc', broad.get()), otherImageDescription);
  ASSERT_EQ(setProperty(session, 'duct', true), noErr);
  // The session's clock is the same for all of them.
  constexpr Fixed backward = -0x10000;
  // 300 of 600 is half a second, and the rate runs backward. Neither is a default, so a duct that
  // started its own clock would be noticed.
  ASSERT_EQ(ICMDecompressionSessionSetNonScheduledDisplayTime(session, 300, 600, 0), noErr);
  ASSERT_EQ(setProperty(session, 'nsdu', backward), noErr);
  // Ten bytes are too few for an image description, so the handle is refused for its size.
  const OwnedHandle tooShort(QRMemNewHandleClear(10));
  EXPECT_EQ(setProperty(session, 'idsc', Handle{tooShort}), paramErr);
  // The first round adds the second kind of image, the second goes back and forth between kinds
  // the session has already met.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(setProperty(session, 'idsc', broad.get()), noErr);
    decode(red, blue);
    EXPECT_EQ(VIPixelBufferGetWidth(last().buffer), 40);
    const auto time = propertyOf<ICMNonScheduledDisplayTime>(session, 'nsti');
    // Multiplied crosswise, this says that value / scale is 300 / 600 without expecting a
    // particular scale.
    EXPECT_EQ(600 * time.value, 300 * wide{time.scale});
    EXPECT_EQ(propertyOf<Fixed>(session, 'nsdu'), backward);
    ASSERT_EQ(setProperty(session, 'idsc', description.get()), noErr);
    decode(red, blue);
    EXPECT_EQ(VIPixelBufferGetWidth(last().buffer), 20);
  }
  constexpr OSErr hasSeveralDucts = -9077;
  // Once there are several ducts the permission cannot be withdrawn.
  EXPECT_EQ(setProperty(session, 'duct', false), hasSeveralDucts);
}

// Many programs say 32 bits of whatever they write: an image without alpha does not get any by that.
TEST_F(Decompression, UncompressedVideoComesAsItIs) {
  // The format takes two bytes per pixel, so 4 x 2 pixels are the 16 bytes sent below, although
  // the description claims a depth of 32.
  const TestDescription video('2vuy', 4, 2, 32);
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, video, nullptr, nullptr, &record, session.out()), noErr);
  const std::string pixels(16, '\x80');
  ASSERT_EQ(
      ICMDecompressionSessionDecodeFrame(session, pixels.data(), pixels.size(), nullptr, nullptr, nullptr),
      noErr);
  EXPECT_EQ(VIPixelBufferGetPixelFormatType(last().buffer), OSType{'2vuy'});
}

TEST_F(Decompression, AnswersWhenMemoryIsShort) {
  const Owned<MRDictionaryRef> wanted = attributesOf({{kVIPixelBufferWidthKey, 40},
                                                      {kVIPixelBufferHeightKey, 30},
                                                      {kVIPixelBufferPixelFormatTypeKey, 'BGRA'}});
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  // One whole life of a session with one frame. It returns the first error, and the session is
  // gone afterwards in either case.
  const auto play = [&] {
    OSErr error =
        ICMDecompressionSessionCreate(nullptr, description, nullptr, wanted, &record, session.out());
    if (error == noErr) error = decode(red, blue);
    session.reset();
    return error;
  };
  // Room is made beforehand so that the list of deliveries does not have to grow while memory is
  // made to fail.
  deliveries.all.reserve(10);
  // The first run succeeds and may leave things behind that are made once. Counting handles only
  // afterwards keeps those from looking like a loss.
  ASSERT_EQ(play(), noErr);  // what stays from then on
  const std::ptrdiff_t handles = HandlesInUse();
  bool happened = true;
  int n = 0;
  // Each round lets a later request fail, until a round ends in which the failure no longer
  // happened. By then the whole course has been tried.
  while (happened) {
    deliveries.all.clear();
    OSErr error;
    {
      // Lives only in this block, so that the checks below have memory again.
      const MemoryFailure failure(++n);
      error = play();
      happened = failure.happened();
    }
    SCOPED_TRACE(n);
    ASSERT_EQ(HandlesInUse(), handles);
    ASSERT_LE(deliveries.all.size(), 1u);
    // The emptiness is tested first because last() needs a delivery.
    const bool isDelivered = !deliveries.all.empty() && last().flags & trackingEmitsFrame;
    // Nothing fails without a word.
    ASSERT_TRUE(isDelivered || error != noErr || (!deliveries.all.empty() && last().result != noErr));
    if (isDelivered) {
      ASSERT_EQ(colorAt(last().buffer, 0, 0), red);
    }
  }
  // Guards against a loop that ends at once because no failure took hold; more than 50 rounds must
  // have run.
  EXPECT_GT(n, 50);
}

TEST_F(Decompression, MayEndWhenItsClientHearsOfAFrame) {
  open();
  // The client lets go of the session from inside the decoding call. That call must still return
  // properly, and the delivered buffer must outlive the session.
  deliveries.onDelivery = [this](const Delivery&) { session.reset(); };
  EXPECT_EQ(decode(red, blue), noErr);
  EXPECT_EQ(colorAt(last().buffer, 0, 0), red);
}

TEST_F(Decompression, SendsBuffersOfTheClient) {
  open(nullptr, attributesOf({{kVIPixelBufferPixelFormatTypeKey, 'BGRA'}}));
  // The session wants 'BGRA'. A buffer of 32 bits is therefore converted into another one, while a
  // 'BGRA' buffer comes back as the same object.
  for (const OSType format : {OSType{32}, OSType{'BGRA'}}) {
    Owned<VIPixelBufferRef> buffer;
    ASSERT_EQ(VIPixelBufferCreate(nullptr, 20, 10, format, nullptr, buffer.out()), noErr);
    *static_cast<Big<std::uint32_t>*>(VIPixelBufferGetBaseAddress(buffer)) =
        format == 32 ? red : __builtin_bswap32(red);
    const ICMFrameTimeRecord time = at(5, 1);
    ASSERT_EQ(ICMDecompressionSessionSendPixelBuffer(session, buffer, nullptr, &time, frameNumber(7)), noErr);
    EXPECT_EQ(last().flags, lastWithFrame);
    EXPECT_EQ(last().time, 5);
    EXPECT_EQ(last().refCon, 7u);
    EXPECT_EQ(VIPixelBufferGetPixelFormatType(last().buffer), OSType{'BGRA'});
    EXPECT_EQ(colorAt(last().buffer, 0, 0), red);
    EXPECT_EQ(last().buffer.get() == buffer.get(), format == 'BGRA');
  }
  ICMFrameTimeRecord byHand = at(5);
  // A buffer that is sent cannot wait to be shown by hand. The refusal makes no delivery, so the
  // count stays at 2.
  byHand.flags = frameIsShownByHand;
  EXPECT_EQ(ICMDecompressionSessionSendPixelBuffer(session, last().buffer, nullptr, &byHand, nullptr),
            paramErr);
  EXPECT_EQ(deliveries.all.size(), 2u);
  // Nothing was decoded, so each may have a size of its own.
  Owned<VIPixelBufferRef> larger;
  ASSERT_EQ(VIPixelBufferCreate(nullptr, 40, 30, 32, nullptr, larger.out()), noErr);
  ASSERT_EQ(ICMDecompressionSessionSendPixelBuffer(session, larger, nullptr, nullptr, nullptr), noErr);
  EXPECT_EQ(VIPixelBufferGetWidth(last().buffer), 40);
  EXPECT_EQ(VIPixelBufferGetHeight(last().buffer), 30);
}

TEST_F(Decompression, DescribesTheShapeOfThePicture) {
  // Width, height and the two offsets are fractions: 16/1, 8/1, 1/2 and -1/1, which the attachment
  // must give as 16, 8, 0.5 and -1.
  const CleanAperture aperture{16, 1, 8, 1, 1, 2, -1, 1};
  const PixelAspectRatio aspect{10, 11};
  const FieldInformation fields{2, 6};
  // The properties go into the description before the session is created from it.
  const auto set = [&](OSType property, const auto& value) {
    EXPECT_EQ(ICMImageDescriptionSetProperty(description, 'idsc', property, sizeof value, &value), noErr);
  };
  set('clap', aperture);
  set('pasp', aspect);
  set('fiel', fields);
  const auto attached = [&](MRStringRef key) { return VIBufferGetAttachment(last().buffer, key, nullptr); };
  // Reads the named numbers from an attached dictionary in the order of the names, so one
  // comparison covers them all. The attachment has to be there.
  const auto numbers = [&](MRStringRef key, std::initializer_list<MRStringRef> names) {
    std::vector<double> values;
    for (const MRStringRef name : names)
      values.push_back(realNumber(numberIn(asDictionary(attached(key)), name)));
    return values;
  };
  open();
  decode(red, blue);
  EXPECT_EQ(
      numbers(kVIImageBufferCleanApertureKey,
              {kVIImageBufferCleanApertureWidthKey, kVIImageBufferCleanApertureHeightKey,
               kVIImageBufferCleanApertureHorizontalOffsetKey, kVIImageBufferCleanApertureVerticalOffsetKey}),
      (std::vector<double>{16, 8, 0.5, -1}));
  const auto ratio = [&] {
    return numbers(kVIImageBufferPixelAspectRatioKey, {kVIImageBufferPixelAspectRatioHorizontalSpacingKey,
                                                       kVIImageBufferPixelAspectRatioVerticalSpacingKey});
  };
  EXPECT_EQ(ratio(), (std::vector<double>{10, 11}));
  EXPECT_TRUE(MREqual(attached(kVIImageBufferFieldDetailKey), kVIImageBufferFieldDetailSpatialFirstLineLate));
  EXPECT_NE(attached(kVIImageBufferGammaLevelKey), nullptr);
  // The description still speaks of two fields, but what the codec says it delivers decides, so
  // the count becomes 1. A new session is needed to learn of it.
  codec.can.moreFlags |= codecDeliversOneField;
  open();
  decode(red, blue);
  EXPECT_EQ(wholeNumber(asNumber(attached(kVIImageBufferFieldCountKey))), 1);

  // In the encoded picture nothing else counts.
  Owned<ICMDecompressionSessionOptionsRef> options;
  ASSERT_EQ(ICMDecompressionSessionOptionsCreate(nullptr, options.out()), noErr);
  const OSType encoded = 'enco', unknown = 'abcd';
  // An unknown mode is refused when it is set, so it cannot surface later as a failing session.
  EXPECT_EQ(ICMDecompressionSessionOptionsSetProperty(options, 'idso', 'apmd', 4, &unknown), paramErr);
  EXPECT_EQ(ICMDecompressionSessionOptionsSetProperty(options, 'idso', 'apmd', 4, &encoded), noErr);
  open(options);
  decode(red, blue);
  EXPECT_EQ(attached(kVIImageBufferCleanApertureKey), nullptr);
  EXPECT_EQ(attached(kVIImageBufferPixelAspectRatioKey), nullptr);
}

// In half of the rows two fields can no longer be told apart.
TEST_F(Decompression, HalvedPicturesHaveNoFields) {
  HalvesDescription image(36, 24);
  constexpr FieldInformation twoFields{2, 1};
  ASSERT_EQ(ICMImageDescriptionSetProperty(image, 'idsc', 'fiel', sizeof twoFields, &twoFields), noErr);
  // The codec is not allowed to scale, so the session has to halve the picture behind it.
  codec.can.flags &= ~codecCanScale;
  // At 24 rows the field count stays attached. At 12 rows it must be missing, since a reader would
  // otherwise separate rows that are already mixed.
  for (const std::int32_t height : {24, 12}) {
    const auto wishes = attributesOf({{kVIPixelBufferWidthKey, 36}, {kVIPixelBufferHeightKey, height}});
    const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
    ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, image, nullptr, wishes, &record, session.out()), noErr);
    ASSERT_EQ(decode(red, blue), noErr);
    ASSERT_EQ(VIPixelBufferGetHeight(last().buffer), height);
    EXPECT_EQ(VIBufferGetAttachment(last().buffer, kVIImageBufferFieldCountKey, nullptr) != nullptr,
              height == 24);
  }
}

// The decompressor of such frames scales them itself.
TEST_F(Decompression, KeepsFieldsApartInBuffersOfAnotherHeight) {
  const TestDescription image('raw ', 8, 24, 32);
  constexpr FieldInformation twoFields{2, 1};
  ASSERT_EQ(ICMImageDescriptionSetProperty(image, 'idsc', 'fiel', sizeof twoFields, &twoFields), noErr);
  Big<std::uint32_t> rows[24][8];
  // Even rows belong to the red field and odd rows to the blue one, so any mixing of the fields
  // shows as a wrong colour.
  for (int v = 0; v < 24; ++v) std::fill_n(rows[v], 8, Big<std::uint32_t>(v % 2 ? blue : red));
  // Each field of 12 rows has to be scaled alone, to 9 rows for a height of 18 and to 18 rows for
  // 36. Scaling all 24 rows together would break the strict change of colours.
  for (const std::int32_t height : {18, 36}) {
    const auto wishes = attributesOf({{kVIPixelBufferWidthKey, 8}, {kVIPixelBufferHeightKey, height}});
    const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
    ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, image, nullptr, wishes, &record, session.out()), noErr);
    ASSERT_EQ(
        ICMDecompressionSessionDecodeFrame(session, rows, sizeof rows, nullptr, nullptr, frameNumber(1)),
        noErr);
    for (int v = 0; v < height; ++v) EXPECT_EQ(colorAt(last().buffer, 4, v), v % 2 ? blue : red) << v;
  }
}

// Whether the decompressor stretches the picture or a transfer behind it.
TEST_F(Decompression, KeepsTheShapeOfThePictureInOtherBuffers) {
  HalvesDescription image(36, 24);
  // Of 36 columns 32 count, and their pixels are 3 to 4: 32 * 3 / 4 is 24, as much as the height,
  // so the picture is square.
  const CleanAperture aperture{32, 1, 24, 1, 0, 1, 0, 1};
  const PixelAspectRatio aspect{3, 4};
  // The case without an aperture must stay first, because the properties set for the others remain
  // in the description.
  const struct {
    const char* mode;
    bool hasAperture;
    std::int32_t width, height;
  } cases[] = {{nullptr, false, 32, 24},
               {nullptr, true, 18, 24},
               {nullptr, true, 36, 24},
               {nullptr, true, 36, 12},
               {"StretchProductionAperture", true, 18, 12}};
  for (const auto& each : cases) {
    if (each.hasAperture) {
      ICMImageDescriptionSetProperty(image, 'idsc', 'clap', sizeof aperture, &aperture);
      ICMImageDescriptionSetProperty(image, 'idsc', 'pasp', sizeof aspect, &aspect);
    }
    for (const bool scales : {true, false}) {
      SCOPED_TRACE(std::to_string(each.width) + " x " + std::to_string(each.height) +
                   (scales ? ", scaled" : ""));
      // Both ways are tried for each size: the codec stretches the picture itself, or it draws in
      // its own size and the session stretches the result.
      codec.can.flags = scales ? codec.can.flags | codecCanScale : codec.can.flags & ~codecCanScale;
      const Owned<MRMutableDictionaryRef> wishes(MRDictionaryCreateMutableCopy(
          nullptr,
          attributesOf({{kVIPixelBufferWidthKey, each.width}, {kVIPixelBufferHeightKey, each.height}})));
      if (each.mode) {
        const Owned<MRStringRef> mode(MRStringCreateWithCString(nullptr, each.mode, encodingASCII));
        MRDictionarySetValue(wishes, kICMScalingModeKey, mode);
      }
      const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
      ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, image, nullptr, wishes, &record, session.out()),
                noErr);
      ASSERT_EQ(decode(red, blue), noErr);
      const VIPixelBufferRef buffer = last().buffer;
      ASSERT_EQ(VIPixelBufferGetWidth(buffer), each.width);
      const CleanRect clean = icmGetPixelBufferCleanRect(buffer, 0);
      // The buffer's attachments must make up for its size. Without an aperture 36 x 24 gives 1.5,
      // with it the ratio is 1, even where the buffer itself is 36 x 12.
      EXPECT_DOUBLE_EQ(icmGetPixelBufferPixelAndPictureAspectRatio(buffer, clean.width, clean.height).picture,
                       each.hasAperture ? 1 : 1.5);
    }
  }
}

TEST_F(Decompression, ShowsOnlyTheApertureInBuffersOfAnotherSize) {
  // The offset moves the centre of the aperture from column 10 to column 5, so a width of 10
  // covers columns 0 to 9, the red half.
  const CleanAperture leftHalf{10, 1, 10, 1, -5, 1, 0, 1};
  ICMImageDescriptionSetProperty(description, 'idsc', 'clap', sizeof leftHalf, &leftHalf);
  for (const bool scales : {true, false}) {
    SCOPED_TRACE(scales);
    codec.can.flags = scales ? codec.can.flags | codecCanScale : codec.can.flags & ~codecCanScale;
    open(nullptr, attributesOf({{kVIPixelBufferWidthKey, 30}, {kVIPixelBufferHeightKey, 30}}));
    ASSERT_EQ(decode(red, blue), noErr);
    EXPECT_EQ(colorAt(last().buffer, 1, 1), red);
    // Close to the lower right corner there would be blue if the whole picture had been stretched.
    EXPECT_EQ(colorAt(last().buffer, 28, 28), red);
    // The aperture fills the buffer completely, so nothing is left to describe.
    EXPECT_EQ(VIBufferGetAttachment(last().buffer, kVIImageBufferCleanApertureKey, nullptr), nullptr);
  }
}

// Pixels twice as wide as high become square ones between bars, also in a buffer of the same size.
TEST_F(Decompression, FitsPicturesIntoBuffersOfAnotherShape) {
  // The picture of 20 x 10 looks like 40 x 10 in square pixels.
  const PixelAspectRatio wide{2, 1};
  ICMImageDescriptionSetProperty(description, 'idsc', 'pasp', sizeof wide, &wide);
  const Owned<MRMutableDictionaryRef> wishes(MRDictionaryCreateMutableCopy(
      nullptr, attributesOf({{kVIPixelBufferWidthKey, 20}, {kVIPixelBufferHeightKey, 10}})));
  MRDictionarySetValue(wishes, kICMScalingModeKey, MRLiteral("Letterbox"));
  // With 32 the buffer agrees with the picture in size and format, yet the picture may not be
  // passed through unscaled. 'BGRA' adds a conversion.
  for (const int format : {32, int{'BGRA'}}) {
    MRDictionarySetValue(wishes, kVIPixelBufferPixelFormatTypeKey, newNumber(std::int32_t{format}));
    open(nullptr, wishes);
    ASSERT_EQ(decode(red, blue), noErr);
    constexpr std::uint32_t black = 0xFF000000;
    // A shape of 40 to 10 would take 5 of the 10 rows at a width of 20. Four rows are expected,
    // which leaves equal bars of 3 above and below.
    const std::uint32_t rows[] = {black, black, black, red, red, red, red, black, black, black};
    for (int y = 0; y < 10; ++y) EXPECT_EQ(colorAt(last().buffer, 2, y), rows[y]) << y;
    // The scaling has already made the pixels square, so a ratio left on the buffer would stretch
    // the picture a second time.
    EXPECT_EQ(VIBufferGetAttachment(last().buffer, kVIImageBufferPixelAspectRatioKey, nullptr), nullptr);
  }
}

TEST_F(Decompression, PropertiesAreReadAndSetAsTheyAreDescribed) {
  open();
  // Only the status is of interest; 32 bytes are room enough for each of the properties asked for.
  const auto get = [&](OSType id) {
    char value[32];
    return ICMDecompressionSessionGetProperty(session, 'icds', id, sizeof value, value, nullptr);
  };
  for (const OSType id : {'codc', 'cwer', 'dndf', 'duct', 'ffid', 'nsdu', 'nsti', 'plsh', 'pool', 'rtch'}) {
    EXPECT_EQ(get(id), noErr) << id;
  }
  // Not being readable does not mean unknown: 'timb' is set further down, and 'iqtk' can be read
  // in a session that has a visual context.
  for (const OSType id : {'idsc', 'timb', 'iqtk', 'none'}) EXPECT_EQ(get(id), noSuchProperty) << id;
  // Starts at 1, so that the 0 found afterwards must have been written by the call.
  std::uint32_t flags = 1;
  EXPECT_EQ(ICMDecompressionSessionGetPropertyInfo(session, 'icds', 'iqtk', nullptr, nullptr, &flags), noErr);
  EXPECT_EQ(flags, 0u);
  EXPECT_EQ(get('unco'), depthErr);
  EXPECT_EQ(setProperty(session, 'pool', VIPixelBufferPoolRef{}), propertyIsReadOnly);
  // This one can be read but not set, and the answer differs from that of the pool, which is
  // called read-only.
  EXPECT_EQ(setProperty(session, 'codc', ComponentInstance{}), noSuchProperty);
  // The size must fit exactly; eight bytes are not accepted for a Boolean even though the value
  // would do.
  EXPECT_EQ(setProperty(session, 'cwer', std::int64_t{1}), badPropertySize);
  EXPECT_EQ(setProperty(session, 'timb', base), noErr);
  EXPECT_EQ(setProperty(session, 'nsdu', Fixed{-0x10000}), noErr);
  EXPECT_EQ(propertyOf<Fixed>(session, 'nsdu'), -0x10000);
}

TEST(DecompressionOptions, KeepTheirOwnListOfCodecs) {
  Owned<ICMDecompressionSessionOptionsRef> options, copy;
  ASSERT_EQ(ICMDecompressionSessionOptionsCreate(nullptr, options.out()), noErr);
  OwnedHandle list(QRMemNewHandleClear(sizeof(Component)));
  const Handle given = list;
  ASSERT_EQ(ICMDecompressionSessionOptionsSetProperty(options, 'idso', 'punt', sizeof given, &given), noErr);
  // The client's handle goes away right after it was set, so the options need a copy of its
  // contents and not just the handle.
  list.reset();
  ASSERT_EQ(ICMDecompressionSessionOptionsCreateCopy(nullptr, options, copy.out()), noErr);
  options.reset();
  // Reading gives the caller a handle of its own, which is disposed of here and must remain valid
  // after the options it came from are gone.
  OwnedHandle kept;
  ASSERT_EQ(
      ICMDecompressionSessionOptionsGetProperty(copy, 'idso', 'punt', sizeof(Handle), kept.out(), nullptr),
      noErr);
  copy.reset();
  EXPECT_EQ(QRMemGetHandleSize(kept), static_cast<Size>(sizeof(Component)));
}

TEST_F(DecompressionForContexts, ShowsItsFramesThere) {
  open(true);
  ASSERT_EQ(decode(red, blue), noErr);
  ASSERT_NE(imageNow().get(), nullptr);
  EXPECT_EQ(colorAt(imageNow(), 0, 0), red);
  // An empty frame takes the picture away, so the context has nothing to show until another frame
  // comes.
  ASSERT_EQ(ICMDecompressionSessionQueueEmptyFrame(session, nullptr), noErr);
  EXPECT_EQ(imageNow().get(), nullptr);

  // A frame that came too late is seen although its clock stands still, others are seen at their time.
  codec.can.flags |= codecCompletesItself | codecKeepsFrames;
  // The time base stands still at one second. The frame for 590 is past by then and the one for
  // 1200 lies another second ahead.
  SetTimeBaseValue(base, 600, 600);
  open(true);
  const ICMFrameTimeRecord late = at(590), early = at(1200);
  ASSERT_EQ(decode(red, blue, &late), noErr);
  complete(codec.last);
  const Owned<VIPixelBufferRef> first = imageNow();
  EXPECT_EQ(first.get(), last().buffer.get());
  SetTimeBaseRate(base, 0x10000);
  ASSERT_EQ(decode(green, blue, &early), noErr);
  // No lead was set in this session, so a tenth of a second applies: 1200 less 60 is 1140.
  EXPECT_EQ(codec.lastTime.value, 1140);
  // Completing a frame early hands it to the context but does not show it; the first picture stays
  // until the time has come.
  complete(codec.last);
  EXPECT_EQ(imageNow().get(), first.get());
  // Only now does the running time base pass 1200, as the clock does not move by itself.
  clock.advance(2);
  EXPECT_EQ(imageNow().get(), last().buffer.get());
}

TEST_F(DecompressionForContexts, IsConnectedOnDemand) {
  open(false);
  // The frame is decoded and goes to the client, but the context does not get it. Connecting later
  // does not bring it back; it takes the next frame.
  decode(red, blue);
  EXPECT_EQ(imageNow().get(), nullptr);
  EXPECT_EQ(ICMDecompressionSessionSwitchOnVisualContext(session), noErr);
  decode(red, blue);
  EXPECT_NE(imageNow().get(), nullptr);
  EXPECT_EQ(ICMDecompressionSessionSwitchOffVisualContext(session), noErr);
  // Disconnecting also removes the picture that was on show.
  EXPECT_EQ(imageNow().get(), nullptr);
  const ICMImageQueueTracking tracking{nullptr, 5};
  ASSERT_EQ(setProperty(session, 'iqtk', tracking), noErr);
  EXPECT_EQ(propertyOf<ICMImageQueueTracking>(session, 'iqtk').refCon, Word(5));
}

TEST_F(DecompressionForContexts, TellDecompressorsForTheGraphicsProcessorOfTheirColors) {
  const Owned<MRMutableDictionaryRef> space(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  // Set before the session is opened, so the colours are known when the codec is prepared for its
  // first frame.
  KMVisualContextSetAttribute(context, kKMVisualContextOutputColorSpaceKey, space);
  codec.isForGraphics = true;
  codec.can.flags |= codecCompletesItself;
  open(true);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(decode(red, blue), noErr);
    // After the second frame the list still has a single entry: the codec is told once and not
    // again with each frame.
    EXPECT_EQ(codec.toldOfOutput, std::vector<OSType>{'outp'});
    Owned<VIPixelBufferRef> buffer;
    ASSERT_EQ(VIOpenGLBufferPoolCreateOpenGLBuffer(nullptr, codec.last.bufferPool, buffer.out()), noErr);
    complete(codec.last, both, buffer);
  }
  EXPECT_EQ(imageNow().get(), last().buffer.get());
}
