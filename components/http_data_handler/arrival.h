// What the thread that receives and those who read one download share, and how long it is wanted.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <string>
#include <vector>

#include "arriving_file.h"
#include "download_cache.h"
#include "host/clock.h"
#include "host/mutex.h"
#include "host/semaphore.h"
#include "http_request.h"
#include "kinemo/error_numbers.h"
#include "speed.h"
#include "stretches.h"
#include "wishes.h"

// What an address had before.
struct EarlierData {
  std::weak_ptr<const ArrivingFile> file;
  std::string validator;
  std::int64_t size;  // -1: not all of it has come
};

class Arrival {
 public:
  Arrival(std::string address, Route way, const Wishes& wished, std::shared_ptr<const ArrivingFile> place)
      : url(std::move(address)),
        route(std::move(way)),
        staysOnSite(wished.staysOnSite),
        file(std::move(place)),
        wishes(wished) {}

  const std::string url;
  const Route route;
  const bool staysOnSite;
  const std::uint64_t begunAt = HostNanoseconds();
  static inline constinit std::atomic<int> unfinished = 0, coming = 0;  // of all: the rest have made room
  std::atomic<bool> isNeeded = false;                                   // somebody has waited for it
  std::atomic<int> waiting = 0;                                         // readers who wait for it now
  std::atomic<std::uint64_t> missedAt = 0;  // when a reader who does not wait last missed something
  std::atomic<bool> isLeftAlone = false;    // in a child made by fork, until somebody looks at it there

  // Only for the thread that receives.
  std::shared_ptr<const KeptData> kept;  // of an earlier time, and perhaps still read
  std::vector<EarlierData> earlier;      // that somebody may still read
  std::vector<EarlierData> alike;        // counts as replaced, and has been the same until now
  bool isCutOff = false;                 // a thread that is no more has begun it

  mutable Mutex lock;
  mutable std::condition_variable changed;
  std::shared_ptr<const ArrivingFile> file GUARDED_BY(lock);
  std::shared_ptr<const KeptData> whole GUARDED_BY(lock);  // when all is there
  Stretches there GUARDED_BY(lock);
  std::int64_t received GUARDED_BY(lock) = 0;  // without a gap from the beginning on
  std::int64_t size GUARDED_BY(lock) = -1;     // -1: not known
  std::int64_t taken GUARDED_BY(lock) = 0;     // all bytes
  std::int64_t wanted GUARDED_BY(lock) = -1;   // what a reader missed last
  std::string mimeType GUARDED_BY(lock), validator GUARDED_BY(lock);
  std::string source GUARDED_BY(lock);        // the address that has the data, behind all redirections
  bool hasAnswered GUARDED_BY(lock) = false;  // the type is known, if there is one
  bool hasEnded GUARDED_BY(lock) = false;
  OSErr error GUARDED_BY(lock) = noErr;
  // Until when somebody who has just written it may go on, as recorders do: then more comes behind its end.
  std::uint64_t writtenUntil GUARDED_BY(lock) = 0;
  Speed speed GUARDED_BY(lock);
  std::uint32_t localAddress GUARDED_BY(lock) = 0;
  Wishes wishes GUARDED_BY(lock);

  // `canGoOn`: a reader who needs more later has the server asked again.
  void end(OSErr result, bool canGoOn = false) REQUIRES(lock);
  void goOn() REQUIRES(lock);
  void add(std::int64_t start, std::int64_t end) REQUIRES(lock);
  bool isWritten() const REQUIRES(lock) { return HostNanoseconds() < writtenUntil; }
  enum Reader { waits, looks };
  // noErr: all of them are there; dataStillArriving: they are on their way; else why they do not come.
  [[nodiscard]] OSErr whetherHere(std::int64_t offset, std::int64_t count, Reader reader) REQUIRES(lock);
  // After an error: whether the server is asked again, since somebody needs more. That begins here, unless the
  // error was told just now. Those who wait for the answer get it sooner than those who look again and again.
  bool isAskedAgain(Reader reader) REQUIRES(lock);

  // Whether somebody may still write it. The server is asked for more then.
  bool askForMore();

  // --- Readers

  // Those of the last reader that has any count for all.
  void take(const Wishes& reader);
  // False: it is too old, a new one must be begun.
  bool join(bool opensFilm);
  // For who wants this data and no other. False: it has stopped without an end.
  bool joinAlways();
  // What a film has that was opened earlier. NULL while it comes, and as long as somebody is opening it.
  std::shared_ptr<const KeptData> wholeInUse() const;
  void filmIsOpen();
  void leave(bool opensFilm);
  // While a film is opened bit by bit, its data has no reader between one try and the next. A download that
  // was left before it had all lives on for some seconds, each time that it is left, and once it has all. So
  // does an error that nobody has heard yet. Then it is remembered for one second, since one call often asks
  // several times.
  bool isWanted();
  // Returns at this time, or at once when it is not wanted any more: then false.
  bool waitUntil(std::uint64_t time);
  // Lets what nobody reads not fill the disk: waits when much has come since the last reader left.
  void waitForReaders();
  // Where many come at once, those that nobody needs now make room for others, and go on a few at a time.
  bool yields() const;
  void letOthersPass();
  // The child may never use its films: then they come for the parent only.
  void waitUntilUsed();
  void use() {
    if (isLeftAlone && isLeftAlone.exchange(false)) readersChanged_.signal();
  }
  // For the thread when it has ended: true when a reader needs more, false when nobody will.
  bool waitForQuestion();
  // For the thread when all has ended: returns when nobody will ask for it again.
  void linger();
  // In a child made by fork. The connection is the parent's, so the rest is asked for anew.
  void renew();

 private:
  bool isNeededNow() const;
  std::uint64_t wantedUntil() const REQUIRES(lock);
  std::uint64_t errorIsFreshUntil() const REQUIRES(lock);

  int readers_ GUARDED_BY(lock) = 0, openings_ GUARDED_BY(lock) = 0;
  bool livesOn_ GUARDED_BY(lock) = false, isOver_ GUARDED_BY(lock) = false;
  bool seeksMore_ GUARDED_BY(lock) = false;  // behind the end
  // After an error:
  bool canGoOn_ GUARDED_BY(lock) = false, isAskedAgain_ GUARDED_BY(lock) = false;
  std::uint64_t toldAt_ GUARDED_BY(lock) = 0;
  std::uint64_t leftAt_ GUARDED_BY(lock) = 0, endedAt_ GUARDED_BY(lock) = 0;
  std::uint64_t heardAt_ GUARDED_BY(lock) = 0;  // the error
  std::int64_t takenWhenLeft_ GUARDED_BY(lock) = 0;
  Semaphore readersChanged_;
};

// Counts until the end of the scope.
class Counted {
 public:
  explicit Counted(std::atomic<int>& count) : count_(count) { ++count_; }
  ~Counted() { --count_; }
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;

 private:
  std::atomic<int>& count_;
};

// Holds the lock until the end of the scope, and then tells all who wait.
class THREAD_RULE(scoped_lockable) Change {
 public:
  explicit Change(Arrival& arrival) THREAD_RULE(acquire_capability(arrival.lock))
      : arrival_(arrival), hold_(arrival.lock) {}
  ~Change() THREAD_RULE(release_capability()) {
    hold_.unlock();
    arrival_.changed.notify_all();
  }
  Change(const Change&) = delete;
  Change& operator=(const Change&) = delete;

 private:
  Arrival& arrival_;
  Lock<std::mutex> hold_;
};
