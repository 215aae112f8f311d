#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <filesystem>
#include <thread>
#include <vector>

#include "host/clock.h"
#include "host/events.h"
#include "host/mirel/string.h"
#include "host/sound_devices.h"
#include "host/testing/clock.h"
#include "tests/support/host_folder.h"
#include "tests/support/real_devices.h"

namespace {

// A sound card that plays into a pipe, and stands still while nobody listens.
class PipeCard {
 public:
  PipeCard() {
    // At its end the program writes what is left, to a pipe that nobody reads any more.
    signal(SIGPIPE, SIG_IGN);
    const std::string path = scratchFolder() / "sound";
    mkfifo(path.c_str(), 0600);
    pipe_ = open(path.c_str(), O_RDWR);
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", path.c_str(), 1);
    setenv("SDL_DISKAUDIODELAY", "0", 1);
    useRealDevices();
    // The first look at the cards opens this one, and waits for it.
    std::atomic<bool> isFound = false;
    std::thread listener([&] {
      for (pollfd sound{pipe_, POLLIN, 0}; !isFound;) {
        char bytes[4096];
        if (poll(&sound, 1, 10) > 0 && read(pipe_, bytes, sizeof bytes) <= 0) return;
      }
    });
    std::uint32_t size = sizeof device;
    AudioHardwareGetProperty('dOut', &size, &device);
    isFound = true;
    listener.join();
  }
  ~PipeCard() { close(pipe_); }

  void waitUntilStill() const {
    const int room = fcntl(pipe_, F_GETPIPE_SZ);
    for (int size = 0; size < room; ioctl(pipe_, FIONREAD, &size)) std::this_thread::yield();
  }
  void listenFor(float sample) const {
    std::array<float, 1024> samples{};
    while (std::ranges::find(samples, sample) == samples.end()) {
      ASSERT_GT(read(pipe_, samples.data(), sizeof samples), 0);
    }
  }
  // Answers the last sample. None is far from the one before.
  float listenOn(float before) const {
    std::array<float, 2> samples{};
    EXPECT_EQ(read(pipe_, samples.data(), sizeof samples), static_cast<ssize_t>(sizeof samples));
    EXPECT_NEAR(samples[0], before, 0.02);
    return samples[0];
  }

  AudioDeviceID device = 0;

 private:
  int pipe_ = -1;
};

struct Player {
  const float sample;
  std::atomic<int> calls = 0;
};
void play(Word to, const AudioTimeStamp*, std::uint32_t frames, AudioBufferList* list) {
  auto& player = *to.to<Player*>();
  ++player.calls;
  std::fill_n(static_cast<float*>(list->buffers[0].data), frames * list->buffers[0].channels, player.sample);
}

}  // namespace

TEST(SoundCard, IsNeverWaitedFor) {
  alarm(60);  // whoever waits does so for ever
  const PipeCard card;
  Player first{0.5f}, second{0.25f};
  ASSERT_EQ(AudioDeviceStart(card.device, play, &first), 0);
  card.listenFor(first.sample);  // the first look may have left the pipe full
  card.waitUntilStill();
  EXPECT_EQ(AudioDeviceStop(card.device, play, &first), 0);
  const int calls = first.calls;
  EXPECT_GT(calls, 0);
  EXPECT_EQ(AudioDeviceStart(card.device, play, &second), 0);
  EXPECT_EQ(AudioDeviceStop(card.device, play, &second), 0);
  EXPECT_EQ(AudioDeviceStart(card.device, play, &second), 0);

  card.listenFor(second.sample);
  EXPECT_EQ(first.calls, calls) << "one that has been stopped";
  EXPECT_EQ(AudioDeviceStop(card.device, play, &second), 0);
}

// A film waits for the device when it starts, since nobody would hear its beginning.
TEST(SoundCard, HoldsUpOnlyOneFilmWhenItHangs) {
  alarm(60);
  const PipeCard card;
  const auto isRunning = [&] {
    std::uint32_t runs = 0, size = sizeof runs;
    EXPECT_EQ(AudioDeviceGetProperty(card.device, 0, false, 'goin', &size, &runs), 0);
    return runs != 0;
  };
  Player player{0.5f};
  ASSERT_EQ(AudioDeviceStart(card.device, play, &player), 0);
  card.listenFor(player.sample);
  EXPECT_TRUE(isRunning());
  card.waitUntilStill();
  EXPECT_EQ(AudioDeviceStop(card.device, play, &player), 0);

  StoppedClock clock;
  ASSERT_EQ(AudioDeviceStart(card.device, play, &player), 0);
  EXPECT_FALSE(isRunning());
  clock.advance(1);
  EXPECT_TRUE(isRunning());
  EXPECT_EQ(AudioDeviceStop(card.device, play, &player), 0);
  ASSERT_EQ(AudioDeviceStart(card.device, play, &player), 0);
  EXPECT_TRUE(isRunning());
  EXPECT_EQ(AudioDeviceStop(card.device, play, &player), 0);
}

// A busy machine is late by some milliseconds now and then.
TEST(SoundCard, IsFilledInTimeAndKnowsWhenThatIsHeard) {
  struct Fills {
    std::vector<double> calledAt, heardAt, lengths;  // milliseconds
    std::atomic<bool> areEnough = false;
  } fills;
  const PipeCard card;
  const auto fill = [](Word to, const AudioTimeStamp* time, std::uint32_t frames, AudioBufferList* list) {
    auto& known = *to.to<Fills*>();
    std::uint64_t now = 0;
    Microseconds(&now);
    std::fill_n(static_cast<float*>(list->buffers[0].data), frames * list->buffers[0].channels, 0.5f);
    if (known.areEnough) return;
    known.calledAt.push_back(static_cast<double>(now) / 1000);
    known.heardAt.push_back(static_cast<double>(time->hostTime) / 1000);
    known.lengths.push_back(frames / 48.0);
    known.areEnough = known.lengths.size() == 2;
  };
  ASSERT_EQ(AudioDeviceStart(card.device, fill, &fills), 0);
  while (!fills.areEnough) card.listenFor(0.5f);
  EXPECT_EQ(AudioDeviceStop(card.device, fill, &fills), 0);
  EXPECT_GT(fills.lengths[0], 30);
  EXPECT_LE(fills.heardAt[0], fills.calledAt[0]) << "nothing is heard before it";
  EXPECT_GE(fills.heardAt[1], fills.heardAt[0] + fills.lengths[0] - 0.01);
}

TEST(SoundCard, FadesWhatBreaksOff) {
  alarm(60);
  const PipeCard card;
  Player player{0.5f};
  ASSERT_EQ(AudioDeviceStart(card.device, play, &player), 0);
  card.listenFor(player.sample);
  EXPECT_EQ(AudioDeviceStop(card.device, play, &player), 0);
  for (float before = player.sample; before > 0.001f;) before = card.listenOn(before);
}

// SDL does not tell that a sound server has started again.
TEST(SoundCard, ComesBackWithItsServer) {
  alarm(60);
  const std::string path = scratchFolder() / "sound";
  const auto isThere = [] {
    const MRStringRef name = MRLiteral("desk");
    AudioDeviceID found = 0;
    AudioValueTranslation translation{&name, sizeof name, &found, sizeof found};
    std::uint32_t size = sizeof translation;
    AudioHardwareGetProperty('duid', &size, &translation);
    return found != 0;
  };
  Player player{0.5f};
  {
    const PipeCard card;
    ASSERT_TRUE(isThere());
    ASSERT_EQ(AudioDeviceStart(card.device, play, &player), 0);
    card.listenFor(player.sample);
    std::filesystem::remove(path);
    std::filesystem::create_directory(path);  // so that nothing can be opened there
  }
  while (isThere()) std::this_thread::yield();
  RunEventLoop(0.5);  // it is looked for at once, in vain
  std::filesystem::remove(path);
  while (!isThere()) std::this_thread::yield();
}
