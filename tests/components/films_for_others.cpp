// What other programs show, play and tell of a film that was edited here and saved with all its data: at any
// moment the same as the library.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <sstream>

#include "host/grevel.h"
#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/extracted_sound.h"
#include "tests/support/ffmpeg.h"

namespace {

constexpr int rate = 8000, side = 16, seconds = 5;

// Pictures that change ten times a second, or so often, sounds that do, and a title for most of each second.
void makeFilm(const char* name, const std::string& pictures = "r=10,format=gray,geq=lum=20+2*N") {
  std::string sound, titles;
  for (int i = 0; i < seconds * rate; ++i) {
    const int level = 1000 + 100 * (i * 10 / rate);
    sound += {static_cast<char>(level), static_cast<char>(level >> 8)};
  }
  for (int i = 0; i < seconds; ++i) {
    const std::string time = "00:00:0" + std::to_string(i);
    titles +=
        std::to_string(i + 1) + '\n' + time + ",000 --> " + time + ",900\nT" + std::to_string(i) + "\n\n";
  }
  write("sound.pcm", sound);
  write("titles.srt", titles);
  ASSERT_TRUE(ffmpeg("-f lavfi -i \"color=black:s=16x16:" + pictures +
                     "\" -f s16le -ar 8000 -ac 1 -i sound.pcm -i titles.srt -t " + std::to_string(seconds) +
                     " -c:v rawvideo -pix_fmt rgb24 -c:a pcm_s16le -c:s mov_text " + name));
}

class Played {
 public:
  virtual ~Played() = default;
  virtual int picture(double time) = 0;  // 0 for nothing
  virtual int sound(double time) = 0;
  virtual std::string title(double time) = 0;
};

class Here : public Played {
 public:
  explicit Here(Movie movie) : movie_(movie) {
    const Rect bounds{0, 0, side, side};
    EXPECT_EQ(NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0), noErr);
    SetMovieGWorld(movie, world_, nullptr);
    SetMovieActive(movie, true);
    const double length = static_cast<double>(GetMovieDuration(movie)) / GetMovieTimeScale(movie);
    sound_ = extractSound(movie, 0, static_cast<std::uint32_t>(length * rate));
  }
  ~Here() override {
    SetMovieGWorld(movie_, nullptr, nullptr);
    DisposeGWorld(world_);
  }
  int picture(double time) override {
    SetGWorld(world_, nullptr);
    const Rect bounds{0, 0, side, side};
    constexpr RGBColor black{};
    RGBBackColor(&black);
    EraseRect(&bounds);
    SetMovieTimeValue(movie_, inMovie(time));
    UpdateMovie(movie_);
    MoviesTask(movie_, 0);
    RGBColor color{};
    GetPixel(*GetPortPixMap(world_), 0, 0, &color);
    return color.red >> 8;
  }
  int sound(double time) override {
    const auto place = static_cast<std::size_t>(time * rate);
    return place < sound_.size() ? static_cast<int>(std::lround(sound_[place] * 32768)) : 0;
  }
  std::string title(double time) override {
    const Track track = GetMovieIndTrack(movie_, 3);
    const TimeValue mediaTime =
        inMovie(time) < GetTrackDuration(track) ? TrackTimeToMediaTime(inMovie(time), track) : -1;
    if (mediaTime < 0) return "";
    const OwnedHandle data(NewHandle(0));
    Size size = 0;
    EXPECT_EQ(GetMediaSample(GetTrackMedia(track), data, 0, &size, mediaTime, nullptr, nullptr, nullptr,
                             nullptr, 1, nullptr, nullptr),
              noErr);
    const auto* const text = *Handle{data};
    return size < 2 ? "" : std::string(text + 2, static_cast<std::size_t>(text[1]));
  }

 private:
  TimeValue inMovie(double time) const {
    return static_cast<TimeValue>(std::lround(time * GetMovieTimeScale(movie_)));
  }
  const Movie movie_;
  GWorldPtr world_ = nullptr;
  std::vector<float> sound_;
};

class Elsewhere : public Played {
 public:
  explicit Elsewhere(const std::string& file) {
    EXPECT_TRUE(ffmpeg("-i " + file + " -map 0:v -fps_mode passthrough -pix_fmt gray -f rawvideo pictures"));
    const std::string pictures = read("pictures");
    std::size_t place = 0;
    for (const std::string& time : ffprobe(file, "frame=pts_time", "-select_streams v")) {
      if (place < pictures.size())
        pictures_.emplace_back(std::atof(time.c_str()), static_cast<std::uint8_t>(pictures[place]));
      place += std::size_t{side} * side;
    }
    EXPECT_EQ(place, pictures.size());
    EXPECT_TRUE(ffmpeg("-copyts -i " + file + " -map 0:a -af aresample=async=1:first_pts=0 -f s16le sound"));
    sound_ = read("sound");
    EXPECT_TRUE(ffmpeg("-copyts -i " + file + " -map 0:s -f srt titles"));
    std::istringstream titles(read("titles"));
    for (std::string line; std::getline(titles, line);) {
      int h = 0, m = 0, s = 0, ms = 0, h2 = 0, m2 = 0, s2 = 0, ms2 = 0;
      if (std::sscanf(line.c_str(), "%d:%d:%d,%d --> %d:%d:%d,%d", &h, &m, &s, &ms, &h2, &m2, &s2, &ms2) != 8)
        continue;
      std::getline(titles, line);
      titles_.push_back({60 * m + s + ms / 1000.0, 60 * m2 + s2 + ms2 / 1000.0, line});
    }
  }
  int picture(double time) override {
    int seen = 0;
    for (const auto& [begins, grey] : pictures_) {
      if (begins <= time) seen = grey;
    }
    return seen;
  }
  int sound(double time) override {
    const auto place = static_cast<std::size_t>(time * rate) * 2;
    if (place + 1 >= sound_.size()) return 0;
    return static_cast<std::int16_t>(static_cast<std::uint8_t>(sound_[place]) | sound_[place + 1] << 8);
  }
  std::string title(double time) override {
    for (const Title& each : titles_) {
      if (each.begins <= time && time < each.ends) return each.text;
    }
    return "";
  }

 private:
  struct Title {
    double begins, ends;
    std::string text;
  };
  std::vector<std::pair<double, int>> pictures_;
  std::string sound_;
  std::vector<Title> titles_;
};

// "gap", "cut", "clip": at a time, so long; "speed" lets a stretch last so long instead.
void edit(Movie movie, const std::string& steps) {
  const double scale = GetMovieTimeScale(movie);
  std::istringstream in(steps);
  for (std::string step; in >> step;) {
    double time = 0, length = 0, other = 0;
    in >> time >> length;
    const auto at = static_cast<TimeValue>(std::lround(time * scale)),
               duration = static_cast<TimeValue>(std::lround(length * scale));
    OSErr error = noErr;
    if (step == "gap") error = InsertEmptyMovieSegment(movie, at, duration);
    if (step == "cut") error = DeleteMovieSegment(movie, at, duration);
    if (step == "speed") {
      in >> other;
      error = ScaleMovieSegment(movie, at, duration, static_cast<TimeValue>(std::lround(other * scale)));
    }
    if (step == "clip") {
      const MovieIn clip("film.mov");
      error = InsertMovieSegment(clip.movie, movie, 0, duration, at);
    }
    EXPECT_EQ(error, noErr) << step;
  }
}

std::string randomSteps(std::mt19937& random) {
  const auto upTo = [&](int most) {
    return std::to_string((random() % static_cast<unsigned>(most)) / 100.0);
  };
  std::string steps;
  for (int i = 0; i < 4; ++i) {
    const std::string time = upTo(200) + ' ';
    switch (random() % 4) {
      case 0:
        steps += "gap " + time + "0.7 ";
        break;
      case 1:
        steps += "cut " + time + "0.45 ";
        break;
      case 2:
        steps += "clip " + time + "0.85 ";
        break;
      default:
        steps += "speed " + time + (random() % 2 ? "1 2 " : "1 0.5 ");
    }
  }
  return steps;
}

}  // namespace

TEST(FilmsForOthers, PlayElsewhereAsTheyDoHere) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  makeFilm("film.mov");
  std::vector<std::string> films = {"", "gap 2.35 1", "gap 0 2", "clip 1.5 1 cut 0 1.05",
                                    "speed 1 1 2 gap 3.5 0.5"};
  std::mt19937 random(7);
  for (int i = 0; i < 4; ++i) films.push_back(randomSteps(random));
  for (const std::string& steps : films) {
    SCOPED_TRACE(steps);
    const MovieIn film("film.mov");
    ASSERT_TRUE(film.movie);
    edit(film.movie, steps);
    const FSSpec file = specOf("flat.mov");
    DisposeMovie(FlattenMovieData(film.movie, flattenAddMovieToDataFork, &file, 'KNPL', 0,
                                  createMovieFileDeleteCurFile));
    ASSERT_EQ(GetMoviesError(), noErr);
    const MovieIn opened("flat.mov");
    ASSERT_TRUE(opened.movie);
    Here here(film.movie), saved(opened.movie);
    Elsewhere elsewhere("flat.mov");
    const double length = static_cast<double>(GetMovieDuration(film.movie)) / GetMovieTimeScale(film.movie);
    constexpr int moments = 30;
    for (int i = 0; i < moments; ++i) {
      const double time = (i + 0.5) * length / moments;
      // Pictures are cut at their beginning, and sound keeps its speed elsewhere.
      constexpr double near = 0.08;
      const auto isNear = [&](Played& other, auto what) {
        return std::ranges::any_of(std::array{0.0, -near, -near / 2, near / 2, near}, [&](double by) {
          return (other.*what)(time) == (here.*what)(std::clamp(time + by, 0.0, length - 0.01));
        });
      };
      for (Played* other : std::initializer_list<Played*>{&saved, &elsewhere}) {
        const char* const where = other == &saved ? " saved" : " elsewhere";
        EXPECT_TRUE(isNear(*other, &Played::picture))
            << time << where << ": " << other->picture(time) << " not " << here.picture(time);
        EXPECT_TRUE(isNear(*other, &Played::title))
            << time << where << ": " << other->title(time) << " not " << here.title(time);
        if (other == &elsewhere && steps.find("speed") != steps.npos) continue;
        EXPECT_TRUE(isNear(*other, &Played::sound))
            << time << where << ": " << other->sound(time) << " not " << here.sound(time);
      }
    }
  }
  ExitMovies();
}

// The times of pictures are rounded in the film: what begins with one begins with it for all.
TEST(FilmsForOthers, BeginClipsWithTheSamePicture) {
  if (!hasFFmpeg()) GTEST_SKIP();
  EnterMovies();
  makeFilm("film.mov", "r=30000/1001,format=gray,geq=lum=20+N");
  for (const int first : {31, 32, 33}) {
    SCOPED_TRACE(first);
    const MovieIn clip("film.mov"), film("film.mov");
    ASSERT_TRUE(clip.movie && film.movie);
    const TimeScale scale = GetMovieTimeScale(film.movie);
    const auto start = static_cast<TimeValue>(std::ceil(first * 1001 / 30000.0 * scale));
    ASSERT_EQ(InsertMovieSegment(clip.movie, film.movie, start, scale / 2, scale), noErr);
    const FSSpec file = specOf("flat.mov");
    DisposeMovie(FlattenMovieData(film.movie, flattenAddMovieToDataFork, &file, 'KNPL', 0,
                                  createMovieFileDeleteCurFile));
    ASSERT_EQ(GetMoviesError(), noErr);
    Elsewhere elsewhere("flat.mov");
    for (const int later : {0, 1, 10})
      EXPECT_EQ(elsewhere.picture(1 + (later + 0.5) * 1001 / 30000), 20 + first + later) << later;
  }
  ExitMovies();
}
