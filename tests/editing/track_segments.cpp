#include "editing/editing.h"
#include "host/testing/memory.h"
#include "movie/records.h"
#include "tests/editing/film.h"
#include "tests/movie/test_handler.h"

namespace {

constexpr Fixed normal = 0x10000, twice = 0x20000, half = 0x8000;

// A track of a movie of scale 600, whose media lasts 1000 units of the same length.
class TrackSegments : public testing::Test {
 protected:
  Track trackOf(const std::vector<TrackEditEntry>& edits) {
    Track track = movie.addMedia();
    (*(*track)->media)->displayEndTime = 1000;
    setEdits(track, edits);
    AdjustMovieDuration_priv(movie);
    return track;
  }

  TestHandler handler;
  TestMovie movie;
};

}  // namespace

TEST_F(TrackSegments, ChangeWhatPlays) {
  const std::vector<TrackEditEntry> whole{{100, 0, normal}};
  struct Case {
    std::vector<TrackEditEntry> before;
    OSErr (*change)(Track track);
    std::string after;
    OSErr error = noErr;
  } const cases[] = {
      // --- Media
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 40, 500, 20, normal); }, "40@0 20@500 60@40"},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 0, 500, 20, normal); }, "20@500 100@0"},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, -1, 300, 20, half); }, "100@0 40@300*0.50"},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, -1, 100, 50, normal); }, "150@0"},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 150, 7, 10, normal); }, "100@0 50@- 10@7"},
      {{}, [](Track t) { return InsertMediaIntoTrack(t, 5, 7, 10, normal); }, "5@- 10@7"},
      // What lay behind the end of the media is gone when it is cut off.
      {{{100, 950, normal}},
       [](Track t) { return InsertMediaIntoTrack(t, 80, 0, 10, normal); },
       "80@950 10@0"},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 0, 1000, 5, normal); }, "100@0"},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 0, 990, 11, normal); }, "100@0", badDuration},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 0, 0, 5, 0); }, "100@0", badDuration},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, -2, 0, 5, normal); }, "100@0", noSampleAtTime},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, 0, -1, 5, normal); }, "100@0", noSampleAtTime},
      {whole, [](Track t) { return InsertMediaIntoTrack(t, INT32_MAX - 1, 0, 5, normal); }, "100@0",
       badDuration},
      // --- Nothing
      {whole, [](Track t) { return InsertEmptyTrackSegment(t, 30, 10); }, "30@0 10@- 70@30"},
      {{{5, -1, normal}, {10, 0, normal}},
       [](Track t) { return InsertEmptyTrackSegment(t, 2, 10); },
       "15@- 10@0"},
      {whole, [](Track t) { return InsertEmptyTrackSegment(t, 100, 10); }, "100@0"},
      {whole, [](Track t) { return InsertEmptyTrackSegment(t, 30, 0); }, "100@0", badDuration},
      {whole, [](Track t) { return InsertEmptyTrackSegment(t, -1, 5); }, "100@0", noSampleAtTime},
      // --- Deleting
      {whole, [](Track t) { return DeleteTrackSegment(t, 30, 20); }, "30@0 50@50"},
      {{{40, 0, normal}, {20, 500, normal}, {60, 40, normal}},
       [](Track t) { return DeleteTrackSegment(t, 40, 20); },
       "100@0"},
      {{{40, 0, normal}, {20, -1, normal}, {60, 40, twice}},
       [](Track t) { return DeleteTrackSegment(t, 60, INT32_MAX); },
       "40@0"},
      {whole, [](Track t) { return DeleteTrackSegment(t, 0, 100); }, ""},
      {whole, [](Track t) { return DeleteTrackSegment(t, 100, 5); }, "100@0"},
      {whole, [](Track t) { return DeleteTrackSegment(t, 0, -5); }, "100@0", badDuration},
      // --- Scaling
      {whole, [](Track t) { return ScaleTrackSegment(t, 0, 100, 50); }, "50@0*2.00"},
      {whole, [](Track t) { return ScaleTrackSegment(t, 20, 40, 80); }, "20@0 80@20*0.50 40@60"},
      {whole, [](Track t) { return ScaleTrackSegment(t, 50, 100, 200); }, "50@0 100@50*0.50"},
      {whole,
       [](Track t) {
         ScaleTrackSegment(t, 20, 40, 120);
         return ScaleTrackSegment(t, 20, 120, 40);
       },
       "100@0"},
      {{{1, 0, normal}, {1, 10, normal}, {1, 20, normal}, {1, 30, normal}},
       [](Track t) { return ScaleTrackSegment(t, 0, 4, 2); },
       "1@0*2.00 1@20*2.00"},
      {whole, [](Track t) { return ScaleTrackSegment(t, 200, 10, 20); }, "100@0"},
      {whole, [](Track t) { return ScaleTrackSegment(t, 0, 10, 0); }, "100@0", badDuration},
      {whole, [](Track t) { return ScaleTrackSegment(t, 0, 1, INT32_MAX); }, "100@0", badDuration},
  };
  for (const Case& c : cases) {
    Track track = trackOf(c.before);
    const auto index = &c - cases;
    EXPECT_EQ(c.change(track), c.error) << index;
    EXPECT_EQ(GetMoviesError(), c.error) << index;
    EXPECT_EQ(editsOf(track), c.after) << index;
    EXPECT_TRUE(c.error != noErr || GetMovieDuration(movie) == (*track)->duration) << index;
    DisposeMovieTrack(track);
  }
  EXPECT_EQ(DeleteTrackSegment(nullptr, 0, 1), invalidTrack);
}

// Pieces that follow each other become one edit, whatever is left over when their times are converted.
TEST_F(TrackSegments, OfManyShortPiecesDoNotDrift) {
  struct {
    TimeScale scale;
    TimeValue piece;
    std::string expected;
  } const cases[] = {{44100, 1024, "13931@0"}, {7, 1, "85715@0"}};
  for (const auto& c : cases) {
    Track track = movie.addMedia(c.scale);
    (*(*track)->media)->displayEndTime = 1000 * c.piece;
    for (TimeValue time = 0; time < 1000 * c.piece; time += c.piece) {
      ASSERT_EQ(InsertMediaIntoTrack(track, -1, time, c.piece, normal), noErr);
    }
    EXPECT_EQ(editsOf(track), c.expected);
  }
}

// Pictures may count 25 in a second, and are cut at any time, with sound beside them that is exact.
TEST_F(TrackSegments, KeepTheirTimeBehindManyCuts) {
  for (const TimeScale scale : {25, 1001, 44100}) {
    Track track = movie.addMedia(scale);
    (*(*track)->media)->displayEndTime = 100 * scale;
    setEdits(track, {{60000, 0, normal}});
    TimeValue removed = 0;
    for (TimeValue time = 7; time < 5000; time += 41) {
      const TimeValue length = time % 37 + 1;
      ASSERT_EQ(DeleteTrackSegment(track, time, length), noErr);
      removed += length;
    }
    constexpr TimeValue later = 50000;
    const double expected = (later + removed) / 600.0;
    EXPECT_NEAR(TrackTimeToMediaTime(later, track) / static_cast<double>(scale), expected, 0.06) << scale;
  }
}

// What is pasted begins in the middle of a picture, and the next ones are not late beside the sound.
TEST_F(TrackSegments, BeginWithTheRestOfAPictureWhereverTheyArePasted) {
  SetMovieTimeScale(movie, 25);
  const MemoryTrack track(movie, 'vide', Rect{0, 0, 1, 1});
  for (int i = 0; i < 5; ++i) track.add(std::vector{black}, 1);
  SetMovieTimeScale(movie, 600);
  SetMovieSelection(movie, 34, 50);
  const Movie clip = CopyMovieSelection(movie);
  EXPECT_EQ(editsOf(GetMovieIndTrack(clip, 1)), "14@0 36@1");
  DisposeMovie(clip);
  ASSERT_EQ(InsertTrackSegment(track, track, 34, 50, 120), noErr);
  EXPECT_EQ(editsOf(track), "120@0 14@1 36@2");
}

// Slow pictures are not found to a hair. The first edit would show the one before.
TEST_F(TrackSegments, ShowNothingOfAPictureThatWasCutOut) {
  SetMovieTimeScale(movie, 7680);
  const MemoryTrack track(movie, 'vide', Rect{0, 0, 1, 1});
  for (int i = 0; i < 3; ++i) track.add(std::vector{black}, 128);
  SetMovieTimeScale(movie, 600);
  ASSERT_EQ(DeleteTrackSegment(track, 0, 3), noErr);
  ASSERT_EQ(DeleteTrackSegment(track, 0, 3), noErr);
  ASSERT_EQ(DeleteTrackSegment(track, 1, 3), noErr);
  EXPECT_EQ(editsOf(track), "1@76 20@128");
}

// The third picture begins inside of a moment, and is seen from the next one on.
TEST_F(TrackSegments, ShowNothingOfAPictureBehindTheSelection) {
  SetMovieTimeScale(movie, 24);
  const MemoryTrack track(movie, 'vide', Rect{0, 0, 1, 1});
  for (int i = 0; i < 4; ++i) track.add(std::vector{black}, 1);
  SetMovieTimeScale(movie, 1000);
  ASSERT_EQ(InsertTrackSegment(track, track, 80, 4, 0), noErr);
  EXPECT_EQ(editsOf(track), "4@1 167@0");
}

// The media counts a little finer than the film, and the third picture begins inside of a moment.
TEST_F(TrackSegments, BeginWithThePictureThatWasSeenThere) {
  SetMovieTimeScale(movie, 30000);
  const MemoryTrack track(movie, 'vide', Rect{0, 0, 1, 1});
  for (int i = 0; i < 5; ++i) track.add(std::vector{black}, 1001);
  SetMovieTimeScale(movie, 24000);
  constexpr TimeValue third = 1601;
  ASSERT_EQ(TrackTimeToMediaTime(third, track), 2002);
  ASSERT_EQ(DeleteTrackSegment(track, 0, third), noErr);
  EXPECT_EQ(editsOf(track), "2402@2002 1@5002") << "the last picture stays, whatever is added behind it";
}

// The film counts finer than the media, which gets more pictures when something is pasted elsewhere.
TEST_F(TrackSegments, EndWithTheSamePictureBehindACut) {
  Track track = movie.addMedia(200);
  (*(*track)->media)->displayEndTime = 100;
  setEdits(track, {{300, 0, normal}});
  ASSERT_EQ(DeleteTrackSegment(track, 0, 2), noErr);
  (*(*track)->media)->displayEndTime = 200;
  EXPECT_EQ(TrackTimeToMediaTime(297, track), 99);
}

// A cut just before a picture begins: all that follows was late by a whole picture, or the last moment showed what was
// added to the media later.
TEST_F(TrackSegments, KeepTheTimeOfEachPictureBehindACut) {
  SetMovieTimeScale(movie, 1000);
  Track track = movie.addMedia(50);
  for (const TimeValue cut : {19, 20, 21, 30}) {
    (*(*track)->media)->displayEndTime = 10;
    setEdits(track, {{200, 0, normal}});
    ASSERT_EQ(DeleteTrackSegment(track, 0, cut), noErr);
    (*(*track)->media)->displayEndTime = 20;
    for (const TimeValue time : {45, 95, 199})
      EXPECT_EQ(TrackTimeToMediaTime(time - cut, track), time / 20) << cut;
  }
  // Units of three moments and a third, of which the last one is not whole.
  SetMovieTimeScale(movie, 100);
  (*(*track)->media)->timeScale = 30;
  (*(*track)->media)->displayEndTime = 10;
  setEdits(track, {{34, 0, normal}});
  ASSERT_EQ(DeleteTrackSegment(track, 0, 5), noErr);
  (*(*track)->media)->displayEndTime = 20;
  EXPECT_EQ(TrackTimeToMediaTime(28, track), 9);
}

TEST_F(TrackSegments, AreNotJoinedWhenThatChangesAPicture) {
  constexpr Fixed slow = 0xC000;
  Track track = movie.addMedia(25);
  (*(*track)->media)->displayEndTime = 100;
  setEdits(track, {{70, 0, slow}, {10, 2, slow}, {50, 40, normal}});
  EXPECT_EQ(DeleteTrackSegment(track, 104, 26), noErr);
  EXPECT_EQ(editsOf(track), "70@0*0.75 10@2*0.75 24@40");
  EXPECT_EQ(DeleteTrackSegment(track, 80, 24), noErr);
  EXPECT_EQ(TrackTimeToMediaTime(70, track), 2);
}

TEST_F(TrackSegments, StayAsTheyWereWithoutMemory) {
  OSErr (*const changes[])(Track) = {
      [](Track t) { return InsertMediaIntoTrack(t, 40, 500, 20, normal); },
      [](Track t) { return DeleteTrackSegment(t, 30, 20); },
      [](Track t) { return ScaleTrackSegment(t, 20, 40, 80); },
  };
  for (const auto change : changes) {
    Track track = trackOf({{100, 0, normal}});
    {
      // The second attempt asks for less room.
      const MemoryFailure first(1), second(2);
      if (change(track) == noErr) continue;
    }
    EXPECT_EQ(editsOf(track), "100@0");
  }
}

TEST(TrackDataSize, CountsSamplesThatPlay) {
  Film film;
  Track track = film.addTrack("rgbrgb");  // each frame has 4 bytes
  setEdits(track, {{30, -1, normal}, {20, 0, normal}, {15, 45, normal}});
  struct {
    TimeValue start, duration, size;
  } const cases[] = {{0, 30, 0},  {30, 20, 8}, {35, 5, 4},   {35, 10, 8},
                     {0, 70, 16}, {50, 5, 4},  {50, 1000, 8}};
  const std::string before = editsOf(track);
  for (const auto& c : cases) EXPECT_EQ(GetTrackDataSize(track, c.start, c.duration), c.size) << c.start;
  EXPECT_EQ(editsOf(track), before);
  EXPECT_EQ(GetTrackDataSize64(track, 0, 1, nullptr), paramErr);
}
