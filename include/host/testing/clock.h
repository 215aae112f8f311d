// A clock that tests move.
#pragma once

// The clock stands still while such an object lives, and moves only
// - by advance();
// - by whoever sleeps, or waits for events or in a run loop with a time limit: the clock jumps to the end of
//   the sleep, or to each timer in turn and then to the limit, and the call returns at once;
// - by one tick whenever a program asks in vain for an event, or for the mouse button, without waiting, so
//   that a loop that polls comes to its end.
// A thread that waits for a semaphore, or in an endless run loop, is woken when its signal comes or when the
// clock has passed its limit or next timer. The thread that stopped the clock cannot wait for its own
// advance(): there an endless run loop jumps to its timers too, and a semaphore with a limit gives up, and
// moves the clock to the limit, when nothing has come for one real second.
class StoppedClock {
 public:
  StoppedClock();
  ~StoppedClock();
  StoppedClock(const StoppedClock&) = delete;
  StoppedClock& operator=(const StoppedClock&) = delete;

  void advance(double seconds);
  // Sets WallClock(), in seconds since 1970, and leaves HostNanoseconds() alone.
  void setDate(double seconds);
};
