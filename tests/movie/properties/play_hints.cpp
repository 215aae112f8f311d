/*
 * Checks how playback hints and load settings reach the media handlers. The fake handler records
 * its calls as words, and told() returns the record and empties it, so a bare call drops what the
 * setup left behind. Movie hints go straight down to the media, while load settings wait in the
 * track until it is preloaded.
 */
#include "kinemo/play_hints.h"

#include "foundation/movies_error.h"
#include "kinemo/legacy.h"
#include "movie/records.h"
#include "movie/track.h"
#include "tests/movie/edit_lists.h"
#include "tests/movie/test_handler.h"

TEST(PlayHints, GoToTheMedia) {
  TestHandler handler;
  TestMovie movie;
  Track first = movie.addMedia(), second = movie.addMedia();
  SetMediaPlayHints(GetTrackMedia(first), 0xFF, 0x0F);
  handler.told();
  // The second number is a mask: only its bits change. The first media held 0xFF & 0x0F = 0x0F;
  // clearing 0x31 leaves 0x0E, and adding 0x30 gives 0x3E. The log shows the same pair in decimal.
  SetMoviePlayHints(movie, 0x30, 0x31);
  EXPECT_EQ(handler.told(), "hints48/49 hints48/49");
  std::uint32_t hints = 0;
  GetMediaPlayHints(GetTrackMedia(first), &hints);
  EXPECT_EQ(hints, 0x3Eu);
  EXPECT_EQ((*movie)->info.playHints, 0x30u);
  GetMediaPlayHints(GetTrackMedia(first), nullptr);
  EXPECT_EQ(GetMoviesError(), paramErr);

  SetTrackEnabled(second, false);
  SetMovieVideoOutput(movie, nullptr);
  // One word for two media: the disabled track's handler is not told.
  EXPECT_EQ(handler.told(), "video");
}

TEST(PlayHints, AreAppliedWhenATrackIsPreloaded) {
  TestHandler handler;
  TestMovie movie;
  Track track = movie.addMedia();
  ClearMovieChanged(movie);
  SetTrackLoadSettings(track, -1, 5, preloadOnlyIfEnabled, 0x20);
  EXPECT_EQ(GetTrackSeed(track), 1u);
  TimeValue time = 0, duration = 0;
  std::uint32_t flags = 0, hints = 0;
  GetTrackLoadSettings(track, &time, &duration, &flags, &hints);
  GetTrackLoadSettings(track, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(time, -1);
  EXPECT_EQ(duration, 5);
  EXPECT_EQ(flags, preloadOnlyIfEnabled);
  EXPECT_EQ(hints, 0x20u);
  SetTrackEnabled(track, false);
  handler.told();
  EXPECT_EQ(preloadTrack(track, false), noErr);
  EXPECT_EQ(preloadTrack(track, true), noErr);
  EXPECT_EQ(handler.told(), "hints32/32");

  // Start -1 means the whole track, so the 5 is ignored and the edit's media time 30 and length
  // 600 are loaded. Start 100 is movie time, which the edit maps to 130.
  setEdits(track, {{600, 30, 0x10000}});
  SetTrackLoadSettings(track, -1, 5, preloadAlways, 0);
  EXPECT_EQ(preloadTrack(track, false), noErr);
  SetTrackLoadSettings(track, 100, 5, preloadAlways, 0);
  EXPECT_EQ(preloadTrack(track, false), noErr);
  EXPECT_EQ(preloadTrack(track, true), noErr);
  EXPECT_EQ(handler.told(), "load30+600 load130+5 loaded");
}

TEST(RetiredCalls, StillAnswer) {
  char buffer[17];
  std::memset(buffer, 'x', sizeof buffer);
  EXPECT_EQ(KMGetStashedData(0, 0, 0, 0, 0, buffer, 16), paramErr);
  EXPECT_EQ(buffer[15], 0);
  // Byte 16 lies just past the size passed in and must stay untouched.
  EXPECT_EQ(buffer[16], 'x');
  EXPECT_EQ(KMBandwidthRequest(1, buffer), noErr);
  EXPECT_EQ(KMAddStashedData(), paramErr);

  // Sets an error beforehand, to show that the next two calls leave it alone.
  RSetMoviesError_priv(-108);
  EXPECT_EQ(KMSPresPreview64(1, buffer), unimplementedEntry);
  EXPECT_EQ(NewKMSTrackHinterProgressUPP(buffer), nullptr);
  EXPECT_EQ(GetMoviesError(), memFullErr);
}
