// Images that wait for their time.
#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "unit.h"

// Images that no longer wait, and whether they came to be seen.
struct Fate {
  Image image;
  bool wasSeen;
};
using Fates = std::vector<Fate>;

class TimedImages {
 public:
  // Without a time, or when it is due, the image is seen at once. Answers when it will be.
  VITimeStamp add(VIPixelBufferRef image, const TimeRecord* time, bool isDue, Fates* fates);

  // The image to be seen at a time of the host: none before the first one is due.
  Image take(const VITimeStamp* time, Fates* fates);
  // Whether that is another one than was taken last.
  bool hasNew(const VITimeStamp* time) const;

  void flush(Fates* fates);  // what is seen stays
  void giveAgain();          // somebody else takes them from now on

 private:
  struct Entry {
    Image image;
    std::optional<double> seconds;  // on the time base; none: it is due
  };
  // Where the time base is at a time of the host.
  struct Position {
    double seconds, rate;
  };
  static Position positionAt(TimeBase base, std::uint64_t hostTime);
  TimeBase base() const;
  std::size_t countDue(const Position& position) const;
  void drop(std::size_t count, Fates* fates);

  mutable std::mutex mutex_;
  TimeBase base_ = nullptr;    // of the image that came last
  std::deque<Entry> waiting_;  // in the order in which they came
  Image seen_;
  bool isTaken_ = true;  // what is seen now
};
