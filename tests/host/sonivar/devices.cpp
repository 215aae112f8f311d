// Output devices, on the host's clock.
#include "host/sound_devices.h"

#include <gtest/gtest.h>

#include <cmath>

#include "host/clock.h"
#include "host/mirel/owned.h"
#include "host/sound_drivers.h"
#include "host/testing/clock.h"
#include "host/testing/sound.h"
#include "tests/support/host_folder.h"
#include "tests/support/wave_file.h"

namespace {

// Reads one property of fixed size through the get call. A failed read is reported by EXPECT,
// since ASSERT cannot be used where a value is returned, and then gives back T{} as it was set up,
// so a test goes on with zero.
template <typename T>
T read(AudioDeviceID device, OSType property) {
  T value{};
  std::uint32_t size = sizeof value;
  EXPECT_EQ(AudioDeviceGetProperty(device, 0, false, property, &size, &value), 0);
  return value;
}

// Plays the number of each sample of the device, in thousandths, in both channels.
void count(Word calls, const AudioTimeStamp* time, std::uint32_t frames, AudioBufferList* buffers) {
  // An empty first word means that nobody counts the calls. Otherwise it points to an atomic, so
  // that a test may read the number while the device plays.
  if (calls != Word()) ++*calls.to<std::atomic<int>*>();
  auto* samples = static_cast<float*>(buffers->buffers[0].data);
  const std::uint32_t channels = buffers->buffers[0].channels;
  for (std::uint32_t i = 0; i < frames; ++i) {
    // The value is added to what the buffer holds, so the exact samples expected below also need
    // the buffer to be silent when it gets here. The frame number comes from the time stamp and
    // not from a counter: a block that is skipped or played twice shows in the samples.
    for (std::uint32_t channel = 0; channel < channels; ++channel)
      samples[i * channels + channel] += static_cast<float>((time->sampleTime + i) / 1000);
  }
}

}  // namespace

// 0.1 seconds at 8000 Hz are 800 frames, or 1600 samples in two channels. The next 0.0001 seconds
// are 0.8 of a frame, so no frame falls due. After the stop a whole second passes, and the sound
// must still have 1600 samples.
TEST(SoundDevices, TakeEachSampleWhenItsTimeHasCome) {
  StoppedClock clock;
  const std::string path = (scratchFolder() / "sound.wav").string();
  const AudioDeviceID device = AddSimulatedDevice({"test", "Test", 8000, {{2}}}, path.c_str());
  ASSERT_EQ(AudioDeviceStart(device, count, {}), 0);
  clock.advance(0.1);
  // Moving the clock makes samples due, and WaitForSound comes before the sound is read, so that
  // what is due has been taken by then.
  WaitForSound(device);
  EXPECT_EQ(readWave(path).samples.size(), 2 * 800u);
  clock.advance(0.0001);  // less than a sample
  WaitForSound(device);
  EXPECT_EQ(read<std::uint32_t>(device, 'goin'), 1u);
  EXPECT_EQ(AudioDeviceStop(device, count, {}), 0);
  EXPECT_EQ(read<std::uint32_t>(device, 'goin'), 0u);
  clock.advance(1);
  const Wave wave = readWave(path);
  EXPECT_EQ(wave.sampleRate, 8000u);
  EXPECT_EQ(wave.channels, 2u);
  ASSERT_EQ(wave.samples.size(), 2 * 800u);
  // The samples lie interleaved, so i / 2 is the frame: samples 6 and 7 both belong to frame 3 and
  // hold 0.003. Exact comparison works because both sides divide as double and turn the result
  // into float last.
  for (std::uint32_t i = 0; i < 1600; ++i) {
    const std::uint32_t frame = i / 2;
    ASSERT_EQ(wave.samples[i], static_cast<float>(frame / 1000.0));
  }
  RemoveSimulatedDevice(device);
}

// Two halves of a second at 8000 Hz in one channel give 8000 samples, which are compared exactly.
TEST(SoundDevices, WriteEachByteOfTheirSound) {
  StoppedClock clock;
  // This is the largest float below 1, with nearly all its low bits set, so a trip through a
  // coarser sample format would change it. Being static, it needs no capture, although std::fill_n
  // takes it by reference.
  static constexpr float level = 0x1.fffffep-1F;  // 0x3F7FFFFF
  const auto play = [](Word, const AudioTimeStamp*, std::uint32_t frames, AudioBufferList* buffers) {
    // One value for each frame fills the buffer because the device has a single channel.
    std::fill_n(static_cast<float*>(buffers->buffers[0].data), frames, level);
  };
  const std::string path = (scratchFolder() / "sound.wav").string();
  const AudioDeviceID device = AddSimulatedDevice({"test", "Test", 8000, {{1}}}, path.c_str());
  ASSERT_EQ(AudioDeviceStart(device, play, {}), 0);
  for (int i = 0; i < 2; ++i) {
    clock.advance(0.5);
    WaitForSound(device);
  }
  EXPECT_EQ(readWave(path).samples, std::vector<float>(8000, level));
  RemoveSimulatedDevice(device);
}

// The device has two streams, of 2 and 4 channels. Together they have 6, and the second begins at
// channel 3, as channels are counted from 1.
TEST(SoundDevices, AreFoundByName) {
  const AudioDeviceID device =
      AddSimulatedDevice({"test", "T\xC3\xA4st", 48000, {{2}, {4, 'ac-3'}}}, nullptr);
  // Owned lets go of the string that the property hands out. Below, its address stands for that of
  // a bare MRStringRef, so Owned must be laid out like one.
  const Owned<MRStringRef> name(read<MRStringRef>(device, 'uid '));
  AudioDeviceID found = 0;
  // The translation carries its question and its answer by address: the name goes in through the
  // first pair, and the device comes out in found.
  AudioValueTranslation translation{&name, sizeof(MRStringRef), &found, sizeof found};
  std::uint32_t size = sizeof translation;
  EXPECT_EQ(AudioHardwareGetProperty('duid', &size, &translation), 0);
  EXPECT_EQ(found, device);
  EXPECT_EQ(read<AudioStreamBasicDescription>(device, 'sfmt').channelsPerFrame, 6u);

  AudioStreamID streams[2] = {};
  size = sizeof streams;
  ASSERT_EQ(AudioDeviceGetProperty(device, 0, false, 'stm#', &size, streams), 0);
  std::uint32_t first = 0;
  size = sizeof first;
  EXPECT_EQ(AudioStreamGetProperty(streams[1], 0, 'schn', &size, &first), 0);
  EXPECT_EQ(first, 3u);
  EXPECT_EQ(AudioStreamGetPropertyInfo(streams[1], 0, 'pfta', &size, nullptr), 0);
  EXPECT_EQ(size, 2 * sizeof(AudioStreamRangedDescription));
  RemoveSimulatedDevice(device);
  // The old numbers of the device and of its streams must be refused once it is gone, each with
  // its own error.
  EXPECT_EQ(AudioDeviceGetProperty(device, 0, false, 'stm#', &size, streams), noSuchAudioDevice);
  EXPECT_EQ(AudioStreamGetProperty(streams[1], 0, 'schn', &size, &first), noSuchAudioStream);
  // size was not set back to sizeof translation after the calls above, so the question is turned
  // down for its size.
  EXPECT_EQ(AudioHardwareGetProperty('duid', &size, &translation), badDevicePropertySize);
}

// The listener is added after the loudspeakers and so hears three changes: the second device
// comes, it becomes the default, and it goes. Adding a device leaves the default as it was, but
// removing the default one moves it to the loudspeakers.
TEST(SoundDevices, TellWhenTheyComeAndGo) {
  StoppedClock clock;
  struct Heard {
    AudioDeviceID device = 0;
    std::atomic<int> changes = 0, calls = 0;
  } heard;
  const auto readDefault = [] {
    AudioDeviceID device = 0;
    std::uint32_t size = sizeof device;
    EXPECT_EQ(AudioHardwareGetProperty('dOut', &size, &device), 0);
    return device;
  };
  const auto hear = [](Word to) { ++to.to<Heard*>()->changes; };
  const AudioDeviceID usual = readDefault();
  const AudioDeviceID loudspeakers = AddSimulatedDevice({"other", "Loudspeakers", 48000, {{2}}}, nullptr);
  EXPECT_EQ(readDefault(), usual);
  AudioHardwareAddListener(hear, &heard);
  const AudioDeviceID device = AddSimulatedDevice({"test", "Test", 48000, {{2}}}, nullptr);
  EXPECT_EQ(AudioHardwareSetProperty('dOut', sizeof device, &device), 0);
  EXPECT_EQ(heard.changes, 2);
  EXPECT_EQ(AudioDeviceStart(device, count, &heard.calls), 0);
  clock.advance(1);
  RemoveSimulatedDevice(device);
  EXPECT_EQ(heard.changes, 3);
  EXPECT_EQ(readDefault(), loudspeakers) << "rather than the silent one";
  // The number is taken after the removal, and another second on the clock must not raise it: once
  // RemoveSimulatedDevice has returned, the procedure is called no more.
  const int calls = heard.calls;
  EXPECT_GT(calls, 0);
  clock.advance(1);
  EXPECT_EQ(AudioDeviceStop(device, count, &heard.calls), noSuchAudioDevice);
  EXPECT_EQ(heard.calls, calls);
  // heard is a local variable, so the listener has to go before it does.
  AudioHardwareRemoveListener(hear, &heard);
}

// The driver passes a time stamp with a sample time alone. The procedure must still get a valid
// host time, equal to what Microseconds tells, which can be compared exactly because the clock
// stands still.
TEST(SoundDevices, PlayWhatBelongsToThisMomentWhenTheirDriverKnowsNoOther) {
  StoppedClock clock;
  struct Driver : AudioDriver {
    AudioOutput* output = nullptr;
    void start(AudioOutput* to) override { output = to; }
    void stop() override {}
  } driver;
  const AudioDeviceID device = AddAudioDevice({"test", "Test", 48000, {{1}}}, &driver);
  // A stamp without the host time flag writes 0, so a missing flag fails the test like a wrong
  // time.
  const auto hear = [](Word to, const AudioTimeStamp* time, std::uint32_t, AudioBufferList*) {
    *to.to<std::uint64_t*>() = time->flags & hostTimeIsValid ? time->hostTime : 0;
  };
  std::uint64_t heard = 0, now = 0;
  ASSERT_EQ(AudioDeviceStart(device, hear, &heard), 0);
  clock.advance(1);
  Microseconds(&now);
  AudioTimeStamp time{};
  time.flags = sampleTimeIsValid;
  float sample = 0;
  // The test plays the part of the driver and asks for one frame through the output that start()
  // was given.
  RenderAudio(driver.output, time, 1, &sample);
  EXPECT_EQ(heard, now);
  RemoveAudioDevice(device);
}

// One compressed frame covers 1536 samples. 0.1 seconds at 48,000 Hz are 4800 samples, in which
// frames begin at 0, 1536, 3072 and 4608, so four have been asked for; the next would begin at
// 6144.
TEST(SoundDevices, SendCompressedFramesOverTheWire) {
  StoppedClock clock;
  const AudioDeviceID device = AddSimulatedDevice({"test", "Test", 48000, {{2, 'ac-3'}}}, nullptr);
  AudioStreamID stream = 0;
  std::uint32_t size = sizeof stream;
  ASSERT_EQ(AudioDeviceGetProperty(device, 0, false, 'stm#', &size, &stream), 0);
  AudioStreamBasicDescription format{48000, 'ac-3', 0, 0, 1536, 0, 2, 0, 0};
  EXPECT_EQ(AudioStreamSetProperty(stream, 0, 'pft ', sizeof format, &format), 0);
  // room tells the space on the way in and the bytes used on the way out. The letter comes from
  // the sample time: 3072 / 1536 is 2, which gives 'c', so a frame that is lost or out of order
  // shows in the list.
  const auto give = [](Word, const AudioTimeStamp* time, void* frame, std::uint32_t* room) {
    ASSERT_GE(*room, 3840u);
    *static_cast<char*>(frame) = static_cast<char>('a' + std::lround(time->sampleTime) / 1536);
    *room = 1;
  };
  EXPECT_EQ(AudioStreamSetFrameProcedure(stream, give, {}), 0);
  AudioDeviceStart(device, count, {});
  clock.advance(0.1);
  WaitForSound(device);
  EXPECT_EQ(GetSimulatedFrames(device, 0), (std::vector<std::string>{"a", "b", "c", "d"}));
  AudioDeviceStop(device, count, {});
  RemoveSimulatedDevice(device);
}
