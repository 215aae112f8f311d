/*
 * Tests the cache that answers time and sample questions about a track from a copy of its state.
 * The copy is made at creation and again by KMTrackStateCacheRefresh, so an edit is not seen
 * before the next refresh. The number given at creation is a set of bits: 1 for the edits, 2 for
 * the samples, 3 for both. The tests compare the answers with those of the track itself, then look
 * at refreshing, long times, refused questions and reading from a second thread.
 */
#include "kinemo/track_state_cache.h"

#include <atomic>
#include <thread>

#include "host/mirel/owned.h"
#include "kinemo/media_samples.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"
#include "kinemo/time_bases.h"
#include "movie/media.h"
#include "movie/records.h"
#include "tests/movie/descriptions.h"
#include "tests/movie/edit_lists.h"
#include "tests/movie/sample_tables.h"
#include "tests/movie/test_handler.h"

namespace {

// Nothing for 100 units of 1/600 second, then ten samples of 60 units at double speed.
Track addTrack(const TestMovie& movie) {
  Track track = movie.addTrack();
  const Media media = NewTrackMedia(track, 'vide', 600, nullptr, 0);
  const Owned<KMSampleTable> table = tableOf({{10, 60}});
  AddSampleTableEntriesToMedia(media, Description(), table, 1, 1, nullptr);
  // 300 units at rate 2 play all 600 units of the media, and the gap of 100 before them makes the
  // track 400 long.
  setEdits(track, {{100, -1, 0}, {300, 0, 0x20000}});
  (*movie.movie)->duration = 400;
  return track;
}

std::int64_t mediaTimeAt(KMTrackStateCache cache, TimeValue time) {
  const TimeRecord record{time, 600, nullptr};
  std::int64_t mediaTime = 0;
  EXPECT_EQ(KMTrackStateTrackTimeToMediaDisplayTime(cache, &record, &mediaTime), noErr);
  return mediaTime;
}

}  // namespace

TEST(TrackStateCache, AnswersLikeTheTrack) {
  const TestMovie movie;
  const Track track = addTrack(movie);
  Owned<KMTrackStateCache> cache;
  ASSERT_EQ(KMTrackStateCacheCreate(nullptr, track, 3, cache.out()), noErr);
  // One before the start, both sides of the border between gap and picture, and both sides of the
  // end.
  for (const TimeValue time : {-1, 0, 99, 100, 130, 399, 400}) {
    EXPECT_EQ(mediaTimeAt(cache, time), TrackTimeToMediaDisplayTime(time, track)) << time;
  }
  std::int64_t value = 0;
  // Samples of 60 units begin at 0, 60 and 120, so 130 lies in the third, which began at 120.
  EXPECT_EQ(KMTrackStateMediaDisplayTimeToSampleNum(cache, 130, &value), noErr);
  EXPECT_EQ(value, 3);
  EXPECT_EQ(KMTrackStateMediaDisplayTimeToSampleTime(cache, 130, &value), noErr);
  EXPECT_EQ(value, 120);
  // The ten samples end at 600, and the end itself belongs to none.
  EXPECT_EQ(KMTrackStateMediaDisplayTimeToSampleNum(cache, 600, &value), noSampleAtTime);

  // At its end the movie shows what comes last.
  const TimeRecord end{400, 600, nullptr};
  SetTimeBaseStopTime(GetMovieTimeBase(movie), &end);
  SetTimeBaseTime(GetMovieTimeBase(movie), &end);
  // Without a time record the cache takes the movie's present time, which is now its end.
  EXPECT_EQ(KMTrackStateTrackTimeToMediaDisplayTime(cache, nullptr, &value), noErr);
  // The last moment shown is 399, which is (399 - 100) * 2 = 598 in the media.
  EXPECT_EQ(value, 598);

  setEdits(track, {{50, 300, 0x10000}});
  EXPECT_EQ(mediaTimeAt(cache, 0), -1) << "as it was";
  EXPECT_EQ(KMTrackStateCacheRefresh(cache), noErr);
  EXPECT_EQ(mediaTimeAt(cache, 0), 300);
}

TEST(TrackStateCache, FollowsAnEditBetweenTwoSaves) {
  const TestMovie movie;
  const Track track = addTrack(movie);
  ClearMovieChanged(movie);
  Owned<KMTrackStateCache> cache;
  ASSERT_EQ(KMTrackStateCacheCreate(nullptr, track, 3, cache.out()), noErr);
  setEdits(track, {{50, 300, 0x10000}});
  // Clearing the movie's changes after the edit must not hide the edit from the refresh: the cache
  // can't go by whether the movie counts as changed now.
  ClearMovieChanged(movie);
  EXPECT_EQ(KMTrackStateCacheRefresh(cache), noErr);
  EXPECT_EQ(mediaTimeAt(cache, 0), 300);

  // Long films would be copied again and again. What changes without being told shows it.
  trackEdits(track)[0].mediaTime = 0;
  EXPECT_EQ(KMTrackStateCacheRefresh(cache), noErr);
  // The media time was written straight into the edit list, past the calls that record a change.
  // That the old 300 remains shows that the refresh did not copy.
  EXPECT_EQ(mediaTimeAt(cache, 0), 300) << "nothing was edited since";
}

TEST(TrackStateCache, TellsTimesOfMoreThan32Bits) {
  const TestMovie movie;
  const Track track = addTrack(movie);
  const Media media = GetTrackMedia(track);
  const TimeValue64 before = GetMediaDecodeDuration(media);
  // About 6.7 thousand million units, more than 32 bits hold; cut to 32 bits it would be
  // 0x90000000.
  constexpr TimeValue64 longOne = 0x190000000;
  AddSampleTableEntriesToMedia(media, Description(), tableOf({{1, longOne}, {1, 100}}), 1, 2, nullptr);
  Owned<KMTrackStateCache> cache;
  ASSERT_EQ(KMTrackStateCacheCreate(nullptr, track, 3, cache.out()), noErr);
  std::int64_t value = 0;
  // The long sample starts where the earlier media ended, at 600, so this is 50 units into the
  // short one after it. The answer has to be that sample's beginning in full 64 bits.
  EXPECT_EQ(KMTrackStateMediaDisplayTimeToSampleTime(cache, before + longOne + 50, &value), noErr);
  EXPECT_EQ(value, before + longOne);
}

TEST(TrackStateCache, AnswersOnlyWhatItWasMadeFor) {
  const TestHandler handler;
  const TestMovie movie;
  const Track track = addTrack(movie);
  Owned<KMTrackStateCache> edits, samples;
  std::int64_t value = 0;
  // Bit 4 stands for nothing the cache knows and is refused.
  EXPECT_EQ(KMTrackStateCacheCreate(nullptr, track, 4, edits.out()), paramErr);
  ASSERT_EQ(KMTrackStateCacheCreate(nullptr, track, 1, edits.out()), noErr);
  ASSERT_EQ(KMTrackStateCacheCreate(nullptr, track, 2, samples.out()), noErr);
  // A state that was not asked for at creation gets an error of its own, whatever the time.
  EXPECT_EQ(KMTrackStateMediaDisplayTimeToSampleNum(edits, 0, &value), trackStateNotRequested);
  EXPECT_EQ(KMTrackStateTrackTimeToMediaDisplayTime(samples, nullptr, &value), trackStateNotRequested);

  // The test's handler makes no caches.
  const Track other = movie.addMedia();
  EXPECT_NE(KMTrackStateCacheCreate(nullptr, other, 2, edits.out()), noErr);
  // The variable held a good cache before; a failed creation leaves nothing in it.
  EXPECT_EQ(edits, nullptr);
}

TEST(TrackStateCacheThreads, ReadWhileItsOwnerRefreshes) {
  const TestMovie movie;
  const Track track = addTrack(movie);
  Owned<KMTrackStateCache> cache;
  ASSERT_EQ(KMTrackStateCacheCreate(nullptr, track, 3, cache.out()), noErr);
  std::atomic<bool> done{false};
  // The reader touches the cache and not the track, which belongs to the thread that edits.
  std::thread reader([&] {
    while (!done) {
      std::int64_t sample = 0;
      const std::int64_t time = mediaTimeAt(cache, 150);
      // Track time 150 is (150 - 100) * 2 = 100 under one edit list and 150 under the other. Any
      // other value would be a mixture of two states.
      EXPECT_TRUE(time == 100 || time == 150) << time;
      // The refresh may come between the two questions. Both times lie within the 600 units of
      // samples, which no edit changes, so a sample is found either way.
      EXPECT_EQ(KMTrackStateMediaDisplayTimeToSampleNum(cache, time, &sample), noErr);
    }
  });
  for (int i = 0; i < 300; ++i) {
    if (i % 2) {
      setEdits(track, {{100, -1, 0}, {300, 0, 0x20000}});
    } else {
      setEdits(track, {{400, 0, 0x10000}});
    }
    EXPECT_EQ(KMTrackStateCacheRefresh(cache), noErr);
  }
  done = true;
  // The thread uses locals by reference and has to end before they go.
  reader.join();
}
