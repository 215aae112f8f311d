/*
 * Checks the metering of volume and of frequency bands. Without an audio context the library asks
 * a track's media, whose settings can be seen in mediaSounds. With one, the messages to the
 * context are recorded in testSound, and sound is fed by calling the insert that the library
 * installed there. Levels are reported only while the movie's rate is not 0, so the tests set the
 * rate directly and put it back afterwards.
 */
#include "output/metering.h"

#include <cmath>

#include "movie/records.h"
#include "output/audio_context.h"
#include "tests/output/sound_movie.h"

namespace {

using Calls = TestSound::Calls;

// AudioVolumeLevels ends in an array of one level, so second provides the memory for the other
// channel right behind it. Both start at 1, which no test expects, so a level that was not written
// is noticed.
struct Levels {
  AudioVolumeLevels levels{2, {1}};
  float second = 1;
  bool operator==(const Levels& other) const {
    return levels.levels[0] == other.levels.levels[0] && second == other.second;
  }
};
Levels both(float level) { return {{2, {level}}, level}; }

}  // namespace

TEST(VolumeMetering, GoesThroughATrackWithoutAContext) {
  const SoundMovie movie;
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'dcly', true), propertyNotAvailable);
  Track const first = movie.add(), second = movie.add();
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'clay', true), noErr);
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'dcly', true), noErr);
  // Two kinds were turned on, but the media was told once. It is metered as long as at least one
  // kind is on.
  EXPECT_EQ(mediaSounds[0].meteringCalls, 1);
  EXPECT_EQ(mediaSounds[0].isMetered, 1);
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'clay', false), noErr);
  EXPECT_EQ(mediaSounds[0].isMetered, 1);

  Levels averages, peaks;
  EXPECT_EQ(GetMovieAudioVolumeLevels(movie, 'dcly', &averages.levels, &peaks.levels), noErr);
  // A level of -200 stands for silence.
  EXPECT_EQ(averages, both(-200)) << "the movie stands still";
  movie->rate = 1;
  EXPECT_EQ(GetMovieAudioVolumeLevels(movie, 'dcly', &averages.levels, &peaks.levels), noErr);
  EXPECT_EQ(averages, both(-6));
  EXPECT_EQ(peaks, both(-3));
  EXPECT_EQ(GetMovieAudioVolumeLevels(movie, 'clay', &averages.levels, nullptr), propertyNotAvailable);
  // Even when the call fails, the levels are filled with silence instead of keeping the old -6.
  EXPECT_EQ(averages, both(-200));
  EXPECT_EQ(GetMovieAudioVolumeLevels(movie, 'momx', nullptr, &peaks.levels), -4);
  EXPECT_EQ(peaks, both(-200));
  movie->rate = 0;

  DisposeTrackMedia(GetTrackMedia(first));
  EXPECT_EQ(mediaSounds[1].isMetered, 1) << "the other track takes over";
  DisposeTrackMedia(GetTrackMedia(second));
  // With the last track gone nothing is left to meter, and the kinds that were on are forgotten.
  EXPECT_EQ(movie->sound.metering.volumeTrack, nullptr);
  EXPECT_EQ(movie->sound.metering.volumeKinds, 0);
}

TEST(VolumeMetering, OfTheLibrarysOwnSoundNeedsAContext) {
  const SoundMovie movie;
  movie.add('soun');
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'dcly', true), propertyNotAvailable);
}

TEST(VolumeMetering, FollowsTheMovieToAnotherContext) {
  const SoundMovie movie;
  movie.connect();
  // The function told hands over the recorded calls and starts a new list, so this drops those
  // made while connecting.
  testSound.told();
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'clay', true), noErr);
  EXPECT_EQ(testSound.told(), (Calls{{'metr', 0}}));
  movie.connect();
  bool isEnabled = false;
  EXPECT_EQ(GetMovieAudioVolumeMeteringEnabled(movie, 'clay', &isEnabled), noErr);
  EXPECT_TRUE(isEnabled);
  const Calls calls = testSound.told();
  EXPECT_EQ(std::count(calls.begin(), calls.end(), TestSound::Call{'metr', 0}), 2) << "off there, on here";
  // The context now refuses messages. The error is passed on, and the setting has to stay as it
  // was.
  testSound.messageError = -1;
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'clay', false), -1);
  GetMovieAudioVolumeMeteringEnabled(movie, 'clay', &isEnabled);
  EXPECT_TRUE(isEnabled);
  testSound.messageError = noErr;

  const SoundMovie other;
  other.add();
  for (OSType kind : {'dcly', 'clay'}) SetMovieAudioVolumeMeteringEnabled(other, kind, true);
  other.connect();
  // The context takes over from the media, which is turned off. The two messages counted below are
  // one for each kind.
  EXPECT_EQ(mediaSounds[0].isMetered, 0);
  const Calls both = testSound.told();
  EXPECT_EQ(std::count(both.begin(), both.end(), TestSound::Call{'metr', 0}), 2);
}

TEST(FrequencyMetering, ListensToTheContext) {
  const SoundMovie movie;
  movie.connect();
  std::uint32_t bands = 10;
  ASSERT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'stmx', &bands), noErr);
  std::vector<float> middles(10);
  ASSERT_EQ(GetMovieAudioFrequencyMeteringBandFrequencies(movie, 'stmx', 10, middles.data()), noErr);
  EXPECT_NEAR(middles[0], 19.5, 0.1);
  // The number of bands has to match the 10 set before.
  EXPECT_EQ(GetMovieAudioFrequencyMeteringBandFrequencies(movie, 'stmx', 9, middles.data()), paramErr);
  EXPECT_EQ(GetMovieAudioFrequencyMeteringNumBands(movie, 'dcly', &bands), paramErr);

  // A tone of the highest frequencies on the right.
  std::vector<float> silence(1024), tone(1024);
  // The pattern 1, 1, -1, -1 repeats after four samples, which is a quarter of the sample rate.
  for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = i % 4 < 2 ? 1 : -1;  // 12,000 Hz
  struct {
    AudioBufferList list;
    // The list has room for one buffer, and the second has to follow it directly in memory. Each
    // holds 1024 floats of 4 bytes, thus 4096 bytes.
    AudioBuffer second;
  } sound{{2, {{1, 4096, silence.data()}}}, {1, 4096, tone.data()}};
  const AudioInsert& insert = testSound.insert;
  // Plays the part of the context, which would call the insert with the sound it is about to
  // output.
  insert.process(insert.refCon, nullptr, nullptr, 1024, &sound.list, nullptr);
  struct {
    AudioFrequencyLevels levels{2, 10, {}};
    // Two channels of 10 bands make 20 levels: one within the structure and 19 behind it.
    float others[19] = {};
  } levels;
  const auto loudest = [&] {
    EXPECT_EQ(GetMovieAudioFrequencyLevels(movie, 'stmx', &levels.levels), noErr);
    const float* const first = levels.levels.levels;
    // Levels 0 to 9 are the left channel and 10 to 19 the right one, so 19 is the highest band on
    // the right. When all are equal, max_element returns the first, hence 0 for a movie that
    // stands still.
    return std::max_element(first, first + 20) - first;
  };
  EXPECT_EQ(loudest(), 0) << "the movie stands still";
  movie->rate = 1;
  EXPECT_EQ(loudest(), 19);
  movie->rate = 0;

  bands = 200;
  EXPECT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'stmx', &bands), noErr);
  // The number is limited to 128, and the caller is told the one really used.
  EXPECT_EQ(bands, 128u);
  EXPECT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'none', &bands), paramErr);
  // No bands at all turns the metering off, after which asking for their number fails.
  bands = 0;
  EXPECT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'stmx', &bands), noErr);
  EXPECT_EQ(GetMovieAudioFrequencyMeteringNumBands(movie, 'stmx', &bands), paramErr);
}

TEST(FrequencyMetering, FollowsTheChannelsOfTheMovie) {
  const SoundMovie movie;
  const Track usual = movie.add(), wide = movie.add();
  mediaSounds[1] = {.channels = 3, .layout = {0x710003, 0, 0}};
  SetTrackEnabled(wide, false);
  movie.connect();
  SetMovieActive(movie, true);
  std::uint32_t bands = 1;
  ASSERT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'clay', &bands), noErr);
  // In between the movie has no channels at all.
  SetTrackEnabled(usual, false);
  // Makes the library look at the tracks again. It is called after the usual track is gone and
  // once more when both are on, so the metering has to get over having no channels and then serve
  // three.
  announceNewFormat();
  SetTrackEnabled(usual, true);
  SetTrackEnabled(wide, true);
  announceNewFormat();

  std::vector<float> silence(1024), tone(1024);
  for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = i % 4 < 2 ? 1 : -1;
  struct {
    AudioBufferList list;
    AudioBuffer others[2];
  } sound{{3, {{1, 4096, silence.data()}}}, {{1, 4096, silence.data()}, {1, 4096, tone.data()}}};
  testSound.insert.process(testSound.insert.refCon, nullptr, nullptr, 1024, &sound.list, nullptr);
  struct {
    AudioFrequencyLevels levels{3, 1, {}};
    float others[2] = {};
  } levels;
  movie->rate = 1;
  EXPECT_EQ(GetMovieAudioFrequencyLevels(movie, 'clay', &levels.levels), noErr);
  // One band for each of three channels makes three levels. The last, others[1], belongs to the
  // third channel, the only one with a tone.
  EXPECT_GT(levels.others[1], 0);
  movie->rate = 0;
}

TEST(FrequencyMetering, AsksTheMediaWithoutAContext) {
  const SoundMovie movie;
  movie.add();
  std::uint32_t bands = 4;
  EXPECT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'dcly', &bands), noErr);
  ASSERT_EQ(mediaSounds[0].bandEdges.size(), 4u);
  // The edges are fixed-point numbers with 16 bits after the point, so the shift leaves whole
  // hertz.
  EXPECT_EQ(mediaSounds[0].bandEdges[3] >> 16, 16000u);
  struct {
    AudioFrequencyLevels levels{1, 4, {}};
    float others[3] = {};
  } levels;
  movie->rate = 1;
  EXPECT_EQ(GetMovieAudioFrequencyLevels(movie, 'dcly', &levels.levels), noErr);
  EXPECT_EQ(levels.others[2], 1);
  movie->rate = 0;
  movie.connect();
  // The media is told to stop, while the number of bands chosen before carries over to the
  // context.
  EXPECT_EQ(mediaSounds[0].bandEdges.size(), 0u);
  EXPECT_EQ(GetMovieAudioFrequencyMeteringNumBands(movie, 'dcly', &bands), noErr);
  EXPECT_EQ(bands, 4u) << "the context does it now";
}
