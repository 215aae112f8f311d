/*
 * Tests that drawing recorded into a picture plays back as the same pixels, at several depths,
 * when scaled, and when its bytes are kept elsewhere. Helpers turn a picture handle into a string
 * and back, so that tests can compare, cut and alter recorded bytes. The first 10 bytes, size and
 * frame, stay in the handle, while the opcodes behind them can pass through a port's procedures
 * into a shared spool. Recording and playing both use the current port, which is the world made
 * last unless a test sets another.
 */
#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

#include "host/testing/memory.h"
#include "tests/host/grevel/scene.h"

namespace {

constexpr Rect frame{0, 0, 120, 160};

// Goes by the size of the handle and not by the size field of the picture, which holds 0xFFFF when
// memory ran out.
std::string bytesOf(PicHandle picture) {
  const auto handle = reinterpret_cast<Handle>(picture);
  return {*handle, static_cast<std::size_t>(GetHandleSize(handle))};
}

PicHandle pictureOf(const std::string& bytes) {
  Handle handle = nullptr;
  PtrToHand(bytes.data(), &handle, static_cast<Size>(bytes.size()));
  return reinterpret_cast<PicHandle>(handle);
}

std::string recorded(const auto& draw) {
  const PicHandle picture = OpenPicture(&frame);
  draw();
  ClosePicture();
  // A copy, because KillPicture frees the handle.
  const std::string bytes = bytesOf(picture);
  KillPicture(picture);
  return bytes;
}

std::string recordedScene() {
  const TestWorld world;
  return recorded(drawScene);
}

// The error is read after KillPicture, so the tests rely on that call leaving it as DrawPicture
// set it.
OSErr play(const std::string& bytes, const Rect& to = frame) {
  const PicHandle picture = pictureOf(bytes);
  DrawPicture(picture, &to);
  KillPicture(picture);
  return GVError();
}

// A picture that lies elsewhere, as in a file that is read and written piece by piece.
std::string spool;
void writeSpool(const void* from, std::int16_t count) { spool.append(static_cast<const char*>(from), count); }
// The play index counts from the start of the picture and the spool begins behind the head, so
// index 10 reads spool byte 0. The index is not moved here; that is up to whoever asks for the
// bytes.
void readSpool(void* to, std::int16_t count) {
  std::memcpy(to, spool.data() + *GetGVPlayIndex() - 10, count);
}

}  // namespace

TEST(Pictures, LookLikeWhatWasRecorded) {
  for (const std::int16_t depth : {1, 4, 8, 16, 32}) {
    SCOPED_TRACE(depth);
    const TestWorld direct(frame, depth);
    drawScene();
    std::string bytes;
    {
      const TestWorld recording(frame, depth);
      const std::string before = recording.pixels();
      bytes = recorded(drawScene);
      EXPECT_EQ(recording.pixels(), before) << "recording drew";
    }
    const TestWorld played(frame, depth);
    // Playing sets pens of its own, and the port must have its former pen back afterwards.
    PenState before, after;
    GetPenState(&before);
    EXPECT_EQ(play(bytes), noErr);
    GetPenState(&after);
    EXPECT_EQ(before, after);
    EXPECT_TRUE(played.pixels() == direct.pixels());
  }
}

TEST(Pictures, PlayedIntoARecordingPortAreTheSame) {
  const std::string bytes = recordedScene();
  const TestWorld world;
  EXPECT_TRUE(recorded([&] { EXPECT_EQ(play(bytes), noErr); }) == bytes);
}

TEST(Pictures, AreMappedOntoTheRectangle) {
  // Drawn at scale 2 and 20 to the right, this must equal scale 1 mapped by DrawPicture. The left
  // edge of the rectangle, 3, becomes 20 + 6 = 26, text of size 12 becomes 24, and the pen of 1 by
  // 2 becomes 2 by 4.
  const auto draw = [](int scale, int left) {
    const auto at = [&](int v) { return static_cast<std::int16_t>(v * scale); };
    const Rect rect{at(2), static_cast<std::int16_t>(left + at(3)), at(12),
                    static_cast<std::int16_t>(left + at(20))};
    CGrafPtr port;
    GetPort(&port);
    const TextSettings settings{0, 0, static_cast<std::int16_t>(12 * scale), 1};
    SetPortText(port, &settings);
    PenState pen{{0, 0}, {at(1), at(2)}, penCopy, solidPattern};
    SetPenState(&pen);
    FrameRect(&rect);
    MoveTo(static_cast<std::int16_t>(left + at(4)), at(25));
    DrawText("Twice", 0, 5);
    MoveTo(static_cast<std::int16_t>(left + at(4)), at(30));
    LineBy(at(20), 0);
  };
  const TestWorld direct;
  draw(2, 20);
  const TestWorld played;
  // Twice the height and width of the frame, 120 by 160, moved 20 to the right.
  constexpr Rect to{0, 20, 240, 340};
  EXPECT_EQ(play(recorded([&] { draw(1, 0); }), to), noErr);
  EXPECT_EQ(played.art(frame), direct.art(frame));
}

TEST(Pictures, PassThroughReplacedProcedures) {
  const std::string whole = recordedScene();
  const TestWorld direct;
  drawScene();

  const TestWorld world;
  GVProcs procedures;
  SetStdCProcs(&procedures);
  procedures.putPic = writeSpool;
  procedures.getPic = readSpool;
  SetPortProcs(world, &procedures);
  spool.clear();
  const std::string head = recorded(drawScene);
  // Only size and frame are left in the handle; all opcodes went to the spool.
  EXPECT_EQ(head.size(), 10u);
  EXPECT_TRUE(spool == whole.substr(10));
  EXPECT_EQ(play(head), noErr);
  EXPECT_TRUE(world.pixels() == direct.pixels());
  SetPortProcs(world, nullptr);
}

// Whoever reads the picture closes the world that it is drawn into.
TEST(Pictures, EndWithTheirPort) {
  spool = recordedScene().substr(10);
  // Head and spool come from two separate recordings, which fit together because equal drawing
  // gives equal bytes.
  const std::string head = recordedScene().substr(0, 10);
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewGWorld(&world, 32, &frame, nullptr, nullptr, 0), noErr);
  GVProcs procedures;
  SetStdCProcs(&procedures);
  procedures.getPic = [](void* to, std::int16_t count) {
    readSpool(to, count);
    constexpr std::int32_t somewhere = 100;
    CGrafPtr port = nullptr;
    GetPort(&port);
    // The bytes are handed over first, so the reader has what it asked for when its port
    // disappears in the middle of DrawPicture.
    if (*GetGVPlayIndex() > somewhere) DisposeGWorld(port);
  };
  SetPortProcs(world, &procedures);
  SetGWorld(world, nullptr);
  play(head);
  EXPECT_FALSE(IsValidPort(world));
}

TEST(Pictures, HaveAHeadThatTellsWhenMemoryRanOut) {
  const std::string whole = recordedScene();
  // The length is passed because the literal begins with a null byte and would otherwise be taken
  // for an empty string.
  EXPECT_EQ(whole.substr(10, 12), std::string("\x00\x11\x02\xFF\x0C\x00\xFF\xFE\x00\x00\x00\x48", 12));
  int failures = 0;
  // Round n asks for the nth allocation to fail, and the loop ends with the first round that needs
  // fewer than n, so each allocation made while recording fails once.
  for (int n = 1;; ++n) {
    const TestWorld world;
    const PicHandle picture = OpenPicture(&frame);
    bool happened;
    {
      // The block ends the failure before ClosePicture and bytesOf, so only the recording is short
      // of memory.
      const MemoryFailure failure(n);
      constexpr Rect area{0, 0, 120, 40};
      for (int i = 0; i < 3; ++i) CopyBits(world.map(), world.map(), &area, &area, copyMode, nullptr);
      for (int i = 0; i < 500; ++i) PaintRect(&area);
      happened = failure.happened();
    }
    ClosePicture();
    const std::string bytes = bytesOf(picture);
    // The cast lets a negative 16-bit value compare equal to 0xFFFF. This mark, a picture cut down
    // to its 10 bytes and memFullErr must come together or not at all.
    const bool full = static_cast<std::uint16_t>((**picture).size) == 0xFFFF;
    EXPECT_EQ(full, bytes.size() == 10);
    EXPECT_EQ(GVError(), full ? memFullErr : noErr);
    failures += full;
    KillPicture(picture);
    if (!happened) break;
  }
  // Guards against a loop in which no round lost its picture.
  EXPECT_GT(failures, 0);
}

TEST(Pictures, EndWhenTheyAreDamaged) {
  const std::string bytes = recordedScene();
  const TestWorld world;
  // Tries each length up to 2000 and then every 97th. All of them lack the end of the picture, so
  // none may pass as whole.
  for (std::size_t size = 10; size < bytes.size(); size += size < 2000 ? 1 : 97) {
    EXPECT_EQ(play(bytes.substr(0, size)), pictureDamagedErr) << size;
  }
  std::mt19937 random(5);
  for (int round = 0; round < 1000; ++round) {
    std::string changed = bytes;
    // Odd rounds change only the first 600 bytes behind the head, where the early opcodes are, and
    // even rounds change bytes anywhere. The head itself stays intact.
    for (int i = 0; i < 4; ++i)
      changed[10 + random() % (round % 2 ? 600 : bytes.size() - 10)] = static_cast<char>(random());
    play(changed);
    CGrafPtr port;
    GetPort(&port);
    // The error is not checked, since a changed picture may still be playable. What counts is that
    // the current port and its pen level are as before.
    ASSERT_EQ(port, static_cast<CGrafPtr>(world));
    EXPECT_EQ(GetPortPenLevel(port), 0);
  }
}

TEST(Pictures, KeepTheirSizeWhenTheFrameIsChanged) {
  const TestWorld world;
  const RecordingParameters fine{{0, 0, 40, 40}, 144 << 16, 144 << 16, extendedPicture, 0, 0};
  const PicHandle picture = OpenCPicture(&fine);
  EXPECT_TRUE(CheckPictureRecording());
  // A second picture cannot be opened during a recording, and the attempt leaves the first one
  // going.
  EXPECT_EQ(OpenPicture(&frame), nullptr);
  constexpr Rect all{0, 0, 40, 40}, half{0, 0, 20, 20};
  PaintRect(&all);
  ClosePicture();
  EXPECT_FALSE(CheckPictureRecording());
  (**picture).frame = half;
  DrawPicture(picture, &half);
  KillPicture(picture);
  // The 40 recorded units, at 144 to the inch, must shrink onto 20 pixels. If the changed frame
  // were taken as the source, 20 would map onto 20 and the square would also fill rows and columns
  // 20 and 21.
  EXPECT_EQ(world.art({19, 18, 22, 22}), "##  \n    \n    \n");
}

// Others write some opcodes by themselves: these must not change.
TEST(Pictures, TextCanBeWrittenInBytes) {
  const std::string bytes(
      "\0\0\0\0\0\0\0\x78\0\xA0"                    // size and frame
      "\0\x07\0\xAE\0\x12\0\x07\0\1\0\1"            // pen size, twice
      "\0\3\0\3\0\4\0\0\0\x0D\0\x0A"                // font 3, face 0, size 10
      "\0\x10\0\x60\0\x60\0\x30\0\x30"              // ratio 96 : 48
      "\0\x28\0\x28\0\7\2Hi\0\0\x28\0\x50\0\7\0\0"  // "Hi" at 7, 40; nothing at 7, 80
      "\0\0\0\xFF",
      66);
  const TestWorld direct;
  // Size 10 with the ratio 96 : 48 comes to 20.
  const TextSettings settings{legendFont, plainFace, 20, 1};
  SetPortText(direct, &settings);
  MoveTo(7, 40);
  DrawText("Hi", 0, 2);
  const TestWorld played;
  EXPECT_EQ(play(bytes), noErr);
  EXPECT_EQ(played.art(frame), direct.art(frame));
}

TEST(Pictures, HoldWideImagesAndWhatScreensShow) {
  constexpr Rect wide{0, 0, 3, 9000}, middle{1, 4090, 2, 4101}, shown{0, 0, 30, 40};
  // Copies into the current port, with the same rectangle on both sides, so the target must be set
  // before the call.
  const auto copy = [](const BitMap* from, const Rect& area) {
    CGrafPtr port;
    GetPort(&port);
    CopyBits(from, *GetPortPixMap(port), &area, &area, copyMode, nullptr);
  };
  const TestWorld source(wide);
  PaintRect(&middle);
  const TestWorld world(wide);
  EXPECT_EQ(play(recorded([&] { copy(source.map(), wide); })), noErr);
  EXPECT_TRUE(world.pixels() == source.pixels());

  const TestWorld small;
  // The screens differ in depth and meet at column 21, and the square from 10 to 30 lies across
  // both. The recording has to join the two parts into one image.
  constexpr ScreenSetup screens[] = {{{0, 0, 30, 21}, 8}, {{0, 21, 30, 60}, 16}};
  ASSERT_EQ(ConfigureScreens(screens, 2), noErr);
  const CGrafPtr window = NewScreenPort(&shown);
  SetPort(window);
  constexpr Rect square{10, 10, 20, 30};
  PaintRect(&square);
  SetPort(small);
  EXPECT_EQ(play(recorded([&] { copy(*GetPortPixMap(window), shown); })), noErr);
  DisposePort(window);
  EXPECT_EQ(small.art({9, 8, 11, 32}), "                        \n  ####################  \n");
}

// The current port, the open picture, the play index and the error are all in use by four threads
// at once, so each must belong to its thread. Recording leaves the world blank, which is why the
// second play gives the expected pixels.
TEST(PicturesThreads, PlayAtOnceEachIntoItsOwnPort) {
  const std::string bytes = recordedScene();
  const TestWorld direct;
  drawScene();
  const std::string expected = direct.pixels();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 5; ++round) {
        const TestWorld world;
        EXPECT_TRUE(recorded([&] { EXPECT_EQ(play(bytes), noErr); }) == bytes);
        EXPECT_EQ(play(bytes), noErr);
        EXPECT_TRUE(world.pixels() == expected);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}
