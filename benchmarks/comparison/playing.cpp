// Movies that play, stand still, are over, or are shown by several threads at once.
#include <algorithm>
#include <thread>
#include <vector>

#include "benchmarks/comparison/comparison.h"
#include "benchmarks/comparison/film.h"
#include "foundation/app_globals.h"
#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/grevel.h"
#include "host/testing/clock.h"

namespace {

// Times films made in memory against the same work done by hand, or counts how often they ask for
// service. Film supplies the movies, and each static Comparison pairs a function of ours with one
// by hand. textSample and passes measure time, while turnsAtTheEnd and callsWhileStill return
// counts under a stopped clock. The Comparison objects are constructed in the order they are
// written, with the threaded one ahead of those two.
constexpr std::int16_t width = 320, height = 240;

class World {
 public:
  World() {
    const Rect bounds{0, 0, height, width};
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
  }
  ~World() { DisposeGWorld(world_); }
  operator GWorldPtr() const { return world_; }

 private:
  GWorldPtr world_ = nullptr;
};

// Adds pieces of 11 characters until there are enough, then cuts the rest off: a size of 25 grows
// to 33 and is cut to 25.
std::string words(int size) {
  std::string text;
  while (text.size() < static_cast<std::size_t>(size)) text += "some words ";
  text.resize(static_cast<std::size_t>(size));
  return text;
}

double textSample(int size) {
  const World world;
  const Film film('text', width, height);
  SetMovieGWorld(film.movie, world, nullptr);
  // Cleared, so that each field not set below is zero. The reference points into the handle's
  // block and is used only before the handle is passed on.
  const OwnedHandle handle(QRMemNewHandleClear(sizeof(TextDescription)));
  auto& description = *reinterpret_cast<TextDescription*>(*Handle{handle});
  description.size = sizeof description;
  description.type = 'text';
  description.background = RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
  // A text sample begins with its length in two bytes, the high one first: 10000 is 0x2710, so
  // 0x27 and 0x10. The braces make a string of these two characters; parentheses would mean a
  // count and a character.
  const std::string sample{static_cast<char>(size >> 8), static_cast<char>(size)};
  BeginMediaEdits(film.media);
  for (int i = 0; i < 2; ++i) film.add(sample + words(size), 100, handle);
  EndMediaEdits(film.media);
  film.play();
  TimeValue time = 0;
  return costOf([&] {
    // Swaps between 0 and 100, the starts of the two samples, so that each pass moves to the other
    // one.
    time = 100 - time;
    SetMovieTimeValue(film.movie, time);
    MoviesTask(film.movie, 0);
  });
}

// Measures each character that can be seen once, draws it, and brings the picture to the screen.
double textByHand(int size) {
  const World world, screen;
  const std::string text = words(size);
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  // Kept to be set again at the end, before the worlds go out of scope.
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  FontMetrics metrics;
  GetFontMetrics(&metrics);
  const int lineHeight = metrics.ascent + metrics.descent + metrics.leading;
  const Rect all{0, 0, height, width};
  const double cost = costOf([&] {
    EraseRect(&all);
    std::size_t first = 0;
    for (int top = 0; top < height && first < text.size(); top += lineHeight) {
      std::size_t end = first;
      // The character that no longer fits is left out of this line and begins the next one, since
      // end stays on it.
      for (int room = width; end < text.size(); ++end) {
        room -= TextWidth(text.data(), static_cast<std::int16_t>(end), 1);
        if (room < 0) break;
      }
      // Text is drawn from its baseline, which lies one ascent below the top of the line.
      MoveTo(0, static_cast<std::int16_t>(top + metrics.ascent));
      // Offsets are passed in 16 bits, so the text must stay under 32768 characters.
      DrawText(text.data(), static_cast<std::int16_t>(first), static_cast<std::int16_t>(end - first));
      first = end;
    }
    CopyBits(*GetPortPixMap(world), *GetPortPixMap(screen), &all, &all, copyMode, nullptr);
  });
  SetGWorld(port, device);
  return cost;
}
const Comparison text("a text sample, by characters", 10000, 3, textSample, textByHand);

// Comes before those that stop the clock: from then on each look at the time takes a lock.
double passes(int count) {
  EnterMoviesOnThread(0);
  double cost = 0;
  {
    // The inner block ends the film's life before this thread leaves the movie library.
    const Film film('gnrc');
    StartMovie(film.movie);
    // Counts only the processor time of this thread, not what it spends waiting or what the others
    // use.
    cost = processorTime(CLOCK_THREAD_CPUTIME_ID);
    for (int i = 0; i < count; ++i) MoviesTask(film.movie, 0);
    cost = processorTime(CLOCK_THREAD_CPUTIME_ID) - cost;
  }
  ExitMoviesOnThread();
  return cost;
}
template <int threads>
double onThreads(int count) {
  // Each thread writes to an element of its own, so no lock is needed; all are joined before the
  // sum is read.
  double costs[threads]{};
  std::vector<std::thread> all;
  for (double& cost : costs) all.emplace_back([&cost, count] { cost = passes(count); });
  for (std::thread& thread : all) thread.join();
  double sum = 0;
  for (const double cost : costs) sum += cost;
  return sum / threads;
}
const Comparison together("one of 8 threads with movies, by turns", 20000, 3, onThreads<8>, onThreads<1>);

// How often a movie that is over asks for service in so many seconds.
double turnsAtTheEnd(int seconds) {
  StoppedClock clock;
  const World world;
  const Film film('vide', width, height);
  SetMovieGWorld(film.movie, world, nullptr);
  InsertEmptyTrackSegment(film.track, 0, 600);
  const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
  auto& image = *reinterpret_cast<ImageDescription*>(*Handle{description});
  image.size = sizeof image;
  image.codec = 'raw ';
  image.width = image.height = 1;
  image.depth = 32;
  BeginMediaEdits(film.media);
  film.add("rgba", 600, description);
  EndMediaEdits(film.media);
  film.play();
  StartMovie(film.movie);
  clock.advance(5);
  MoviesTask(film.movie, 0);
  int turns = 0;
  TimeValue wait = 0;
  // Time passes only by advance. A wait of 0 counts as one millisecond, or the loop would not end.
  for (double left = seconds; left > 0; left -= std::max(wait, 1) / 1000.0) {
    KMGetTimeUntilNextTask(&wait, 1000);
    clock.advance(std::min(left, std::max(wait, 1) / 1000.0));
    // A wait that reaches the end brings no further turn: with waits of 1000 ms, 100 seconds give
    // 99 turns.
    if (wait / 1000.0 >= left) break;
    MoviesTask(film.movie, 0);
    ++turns;
  }
  return turns;
}
double none(int) { return 0; }
const Comparison over("turns of a movie that is over, by seconds", 100, 1, turnsAtTheEnd, none);

// Outside the function because a lambda that serves as a plain procedure cannot capture anything.
int timerCalls = 0;
double callsWhileStill(int seconds) {
  const StoppedClock clock;
  GetAppGlobals_priv()->frequentTaskProc = [](EventLoopTimerRef timer, void* data) {
    ++timerCalls;
    frequentlyTaskMovies(timer, data);
  };
  const Film film('gnrc');
  // Reset after the film is made, so that neither its making nor an earlier run counts.
  timerCalls = 0;
  RunEventLoop(seconds);
  return timerCalls;
}
double onceASecond(int seconds) { return seconds; }
const Comparison still("timer calls while nothing plays, by seconds", 100, 2, callsWhileStill, onceASecond);

}  // namespace
