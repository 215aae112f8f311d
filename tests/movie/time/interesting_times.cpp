/*
 * Asks tracks, movies and media for the next boundary of a sample or an edit, forward and
 * backward, and compares time, duration and error with what is expected. Small helpers wrap the
 * calls so that one Answer holds the whole result, and build tracks of equal samples, to which the
 * tests then give edits. A boundary is looked for from a given time in the direction of the rate;
 * the flags say what counts as one and whether the given time itself may be the answer.
 */
#include "kinemo/interesting_times.h"

#include "movie/media.h"
#include "movie/records.h"
#include "tests/movie/video.h"

namespace {

// Comparison includes the error, so an expected Answer written with two values also demands noErr.
struct Answer {
  TimeValue time, duration;
  OSErr error = noErr;
  bool operator==(const Answer&) const = default;
};
// Lets a failed comparison show its values in the test's output.
std::ostream& operator<<(std::ostream& out, const Answer& answer) {
  return out << answer.time << " for " << answer.duration << ", error " << answer.error;
}

// Finding no further boundary is an answer, not an error. A time outside the movie gives the same
// -1 and 0, but with an error code.
constexpr Answer none{-1, 0};
constexpr Fixed forward = 0x10000, backward = -0x10000;

// A type of 0 passes a count of 0, which asks for tracks of whatever type. The answer starts with
// sevens, so a call that leaves its results unwritten does not pass for one that found nothing.
// The error is read at once, before another call can replace it.
Answer inMovie(Movie movie, int flags, TimeValue time, Fixed rate, OSType type = 0) {
  Answer answer{7, 7};
  GetMovieNextInterestingTime(movie, static_cast<std::int16_t>(flags), type ? 1 : 0, &type, time, rate,
                              &answer.time, &answer.duration);
  answer.error = GetMoviesError();
  return answer;
}

Answer inTrack(Track track, int flags, TimeValue time, Fixed rate) {
  Answer answer{7, 7};
  GetTrackNextInterestingTime(track, static_cast<std::int16_t>(flags), time, rate, &answer.time,
                              &answer.duration);
  answer.error = GetMoviesError();
  return answer;
}

// A track that plays samples of one length, as long as the movie's own time goes.
MemoryTrack withSamples(Movie movie, int count, TimeValue duration) {
  MemoryTrack track(movie, 'vide', {0, 0, 4, 4});
  for (int i = 0; i < count; ++i) track.add({red}, duration);
  return track;
}

}  // namespace

TEST(InterestingTimes, AreSampleAndEditBoundaries) {
  const PictureMovie movie;
  const MemoryTrack frames = withSamples(movie, 10, 10);
  // Nothing, then a part that begins and ends inside a sample, then the whole.
  const MemoryTrack edited = withSamples(movie, 10, 10);
  // An edit is its length in the movie, its start in the media and its rate; -1 as the start means
  // that nothing plays. From 20 to 40 the track shows media 15 to 35, so samples change at 25 and
  // 35, and at 40 the media begins again.
  setEdits(edited, {{20, -1, 0x10000}, {20, 15, 0x10000}, {100, 0, 0x10000}});
  // In two parts, but nothing is left out between them.
  const MemoryTrack split = withSamples(movie, 3, 10);
  // At 15 a new edit begins in the middle of a sample. It is a boundary for edits, but not for
  // samples, which change at 10 and 20.
  setEdits(split, {{15, 0, 0x10000}, {15, 15, 0x10000}});
  // At half speed, up to the moment in which the second sample begins.
  const MemoryTrack slow = withSamples(movie, 2, 10);
  // Media time 10 is 4 units after 6 and takes 8 units of the movie at half speed. The edit is 9
  // long, so the second sample is seen for 1.
  setEdits(slow, {{9, 6, 0x8000}});
  // Disabled tracks can still be asked themselves but do not count for the movie, whose answers
  // then match those of the first track. The movie's length is set to 100 for the same reason, as
  // the edited track is 140 long.
  for (Track track : {edited.track, split.track, slow.track}) SetTrackEnabled(track, false);
  (*movie.movie)->duration = 100;

  constexpr int sample = nextTimeMediaSample, edge = nextTimeEdgeOK, edit = nextTimeTrackEdit;
  struct Case {
    Track track;
    int flags;
    TimeValue from;
    Fixed rate;
    Answer expected;
  };
  // Without the edge flag a boundary at the starting time is passed over: from 10 the answer is
  // 20, with the flag it is 10. The end of the track at 100 is a boundary for edits, with a
  // duration of 0, but not for samples.
  const Case cases[] = {
      {frames, sample, 0, forward, {10, 10}},
      {frames, sample, 10, forward, {20, 10}},
      {frames, sample | edge, 10, forward, {10, 10}},
      {frames, sample | edge, 11, forward, {20, 10}},
      {frames, sample, 90, forward, none},
      {frames, sample, 100, forward, none},
      {frames, edit, 95, forward, {100, 0}},
      {frames, edit | edge, 100, forward, {100, 0}},
      {frames, sample, 10, backward, {0, 0}},
      {frames, sample, 15, backward, {10, 10}},
      {frames, sample, 100, backward, {90, 10}},
      {frames, sample, 0, backward, none},
      {frames, nextTimeSyncSample, 95, backward, {90, 10}},
      {edited, sample, 0, forward, {20, 5}},
      {edited, sample, 20, forward, {25, 10}},
      {edited, sample, 35, forward, {40, 10}},
      {edited, sample, 40, backward, {35, 10}},
      {edited, sample, 24, backward, {20, 0}},
      {edited, sample, 20, backward, none},
      {edited, edit, 30, forward, {40, 100}},
      {edited, edit, 30, backward, {20, 20}},
      {edited, edit, 20, backward, {0, 0}},
      {split, sample, 10, forward, {20, 10}},
      {split, sample, 20, backward, {10, 10}},
      {split, edit, 10, forward, {15, 15}},
      {slow, sample, 0, forward, {8, 1}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(inTrack(c.track, c.flags, c.from, c.rate), c.expected)
        << (c.track == frames   ? "frames"
            : c.track == edited ? "edited"
            : c.track == split  ? "split"
                                : "slow")
        << ", flags " << c.flags << " from " << c.from << (c.rate < 0 ? " backward" : "");
    if (c.track == frames) {
      EXPECT_EQ(inMovie(movie, c.flags, c.from, c.rate), c.expected)
          << "movie, flags " << c.flags << " from " << c.from;
    }
  }
}

// A boundary is where the next picture is shown first, also when it begins between two units of the movie.
TEST(InterestingTimes, ShowTheNextSampleWhenScalesDoNotDivide) {
  const PictureMovie movie;
  const MemoryTrack track = withSamples(movie, 9, 100);
  (*track.media)->timeScale = 1001;  // a sample lasts 59.94 units of the movie
  // The edit starts in the middle of the first sample, so the second begins 50 media units later,
  // at 29.97 in the movie. The next whole unit, 30, is the first that shows it.
  setEdits(track, {{300, 50, 0x10000}});
  std::vector<TimeValue> found;
  // Each answer is the start of the next search, and the -1 for no further boundary ends the loop.
  for (TimeValue time = 0; (time = inTrack(track, nextTimeMediaSample, time, forward).time) >= 0;) {
    found.push_back(time);
    const TimeValue64 now = TrackTimeToMediaTime(time, track), before = TrackTimeToMediaTime(time - 1, track);
    // Dividing by 100 gives the number of the sample. At 30 the media stands at 100, which is
    // sample 1, and at 29 it is at 98, still sample 0.
    EXPECT_NE(now / 100, before / 100) << "at " << time;
  }
  EXPECT_EQ(found, (std::vector<TimeValue>{30, 90, 150, 210, 270}));
  EXPECT_EQ(inTrack(track, nextTimeMediaSample, 90, backward).time, 30);
}

TEST(InterestingTimes, OfAMovieAreThoseOfItsTracks) {
  const PictureMovie movie;
  // The returned object is dropped at once; the track itself stays in the movie, as the answers
  // with boundaries at 30 show.
  withSamples(movie, 10, 10);
  const MemoryTrack text(movie, 'text', {0, 0, 4, 4});
  const OwnedHandle description(QRMemNewHandleClear(sizeof(SampleDescription)));
  reinterpret_cast<SampleDescription*>(*Handle{description})->size = sizeof(SampleDescription);
  // The length is given because the text starts with a zero byte, at which a plain C string would
  // end.
  text.add(description, std::string("\0\1a", 3), 25);
  text.add(description, std::string("\0\1b", 3), 25);

  // The text changes at 25, and the next boundary of either track is the picture at 30, so the
  // duration is 5. Asked for text alone, the next line gets the full 25.
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 20, forward), (Answer{25, 5}));
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 20, forward, 'text'), (Answer{25, 25}));
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 30, forward, 'text'), (Answer{50, 50})) << "it ends there";
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample | nextTimeEdgeOK, 50, forward, 'text'), (Answer{50, 50}));
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 90, backward, 'text'), (Answer{50, 25}));
  // No track has this type, which is an error and not just an empty answer.
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 0, forward, 'soun'), (Answer{-1, 0, -2030}));
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 101, forward), (Answer{-1, 0, noSampleAtTime}));
  EXPECT_EQ(inMovie(nullptr, nextTimeMediaSample, 0, forward), (Answer{-1, 0, invalidMovie}));
  SetTrackEnabled(text, false);
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 20, forward), (Answer{30, 10}));
}

TEST(InterestingTimes, OfATrackWithoutMediaAreItsEdits) {
  const PictureMovie movie;
  // The track keeps its length of 100 without its media. No sample is left to find, but its end is
  // still a boundary for edits.
  DisposeTrackMedia(withSamples(movie, 10, 10).media);
  EXPECT_EQ(inMovie(movie, nextTimeMediaSample, 0, forward), none);
  EXPECT_EQ(inMovie(movie, nextTimeTrackEdit, 0, forward), (Answer{100, 0}));
}

TEST(InterestingTimes, LieInTheActiveSegment) {
  const PictureMovie movie;
  const MemoryTrack track = withSamples(movie, 5, 70);
  setEdits(track, {{70, 0, 0x10000}, {70, 70, 0x10000}, {210, 140, 0x10000}});
  // The segment runs from 100 to 200. Its start counts as a boundary although the samples change
  // at 70 and 140, and durations are cut at its end: from 140 there are 60 left instead of 70. The
  // change at 210 lies outside and is not found.
  SetMovieActiveSegment(movie, 100, 100);
  struct Case {
    int flags;
    TimeValue from;
    Fixed rate;
    Answer expected;
  };
  const Case cases[] = {
      {nextTimeMediaSample, 50, forward, {100, 40}},   {nextTimeMediaSample, 0, forward, {100, 40}},
      {nextTimeMediaSample, 110, forward, {140, 60}},  {nextTimeMediaSample, 150, forward, none},
      {nextTimeMediaSample, 300, backward, {140, 40}}, {nextTimeMediaSample, 100, backward, none},
      {nextTimeTrackEdit, 0, forward, {100, 40}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(inMovie(movie, c.flags, c.from, c.rate), c.expected) << "movie from " << c.from;
    EXPECT_EQ(inTrack(track, c.flags, c.from, c.rate), c.expected) << "track from " << c.from;
  }
  // With this flag the segment plays no part, and the first change of sample at 70 is found again.
  const int everywhere = nextTimeMediaSample | nextTimeIgnoreActiveSegment;
  EXPECT_EQ(inMovie(movie, everywhere, 0, forward), (Answer{70, 70}));
}

TEST(InterestingTimes, OfMediaAreInItsOwnTime) {
  const PictureMovie movie;
  const MemoryTrack track = withSamples(movie, 3, 10);
  constexpr std::int16_t sample = nextTimeMediaSample;
  TimeValue time = 0, duration = 0;
  GetMediaNextInterestingTime(track.media, sample, 10, forward, &time, &duration);
  EXPECT_EQ((Answer{time, duration}), (Answer{20, 10}));
  // The duration may be left out.
  GetMediaNextInterestingTime(track.media, sample, 30, backward, &time, nullptr);
  EXPECT_EQ(time, 20);
  // Media has no edits, so asking for them is refused.
  GetMediaNextInterestingTime(track.media, nextTimeTrackEdit, 30, forward, &time, &duration);
  EXPECT_EQ((Answer{time, duration, GetMoviesError()}), (Answer{-1, 0, paramErr}));
  TimeValue64 time64 = 0, duration64 = 0;
  // 31 lies beyond the three samples, which end at 30.
  GetMediaNextInterestingDecodeTime(track.media, sample, 31, forward, &time64, &duration64);
  EXPECT_EQ(GetMoviesError(), noSampleAtTime);
  EXPECT_EQ(time64, -1);

  // From here on the media's display time begins at 5: asking from 4 fails, while from 5 the
  // sample at 10 is found.
  EXPECT_EQ(SetMediaBoundaryTimes_priv(track.media, 30, 5, 35, 0, true), noErr);
  GetMediaNextInterestingDisplayTime(track.media, sample, 4, forward, &time64, &duration64);
  EXPECT_EQ(GetMoviesError(), noSampleAtTime) << "before it begins";
  GetMediaNextInterestingDisplayTime(track.media, sample, 5, forward, &time64, &duration64);
  EXPECT_EQ(time64, 10);
  EXPECT_EQ(duration64, 10);
}
