/*
 * Checks how a media is made, replaced, cloned within its movie and disposed, and how its boundary
 * times are set and read back. Each test declares its handler before its movie, so by the rules of
 * C++ the handler is destroyed last. The handler injects errors, and its log and count of open
 * instances show what a media call did to it.
 */
#include "movie/media.h"

#include "host/clock.h"
#include "host/system.h"
#include "kinemo/error_numbers.h"
#include "movie/records.h"
#include "tests/movie/test_handler.h"

TEST(Media, BelongToTheirTrack) {
  TestHandler handler;
  TestMovie movie;
  Track track = movie.addTrack();
  // Each row after the first makes one more argument valid, so the errors show the order of the
  // checks: type, then scale, then track.
  struct {
    Track track;
    OSType type;
    TimeScale scale;
    OSErr error;
  } const refused[] = {
      {nullptr, 0, 0, -2006}, {nullptr, 'test', 0, noSampleAtTime}, {nullptr, 'test', 600, invalidTrack}};
  for (const auto& c : refused) {
    EXPECT_EQ(NewTrackMedia(c.track, c.type, c.scale, nullptr, 0), nullptr);
    EXPECT_EQ(GetMoviesError(), c.error);
  }
  Media media = NewTrackMedia(track, 'test', 44100, nullptr, 0);
  ASSERT_NE(media, nullptr);
  EXPECT_EQ(GetTrackMedia(track), media);
  EXPECT_EQ(GetMediaTrack(media), track);
  EXPECT_EQ(GetMediaTimeScale(media), 44100);
  EXPECT_EQ((*media)->defaultDataRefIndex, -1);
  EXPECT_NE((*media)->idleManager, nullptr);

  // A track holds one media, so this replaces the first: the old handle then points to null and
  // its handler is closed, which leaves one open instance.
  Media second = NewTrackMedia(track, 'test', 600, nullptr, 0);
  EXPECT_EQ(*media, nullptr);
  EXPECT_EQ(CountComponentInstances(handler.component), 1);
  DisposeTrackMedia(second);
  EXPECT_EQ((*track)->media, nullptr);
  EXPECT_EQ(CountComponentInstances(handler.component), 0);

  handler.initError = -43;
  EXPECT_EQ(NewTrackMedia(track, 'test', 600, nullptr, 0), nullptr);
  EXPECT_EQ(GetMoviesError(), fnfErr);
  EXPECT_EQ(CountComponentInstances(handler.component), 0);

  // Starts at 1 so that noErr proves that the call wrote its result.
  OSErr error = 1;
  media = PrivateNewTrackMedia_priv(track, 0, nullptr, 0, &error, nullptr, nullptr, 0);
  EXPECT_EQ(error, noErr);
  EXPECT_EQ((*track)->media, media) << "without a type, and so without a handler";
}

TEST(Media, ShareTheSamplesOfAnother) {
  TestHandler handler;
  TestMovie movie, other;
  Media source = GetTrackMedia(movie.addMedia(1000)), foreign = GetTrackMedia(other.addMedia());
  SetMediaBoundaryTimes(source, 5, 1, 6, -1, true);
  Track track = movie.addMedia();
  const auto clone = [&](Media from, std::uint32_t flags, OSErr expected) {
    OSErr error = 0;
    Media media = NewTrackMediaLocal_priv(track, 'test', 600, nullptr, 0, &error, nullptr, from, flags);
    EXPECT_EQ(error, expected);
    return media;
  };
  Media own = GetTrackMedia(track);
  EXPECT_EQ(clone(own, 1, paramErr), nullptr);
  EXPECT_EQ(GetTrackMedia(track), own) << "it was refused before anything happened";
  EXPECT_EQ(clone(foreign, 1, paramErr), nullptr);
  EXPECT_EQ(clone(source, 0, paramErr), nullptr);
  handler.told();
  // When the handler refuses to clone, it is closed again without an unclone.
  handler.cloneError = -5;
  EXPECT_EQ(clone(source, 1, -5), nullptr);
  EXPECT_EQ(handler.told(), "clone close");
  handler.cloneError = noErr;
  Media media = clone(source, 1, noErr);
  ASSERT_NE(media, nullptr);
  // The source's scale of 1000 wins over the 600 that was passed. The display duration is the end
  // less the start, 6 - 1 = 5.
  EXPECT_EQ(GetMediaTimeScale(media), 1000);
  EXPECT_EQ(GetMediaDisplayDuration(media), 5);
  EXPECT_EQ((*media)->cloneSourceTrackID, 1);
  handler.told();
  DisposeTrackMedia(media);
  EXPECT_EQ(handler.told(), "unclone close");
}

TEST(Media, TellTheirTimes) {
  TestHandler handler;
  TestMovie movie;
  Media media = GetTrackMedia(movie.addMedia());
  // The 32-bit getter still returns the duration when it reports display offsets, and pins what
  // does not fit: 0x80000000 is one more than INT32_MAX.
  struct {
    TimeValue64 duration;
    bool offsets;
    TimeValue expected;
    OSErr error;
  } const cases[] = {{500, false, 500, noErr},
                     {500, true, 500, -9461},
                     {0x80000000, false, INT32_MAX, needs64BitCall},
                     {-1, false, -1, noErr}};
  for (const auto& c : cases) {
    SetMediaBoundaryTimes(media, c.duration, 0, c.duration, 0, c.offsets);
    EXPECT_EQ(GetMediaDuration(media), c.expected);
    EXPECT_EQ(GetMoviesError(), c.error);
  }
  SetMediaBoundaryTimes(media, 10, 2, 12, -2, true);
  EXPECT_EQ(SetMediaDuration(media, 7), mediaIsReordered);
  TimeValue64 decode = 0, start = 0, end = 0, advance = 0;
  bool offsets = false;
  GetMediaBoundaryTimes(media, &decode, &start, &end, &advance, &offsets);
  EXPECT_EQ(decode, 10);
  EXPECT_EQ(start, 2);
  EXPECT_EQ(end, 12);
  EXPECT_EQ(advance, -2);
  EXPECT_TRUE(offsets);

  // Without display offsets the decode duration and the display end should agree. The mismatch of
  // 10 and 12 is logged but stored, and SetMediaDuration works again because the offsets flag is
  // off.
  const LogRecorder log;
  SetMediaBoundaryTimes(media, 10, 0, 12, 0, false);
  EXPECT_EQ(SetMediaDuration(media, 7), noErr);
  EXPECT_TRUE(log.contains("nonZeroDisplayOffsets==false with inconsistent values"));
  EXPECT_TRUE(log.contains("decodeDuration (10) != displayEndTime (12)"));
  EXPECT_TRUE(log.contains("SetMediaDuration() shouldn't be called"));
  EXPECT_EQ(GetMediaDisplayEndTime(media), 7);
}
