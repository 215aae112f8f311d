/*
 * Checks what becomes of edits, selections, load settings and saved states when a movie, a media
 * or a sample table gets another time scale, and how the duration and the active segment of a
 * movie follow its tracks. Edits are compared as text: "2@- 1000@7" is 2 units of nothing, then
 * 1000 units from media time 7. Single durations cannot be exact in a coarser scale, so the tests
 * look at totals, at the beginnings of pictures and at the last moment of a track, where errors of
 * rounding add up or show a wrong picture.
 */
#include <vector>

#include "editing/sample_times.h"
#include "host/mirel/owned.h"
#include "movie/records.h"
#include "tests/editing/film.h"
#include "tests/movie/test_handler.h"

TEST(TimeScales, OfAMovieConvertItsTimes) {
  TestHandler handler;
  TestMovie movie;
  Track track = movie.addMedia();
  // The movie counts 600 units a second at first. The empty edit ends at 1.67 in the new scale,
  // rounded to 2, and the whole ends at 1001.67, rounded to 1002. The second edit gets the 1000
  // units between these ends.
  setEdits(track, {{1, -1, 0x10000}, {600, 7, 0x10000}});
  (*movie)->duration = 601;
  SetMovieSelection(movie, 60, 120);
  SetMoviePosterTime(movie, 30);
  (*movie)->previewTime = -5;
  const std::uint32_t seed = GetMovieSeed(movie);
  ASSERT_EQ(SetMovieTimeScale(movie, 1000), noErr);
  EXPECT_EQ(editsOf(track), "2@- 1000@7") << "what remains is rounded up in a finer scale";
  EXPECT_EQ(GetMovieDuration(movie), 1002);
  EXPECT_EQ(GetTimeBaseStopTime(GetMovieTimeBase(movie), 1000, nullptr), 1002);
  TimeValue time = 0, duration = 0;
  GetMovieSelection(movie, &time, &duration);
  EXPECT_EQ(time, 100);
  EXPECT_EQ(duration, 200);
  EXPECT_EQ(GetMoviePosterTime(movie), 50);
  // Only the sign matters: a preview time that is not set must not become a moment of the movie.
  EXPECT_LT((*movie)->previewTime, 0);
  EXPECT_NE(GetMovieSeed(movie), seed);

  EXPECT_EQ(SetMovieTimeScale(movie, 0), paramErr);
  // 1002 thousandths of a second would be 1.002 times INT32_MAX units, more than a TimeValue
  // holds. The call has to refuse before it changes anything, so the scale and the edits are
  // compared once more.
  EXPECT_EQ(SetMovieTimeScale(movie, INT32_MAX), badDuration);
  EXPECT_EQ(GetMovieTimeScale(movie), 1000);
  EXPECT_EQ(editsOf(track), "2@- 1000@7");
}

// Cuts whose times do not divide, in one of two tracks that play together.
TEST(TimeScales, KeepTracksTogether) {
  TestHandler handler;
  TestMovie movie;
  Track cut = movie.addMedia(), whole = movie.addMedia(), shots = movie.addMedia(),
        shortest = movie.addMedia();
  // Each cut lasts 46.29 units in the new scale. Rounded one by one, 200 of them would make 9200,
  // but the single edit of the same length beside them makes 9258. So the ends have to be rounded,
  // counted from the beginning of the track.
  setEdits(cut, std::vector<TrackEditEntry>(200, {1111, 50, 0x10000}));
  setEdits(whole, {{200 * 1111, 0, 0x10000}});
  // A shot lasts 0.42 units in the new scale, and all 600 together last 250. A shot stays only if
  // its beginning and its end are rounded to different units, so 350 of them go.
  setEdits(shots, std::vector<TrackEditEntry>(600, {10, 50, 0x10000}));
  setEdits(shortest, {{10, 0, 0x10000}});
  SetTrackLoadSettings(whole, 600, 1200, 1, 0);
  // A start of -1 is a setting and not a time, and has to come through the conversion as it is.
  SetTrackLoadSettings(cut, -1, 0, 1, 0);
  const MovieEditState before = NewMovieEditState(movie);
  ASSERT_EQ(SetMovieTimeScale(movie, 25), noErr);
  EXPECT_EQ(GetTrackDuration(whole), 9258);
  EXPECT_EQ(GetTrackDuration(cut), 9258);
  EXPECT_EQ(editsOf(shots).substr(0, 10), "1@50 1@50 ") << "those that are too short for the scale go";
  EXPECT_EQ(GetTrackDuration(shots), 250);
  EXPECT_EQ(editsOf(shortest), "1@0") << "a track does not vanish";
  TimeValue time = 0, duration = 0;
  GetTrackLoadSettings(whole, &time, &duration, nullptr, nullptr);
  EXPECT_EQ(time, 25);
  EXPECT_EQ(duration, 50);
  GetTrackLoadSettings(cut, &time, nullptr, nullptr, nullptr);
  EXPECT_EQ(time, -1);

  // The state was taken in 600ths, yet its durations are expected in 25ths: using it brings back
  // the edits in the scale that the movie has now.
  ASSERT_EQ(UseMovieEditState(movie, before), noErr);
  EXPECT_EQ(GetTrackDuration(cut), 9258);
  EXPECT_EQ(GetTrackDuration(shots), 250);
  DisposeMovieEditState(before);
}

// What was rounded up in a coarser scale ended with whatever came to lie behind it in the media, as by pasting.
TEST(TimeScales, KeepTheLastPictureOfEachEdit) {
  for (const TimeScale ofMedia : {24, 25, 1200, 2400, 30000}) {
    for (const TimeScale before : {600, 1000}) {
      for (const TimeScale after : {1000, 2997, 90000}) {
        SCOPED_TRACE(testing::Message() << "media " << ofMedia << ", " << before << " to " << after);
        const PictureMovie movie;
        SetMovieTimeScale(movie, ofMedia);
        const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
        // The division drops the rest, so a picture is 1 unit in a media of 25 and 1250 in one of
        // 30000. Red lasts for 100 pictures and green for one, so an edit that ends too early
        // loses green.
        const TimeValue picture = ofMedia / 24, length = 101 * picture;
        track.add({red}, length - picture);
        track.add({green}, picture);
        SetMovieTimeScale(movie, before);
        SetMovieTimeScale(movie, after);
        const TimeValue end = GetTrackDuration(track);
        const auto last = [&] { return TrackTimeToMediaTime(GetTrackDuration(track) - 1, track); };
        int pictures = 0;
        // The search gives a negative time when no further sample begins, which ends the loop. The
        // picture at 0 counts as the first.
        for (TimeValue time = 0; time >= 0; ++pictures)
          GetTrackNextInterestingTime(track, nextTimeMediaSample, time, 0x10000, &time, nullptr);
        EXPECT_EQ(pictures, 2) << editsOf(track);
        // Blue is added and cut out of the track again, but stays in the media right behind green.
        // From now on an edit that reaches too far finds a picture there.
        track.add({blue}, length);
        ASSERT_EQ(DeleteTrackSegment(track, end, GetTrackDuration(track) - end), noErr);
        EXPECT_LT(last(), length) << editsOf(track);
        // Blue goes in front this time. That moves the older edits, and their last moment must
        // still show green.
        ASSERT_EQ(InsertMediaIntoTrack(track, 0, length, length, 0x10000), noErr);
        EXPECT_LT(last(), length) << editsOf(track);
      }
    }
  }
}

// When each picture of a track begins, and the end.
std::vector<TimeValue> beginnings(Track track) {
  std::vector<TimeValue> all;
  for (TimeValue time = 0; time >= 0;) {
    all.push_back(time);
    GetTrackNextInterestingTime(track, nextTimeMediaSample, time, 0x10000, &time, nullptr);
  }
  // The end comes last, so n pictures give n + 1 entries, and the difference of two neighbours is
  // how long a picture lasts.
  all.push_back(GetTrackDuration(track));
  return all;
}

// Whole pictures that are cut out, moved and slowed down, where neither they nor a moment of the film last for as long as
// one of another scale: no picture comes that was cut out, and none twice.
TEST(TimeScales, ShowWholePicturesAfterEdits) {
  struct Pictures {
    TimeScale scale;
    TimeValue duration;
  };
  for (const Pictures& pictures : {Pictures{24000, 1001}, {30000, 1001}, {60000, 1001}, {24, 1}, {30, 1}}) {
    for (const TimeScale before : {600, 2997, 24000}) {
      for (const TimeScale after : {600, 1000, 30000}) {
        SCOPED_TRACE(testing::Message() << pictures.scale << " to a second, " << before << " to " << after);
        const PictureMovie movie;
        SetMovieTimeScale(movie, pictures.scale);
        const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
        for (int i = 0; i < 12; ++i) track.add({i % 2 == 0 ? red : green}, pictures.duration);
        SetMovieTimeScale(movie, before);
        const auto hasOnly = [&](std::size_t count, const char* edit) {
          const std::vector<TimeValue> times = beginnings(track);
          EXPECT_EQ(times.size(), count + 1) << edit << ": " << editsOf(track);
          // Half a picture in units of the movie: 600 * 1001 / 30000 / 2 is 10, where a picture
          // lasts about 20. A remainder of something that was cut out would be shorter than that.
          const TimeValue least = GetMovieTimeScale(movie) * pictures.duration / pictures.scale / 2;
          for (std::size_t i = 1; i < times.size(); ++i)
            EXPECT_GT(times[i] - times[i - 1], least) << edit << ": " << editsOf(track);
          return times;
        };
        std::vector<TimeValue> times = hasOnly(12, "whole");
        // A wrong count has failed in hasOnly, but that does not end the test, and the indices
        // below would reach behind the list.
        if (times.size() != 13) continue;
        // The pictures 5, 6 and 7 go, counted from 0, and 9 remain.
        DeleteMovieSegment(movie, times[5], times[8] - times[5]);
        // Taken in the first scale and used in the second, so the edits in it are converted as
        // well.
        const MovieEditState state = NewMovieEditState(movie);
        SetMovieTimeScale(movie, after);
        hasOnly(9, "cut");
        UseMovieEditState(movie, state);
        DisposeMovieEditState(state);
        times = hasOnly(9, "undone");
        if (times.size() != 10) continue;
        SetMovieSelection(movie, times[2], times[4] - times[2]);
        const Movie clip = CutMovieSelection(movie);
        SetMovieSelection(movie, GetMovieDuration(movie), 0);
        PasteMovieSelection(movie, clip);
        DisposeMovie(clip);
        times = hasOnly(9, "moved");
        if (times.size() != 10) continue;
        // Two pictures last three times as long, which changes neither their number nor the least
        // duration.
        ScaleMovieSegment(movie, times[1], times[3] - times[1], 3 * (times[3] - times[1]));
        hasOnly(9, "slow");
      }
    }
  }
}

// What was rounded in one of them stayed, and became an edit of its own in the next. A clip had pictures twice then.
TEST(TimeScales, AddNothingHoweverOftenTheyChange) {
  constexpr std::size_t pictures = 12;
  for (const TimeScale ofMedia : {2400, 24000, 30000}) {
    const PictureMovie movie;
    SetMovieTimeScale(movie, ofMedia);
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
    for (std::size_t i = 0; i < pictures; ++i)
      track.add({i % 2 == 0 ? red : green}, ofMedia == 2400 ? 100 : 1001);
    SetMovieTimeScale(movie, 600);
    std::vector<TimeValue> times = beginnings(track);
    // The additional unit keeps the speed from being exactly one half, so there is something to
    // round when the scale changes.
    ScaleMovieSegment(movie, times[4], times[8] - times[4], 2 * (times[8] - times[4]) + 1);
    // Each scale starts from what the one before has left, so errors can add up.
    for (const TimeScale scale : {1000, 2997, 30000, 24000, 600, 2997, 24000}) {
      SetMovieTimeScale(movie, scale);
      SCOPED_TRACE(testing::Message() << ofMedia << " in " << scale << ": " << editsOf(track));
      EXPECT_EQ(beginnings(track).size(), pictures + 1);
      EXPECT_LE(GetTrackEditCount(track), 6)
          << "three parts, each of which may need one for its last picture";
      SetMovieSelection(movie, 0, GetMovieDuration(movie));
      const Movie clip = CopyMovieSelection(movie);
      EXPECT_EQ(beginnings(GetMovieIndTrack(clip, 1)).size(), pictures + 1)
          << editsOf(GetMovieIndTrack(clip, 1));
      DisposeMovie(clip);
    }
  }
}

// The tracks of old files may each count in their own scale, and wait for a time of the movie.
TEST(TimeScales, OfOldTracksBecomeThatOfTheMovie) {
  TestHandler handler;
  TestMovie movie;
  Track track = movie.addMedia();
  // 100 units at 50 a second are two seconds, or 1200 units of the movie. The offset counts in
  // units of the movie already and becomes an empty edit, which makes 1500 in all. The track is
  // converted although the movie already has this scale.
  setEdits(track, {{100, 0, 0x10000}});
  (*track)->timeScale = 50;
  (*track)->timeOffset = 300;
  ASSERT_EQ(SetMovieTimeScale(movie, 600), noErr);
  EXPECT_EQ(editsOf(track), "300@- 1200@0");
  EXPECT_EQ((*track)->timeScale, 0);
  EXPECT_EQ(GetMovieDuration(movie), 1500);
}

TEST(TimeScales, OfAMediaChangeItsSpeed) {
  Film film("rgb");
  ASSERT_EQ(film.plays(), "rgb");
  Track track = GetMovieIndTrack(film, 1);
  // The samples keep their 30 units, which now last a tenth of a second instead of a twentieth.
  // The edit keeps its 30 units of the movie, so it must run at twice the speed to show all three
  // pictures.
  ASSERT_EQ(SetMediaTimeScale(GetTrackMedia(track), 300), noErr);
  EXPECT_EQ(editsOf(track), "30@0*2.00");
  EXPECT_EQ(film.plays(), "rgb");
  EXPECT_EQ(SetMediaTimeScale(GetTrackMedia(track), 0), paramErr);
}

// 30000 / 1001 frames a second, in a film that counts in 600ths.
TEST(TimeScales, OfCopiedFramesRoundEachBeginning) {
  const PictureMovie source, film;
  SetMovieTimeScale(source, 30000);
  SetMovieTimeScale(film, 600);
  const MemoryTrack from(source, 'vide', {0, 0, 1, 1}), to(film, 'vide', {0, 0, 1, 1});
  // A frame lasts 20.02 units of the film. 200 durations rounded to 20 would make 4000, while
  // rounded beginnings lead to 4004.
  for (int i = 0; i < 200; ++i) from.add({red}, 1001);
  to.add({red}, 600);
  ASSERT_EQ(InsertTrackSegment(from, to, 0, 200 * 1001, 600), noErr);
  EXPECT_EQ(GetMediaDuration(to.media), 600 + 4004);
}

TEST(MovieDuration, IsThatOfTheLongestTrack) {
  Film film("rgb");
  Track longer = film.addTrack("rgbrgb");
  EXPECT_EQ(GetMovieDuration(film), 60);
  SetMovieActiveSegment(film, 10, 10);
  DeleteTrackSegment(longer, 0, 20);
  EXPECT_EQ(GetMovieDuration(film), 40);
  EXPECT_EQ(GetTimeBaseStopTime(GetMovieTimeBase(film), 600, nullptr), 20)
      << "the active segment ends earlier";
  DisposeMovieTrack(longer);
  EXPECT_EQ(GetMovieDuration(film), 30);
}

TEST(MovieDuration, IsAllThatCanPlay) {
  Film film("rgbrgb");
  const MovieEditState before = NewMovieEditState(film);
  const auto played = [&] {
    TimeValue start = 0, duration = 0;
    GetMovieActiveSegment(film, &start, &duration);
    const TimeBase base = GetMovieTimeBase(film);
    return std::vector<TimeValue>{start, duration, GetTimeBaseStartTime(base, 600, nullptr),
                                  GetTimeBaseStopTime(base, 600, nullptr)};
  };
  SetMovieActiveSegment(film, 20, 30);
  // The movie now ends at 30, which leaves 10 units of the segment from 20 to 50.
  DeleteMovieSegment(film, 30, 30);
  EXPECT_EQ(played(), (std::vector<TimeValue>{20, 10, 20, 30}));
  // The segment gets its full length back, so cutting the movie shorter must not lose it for good.
  UseMovieEditState(film, before);
  EXPECT_EQ(played(), (std::vector<TimeValue>{20, 30, 20, 50}));
  // The movie ends at 10, before the segment begins. The segment then reads as unset, and the time
  // base covers the whole movie.
  DeleteMovieSegment(film, 10, 50);
  EXPECT_EQ(played(), (std::vector<TimeValue>{-1, -1, 0, 10})) << "nothing is left of the part that played";
}

TEST(TrackSettings, NumbersAreUnique) {
  TestMovie movie;
  Track first = movie.addTrack(), second = movie.addTrack();
  // The tracks were numbered 1 and 2 when they were added. 2 is taken and 0 is refused, but a
  // track may be given the number that it has.
  EXPECT_EQ(SetTrackID(first, 2), paramErr);
  EXPECT_EQ(SetTrackID(first, 0), paramErr);
  EXPECT_EQ(SetTrackID(first, 1), noErr);
  EXPECT_EQ(SetTrackID(second, 70), noErr);
  // A new track gets one more than the highest number, even where lower ones are free.
  EXPECT_EQ(GetTrackID(movie.addTrack()), 71);
  EXPECT_EQ(SetTrackVolume(first, -5), noErr);
  EXPECT_EQ(GetTrackVolume(first), -5);
}

// Each run is one that a film can have.
TEST(TimeScales, ListNoneOfTheManySamplesThatAFilmClaims) {
  Owned<KMSampleTable> table;
  ASSERT_EQ(KMSampleTableCreateMutable(nullptr, 600, nullptr, table.out()), noErr);
  std::vector<KMSampleTableEntry> runs(100);
  for (std::size_t i = 0; i < runs.size(); ++i) {
    runs[i].numberOfSamples = 1 << 16;
    runs[i].dataSize = 1 << 16;
    // Durations of 1 and 2 in turn keep neighbouring runs apart. A unit becomes 1.67 units, so
    // exact beginnings would need durations that change from sample to sample, among 6,553,600
    // samples. The table may not get more entries than the 100 it had.
    runs[i].decodeDuration = static_cast<TimeValue64>(i % 2 + 1);
  }
  ASSERT_EQ(replaceEntries(table, runs), noErr);
  EXPECT_EQ(setTimeScale(table, 0, 1001, nullptr), noErr);
  EXPECT_EQ(KMSampleTableGetTimeScale(table), 1001);
  EXPECT_LE(KMSampleTableGetNumberOfEntries(table), runs.size());
}
