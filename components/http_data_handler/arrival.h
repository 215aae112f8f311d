// What the thread that receives and those who read one download share, and how long it is wanted.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "arriving_file.h"
#include "download_cache.h"
#include "host/clock.h"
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

struct Arrival {
  std::string url;
  Route route;
  std::shared_ptr<const KeptData> kept;  // of an earlier time, and perhaps still read
  std::vector<EarlierData> earlier;      // that somebody may still read
  std::vector<EarlierData> alike;        // counts as replaced, and has been the same until now
  const std::uint64_t begunAt = HostNanoseconds();
  std::atomic<bool> isNeeded = false;  // somebody waits for it

  // Guarded by the lock.
  mutable std::mutex lock;
  mutable std::condition_variable changed;
  std::shared_ptr<const ArrivingFile> file;
  std::shared_ptr<const KeptData> whole;  // when all is there
  Stretches there;
  std::int64_t received = 0, size = -1;  // received: without a gap from the beginning on; size -1: not known
  std::int64_t taken = 0;                // all bytes
  std::int64_t wanted = -1;              // what a reader missed last
  std::string mimeType, validator;
  std::string source;        // the address that has the data, behind all redirections
  bool hasAnswered = false;  // the type is known, if there is one
  bool hasEnded = false;
  OSErr error = noErr;
  Speed speed;
  std::uint32_t localAddress = 0;
  Wishes wishes;

  template <typename Change>
  void change(Change make) {
    {
      const std::lock_guard hold(lock);
      make();
    }
    changed.notify_all();
  }

  // --- These need the lock.

  // Whether a reader who needs more later has the server asked again.
  void end(OSErr result, bool canGoOn = false);
  void goOn();
  void add(std::int64_t start, std::int64_t end);
  enum Reader { waits, looks };
  // noErr: all of them are there; dataStillArriving: they are on their way; else why they do not come.
  OSErr whetherHere(std::int64_t offset, std::int64_t count, Reader reader);
  // After an error: whether the server is asked again, since somebody needs more. That begins here, unless the
  // error was told just now. Those who wait for the answer get it sooner than those who look again and again.
  bool isAskedAgain(Reader reader);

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
  // For the thread after an error: true when a reader needs more, false when nobody will.
  bool waitForQuestion();
  // For the thread when all has ended: returns when nobody will ask for it again.
  void linger();
  // In a child made by fork, which has to ask anew.
  void renew();

 private:
  std::uint64_t wantedUntil() const;
  std::uint64_t errorIsFreshUntil() const;

  int readers_ = 0, openings_ = 0;
  bool livesOn_ = false, isOver_ = false;
  // After an error:
  bool canGoOn_ = false, isAskedAgain_ = false;
  std::uint64_t toldAt_ = 0;
  std::uint64_t leftAt_ = 0, endedAt_ = 0, heardAt_ = 0;  // heardAt_: the error
  std::int64_t takenWhenLeft_ = 0;
  Semaphore readersChanged_;
};
