// Compression sessions with a frame-based compressor, and with one that works in a sequence.
#include <algorithm>
#include <cstring>
#include <random>
#include <string>

#include "frame_codec.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"
#include "host/testing/memory.h"
#include "kinemo/calls/image_codec.h"

namespace {

using Times = std::vector<TimeValue64>;
using Numbers = std::vector<std::uint32_t>;

// Encodes short films through compression sessions and compares the order, times and durations of
// what comes out with what went in. Film plays the client: options are set on it before begin,
// then frames are added and completed, and its lists of frames and tracking flags are read. The
// global codec steers the compressor that the fixture registers, such as how many frames it holds
// back, which it drops and which call fails. Later tests turn to compressors driven as sequences,
// to sequences served by a frame-based compressor, and to failures of compressor and memory.
struct Compressing : ::testing::Test {
  Compressing() { addFrameCodec(); }
  Film film;
};

// Compares the size that the session reports with that of Value, so asking with a type of another
// size fails. The value stays zero if the call fails.
template <typename Value>
Value optionOf(ICMCompressionSessionOptionsRef options, OSType id) {
  Value value{};
  std::uint32_t used = 0;
  EXPECT_EQ(ICMCompressionSessionOptionsGetProperty(options, 'icso', id, sizeof value, &value, &used), noErr);
  EXPECT_EQ(used, sizeof value);
  return value;
}

}  // namespace

// Values are checked for size and access, handles are copied both on the way in and on the way
// out, and the storage is shared by reference.
TEST(CompressionOptions, KeepValuesAndCopiesOfHandles) {
  Owned<ICMCompressionSessionOptionsRef> options;
  ASSERT_EQ(ICMCompressionSessionOptionsCreate(nullptr, options.out()), noErr);
  EXPECT_EQ(optionOf<std::int64_t>(options, 'cwit'), -1);
  EXPECT_EQ(optionOf<std::uint32_t>(options, 'deep'), 24u);
  EXPECT_EQ(optionOf<std::uint32_t>(options, 'qual'), 512u);
  EXPECT_EQ(optionOf<Fixed>(options, 'exsf'), 0x10000);
  EXPECT_EQ(optionOf<std::uint32_t>(options, 'mhar'), 2u);

  const auto set = [&](OSType id, std::uint32_t size, const void* value) {
    return ICMCompressionSessionOptionsSetProperty(options, 'icso', id, size, value);
  };
  // An entry takes 8 bytes and two are allowed: 24 bytes are one entry too many, 12 are one and a
  // half, and 16 are taken as two, which 'har#' then reports.
  const ICMDataRateLimit limits[3] = {{1000, 1}, {300, 0.25}, {}};
  EXPECT_EQ(set('hard', 24, limits), badPropertySize);
  EXPECT_EQ(set('hard', 12, limits), badPropertySize);
  EXPECT_EQ(set('hard', 16, limits), noErr);
  EXPECT_EQ(optionOf<std::uint32_t>(options, 'har#'), 2u);
  EXPECT_EQ(set('har#', 4, limits), propertyIsReadOnly);
  // The size is judged before the access: the same read-only property answers badPropertySize for
  // 2 bytes and propertyIsReadOnly for 4.
  EXPECT_EQ(set('har#', 2, limits), badPropertySize);
  EXPECT_EQ(set('none', 4, limits), noSuchProperty);
  EXPECT_EQ(set('deep', 4, nullptr), paramErr);

  const OwnedHandle settings(QRMemNewHandleClear(3));
  const Handle given = settings;
  ASSERT_EQ(set('cost', sizeof given, &given), noErr);
  // Each read gives a new handle that the reader has to dispose of, so both go into owners.
  const OwnedHandle first(optionOf<Handle>(options, 'cost')), second(optionOf<Handle>(options, 'cost'));
  EXPECT_TRUE(Handle{first} != given && Handle{first} != Handle{second});
  EXPECT_EQ(QRMemGetHandleSize(second), 3);

  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  const ICMMultiPassStorageRef reference = storage;
  ASSERT_EQ(set('imps', sizeof reference, &reference), noErr);
  Owned<ICMCompressionSessionOptionsRef> copy;
  ASSERT_EQ(ICMCompressionSessionOptionsCreateCopy(nullptr, options, copy.out()), noErr);
  // The original goes first, so the copy has to hold the storage by itself.
  options.reset();
  EXPECT_EQ(optionOf<ICMMultiPassStorageRef>(copy, 'imps'), reference);
  // One reference is the test's and one the copy's; reading the property has added none, unlike
  // the handles above.
  EXPECT_EQ(MRGetRetainCount(reference), 2);
  EXPECT_EQ(optionOf<std::uint32_t>(copy, 'har#'), 2u);
}

// Bad input is refused without leaving a session behind, and a smashed session still exists but
// takes neither frames nor requests for frame options.
TEST_F(Compressing, RefusesWhatCannotBe) {
  EXPECT_EQ(film.begin('fram', 0, 4), paramErr);
  EXPECT_EQ(film.begin('none'), noCodec);
  EXPECT_EQ(film.session, nullptr);
  ASSERT_EQ(film.begin(), noErr);
  // The frame has no pixel buffer.
  EXPECT_EQ(ICMCompressionSessionEncodeFrame(film.session, nullptr, 0, 10, 3, nullptr, nullptr, 0), paramErr);
  ICMCompressionSessionSmash(film.session);
  EXPECT_EQ(film.add(0, 10), paramErr);
  Owned<ICMCompressionFrameOptionsRef> options;
  EXPECT_EQ(ICMCompressionFrameOptionsCreate(nullptr, film.session, options.out()), paramErr);
}

// Decode times are the display times in ascending order, dealt out as frames emerge. Frame 3,
// shown at 20, comes out first and gets 0; frame 1, shown at 0, gets 10.
TEST_F(Compressing, GivesDecodeTimesInTheOrderOfEmission) {
  codec.held = 2;
  codec.reorders = true;
  ASSERT_EQ(film.begin(), noErr);
  for (const TimeValue64 time : {0, 10, 20, 30}) ASSERT_EQ(film.add(time, 10), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.displayNumbers(), (Numbers{3, 1, 2, 4}));
  EXPECT_EQ(film.decodeTimes(), (Times{0, 10, 20, 30}));
  EXPECT_EQ(film.decodeDurations(), (Times{10, 10, 10, 10}));
  EXPECT_EQ(film.frames[0].flags, 31u);
  // Each is encoded, and released with the client's buffer.
  std::sort(film.tracked.begin(), film.tracked.end());
  // The calls for different frames interleave, so only their number counts: 3 and 4 once for each
  // of four frames.
  EXPECT_EQ(film.tracked, (Numbers{3, 3, 3, 3, 4, 4, 4, 4}));
}

// Frame 2 is dropped while frame 1 is still in the compressor, so frame 1 can take over its time:
// 10 + 10 = 20, up to frame 3 at 20.
TEST_F(Compressing, FramesBeforeDroppedOnesLastLonger) {
  codec.held = 2;
  codec.droppedNumbers = {2};
  ASSERT_EQ(film.begin(), noErr);
  ASSERT_EQ(film.add(0, 10), noErr);
  ASSERT_EQ(film.add(10, 10), noErr);
  // Frame 1 is still inside.
  const Owned<ICMCompressorSourceFrameRef> second = codec.frames.back();
  // It has to leave the list, or completing the film would emit it a second time. The owner above
  // keeps it alive until then.
  codec.frames.pop_back();
  ASSERT_EQ(codec.emit(second), noErr);
  ASSERT_EQ(film.add(20, 10), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.decodeTimes(), (Times{0, 20}));
  EXPECT_EQ(film.decodeDurations(), (Times{20, 10}));
}

// Frame 1 is already delivered with a duration of 10 when frames 2 and 3 are dropped, so their
// time goes to the next one that comes out. Frame 4 gets decode time 10, though it is shown at 30,
// and lasts 10 + 10 + 10 = 30. The film is still 50 long.
TEST_F(Compressing, FilmsStayAsLongWhenFramesBehindDeliveredOnesAreDropped) {
  codec.droppedNumbers = {2, 3};
  ASSERT_EQ(film.begin(), noErr);
  for (const TimeValue64 time : {0, 10, 20, 30, 40}) ASSERT_EQ(film.add(time, 10), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.decodeTimes(), (Times{0, 10, 40}));
  EXPECT_EQ(film.decodeDurations(), (Times{10, 30, 10}));
  EXPECT_EQ(film.frames[1].displayTime, 30);
}

// One encoded frame made of two sources begins with the first and lasts as long as both, 10 + 10 =
// 20.
TEST_F(Compressing, MergedFramesLastAsLongAsTheirSources) {
  // All three stay inside, so that the test can emit the first two itself.
  codec.held = 3;
  ASSERT_EQ(film.begin(), noErr);
  for (const TimeValue64 time : {0, 10, 20}) ASSERT_EQ(film.add(time, 10), noErr);
  const ICMCompressorSourceFrameRef sources[] = {codec.frames[0], codec.frames[1]};
  Owned<ICMEncodedFrame> merged;
  ASSERT_EQ(ICMEncodedFrameCreateMutable(codec.session, sources[0], 8, merged.out()), noErr);
  ASSERT_EQ(ICMCompressorSessionEmitEncodedFrame(codec.session, merged, 2, sources), noErr);
  // Both sources have been emitted as one, so completion must find only the third.
  codec.frames.erase(codec.frames.begin(), codec.frames.begin() + 2);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.decodeTimes(), (Times{0, 20}));
  EXPECT_EQ(film.decodeDurations(), (Times{20, 10}));
}

// With 'need' set, a frame that came without a duration is kept back until the time of the next
// one is known.
TEST_F(Compressing, WaitsForDurationsThatAreNeeded) {
  film.set('need', true);
  ASSERT_EQ(film.begin(), noErr);
  for (const TimeValue64 time : {0, 10, 25}) {
    ASSERT_EQ(film.add(time, 0), noErr);
  }
  // The times 10 and 25 settle the first two durations, 10 and 15. The third frame waits, and
  // completing at 40 gives it 40 - 25 = 15.
  EXPECT_EQ(film.frames.size(), 2u);
  ASSERT_EQ(film.complete(40), noErr);
  EXPECT_EQ(film.decodeDurations(), (Times{10, 15, 15}));

  // The compressor gives times without durations.
  codec.hasTimes = true;
  ASSERT_EQ(film.add(40, 10), noErr);
  // The fourth frame is not delivered yet: although the client gave it a duration, what counts is
  // the distance to the next decode time, which only the next frame brings.
  EXPECT_EQ(film.frames.size(), 3u);
  ASSERT_EQ(film.add(50, 10), noErr);
  ASSERT_EQ(film.complete(60), noErr);
  EXPECT_EQ(film.decodeTimes(), (Times{0, 10, 25, 35, 45}));
  // The compressor's times lie 5 before the display times, 35 for 40 and 45 for 50. So the fourth
  // frame lasts 45 - 35 = 10, and the last one reaches the end at 60 with 15.
  EXPECT_EQ(film.decodeDurations(), (Times{10, 15, 15, 10, 15}));
}

// A camera does not know when its next picture comes.
TEST_F(Compressing, GivesADurationToFramesThatAreCompletedBeforeTheNext) {
  for (const OSType type : {'kfrm', 'fram'}) {
    Film recording;
    recording.set('need', true);
    ASSERT_EQ(recording.begin(type, 16, 16), noErr);
    for (TimeValue64 time = 0; time < 70; time += 10) {
      ASSERT_EQ(recording.add(time, 0, 0xFF000000 + static_cast<std::uint32_t>(time)), noErr);
      // Completing here forces out the frame at 30 before anyone knows when the next comes. It is
      // still expected to last 10, like those before it.
      if (time == 30) {
        ASSERT_EQ(recording.complete(), noErr);
      }
    }
    ASSERT_EQ(recording.complete(70), noErr);
    // The parentheses matter: this is seven tens, while braces would make a list of 7 and 10. The
    // last ten is 70 - 60, from the time given on completion.
    EXPECT_EQ(recording.decodeDurations(), Times(7, 10));
  }
}

// Whoever records adds each to a media, which takes none without a duration.
TEST_F(Compressing, FramesThatAreShownBeforeTheirDecodeTimeHaveADurationWhenTheyAreCompletedAtOnce) {
  // With reordering, the frames that a completion brings out do not follow display order, so a
  // duration cannot simply be read off the next frame to be shown.
  codec.held = 3;
  codec.reorders = true;
  film.set('+ ok', true);
  ASSERT_EQ(film.begin(), noErr);
  for (TimeValue64 time = 0; time < 80; time += 10) {
    ASSERT_EQ(film.add(time, 10), noErr);
    // The last one to come out of four is shown as the third.
    ASSERT_EQ(ICMCompressionSessionCompleteFrames(film.session, false, time - 10, time), noErr);
  }
  ASSERT_EQ(film.complete(80), noErr);
  EXPECT_EQ(film.decodeDurations(), Times(8, 10));
}

// The distance to the next frame overrides the client's 12 wherever there is a next frame: 10 - 0
// and 25 - 10. Only the last keeps its 12.
TEST_F(Compressing, LastFramesLastAsLongAsTheirClientSays) {
  film.set('+ ok', true);
  ASSERT_EQ(film.begin(), noErr);
  for (const TimeValue64 time : {0, 10, 25}) ASSERT_EQ(film.add(time, 12), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.decodeDurations(), (Times{10, 15, 12}));
}

TEST_F(Compressing, KeepsColorsWithDeliveredCompressors) {
  for (const OSType type : {'rle ', 'smc ', 'rpza'}) {
    Film colored;
    std::vector<std::uint32_t> shown;
    ASSERT_EQ(colored.begin(type), noErr);
    // Each frame is decoded within the procedure, while its data and description are at hand, and
    // one pixel of the result is noted.
    colored.onFrame = [&](ICMCompressionSessionRef, ICMEncodedFrame frame) {
      GWorldPtr world = nullptr;
      // The order is top, left, bottom, right: 8 pixels wide and 4 high.
      constexpr Rect bounds{0, 0, 4, 8};
      EXPECT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
      SetGWorld(world, nullptr);
      ImageDescriptionHandle description = nullptr;
      EXPECT_EQ(ICMEncodedFrameGetImageDescription(frame, &description), noErr);
      EXPECT_EQ(DecompressImage(ICMEncodedFrameGetDataPtr(frame), description, GetPortPixMap(world), nullptr,
                                &bounds, copyMode, nullptr),
                noErr);
      RGBColor color{};
      GetPixel(*GetPortPixMap(world), 2, 2, &color);
      // Keeps the upper byte of each 16-bit component and no alpha, so the 0xFFFF0000 that goes in
      // is compared as 0xFF0000.
      shown.push_back(
          static_cast<std::uint32_t>(color.red >> 8 << 16 | color.green >> 8 << 8 | color.blue >> 8));
      // The world must not be the current port any more when it is disposed of.
      SetGWorld(nullptr, nullptr);
      DisposeGWorld(world);
      return noErr;
    };
    ASSERT_EQ(colored.add(0, 10, 0xFFFF0000), noErr);
    ASSERT_EQ(colored.complete(10), noErr);
    EXPECT_EQ(shown, (std::vector<std::uint32_t>{0xFF0000})) << type;
  }
}

// First the limit on delay, then the one on the distance between key frames, in the same session.
TEST_F(Compressing, LimitsDelaysAndKeyFrames) {
  // The compressor would hold far more than the film has, so only the limit of two can bring
  // frames out. The third one exceeds it, and all three come.
  codec.held = 100;
  film.set('cwin', std::int32_t{2});
  film.set('kyfr', std::int32_t{3});
  ASSERT_EQ(film.begin(), noErr);
  ASSERT_EQ(film.add(0, 10), noErr);
  ASSERT_EQ(film.add(10, 10), noErr);
  EXPECT_TRUE(film.frames.empty());
  ASSERT_EQ(film.add(20, 10), noErr);
  EXPECT_EQ(film.frames.size(), 3u);
  codec.held = 0;
  for (int i = 3; i < 7; ++i) ASSERT_EQ(film.add(i * 10, 10), noErr);
  // Four in a row built on others.
  EXPECT_EQ(codec.keyFrames, (std::vector<bool>{false, false, false, false, false, true, false}));
}

// An error in the compressor or in the client's procedure is returned by the call in which it
// happens, and the session stays usable.
TEST_F(Compressing, GoesOnAfterAFrameThatWasRefused) {
  codec.held = 1;
  ASSERT_EQ(film.begin(), noErr);
  // The compressor prepares itself only with the first frame, so its failure appears in add and
  // not in begin. The same frame is then accepted at the second attempt.
  codec.callsUntilError = 1;
  EXPECT_EQ(film.add(0, 10), codecsError) << "it could not prepare itself";
  ASSERT_EQ(film.add(0, 10), noErr);
  // The error strikes once: nothing resets it here, yet the next frame passes. The refused frame
  // leaves no trace, so the times are 0 and 20.
  codec.error = -1;
  EXPECT_EQ(film.add(10, 10), -1);
  ASSERT_EQ(film.add(20, 10), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.decodeTimes(), (Times{0, 20}));

  film.onFrame = [](ICMCompressionSessionRef, ICMEncodedFrame) -> OSErr { return -2; };
  // Nothing is held back now, so the procedure runs within add and its -2 becomes the result of
  // add.
  codec.held = 0;
  EXPECT_EQ(film.add(30, 10), -2);
  film.onFrame = {};
  EXPECT_EQ(film.add(40, 10), noErr);
  // The frame at 30 is listed although the procedure refused it: it had been delivered by then.
  EXPECT_EQ(film.decodeTimes(), (Times{0, 20, 30, 40}));
}

// Follows who keeps what alive: a held frame its options, a retained encoded frame its
// description, and a session the frames that never came out.
TEST_F(Compressing, GoesWithTheFramesThatItHolds) {
  codec.held = 5;
  ASSERT_EQ(film.begin(), noErr);
  Owned<ICMCompressionFrameOptionsRef> options;
  ASSERT_EQ(ICMCompressionFrameOptionsCreate(nullptr, film.session, options.out()), noErr);
  const std::int32_t number = 7;
  std::int32_t read = 0;
  // Clients may add properties of their own; they are unknown until set, and a copy takes them
  // along.
  EXPECT_EQ(ICMCompressionFrameOptionsGetProperty(options, 'test', 'numb', 4, &read, nullptr),
            noSuchProperty);
  ASSERT_EQ(ICMCompressionFrameOptionsSetProperty(options, 'test', 'numb', 4, &number), noErr);
  Owned<ICMCompressionFrameOptionsRef> copy;
  ASSERT_EQ(ICMCompressionFrameOptionsCreateCopy(nullptr, options, copy.out()), noErr);
  EXPECT_EQ(ICMCompressionFrameOptionsGetProperty(copy, 'test', 'numb', 4, &read, nullptr), noErr);
  EXPECT_EQ(read, 7);
  ASSERT_EQ(film.add(0, 10, 0, copy), noErr);
  // The frame is still in the compressor, so from here on the session alone has to keep the
  // options.
  copy.reset();
  options.reset();
  Owned<ICMEncodedFrame> kept;
  film.onFrame = [&](ICMCompressionSessionRef, ICMEncodedFrame frame) -> OSErr {
    // The procedure is lent the frame; without a reference of its own the test could not use it
    // after the session has gone.
    kept = Owned<ICMEncodedFrame>::retained(frame);
    return noErr;
  };
  ASSERT_EQ(film.complete(), noErr);
  ASSERT_EQ(film.add(10, 10), noErr);
  // The frame at 10 is still inside. It is not emitted any more, so the count below stays at 1,
  // but the client still gets the tracking call for it.
  film.session.reset();
  EXPECT_EQ(codec.closed, 1);
  EXPECT_EQ(codec.extendedOptions, 0);
  EXPECT_EQ(film.frames.size(), 1u);
  EXPECT_EQ(film.tracked.back(), 3u);
  ImageDescriptionHandle description = nullptr;
  // The session and its compressor are gone, yet the retained frame still has its description.
  ASSERT_EQ(ICMEncodedFrameGetImageDescription(kept, &description), noErr);
  EXPECT_EQ((*description)->codec, OSType{'fram'});
}

// The client lets go of its session in the middle of a call of that session. The compressor must
// stay open until the call has unwound, so it is closed after add and not within the procedure.
TEST_F(Compressing, MayBeReleasedByItsClientsProcedure) {
  film.onFrame = [&](ICMCompressionSessionRef, ICMEncodedFrame) -> OSErr {
    film.session.reset();
    EXPECT_EQ(codec.closed, 0);
    return noErr;
  };
  ASSERT_EQ(film.begin(), noErr);
  ASSERT_EQ(film.add(0, 10), noErr);
  EXPECT_EQ(codec.closed, 1);
}

TEST_F(Compressing, CopiesBuffersThatTheCompressorCannotTake) {
  ASSERT_EQ(film.begin('fram', 16, 8), noErr);
  std::uint32_t pixel = 0;
  film.onFrame = [&](ICMCompressionSessionRef, ICMEncodedFrame frame) -> OSErr {
    // The frame's data are big-endian 32-bit words, and the second one holds a pixel of the
    // picture.
    pixel = reinterpret_cast<const Big<std::uint32_t>*>(ICMEncodedFrameGetDataPtr(frame))[1];
    return noErr;
  };
  ASSERT_EQ(film.add(0, 10, 0xFF123456), noErr);
  EXPECT_EQ(pixel, 0xFF123456u);
  // A frame that is taken directly gets two calls, 4 and 3. Here there are three: the bit 2 of
  // that 3 comes in the first call, together with 0x40, and the bit 1 in the last.
  EXPECT_EQ(film.tracked, (Numbers{0x42, 4, 1}));

  Owned<MRDictionaryRef> first, second;
  const auto get = [&](Owned<MRDictionaryRef>* attributes) {
    return ICMCompressionSessionGetProperty(film.session, 'icse', 'batt', sizeof(void*), attributes->out(),
                                            nullptr);
  };
  ASSERT_EQ(get(&first), noErr);
  ASSERT_EQ(get(&second), noErr);
  // Each request makes a new dictionary that the caller owns, hence the two owners.
  EXPECT_NE(first, second);
  EXPECT_TRUE(MREqual(MRDictionaryGetValue(first, MRLiteral("ICMScalingMode")),
                      MRLiteral("StretchProductionAperture")));
  Owned<VIPixelBufferRef> buffer;
  ASSERT_EQ(VIPixelBufferPoolCreatePixelBuffer(nullptr, ICMCompressionSessionGetPixelBufferPool(film.session),
                                               buffer.out()),
            noErr);
  // Buffers from the session's pool have the width of the session.
  EXPECT_EQ(VIPixelBufferGetWidth(buffer), 16);
}

// A first pass lets the compressor take notes, a second one emits. Without a storage for the notes
// no pass can begin.
TEST_F(Compressing, GoesOverAFilmInPasses) {
  ASSERT_EQ(film.begin(), noErr);
  EXPECT_EQ(ICMCompressionSessionBeginPass(film.session, 1, 0), paramErr) << "without a storage";
  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  film.set('imps', storage.get());
  // The storage is an option of the session, so the session has to be begun anew to get it.
  ASSERT_EQ(film.begin(), noErr);
  std::uint32_t mode = 0;
  ASSERT_TRUE(ICMCompressionSessionSupportsMultiPassEncoding(film.session, 0, &mode));
  EXPECT_EQ(mode, 4u);
  codec.held = 100;
  ASSERT_EQ(ICMCompressionSessionBeginPass(film.session, mode, 0), noErr);
  // This frame belongs to the first pass only; its time 5 must not turn up in the film.
  ASSERT_EQ(film.add(5, 10), noErr);
  ASSERT_EQ(ICMCompressionSessionEndPass(film.session), noErr);
  codec.frames.clear();  // it has its notes
  bool isDone = false;
  // Also replaces mode by the one for the next pass, which is why the compressor sees 4 and then
  // 1.
  ASSERT_EQ(ICMCompressionSessionProcessBetweenPasses(film.session, 0, &isDone, &mode), noErr);
  EXPECT_TRUE(isDone);
  ASSERT_EQ(ICMCompressionSessionBeginPass(film.session, mode, 0), noErr);
  ASSERT_EQ(film.add(50, 10), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.decodeTimes(), (Times{50}));
  // Numbers start again with each pass: the frame at 50 is number 1, although another was encoded
  // before it.
  EXPECT_EQ(film.displayNumbers(), (Numbers{1}));
  EXPECT_EQ(codec.passes, (Numbers{4, 1}));
}

// Whatever call of the compressor fails, the client is told, or has its film all the same.
TEST_F(Compressing, AnswersEveryErrorOfItsCompressor) {
  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  // Takes a film of three frames through all passes and returns the first error.
  const auto compress = [&](Film& tried) -> OSErr {
    tried.set('imps', storage.get());
    std::uint32_t mode = 0;
    OSErr error = tried.begin();
    if (error != noErr) return error;
    ICMCompressionSessionSupportsMultiPassEncoding(tried.session, 0, &mode);
    for (bool isLast = false; !isLast && error == noErr;) {
      // Has to be read before the pass, because the step between passes overwrites mode.
      isLast = mode & passEmitsFrames;
      error = ICMCompressionSessionBeginPass(tried.session, mode, 0);
      for (int i = 0; i < 3 && error == noErr; ++i) error = tried.add(10 * i, 10);
      if (error == noErr) error = tried.complete();
      if (error == noErr) error = ICMCompressionSessionEndPass(tried.session);
      bool isDone = false;
      if (error == noErr) {
        error = ICMCompressionSessionProcessBetweenPasses(tried.session, 0, &isDone, &mode);
      }
    }
    return error;
  };
  // Counted after the storage is made, so that its memory does not look like a leak.
  const std::ptrdiff_t handles = HandlesInUse();
  int calls = 0;
  // In round n the n-th call of the compressor fails. The rounds end with the first film that is
  // finished before the countdown reaches zero, so every call has failed once by then.
  for (bool happened = true; happened;) {
    SCOPED_TRACE(++calls);
    codec = {};
    codec.held = 1;
    codec.callsUntilError = calls;
    {
      Film tried;
      const OSErr error = compress(tried);
      happened = codec.callsUntilError == 0;
      if (error == noErr) {
        // Some failures are made good, and then the film must be whole.
        EXPECT_GE(tried.frames.size(), 3u);
      } else {
        // An error is acceptable only if one was provoked, and it must be one that the client can
        // make sense of.
        EXPECT_TRUE(happened && (error == codecsError || error == noCodec)) << error;
      }
      tried.session.reset();
      const auto released = std::count_if(tried.tracked.begin(), tried.tracked.end(),
                                          [](std::uint32_t flags) { return flags & sourceFrameIsReleased; });
      // Three frames in at most two passes: no more than 6 releases, or a frame would have been
      // released twice.
      EXPECT_LE(released, 6);
    }
    // Compared after the inner block, when the film with its session and options has been
    // destroyed.
    EXPECT_EQ(HandlesInUse(), handles);
  }
  // Shows that the countdown really went through a film, and did not end after a few calls.
  EXPECT_GT(calls, 15);
}

// The compressor may answer with no attributes at all, or with something that is no dictionary.
TEST_F(Compressing, NeedsNoAttributesFromItsCompressor) {
  for (const MRTypeRef answer : {MRTypeRef{}, MRTypeRef{kMRBooleanTrue}}) {
    codec = {};
    codec.attributes = answer;
    Film tried;
    ASSERT_EQ(tried.begin(), noErr);
    EXPECT_EQ(tried.add(0, 10), noErr);
    EXPECT_EQ(tried.complete(), noErr);
    EXPECT_EQ(tried.frames.size(), 1u);
  }
}

// Red at 0 and 10, green from 20 to 50: only frames 1 and 3 come out, and each lasts until the
// picture changes or the film ends, 20 and 30.
TEST_F(Compressing, UsesSequencesForOtherCompressors) {
  film.set('+ ok', true);
  film.set('p ok', true);
  film.set('pasp', PixelAspectRatio{10, 11});
  ASSERT_EQ(film.begin('rle '), noErr);
  ImageDescriptionHandle description = nullptr;
  // The description exists only after a frame has been encoded.
  EXPECT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), paramErr);
  ASSERT_EQ(film.add(0, 10, 0xFFFF0000), noErr);
  ASSERT_EQ(film.add(10, 10, 0xFFFF0000), noErr);  // the same again: dropped
  ASSERT_EQ(film.add(20, 10, 0xFF00FF00), noErr);
  ASSERT_EQ(film.add(30, 10, 0xFF00FF00), noErr);  // the film ends with a picture that stands
  ASSERT_EQ(film.add(40, 10, 0xFF00FF00), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.displayNumbers(), (Numbers{1, 3}));
  EXPECT_EQ(film.decodeDurations(), (Times{20, 30}));
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), noErr);
  EXPECT_EQ((*description)->width, 8);
  std::int32_t count = 0;
  EXPECT_EQ(CountImageDescriptionExtensionType(description, 'pasp', &count), noErr);
  EXPECT_EQ(count, 1);
}

// A recording is as long as what was recorded, wherever its client has frames completed.
TEST_F(Compressing, LosesNoTimeWhereverFramesAreCompleted) {
  // All films draw from this one sequence of numbers, so one more or one fewer draw changes every
  // film after it.
  std::mt19937 random{1};  // NOLINT: the same films each time
  const auto below = [&](unsigned limit) { return random() % limit; };
  for (int i = 0; i < 200; ++i) {
    Film recording;
    const OSType type = below(2) ? 'rle ' : 'kfrm';
    recording.set('+ ok', below(4) != 0);
    recording.set('p ok', below(4) != 0);
    recording.set('b ok', below(2) != 0);
    recording.set('need', below(2) != 0);
    ASSERT_EQ(recording.begin(type, 16, 16), noErr);
    TimeValue64 time = 0;
    std::uint32_t color = 0xFFFF0000;
    std::string steps;
    for (unsigned frames = 2 + below(8); frames > 0; --frames) {
      // Turns 0xFFFF0000 into 0xFF00FFFF and back. About half of the frames repeat the picture
      // before them, which a compressor may then be spared.
      if (below(2)) color ^= 0xFFFFFF;
      const auto duration = 1 + below(20);
      ASSERT_EQ(recording.add(time, duration, color), noErr) << steps;
      time += duration;
      // The steps make a failure readable: "12b 7a | " is 12 of the first colour, 7 of the second,
      // then a completion.
      steps += std::to_string(duration) + (color & 1 ? "a " : "b ");
      if (below(4) == 0) {
        ASSERT_EQ(recording.complete(), noErr);
        steps += "| ";
      }
    }
    ASSERT_EQ(recording.complete(), noErr);
    TimeValue64 sum = 0;
    for (const TimeValue64 duration : recording.decodeDurations()) {
      EXPECT_GT(duration, 0) << steps;
      sum += duration;
    }
    // Also holds if frames were dropped, since their time must have gone to others.
    EXPECT_EQ(sum, time) << (type == 'kfrm' ? "kfrm: " : "rle: ") << steps;
  }
}

// Sequences drive frame-based compressors through a session.
TEST_F(Compressing, ServesSequences) {
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, 4, 8};
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  SetGWorld(world, nullptr);
  constexpr RGBColor red{0xFFFF, 0, 0};
  RGBForeColor(&red);
  PaintRect(&bounds);
  // The caller provides the description's memory, and beginning the sequence fills it in.
  const OwnedHandle handle(QRMemNewHandleClear(sizeof(ImageDescription)));
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{handle});
  ICMSequence sequence = nullptr;
  ASSERT_EQ(CompressSequenceBegin(&sequence, GetPortPixMap(world), nullptr, nullptr, nullptr, 32, 'fram',
                                  anyCodec, 512, 512, 2, nullptr, frameBecomesPrevious, description),
            noErr);
  for (int i = 0; i < 3; ++i) {
    Big<std::uint32_t> data[2]{};
    std::int32_t size = 0;
    std::uint8_t similarity = 0;
    ASSERT_EQ(CompressSequenceFrame(sequence, GetPortPixMap(world), nullptr, frameBecomesPrevious, data,
                                    &size, &similarity, nullptr),
              noErr);
    EXPECT_EQ(size, 8);
    EXPECT_EQ(data[1] & 0xFFFFFF, 0xFF0000u);
    // Zero marks a key frame. With a key frame rate of 2 these are the first and the third; the
    // one between them builds on its predecessor.
    EXPECT_EQ(similarity, i == 1 ? 128 : 0) << i;
  }
  EXPECT_EQ((*description)->codec, OSType{'fram'});
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
}

// Hardware can be in use, or its licence have run out.
TEST_F(Compressing, GoesOnWithAnotherMakersCompressorWhenOneDoesNotOpen) {
  constexpr ComponentDescription wanted{'imco', 'fram', 0, 0, 0};
  // The compressor from the fixture has to go first, so that the one that will refuse to open is
  // registered ahead of it.
  UnregisterComponent(FindNextComponent(nullptr, &wanted));
  // Static, because a lambda without captures has to read it: only such lambdas can be arguments
  // of receiveCall.
  static bool isInUse = false;
  constexpr auto open = [](Word, ComponentInstance) { return isInUse ? OSErr{paramErr} : OSErr{noErr}; };
  constexpr auto describe = [](Word, CodecInfo* info) {
    info->formatFlags = 0x20;
    return OSErr{noErr};
  };
  // There are no operations for compressing, so a frame can come only from the other compressor.
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<open>}, {ImageCodecGetCodecInfoSelector, receiveCall<describe>}};
  RegisterComponent({{'imco', 'fram', 'else', compressesTemporally, 0}, 1, "Hardware", operations, {}});
  addFrameCodec();
  CodecInfo info;
  // Asked while it still opens, so that the refusal comes only after it has been found usable.
  ASSERT_EQ(GetCodecInfo(&info, 'fram', anyCodec), noErr);
  isInUse = true;
  ASSERT_EQ(film.begin(), noErr);
  ASSERT_EQ(film.add(0, 10), noErr);
  ASSERT_EQ(film.complete(), noErr);
  EXPECT_EQ(film.frames.size(), 1u);

  GWorldPtr world = nullptr;
  constexpr Rect bounds{0, 0, 4, 8};
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  const OwnedHandle handle(QRMemNewHandleClear(sizeof(ImageDescription)));
  ICMSequence sequence = nullptr;
  // The same again for a sequence, which has to pass over the unavailable compressor as well.
  ASSERT_EQ(CompressSequenceBegin(&sequence, GetPortPixMap(world), nullptr, nullptr, nullptr, 32, 'fram',
                                  anyCodec, 512, 512, 2, nullptr, frameBecomesPrevious,
                                  reinterpret_cast<ImageDescriptionHandle>(Handle{handle})),
            noErr);
  char data[8];
  std::int32_t size = 0;
  std::uint8_t similarity = 0;
  EXPECT_EQ(CompressSequenceFrame(sequence, GetPortPixMap(world), nullptr, frameBecomesPrevious, data, &size,
                                  &similarity, nullptr),
            noErr);
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
}

// In round n the n-th allocation fails. Whatever the session answers, it must lose no memory, and
// if it exists it must work again afterwards.
TEST_F(Compressing, AnswersWhenMemoryIsShort) {
  for (int n = 1;; ++n) {
    SCOPED_TRACE(n);
    Film tried;
    tried.frames.reserve(10);  // the client's own memory
    tried.tracked.reserve(20);
    const std::ptrdiff_t before = HandlesInUse();
    OSErr error;
    bool happened;
    codec = {};
    codec.held = 1;
    // Made before the failure is armed, and used for all frames, so that only allocations of the
    // session are struck.
    const Owned<VIPixelBufferRef> buffer = coloredBuffer(16, 8, 0);
    {
      const MemoryFailure failure(n);
      error = tried.begin();
      for (int i = 0; i < 3 && error == noErr; ++i) {
        error = ICMCompressionSessionEncodeFrame(tried.session, buffer, i * 10, 10, 3, nullptr, nullptr, 0);
      }
      if (error == noErr) error = tried.complete();
      // Read while the failure is still armed; after this block memory is plentiful again.
      happened = failure.happened();
    }
    if (tried.session) {
      // Brings out whatever the interrupted film left inside, before a new frame shows that the
      // session goes on.
      EXPECT_EQ(tried.complete(), noErr);
      EXPECT_EQ(tried.add(50, 10), noErr);
      EXPECT_EQ(tried.complete(), noErr);
      EXPECT_EQ(tried.decodeTimes().back(), 50);
    }
    tried.session.reset();
    EXPECT_EQ(HandlesInUse(), before);
    // The film needed fewer than n allocations, so all of them have failed once, and this run had
    // no excuse for an error.
    if (!happened) {
      EXPECT_EQ(error, noErr);
      EXPECT_GT(n, 5);
      break;
    }
  }
}
