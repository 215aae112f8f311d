// Locks that say what they guard. Clang refuses code that touches it without them:
//
//   Mutex mutex_;
//   int count_ GUARDED_BY(mutex_) = 0;
//   void countAgain() REQUIRES(mutex_);  // the caller holds the lock
//
//   const Lock lock(mutex_);
//   ++count_;
//
// A lambda is a function of its own to Clang: one that runs under the lock begins with `mutex_.isHeld();`.
#pragma once

#include <mutex>

#ifdef __clang__
#define THREAD_RULE(rule) __attribute__((rule))
#else
#define THREAD_RULE(rule)
#endif
#define GUARDED_BY(mutex) THREAD_RULE(guarded_by(mutex))
#define POINTEE_GUARDED_BY(mutex) THREAD_RULE(pt_guarded_by(mutex))
#define REQUIRES(...) THREAD_RULE(requires_capability(__VA_ARGS__))
// Must not be called with the lock: takes it, or calls foreign code.
#define EXCLUDES(...) THREAD_RULE(locks_excluded(__VA_ARGS__))
// For the few whose lock is chosen at run time, or held from one call to the next.
#define WITHOUT_THREAD_RULES THREAD_RULE(no_thread_safety_analysis)

template <typename Standard>
class THREAD_RULE(capability("mutex")) BasicMutex : public Standard {
 public:
  void lock() THREAD_RULE(acquire_capability()) { Standard::lock(); }
  void unlock() THREAD_RULE(release_capability()) { Standard::unlock(); }
  void isHeld() const THREAD_RULE(assert_capability()) {}
  bool try_lock() THREAD_RULE(try_acquire_capability(true)) { return Standard::try_lock(); }
};
using Mutex = BasicMutex<std::mutex>;
using RecursiveMutex = BasicMutex<std::recursive_mutex>;

// Holds a lock until the end of the scope; it may be given up and taken again in between.
template <typename Standard>
class THREAD_RULE(scoped_lockable) Lock {
 public:
  explicit Lock(BasicMutex<Standard>& mutex) THREAD_RULE(acquire_capability(mutex)) : held_(mutex) {}
  ~Lock() THREAD_RULE(release_capability()) {}
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

  void unlock() THREAD_RULE(release_capability()) { held_.unlock(); }
  void lock() THREAD_RULE(acquire_capability()) { held_.lock(); }

  // For std::condition_variable, which gives the lock up while it waits.
  std::unique_lock<Standard>& toWait() { return held_; }

 private:
  std::unique_lock<Standard> held_;
};
