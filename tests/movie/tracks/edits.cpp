/*
 * Checks how a track's edit list maps times of the track to times of its media and back. The
 * fixture writes edit lists straight into the track's records, and the tests then ask for media
 * times, edit numbers, rates, offsets and the place where a sample is shown. A media time of -1
 * marks an empty edit, and -1 is also the answer where nothing plays. Movie and track times are in
 * 600ths of a second, so most expected values are the distance into an edit times media scale /
 * 600 times the rate.
 */
#include "movie/edits.h"

#include <algorithm>
#include <cstring>

#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/records.h"
#include "tests/movie/test_handler.h"

namespace {

constexpr Fixed normalSpeed = 0x10000;

// A track of a movie of scale 600, whose media has as much to show as its last edits need.
class Edits : public testing::Test {
 protected:
  Track trackOf(TimeScale mediaScale, std::initializer_list<TrackEditEntry> edits) {
    Track track = movie.addMedia(mediaScale);
    (*track)->duration = 0;
    (*track)->edits.count = static_cast<std::int32_t>(edits.size());
    // The list must have its new size before the edits are copied into it.
    QRMemSetHandleSize((*track)->edits.list, static_cast<Size>((edits.size() + 1) * sizeof(TrackEditEntry)));
    std::copy(edits.begin(), edits.end(), trackEdits(track));
    for (const TrackEditEntry& edit : edits) (*track)->duration += edit.trackDuration;
    (*(*track)->media)->displayEndTime = 20000;
    return track;
  }

  TestHandler handler;
  TestMovie movie;
};

}  // namespace

TEST_F(Edits, SayWhatPlaysWhen) {
  // One unit of the track is 73.5 of the media. 250 is 150 into the second edit, so 11025; 310 is
  // 10 into the third at double rate, so 1000 + 1470. An edit of rate 0 is counted as at normal
  // speed: 410 gives 1000 + 735.
  Track track = trackOf(44100, {{100, -1, normalSpeed},
                                {200, 0, normalSpeed},
                                {100, 1000, 2 * normalSpeed},
                                {100, 1000, 0},
                                {100, 19000, normalSpeed}});
  // 599 would be past the media's end and is held at 19999, the last time before displayEndTime.
  // The times jump back and forth and 50 comes twice, so an answer must not depend on the one
  // before.
  struct {
    TimeValue time, expected;
    std::int32_t edit;
  } const cases[] = {{-1, -1, 0},     {0, -1, 1},      {50, -1, 1},    {100, 0, 2},    {250, 11025, 2},
                     {599, 19999, 5}, {600, -1, 0},    {310, 2470, 3}, {410, 1735, 4}, {50, -1, 1},
                     {502, 19147, 5}, {299, 14627, 2}, {300, 1000, 3}, {400, 1000, 4}};
  for (const auto& c : cases) {
    EXPECT_EQ(TrackTimeToMediaTime(c.time, track), c.expected) << c.time;
    EXPECT_EQ(TrackTimeToMediaDisplayTime(c.time, track), c.expected) << c.time;
    EXPECT_EQ(GetTrackEditIndex(track, c.time), c.edit) << c.time;
  }
  // Its low 32 bits are 100, which would lie in the second edit if the time were cut short.
  EXPECT_EQ(TrackTimeToMediaDisplayTime(0x100000064, track), -1);
  EXPECT_EQ(TrackTimeToMediaTime(100, nullptr), -1);
  EXPECT_EQ(GetMoviesError(), invalidTrack);

  (*movie)->activeSegment = {150, 250};
  // 149 and 250 are outside the active segment and 150 is inside. TrackTimeToMediaTimePriv, given
  // 1 below, still finds 250.
  EXPECT_EQ(TrackTimeToMediaTime(149, track), -1);
  EXPECT_EQ(TrackTimeToMediaTime(150, track), 3675);
  EXPECT_EQ(TrackTimeToMediaTime(250, track), -1);
  EXPECT_EQ(TrackTimeToMediaTimePriv(250, track, 1), 11025);
}

TEST_F(Edits, OfLongMediaReachPast32Bits) {
  Track track = trackOf(2000000000, {{6000, 2000000000, normalSpeed}});
  (*(*track)->media)->displayEndTime = 30000000000;
  // 1200 is two seconds, so 4000000000 after the edit's start at 2000000000. The call with a
  // 32-bit result stops at INT32_MAX.
  EXPECT_EQ(TrackTimeToMediaDisplayTime(1200, track), 6000000000);
  EXPECT_EQ(TrackTimeToMediaTime(1200, track), INT32_MAX);
}

TEST_F(Edits, DescribeThemselves) {
  Track track = trackOf(1200, {{100, -1, normalSpeed}, {200, 30, 2 * normalSpeed}});
  TimeValue start = 0, duration = 0, mediaTime = 0, mediaDuration = 0;
  Fixed rate = 0;
  EXPECT_EQ(GetTrackEditInfo(track, 2, &start, &duration, &mediaTime, &mediaDuration, &rate), noErr);
  EXPECT_EQ(start, 100);
  EXPECT_EQ(duration, 200);
  EXPECT_EQ(mediaTime, 30);
  // 200 of the track are 400 at the media's scale of 1200, and 800 at double rate.
  EXPECT_EQ(mediaDuration, 800);
  EXPECT_EQ(rate, 2 * normalSpeed);
  // Edits are numbered from 1, so with two of them 0 and 3 are just outside.
  for (std::int32_t index : {0, 3}) {
    EXPECT_EQ(GetTrackEditInfo(track, index, nullptr, nullptr, nullptr, nullptr, nullptr), noEditAtIndex);
    EXPECT_EQ(GetMoviesError(), noErr) << "it is not recorded";
  }
  EXPECT_EQ(GetTrackEditRate64(track, 299), 2 * normalSpeed);
  EXPECT_EQ(GetTrackEditRate64(track, -0x100000000), 0);
  EXPECT_EQ(GetMoviesError(), noSampleAtTime);
  EXPECT_EQ(GetTrackEditRate64(track, 0x100000000), 0);
  EXPECT_EQ(GetMoviesError(), needs64BitCall);
}

TEST_F(Edits, CanLetTheTrackWait) {
  Track track = trackOf(600, {{100, -1, normalSpeed}, {200, 0, normalSpeed}});
  // The offset is the length of the empty edit at the start. Setting it changes the track's
  // duration too, 30 + 200 below, and an offset of 0 removes that edit.
  EXPECT_EQ(GetTrackOffset(track), 100);
  EXPECT_EQ(TrackTimeToMediaTime(150, track), 50);
  SetTrackOffset(track, 30);
  EXPECT_EQ((*track)->duration, 230);
  EXPECT_EQ(TrackTimeToMediaTime(150, track), 120);
  SetTrackOffset(track, -1);
  EXPECT_EQ(GetMoviesError(), badDuration);
  SetTrackOffset(track, 0);
  EXPECT_EQ(GetTrackEditCount(track), 1);
  EXPECT_EQ(GetTrackOffset(track), 0);
  EXPECT_EQ(TrackTimeToMediaTime(150, track), 150);
}

TEST_F(Edits, SayWhenASampleIsPresented) {
  // The second edit shows media 50 to 150 at 100, the third 0 to 100 at 200. Sample 60 is
  // therefore found at 110 going forward and at 260 going back from the end. Sample 45 lasts until
  // 55, which plays at 105.
  Track track = trackOf(600, {{100, -1, normalSpeed}, {100, 50, normalSpeed}, {100, 0, normalSpeed}});
  handler.sampleDuration = 10;
  struct {
    TimeValue sample, from;
    std::int32_t direction;
    TimeValue expected;
  } const cases[] = {
      {60, 0, 1, 110},                     // in the first edit that shows it
      {60, 300, -1, 260}, {0, 0, 1, 200},  // the empty edit shows nothing
      {45, 0, 1, 105},                     // only its end
      {500, 0, 1, -1},    {60, 50, -1, -1},
  };
  for (const auto& c : cases) {
    handler.sampleStart = c.sample;
    TimeValue found = 0;
    EXPECT_EQ(FindTrackSampleID_priv(track, 7, c.from, c.direction, &found), noErr);
    EXPECT_EQ(found, c.expected) << c.sample << ' ' << c.from;
  }
  TimeValue found = 0;
  EXPECT_EQ(FindTrackSampleID_priv(track, 8, 0, 1, &found), noSuchSample);
  // The track ends at 300, so 301 is refused, and the result is set to -1.
  EXPECT_EQ(FindTrackSampleID_priv(track, 7, 301, 1, &found), invalidTrack);
  EXPECT_EQ(found, -1);
}

TEST_F(Edits, ConvertBetweenScales) {
  Track track = movie.addMedia(1000);
  Media media = GetTrackMedia(track);
  // Half a second at half speed is 250 of the media's 1000. A rate of 0 below is counted as normal
  // speed.
  EXPECT_EQ(trackToMediaTime(track, 300, normalSpeed / 2), 250);
  EXPECT_EQ(mediaToTrackTime(media, 250, normalSpeed / 2), 300);
  EXPECT_EQ(mediaToTrackTime(media, -250, 0), -150);
  EXPECT_EQ(MovieTimeScaleToMediaTimeScale(movie, media, 1), 2) << "a finer scale rounds up";
  EXPECT_EQ(MediaTimeScaleToMediaTimeScale_priv(media, GetTrackMedia(movie.addMedia(10)), 999), 9);
}

TEST_F(Edits, ShowEachPictureWhenTheyArePlayedFasterOrSlower) {
  const Track slides = movie.addMedia(1);  // one in each second
  // A picture lasts 600 units at normal speed, so 150 at four times and 800 at three quarters. It
  // must appear exactly at its first unit, with the one before still shown one unit earlier, so
  // rounding may not move it either way.
  for (const auto& [rate, lasts] : {std::pair{4 * normalSpeed, 150}, {normalSpeed * 3 / 4, 800}}) {
    EXPECT_EQ(mediaToTrackTime(GetTrackMedia(slides), 1, rate), lasts);
    for (int slide = 1; slide < 10; ++slide) {
      EXPECT_EQ(trackToMediaTime(slides, slide * lasts, rate), slide);
      EXPECT_EQ(trackToMediaTime(slides, slide * lasts - 1, rate), slide - 1);
    }
  }
}
