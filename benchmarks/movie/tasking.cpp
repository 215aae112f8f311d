// A pass of MoviesTask over 100 idle movies, and over one movie whose 100 tracks all get their turn, beside
// the calls of their media handlers alone. "allocations" are those of one pass: there must be none.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "host/components.h"
#include "host/grevel/ports.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/kinemo.h"

namespace {

std::size_t allocations = 0;

OSErr init(Word, Media, Handle, OSType) { return noErr; }
OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
OSErr task(Word, std::uint32_t, std::uint32_t* did, TimeValue, const TimeRecord*) {
  *did = 0;
  return noErr;
}
constexpr ComponentOperation operations[] = {
    {MediaHandlerInitSelector, receiveCall<init>},
    {MediaGetMovieCompleteSelector, receiveCall<complete>},
    {MediaMoviesTaskSelector, receiveCall<task>},
};

// Movies with tracks whose media handler does nothing, and always wants to.
class Movies {
 public:
  Movies(int movies, int tracks, OSType type) {
    static const Component busy =
        RegisterComponent({{'mhlr', 'busy', 'test', componentIsThreadSafe, 0}, 1, "Busy", operations});
    static_cast<void>(busy);
    EnterMovies();
    for (int i = 0; i < movies; ++i) {
      all_.push_back(NewMovie(newMovieActive));
      for (int j = 0; j < tracks; ++j) {
        Media media = NewTrackMedia(NewMovieTrack(all_.back(), 0, 0, 0), type, 600, nullptr, 0);
        handlers.push_back(GetMediaHandler(media));
      }
    }
    MoviesTask(nullptr, 0);
  }
  ~Movies() {
    for (Movie movie : all_) DisposeMovie(movie);
    ExitMovies();
  }
  std::vector<ComponentInstance> handlers;

 private:
  std::vector<Movie> all_;
};

void pass(benchmark::State& state, const Movies& movies) {
  const std::size_t before = allocations;
  for (auto _ : state) MoviesTask(nullptr, 0);
  state.counters["allocations"] =
      static_cast<double>(allocations - before) / static_cast<double>(state.iterations());
  benchmark::DoNotOptimize(&movies);
}

void idleMovies(benchmark::State& state) { pass(state, Movies(100, 1, 'gnrc')); }
void busyTracks(benchmark::State& state) { pass(state, Movies(1, 100, 'busy')); }
void handlersAlone(benchmark::State& state) {
  const Movies movies(1, 100, 'busy');
  const TimeRecord time{0, 600, nullptr};
  for (auto _ : state) {
    std::uint32_t did = 0;
    for (ComponentInstance handler : movies.handlers) MediaMoviesTask(handler, 0, &did, 0, &time);
  }
}

BENCHMARK(idleMovies);
BENCHMARK(busyTracks);
BENCHMARK(handlersAlone);

}  // namespace

// Counts what the whole program asks for.
extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* malloc(std::size_t size) {
  ++allocations;
  return __libc_malloc(size);
}
void* calloc(std::size_t count, std::size_t size) {
  ++allocations;
  return __libc_calloc(count, size);
}
}
