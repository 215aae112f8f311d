/*
 * Checks the audio levels of movies and tracks by setting one and then looking at it from two
 * sides: what the getters return, and what the fakes have recorded. Calls to the audio context
 * collect in testSound, property changes in a SoundListener, and what reaches the media handlers
 * in mediaSounds. Reading testSound.told() also empties its list, so the order of those reads
 * decides which calls an expectation covers.
 */
#include "output/movie_sound.h"

#include "host/memory.h"
#include "host/testing/memory.h"
#include "movie/records.h"
#include "tests/output/sound_movie.h"

namespace {

using Calls = TestSound::Calls;

}  // namespace

TEST(MovieLevels, TellTheContextAndTheListeners) {
  const SoundMovie movie;
  movie.connect();
  SoundListener gain(movie, 'gain'), mute(movie, 'mute'), balance(movie, 'bala'), check(movie, 'schk');
  // Drops what connecting has reported, so that the next list holds just the calls made from here
  // on.
  testSound.told();
  EXPECT_EQ(SetMovieAudioGain(movie, 0.5f, 0), noErr);
  EXPECT_EQ(SetMovieAudioGain(movie, 0.5f, 0), noErr);
  // A gain set twice goes to the context twice though the listener hears of one change; a mute set
  // twice goes there once.
  EXPECT_EQ(testSound.told(), (Calls{{14, 0.5}, {14, 0.5}}));
  EXPECT_EQ(gain.heard(), 1);
  EXPECT_EQ(SetMovieAudioMute(movie, true, 0), noErr);
  EXPECT_EQ(SetMovieAudioMute(movie, true, 0), noErr);
  EXPECT_EQ(testSound.told(), (Calls{{'aecm', 1}}));
  EXPECT_EQ(mute.heard(), 1);
  EXPECT_EQ(SetMovieAudioMute(movie, false, leavesAudioContextAlone), noErr);
  EXPECT_EQ(testSound.told(), Calls{});
  EXPECT_EQ(mute.heard(), 1);
  EXPECT_EQ(SetMovieAudioBalance(movie, -1, 0), noErr);
  EXPECT_EQ(testSound.told(), (Calls{{'aecb', -1}}));
  EXPECT_EQ(balance.heard(), 1);

  SetMovieAudioGain(movie, 1, 0);
  testSound.told();
  testSound.messageError = -1;
  // The context's error is passed on, yet the listener hears of the new value.
  EXPECT_EQ(SetMovieSoundCheck(movie, 6, 0), -1) << "but it is kept";
  EXPECT_EQ(check.heard(), 1);
  const Calls calls = testSound.told();
  ASSERT_EQ(calls.size(), 1u);
  // With the gain back at 1 this is the sound check alone: 6 dB is 10^(6/20), about 1.9953.
  EXPECT_NEAR(calls[0].value, 1.9953, 0.0001);
}

TEST(MovieLevels, HaveLimits) {
  const SoundMovie movie;
  float value = 0;
  EXPECT_EQ(SetMovieAudioGain(movie, 200, 0), noErr);
  EXPECT_EQ(GetMovieAudioGain(movie, &value, 0), noErr);
  EXPECT_EQ(value, 128);
  // The gain was cut to 128, which would be 128 * 256 = 32768 as a volume, one more than 16 bits
  // with a sign can hold.
  EXPECT_EQ(GetMovieVolume(movie), 0x7FFF);
  EXPECT_EQ(SetMovieAudioGain(movie, -1, 0), noErr);
  EXPECT_EQ(GetMovieVolume(movie), 0);
  EXPECT_EQ(SetMovieAudioGain(movie, 1, 0x80000001), paramErr);
  // Balance and sound check refuse what is out of range, where the gain above is cut to its
  // limits.
  EXPECT_EQ(SetMovieAudioBalance(movie, 1.5f, 0), paramErr);
  EXPECT_EQ(SetMovieSoundCheck(movie, 12.5f, 0), paramErr);
  EXPECT_EQ(SetMovieAudioBalance(movie, 0, 1), paramErr);
  EXPECT_EQ(GetMovieAudioBalance(movie, nullptr, 0), paramErr);
  EXPECT_EQ(GetMovieAudioMute(nullptr, nullptr, 0), invalidMovie);
  EXPECT_EQ(SetMovieAudioFade(movie, 0, 1, 1, 0), -4);
}

TEST(MovieLevels, AreOneNumberToo) {
  const SoundMovie movie;
  // A volume counts 256ths, and its sign is the mute: -128 is a gain of 0.5, muted. 255 is taken
  // for full and reads back as 256. INT16_MIN gives 32768 / 256 = 128 and reads back one higher,
  // since the amount stops at 0x7FFF.
  struct {
    std::int16_t set, read;
    float gain;
    bool isMute;
  } const cases[] = {{255, 256, 1, false},
                     {-128, -128, 0.5f, true},
                     {64, 64, 0.25f, false},
                     {-255, -256, 1, true},
                     {INT16_MIN, INT16_MIN + 1, 128, true}};
  for (const auto& each : cases) {
    SetMovieVolume(movie, each.set);
    EXPECT_EQ(GetMovieVolume(movie), each.read);
    EXPECT_EQ(movie->sound.preferredVolumeGain, each.gain);
    EXPECT_EQ(movie->sound.mute, each.isMute);
  }
  // The volumes set above may have marked the movie as changed already.
  ClearMovieChanged(movie);
  SetMoviePreferredVolume(movie, 0x80);
  EXPECT_EQ(GetMoviePreferredVolume(movie), 0x80);
  EXPECT_TRUE(HasMovieChanged(movie));
}

TEST(MovieLevels, ReachMediaThatPlayByThemselves) {
  const SoundMovie movie;
  movie.add('sown');
  movie.add('sctx');
  SetMovieVolume(movie, 256);
  EXPECT_EQ(mediaSounds[0].volume, 257);
  EXPECT_EQ(mediaSounds[1].volume, -1) << "its context does it";
  SetMovieAudioMute(movie, true, 0);
  EXPECT_EQ(mediaSounds[0].volume, 0);
  // A positive volume also ends the mute, so the handler gets the number itself and no longer 0.
  SetMovieVolume(movie, 32767);
  EXPECT_EQ(mediaSounds[0].volume, 32767);
}

TEST(TrackLevels, AreKeptByTheMedia) {
  const SoundMovie movie;
  const Track track = movie.add(), empty = NewMovieTrack(movie, 0, 0, 0);
  float gain = 0;
  bool isMute = false;
  EXPECT_EQ(SetTrackAudioGain(track, 0.5f, 0), noErr);
  EXPECT_EQ(GetTrackAudioGain(track, &gain, 0), noErr);
  EXPECT_EQ(gain, 0.5f);
  EXPECT_EQ(SetTrackAudioMute(track, true, 0), noErr);
  EXPECT_EQ(GetTrackAudioMute(track, &isMute, 0), noErr);
  EXPECT_TRUE(isMute);
  // A track without media reports no error and leaves the variable as it was, at 0.5.
  EXPECT_EQ(GetTrackAudioGain(empty, &gain, 0), noErr);
  EXPECT_EQ(gain, 0.5f);
  EXPECT_EQ(GetTrackAudioGain(track, nullptr, 0), paramErr);
  EXPECT_EQ(SetTrackAudioGain(nullptr, 1, 0), invalidTrack);
}

TEST(TrackLevels, LocalizationIsCopied) {
  const SoundMovie movie;
  const Track track = movie.add();
  OwnedHandle settings, read;
  QRMemPtrToHand("place", settings.out(), 5);
  EXPECT_EQ(SetTrackSoundLocalizationSettings(track, settings), noErr);
  ASSERT_NE(mediaSounds[0].localization, nullptr);
  EXPECT_NE(mediaSounds[0].localization, Handle(settings));
  EXPECT_EQ(GetTrackSoundLocalizationSettings(track, read.out()), noErr);
  EXPECT_EQ(std::string(*Handle(read), 5), "place");
  {
    // Refuses the first request for memory, so the copy has to succeed before the old settings may
    // go.
    const MemoryFailure failure(1);
    EXPECT_EQ(SetTrackSoundLocalizationSettings(track, settings), memFullErr);
  }
  EXPECT_NE(mediaSounds[0].localization, nullptr) << "the old one stays";
  EXPECT_EQ(GetTrackSoundLocalizationSettings(track, read.out()), noErr);
  EXPECT_NE(Handle(read), nullptr);
  // Removing the settings must count as a change of the track, which shows in its seed.
  const std::uint32_t seed = (*track)->seed;
  EXPECT_EQ(SetTrackSoundLocalizationSettings(track, nullptr), noErr);
  EXPECT_EQ(mediaSounds[0].localization, nullptr);
  EXPECT_NE((*track)->seed, seed);
  EXPECT_EQ(GetTrackSoundLocalizationSettings(track, read.out()), noErr);
  EXPECT_EQ(Handle(read), nullptr);
}
