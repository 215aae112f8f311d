// Who is at work inside of something that others may end: a film, a callback, the library. Whoever ends it waits
// until the others have left.
//
//   const AtWork inside(record->procedure);              // around the work
//   if (!waitForOthers(record->procedure)) return late;  // before the end
//
// Two threads that are inside, each of what the other one ends, would wait for each other for ever. So nobody waits
// for a thread that waits for him, perhaps through others: he is told that it is still there.
#pragma once

#include "host/mutex.h"

class AtWork;

// For whatever must fit together with who is at work. Held for a few instructions only.
extern Mutex workplaces;

// Lies in a record that does not move, and is zero at first.
struct Workplace {
  AtWork* newest GUARDED_BY(workplaces);
  bool isClosed GUARDED_BY(workplaces);
};

class AtWork {
 public:
  enum Entry { always, ifNobodyIsThere, afterOthers };

  AtWork() = default;  // nowhere
  explicit AtWork(Workplace& place, Entry entry = always);
  ~AtWork() { leave(); }
  AtWork(const AtWork&) = delete;
  AtWork& operator=(const AtWork&) = delete;

  // With the lock: goes in, unless it is closed.
  void enter(Workplace& place) REQUIRES(workplaces);
  void leave();
  bool isInside() const { return place_; }

 private:
  friend struct Workers;
  Workplace* place_ = nullptr;
  struct Worker* worker_ = nullptr;
  AtWork* older_ = nullptr;
};

// Waits until no other thread is inside. False: one that waits for this thread still is.
bool waitForOthers(Workplace& place);
// The same, and from then on nobody goes in. After false it stays open.
bool closeAfterOthers(Workplace& place);
bool isEmpty(Workplace& place);
