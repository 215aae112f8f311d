// A film of the storm, and what its procedures use.
#pragma once

#include <atomic>

#include "kinemo/kinemo.h"

// Lives on when its film is gone, so that who is called too late finds that out.
struct Film {
  // Whose it is. Whoever disposes of it, or moves it to another thread, first makes it his own.
  enum State { ours, moves, ends };

  Movie movie = nullptr;
  std::atomic<Track> track{nullptr};  // for the library's threads, which look for none
  std::atomic<Media> media{nullptr};
  std::atomic<State> state{ours};
  std::atomic<bool> isShared{false};  // by the threads that have no films of their own
  std::atomic<int> journeys{0};
  std::atomic<int> procedures{0};   // that run now
  std::atomic<bool> isGone{false};  // nobody may be called any more
  bool shallTellOfEnd = false;
  std::atomic<bool> hasToldOfEnd{false};
  KMCallBack callBacks[4]{};  // for its own thread
  MovieEditState before = nullptr;

  bool isUsable() const { return state == ours && !isGone; }
  bool take(State purpose) {
    State before = ours;
    return state.compare_exchange_strong(before, purpose);
  }
};

inline constexpr TimeValue filmLength = 120;  // of 600 a second

// Sound, pictures or text.
void addTrack(Movie movie, OSType type);

// Around each procedure, which may be for a film: notices one that comes too late.
class InProcedure {
 public:
  explicit InProcedure(Film* film);
  ~InProcedure();
  InProcedure(const InProcedure&) = delete;
  InProcedure& operator=(const InProcedure&) = delete;

  static int depth();  // of this thread

 private:
  Film* const film_;
};

// Ends the process, and leaves its stacks.
[[noreturn]] void complain(const char* fault);

int chance(int outOf);
void seedThread(unsigned seed);
