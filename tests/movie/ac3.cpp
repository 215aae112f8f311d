// AC-3 sound that goes to a device as it is.
#include "movie/ac3.h"

#include <gtest/gtest.h>

#include <cmath>

#include "host/clock.h"
#include "host/mirel/owned.h"
#include "host/testing/clock.h"
#include "host/testing/sound.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "tests/support/sound_movie.h"

namespace {

constexpr std::uint32_t samplesInFrame = 1536, frames = 100;

// Fixture with a simulated device of two streams, plain sound and AC-3, each of two channels, and
// a movie whose only track holds AC-3 frames. The movie goes before the library is left, and the
// device goes last, when nothing plays on it any more.
class PlayThrough : public testing::Test {
 protected:
  PlayThrough() {
    device = AddSimulatedDevice({"digital", "Digital", 48000, {{2}, {2, 'ac-3'}}}, nullptr);
    EnterMovies();
    movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, 48000);
    // Kept out of the constructor because ASSERT macros return from the function around them,
    // which a constructor does not allow.
    addFrames();
  }
  ~PlayThrough() override {
    DisposeMovie(movie);
    ExitMovies();
    RemoveSimulatedDevice(device);
  }

  // Each frame is the text of its number.
  void addFrames() const {
    const AudioStreamBasicDescription format{48000, 'ac-3', 0, 0, samplesInFrame, 0, 2, 0, 0};
    SoundDescriptionHandle description = nullptr;
    ASSERT_EQ(KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvny', &description), noErr);
    const OwnedHandle owned(reinterpret_cast<Handle>(description));
    // The data reference holds the handle itself, not its bytes, so the media has memory to add
    // its frames to.
    const Handle data = NewHandle(0);
    OwnedHandle reference;
    PtrToHand(&data, reference.out(), sizeof data);
    const Track track = NewMovieTrack(movie, 0, 0, 0x100);
    const Media media = NewTrackMedia(track, 'soun', 48000, reference, 'hndl');
    ASSERT_EQ(BeginMediaEdits(media), noErr);
    for (std::uint32_t i = 0; i < frames; ++i) {
      const std::string frame = std::to_string(i);
      ASSERT_EQ(AddMediaSample2(media, frame.data(), static_cast<Size>(frame.size()), samplesInFrame, 0,
                                reinterpret_cast<SampleDescriptionHandle>(description), 1, 0, nullptr),
                noErr);
    }
    EndMediaEdits(media);
    InsertMediaIntoTrack(track, 0, 0, samplesInFrame * frames, 0x10000);
  }

  // Size and bytes come from the type of the value, so callers have to pass exactly the property's
  // type: 48000.0 for a rate, true for a switch.
  template <typename T>
  OSErr set(OSType property, T value) const {
    return KMSetMovieProperty(movie, 'audi', property, sizeof value, &value);
  }
  bool isEngaged() const { return (*movie)->sound.ac3PlayThroughEngaged; }
  std::vector<std::uint32_t> labels() const {
    // The layout grows with its channels, so its size is asked for first.
    std::uint32_t size = 0;
    EXPECT_EQ(KMGetMoviePropertyInfo(movie, 'audi', 'dcly', nullptr, &size, nullptr), noErr);
    std::vector<std::uint8_t> bytes(size);
    EXPECT_EQ(KMGetMovieProperty(movie, 'audi', 'dcly', size, bytes.data(), nullptr), noErr);
    const auto* const layout = reinterpret_cast<const AudioChannelLayout*>(bytes.data());
    std::vector<std::uint32_t> labels;
    for (std::uint32_t i = 0; i < layout->count; ++i) labels.push_back(layout->descriptions()[i].label);
    return labels;
  }
  void play(double seconds) {
    // Twenty turns a second: each moves the clock by 0.05 s, lets the device catch up and only
    // then gives the movie time. Other movies get none here.
    for (auto turns = std::lround(seconds * 20); turns > 0; --turns) {
      clock.advance(0.05);
      WaitForSound(device);
      MoviesTask(movie, 0);
    }
  }

  StoppedClock clock;
  const Owned<MRStringRef> name{MRStringCreateWithCString(nullptr, "digital", 0)};
  AudioDeviceID device = 0;
  Movie movie = nullptr;
};

}  // namespace

TEST_F(PlayThrough, SendsTheFramesOfTheMovie) {
  ASSERT_EQ(set('ac3d', name.get()), noErr);
  EXPECT_TRUE((*movie)->sound.preferAC3PlayThrough);
  ASSERT_EQ(set('AC3E', 48000.0), noErr);
  EXPECT_TRUE(isEngaged());
  EXPECT_EQ(labels(), (std::vector<std::uint32_t>{0, 0, 0x20001, 0x20002}));
  EXPECT_EQ(set('AC3E', 48000.0), -227) << "it is on already";

  StartMovie(movie);
  play(0.5);
  SetMovieTimeValue(movie, 50 * samplesInFrame);
  play(0.1);
  StopMovie(movie);
  const std::vector<std::string> sent = GetSimulatedFrames(device, 1);
  // Half a second is 24000 samples, or 15.6 frames, so 0 to 14 are surely out. The jump to frame
  // 50 and another 4800 samples, 3.1 frames, add at least 50 to 52: more than 17 in all, ending at
  // 52 or 53.
  ASSERT_GT(sent.size(), 17u);
  for (std::size_t i = 0; i < 15; ++i) EXPECT_EQ(sent[i], std::to_string(i));
  EXPECT_TRUE(sent.back() == "52" || sent.back() == "53") << sent.back();

  EXPECT_EQ(set('ac3m', true), noErr);
  EXPECT_EQ(labels(), (std::vector<std::uint32_t>{1, 2, 0x20001, 0x20002}));
  ASSERT_EQ(set('AC3E', 0.0), noErr);
  EXPECT_FALSE(isEngaged());
  EXPECT_EQ(labels(), (std::vector<std::uint32_t>{1, 2}));
}

TEST_F(PlayThrough, NeedsADeviceThatTakesThem) {
  const Owned<MRStringRef> silent(MRStringCreateWithCString(nullptr, "halden.silent", 0)),
      missing(MRStringCreateWithCString(nullptr, "missing", 0));
  // Results are 16 bits wide, so only the low two bytes of these codes are left to compare. The
  // first device is there but takes no AC-3, the second is not there at all.
  EXPECT_EQ(set('ac3d', silent.get()), '!dat' & 0xFFFF);
  EXPECT_EQ(set('ac3d', missing.get()), '!dev' & 0xFFFF);
  EXPECT_EQ((*movie)->sound.ac3DeviceUID, nullptr);
  EXPECT_EQ(set('AC3E', 48000.0), -227);
  EXPECT_FALSE(isEngaged());
  // Without a name, the device that the movie plays on counts.
  DisposeMovie(movie);
  // Stored in the fixture's field, so the destructor disposes of this one instead.
  movie = NewMovie(newMovieActive);
  addFrames();
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  EXPECT_EQ(set('AC3E', 48000.0), noErr);
  EXPECT_TRUE(isEngaged());
  EXPECT_EQ(set('ac3l', -1.0), paramErr);
}

TEST_F(PlayThrough, HasTheDeviceForItselfOnlyAsLongAsItLasts) {
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  ASSERT_EQ(set('ac3d', name.get()), noErr);
  ASSERT_EQ(set('AC3E', 48000.0), noErr);
  KMAudioContext other = nullptr;
  ASSERT_EQ(KMAudioContextCreateForAudioDevice(nullptr, name, nullptr, &other), noErr);
  const Movie second = NewMovie(newMovieActive);
  SetMovieTimeScale(second, 48000);
  const Track track =
      addSoundTrack(second, 48000, 1, 480000, [](std::uint32_t, std::uint32_t) { return 0.5; });
  EXPECT_EQ(SetMovieAudioContext(second, other), noErr);
  KMAudioContextRelease(other);
  SetTrackAudioVolumeMeteringEnabled(track, true);
  StartMovie(second);
  const auto peak = [&] {
    struct {
      std::uint32_t count = 1;
      float level = 0;
    } peaks;
    EXPECT_EQ(GetTrackAudioVolumeLevels(track, nullptr, reinterpret_cast<AudioVolumeLevels*>(&peaks)), noErr);
    return peaks.level;
  };
  play(0.1);
  MoviesTask(second, 0);
  // -200 stands for silence: the other movie has the device to itself.
  EXPECT_EQ(peak(), -200);
  DisposeMovie(movie);
  // play and the destructor need a movie here, and this empty one makes no claim on the device.
  movie = NewMovie(0);
  play(0.1);
  // A steady 0.5 is about -6 dB, so above -10 means that the sound is heard again.
  EXPECT_GT(peak(), -10);
  DisposeMovie(second);
}
