// The whole road of sound: from a movie's data through its handler and its context into a device.
#include <gtest/gtest.h>
#include <algorithm>

#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

#include "host/clock.h"
#include "host/sound_drivers.h"
#include "host/testing/clock.h"
#include "host/testing/sound.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/host_folder.h"
#include "tests/support/sound_movie.h"
#include "tests/support/wave_file.h"

namespace {

// Plays tones, ramps and steps through movies and compares the samples that come out with those
// that media, edits, rate and volume call for. The first fixture stops the clock and gives its
// movie a simulated device that writes a wave file; play() moves time on and heard() reads the
// file back, so a change made between two calls of play() lands at a known frame. A derived
// fixture swaps in a device without a file and listens through a meter and an insert. The tests of
// films extract sound without playing it, or play it on a driver of their own.
constexpr double deviceRate = 48000;

// A device that plays by default and writes down what it plays, and a movie.
class SoundRoad : public testing::Test {
 protected:
  // The members are initialised before this body runs, so the clock already stands still and the
  // path is known when the device is made. The device becomes the default before the movie exists.
  // With 44100 moments a second, half a second of the movie is 22050.
  SoundRoad() {
    device = AddSimulatedDevice({"test", "Test", deviceRate, {{2}}}, path.c_str());
    AudioHardwareSetProperty('dOut', sizeof device, &device);
    EnterMovies();
    movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, 44100);
  }
  // The movie goes before the device it plays on. Tests that replace the device store the new one
  // in the same member, so that this removes the right one.
  ~SoundRoad() override {
    DisposeMovie(movie);
    ExitMovies();
    RemoveSimulatedDevice(device);
  }

  // Time passes in twentieths of a second, so 0.25 takes five turns. Rounding matters because a
  // product such as 0.95 * 20 may come out just below 19. In each turn the device first plays what
  // is due, and only then does the movie get time to read on.
  void play(double seconds) {
    for (int turns = static_cast<int>(std::lround(seconds * 20)); turns > 0; --turns) {
      clock.advance(0.05);
      WaitForSound(device);
      MoviesTask(movie, 0);
    }
  }
  // What was heard on the left so far.
  std::vector<float> heard() const {
    // Reads the whole file anew, from the first frame the device ever wrote, so tests that play
    // several times have to skip what they heard before. Left and right alternate in it, hence the
    // step of two.
    const Wave wave = readWave(path);
    std::vector<float> left;
    for (std::size_t i = 0; i < wave.samples.size(); i += 2) left.push_back(wave.samples[i]);
    return left;
  }

  StoppedClock clock;
  std::string path = (scratchFolder() / "sound.wav").string();
  AudioDeviceID device = 0;
  Movie movie = nullptr;
};

// Compares sound with a tone that began at frame 0, from one second to another.
void expectTone(const std::vector<float>& sound, double from, double to, double frequency, double level) {
  // The tone is computed from the absolute frame number, so a shift in time fails as well as a
  // wrong level; a level of 0 asks for silence. The size is checked first because the loop indexes
  // up to the end of the range.
  const SoundOf expected = tone(frequency, deviceRate, level);
  ASSERT_GE(sound.size(), to * deviceRate);
  for (auto i = static_cast<std::uint32_t>(from * deviceRate); i < to * deviceRate; ++i)
    ASSERT_NEAR(sound[i], expected(i, 0), 0.002) << i;
}

// How loud a tone of this frequency was at the end.
double levelOf(const std::vector<float>& sound, double frequency) {
  constexpr double fullCircle = 6.283185307179586;
  double sine = 0, cosine = 0;
  // Correlates the last tenth of a second with a sine and a cosine, so the phase does not matter.
  // Over 4800 frames a tone of amplitude a sums to 2400 * a, which the division undoes. That holds
  // for whole waves, thus for multiples of 10 Hz, and the sound must have at least 4800 frames or
  // the start wraps round.
  for (std::size_t i = sound.size() - 4800; i < sound.size(); ++i) {
    const double angle = fullCircle * frequency * static_cast<double>(i) / deviceRate;
    sine += sound[i] * sineOf(angle);
    cosine += sound[i] * cosineOf(angle);
  }
  return std::hypot(sine, cosine) / 2400;
}

}  // namespace

// Volumes are fixed point with 0x100 as one, so 0x80 turns the tone's 0.5 into 0.25. The checks
// begin up to 20 milliseconds after each change, which leaves room for a fade. Muting does not
// stop the movie: after three halves of a second it stands at 1.5 * 44100 = 66150.
TEST_F(SoundRoad, PlaysAToneAsLoudAsTheVolumeSays) {
  addSoundTrack(movie, 44100, 2, 2 * 44100, tone(440, 44100));
  StartMovie(movie);
  ASSERT_EQ(GetMoviesError(), noErr);
  play(0.5);
  SetMovieVolume(movie, 0x80);
  play(0.5);
  SetMovieAudioMute(movie, true, 0);
  play(0.5);
  const std::vector<float> sound = heard();
  expectTone(sound, 0.01, 0.5, 440, 0.5);
  expectTone(sound, 0.52, 1, 440, 0.25);
  expectTone(sound, 1.02, 1.5, 440, 0);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 66150);
}

TEST_F(SoundRoad, FollowsTheMoviesTime) {
  // The level tells where the movie is: a thousandth for each hundredth of a second.
  const auto stairs = [](std::uint32_t frame, std::uint32_t) { return std::floor(frame / 480.0) / 1000; };
  // Four seconds make 400 steps, so the level climbs to 0.399 and each value belongs to one
  // hundredth of a second.
  addSoundTrack(movie, 48000, 1, 4 * 48000, stairs);
  // Takes a time of the device and the movie time that should be heard then: 2.705 is step 270, a
  // level of 0.270. The tiny addend keeps a product that falls just short of a whole number on its
  // step, and the tolerance is less than a third of a step.
  const auto expectStairs = [](const std::vector<float>& sound, double at, double movieTime) {
    const auto frame = static_cast<std::size_t>(at * deviceRate);
    ASSERT_LT(frame, sound.size());
    EXPECT_NEAR(sound[frame], std::floor(movieTime * 100 + 1e-6) / 1000, 0.0003) << at;
  };
  StartMovie(movie);
  play(0.5);
  SetMovieTimeValue(movie, 2 * 44100);  // heard from 0.5 on
  play(0.5);
  // Rates are 16.16 fixed point, so 0x20000 is two. Device time 1.1025 is then 0.1025 after the
  // change and the movie has gone 0.205 further, to 2.705.
  SetMovieRate(movie, 0x20000);  // twice as fast from 1.0 on, at 2.5
  play(0.5);
  // Half a second at double speed took the movie from 2.5 to 3.5; from there 1.505 on the device
  // is 3.495 in the movie, and 1.995 is 3.005.
  SetMovieRate(movie, -0x10000);  // back from 1.5 on, at 3.5
  play(0.5);
  SetMovieRate(movie, 0);
  play(0.5);
  const std::vector<float> sound = heard();
  expectStairs(sound, 0.105, 0.105);
  expectStairs(sound, 0.495, 0.495);
  expectStairs(sound, 0.505, 2.005);
  expectStairs(sound, 0.995, 2.495);
  expectStairs(sound, 1.1025, 2.705);
  expectStairs(sound, 1.4975, 3.495);
  expectStairs(sound, 1.505, 3.495);
  expectStairs(sound, 1.995, 3.005);
  EXPECT_NEAR(GetMovieTime(movie, nullptr), 3 * 44100, 2);
  // Five halves of a second were played, but the device wrote no frames in the last one, when the
  // rate was 0.
  EXPECT_EQ(sound.size(), 2 * deviceRate) << "nothing plays any more";
}

// The level equals the time in seconds, so a sample shows where the movie is. The pause lasts from
// 0.25 to 0.5, and frame 24300, at 0.506 seconds, must hold 0.506: the movie's time ran on behind
// the silence instead of waiting at 0.25.
TEST_F(SoundRoad, GoesOnWhereItWouldBeAfterAPause) {
  addSoundTrack(movie, 48000, 1, 48000, [](std::uint32_t frame, std::uint32_t) { return frame / 48000.0; });
  StartMovie(movie);
  play(0.25);
  KMAudioContext context = nullptr;
  ASSERT_EQ(GetMovieAudioContext(movie, &context), noErr);
  constexpr std::uint32_t onlyPauses = 1;
  KMAudioContextStop(context, 0, onlyPauses);
  play(0.25);
  KMAudioContextStart(context, nullptr, 0, onlyPauses);
  play(0.25);
  const std::vector<float> sound = heard();
  // The device keeps writing during a pause of the context, unlike with a rate of 0, so all three
  // quarters of a second are in the file.
  ASSERT_EQ(sound.size(), deviceRate * 3 / 4);
  EXPECT_NEAR(sound[11900], 0.248, 0.001);
  EXPECT_EQ(sound[18000], 0);
  EXPECT_NEAR(sound[24300], 0.506, 0.001);
}

TEST_F(SoundRoad, PlaysWhatTheEditsSay) {
  const Track track = addSoundTrack(movie, 48000, 1, 48000,
                                    [](std::uint32_t frame, std::uint32_t) { return frame / 48000.0; });
  // Half a second of silence, then the second half of the media twice as slow.
  DeleteTrackSegment(track, 0, 44100);
  // Track times count in the movie's scale and media times in the media's, so 22050 and 24000 both
  // mean half a second here.
  InsertEmptyTrackSegment(track, 0, 22050);
  // A rate of 0x8000 is one half and stretches half a second of media over a whole one. At 1.0 the
  // track is half a second into this edit, so the media is at 0.5 + 0.25 = 0.75, which is also the
  // level.
  InsertMediaIntoTrack(track, 22050, 24000, 24000, 0x8000);
  StartMovie(movie);
  play(1.45);
  const std::vector<float> sound = heard();
  for (const auto& [at, level] : {std::pair(0.1, 0.0), {0.49, 0.0}, {0.6, 0.55}, {1.0, 0.75}, {1.4, 0.95}})
    EXPECT_NEAR(sound[static_cast<std::size_t>(at * deviceRate)], level, 0.001) << at;
}

// A moment of the movie is 44.1 frames, so that the track begins between two of them.
TEST_F(SoundRoad, GoesOnInASecondFileWithoutAClick) {
  // The sound is one ramp over both files, with the second going on at 4410 * 8e-5 = 0.3528. It
  // ends near 0.7055, so nothing is clipped, and a frame lost or doubled at the seam shows as a
  // wrong step.
  constexpr std::uint32_t frames = 4410;
  constexpr double step = 8e-5;
  SetMovieTimeScale(movie, 1000);
  const Track track =
      addSoundTrack(movie, 44100, 1, frames, [](std::uint32_t i, std::uint32_t) { return step * i; });
  const Media media = GetTrackMedia(track);
  std::vector<Big<std::int16_t>> samples;
  for (std::uint32_t i = frames; i < 2 * frames; ++i)
    samples.push_back(static_cast<std::int16_t>(std::lround(step * i * 32767)));
  const Handle data = NewHandle(0);
  OwnedHandle reference;
  // A reference of type 'hndl' contains the handle itself, so the value of the variable is copied
  // here and not what the handle points to.
  PtrToHand(&data, reference.out(), sizeof data);
  std::int16_t index = 0;
  ASSERT_EQ(AddMediaDataRef(media, &index, reference, 'hndl'), noErr);
  // New samples go to the media's default data reference, so this has to precede the edit session
  // for them to land in the second file.
  ASSERT_EQ(SetMediaDefaultDataRefIndex(media, index), noErr);
  const OwnedHandle handle(NewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  GetMediaSampleDescription(media, 1, description);
  (*description)->dataRefIndex = index;
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  // The size is in bytes, two for each sample, while the count is in samples that last one unit of
  // media time each.
  ASSERT_EQ(AddMediaSample2(media, samples.data(), static_cast<Size>(2 * samples.size()), 1, 0, description,
                            frames, 0, nullptr),
            noErr);
  ASSERT_EQ(EndMediaEdits(media), noErr);
  DeleteTrackSegment(track, 0, GetTrackDuration(track));
  // A single edit runs across the seam between the files. It starts 45 frames into the media, and
  // the offset of one moment puts it at 44.1 frames, between two samples of the output.
  ASSERT_EQ(InsertMediaIntoTrack(track, 0, 45, 2 * frames - 45, 0x10000), noErr);
  SetTrackOffset(track, 1);
  const std::vector<float> sound = extractSound(movie, 0, 2 * frames);
  // The first hundred frames cover the empty moment and the start of the track. After them
  // neighbours must differ by one step, give or take half, which neither a repeated nor a skipped
  // sample would do.
  for (std::size_t i = 100; i + 1 < sound.size(); ++i)
    ASSERT_NEAR(sound[i + 1] - sound[i], step, step / 2) << i;
}

TEST_F(SoundRoad, PlaysAllChannelsOfSoundThatDoesNotSayWhereTheyAreHeard) {
  // Most films have their dialogue in the third of six channels.
  const Track film = addSoundTrack(
      movie, 48000, 6, 24000, [](std::uint32_t, std::uint32_t channel) { return channel == 2 ? 0.5 : 0.0; });
  StartMovie(movie);
  play(0.45);
  // The centre goes to both sides at the square root of one half, so the left gets about 0.354 of
  // the 0.5. Frame 9600 is 0.2 seconds in, well inside the sound.
  EXPECT_NEAR(heard()[9600], 0.5 * std::sqrt(0.5), 0.001);
  AudioStreamBasicDescription format;
  EXPECT_EQ(KMGetMovieProperty(movie, 'audi', 'sasd', sizeof format, &format, nullptr), noErr);
  EXPECT_EQ(format.channelsPerFrame, 6u);

  // So do the next descriptions of a track, mixed to the channels of the first one.
  const Track clips = addSoundTrack(movie, 48000, 2, 24000, [](std::uint32_t, std::uint32_t) { return 0.0; });
  // With the film's own track off, whatever is heard next comes from the segment copied into the
  // track of clips, whose first description has only two channels.
  SetTrackEnabled(film, false);
  EXPECT_EQ(InsertTrackSegment(film, clips, 0, 22050, 0), noErr);
  GoToBeginningOfMovie(movie);
  // The file still holds the first playing, so the second one is measured from its present end.
  const std::size_t begin = heard().size();
  play(0.45);
  EXPECT_NEAR(heard()[begin + 9600], 0.5 * std::sqrt(0.5), 0.001);
}

// A 440 Hz tone has whole waves in one second, so a perfect loop sounds like one endless tone and
// can be compared as such. After 3.6 seconds the movie is 0.6 into its fourth round, at 26460. Of
// the two rates one has to be converted for the device and the other does not.
TEST_F(SoundRoad, GoesRoundInALoopWithoutAGap) {
  std::size_t before = 0;
  for (const std::uint32_t rate : {44100u, 48000u}) {
    const Track track = addSoundTrack(movie, rate, 1, rate, tone(440, rate));
    SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops);
    StartMovie(movie);
    play(3.6);
    StopMovie(movie);
    std::vector<float> sound = heard();
    sound.erase(sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(before));
    before += sound.size();
    expectTone(sound, 0.01, 3.6, 440, 0.5);
    EXPECT_NEAR(GetMovieTime(movie, nullptr), 26460, 2);
    // Otherwise the next round would hear both tracks at once.
    DisposeMovieTrack(track);
    GoToBeginningOfMovie(movie);
  }
}

TEST_F(SoundRoad, GoesBackInALoopWithoutAGap) {
  addSoundTrack(movie, 48000, 1, 48000, tone(440, 48000));
  SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops);
  GoToEndOfMovie(movie);
  SetMovieRate(movie, -0x10000);
  play(3.6);
  const std::vector<float> sound = heard();
  // Backwards, device frame i carries the media frame that lies i + 1 before the end. Whole waves
  // fit into the second, so that is the sine of a negative angle: the same tone with its sign
  // turned and one frame further on.
  const SoundOf expected = tone(440, 48000, -0.5);
  ASSERT_EQ(sound.size(), 3.6 * deviceRate);
  for (std::uint32_t i = 480; i < sound.size(); ++i) ASSERT_NEAR(sound[i], expected(i + 1, 0), 0.002) << i;
}

// The second track lets the film last longer than the sound.
TEST_F(SoundRoad, IsMutedInAPauseBeforeItBeginsAgain) {
  // Sound lasts until 0.5 and the silent track carries the movie on to 1.0. The mute comes at 0.7,
  // when there is nothing to fade out, and must still hold when the loop brings the tone back.
  addSoundTrack(movie, 48000, 1, 24000, tone(440, 48000));
  addSoundTrack(movie, 48000, 1, 48000, tone(440, 48000, 0));
  SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops);
  StartMovie(movie);
  play(0.7);
  SetMovieAudioMute(movie, true, 0);
  play(0.5);
  expectTone(heard(), 0.51, 1.2, 440, 0);
}

TEST_F(SoundRoad, IsSilentBehindThePartThatPlays) {
  addSoundTrack(movie, 44100, 1, 2 * 44100, tone(440, 44100));
  // The part runs from 0.5 to 1.0 in a movie of two seconds, so there is more media behind its end
  // that must not be heard. 440 Hz makes 220 whole waves in half a second, so the part starts in
  // the same phase as a tone from frame 0.
  SetMovieActiveSegment(movie, 22050, 22050);
  StartMovie(movie);
  play(1);
  const std::vector<float> sound = heard();
  expectTone(sound, 0.01, 0.499, 440, 0.5);
  expectTone(sound, 0.505, 1, 440, 0);
}

TEST_F(SoundRoad, HearsAtOnceThatAnotherPartPlays) {
  addSoundTrack(movie, 44100, 1, 44100, tone(440, 44100));
  const TimeBase base = GetMovieTimeBase(movie);
  const auto loop = [&](bool isOn) { SetTimeBaseFlags(base, isOn ? timeBaseLoops : 0); };
  // The stop time is given in hundredths of a second, whatever the movie's own scale is.
  const auto end = [&](TimeValue time) {
    const TimeRecord stop{time, 100, nullptr};
    SetTimeBaseStopTime(base, &stop);
  };
  // What is done a twentieth of a second before the sound ends, or begins anew.
  const struct {
    double end;
    bool loopsBefore, loopsThen;
  } cases[] = {{1, true, false}, {0.5, false, false}, {0.5, false, true}};
  std::size_t before = 0;
  for (const auto& each : cases) {
    GoToBeginningOfMovie(movie);
    end(100);
    loop(each.loopsBefore);
    StartMovie(movie);
    play(each.end - 0.05);
    end(static_cast<TimeValue>(each.end * 100));
    loop(each.loopsThen);
    play(0.4);
    StopMovie(movie);
    std::vector<float> sound = heard();
    sound.erase(sound.begin(), sound.begin() + static_cast<std::ptrdiff_t>(before));
    before += sound.size();
    // Brings each case to the time it was played, 0.95 + 0.4 = 1.35 seconds in the first one.
    // Frames that the device did not write become zeros, which expectTone needs in order to find
    // silence there.
    sound.resize(static_cast<std::size_t>((each.end + 0.35) * deviceRate));  // a card that stopped is silent
    expectTone(sound, 0.01, each.end - 0.001, 440, 0.5);
    expectTone(sound, each.end + 0.005, each.end + 0.3, 440, each.loopsThen ? 0.5 : 0);
  }
}

TEST_F(SoundRoad, ChangesWithoutAClick) {
  addSoundTrack(movie, 48000, 1, 4 * 48000, tone(100, 48000));
  StartMovie(movie);
  play(0.1525);
  SetMovieVolume(movie, 0x40);
  play(0.05);
  SetMovieVolume(movie, 0x100);
  play(0.05);
  // The 331 moments are 7.5 milliseconds, three quarters of a 100 Hz wave, so the new place is
  // near the trough at -0.5. A bare jump there from a higher level would show.
  SetMovieTimeValue(movie, 2 * 44100 + 331);
  play(0.05);
  SetMovieRate(movie, -0x10000);
  play(0.05);
  SetMovieAudioMute(movie, true, 0);
  play(0.05);
  const std::vector<float> sound = heard();
  // The tone itself moves by at most 0.0065 from one sample to the next, so 0.04 leaves room for
  // short fades but not for a sudden step.
  for (std::size_t i = 1; i < sound.size(); ++i) ASSERT_NEAR(sound[i], sound[i - 1], 0.04) << i;
}

// Samples of drums are cut so, and played again before they have ended.
TEST_F(SoundRoad, KeepsAnAttackAtItsVeryBeginning) {
  // The burst lasts one millisecond. A fade-in at the start or after the jump back would swallow
  // it, so its 48 frames must have full height from the first one on.
  addSoundTrack(movie, 48000, 1, 48000,
                [](std::uint32_t frame, std::uint32_t) { return frame < 48 ? 0.5 : 0.0; });
  StartMovie(movie);
  play(0.1);
  SetMovieTimeValue(movie, 0);
  play(0.1);
  const std::vector<float> sound = heard();
  for (const std::size_t start : {0, 4800}) {
    for (std::size_t i = 0; i < 60; ++i) ASSERT_NEAR(sound[start + i], i < 48 ? 0.5 : 0, 0.001) << start + i;
  }
}

TEST_F(SoundRoad, IsAsLoudWhileItIsMetered) {
  addSoundTrack(movie, 48000, 2, 2 * 48000, [](std::uint32_t, std::uint32_t) { return 0.5; });
  SetMovieVolume(movie, 0x40);
  StartMovie(movie);
  play(0.1);
  // Switching the meter on, off and on again while the movie plays must not change a sample: a
  // volume of 0x40 is a quarter, and 0.5 becomes 0.125 throughout.
  for (const bool isMetered : {true, false, true}) {
    SetMovieAudioVolumeMeteringEnabled(movie, 'clay', isMetered);
    play(0.1);
  }
  const std::vector<float> sound = heard();
  for (std::size_t i = 960; i < sound.size(); ++i) ASSERT_NEAR(sound[i], 0.125, 0.001) << i;
}

TEST_F(SoundRoad, KeepsTheLevelsOfEachTrack) {
  // Constant sound makes each level a sum that can be worked out by hand.
  const auto level = [](double value) { return [=](std::uint32_t, std::uint32_t) { return value; }; };
  const Track first = addSoundTrack(movie, 48000, 2, 2 * 48000, level(0.25));
  const Track second = addSoundTrack(movie, 22050, 1, 2 * 22050, level(0.125));
  StartMovie(movie);
  play(0.25);
  EXPECT_EQ(SetTrackAudioVolumeMeteringEnabled(first, true), noErr);
  EXPECT_EQ(SetMovieAudioVolumeMeteringEnabled(movie, 'dcly', true), noErr);
  play(0.25);
  SetTrackVolume(first, 0x80);
  EXPECT_EQ(SetTrackAudioMute(second, true, 0), noErr);
  play(0.25);
  SetTrackAudioGain(first, 2, 0);
  SetMovieAudioBalance(movie, 0.5f, 0);
  play(0.25);
  const std::vector<float> sound = heard();
  // First 0.25 + 0.125, then the same with the meters on. Then half of the first track while the
  // second is muted, 0.125. At last a gain of two doubles that to 0.25, and the balance towards
  // the right halves it on the left. Each is read in the middle of its quarter of a second.
  const double expected[] = {0.375, 0.375, 0.125, 0.125};
  for (int i = 0; i < 4; ++i)
    EXPECT_NEAR(sound[static_cast<std::size_t>((0.125 + i * 0.25) * deviceRate)], expected[i], 0.001);
  // Has the shape of AudioVolumeLevels, a count with the levels behind it, with room for two of
  // them.
  struct {
    std::uint32_t count = 2;
    float levels[2] = {};
  } peaks;
  EXPECT_EQ(GetTrackAudioVolumeLevels(first, nullptr, reinterpret_cast<AudioVolumeLevels*>(&peaks)), noErr);
  EXPECT_NEAR(peaks.levels[0], 20 * std::log10(0.25), 0.1);
  EXPECT_EQ(GetMovieAudioVolumeLevels(movie, 'dcly', nullptr, reinterpret_cast<AudioVolumeLevels*>(&peaks)),
            noErr);
  // The balance lowers only the left, so the right still has 0.25, about -12 decibels.
  EXPECT_NEAR(peaks.levels[1], 20 * std::log10(0.25), 0.5);
  float gain = 0;
  EXPECT_EQ(GetTrackAudioGain(first, &gain, 0), noErr);
  EXPECT_EQ(gain, 2);
}

// The meter is on before the insert turns one channel into two. The insert ignores its input and
// writes 0.25 instead of the track's 0.5, so a reading of -12 decibels in the second channel shows
// that the meter follows the insert's output.
TEST_F(SoundRoad, IsMeteredInAllChannelsThatAClientMakesOfIt) {
  const Track track = addSoundTrack(movie, 48000, 1, 48000, [](std::uint32_t, std::uint32_t) { return 0.5; });
  EXPECT_EQ(SetTrackAudioVolumeMeteringEnabled(track, true), noErr);
  StartMovie(movie);
  play(0.1);
  constexpr AudioChannelLayout mono{audioLayoutMono, 0, 0}, stereo{audioLayoutStereo, 0, 0};
  AudioInsert insert{nullptr, sizeof mono, &mono, sizeof stereo, &stereo, nullptr, nullptr, nullptr};
  insert.process = [](Word, std::uint32_t*, const AudioTimeStamp*, std::uint32_t frames, AudioBufferList*,
                      AudioBufferList* output) {
    for (std::uint32_t i = 0; i < output->count; ++i)
      std::fill_n(static_cast<float*>(output->buffers[i].data), frames, 0.25f);
    return std::int32_t{0};
  };
  insert.reset = [](Word, double, std::uint32_t, double*, double*) { return std::int32_t{0}; };
  EXPECT_EQ(KMSetTrackProperty(track, 'audi', 'regt', sizeof insert, &insert), noErr);
  play(0.1);
  struct {
    std::uint32_t count = 2;
    float levels[2] = {};
  } peaks;
  EXPECT_EQ(GetTrackAudioVolumeLevels(track, nullptr, reinterpret_cast<AudioVolumeLevels*>(&peaks)), noErr);
  EXPECT_NEAR(peaks.levels[1], 20 * std::log10(0.25), 0.1);
}

TEST_F(SoundRoad, HasTheBassAndTrebleOfItsMovie) {
  constexpr double low = 50, high = 16000;
  // The tones are weak so that 12 decibels more, about four times 0.1, still stay below full level
  // together with the other tone.
  addSoundTrack(movie, 48000, 1, 4 * 48000, [](std::uint32_t frame, std::uint32_t channel) {
    return tone(low, 48000, 0.1)(frame, channel) + tone(high, 48000, 0.1)(frame, channel);
  });
  KMObjectToken token{};
  ASSERT_EQ(KMGetMovieObjectToken(&token, movie), noErr);
  // Decibels, as the movie's object takes them, against the sound as it is.
  const auto decibels = [](double level) { return 20 * std::log10(level / 0.1); };
  StartMovie(movie);
  // Each setting replaces the last one and is measured against the untouched 0.1, so errors do not
  // add up over the four cases.
  for (const auto& [bass, treble] : {std::pair(0.f, 0.f), {12.f, 0.f}, {0.f, -12.f}, {-6.f, 6.f}}) {
    EXPECT_EQ(KMSetObjectProperty(token, 'audi', 'bass', 'sing', &bass, sizeof bass, 0, nullptr, 0), noErr);
    EXPECT_EQ(KMSetObjectProperty(token, 'audi', 'trbl', 'sing', &treble, sizeof treble, 0, nullptr, 0),
              noErr);
    play(0.2);
    // What is played and what is extracted must sound alike. The level is taken from the last
    // tenth of a second of each, after the filters have settled.
    for (const std::vector<float>& sound : {heard(), extractSound(movie, 0, 9600)}) {
      EXPECT_NEAR(decibels(levelOf(sound, low)), bass, 1.5) << bass << ", " << treble;
      EXPECT_NEAR(decibels(levelOf(sound, high)), treble, 1.5) << bass << ", " << treble;
    }
  }
}

TEST_F(SoundRoad, HasAsMuchLessBassAndTrebleAsItHadMore) {
  constexpr double low = 100, high = 8000;
  addSoundTrack(movie, 48000, 1, 4 * 48000, [](std::uint32_t frame, std::uint32_t channel) {
    return tone(low, 48000, 0.1)(frame, channel) + tone(high, 48000, 0.1)(frame, channel);
  });
  const ComponentInstance handler = GetMediaHandler(GetTrackMedia(GetMovieIndTrack(movie, 1)));
  StartMovie(movie);
  double lowChange = 1, highChange = 1;
  // A boost and an equal cut are multiplied together below and must cancel out to one, at both the
  // low and the high tone, whatever the exact shape of the filters is.
  for (const std::int16_t decibels : {12, -12}) {
    EXPECT_EQ(MediaSetSoundBassAndTreble(handler, decibels * 32, decibels * 32), noErr);
    play(0.3);
    const std::vector<float> sound = heard();
    // Half a power of ten in amplitude is 10 decibels; without this check, controls that did
    // nothing would pass as well.
    EXPECT_GT(std::abs(std::log10(levelOf(sound, low) / 0.1)), 0.5) << "more than 10 decibels";
    lowChange *= levelOf(sound, low) / 0.1;
    highChange *= levelOf(sound, high) / 0.1;
  }
  EXPECT_NEAR(lowChange, 1, 0.05);
  EXPECT_NEAR(highChange, 1, 0.05);
}

TEST_F(SoundRoad, KeepsItsPitchAtOtherSpeedsWhereItIsToldTo) {
  // The level tells where the movie is. The second track takes away what the first one has besides, as long as both are
  // heard together.
  constexpr double high = 1000;
  const SoundOf voice = tone(437, 44100, 0.1), other = tone(high, 44100, 0.3);
  addSoundTrack(movie, 44100, 1, 8 * 44100, [&](std::uint32_t frame, std::uint32_t channel) {
    return voice(frame, channel) * (1 + frame / 44100.0) + other(frame, channel);
  });
  addSoundTrack(movie, 44100, 1, 8 * 44100,
                [&](std::uint32_t frame, std::uint32_t channel) { return -other(frame, channel); });
  StartMovie(movie);
  for (const auto& [speed, keepsPitch] :
       {std::pair(0.5, true), {1.5, true}, {1.5, false}, {2.0, true}, {1.0, true}, {-0.75, true}}) {
    EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'aucp', 1, &keepsPitch), noErr);
    // The speeds follow each other without a stop, so places add up: after 0.5 seconds at half
    // speed the movie is at 0.25, and the voice has a level of 0.1 * 1.25 = 0.125.
    SetMovieRate(movie, static_cast<Fixed>(speed * 0x10000));
    play(0.5);
    // Looks at the last 0.4 seconds of each half, away from the change of speed.
    const std::vector<float> all = heard(), sound(all.end() - 19200, all.end());
    int waves = 0;
    // Counts upward passages through zero, one for each wave. 437 Hz gives about 175 of them in
    // 0.4 seconds, and one wave more or less changes the result by 2.5 Hz, which the tolerance of
    // 4 allows.
    for (std::size_t i = 1; i < sound.size(); ++i) waves += sound[i - 1] < 0 && sound[i] >= 0;
    EXPECT_NEAR(waves / 0.4, 437 * (keepsPitch ? 1 : speed), 4) << speed;
    const double time = GetMovieTime(movie, nullptr) / 44100.0;
    // Ten milliseconds contain more than four waves, so the greatest sample is a crest and shows
    // the voice's level at the present time.
    EXPECT_NEAR(*std::max_element(sound.end() - 480, sound.end()), 0.1 * (1 + time), 0.012) << speed;
    // The 1000 Hz of the two tracks cancel only while both are stretched in step; apart they could
    // leave much of their 0.3.
    EXPECT_LT(levelOf(sound, high), 0.01) << speed;
  }
}

TEST_F(SoundRoad, KeepsItsPitchWithoutAClickWhileTheSpeedChanges) {
  addSoundTrack(movie, 48000, 1, 4 * 48000, tone(437, 48000));
  const bool keepsPitch = true;
  EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'aucp', 1, &keepsPitch), noErr);
  StartMovie(movie);
  // Sixteen rates, each a thirty-second faster than the last, up to just under one and a half.
  for (Fixed rate = 0x10000; rate < 0x18000; rate += 0x800) {
    SetMovieRate(movie, rate);
    play(0.05);
  }
  const std::vector<float> sound = heard();
  // Compares slopes rather than samples, so a kink is found even where the level does not jump.
  // The tone's own slope changes by at most about 0.0016 from frame to frame.
  for (std::size_t i = 2; i < sound.size(); ++i)
    ASSERT_NEAR(sound[i] - sound[i - 1], sound[i - 1] - sound[i - 2], 0.003) << i;
}

TEST_F(SoundRoad, TellsWhichFrequencyIsLoudest) {
  constexpr std::uint32_t bandCount = 16;
  addSoundTrack(movie, 44100, 2, 2 * 44100, tone(2000, 44100));
  for (const OSType kind : {'clay', 'dcly', 'momx'}) {
    std::uint32_t bands = bandCount;
    EXPECT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, kind, &bands), noErr);
    float middles[bandCount] = {};
    EXPECT_EQ(GetMovieAudioFrequencyMeteringBandFrequencies(movie, kind, bandCount, middles), noErr);
    StartMovie(movie);
    play(0.25);
    // The levels at the end of AudioFrequencyLevels go on into the following array, which makes
    // room for sixteen bands of one channel.
    struct {
      AudioFrequencyLevels levels{1, bandCount, {}};
      float others[bandCount] = {};
    } found;
    EXPECT_EQ(GetMovieAudioFrequencyLevels(movie, kind, &found.levels), noErr);
    const float* const first = found.levels.levels;
    const auto loudest = std::max_element(first, first + bandCount) - first;
    // Bands are wide, so the middle of the loudest one may lie anywhere from 1400 to 2600 Hz.
    EXPECT_NEAR(middles[loudest] / 2000, 1, 0.3) << loudest;
    // No bands switch this meter off before the next kind is tried.
    bands = 0;
    EXPECT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, kind, &bands), noErr);
  }
}

TEST_F(SoundRoad, GoesOnWithoutItsDevice) {
  addSoundTrack(movie, 48000, 1, 4 * 48000, tone(440, 48000));
  StartMovie(movie);
  play(0.5);
  const TimeValue before = GetMovieTime(movie, nullptr);
  RemoveSimulatedDevice(device);
  // Taking the device away must not make the time jump; from here on the movie advances without it
  // and reaches 1.0 second after the next half.
  EXPECT_EQ(GetMovieTime(movie, nullptr), before);
  play(0.5);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 44100);
  EXPECT_FALSE(IsMovieDone(movie));

  // Another one takes over at the moment that the movie has reached.
  const std::string other = (scratchFolder() / "other.wav").string();
  // Kept in the fixture's member, so play() waits for the new device and the destructor removes
  // it.
  device = AddSimulatedDevice({"other", "Other", 48000, {{2}}}, other.c_str());
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  play(0.5);
  EXPECT_EQ(GetMovieTime(movie, nullptr), 66150);
  // Lets heard() read the second device's file, whose frame 0 belongs to one second of movie time;
  // hence the 48000 added to the expected frame.
  path = other;
  const std::vector<float> sound = heard();
  const SoundOf expected = tone(440, 48000);
  ASSERT_GT(sound.size(), 20000u);
  // The tone changes by up to 0.029 from one frame to the next, so this tolerance allows a shift
  // of about one frame.
  for (std::uint32_t i = 5000; i < 20000; ++i) ASSERT_NEAR(sound[i], expected(48000 + i, 0), 0.03) << i;
}

// Damaged files and clients' processors can have them.
TEST_F(SoundRoad, IsHeardAgainAfterInfiniteSamples) {
  addSoundTrack(movie, 48000, 2, 2 * 48000, tone(440, 48000));
  constexpr AudioChannelLayout stereo{audioLayoutStereo, 0, 0};
  AudioInsert insert{nullptr, sizeof stereo, &stereo, sizeof stereo, &stereo, nullptr, nullptr, nullptr};
  // Blocks that start in the first tenth of a second are infinite and later ones are 0.25. Frame
  // 12000 is at 0.25 seconds: anything that carries old samples along, such as a sum or a filter,
  // must have got rid of the infinity by then.
  insert.process = [](Word, std::uint32_t*, const AudioTimeStamp* time, std::uint32_t frames,
                      AudioBufferList*, AudioBufferList* output) {
    for (std::uint32_t i = 0; i < output->count; ++i)
      std::fill_n(static_cast<float*>(output->buffers[i].data), frames,
                  time->sampleTime < 4800 ? std::numeric_limits<float>::infinity() : 0.25f);
    return std::int32_t{0};
  };
  insert.reset = [](Word, double, std::uint32_t, double*, double*) { return std::int32_t{0}; };
  KMAudioContext context = nullptr;
  ASSERT_EQ(GetMovieAudioContext(movie, &context), noErr);
  ASSERT_EQ(KMAudioContextRegisterInsert(context, sizeof insert, &insert), noErr);
  StartMovie(movie);
  play(0.5);
  EXPECT_NEAR(heard()[12000], 0.25, 0.001);
  KMAudioContextRegisterInsert(context, 0, nullptr);
}

TEST_F(SoundRoad, IsHeardThroughAContextThatASilentMovieHad) {
  addSoundTrack(movie, 48000, 1, 48000, [](std::uint32_t, std::uint32_t) { return 0.25; });
  const Movie other = NewMovie(newMovieActive);
  KMAudioContext context = nullptr;
  ASSERT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context), noErr);
  ASSERT_EQ(SetMovieAudioContext(other, context), noErr);
  // Muting and a balance wholly to the right would both silence the left, which is the side
  // heard() returns. Neither may stay in the context when another movie takes it over.
  SetMovieAudioMute(other, true, 0);
  SetMovieAudioBalance(other, 1, 0);
  ASSERT_EQ(SetMovieAudioContext(other, nullptr), noErr);
  DisposeMovie(other);
  ASSERT_EQ(SetMovieAudioContext(movie, context), noErr);
  // The movie goes on playing through the context after this, so it must hold a reference of its
  // own.
  KMAudioContextRelease(context);
  StartMovie(movie);
  play(0.3);
  EXPECT_NEAR(heard().back(), 0.25, 0.001);
}

TEST_F(SoundRoad, IsSilentWhereNothingWasReadInTime) {
  addSoundTrack(movie, 48000, 1, 10 * 48000, tone(440, 48000));
  StartMovie(movie);
  play(0.5);
  clock.advance(5);  // nobody tasks the movie
  WaitForSound(device);
  const std::vector<float> sound = heard();
  // Half a second of regular tasks cannot have read three and a half seconds ahead, so these
  // frames had no data. They must be exactly zero, not old sound played again.
  for (std::size_t i = 4 * 48000; i < 5 * 48000; ++i) ASSERT_EQ(sound[i], 0) << i;
  std::int32_t late = 0;
  EXPECT_EQ(KMGetMovieProperty(movie, 'perf', 'ovct', sizeof late, &late, nullptr), noErr);
  EXPECT_GT(late, 0);
  play(0.5);
  // At 5.9 seconds the tone has made 2596 whole waves and passes through zero; twenty frames later
  // it is well away from it, so a zero there means silence.
  EXPECT_NE(heard()[static_cast<std::size_t>(5.9 * 48000) + 20], 0);
}

TEST_F(SoundRoad, IsSilentAsSoonAsATrackIsSwitchedOff) {
  const Track english = addSoundTrack(movie, 44100, 1, 4 * 44100, tone(440, 44100));
  const Track french = addSoundTrack(movie, 44100, 1, 4 * 44100, tone(880, 44100));
  SetTrackEnabled(french, false);
  StartMovie(movie);
  play(0.5);
  SetTrackEnabled(english, false);
  SetTrackEnabled(french, true);
  play(0.5);
  SetMovieActive(movie, false);
  play(0.5);
  const std::vector<float> sound = heard();
  expectTone(sound, 0.01, 0.5, 440, 0.5);
  expectTone(sound, 0.52, 1, 880, 0.5);
  for (std::size_t i = 48480; i < sound.size(); ++i) ASSERT_EQ(sound[i], 0) << i;
}

TEST_F(SoundRoad, GoesBackInTracksThatJoinMeanwhile) {
  // The level is half the movie's time in seconds. Going back from 2.0, the track joins at 1.5 and
  // ends at 1.0 with 0.5. After another half second it gives 0.25, and the new constant track adds
  // its 0.25 to that.
  const Track track = addSoundTrack(movie, 48000, 1, 2 * 48000,
                                    [](std::uint32_t frame, std::uint32_t) { return frame / 96000.0; });
  SetTrackEnabled(track, false);
  GoToEndOfMovie(movie);
  SetMovieRate(movie, -0x10000);
  play(0.5);
  SetTrackEnabled(track, true);
  play(0.5);
  EXPECT_NEAR(heard().back(), 0.5, 0.001);
  addSoundTrack(movie, 48000, 1, 2 * 48000, [](std::uint32_t, std::uint32_t) { return 0.25; });
  play(0.5);
  EXPECT_NEAR(heard().back(), 0.5, 0.001);
}

// The track that is off still believed that the film goes back, and told that of the loop.
TEST_F(SoundRoad, LoopsAfterItWentBackWithoutOneOfItsTracks) {
  const auto constant = [](std::uint32_t, std::uint32_t) { return 0.5; };
  addSoundTrack(movie, 48000, 1, 4 * 48000, constant);
  const Track other = addSoundTrack(movie, 48000, 1, 4 * 48000, constant);
  SetMovieTimeValue(movie, 2 * 44100);
  SetMovieRate(movie, -0x10000);
  play(0.2);
  SetTrackEnabled(other, false);
  play(0.2);
  StartMovie(movie);
  play(0.5);
  StopMovie(movie);
  // The movie goes from 2.0 back to 1.6, on to 2.1 and then to 3.1 of its four seconds, so no loop
  // comes round; the flag alone must not silence the track that is on.
  SetTimeBaseFlags(GetMovieTimeBase(movie), timeBaseLoops);
  StartMovie(movie);
  play(1);
  EXPECT_NEAR(heard().back(), 0.5, 0.001);
}

namespace {

// A film that plays on a device whose rate can change, with a meter and an insert.
class ChangingDevice : public SoundRoad {
 protected:
  // Replaces the fixture's device while the movie exists. Without a file name nothing is recorded,
  // so these tests use meters and inserts instead of heard().
  void useDevice(std::uint32_t channels) {
    RemoveSimulatedDevice(device);
    device = AddSimulatedDevice({"changing", "Changing", 48000, {{channels}}}, nullptr);
    AudioHardwareSetProperty('dOut', sizeof device, &device);
  }
  // Passes the sound through unchanged. Both sides must have equally many buffers, which holds
  // because the insert is registered with the same layout for input and output.
  static std::int32_t copy(Word, std::uint32_t*, const AudioTimeStamp*, std::uint32_t frames,
                           AudioBufferList* input, AudioBufferList* output) {
    for (std::uint32_t i = 0; i < output->count; ++i)
      std::copy_n(static_cast<float*>(input->buffers[i].data), frames,
                  static_cast<float*>(output->buffers[i].data));
    return 0;
  }
  // Notes the rate at each reset of the insert, in a vector that belongs to the test and comes in
  // as the insert's first value.
  static std::int32_t noteRate(Word rates, double rate, std::uint32_t, double*, double*) {
    rates.to<std::vector<double>*>()->push_back(rate);
    return 0;
  }
  // Gives the middle frequency of the loudest band. The caller must have asked for sixteen bands
  // of the 'dcly' meter beforehand.
  float loudest() const {
    constexpr std::uint32_t bandCount = 16;
    float middles[bandCount] = {};
    EXPECT_EQ(GetMovieAudioFrequencyMeteringBandFrequencies(movie, 'dcly', bandCount, middles), noErr);
    struct {
      AudioFrequencyLevels levels{1, bandCount, {}};
      float others[bandCount] = {};
    } found;
    EXPECT_EQ(GetMovieAudioFrequencyLevels(movie, 'dcly', &found.levels), noErr);
    const float* const first = found.levels.levels;
    return middles[std::max_element(first, first + bandCount) - first];
  }
  // The size is asked for first, because a layout grows with its number of channel descriptions.
  std::vector<std::uint8_t> deviceLayout() const {
    std::uint32_t size = 0;
    EXPECT_EQ(KMGetMoviePropertyInfo(movie, 'audi', 'dcly', nullptr, &size, nullptr), noErr);
    std::vector<std::uint8_t> layout(size);
    EXPECT_EQ(KMGetMovieProperty(movie, 'audi', 'dcly', size, layout.data(), nullptr), noErr);
    return layout;
  }
};

}  // namespace

TEST_F(ChangingDevice, GetsTheSameSoundInAnotherRate) {
  useDevice(2);
  addSoundTrack(movie, 44100, 2, 4 * 44100, tone(2000, 44100));
  std::uint32_t bands = 16;
  ASSERT_EQ(SetMovieAudioFrequencyMeteringNumBands(movie, 'dcly', &bands), noErr);
  std::vector<double> rates;
  constexpr AudioChannelLayout stereo{audioLayoutStereo, 0, 0};
  const AudioInsert insert{&rates, sizeof stereo, &stereo, sizeof stereo, &stereo, copy, noteRate, nullptr};
  KMAudioContext context = nullptr;
  ASSERT_EQ(GetMovieAudioContext(movie, &context), noErr);
  ASSERT_EQ(KMAudioContextRegisterInsert(context, sizeof insert, &insert), noErr);
  StartMovie(movie);
  play(0.5);
  const float before = loudest();
  EXPECT_NEAR(before / 2000, 1, 0.3);

  // Another part of the program, or somebody who plugs headphones in.
  const double faster = 96000;
  ASSERT_EQ(AudioDeviceSetProperty(device, 0, false, 'nsrt', sizeof faster, &faster), 0);
  play(0.5);
  EXPECT_NEAR(loudest() / 2000, 1, 0.3);
  // One reset for each rate: the insert learns of the change once and is not set up again in
  // between.
  EXPECT_EQ(rates, (std::vector<double>{48000, 96000}));
  EXPECT_NEAR(GetMovieTime(movie, nullptr), 44100, 50);
  SetMovieTimeValue(movie, 2 * 44100);
  play(0.5);
  EXPECT_NEAR(loudest() / 2000, 1, 0.3) << "also after a jump";
  // The movie's context lives on until the fixture ends, but the vector of rates dies with this
  // test, so the insert has to go first.
  KMAudioContextRegisterInsert(context, 0, nullptr);
}

TEST_F(ChangingDevice, HasTheOrderOfItsOwnLoudspeakers) {
  useDevice(6);
  addSoundTrack(movie, 44100, 2, 44100, tone(2000, 44100));
  const std::vector<std::uint8_t> six = deviceLayout();
  EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'dcly', static_cast<std::uint32_t>(six.size()), six.data()),
            noErr);
  EXPECT_EQ(deviceLayout(), six);
  useDevice(2);
  // Gives the movie a chance to notice the new device before its layout is asked for.
  MoviesTask(movie, 0);
  struct {
    AudioChannelLayout head{audioLayoutStereo, 0, 2};
    AudioChannelDescription channels[2]{{2, 0, {}}, {1, 0, {}}};
  } const reversed;
  // The order set for six loudspeakers must not cling to a device with two, whose layout has just
  // two descriptions.
  EXPECT_EQ(deviceLayout().size(), sizeof reversed);
  EXPECT_EQ(KMSetMovieProperty(movie, 'audi', 'dcly', sizeof reversed, &reversed), noErr);
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&reversed);
  EXPECT_EQ(deviceLayout(), std::vector(bytes, bytes + sizeof reversed)) << "with its descriptions";
}

namespace {

// As sound cards do, it asks for each block while it still plays the one before.
class EarlyDevice : public AudioDriver {
 public:
  // Asks for the first block at once; times are kept in microseconds from here on.
  void start(AudioOutput* output) override {
    output_ = output;
    asksAt_ = HostNanoseconds() / 1000;
  }
  void stop() override { output_ = nullptr; }
  // Renders whatever is due whenever the state is asked for, so sound may be taken outside the
  // test's own calls of play().
  bool isRunning() override {
    play();
    return true;
  }

  // Catches up with the blocks that are due. Each is asked for one block length, about 42.7
  // milliseconds, before it is heard, and its host time says so. Samples are stored with the time
  // at which they are heard, so that a test can compare them with the movie's time. After stop()
  // there is no output and the loop does nothing.
  void play() {
    constexpr std::uint32_t block = 2048;
    constexpr auto length = static_cast<std::uint64_t>(block * 1e6 / deviceRate);
    for (; output_ && asksAt_ <= HostNanoseconds() / 1000; asksAt_ += length) {
      AudioTimeStamp time{};
      time.sampleTime = static_cast<double>(sound_.size());
      time.hostTime = asksAt_ + length;
      time.flags = sampleTimeIsValid | hostTimeIsValid;
      std::array<float, block> samples{};
      RenderAudio(output_, time, block, samples.data());
      for (std::uint32_t i = 0; i < block; ++i)
        sound_.push_back({static_cast<double>(time.hostTime) / 1e6 + i / deviceRate, samples[i]});
    }
  }

  struct Sample {
    double heardAt;  // seconds
    float level;
  };
  // Leaves the store empty, so the next call returns only what was played since.
  std::vector<Sample> takeSound() { return std::exchange(sound_, {}); }

 private:
  AudioOutput* output_ = nullptr;
  std::uint64_t asksAt_ = 0;  // microseconds
  std::vector<Sample> sound_;
};

}  // namespace

// The movie counts 600 a second, so that cuts lie between two samples, of which a copy gets only one.
TEST(SoundOfFilms, HasNoGapWhereAPartWasCutAndPastedBack) {
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  addSoundTrack(movie, 44100, 1, 44100, [](std::uint32_t, std::uint32_t) { return 0.5; });
  // Moment 61 is sample 4483.5, so the cut begins between two samples, while its end at moment 124
  // is exactly sample 9114.
  SetMovieSelection(movie, 61, 63);
  const Movie part = CutMovieSelection(movie);
  SetMovieSelection(movie, 61, 0);
  PasteMovieSelection(movie, part);
  DisposeMovie(part);
  // The second round pushes everything back by one moment, 73.5 samples, so the cuts fall
  // differently on the samples that are extracted.
  for (const TimeValue moved : {0, 1}) {
    InsertEmptyMovieSegment(movie, 0, moved);
    const std::vector<float> sound = extractSound(movie, moved, 20000);
    for (std::size_t i = 1; i < sound.size(); ++i) ASSERT_NEAR(sound[i], 0.5, 0.001) << moved << ' ' << i;
  }
  DisposeMovie(movie);
  ExitMovies();
}

// Recorders begin a new file now and then. Its end need not be a moment of the film.
// The gains from each channel to each other one would fill the memory.
TEST(SoundOfFilms, MayClaimAnyNumberOfChannels) {
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  constexpr TimeValue length = 600;
  // Eight frames at eight a second make one second, the 600 moments of the test, while the number
  // of channels is huge. A table from each channel to each other would have 3.6 thousand million
  // entries.
  addSoundTrack(movie, 8, 60000, 8, [](std::uint32_t, std::uint32_t) { return 0; });
  SetMovieSelection(movie, 0, length / 2);
  const Movie part = CopyMovieSelection(movie);
  SetMovieSelection(movie, length, 0);
  PasteMovieSelection(movie, part);
  EXPECT_EQ(GetMoviesError(), noErr);
  // The pasted half must join the track that is there instead of bringing a second one.
  EXPECT_EQ(GetMovieTrackCount(movie), 1);
  EXPECT_EQ(GetMovieDuration(movie), length + length / 2);
  for (Movie each : {part, movie}) DisposeMovie(each);
  ExitMovies();
}

TEST(SoundOfFilms, GoesOnWithoutAClickInTheNextFile) {
  EnterMovies();
  for (const std::uint32_t rate : {44100, 48000}) {
    std::uint32_t frames = 0;
    Movie film = nullptr;
    // At 44100 a second, 10000 frames are 136.05 moments of the film, so the first file ends
    // between two of them. The ramp goes on across the files, each starting at the number of
    // frames before it.
    for (const std::uint32_t length : {10000, 10030, 9000}) {
      const Movie next = NewMovie(newMovieActive);
      addSoundTrack(next, rate, 1, length,
                    [=](std::uint32_t frame, std::uint32_t) { return (frames + frame) / 32767.0; });
      frames += length;
      if (!film) {
        film = next;
        continue;
      }
      ASSERT_EQ(InsertMovieSegment(next, film, 0, GetMovieDuration(next), GetMovieDuration(film)), noErr);
      DisposeMovie(next);
    }
    const std::vector<float> sound = extractSound(film, 0, 28900);
    // The sample at place i must be i, so a single frame lost or doubled at a join would put all
    // later ones off by one.
    for (std::size_t i = 0; i < sound.size(); ++i) ASSERT_EQ(std::lround(sound[i] * 32768.0), i) << rate;
    DisposeMovie(film);
  }
  ExitMovies();
}

// Each sample tells its place, and each moment of the model where it was at first.
TEST(SoundOfFilms, StaysInItsPlaceToTheSampleThroughManyCuts) {
  EnterMovies();
  for (const auto& [rate, scale] : {std::pair{44100, 600}, {48000, 600}, {48000, 30000}}) {
    // Rounds up to the first sample at or after a moment: moment 1 at 44100 and 600 is 73.5, thus
    // sample 74. The products stay below 1.5 thousand million and fit into 32 bits.
    const auto firstFrame = [rate = rate, scale = scale](std::int32_t moment) {
      return (moment * rate + scale - 1) / scale;
    };
    const Movie movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, scale);
    // Subtracting 25000 lets up to 48000 frame numbers fit into samples of 16 bits; the check
    // below adds it again.
    addSoundTrack(movie, static_cast<std::uint32_t>(rate), 1, static_cast<std::uint32_t>(rate),
                  [](std::uint32_t frame, std::uint32_t) { return (frame - 25000.0) / 32767; });
    // A model of the movie, edited in step with it: the entry at a place is the moment that was
    // there at first.
    std::vector<std::int32_t> moments(static_cast<std::size_t>(scale));
    std::iota(moments.begin(), moments.end(), 0);
    // A fixed seed makes the same cuts in each run, so a failure can be repeated.
    std::minstd_rand random(4);
    const auto upTo = [&](std::size_t most) { return static_cast<std::int32_t>(random() % (most + 1)); };
    for (int i = 0; i < 40; ++i) {
      const std::int32_t longest = scale / 10,
                         start = upTo(moments.size() - static_cast<std::size_t>(longest)),
                         length = 1 + upTo(static_cast<std::size_t>(longest) - 1);
      const auto first = moments.begin() + start;
      const std::vector<std::int32_t> part(first, first + length);
      moments.erase(first, first + length);
      SetMovieSelection(movie, start, length);
      const Movie cut = CutMovieSelection(movie);
      // Each eighth cut is thrown away, the one midway between is pasted somewhere else, and the
      // others go back where they were. Five losses of at most a tenth leave at least half of the
      // movie, so there is always room for the longest cut.
      if (i % 8 != 0) {
        const std::int32_t place = i % 4 == 0 ? upTo(moments.size()) : start;
        moments.insert(moments.begin() + place, part.begin(), part.end());
        SetMovieSelection(movie, place, 0);
        PasteMovieSelection(movie, cut);
      }
      DisposeMovie(cut);
    }
    const auto count = static_cast<std::int32_t>(moments.size());
    ASSERT_EQ(GetMovieDuration(movie), count);
    const std::vector<float> sound = extractSound(movie, 0, static_cast<std::uint32_t>(firstFrame(count)));
    // Two samples beside a cut belong to both sides of it.
    for (std::int32_t start = 0, end = 0; start < count; start = end) {
      // Finds a stretch of moments that still follow one another, which is sound without an
      // audible cut inside.
      for (end = start + 1; end < count && moments[end] == moments[end - 1] + 1;) ++end;
      for (std::int32_t frame = firstFrame(start) + 1; frame < firstFrame(end) - 2; ++frame) {
        // The sample's distance from the start of its stretch is added to the place where that
        // stretch began at first.
        const std::int32_t expected = firstFrame(moments[start]) + frame - firstFrame(start);
        ASSERT_EQ(std::lround(sound[frame] * 32768.0 + 25000), expected)
            << rate << ' ' << scale << ' ' << frame;
      }
    }
    DisposeMovie(movie);
  }
  ExitMovies();
}

// There its data begins at another sample, so that the same cuts lie elsewhere between two of them.
TEST(SoundOfFilms, StaysInItsPlaceToTheSampleInAnotherFilm) {
  EnterMovies();
  constexpr std::int32_t rate = 44100, start = 61, length = 300;
  for (const std::int32_t scale : {600, 24000}) {
    const auto firstFrame = [=](std::int32_t moment) { return (moment * rate + scale - 1) / scale; };
    const Movie source = NewMovie(newMovieActive), movie = NewMovie(newMovieActive);
    for (const Movie each : {source, movie}) {
      SetMovieTimeScale(each, scale);
      // The second film has only 1001 frames of its own, so the copied data starts at a different
      // sample there than in the source.
      addSoundTrack(each, rate, 1, each == source ? rate : 1001,
                    [](std::uint32_t frame, std::uint32_t) { return (frame - 25000.0) / 32767; });
    }
    const TimeValue place = GetMovieDuration(movie);
    ASSERT_EQ(InsertMovieSegment(source, movie, start, length, place), noErr);
    // Each round takes one more moment off the front of the pasted part, so the part begins at the
    // source's moment 61 + gone, in ever new positions between samples.
    for (std::int32_t gone = 1; gone < 30; ++gone) {
      DeleteMovieSegment(movie, place, 1);
      const std::vector<float> sound =
          extractSound(movie, 0, static_cast<std::uint32_t>(firstFrame(place) + 8));
      // The last sample extracted is the eighth of the pasted part, which should therefore be
      // seven after the first sample of its moment.
      ASSERT_EQ(std::lround(sound.back() * 32768.0 + 25000), firstFrame(start + gone) + 7)
          << scale << ' ' << gone;
    }
    DisposeMovie(source);
    DisposeMovie(movie);
  }
  ExitMovies();
}

// The data of a film lies in pieces, which need not begin at a moment of the film.
TEST(SoundOfFilms, StaysInItsPlaceWhereAPasteFindsItsDataInPieces) {
  EnterMovies();
  // A moment has 48000 / 600 = 80 frames, and the first piece ends after 830 of them, inside
  // moment 10.
  constexpr std::int32_t frames = 4000, inMoment = 80, inFirst = 830;
  const Movie film = NewMovie(newMovieActive), edited = NewMovie(newMovieActive);
  const Track track = addSoundTrack(film, 48000, 1, frames, [](std::uint32_t frame, std::uint32_t) {
    return (frame + inFirst) % frames / 32767.0;  // the first piece lies last
  });
  const Media media = GetTrackMedia(track);
  const OwnedHandle owned(NewHandle(0));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  GetMediaSampleDescription(media, 1, description);
  std::int32_t data = 0;
  GetMediaSampleReference(media, &data, nullptr, 0, nullptr, nullptr, nullptr, nullptr, 0, nullptr, nullptr);
  TimeValue start = 0;
  // In the data the film's first 830 frames come last, at byte 2 * 3170 = 6340. The two references
  // put the pieces back into order in the media, although they lie the other way round in the
  // file.
  ASSERT_EQ(AddMediaSampleReference(media, data + 2 * (frames - inFirst), Size{2 * inFirst}, 1, description,
                                    inFirst, 0, &start),
            noErr);
  ASSERT_EQ(AddMediaSampleReference(media, data, Size{2 * (frames - inFirst)}, 1, description,
                                    frames - inFirst, 0, nullptr),
            noErr);
  DeleteTrackSegment(track, 0, GetTrackDuration(track));
  ASSERT_EQ(InsertMediaIntoTrack(track, 0, start, frames, fixedOne), noErr);
  // Only the first part has all of the first piece that the last one needs, and only the second all of the other.
  std::vector<std::int32_t> expected;
  // The parts cover frames 160 to 960, 240 to 1600 and 160 to 1600. They overlap, so a paste may
  // find some of its data in the edited film already, but never as one whole piece.
  for (const auto& [from, until] : {std::pair(2, 12), {3, 20}, {2, 20}}) {
    SetMovieSelection(film, from, until - from);
    const Movie part = CopyMovieSelection(film);
    SetMovieSelection(edited, GetMovieDuration(edited), 0);
    PasteMovieSelection(edited, part);
    DisposeMovie(part);
    for (std::int32_t frame = from * inMoment; frame < until * inMoment; ++frame) expected.push_back(frame);
  }
  const std::vector<float> sound = extractSound(edited, 0, static_cast<std::uint32_t>(expected.size()));
  for (std::size_t i = 0; i < expected.size(); ++i)
    ASSERT_EQ(std::lround(sound[i] * 32768), expected[i]) << i;
  DisposeMovie(edited);
  DisposeMovie(film);
  ExitMovies();
}

TEST(SoundOfFilms, IsHeardFromItsFirstSampleOn) {
  StoppedClock clock;
  EarlyDevice driver;
  const AudioDeviceID device = AddAudioDevice({"early", "Early", deviceRate, {{1}}}, &driver);
  // The driver lives in this function, so its device is removed at the end, before the driver
  // goes.
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  EnterMovies();

  // A click of ten milliseconds at the beginning of each second.
  constexpr std::uint32_t second = 48000, click = 480;
  const auto newFilm = [&] {
    const Movie film = NewMovie(newMovieActive);
    SetMovieTimeScale(film, second);
    addSoundTrack(film, second, 1, 3 * second, [&](std::uint32_t frame, std::uint32_t) {
      // Half a sine wave starts and ends at zero and is symmetric, so its centre lies five
      // milliseconds after the second begins.
      return frame % second < click ? 0.5 * sineOf(3.14159265358979323846 * (frame % second) / click) : 0;
    });
    return film;
  };
  const Movie film = newFilm(), other = newFilm();
  // Plays 0.3 seconds, less than the distance between two clicks, so at most one is heard from a
  // film. The sum of the samples shows whether the click is whole, as a lost beginning makes it
  // smaller. The average time weighted by level gives the moment when its centre was heard.
  const auto expectClick = [&](const char* when, Movie played, double at) {
    SCOPED_TRACE(when);
    for (int i = 0; i < 30; ++i) {
      clock.advance(0.01);
      driver.play();
      for (const Movie each : {film, other}) MoviesTask(each, 0);
    }
    double sum = 0, moment = 0;
    for (const EarlyDevice::Sample& each : driver.takeSound()) {
      sum += each.level;
      moment += each.level * each.heardAt;
    }
    EXPECT_NEAR(sum, 0.5 * click * 2 / 3.14159265, 1.5);
    const double now = static_cast<double>(HostNanoseconds()) / 1e9;
    // Takes the movie's time now and goes back by the time since the centre was heard, which gives
    // what the movie showed at that moment.
    const double shown = GetMovieTime(played, nullptr) / double{second} - (now - moment / sum);
    EXPECT_NEAR(shown, at + 0.005, 0.003) << "what the pictures show then";
  };
  StartMovie(film);
  expectClick("first start", film, 0);
  SetMovieTimeValue(film, second);
  expectClick("jump", film, 1);
  // The first film plays on from 1.3 to 1.6 meanwhile, where it is silent, so the click belongs to
  // the other one alone.
  StartMovie(other);
  expectClick("another film", other, 0);
  StopMovie(other);
  StopMovie(film);
  GoToBeginningOfMovie(film);
  // Moves the next start to another point between the device's requests; what was rendered up to
  // then is thrown away.
  clock.advance(0.013);
  driver.takeSound();
  StartMovie(film);
  expectClick("later start", film, 0);

  DisposeMovie(film);
  DisposeMovie(other);
  ExitMovies();
  RemoveAudioDevice(device);
}
