// films [WORD]   prints what jobs with films cost, or those with the word in their names: with the library and the
// example's decoder, and with ffmpeg, in seconds of processor time; how often the one contains the other, and how
// often it may; and how much memory both took, in megabytes. Both run as processes of their own, with all that they
// load. Behind them: how many pictures of 4K films are seen in a few seconds, and how many are decoded by hand in that
// time. The program fails when a row is over its limit.
#include <dlfcn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>

#include "host/components.h"
#include "host/testing/clock.h"
#include "kinemo/easy.h"

namespace {

// --- Measuring

struct Cost {
  double seconds, megabytes;
};

// In a process of its own.
template <typename Job>
Cost run(Job job) {
  std::fflush(stdout);  // or each process prints it
  const pid_t process = fork();
  if (process == 0) {
    job();
    _exit(0);
  }
  int status = 0;
  rusage used{};
  if (process < 0 || wait4(process, &status, 0, &used) < 0 || status != 0) throw easy::Error{ioErr, "A job"};
  const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
  return {seconds(used.ru_utime) + seconds(used.ru_stime), double(used.ru_maxrss) / 1024};
}

// What else the machine does counts little in the least of several rounds.
template <typename Job>
Cost costOf(Job job) {
  return std::min({run(job), run(job), run(job)},
                  [](const Cost& a, const Cost& b) { return a.seconds < b.seconds; });
}

void ffmpeg(const std::string& arguments) {
  const std::string command = "ffmpeg -nostdin -v error -y " + arguments;
  execlp("sh", "sh", "-c", command.c_str(), nullptr);
  _exit(1);
}

void registerDecoder() {
  void* const decoder = dlopen(DECODER, RTLD_NOW);
  const auto components = reinterpret_cast<decltype(&haldenComponents)>(dlsym(decoder, "haldenComponents"));
  std::size_t count = 0;
  const ComponentRegistration* const all = components(&count);
  for (std::size_t i = 0; i < count; ++i) RegisterComponent(all[i]);
}

// --- The films

const std::string ofMinute = " -i minute.mp4 -c copy",
                  large = "-f lavfi -i testsrc2=size=3840x2160:rate=30 -t 8 -pix_fmt yuv420p -b:v 20M ",
                  h265 = large + "-c:v libx265 -preset ultrafast -x265-params log-level=none";

std::string maps() {
  std::string all;
  for (int i = 0; i < 25; ++i) all += " -map 0:0 -map 0:1";
  return all;
}

// Some are made of those before them.
const struct {
  std::string name, arguments;
} films[] = {
    {"hd.mp4", "-f lavfi -i testsrc2=size=1920x1080:rate=30 -t 20 -c:v libx264 -preset veryfast -bf 3 -g 60"},
    {"minute.mp4",
     "-f lavfi -i smptebars=size=320x180:rate=30 -f lavfi -i sine=f=300 -t 60 -c:v libx264 -bf 3 -c:a "
     "aac -ac 2"},
    {"long.mp4", "-stream_loop 599" + ofMinute},
    {"long.m4a", "-stream_loop 119" + ofMinute + " -vn"},
    {"evening.mp4", "-stream_loop 119" + ofMinute},
    {"tracks.mp4", ofMinute + maps()},
    {"4k-h264.mp4", large + "-c:v libx264 -preset faster"},
    {"4k-h265.mp4", h265},
    {"4k-hlg.mp4",
     h265 + ":colorprim=bt2020:transfer=arib-std-b67:colormatrix=bt2020nc -pix_fmt yuv420p10le"}};

// Those that a command names, and what they are made of. They stay for the next time.
void makeFilmsOf(const std::string& command) {
  for (const auto& film : films) {
    if (command.find(film.name) == std::string::npos || std::filesystem::exists(film.name)) continue;
    makeFilmsOf(film.arguments);
    run([&] { ffmpeg(film.arguments + " part-" + film.name); });
    std::filesystem::rename("part-" + film.name, film.name);  // what was broken off is made anew
  }
}

// --- The jobs

// Frame by frame, so that none is left out.
template <typename Look>
void playFrames(Movie movie, double from, double duration, Look look) {
  StoppedClock clock;
  easy::goTo(movie, from);
  StartMovie(movie);
  constexpr double framesASecond = 30;
  for (int i = 0; i < duration * framesASecond; ++i) {
    MoviesTask(movie, 0);
    look();
    clock.advance(1 / framesASecond);
  }
}

void play(const char* path, double from, double duration) {
  const easy::Film movie = easy::open(path);
  const easy::Canvas canvas(1920, 1080);
  SetMovieGWorld(movie, canvas.world(), nullptr);
  playFrames(movie, from, duration, [] {});
}

void playIntoContext(const char* path, double duration) {
  const easy::Film movie = easy::open(path);
  KMVisualContext context = nullptr;
  easy::check(KMPixelBufferContextCreate(nullptr, nullptr, &context), "A visual context");
  easy::check(SetMovieVisualContext(movie, context), path);
  int images = 0;
  playFrames(movie, 0, duration, [&] {
    VIPixelBufferRef image = nullptr;
    KMVisualContextCopyImageForTime(context, nullptr, nullptr, &image);
    images += image != nullptr;
    if (image) MRRelease(image);
    KMVisualContextTask(context);
  });
  if (images < duration * 29) throw easy::Error{noErr, "The images"};
}

void seek(const char* path, int times) {
  const easy::Film movie = easy::open(path);
  const easy::Canvas canvas(1920, 1080);
  SetMovieGWorld(movie, canvas.world(), nullptr);
  for (int i = 0; i < times; ++i) {
    easy::goTo(movie, i * 7 % 20 + 0.5);
    MoviesTask(movie, 0);
  }
}

void showFirstPictures(const char* path, int count) {
  for (int i = 0; i < count; ++i) {
    const easy::Film movie = easy::open(path);
    const easy::Canvas canvas(160, 90);
    easy::draw(movie, canvas);
  }
}

void cut(const char* path, double from, double duration) {
  const easy::Film movie = easy::open(path);
  const TimeScale scale = GetMovieTimeScale(movie);
  SetMovieSelection(movie, static_cast<TimeValue>(from * scale), static_cast<TimeValue>(duration * scale));
  const easy::Film part(CopyMovieSelection(movie));
  easy::save(part, "cut.mov");
}

void saveSound(const char* path) {
  const easy::Film movie = easy::open(path);
  const easy::File file("sound.wav");
  ConvertMovieToDataRef(movie, nullptr, file.dataRef, file.type, 'WAVE', 0, conversionReplacesFile, nullptr);
  easy::check(GetMoviesError(), "sound.wav");
}

// What ffmpeg shall read. More threads would decode more frames than are needed.
std::string input(const std::string& film) { return " -threads 1 -i " + film; }

// ffmpeg's way to 20 places in one film.
std::string seekByHand() {
  std::string inputs, outputs;
  for (int i = 0; i < 20; ++i) {
    inputs += " -ss " + std::to_string(i * 7 % 20 + 0.5) + input("hd.mp4");
    outputs += " -map " + std::to_string(i) + ":v -frames:v 1 -pix_fmt argb -f rawvideo /dev/null";
  }
  return inputs + outputs;
}
std::string firstPicturesByHand() {
  std::string inputs, outputs;
  for (int i = 0; i < 30; ++i) {
    inputs += input("hd.mp4");
    outputs += " -map " + std::to_string(i) + ":v -frames:v 1 -s 160x90 -pix_fmt argb -f rawvideo /dev/null";
  }
  return inputs + outputs;
}

const struct Row {
  const char* name;
  double atMost;
  void (*ours)();
  std::string byHand;
} rows[] = {
    {"sound of 2 hours as WAVE", 1.1, [] { saveSound("long.m4a"); }, input("long.m4a") + " by-hand.wav"},
    {"the same of a film with pictures", 1.3, [] { saveSound("evening.mp4"); },
     input("evening.mp4") + " by-hand.wav"},
    {"open a film of 50 tracks", 1.1, [] { easy::open("tracks.mp4"); },
     input("tracks.mp4") + " -map 0:0 -c copy -frames 1 -f null -"},
    {"thumbnails of 30 films", 1.1, [] { showFirstPictures("hd.mp4", 30); }, firstPicturesByHand()},
    {"play 10 s in the middle of 10 hours", 1.1, [] { play("long.mp4", 18000, 10); },
     "-ss 18000" + input("long.mp4") + " -t 10 -pix_fmt argb -f rawvideo /dev/null"},
    {"cut 10 s out of 10 hours", 1.1, [] { cut("long.mp4", 18000, 10); },
     "-ss 18000" + input("long.mp4") + " -t 10 -c copy by-hand.mp4"},
    {"seek 20 times in 1080p", 1.1, [] { seek("hd.mp4", 20); }, seekByHand()},
    {"play 1080p30 with three B-frames", 1.1, [] { play("hd.mp4", 0, 20); },
     input("hd.mp4") + " -pix_fmt argb -f rawvideo /dev/null"},
    {"the same into a visual context", 1.1, [] { playIntoContext("hd.mp4", 20); },
     input("hd.mp4") + " -pix_fmt argb -f rawvideo /dev/null"},
};

// --- Films that need most of the machine

constexpr int picturesASecond = 30, secondsSeen = 5;

// Different ones, on an HD display, from the moment in which somebody starts the film.
int picturesSeen(const char* path) {
  const easy::Film movie = easy::open(path);
  const easy::Canvas canvas(1600, 900);
  const Rect all{0, 0, 900, 1600};
  SetMovieGWorld(movie, canvas.world(), nullptr);
  SetMovieBox(movie, &all);
  StartMovie(movie);
  int seen = 0;
  std::string last;
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(secondsSeen);
  while (std::chrono::steady_clock::now() < end) {
    MoviesTask(movie, 0);
    std::string now;
    for (int y = 0; y < canvas.height(); y += 90) now.append(canvas.row(y), 4 * 1600);
    seen += now != last;
    last = std::move(now);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return seen;
}

// At most as many as the film has.
int picturesDecoded(const char* path) {
  const auto begin = std::chrono::steady_clock::now();
  run([&] { ffmpeg("-i " + std::string(path) + " -t " + std::to_string(secondsSeen) + " -f null -"); });
  const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - begin;
  return static_cast<int>(picturesASecond * secondsSeen * std::min(1.0, secondsSeen / passed.count()));
}

// In this process, so behind all others.
bool areSeen(const char* path) {
  constexpr double atMost = 1.1;
  makeFilmsOf(path);
  const int decoded = picturesDecoded(path);
  int seen = 0;
  if (easy::run([&] { seen = picturesSeen(path); }) != 0) return false;
  const double ratio = double(decoded) / std::max(seen, 1);
  std::printf("%-40s %8d %8d %8.2f %8.2f%s\n", path, seen, decoded, ratio, atMost,
              ratio > atMost ? "  TOO FEW" : "");
  return ratio <= atMost;
}

}  // namespace

int main(int count, char** arguments) {
  const std::filesystem::path folder = std::filesystem::current_path() / "compared films";
  std::filesystem::create_directories(folder);
  std::filesystem::current_path(folder);
  bool isAllFast = true;
  try {
    std::printf("%-40s %8s %8s %8s %8s %8s %8s\n", "", "ours", "by hand", "ratio", "at most", "MB",
                "by hand");
    for (const Row& row : rows) {
      if (count > 1 && !std::strstr(row.name, arguments[1])) continue;
      makeFilmsOf(row.byHand);
      const Cost ours = costOf([&] {
        registerDecoder();
        if (easy::run(row.ours) != 0) _exit(1);
      });
      const Cost byHand = costOf([&] { ffmpeg(row.byHand); });
      const double ratio = ours.seconds / byHand.seconds;
      const bool isSlow = ratio > row.atMost;
      isAllFast = isAllFast && !isSlow;
      std::printf("%-40s %8.2f %8.2f %8.2f %8.2f %8.0f %8.0f%s\n", row.name, ours.seconds, byHand.seconds,
                  ratio, row.atMost, ours.megabytes, byHand.megabytes, isSlow ? "  TOO SLOW" : "");
    }
    std::printf("\n%-40s %8s %8s\n", "pictures in 5 s", "seen", "by hand");
    registerDecoder();
    for (const char* const film : {"4k-h264.mp4", "4k-h265.mp4", "4k-hlg.mp4"})
      if (count < 2 || std::strstr(film, arguments[1])) isAllFast = areSeen(film) && isAllFast;
  } catch (const easy::Error& error) {
    std::fprintf(stderr, "%s failed: %d\n", error.file.c_str(), error.number);
    return 1;
  }
  return isAllFast ? 0 : 1;
}
