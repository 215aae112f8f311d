/*
 * Tests the life of tracks and the state they keep: how they are made, numbered and disposed of,
 * whether they are enabled, and their clip region. Much of it is about what must not happen, such
 * as half a track left after a failed allocation, a second notice for a setting that has not
 * changed, or a lost region when there is no memory for the new one. The handler's told() gives
 * what the media heard since it was last asked.
 */
#include "movie/track.h"

#include "host/testing/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/next_task.h"
#include "kinemo/track_references.h"
#include "movie/records.h"
#include "tests/movie/test_handler.h"

TEST(Tracks, ComeAndGo) {
  TestMovie movie;
  Track first = NewMovieTrack(movie, 320 << 16, 240 << 16, 0x80);
  Track second = movie.addTrack(), third = movie.addTrack();
  Fixed width = 0, height = 0;
  GetTrackDimensions(first, &width, &height);
  EXPECT_EQ(width, 320 << 16);
  EXPECT_EQ(height, 240 << 16);
  EXPECT_EQ(GetTrackVolume(first), 0x80);
  EXPECT_TRUE(GetTrackEnabled(first));
  EXPECT_EQ(GetTrackUsage(first), trackUsage);
  EXPECT_EQ(GetTrackMedia(first), nullptr);
  // A track without a media gives null and also leaves an error.
  EXPECT_EQ(GetMoviesError(), invalidMedia);

  DisposeMovieTrack(second);
  EXPECT_EQ(GetMovieTrackCount(movie), 2);
  EXPECT_EQ(GetMovieIndTrack(movie, 2), third);
  // Numbers 1 to 3 were given out. With the second gone the movie has two tracks, yet the next
  // number is 4, so stored references can't come to mean another track.
  EXPECT_EQ(GetTrackID(movie.addTrack()), 4) << "a number never comes back";
  DisposeMovieTrack(second);
  EXPECT_EQ(GetMoviesError(), invalidTrack);
}

TEST(Tracks, LiveAsLongAsSomebodyRefersToThem) {
  TestMovie movie;
  Track track = movie.addTrack();
  // Holds the track beyond its place in the movie.
  ++(*track)->refCount;
  DisposeMovieTrack(track);
  EXPECT_EQ(GetMovieTrackCount(movie), 0);
  ASSERT_NE(*track, nullptr);
  // The record still exists but belongs to no movie, so this fails without giving up the reference
  // that is held. The next call gives that up, and the record goes.
  DisposeMovieTrack(track);
  EXPECT_EQ(GetMoviesError(), noTrackInMovie);
  InternalDisposeTrack_priv(track);
  EXPECT_EQ(*track, nullptr);
}

TEST(Tracks, AreNotHalfMade) {
  TestHandler handler;
  TestMovie movie;
  // Each round lets a later allocation fail, until one gets through without reaching the failure.
  // That last round leaves a finished track in the movie, which the second loop uses.
  for (int n = 1;; ++n) {
    MemoryFailure failure(n);
    Track track = movie.addTrack();
    if (!failure.happened()) break;
    EXPECT_EQ(track, nullptr);
    EXPECT_EQ(GetMoviesError(), memFullErr);
    EXPECT_EQ(GetMovieTrackCount(movie), 0);
  }
  Track track = GetMovieIndTrack(movie, 1);
  for (int n = 1;; ++n) {
    MemoryFailure failure(n);
    Media media = NewTrackMedia(track, 'test', 600, nullptr, 0);
    if (!failure.happened()) break;
    if (media) continue;  // it gets by without an idle manager
    EXPECT_NE(GetMoviesError(), noErr);
    EXPECT_EQ((*track)->media, nullptr);
  }
}

TEST(Tracks, TellTheirMediaWhetherTheyAreEnabled) {
  TestHandler handler;
  TestMovie movie(newMovieActive);
  Track track = movie.addMedia();
  EXPECT_EQ(handler.told(), "complete segment0-0 enable");
  EXPECT_TRUE(GetOriginalTrackEnabled(track));
  SetTrackEnabled(track, false);
  // Disabling twice is told once.
  SetTrackEnabled(track, false);
  EXPECT_EQ(handler.told(), "disable");
  // The original state is not touched by SetTrackEnabled.
  EXPECT_TRUE(GetOriginalTrackEnabled(track));
  (*track)->stateFlags |= trackIsUnresolved;
  SetTrackEnabled(track, true);
  EXPECT_EQ(GetMoviesError(), trackDataMissing);
  EXPECT_FALSE(GetTrackEnabled(track));
  (*track)->stateFlags = 0;
  SetTrackEnabled(track, true);
  EXPECT_EQ(handler.told(), "rate0 enable");
}

TEST(Tracks, CopyTheirClipRegion) {
  TestMovie movie;
  Track track = movie.addTrack();
  RgnHandle region = NewRgn();
  SetRectRgn(region, 0, 0, 10, 10);
  ClearMovieChanged(movie);
  SetTrackClipRgn(track, region);
  SetTrackClipRgn(track, region);
  // The same region a second time is no change, so the seed has risen by one.
  EXPECT_EQ(GetTrackSeed(track), 1u);
  // Emptying the caller's region leaves the track's alone, as the track has a copy.
  SetEmptyRgn(region);
  RgnHandle copy = GetTrackClipRgn(track);
  EXPECT_FALSE(EmptyRgn(copy));
  {
    MemoryFailure failure(1);
    SetTrackClipRgn(track, region);
    EXPECT_EQ(GetMoviesError(), memFullErr);
  }
  // After the failure the old region is still in place and whole.
  EXPECT_TRUE(EqualRgn((*track)->space.clipRgn, copy));
  SetTrackClipRgn(track, nullptr);
  EXPECT_EQ(GetTrackClipRgn(track), nullptr);
  DisposeRgn(copy);
  DisposeRgn(region);
}

// The movie wants a turn as soon as it has a new track.
TEST(Tracks, AreMadeWhereTheProgramHearsOfANewOne) {
  TestMovie movie(newMovieActive);
  MoviesTask(nullptr, 0);
  // Static, so that the lambda can use it without a capture and still be passed as a plain
  // function.
  static bool isFirst;
  isFirst = true;
  const auto addAnother = [](TimeValue, std::uint32_t, Word refCon) {
    // Making a track calls back in here again. The flag is cleared before the new track is made,
    // or this would never end.
    if (std::exchange(isFirst, false)) NewMovieTrack(refCon.to<Movie>(), 0, 0, 0);
  };
  KMInstallNextTaskNeededSoonerCallback(addAnother, 600, 0, Movie(movie));
  movie.addTrack();
  EXPECT_EQ(GetMovieTrackCount(movie), 2);
  // The inner track was added while the outer one was being made; the list needs room for both.
  EXPECT_GE((*movie)->trackRoom, 2);
}
