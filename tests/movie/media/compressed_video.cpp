// Video whose frames a codec decompresses.
#include "host/clock.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/image_transcoder.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

// The first byte of a frame chooses the next colour, or with 'k' the first one: frames build on each other. A
// '-' stands for a frame without any bytes.
const RGBColor colors[] = {red, green, blue, black};
// current is an index into colors and holds what the last frame left behind. The two counts run on
// until a test sets them back to 0.
int current = 0, decompressed = 0, painted = 0;
StoppedClock* slowness = nullptr;  // each frame takes a while on this clock
constexpr double secondsForAFrame = 0.03;

OSErr prepare(Word, CodecDecompressParams* parameters) {
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}
// Counts each frame it is given, but paints only those meant to be seen. After "kdd" current has
// gone through 0, 1 and 2; a frame that only leads on changes it and returns before the painting.
// The gap between the two counts is the work that nobody sees.
OSErr draw(Word, CodecDecompressParams* parameters) {
  ++decompressed;
  if (slowness) slowness->advance(secondsForAFrame);
  // The caller has to mark a frame as a difference exactly when it is not a key frame.
  EXPECT_EQ((parameters->frameFlags & frameIsDifference) != 0, *parameters->data != 'k');
  current = *parameters->data == 'k' ? 0 : (current + 1) % 4;
  if (parameters->frameFlags & frameOnlyLeadsOn) return noErr;
  ++painted;
  RGBForeColor(&colors[current]);
  PaintRect(&parameters->destinationRect);
  return noErr;
}
// It cannot tell how long a frame is that has no bytes.
OSErr getSize(Word, ImageDescriptionHandle, const char*, std::int32_t dataSize, const ICMDataProcRecord*,
              std::int32_t*) {
  // This error must not stop the film, which the test with empty frames checks.
  return dataSize > 0 ? noErr : paramErr;
}
// A new codec has none of the frames that others build on.
OSErr openCodec(Word, ComponentInstance) {
  // At 3 a 'd' without its key frame comes out red, as (3 + 1) % 4 is 0, and a test that expects
  // green or blue notices.
  current = 3;
  return noErr;
}
constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<openCodec>},
                                             {ImageCodecPreDecompressSelector, receiveCall<prepare>},
                                             {ImageCodecGetCompressedImageSizeSelector, receiveCall<getSize>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};

// Adds one sample and plays it at the end of the track. time receives where the sample begins in
// the media, so that the edit shows exactly this frame. All but 'k' are marked as not sync, the
// empty ones too, which leaves 'k' as the place where decompressing can start.
void addFrame(const MemoryTrack& track, char data, TimeValue duration = 100, std::int32_t statedSize = 0,
              OSType codec = 'next') {
  const DescribedImage description(4, 4, codec, 24);
  // This is only a statement in the description and need not agree with the one byte, or none,
  // that is added.
  reinterpret_cast<ImageDescription*>(*Handle{description})->dataSize = statedSize;
  TimeValue64 time = 0;
  BeginMediaEdits(track.media);
  ASSERT_EQ(AddMediaSample2(track.media, &data, data == '-' ? 0 : 1, duration, 0, description, 1,
                            data == 'k' ? 0u : std::uint32_t{sampleIsNotSync}, &time),
            noErr);
  EndMediaEdits(track.media);
  ASSERT_EQ(InsertMediaIntoTrack(track, -1, static_cast<TimeValue>(time), duration, 0x10000), noErr);
}

}  // namespace

TEST(CompressedVideo, ShowsFramesThatBuildOnOthers) {
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  // At 100 units each these frames are red, green, blue, black, red and green.
  for (const char frame : {'k', 'd', 'd', 'd', 'k', 'd'}) addFrame(track, frame);
  const struct {
    TimeValue time;
    const char* shown;
    int needed, seen;  // frames
  } steps[] = {{250, "b\n", 3, 1},
               {350, "k\n", 1, 1},
               {150, "g\n", 2, 2},  // the one before comes next
               {550, "g\n", 2, 1},
               {450, "r\n", 1, 1}};
  // The frame at 250 needs the key frame and the one after it first, 3 in all with 1 seen. 350
  // follows directly and needs 1. Going back to 150 begins at the key frame again, and 550 begins
  // at the second key frame, so it needs 2 and not 6.
  for (const auto& [time, shown, needed, seen] : steps) {
    decompressed = painted = 0;
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 1, 1), shown) << time;
    EXPECT_EQ(decompressed, needed) << time;
    EXPECT_EQ(painted, seen) << time;
  }
}

TEST(CompressedVideo, GoesOnWhereEachFrameStatesItsSize) {
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  // The stated sizes 10, 11 and 12 give each frame a description of its own. If the codec were
  // opened anew for the second, its 'd' would start from 3 and come out red instead of green.
  for (int i = 0; i < 3; ++i) addFrame(track, i == 0 ? 'k' : 'd', 100, 10 + i);
  for (const char* const shown : {"r\n", "g\n", "b\n"}) {
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 1, 1), shown);
    SetMovieTimeValue(movie, GetMovieTime(movie, nullptr) + 100);
  }
}

// The film is open while the user installs what it needs.
TEST(CompressedVideo, IsSeenAsSoonAsThereIsATranscoder) {
  // constexpr lets it be a template argument of receiveCall. HandToHand puts a copy into from, so
  // the codec is changed in the copy and the film's own description keeps 'last'.
  constexpr auto begin = [](Word, Handle from, ImageDescriptionHandle* to, Word, Word) {
    const OSErr error = HandToHand(&from);
    *to = reinterpret_cast<ImageDescriptionHandle>(from);
    (**to)->codec = 'next';
    return error;
  };
  // Hands back the very bytes it was given, so there is no new memory for anyone to free.
  constexpr auto convert = [](Word, void* data, std::int32_t size, void** newData, std::int32_t* newSize) {
    *newData = data;
    *newSize = size;
    return OSErr{noErr};
  };
  static constexpr ComponentOperation transcoder[] = {
      {ImageTranscoderBeginSequenceSelector, receiveCall<begin>},
      {ImageTranscoderConvertSelector, receiveCall<convert>}};
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  // No codec is registered here for 'last', so the film opens but cannot be shown yet.
  addFrame(track, 'k', 100, 0, 'last');
  MoviesTask(movie, 0);
  EXPECT_EQ(GetMovieStatus(movie, nullptr), noCodec);
  RegisterComponent({{'imtc', 'last', 'next', 0, 0}, 1, "To Next Colour", transcoder, {}});
  // Registering the transcoder is enough to change the status; the test neither reopens the movie
  // nor touches its media.
  EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
  // The movie's time has not moved, so the picture has to be asked for.
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 1, 1), "r\n");
}

TEST(CompressedVideo, KeepsThePictureThroughEmptyFrames) {
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  for (const char frame : {'-', 'k', 'd', '-', '-', 'd'}) addFrame(track, frame);
  EXPECT_EQ(GetMovieStatus(movie, nullptr), noErr);
  // Before the first picture the screen stays blank. The 'd' at 550 builds on the green across two
  // empty frames. Going back from there to 350 has to bring green again, not keep the blue that is
  // on the screen.
  const struct {
    TimeValue time;
    const char* shown;
  } steps[] = {{50, ".\n"}, {250, "g\n"}, {350, "g\n"}, {450, "g\n"}, {550, "b\n"}, {350, "g\n"}};
  for (const auto& [time, shown] : steps) {
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 1, 1), shown) << time;
  }
}

TEST(CompressedVideo, IsNotDecompressedForAHiddenWindow) {
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  for (const char frame : {'k', 'd', 'd'}) addFrame(track, frame);
  MoviesTask(movie, 0);
  const RgnHandle visible = NewRgn(), nothing = NewRgn();
  GetPortVisRgn(movie.port, visible);
  // With an empty visible region nothing that is drawn could be seen, so the frames up to 250 may
  // wait.
  SetPortVisRgn(movie.port, nothing);
  decompressed = 0;
  SetMovieTimeValue(movie, 250);
  MoviesTask(movie, 0);
  EXPECT_EQ(decompressed, 0);
  SetPortVisRgn(movie.port, visible);
  // The frames left out are made up for now: the third colour can only come from both frames
  // before it.
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 1, 1), "b\n");
  DisposeRgn(visible);
  DisposeRgn(nothing);
}

namespace {

// A film of one key frame and many others, on a machine that needs longer for each than it is shown.
class SlowVideo : public testing::Test {
 protected:
  static constexpr TimeValue frameDuration = 12;  // 20 ms
  // 200 frames of 20 ms are 4 seconds of film, but at 30 ms each they are 6 seconds of work.
  static constexpr int frameCount = 200;

  // The first picture costs no time, because the clock is tied to the codec only afterwards. The
  // count then starts at 0 with frame 0 already on the screen. Frame n has the colour n % 4.
  SlowVideo() {
    RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
    for (int i = 0; i < frameCount; ++i) addFrame(track, i == 0 ? 'k' : 'd', frameDuration);
    MoviesTask(movie, 0);
    decompressed = 0;
    slowness = &clock;
  }
  // The clock goes with the test, so the codec must let go of it first.
  ~SlowVideo() override { slowness = nullptr; }

  // Whatever the window wants to have drawn meanwhile.
  void expectNextPicture(const char* before, const char* next) {
    // Gives turns until the picture changes, with an update asked for in the sixth and an end
    // after 200. The first change must already be the right picture. More than 10 turns are
    // demanded because a picture that came at once would prove nothing about the time in between.
    int turns = 0;
    for (; screen(movie.port, 1, 1) == before && turns < frameCount; ++turns) {
      if (turns == 5) UpdateMovie(movie);
      TaskMovie(movie, movieTaskGoesOnLater, nullptr);
      clock.advance(0.001);
    }
    EXPECT_EQ(screen(movie.port, 1, 1), next);
    EXPECT_GT(turns, 10);
  }

  const PictureMovie movie;
  // Made from the movie, so it has to stay behind it in the order of members.
  const MemoryTrack track{movie, 'vide', {0, 0, 1, 1}};
  StoppedClock clock;
};

}  // namespace

TEST_F(SlowVideo, TakesSeveralTurnsWhereTheCallerComesAgain) {
  // Frame 42 is blue, as 42 % 4 is 2, and needs 42 more frames after the one on the screen.
  SetMovieTimeValue(movie, 42 * frameDuration);
  painted = 0;
  for (int turns = 0; decompressed < 42 && turns < 42; ++turns) {
    EXPECT_EQ(screen(movie.port, 1, 1), "r\n");
    const int before = decompressed;
    TaskMovie(movie, movieTaskGoesOnLater, nullptr);
    // Two frames hold the caller up for 60 ms at most.
    EXPECT_LE(decompressed - before, 2);
    clock.advance(0.001);
  }
  EXPECT_EQ(screen(movie.port, 1, 1), "b\n");
  EXPECT_EQ(painted, 1) << "nobody sees those on the way";
  // Frame 21 is green, as 21 % 4 is 1. Without the flag that lets work go on later, the 22 frames
  // from the key frame on are done in this one call.
  SetMovieTimeValue(movie, 21 * frameDuration);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 1, 1), "g\n") << "who may read the picture now gets it now";
}

// Clips of other kinds lie in tracks of their own.
TEST_F(SlowVideo, LeavesTheClipBeforeInSightUntilItsFirstPicture) {
  constexpr TimeValue start = frameCount * frameDuration;
  const MemoryTrack next(movie, 'vide', {0, 0, 1, 1});
  for (int i = 0; i < frameCount; ++i) addFrame(next, i == 0 ? 'k' : 'd', frameDuration);
  // Moves the second clip to 200 * 12 = 2400, directly behind the first.
  InsertEmptyTrackSegment(next, 0, start);
  SetMovieTimeValue(movie, start + 42 * frameDuration);
  expectNextPicture("r\n", "b\n");

  // Lies in front of both clips for their whole time, but its only colour is transparent. The clip
  // below has to stay in sight through it.
  const MemoryTrack layer(movie, 'vide', {0, 0, 1, 1}, -1);
  layer.add(std::vector{green}, 2 * start);
  MediaSetGraphicsMode(GetMediaHandler(layer.media), transparentMode, &green);
  SetMovieTimeValue(movie, 0);
  MoviesTask(movie, 0);
  // Frame 22 of the second clip is blue, as 22 % 4 is 2, while the red comes from frame 0 of the
  // first.
  SetMovieTimeValue(movie, start + 22 * frameDuration);
  expectNextPicture("r\n", "b\n");
}

TEST_F(SlowVideo, NeverShowsWhatLayBehindAnotherClip) {
  const MemoryTrack front(movie, 'vide', {0, 0, 1, 1}, -1);
  front.add(std::vector{green}, 10 * frameDuration);
  // The green clip is in front from 120 to 240, so frame 15 of the slow video is hidden and frame
  // 60 is not.
  InsertEmptyTrackSegment(front, 0, 10 * frameDuration);
  SetMovieTimeValue(movie, 15 * frameDuration);
  MoviesTask(movie, 0);
  SetMovieTimeValue(movie, 60 * frameDuration);
  // Frame 60 is red, as 60 % 4 is 0. A red left over from frame 0 would come too early and fail
  // the count of turns.
  expectNextPicture("g\n", "r\n");
}

TEST_F(SlowVideo, IsSeenToPlay) {
  StartMovie(movie);
  // These times come from the stopped clock, which moves by 30 ms for a frame and by 1 ms after
  // each turn.
  std::uint64_t shown = HostNanoseconds();
  while (!IsMovieDone(movie)) {
    const std::uint64_t before = HostNanoseconds();
    std::uint32_t drew = 0;
    TaskMovie(movie, 0, &drew);
    clock.advance(0.001);
    const std::uint64_t now = HostNanoseconds();
    // Three frames and the step of the clock are 91 ms, so a fourth frame in one call would be too
    // much.
    ASSERT_LT(now - before, 100'000'000u) << "the program waits";
    if (drew) shown = now;
    ASSERT_LT(now - shown, 400'000'000u) << "the film stands still";
  }
  // The 4 seconds of film leave time for about 133 frames of 30 ms. More than 100 shows that the
  // film was not simply given up.
  EXPECT_GT(decompressed, frameCount / 2);
}
