// Calls to plug-ins, and the turns that movies give theirs.
#include <vector>

#include "benchmarks/comparison/comparison.h"
#include "host/components.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/kinemo.h"

namespace {

// Times two kinds of dispatch. First a component call with two numbers runs beside a virtual call
// that does the same sum. Then a movie is built whose tracks use a handler that returns at once,
// and MoviesTask over that movie runs beside a plain loop over such handlers, so the difference is
// the cost of the movie's own pass. The Comparison objects enter themselves into the table's list
// before main starts.
struct Adder {
  virtual ~Adder() = default;
  // Not inlined: the compiler would guess the type and call nothing.
  [[gnu::noinline]] virtual std::int32_t add(std::int32_t a, std::int32_t b) { return a + b; }
};
ComponentResult add(Word, std::int32_t a, std::int32_t b) { return a + b; }
constexpr ComponentOperation adding[] = {{1, receiveCall<add>}};

double callComponents(int calls) {
  const OwnedInstance instance(OpenComponent(RegisterComponent({{'benc'}, 1, "", adding})));
  return costOf([&] {
    for (int i = 0; i < calls; ++i) use(callComponent<1, Word, Word>(instance, 1, i));
  });
}
double callVirtually(int calls) {
  Adder adder;
  Adder* called = &adder;
  return costOf([&] {
    for (int i = 0; i < calls; ++i) {
      // The compiler must assume that the pointer was changed here, so it reads it again and makes
      // a real virtual call in each round.
      use(called);
      use(called->add(1, i));
    }
  });
}
const Comparison components("component calls beside virtual ones", 100000, 20, callComponents, callVirtually);

// --- Tracks whose media handler does nothing, and always wants to

OSErr init(Word, Media, Handle, OSType) { return noErr; }
OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
OSErr task(Word, std::uint32_t, std::uint32_t* did, TimeValue, const TimeRecord*) {
  *did = 0;
  return noErr;
}
constexpr ComponentOperation busy[] = {
    {MediaHandlerInitSelector, receiveCall<init>},
    {MediaGetMovieCompleteSelector, receiveCall<complete>},
    {MediaMoviesTaskSelector, receiveCall<task>},
};

class BusyMovie {
 public:
  explicit BusyMovie(int tracks) {
    // Static, since both jobs build such movies repeatedly and one registration serves them all;
    // the tracks ask for it by 'busy'.
    static const Component handler =
        RegisterComponent({{'mhlr', 'busy', 'test', componentIsThreadSafe, 0}, 1, "Busy", busy});
    use(handler);
    for (int i = 0; i < tracks; ++i) {
      handlers.push_back(
          GetMediaHandler(NewTrackMedia(NewMovieTrack(movie, 0, 0, 0), 'busy', 600, nullptr, 0)));
    }
    // A first pass outside the timing, so that what happens once is not counted.
    MoviesTask(movie, 0);
  }
  ~BusyMovie() { DisposeMovie(movie); }

  const Movie movie = NewMovie(newMovieActive);
  std::vector<ComponentInstance> handlers;
};

double pass(int tracks) {
  const BusyMovie busy(tracks);
  return costOf([&] { MoviesTask(busy.movie, 0); });
}
double callHandlers(int tracks) {
  const BusyMovie busy(tracks);
  const TimeRecord time{0, 600, nullptr};
  return costOf([&] {
    std::uint32_t did = 0;
    for (ComponentInstance handler : busy.handlers) MediaMoviesTask(handler, 0, &did, 0, &time);
  });
}
const Comparison turns("a pass of a movie, by tracks", 1000, 6, pass, callHandlers);

}  // namespace
