// Sound that belongs to its film: whatever a film holds, and whatever happens while it plays, what is heard
// is what belongs to the time that the film tells.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "host/clock.h"
#include "host/sound_drivers.h"
#include "host/testing/clock.h"
#include "host/testing/sound.h"
#include "tests/editing/files.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/sound_movie.h"
#include "tests/support/wave_file.h"

namespace {

// Plays films whose sound level rises with their time, and checks that the level heard fits the
// time that the film tells. Contents say what a film is made of, and moments, absences and changes
// say what is done to it. PlayedFilm ties a film to a stopped clock and a simulated device, moves
// them on in small turns and compares the latest sound with the film's time. Further tests take
// extracted sound, a device whose clock is off, a file that is still being copied, and clips
// pasted behind others.
constexpr double deviceRate = 48000;
constexpr TimeScale scale = 48000;
constexpr Fixed normalSpeed = 0x10000;

TimeValue at(double seconds) { return static_cast<TimeValue>(std::lround(seconds * scale)); }

// The film's sound grows louder all the time, so that each level tells when it belongs. On the right it is
// half as loud.
double levelAt(double seconds) { return 0.1 + seconds / 6; }
// The start is the place in the film where the clip will lie, so levels run on across a join: at 2
// seconds the second clip begins with 0.1 + 2 / 6 = 0.433, just where the first one ends. With
// isReversed the half level goes to channel 0, for clips whose first channel is the right one.
SoundOf soundFrom(double start, std::uint32_t rate, bool isReversed = false) {
  return [=](std::uint32_t frame, std::uint32_t channel) {
    return levelAt(start + static_cast<double>(frame) / rate) * ((channel == 1) != isReversed ? 0.5 : 1);
  };
}
// Below the 0.1 with which the film's left sound begins. Heard in its place or mixed into it, this
// puts the left level off by at least 0.01, five times the tolerance of compare.
SoundOf unwanted() {
  return [](std::uint32_t, std::uint32_t) { return 0.09; };
}

// --- What a film holds: four seconds

Track oneClip(Movie movie) { return addSoundTrack(movie, 48000, 2, 4 * 48000, soundFrom(0, 48000)); }

// Puts the clip's 2 seconds at the end of the track and removes the clip's own track, so that one
// track then holds two kinds of sound.
void joinClip(Track track, Track clip) {
  EXPECT_EQ(InsertTrackSegment(clip, track, 0, at(2), at(2)), noErr);
  DisposeMovieTrack(clip);
}

// The silence is in seconds, from silentFrom up to but not including silentUntil; equal values
// mean that there is none. make is a plain function pointer, so its lambdas cannot capture
// anything.
const struct Content {
  const char* name;
  void (*make)(Movie movie);
  double silentFrom = 0, silentUntil = 0;
} contents[] = {
    {"one clip", [](Movie movie) { oneClip(movie); }},
    {"clips of two rates",
     [](Movie movie) {
       const Track track = addSoundTrack(movie, 48000, 2, 2 * 48000, soundFrom(0, 48000));
       joinClip(track, addSoundTrack(movie, 24000, 2, 2 * 24000, soundFrom(2, 24000)));
     }},
    {"clips of two layouts",
     [](Movie movie) {
       const Track track = addSoundTrack(movie, 48000, 2, 2 * 48000, soundFrom(0, 48000));
       // The descriptions must follow the head directly in memory, since only the head's address
       // is passed on and its last number says that two of them come behind it.
       const struct {
         AudioChannelLayout head{audioLayoutByDescriptions, 0, 2};
         AudioChannelDescription channels[2]{{audioChannelRight, 0, {}}, {audioChannelLeft, 0, {}}};
       } reversed;
       joinClip(track, addSoundTrack(movie, 48000, 2, 2 * 48000, soundFrom(2, 48000, true), &reversed.head));
     }},
    {"two languages",
     [](Movie movie) {
       const Track track = oneClip(movie), other = addSoundTrack(movie, 48000, 2, 4 * 48000, unwanted());
       SetMediaLanguage(GetTrackMedia(other), 1);
       SetTrackAlternate(track, other);
       SetMovieLanguage(movie, 0);
     }},
    {"sound for the preview",
     [](Movie movie) {
       oneClip(movie);
       SetTrackUsage(addSoundTrack(movie, 48000, 2, 4 * 48000, unwanted()), trackInPreview);
     }},
    {"another time scale", [](Movie movie) { SetMediaTimeScale(GetTrackMedia(oneClip(movie)), 24000); }},
    {"a gap",
     [](Movie movie) {
       const Track track = oneClip(movie);
       DeleteTrackSegment(track, at(1), at(1));
       InsertEmptyTrackSegment(track, at(1), at(1));
     },
     1, 2},
};

// ... so that what is read ahead does not last for long.
const Content manySamples{"a lot of samples", [](Movie movie) {
                            addSoundTrack(movie, 192000, 2, 4 * 192000, soundFrom(0, 192000));
                          }};

// Gives the left level that belongs to a time of the film as it was made; the right one is half of
// it. The end is later than 4 when sound has been added.
double expectedAt(const Content& content, double seconds, double end = 4) {
  const bool isSilent = seconds >= content.silentFrom && seconds < content.silentUntil;
  return isSilent || seconds < 0 || seconds >= end ? 0 : levelAt(seconds);
}

// --- Playing it

AudioDeviceID addDevice(const char* name, double rate = deviceRate) {
  // The device records into a file named after it, which compare reads, and becomes the default
  // output, so that contexts made without naming a device use it.
  const AudioDeviceID device =
      AddSimulatedDevice({name, name, rate, {{2}}}, (scratchFolder() / name).c_str());
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  return device;
}

// One film at play, with its own clock and device. The private members are initialised before the
// constructor's body runs, so the clock stands still and the device is the default one before the
// film is made. The content is kept by reference and must outlive the film. Whoever cuts or adds
// sound through the public members must keep removed and end in step with it.
class PlayedFilm {
 public:
  explicit PlayedFilm(const Content& content) : content_(content) {
    movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, scale);
    content.make(movie);
  }
  // The film goes before its leader, whose time base it may follow, and the device goes when
  // neither of them plays any more.
  ~PlayedFilm() {
    DisposeMovie(movie);
    if (leader) DisposeMovie(leader);
    RemoveSimulatedDevice(device_);
  }
  PlayedFilm(const PlayedFilm&) = delete;
  PlayedFilm& operator=(const PlayedFilm&) = delete;

  void useOtherDevice(double rate = deviceRate) {
    const AudioDeviceID old = device_;
    getDevice(rate);
    RemoveSimulatedDevice(old);
  }
  void useOtherContext() {
    KMAudioContext context = nullptr;
    EXPECT_EQ(KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context), noErr);
    EXPECT_EQ(SetMovieAudioContext(movie, context), noErr);
    KMAudioContextRelease(context);
  }
  // Plays at the time of another film, which is that long.
  void follow(double seconds) {
    leader = NewMovie(newMovieActive);
    SetMovieTimeScale(leader, scale);
    addSoundTrack(leader, 8000, 2, static_cast<std::uint32_t>(8000 * seconds),
                  [](std::uint32_t, std::uint32_t) { return 0; });
    SetMovieMasterTimeBase(movie, GetMovieTimeBase(leader), nullptr);
    StartMovie(leader);
  }

  void loseDevice() { RemoveSimulatedDevice(std::exchange(device_, 0)); }
  void getDevice(double rate = deviceRate) {
    device_ = addDevice("other", rate);
    name_ = "other";
    heard_ = 0;
  }

  // Compares what is heard with what belongs there, behind the first moments.
  void play(double seconds) {
    // The first turn, 50 milliseconds, is not compared, so a change has that long to be heard.
    takeTurns(seconds, [this](int turn, double before) {
      if (turn > 0) compare(before, now());
    });
  }
  // ... and at once, since it must not notice anything.
  void playOn(double seconds) {
    takeTurns(seconds, [this](int, double before) { compare(before, now()); });
  }
  // While there may be nothing to hear.
  void wait(double seconds) {
    takeTurns(seconds, [](int, double) {});
  }

  Movie movie = nullptr, leader = nullptr;
  double removed = 0, end = 4;  // what is gone from the beginning, and the end with it, in seconds

 private:
  template <typename Procedure>
  void takeTurns(double seconds, Procedure procedure) {
    // A turn is a twentieth of a second, so 0.3 seconds are 6 turns. Rounding keeps a product just
    // below a whole number from losing one.
    const int turns = static_cast<int>(std::lround(seconds * 20));
    for (int turn = 0; turn < turns; ++turn) {
      const double before = now();
      clock_.advance(0.05);
      // The order matters: the clock moves first, the device then catches up with it, and only
      // after that do the films get their turns and the comparison its time.
      WaitForSound(device_);
      // What a film hears of in one turn, it does in the next.
      for (int task = 0; task < 2; ++task) MoviesTask(nullptr, 0);
      procedure(turn, before);
    }
  }
  double now() const {
    TimeRecord time{};
    GetMovieTime(movie, &time);
    return static_cast<double>(time.value) / time.scale;
  }
  // A moment ago, so that a block of the device cannot be cut there.
  void compare(double before, double time) {
    // The recording is read 0.005 * 48000 = 240 frames before its end, and the film's time is
    // moved back to match. At time 1.0 that gives 0.995 at normal speed, 0.99 at double speed and
    // 1.005 when the film goes back.
    constexpr double moment = 0.005;
    const Wave wave = readWave(scratchFolder() / name_, static_cast<std::size_t>(moment * deviceRate));
    const bool hasPlayed = wave.frames > std::exchange(heard_, wave.frames);
    const bool rests = time == before;
    if (!hasPlayed) {
      EXPECT_TRUE(rests) << "nothing is heard at " << time;
      return;
    }
    const Fixed rate = GetMovieRate(movie);
    // Only the sign counts, and a rate of 0 counts as forwards. The stored rate is that of the
    // last comparison, so a turn made during wait is still noticed here.
    const bool hasTurned = (std::exchange(rate_, rate) < 0) != (rate < 0);
    const double then = time - moment * rate / normalSpeed;
    TimeRecord start{}, stop{};
    GetTimeBaseStartTime(GetMovieTimeBase(movie), scale, &start);
    GetTimeBaseStopTime(GetMovieTimeBase(movie), scale, &stop);
    // Around the edge of a loop the recorded sound may come from its other side. With a part from
    // 1.9 and the film at 1.903, then is 1.898 and lies before the part, so this turn is not
    // compared. A film that rests there is compared, since it must be silent.
    const bool hasPassedAnEnd =
        then * scale < static_cast<double>(start.value) || time * scale >= static_cast<double>(stop.value);
    // At its turn the sound waits until the film has noticed that.
    if (hasTurned || (hasPassedAnEnd && !rests)) return;
    // Levels belong to the film as it was made. With 0.1 seconds removed, the film's 0.5 is the
    // former 0.6, where 0.1 + 0.6 / 6 = 0.2 is due.
    const double level = rests ? 0 : expectedAt(content_, then + removed, end);
    // The level rises by a sixth in a second, so 0.002 on the left allows for 0.012 seconds.
    EXPECT_NEAR(wave.samples[0], level, 0.002) << "left at " << time;
    EXPECT_NEAR(wave.samples[1], level / 2, 0.002) << "right at " << time;
  }

  const Content& content_;
  StoppedClock clock_;
  std::string name_ = "first";
  AudioDeviceID device_ = addDevice("first");
  std::size_t heard_ = 0;
  Fixed rate_ = 0;
};

// What happens after 0.3 seconds of play. The first four are tried with all contents, so their
// order matters, and a new moment belongs behind them unless it is meant for all. A moment may
// play on between its steps, and what it leaves is then compared for 0.8 seconds.
const struct Moment {
  const char* name;
  void (*happen)(PlayedFilm& film);
} moments[] = {
    {"goes on", [](PlayedFilm&) {}},
    {"jumps", [](PlayedFilm& film) { SetMovieTimeValue(film.movie, at(2.3)); }},
    {"plays twice as fast", [](PlayedFilm& film) { SetMovieRate(film.movie, 2 * normalSpeed); }},
    {"goes back",
     [](PlayedFilm& film) {
       SetMovieTimeValue(film.movie, at(2.4));
       SetMovieRate(film.movie, -normalSpeed);
     }},
    {"goes round in a part",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
       // The part ends at 2.23, and 0.33 seconds are no whole number of turns, so the edge of the
       // loop moves within the turn from round to round. The 0.8 seconds that follow hold two
       // rounds.
       SetMovieActiveSegment(film.movie, at(1.9), at(0.33));
     }},
    {"begins in a part that it goes round in",
     [](PlayedFilm& film) {
       StopMovie(film.movie);
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
       SetMovieActiveSegment(film.movie, at(1.9), at(0.33));
       StartMovie(film.movie);
     }},
    {"goes round in a part later",
     [](PlayedFilm& film) {
       SetMovieActiveSegment(film.movie, at(0.35), at(0.2));
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
     }},
    {"goes round in a part at the end",
     [](PlayedFilm& film) {
       SetMovieActiveSegment(film.movie, 0, at(0.33));
       // The film is at about 0.3, comes to the end of its part at 0.33 and rests there before it
       // is told to loop, so the loop has to start from a standstill.
       film.play(0.2);
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
     }},
    {"jumps to before a part that it goes round in",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
       SetMovieActiveSegment(film.movie, at(1.9), at(0.33));
       film.play(0.2);
       SetMovieTimeValue(film.movie, at(0.1));
     }},
    {"waits for the beginning of a part",
     [](PlayedFilm& film) {
       SetMovieActiveSegment(film.movie, at(1.9), at(0.33));
       SetMovieTimeValue(film.movie, at(1.5));
     }},
    {"is to go round in a part for whose beginning it waits",
     [](PlayedFilm& film) {
       SetMovieActiveSegment(film.movie, at(1.9), at(0.33));
       SetMovieTimeValue(film.movie, at(1.6));
       film.play(0.1);
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
     }},
    {"jumps a little in a loop",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
       film.play(0.2);
       // A jump of 15 milliseconds changes the level by 0.015 / 6 = 0.0025, a little more than the
       // tolerance of 0.002, so sound that ignored it would be found.
       SetMovieTimeValue(film.movie, GetMovieTime(film.movie, nullptr) + at(0.015));
     }},
    {"has come to the end of a part",
     [](PlayedFilm& film) { SetMovieActiveSegment(film.movie, 0, at(0.6)); }},
    {"gets ready for another place",
     [](PlayedFilm& film) {
       film.play(0.1);
       EXPECT_EQ(PrerollMovie(film.movie, at(3.2), normalSpeed), noErr);
       // Getting ready for 3.2 must not disturb what is playing near 0.4, so the comparison begins
       // with the very next turn.
       film.playOn(0.1);
     }},
    {"changes its device", [](PlayedFilm& film) { film.useOtherDevice(); }},
    {"jumps, and changes to a device of another rate",
     [](PlayedFilm& film) {
       SetMovieTimeValue(film.movie, at(1.5));
       film.play(0.1);
       film.useOtherDevice(32000);
       film.playOn(0.05);
     }},
    {"changes its context at another speed",
     [](PlayedFilm& film) {
       SetMovieRate(film.movie, 2 * normalSpeed);
       film.play(0.1);
       film.useOtherContext();
     }},
    {"changes its context while it goes back",
     [](PlayedFilm& film) {
       SetMovieTimeValue(film.movie, at(2.4));
       SetMovieRate(film.movie, -normalSpeed);
       film.play(0.1);
       film.useOtherContext();
     }},
    {"plays to and fro",
     [](PlayedFilm& film) {
       // From about 0.3 the film reaches 0.53 after 0.23 seconds and is back at 0 after another
       // 0.53, so both turns lie within the 0.8 seconds.
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseTurnsRound);
       SetMovieActiveSegment(film.movie, 0, at(0.53));
     }},
    {"changes its context while it plays to and fro",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseTurnsRound);
       SetMovieActiveSegment(film.movie, 0, at(0.53));
       film.play(0.2);
       film.useOtherContext();
     }},
    {"wakes up at another speed",
     [](PlayedFilm& film) {
       SetMovieActive(film.movie, false);
       SetMovieRate(film.movie, 2 * normalSpeed);
       SetMovieActive(film.movie, true);
     }},
    {"is told its speed by its time base",
     [](PlayedFilm& film) { SetTimeBaseRate(GetMovieTimeBase(film.movie), 2 * normalSpeed); }},
    {"follows another film, which gets faster",
     [](PlayedFilm& film) {
       film.follow(2);
       film.play(0.2);
       SetMovieRate(film.leader, 2 * normalSpeed);
     }},
    {"follows another film, which ends", [](PlayedFilm& film) { film.follow(0.4); }},
    {"follows another film, which is closed",
     [](PlayedFilm& film) {
       film.follow(2);
       film.play(0.2);
       DisposeMovie(std::exchange(film.leader, nullptr));
     }},
    {"loses its beginning",
     [](PlayedFilm& film) {
       DeleteMovieSegment(film.movie, 0, at(0.1));
       film.removed = 0.1;
     }},
};

// --- What is away for a while, and what changes in that time. The film goes round in a part before.

Track soundOf(const PlayedFilm& film) { return GetMovieIndTrack(film.movie, 1); }

// end runs after the change, so it has to work with whatever the change has left, such as
// film.removed.
const struct Absence {
  const char* name;
  void (*begin)(PlayedFilm& film);
  void (*end)(PlayedFilm& film);
} absences[] = {
    {"its track is off", [](PlayedFilm& film) { SetTrackEnabled(soundOf(film), false); },
     [](PlayedFilm& film) { SetTrackEnabled(soundOf(film), true); }},
    {"it is set aside", [](PlayedFilm& film) { SetMovieActive(film.movie, false); },
     [](PlayedFilm& film) { SetMovieActive(film.movie, true); }},
    {"it has no context", [](PlayedFilm& film) { SetMovieAudioContext(film.movie, nullptr); },
     [](PlayedFilm& film) { film.useOtherContext(); }},
    {"there is no device", [](PlayedFilm& film) { film.loseDevice(); },
     [](PlayedFilm& film) { film.getDevice(); }},
    {"it rests at the end of a part",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), 0);
       SetMovieActiveSegment(film.movie, 0, at(0.6));
     },
     [](PlayedFilm& film) { SetMovieActiveSegment(film.movie, -1, 0); }},
    {"it rests at its end",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), 0);
       SetMovieActiveSegment(film.movie, -1, 0);
       GoToEndOfMovie(film.movie);
     },
     [](PlayedFilm& film) {
       // A film at its end has nothing left to play, so a second is added. Its levels go on from
       // 4, and it lands at 3.9 when the change has cut 0.1 off the beginning.
       const Track more = addSoundTrack(film.movie, 48000, 2, 48000, soundFrom(4, 48000));
       EXPECT_EQ(InsertTrackSegment(more, soundOf(film), 0, at(1), at(4 - film.removed)), noErr);
       DisposeMovieTrack(more);
       film.end = 5;
     }},
};

const struct Change {
  const char* name;
  void (*happen)(PlayedFilm& film);
} changes[] = {
    {"nothing", [](PlayedFilm&) {}},
    {"its place", [](PlayedFilm& film) { SetMovieTimeValue(film.movie, at(0.4)); }},
    {"its part", [](PlayedFilm& film) { SetMovieActiveSegment(film.movie, at(1.9), at(0.33)); }},
    {"its loop",
     [](PlayedFilm& film) {
       SetTimeBaseFlags(GetMovieTimeBase(film.movie), 0);
       SetMovieActiveSegment(film.movie, -1, 0);
       SetMovieTimeValue(film.movie, at(2.3));
     }},
    {"its speed", [](PlayedFilm& film) { SetMovieRate(film.movie, 2 * normalSpeed); }},
    {"its direction", [](PlayedFilm& film) { SetMovieRate(film.movie, -normalSpeed); }},
    {"what it holds",
     [](PlayedFilm& film) {
       DeleteMovieSegment(film.movie, 0, at(0.1));
       film.removed = 0.1;
     }},
};

class PlayedFilms : public testing::Test {
 protected:
  PlayedFilms() { EnterMovies(); }
  ~PlayedFilms() override { ExitMovies(); }
};
// By the number of the absence, each in a process of its own.
class PlayedFilmsAfter : public PlayedFilms, public testing::WithParamInterface<std::size_t> {};

}  // namespace

TEST_F(PlayedFilms, SoundAsTheirTimeSays) {
  // The later moments are the same for whatever a film holds.
  constexpr std::ptrdiff_t forAllContents = 4;
  for (const Content& content : contents) {
    for (const Moment& moment : moments) {
      if (&content != contents && &moment - moments >= forAllContents) break;
      SCOPED_TRACE(testing::Message() << "A film with " << content.name << ' ' << moment.name);
      PlayedFilm film(content);
      StartMovie(film.movie);
      film.play(0.3);
      moment.happen(film);
      film.play(0.8);
    }
  }
}

// Nobody tells a film's sound afterwards what happened while it was away.
TEST_P(PlayedFilmsAfter, AnAbsenceSoundAsTheirTimeSays) {
  const Absence& absence = absences[GetParam()];
  for (const Change& change : changes) {
    SCOPED_TRACE(testing::Message() << "While " << absence.name << ", " << change.name << " changes");
    PlayedFilm film(manySamples);
    SetTimeBaseFlags(GetMovieTimeBase(film.movie), timeBaseLoops);
    // The film loops between 0.35 and 0.6. The absence lasts 0.7 seconds, with the change 0.2
    // seconds into it, and the comparison begins one turn after its end.
    SetMovieActiveSegment(film.movie, at(0.35), at(0.25));
    StartMovie(film.movie);
    film.wait(0.5);
    absence.begin(film);
    film.wait(0.2);
    change.happen(film);
    film.wait(0.5);
    absence.end(film);
    film.play(1);
  }
}
// The range follows the length of absences, so a new entry gets a test of its own without a change
// here.
INSTANTIATE_TEST_SUITE_P(While, PlayedFilmsAfter, testing::Range(std::size_t{0}, std::size(absences)));

TEST_F(PlayedFilms, SoundTheSameWhenTheyAreStored) {
  for (const Content& content : contents) {
    const Movie movie = NewMovie(newMovieActive);
    SetMovieTimeScale(movie, scale);
    content.make(movie);
    const auto compare = [&](Movie stored, const char* how) {
      SCOPED_TRACE(testing::Message() << "A film with " << content.name << ", " << how);
      ASSERT_NE(stored, nullptr) << GetMoviesError();
      const std::vector<float> sound = extractSound(stored, 0, 4 * 48000);
      // Only the largest difference is checked, so a wrong film fails once and not up to 192000
      // times. The limit of 0.0005 stands for 3 milliseconds of the rising level.
      double largest = 0;
      for (std::size_t i = 0; i < 4 * 48000; ++i)
        largest = std::max(largest, std::abs(sound[i] - expectedAt(content, static_cast<double>(i) / 48000)));
      EXPECT_LT(largest, 0.0005);
    };
    compare(movie, "as it is");
    const FSSpec file = specOf("flat.mov");
    DisposeMovie(
        FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile));
    EXPECT_EQ(ConvertMovieToDataRef(movie, nullptr, refOf("sound.wav"), 'alis', 'WAVE', 0,
                                    conversionReplacesFile, nullptr),
              noErr);
    DisposeMovie(movie);
    for (const char* name : {"flat.mov", "sound.wav"}) {
      const MovieIn film(name);
      compare(film.movie, name);
    }
  }
}

TEST_F(PlayedFilms, SoundWholeWhenTheyPlayFast) {
  PlayedFilm film(manySamples);
  StartMovie(film.movie);
  film.play(0.3);
  // At four times the speed, 192000 samples a second become 768000. The film gets to about 0.3 + 4
  // * 0.8 = 3.5 seconds, still before its end at 4, so there is sound to compare throughout.
  SetMovieRate(film.movie, 4 * normalSpeed);
  film.play(0.8);
}

namespace {

// Its clock is a little faster than the host's.
struct FastDevice : AudioDriver {
  void start(AudioOutput* output) override {
    output_ = output;
    begun_ = HostNanoseconds();
  }
  void stop() override { output_ = nullptr; }

  // Renders the blocks that are due by now. Frames are counted at 1.003 * 48000 = 48144 a second,
  // so a block of 512 takes 10.63 milliseconds of the host's time instead of 10.67. Each block
  // carries its frame number as well as its host time, from which the difference of the clocks can
  // be seen.
  void play() {
    constexpr std::uint32_t block = 512;
    constexpr double nanoseconds = 1e9 / (1.003 * deviceRate);
    for (;; played += block) {
      const std::uint64_t now = begun_ + static_cast<std::uint64_t>(played * nanoseconds);
      if (!output_ || now > HostNanoseconds()) return;
      AudioTimeStamp time{};
      time.sampleTime = played;
      time.hostTime = now / 1000;
      time.flags = sampleTimeIsValid | hostTimeIsValid;
      std::array<float, block> samples{};
      RenderAudio(output_, time, block, samples.data());
      last = samples.back();
    }
  }

  double played = 0;  // frames
  float last = 0;

 private:
  AudioOutput* output_ = nullptr;
  std::uint64_t begun_ = 0;
};

}  // namespace

TEST_F(PlayedFilms, AreHeardWithoutSkipsWhenTheDevicesClockIsOff) {
  StoppedClock clock;
  FastDevice driver;
  const AudioDeviceID device = AddAudioDevice({"fast", "Fast", deviceRate, {{1}}}, &driver);
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  const auto level = [](double seconds) { return seconds / 50; };
  const Movie movie = NewMovie(newMovieActive);
  addSoundTrack(movie, 8000, 1, 40 * 8000,
                [=](std::uint32_t frame, std::uint32_t) { return level(frame / 8000.0); });
  StartMovie(movie);
  for (int i = 0; i < 38 * 50; ++i) {
    clock.advance(0.02);
    driver.play();
    MoviesTask(movie, 0);
  }
  // After 38 seconds the device has played about 38 * 0.003 = 0.114 seconds more than the host's
  // clock says. The last sample must belong to the number of frames played, within 0.03 seconds,
  // so sound that kept to the host's clock instead would be found.
  EXPECT_NEAR(driver.last, level(driver.played / deviceRate), level(0.03));
  DisposeMovie(movie);
  RemoveAudioDevice(device);
}

// It is read ahead of its time, and then the file may not have it yet.
TEST_F(PlayedFilms, SoundWholeWhileTheirFileIsCopied) {
  const Movie made = NewMovie(0);
  SetMovieTimeScale(made, scale);
  oneClip(made);
  const std::string whole = storedForServers(made, "whole.mov");
  // The first third must be enough to open the film. A third of 4 seconds is about 1.3, so the 0.5
  // seconds played first lie well within what is there, and the rest is written before the film
  // gets that far.
  write("copy.mov", whole.substr(0, whole.size() / 3));
  const Content copied{"what is there of a file", [](Movie movie) {
                         const MovieIn copy("copy.mov");
                         EXPECT_EQ(InsertMovieSegment(copy.movie, movie, 0, at(4), 0), noErr);
                       }};
  PlayedFilm film(copied);
  StartMovie(film.movie);
  film.play(0.5);
  write("copy.mov", whole);
  film.play(3);
}

// What is pasted behind a film goes on in its track, or gets one of its own.
TEST_F(PlayedFilms, KeepClipsApartThatDoNotGoTogether) {
  const auto forLoudspeaker = [](std::uint32_t label) {
    return std::vector<AudioChannelDescription>{{label, 0, {}}};
  };
  constexpr std::uint32_t behindLeft = 5;
  // tracks is the number of tracks after the clip was pasted behind the film. joined is the result
  // of putting the clip straight into the film's track; it follows from tracks unless it is given,
  // so it must be declared after it. The entry "left" differs: pasted, it gets a track of its own,
  // but the client may put it into the existing one.
  const struct {
    const char* name;
    std::uint32_t rate;
    std::vector<AudioChannelDescription> channels;
    int tracks;
    std::uint32_t channelsOfFilm = 2;
    OSErr joined = tracks == 1 ? OSErr{noErr} : differentMediaTypes;  // when the client says where it goes
  } clips[] = {
      {"the same", 48000, {{audioChannelLeft, 0, {}}, {audioChannelRight, 0, {}}}, 1},
      {"reversed", 48000, {{audioChannelRight, 0, {}}, {audioChannelLeft, 0, {}}}, 1},
      {"left", 48000, forLoudspeaker(audioChannelLeft), 2, 2, noErr},
      {"behind", 48000, forLoudspeaker(behindLeft), 2},
      {"another rate", 44100, {{audioChannelLeft, 0, {}}, {audioChannelRight, 0, {}}}, 2},
      {"mono", 48000, forLoudspeaker(audioChannelMono), 1, 1},
      {"left, behind mono sound", 48000, forLoudspeaker(audioChannelLeft), 2, 1},
      {"numbered", 48000, {{audioChannelDiscrete, 0, {}}, {audioChannelDiscrete + 1, 0, {}}}, 2, 1},
  };
  for (const auto& clip : clips) {
    const Movie movie = NewMovie(newMovieActive), other = NewMovie(newMovieActive);
    for (const Movie each : {movie, other}) SetMovieTimeScale(each, scale);
    const Track track = addSoundTrack(movie, 48000, clip.channelsOfFilm, 4800, soundFrom(0, 48000));
    const auto count = static_cast<std::uint32_t>(clip.channels.size());
    // A layout has a variable length: the head, then count descriptions directly behind it. The
    // vector supplies the bytes for both and must live until addSoundTrack has returned.
    std::vector<std::uint8_t> layout(audioChannelLayoutSize(count));
    const AudioChannelLayout head{audioLayoutByDescriptions, 0, count};
    std::memcpy(layout.data(), &head, sizeof head);
    std::memcpy(layout.data() + sizeof head, clip.channels.data(), layout.size() - sizeof head);
    const Track added = addSoundTrack(other, clip.rate, count, clip.rate / 10, unwanted(),
                                      reinterpret_cast<const AudioChannelLayout*>(layout.data()));
    EXPECT_EQ(InsertMovieSegment(other, movie, 0, at(0.1), at(0.1)), noErr);
    EXPECT_EQ(GetMovieTrackCount(movie), clip.tracks) << clip.name;
    EXPECT_EQ(InsertTrackSegment(added, track, 0, at(0.1), 0), clip.joined) << clip.name;
    if (clip.rate != 48000) {
      // A track without samples has nothing that the clip could disagree with, so it takes sound
      // of another rate, and the time scale of its media changes from 600 to 44100.
      const Track empty = NewMovieTrack(movie, 0, 0, 0x100);
      ASSERT_NE(NewTrackMedia(empty, 'soun', 600, nullptr, 0), nullptr);
      EXPECT_EQ(InsertTrackSegment(added, empty, 0, at(0.1), 0), noErr);
      EXPECT_EQ(GetMediaTimeScale(GetTrackMedia(empty)), 44100);
    }
    DisposeMovie(movie);
    DisposeMovie(other);
  }
}
