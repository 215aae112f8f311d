/*
 * Checks how a movie gets, changes and loses its audio context, and the summary of its tracks that
 * decides the format for mixing. Calls to the context are recorded by testSound, while mediaSounds
 * holds what the tracks claim to contain. Many tests call told once to drop the calls made during
 * the setup, and again to see what the tested step did. Some also make a step fail, or dispose of
 * the movie from within a listener, and then check that nothing stays attached.
 */
#include "output/audio_context.h"

#include "host/mirel/owned.h"
#include "host/system.h"
#include "movie/records.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"
#include "tests/output/sound_movie.h"

namespace {

using Context = Owned<KMAudioContext>;
using Calls = TestSound::Calls;

bool contains(const Calls& calls, OSType what) {
  return std::any_of(calls.begin(), calls.end(), [what](const auto& call) { return call.what == what; });
}

}  // namespace

TEST(MovieAudioContext, IsForOneMovie) {
  const SoundMovie movie, other;
  const Context context(newTestContext());
  ASSERT_EQ(SetMovieAudioContext(movie, context), noErr);
  KMAudioContext found = nullptr;
  EXPECT_EQ(GetMovieAudioContext(movie, &found), noErr);
  EXPECT_EQ(found, KMAudioContext(context));
  testSound.told();
  EXPECT_EQ(SetMovieAudioContext(movie, context), noErr);
  // Setting the same context again must not rebuild anything, so no call may be recorded.
  EXPECT_EQ(testSound.told(), Calls{}) << "it has it already";
  // A context serves one movie at a time. The error is also kept for GetMoviesError.
  EXPECT_EQ(SetMovieAudioContext(other, context), paramErr);
  EXPECT_EQ(GetMoviesError(), paramErr);
  EXPECT_EQ(SetMovieAudioContext(movie, nullptr), noErr);
  EXPECT_EQ(movie->audioContext, nullptr);
  EXPECT_EQ(SetMovieAudioContext(other, context), noErr) << "it was given back";
  EXPECT_EQ(SetMovieAudioContext(other, nullptr), noErr);
  EXPECT_EQ(PrivateSetMovieAudioContext(movie, context, 0x1), noErr);
  EXPECT_EQ(SetMovieAudioContext(nullptr, context), invalidMovie);
}

TEST(MovieAudioContext, GetsProcessorsAndSettings) {
  const SoundMovie movie;
  // Gain and mute are set before there is a context, so connecting has to pass them on.
  SetMovieAudioGain(movie, 0.5f, 0);
  SetMovieAudioMute(movie, true, 0);
  testSound.told();
  movie.connect();
  const Calls calls = testSound.told();
  // The order of the first six calls is fixed. Later ones are just searched for, wherever they
  // come.
  EXPECT_EQ(Calls(calls.begin(), calls.begin() + 6),
            (Calls{{'acxt', 1}, {'acmx', 1}, {'acvl', 1}, {'acba', 1}, {'acmu', 1}, {'acvs', 1}}));
  EXPECT_TRUE(std::find(calls.begin(), calls.end(), TestSound::Call{14, 0.5}) != calls.end());
  EXPECT_TRUE(std::find(calls.begin(), calls.end(), TestSound::Call{'aecm', 1}) != calls.end());
  EXPECT_FALSE(contains(calls, 'aecb')) << "the balance is the usual one";
}

TEST(MovieAudioContext, DoesWithoutAConstantPitch) {
  const SoundMovie movie;
  movie->sound.pitchControl = true;
  // Opening the processor 'acvc' will fail. The movie has to fall back to 'acvs' and give up its
  // pitch control, and connecting still succeeds.
  testSound.processorErrors['acvc'] = -1;
  movie.connect();
  EXPECT_TRUE(contains(testSound.told(), 'acvs'));
  EXPECT_FALSE(movie->sound.pitchControl);
}

TEST(MovieAudioContext, IsFreeAgainAfterAFailure) {
  const SoundMovie movie;
  const Context context(newTestContext());
  // A rate of 0 makes the device's format useless, so attaching fails when the context has already
  // been claimed.
  testSound.deviceFormat.sampleRate = 0;
  const LogRecorder log;
  EXPECT_EQ(SetMovieAudioContext(movie, context), paramErr);
  EXPECT_TRUE(log.contains("Could not get context output"));
  EXPECT_EQ(movie->audioContext, nullptr);
  Word client;
  EXPECT_EQ(KMAudioContextGetClientID(context, &client), noErr);
  // An empty client id means that the context belongs to no movie and can be given to another.
  EXPECT_EQ(client, Word());
}

TEST(MovieAudioContext, ChangesWhileTheMoviePlays) {
  const SoundMovie movie;
  movie.add();
  movie.connect();
  const KMAudioContext old = movie->audioContext;
  movie.play();
  // The starts that the movie holds on its clock are compared again after the change: the new
  // context has to take over the same number.
  const std::int32_t starts = movie->clock.extraRootStarts;
  EXPECT_GT(starts, 0);
  EXPECT_EQ(mediaSounds[0].context, old);
  testSound.told();
  movie.connect();
  EXPECT_EQ(movie->clock.extraRootStarts, starts);
  EXPECT_EQ(mediaSounds[0].context, movie->audioContext);
  const Calls calls = testSound.told();
  // The sound is stopped and started again around the change.
  EXPECT_TRUE(contains(calls, 'stop'));
  EXPECT_TRUE(contains(calls, 'strt'));
  EXPECT_TRUE(contains(calls, 'cfmt')) << "the movie's channels are the same, and new for this mixer";
  EXPECT_EQ(testSound.deviceStarts, starts);

  const Context third(newTestContext());
  // Fails while the third context is being set up, after the second was let go. The movie ends up
  // without any context, and no start may be left over on its clock or the device.
  testSound.processorErrors['acvl'] = -1;
  EXPECT_EQ(SetMovieAudioContext(movie, third), -1);
  EXPECT_EQ(movie->audioContext, nullptr) << "the old one is gone already";
  EXPECT_EQ(mediaSounds[0].context, nullptr);
  EXPECT_EQ(movie->clock.extraRootStarts, 0);
  EXPECT_EQ(testSound.deviceStarts, 0);
}

TEST(MovieAudioContext, SurvivesThatAListenerEndsTheMovie) {
  SoundMovie movie;
  movie.add();
  SetMovieActive(movie, true);
  ASSERT_NE(movie->audioContext, nullptr);
  const auto end = [](Word, OSType, OSType, Word ended) {
    // The pointer is cleared before the movie is disposed of, so the SoundMovie no longer refers
    // to it and the test can see that the listener ran.
    DisposeMovie(std::exchange(ended.to<SoundMovie*>()->movie, nullptr));
  };
  ASSERT_EQ(KMAddMoviePropertyListener(movie, 'audi', 'mssz', end, &movie), noErr);
  // Changes the largest sample size, so the listener is called from within SetMovieAudioContext
  // below, which must not touch the movie after that.
  mediaSounds[0].sampleSize = 24;
  const Context context(newTestContext());
  SetMovieAudioContext(movie, context);
  EXPECT_EQ(Movie(movie), nullptr);
  Word client;
  EXPECT_EQ(KMAudioContextGetClientID(context, &client), noErr);
  // The context outlives the movie and must not remain claimed by it.
  EXPECT_EQ(client, Word());
}

TEST(MovieAudioContext, ComesWithTheFirstSoundEvenIfAListenerEndsTheMovieThen) {
  SoundMovie movie;
  const Track track = movie.add();
  // With its only track disabled the movie gets no context when it becomes active. Enabling the
  // track brings one and calls the listener in the same step, after which track is no longer
  // valid.
  SetTrackEnabled(track, false);
  SetMovieActive(movie, true);
  ASSERT_EQ(movie->audioContext, nullptr);
  const auto end = [](Word, OSType, OSType, Word ended) {
    DisposeMovie(std::exchange(ended.to<SoundMovie*>()->movie, nullptr));
  };
  ASSERT_EQ(KMAddMoviePropertyListener(movie, 'audi', 'mssz', end, &movie), noErr);
  SetTrackEnabled(track, true);
  EXPECT_EQ(Movie(movie), nullptr);
}

TEST(AudioSummary, MixesAtTheRateOfMostChannels) {
  struct {
    std::vector<TrackSoundRate> tracks;
    std::uint32_t mixedChannels;
    double previous, expected;
  } const cases[] = {
      {{{44100, 2}}, 2, 0, 44100},
      {{{44100, 2}}, 2, 48000, 48000},
      {{{44100, 2}, {48000, 2}}, 2, 0, 48000},
      {{{96000, 2}, {48000, 2}}, 2, 0, 48000},
      {{{96000, 2}}, 1, 0, 96000},
      {{{96000, 1}, {96000, 2}, {192000, 2}}, 2, 0, 96000},
      {{{22050, 6}, {44100, 1}}, 2, 0, 48000},
      {{}, 2, 0, 48000},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(chooseMixingRate(each.tracks, 48000, each.mixedChannels, each.previous), each.expected)
        << &each - cases;
  }
}

TEST(AudioSummary, TellsWhatTheTracksNeed) {
  const SoundMovie movie;
  const Track first = movie.add(), second = movie.add();
  mediaSounds[0].layout.tag = audioLayoutMono;
  mediaSounds[1] = {.rate = 48000, .channels = 3, .sampleSize = 24, .layout = {0x710003, 0, 0}};
  // A disabled track does not count, so the first reading shows neither three channels nor 24
  // bits.
  SetTrackEnabled(second, false);
  movie.connect();
  SetMovieActive(movie, true);
  const auto read = [&] {
    struct {
      AudioChannelLayout header;
      AudioChannelDescription channels[4];
    } layout{};
    std::uint32_t size = 0, sampleSize = 0;
    EXPECT_EQ(KMGetMovieProperty(movie, 'audi', 'clay', sizeof layout, &layout, &size), noErr);
    EXPECT_EQ(KMGetMovieProperty(movie, 'audi', 'mssz', sizeof sampleSize, &sampleSize, nullptr), noErr);
    return std::pair(layout.header.tag, sampleSize);
  };
  EXPECT_EQ(read(), std::pair(std::uint32_t{audioLayoutStereo}, 16u)) << "mono goes to both sides";
  // The mixer takes in the rate of the track and puts out that of the device.
  EXPECT_EQ(testSound.format.inputRate, 44100);
  EXPECT_EQ(testSound.format.outputRate, 48000);

  SoundListener layout(movie, 'clay'), sampleSize(movie, 'mssz'), format(movie, 'dasd');
  SetTrackEnabled(second, true);
  announceNewFormat();
  EXPECT_EQ(read(), std::pair(std::uint32_t{0x710003}, 24u));
  EXPECT_EQ(testSound.format.inputRate, 48000);
  // The function heard returns the calls since it was last asked, which is why it gives 0 further
  // down after an announcement that changes nothing.
  EXPECT_EQ(layout.heard(), 1);
  EXPECT_EQ(sampleSize.heard(), 1);
  // The device has not changed, so its format is not announced.
  EXPECT_EQ(format.heard(), 0);
  announceNewFormat();
  EXPECT_EQ(layout.heard(), 0);

  // Somebody changes the device while the summary is held back.
  ++movie->sound.summaryDeferral;
  testSound.deviceFormat.sampleRate = 96000;
  announceNewFormat();
  EXPECT_EQ(format.heard(), 0);
  EXPECT_TRUE(movie->sound.summaryPending);
  EXPECT_EQ(PrivateUpdateMovieAudioSummaryInfo(movie), noErr);
  EXPECT_EQ(format.heard(), 1);
  DisposeMovieTrack(first);
}

TEST(AudioSummary, KnowsDiscreteChannelsAndMixesUnknownLayoutsInStereo) {
  const SoundMovie movie;
  movie.add();
  const auto countFor = [&](std::uint32_t tag) {
    mediaSounds[0].layout.tag = tag;
    EXPECT_EQ(PrivateUpdateMovieAudioSummaryInfo(movie), noErr);
    return ChannelLayoutAccumulatorGetNumChannels(movie->sound.channelLayoutAccumulator);
  };
  movie.connect();
  // The low half of the tag is the number of discrete channels, 4. The tag below is unknown, so
  // its 6 is not believed and the sound is mixed in stereo.
  EXPECT_EQ(countFor(147 << 16 | 4), 4u);
  EXPECT_EQ(countFor(0x7FF0006), 2u);
}

TEST(AudioSummary, IsMadeAnewForAnotherDevice) {
  const SoundMovie movie;
  movie.add();
  movie.connect();
  movie.play();
  SoundListener device(movie, 'dcly');
  testSound.told();
  // Called directly, as the context would do it, with the movie as the reference. The sound has to
  // stop before the channels are set again and start after that, so the first and the last call
  // are checked.
  AudioContextReconfigCallback('perf', 'devc', movie);
  const Calls calls = testSound.told();
  EXPECT_EQ(calls.front().what, OSType{'stop'});
  EXPECT_EQ(calls.back().what, OSType{'strt'});
  EXPECT_TRUE(contains(calls, 'cfmt'));
  EXPECT_EQ(device.heard(), 1);
}
