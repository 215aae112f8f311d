// Whole films through the delivered codec 'kfrm', and back.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <string>
#include <thread>

#include "deliveries.h"
#include "frame_codec.h"
#include "host/semaphore.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "host/text.h"
#include "tests/imagecodec/descriptions.h"
#include "tests/support/host_folder.h"

namespace {

// The size of the pictures unless a test asks for another. The function difference() goes by it
// too, whatever the size of its buffers.
constexpr int width = 48, height = 32;

// A disc that moves over a picture.
Owned<VIPixelBufferRef> pictureOf(int number, int columns = width, int rows = height) {
  Owned<VIPixelBufferRef> buffer = coloredBuffer(columns, rows, 0);
  auto* row = static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(buffer));
  for (int v = 0; v < rows; ++v, row += VIPixelBufferGetBytesPerRow(buffer)) {
    for (int h = 0; h < columns; ++h) {
      // The disc's centre is at column 8 + 2 * number in row 16, so it moves two pixels to the
      // right with each picture.
      const int x = h - 8 - 2 * number, y = v - 16;
      const bool isDisc = x * x + y * y < 36;
      // Alpha comes first, then three colours. They wrap around at 256, for example h = 52 gives
      // 260 - 256 = 4, so wide pictures have hard edges again and again.
      const std::uint8_t pixel[] = {255, static_cast<std::uint8_t>(isDisc ? 250 : h * 5),
                                    static_cast<std::uint8_t>(v * 7), static_cast<std::uint8_t>(h * v)};
      std::memcpy(row + 4 * h, pixel, 4);
    }
  }
  return buffer;
}

// How far two pictures are apart, on average over their colours.
double difference(VIPixelBufferRef one, VIPixelBufferRef other) {
  const auto* row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(one));
  const auto* otherRow = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(other));
  double sum = 0;
  for (int v = 0; v < height; ++v) {
    // Each fourth byte, beginning with the first, is alpha and does not count.
    for (int i = 0; i < 4 * width; ++i) sum += i % 4 == 0 ? 0 : std::abs(row[i] - otherRow[i]);
    row += VIPixelBufferGetBytesPerRow(one);
    otherRow += VIPixelBufferGetBytesPerRow(other);
  }
  // Divided as a double, so a result of 0 means that each colour is the same. A single colour that
  // is 255 off still gives 255 / 4608, about 0.055.
  return sum / (3 * width * height);
}

using Pictures = std::vector<Owned<VIPixelBufferRef>>;
Pictures picturesOf(int count, int columns = width, int rows = height) {
  Pictures pictures;
  for (int i = 0; i < count; ++i) pictures.push_back(pictureOf(i, columns, rows));
  return pictures;
}

// Brings the pictures at intervals of 60 and then completes the session, so that frames held back
// for reordering come out as well. After an error it stops without completing.
OSErr encodeFrames(const Film& film, const Pictures& pictures) {
  TimeValue64 time = 0;
  for (const auto& picture : pictures) {
    const OSErr error =
        ICMCompressionSessionEncodeFrame(film.session, picture, time, 60, 3, nullptr, nullptr, 0);
    if (error != noErr) return error;
    time += 60;
  }
  return ICMCompressionSessionCompleteFrames(film.session, true, 0, 0);
}

// Goes over the film as often as the compressor wants, and counts the passes.
OSErr encodeInPasses(const Film& film, const Pictures& pictures, int* passes) {
  // Goes in and out: the session names the mode of the first pass here, and the work between
  // passes replaces it with that of the next.
  std::uint32_t mode = 0;
  if (!ICMCompressionSessionSupportsMultiPassEncoding(film.session, 0, &mode)) return paramErr;
  *passes = 0;
  for (bool isLast = false; !isLast; ++*passes) {
    // Has to be read before the pass, because the mode is overwritten before the loop looks at its
    // condition.
    isLast = mode & passEmitsFrames;
    OSErr error = ICMCompressionSessionBeginPass(film.session, mode, 0);
    if (error == noErr) error = encodeFrames(film, pictures);
    if (error == noErr) error = ICMCompressionSessionEndPass(film.session);
    // The work between passes is done in pieces until the compressor says that it is done. This
    // also happens after the last pass.
    for (bool isDone = false; error == noErr && !isDone;) {
      error = ICMCompressionSessionProcessBetweenPasses(film.session, 0, &isDone, &mode);
    }
    // Leaves before the count goes up, so only complete passes are counted.
    if (error != noErr) return error;
  }
  return noErr;
}

// A film that keeps a copy of what comes out of its session, so that tests can measure it, look at
// its frame types and decode it again.
struct EncodedFilm : Film {
  struct Data {
    std::string bytes;
    std::uint32_t displayNumber;
    std::uint16_t type;
  };
  std::vector<Data> data;  // in the order in which it is decoded

  EncodedFilm() {
    set('p ok', true);
    // The lambda holds the address of this object, so a film must not be copied or moved after it
    // is made.
    onFrame = [this](ICMCompressionSessionRef, ICMEncodedFrame frame) -> OSErr {
      data.push_back({{reinterpret_cast<const char*>(ICMEncodedFrameGetDataPtr(frame)),
                       ICMEncodedFrameGetDataSize(frame)},
                      ICMEncodedFrameGetDisplayNumber(frame),
                      ICMEncodedFrameGetFrameType(frame)});
      return noErr;
    };
  }
  void encode(int count, int columns = width, int rows = height) {
    // A failed ASSERT only leaves this function. The test that called it goes on.
    ASSERT_EQ(encodeFrames(*this, picturesOf(count, columns, rows)), noErr);
  }
  std::size_t size() const {
    std::size_t all = 0;
    for (const Data& each : data) all += each.bytes.size();
    return all;
  }
  // The frame types are characters, so a film reads as a word such as "IPBPBP", in the order of
  // decoding.
  std::string types() const {
    std::string all;
    for (const Data& each : data) all += static_cast<char>(each.type);
    return all;
  }
  // How far the pictures are from the original ones, at most, on average over a picture.
  double error() const;
};

// Decodes the film into a world of 32 bits and compares what is shown after each frame with the
// picture made anew from its number. Frames are drawn as soon as they are decoded, so the order of
// decoding does no harm: each is compared by its own display number.
double EncodedFilm::error() const {
  ImageDescriptionHandle description = nullptr;
  EXPECT_EQ(ICMCompressionSessionGetImageDescription(session, &description), noErr);
  GWorldPtr world = nullptr;
  const std::int16_t columns = (*description)->width, rows = (*description)->height;
  const Rect bounds{0, 0, rows, columns};
  EXPECT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  ICMSequence sequence = nullptr;
  EXPECT_EQ(DecompressSequenceBegin(&sequence, description, world, nullptr, nullptr, nullptr, 0, nullptr, 0,
                                    512, anyCodec),
            noErr);
  double most = 0;
  for (const Data& each : data) {
    EXPECT_EQ(DecompressSequenceFrameS(sequence, each.bytes.data(),
                                       static_cast<std::int32_t>(each.bytes.size()), 0, nullptr, nullptr),
              noErr);
    const PixMapHandle map = GetPortPixMap(world);
    LockPixels(map);
    const char* const shown = GetPixBaseAddr(map);
    // Display numbers start at 1, the pictures at 0.
    const Owned<VIPixelBufferRef> original =
        pictureOf(static_cast<int>(each.displayNumber) - 1, columns, rows);
    const auto* row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(original));
    double sum = 0;
    for (int v = 0; v < rows; ++v, row += VIPixelBufferGetBytesPerRow(original)) {
      // The world's rows may be longer than their pixels, and not as long as those of the buffer,
      // so each side advances by its own length.
      const auto* const drawn =
          reinterpret_cast<const std::uint8_t*>(shown) + v * KMGetPixMapHandleRowBytes(map);
      for (int i = 0; i < 4 * columns; ++i) sum += i % 4 == 0 ? 0 : std::abs(row[i] - drawn[i]);
    }
    most = std::max(most, sum / (3 * columns * rows));
  }
  // The sequence draws into the world, so it ends first.
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
  return most;
}

}  // namespace

TEST(EncodingFilms, LosesNothingAtTheBestQuality) {
  // Large pictures are coded in strips, of which the last one is smaller.
  constexpr struct { int columns, rows; } sizes[] = {{width, height}, {4096, 70}};
  for (const auto& [columns, rows] : sizes) {
    SCOPED_TRACE(columns);
    EncodedFilm film;
    film.set('qual', std::uint32_t{1024});
    film.set('b ok', true);
    // A key frame at least every six frames, so the seventh has to be one.
    film.set('kyfr', std::int32_t{6});
    ASSERT_EQ(film.begin('kfrm', columns, rows), noErr);
    film.encode(9, columns, rows);
    // In the order of display this is I B P B P P I B P. Frame 6 has only a key frame after it and
    // is coded as P, not as B.
    EXPECT_EQ(film.types(), "IPBPBPIPB");
    std::vector<std::uint32_t> order;
    for (const auto& each : film.data) order.push_back(each.displayNumber);
    // Each B needs the frame shown after it, which therefore comes out earlier: 3 before 2, 5
    // before 4, 9 before 8.
    EXPECT_EQ(order, (std::vector<std::uint32_t>{1, 3, 2, 5, 4, 6, 7, 9, 8}));
    // Exactly 0, as one wrong colour anywhere would make it more.
    EXPECT_EQ(film.error(), 0);
  }
}

// Whoever receives a frame brings the next one.
TEST(EncodingFilms, GrowWhileTheirFramesComeOut) {
  EncodedFilm film;
  film.set('qual', std::uint32_t{1024});
  film.set('b ok', true);
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  const Pictures pictures = picturesOf(9);
  std::size_t next = 0;
  const auto bringNext = [&] {
    if (next == pictures.size()) return OSErr{noErr};
    // Counted up before encoding, because the call can deliver a frame, and that brings the next
    // picture from within. Otherwise the same picture would go in twice.
    const std::size_t number = next++;
    return ICMCompressionSessionEncodeFrame(
        film.session, pictures[number], static_cast<TimeValue64>(number) * 60, 60, 3, nullptr, nullptr, 0);
  };
  // The former handler is copied into the new one before it is replaced, and it still writes into
  // the same film. An error in bringing the next picture goes back to the session as the result of
  // the delivery.
  film.onFrame = [&bringNext, keep = film.onFrame](ICMCompressionSessionRef session, ICMEncodedFrame frame) {
    const OSErr error = keep(session, frame);
    return error != noErr ? error : bringNext();
  };
  while (next < pictures.size()) ASSERT_EQ(bringNext(), noErr);
  // Nine pictures of 60 each end at 540.
  ASSERT_EQ(film.complete(540), noErr);
  EXPECT_EQ(film.data.size(), pictures.size());
  EXPECT_EQ(film.error(), 0);
}

// With a quality that may change it a little, too.
TEST(EncodingFilms, WhatStandsStillTakesNoRoom) {
  // Four references to one and the same buffer, so nothing at all differs between the frames.
  const Pictures pictures(4, pictureOf(0));
  for (const std::uint32_t quality : {256, 512, 768, 1024}) {
    EncodedFilm film;
    film.set('qual', quality);
    ASSERT_EQ(film.begin('kfrm', width, height), noErr);
    ASSERT_EQ(encodeFrames(film, pictures), noErr);
    ASSERT_EQ(film.data.size(), pictures.size());
    // The first frame has to carry the whole picture, so it is left out.
    for (std::size_t i = 1; i < pictures.size(); ++i) EXPECT_LT(film.data[i].bytes.size(), 50u) << quality;
  }
}

TEST(EncodingFilms, KeepsItsRateInThreePasses) {
  EncodedFilm film;
  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  constexpr int count = 20, rate = 12000;
  // The notes of one pass are there for the next, so the storage is handed over before the session
  // begins.
  film.set('imps', storage.get());
  film.set('b ok', true);
  film.set('qual', std::uint32_t{1024});
  film.set('aver', std::int32_t{rate});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  int passes = 0;
  ASSERT_EQ(encodeInPasses(film, picturesOf(count), &passes), noErr);
  EXPECT_EQ(passes, 3);
  EXPECT_EQ(film.data.size(), std::size_t{count});
  // Ten frames make a second, so 20 frames have 12000 * 20 / 10 = 24000 bytes.
  EXPECT_LE(film.size(), std::size_t{rate} * count / 10);
  EXPECT_LT(film.error(), 16);
}

// With so little room the compressor has to leave out frames now and then. It must keep to the
// rate all the same, and the film must not stand still for long.
TEST(EncodingFilms, GoesOnWhenItsRateIsTooLow) {
  EncodedFilm film;
  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  constexpr int count = 23, rate = 1500;  // then the disc is gone, and nothing moves
  film.set('imps', storage.get());
  film.set('aver', std::int32_t{rate});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  int passes = 0;
  ASSERT_EQ(encodeInPasses(film, picturesOf(count), &passes), noErr);
  // 1500 * 23 / 10 = 3450 bytes, which is 150 for a frame on average.
  EXPECT_LE(film.size(), std::size_t{rate} * count / 10);
  // A frame without anything of its own looks like the one before it.
  std::size_t smallest = film.data[0].bytes.size();
  // The smallest size found is taken as that of a frame without content, so the test needs no
  // knowledge of the format.
  for (const auto& each : film.data) smallest = std::min(smallest, each.bytes.size());
  int stands = 0, longest = 0;
  std::string sizes;
  for (const auto& each : film.data) {
    sizes += std::to_string(each.bytes.size()) + ' ';
    // Counts how many such frames follow each other, and starts again at 0 with each larger one.
    stands = each.bytes.size() == smallest ? stands + 1 : 0;
    longest = std::max(longest, stands);
  }
  EXPECT_LE(longest, 3) << sizes;
}

// Whatever pass it is in, the client hears that it has no film, also when it was the client who wanted no
// more.
TEST(EncodingFilms, EndInAnyPass) {
  constexpr OSErr cancelled = -128;
  const Pictures pictures = picturesOf(3);
  Owned<ICMMultiPassStorageRef> storage;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, storage.out()), noErr);
  std::ptrdiff_t handles = 0;
  int passes = 0;
  // Encodes the film once, with one allocation failing or with a client that cancels when it has
  // received lastFrame frames. A lastFrame of 0 lets all of them through. The film is gone when
  // this returns, so the callers can count handles right away.
  const auto compress = [&](int allocation, std::size_t lastFrame, bool* happened) {
    Film film;
    // Reserved before the failure is set up, so that the growth of this list is not among the
    // allocations that can fail.
    film.frames.reserve(10);  // the client's own memory
    film.onFrame = [&](ICMCompressionSessionRef, ICMEncodedFrame) -> OSErr {
      return film.frames.size() == lastFrame ? cancelled : OSErr{noErr};
    };
    film.set('imps', storage.get());
    film.set('p ok', true);
    film.set('b ok', true);
    film.set('aver', std::int32_t{12000});
    OSErr error;
    {
      // Lives only in this block, so neither the checks below nor the end of the film run into the
      // failure. Whether it happened has to be asked before the block ends.
      const MemoryFailure failure(allocation);
      error = film.begin('kfrm', width, height);
      if (error == noErr) error = encodeInPasses(film, pictures, &passes);
      *happened = failure.happened();
    }
    // Success has to mean that all frames have arrived. A lost frame without an error would be the
    // worst outcome.
    EXPECT_TRUE(error != noErr || film.frames.size() == pictures.size());
    return error;
  };
  bool happened = true;
  // More allocations than a run will ever make, so none of them fails.
  constexpr int never = 1 << 30;
  ASSERT_EQ(compress(never, 0, &happened), noErr);  // what stays from then on
  // The first run may leave things behind that are made once and kept. Counting after it makes
  // them part of the baseline.
  handles = HandlesInUse();
  for (std::size_t frame = 1; frame <= pictures.size(); ++frame) {
    // The client's own error code has to come back unchanged, whichever frame it was given for.
    EXPECT_EQ(compress(never, frame, &happened), cancelled);
    EXPECT_EQ(HandlesInUse(), handles);
  }
  int n = 0;
  // Lets the first allocation fail, then the second and so on, until a run makes fewer than n of
  // them and nothing fails any more.
  for (happened = true; happened;) {
    SCOPED_TRACE(++n);
    // The result is not looked at, since the codec may get by without a certain piece of memory.
    // The lambda checks that success is real.
    compress(n, 0, &happened);
    ASSERT_EQ(HandlesInUse(), handles);
  }
  // Shows that the loop did not stop after a few rounds, which would have tested next to nothing.
  EXPECT_GT(n, 100);
}

TEST(EncodingFilms, HeedsHardLimits) {
  EncodedFilm film;
  // 6000 bytes in any half second, which is five frames.
  const ICMDataRateLimit limit{6000, 0.5F};
  film.set('hard', limit);
  film.set('qual', std::uint32_t{1024});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(20);
  // Looks at every run of five frames, 16 of them for 20 frames. Adding 5 on the left avoids
  // subtracting it from an unsigned size, which would wrap around for a short film.
  for (std::size_t first = 0; first + 5 <= film.data.size(); ++first) {
    std::size_t sum = 0;
    for (std::size_t i = first; i < first + 5; ++i) sum += film.data[i].bytes.size();
    EXPECT_LE(sum, 6000u) << first;
  }
  // The limit holds even at the best quality, at the cost of the picture, so the tolerance is
  // wide.
  EXPECT_LT(film.error(), 40);
}

// What comes from a file may be anything.
TEST(EncodingFilms, RefuseDamagedFrames) {
  EncodedFilm film;
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  // One key frame and one that builds on it.
  film.encode(2);
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), noErr);
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, height, width};
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  ICMSequence sequence = nullptr;
  ASSERT_EQ(DecompressSequenceBegin(&sequence, description, world, nullptr, nullptr, nullptr, 0, nullptr, 0,
                                    512, anyCodec),
            noErr);
  const auto draw = [&](const std::string& bytes) {
    return DecompressSequenceFrameS(sequence, bytes.data(), static_cast<std::int32_t>(bytes.size()), 0,
                                    nullptr, nullptr);
  };
  const std::string &key = film.data[0].bytes, &difference = film.data[1].bytes;
  // Has to come before the key frame is drawn for the first time, since afterwards there would be
  // a frame to build on.
  EXPECT_EQ(draw(difference), damagedFrame) << "without the frame before";
  EXPECT_EQ(draw(key.substr(0, 19)), damagedFrame);
  // A frame that lacks just its last byte is refused, too.
  EXPECT_EQ(draw(key.substr(0, key.size() - 1)), damagedFrame);
  for (const std::size_t at : {0, 5, 7, 9, 13}) {
    // A new copy each time, so that exactly one byte is wrong.
    std::string damaged = key;
    damaged[at] = '\x7F';
    EXPECT_EQ(draw(damaged), damagedFrame) << at;
  }
  // After all these refusals the sequence still works, and both frames can be drawn in their
  // order.
  EXPECT_EQ(draw(key), noErr);
  EXPECT_EQ(draw(difference), noErr);

  // What is drawn into the client's own pixels is seen at once, so it cannot wait there.
  const ICMFrameTimeRecord later{
      .value = 7, .scale = 1, .recordSize = sizeof later, .flags = frameIsShownByHand};
  EXPECT_EQ(DecompressSequenceFrameWhen(sequence, key.data(), static_cast<std::int32_t>(key.size()), 0,
                                        nullptr, nullptr, &later),
            frameNotScheduled);
  CDSequenceEnd(sequence);
  DisposeGWorld(world);
}

// Descriptions that came with a sample say nothing about its size.
TEST(EncodingFilms, FramesSayThemselvesHowLongTheyAre) {
  EncodedFilm film;
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(1);
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), noErr);
  (*description)->dataSize = 0;
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, height, width};
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  // The image is drawn into the map of this world, so the world is made the current one first.
  SetGWorld(world, nullptr);
  const PixMapHandle map = GetPortPixMap(world);
  EXPECT_EQ(DecompressImage(film.data[0].bytes.data(), description, map, &bounds, &bounds, copyMode, nullptr),
            noErr);
  const Owned<VIPixelBufferRef> original = pictureOf(0);
  const auto* const pixels = static_cast<const char*>(VIPixelBufferGetBaseAddress(original));
  // The first colour of pixel 20 in the top row. The disc does not reach it, so it is 20 * 5 =
  // 100, and the codec's usual quality may change it by up to 8.
  EXPECT_NEAR(GetPixBaseAddr(map)[4 * 20 + 1], pixels[4 * 20 + 1], 8);
  // The world must not be the current one any more when it is disposed of.
  SetGWorld(nullptr, nullptr);
  DisposeGWorld(world);
}

TEST(EncodingFilms, ComeOutWhenTheirTimeComes) {
  // Stands before everything that asks for the time. Time passes only when the test advances it,
  // so no frame can come out early.
  StoppedClock clock;
  EncodedFilm film;
  film.set('qual', std::uint32_t{1024});
  film.set('b ok', true);
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(6);
  ASSERT_EQ(film.types(), "IPBPBP");
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), noErr);

  // The semaphore and the deliveries are declared before the session, so they are still there when
  // it ends and makes its last calls.
  Semaphore shown;
  Deliveries deliveries;
  deliveries.onDelivery = [&](const Delivery& delivery) {
    // The other calls, such as those that release the source data, must not wake the test.
    if (delivery.flags & trackingEmitsFrame) shown.signal();
  };
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  Owned<ICMDecompressionSessionRef> session;
  ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, description, nullptr, nullptr, &record, session.out()),
            noErr);
  const TimeBase base = NewTimeBase();
  SetTimeBaseRate(base, 0x10000);
  for (const EncodedFilm::Data& each : film.data) {
    // Frame n is due at 60 * n / 600 seconds, a tenth of a second after the one before it.
    // Decoding goes in another order than showing, so the time follows the display number.
    const ICMFrameTimeRecord time{.value = 60 * wide{each.displayNumber},
                                  .scale = 600,
                                  .base = base,
                                  .duration = 60,
                                  .rate = 0x10000,
                                  .recordSize = sizeof time};
    ASSERT_EQ(ICMDecompressionSessionDecodeFrame(session, each.bytes.data(), each.bytes.size(), nullptr,
                                                 &time, frameNumber(each.displayNumber)),
              noErr);
  }
  // Nobody needs their data any more.
  ASSERT_EQ(deliveries.all.size(), 6u);
  // The clock has not moved, so nothing has been shown. The data has been released already, though
  // the frames are still waiting.
  for (const Delivery& each : deliveries.all) EXPECT_EQ(each.flags, trackingReleaseSource);
  const auto last = [&]() -> const Delivery& { return deliveries.all.back(); };
  // Stops after the fifth frame, so the sixth is still waiting for the flush below.
  for (int number = 1; number < 6; ++number) {
    clock.advance(0.1);
    // The signal is given after the delivery has been added to the list, so the last entry is the
    // frame that has just come out.
    shown.wait();
    EXPECT_EQ(last().flags, trackingLastCall | trackingEmitsFrame | trackingFrameDecoded);
    EXPECT_EQ(last().refCon, static_cast<std::uintptr_t>(number));
    EXPECT_EQ(last().time, 60 * number);
    // At this quality even the frames that were coded out of order have to match their pictures
    // exactly.
    EXPECT_EQ(difference(last().buffer, pictureOf(number - 1)), 0);
  }

  // The last one is dropped, and one whose time never comes.
  constexpr std::uint32_t dropped = trackingLastCall | trackingFrameDropped;
  EXPECT_EQ(ICMDecompressionSessionFlush(session), noErr);
  // The mask covers three flags, of which the two for dropping must be set and the one for
  // emitting must not. Any other flags are left open.
  EXPECT_EQ(last().flags & (dropped | trackingEmitsFrame), dropped);
  EXPECT_EQ(last().refCon, 6u);
  // A key frame, as it can be decoded after a flush without any other.
  const std::string& key = film.data[0].bytes;
  const ICMFrameTimeRecord later{
      .value = 6000, .scale = 600, .base = base, .rate = 0x10000, .recordSize = sizeof later};
  ASSERT_EQ(
      ICMDecompressionSessionDecodeFrame(session, key.data(), key.size(), nullptr, &later, frameNumber(7)),
      noErr);
  // The time base goes while the session lives on. The frame that was waiting for it is due at
  // 6000 / 600 = 10 seconds and would never come, so it is dropped at once.
  DisposeTimeBase(base);
  EXPECT_EQ(last().flags & (dropped | trackingEmitsFrame), dropped);
  EXPECT_EQ(last().refCon, 7u);
}

TEST(EncodingFilms, BecomeMoviesThatPlayTheSame) {
  ASSERT_EQ(EnterMovies(), noErr);
  constexpr int count = 10, rate = 15000;
  const std::string path = (scratchFolder() / "film.mov").string();
  EncodedFilm film;
  Owned<ICMMultiPassStorageRef> notes;
  ASSERT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, nullptr, nullptr, 0, notes.out()), noErr);
  film.set('imps', notes.get());
  film.set('b ok', true);
  film.set('qual', std::uint32_t{1024});
  film.set('aver', std::int32_t{rate});
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  {
    OwnedHandle place;
    OSType type = 0;
    ASSERT_EQ(KMNewDataReferenceFromFullPath(path.data(), static_cast<std::uint32_t>(path.size()),
                                             posixPathStyle, 0, place.out(), &type),
              noErr);
    ComponentInstance storage = nullptr;
    Movie movie = nullptr;
    ASSERT_EQ(CreateMovieStorage(place, type, 'test', 0, createMovieFileDontCreateResFile, &storage, &movie),
              noErr);
    // Track sizes are fixed-point numbers with 16 bits behind the point.
    const Track track = NewMovieTrack(movie, width << 16, height << 16, 0);
    const Media media = NewTrackMedia(track, 'vide', 600, nullptr, 0);
    const auto keep = film.onFrame;
    // Frames go into the media first and are then kept for the checks. Media and the former
    // handler are captured by reference and end with this block, so nothing may be encoded after
    // it.
    film.onFrame = [&](ICMCompressionSessionRef session, ICMEncodedFrame frame) -> OSErr {
      const OSErr error = AddMediaSampleFromEncodedFrame(media, frame, nullptr);
      return error == noErr ? keep(session, frame) : error;
    };
    // Samples can be added only between the beginning and the end of the edits, so all passes run
    // in between.
    ASSERT_EQ(BeginMediaEdits(media), noErr);
    int passes = 0;
    ASSERT_EQ(encodeInPasses(film, picturesOf(count), &passes), noErr);
    EXPECT_EQ(passes, 3);
    ASSERT_EQ(EndMediaEdits(media), noErr);
    EXPECT_EQ(GetMediaDisplayDuration(media), 60 * count);
    // Starts at the display time of the first frame instead of at 0, since reordered frames can
    // shift it.
    ASSERT_EQ(InsertMediaIntoTrack(track, 0, static_cast<TimeValue>(GetMediaDisplayStartTime(media)),
                                   60 * count, 0x10000),
              noErr);
    // The movie is written and its storage closed before the file is opened again below.
    ASSERT_EQ(AddMovieToStorage(movie, storage), noErr);
    ASSERT_EQ(CloseMovieStorage(storage), noErr);
    DisposeMovie(movie);
  }
  // Without a B frame the film would not test that the movie keeps the order of display.
  EXPECT_NE(film.types().find('B'), std::string::npos);
  EXPECT_LE(film.size(), std::size_t{rate} * count / 10);

  Owned<KMVisualContext> context;
  ASSERT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context.out()), noErr);
  // The properties take the address of a value, so each value stands in a variable that lives
  // until the movie has been made.
  KMVisualContext shownIn = context;
  const Owned<MRStringRef> name(MRStringCreateWithCString(nullptr, path.c_str(), encodingUTF8));
  MRStringRef file = name;
  bool isActive = true;
  KMNewMovieProperty properties[] = {{'dloc', 'mrnp', sizeof file, &file, 0},
                                     {'mprp', 'actv', sizeof isActive, &isActive, 0},
                                     {'ctxt', 'visu', sizeof shownIn, &shownIn, 0}};
  Movie movie = nullptr;
  ASSERT_EQ(NewMovieFromProperties(3, properties, 0, nullptr, &movie), noErr);
  constexpr OSType pictures = 'eyes';
  TimeValue time = 0, duration = 0;
  for (int number = 0; number < count; ++number) {
    // Only the first search may find a sample that begins exactly at the given time. Later ones
    // would otherwise find the current frame again and never get on.
    const std::int16_t flags = nextTimeMediaSample | (number == 0 ? nextTimeEdgeOK : 0);
    GetMovieNextInterestingTime(movie, flags, 1, &pictures, time, 0x10000, &time, &duration);
    EXPECT_EQ(time, 60 * number);
    EXPECT_EQ(duration, 60);
    SetMovieTimeValue(movie, time);
    // Gives the movie time to draw the frame for the time just set, so that the context has an
    // image to hand out.
    MoviesTask(movie, 0);
    Owned<VIPixelBufferRef> image;
    ASSERT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
    ASSERT_NE(image.get(), nullptr) << number;
    // The rate leaves no room for exact pictures. The tolerance still tells the frames from wholly
    // different ones.
    EXPECT_LT(difference(image, pictureOf(number)), 16) << number;
    KMVisualContextTask(context);
  }
  DisposeMovie(movie);
}

// Two frames that older versions of the codec have written: red beside blue, then with a green pixel.
TEST(EncodingFilms, OlderOnesStayReadable) {
  // The lengths are given because the data contains zeros, at which a string made from a plain
  // literal would end.
  const std::string keyFrame(
      "kFRM\0\1\0I\0\4\0\3\0\0\0\0\0\0\0\x14"
      "\xFF\xFF\0\6\1\0\0\xFF\0\x0C\1\0\0\xFF\0\x0C\1\0\0\xFF",
      40);
  const std::string change("kFRM\0\1\0P\0\4\0\3\0\0\0\0\0\0\0\4\0\x14\1\xFF", 24);
  const std::string keyFrame2(
      "kFRM\0\2\0I\0\4\0\3\0\0\0\0\0\0\0\x15"
      "\x00\xFF\xFF\x7F\xF8\x1E\x01\x0E\x12\x5D\xBC\x5A\xB3\x36\xDC\xBB\xF3\x9E\x3F\xA6\x74",
      41);
  const std::string change2(
      "kFRM\0\2\0P\0\4\0\3\0\0\0\0\0\0\0\x0A"
      "\x00\x08\xC1\xD0\x17\x83\xC0\0\0\0",
      30);
  const TestDescription description('kfrm', 4, 3, 32);
  Deliveries deliveries;
  const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
  Owned<ICMDecompressionSessionRef> session;
  ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, description, nullptr, nullptr, &record, session.out()),
            noErr);
  const auto decode = [&](const std::string& frame) {
    // Without a time record nothing waits, so each frame is already in the deliveries when the
    // call returns.
    return ICMDecompressionSessionDecodeFrame(session, frame.data(), frame.size(), nullptr, nullptr, nullptr);
  };
  // Looks into the buffer of the latest delivery, which the list keeps alive. Pixels lie in memory
  // with their highest byte first, whatever the machine's own order.
  const auto pixelAt = [&](int x, int y) -> std::uint32_t {
    const VIPixelBufferRef buffer = deliveries.all.back().buffer;
    const char* const row = static_cast<const char*>(VIPixelBufferGetBaseAddress(buffer)) +
                            static_cast<std::size_t>(y) * VIPixelBufferGetBytesPerRow(buffer);
    return reinterpret_cast<const Big<std::uint32_t>*>(row)[x];
  };
  // The order matters, since each change is drawn over the key frame before it. The second key
  // frame also has to take the green pixel away again.
  for (const std::string* const frame : {&keyFrame, &change, &keyFrame2, &change2}) {
    ASSERT_EQ(decode(*frame), noErr);
    ASSERT_NE(deliveries.all.back().buffer, nullptr);
    EXPECT_EQ(pixelAt(0, 0), 0xFFFF0000);
    // Only the two changes turn this pixel green. The corners checked before and after it stay red
    // and blue.
    EXPECT_EQ(pixelAt(1, 1), frame == &change || frame == &change2 ? 0xFF00FF00 : 0xFFFF0000);
    EXPECT_EQ(pixelAt(3, 2), 0xFF0000FF);
  }
  std::string damaged = keyFrame;
  damaged.back() = 0;  // there is no count behind it
  EXPECT_NE(decode(damaged), noErr);
}

// Ends a session while some frames have been shown, some are due and others still wait. Whatever
// becomes of a frame, it must get exactly one last call.
TEST(EncodingFilmsThreads, SessionsEndWhileTheirFramesComeToTheirTime) {
  EncodedFilm film;
  film.set('b ok', true);
  ASSERT_EQ(film.begin('kfrm', width, height), noErr);
  film.encode(9);
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(ICMCompressionSessionGetImageDescription(film.session, &description), noErr);
  const TimeBase base = NewTimeBase();
  SetTimeBaseRate(base, 0x10000);
  for (int i = 0; i < 20; ++i) {
    // Declared before the session, whose callbacks write into it.
    Deliveries deliveries;
    const ICMDecompressionTrackingCallbackRecord record = deliveries.record();
    Owned<ICMDecompressionSessionRef> session;
    ASSERT_EQ(ICMDecompressionSessionCreate(nullptr, description, nullptr, nullptr, &record, session.out()),
              noErr);
    TimeRecord now{};
    // Taken anew in each round, so the frames lie just ahead of the present however long the round
    // before took.
    GetTimeBaseTime(base, 10000, &now);
    for (const EncodedFilm::Data& each : film.data) {
      // Real time passes here. The nine frames are due 5 to 45 ten-thousandths of a second from
      // now, so the end of the session falls among them.
      const ICMFrameTimeRecord time{.value = now.value + 5 * wide{each.displayNumber},
                                    .scale = 10000,
                                    .base = base,
                                    .rate = 0x10000,
                                    .recordSize = sizeof time};
      ASSERT_EQ(ICMDecompressionSessionDecodeFrame(session, each.bytes.data(), each.bytes.size(), nullptr,
                                                   &time, frameNumber(each.displayNumber)),
                noErr);
    }
    // The session is gone after this, so the list no longer grows and can be read without its
    // lock.
    session.reset();
    std::map<std::uintptr_t, int> ends;
    for (const Delivery& each : deliveries.all) {
      // Frames that were dropped at the end are no errors either.
      EXPECT_EQ(each.result, noErr);
      if (each.flags & trackingLastCall) ++ends[each.refCon];
    }
    // Together with the counts below: none of the nine frames is forgotten, and none is ended
    // twice.
    EXPECT_EQ(ends.size(), 9u);
    for (const auto& [frame, count] : ends) EXPECT_EQ(count, 1) << frame;
  }
  DisposeTimeBase(base);
}

TEST(EncodingFilmsThreads, HaveASessionEach) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // Captures nothing, so each thread has its own film and session and shares only what the
    // library and the codec share inside.
    threads.emplace_back([] {
      EncodedFilm film;
      film.set('qual', std::uint32_t{1024});
      film.set('b ok', true);
      // Leaves only this thread's function when it fails. The other threads go on.
      ASSERT_EQ(film.begin('kfrm', width, height), noErr);
      film.encode(9);
      EXPECT_EQ(film.error(), 0);
    });
  }
  // A thread object that is destroyed before it is joined ends the whole program.
  for (std::thread& thread : threads) thread.join();
}
