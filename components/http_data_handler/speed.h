// How fast a server sends while bytes are expected of it: from the first one of an answer to its end.
#pragma once

#include <cstdint>
#include <deque>

inline constexpr std::uint64_t second = 1'000'000'000;  // nanoseconds

class Speed {
 public:
  void take(std::uint64_t now, std::int64_t bytes);
  // The answer has ended; nothing is expected until the next one sends.
  void pause(std::uint64_t now);

  // Bytes a second in the last few of those seconds.
  std::int64_t now(std::uint64_t now) const;

  // What came behind the very first bytes, or these when there are no others, and how long that took.
  struct Measured {
    std::int64_t bytes = 0;
    std::uint64_t elapsed = 0;  // nanoseconds
  };
  Measured sinceFirst(std::uint64_t now) const;

 private:
  struct Point {
    std::uint64_t at;
    std::int64_t total;
  };
  std::uint64_t expectedUntil(std::uint64_t now) const { return expected_ + (isSending_ ? now - since_ : 0); }

  std::uint64_t expected_ = 0, since_ = 0;  // nanoseconds in which bytes were expected, before this answer
  bool isSending_ = false;
  std::int64_t total_ = 0, first_ = 0;
  std::deque<Point> points_;  // what had come at some moments of the last seconds, and one before
};
