// What the system's log gets to read of how well a movie arrives.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "host/system.h"
#include "kinemo/types.h"

class StreamingLog {
 public:
  StreamingLog();
  ~StreamingLog();
  StreamingLog(const StreamingLog&) = delete;
  StreamingLog& operator=(const StreamingLog&) = delete;

  // The sizes when the movie was looked at first; below 0 for one that is not known.
  void logArrival(float durationSeconds, std::int64_t fileSize, std::int64_t available);
  void logRate(std::int64_t available, float movieSeconds, std::int64_t bytesPerSecond);
  // What a part of the movie needs, and what will have arrived by then.
  void logSlot(float seconds, std::int64_t needed, std::int64_t expected);
  void logPlayThrough(bool isPossible);

  // What the player did. The level is that of the movie's playability.
  void logPlay(std::int32_t level, float seconds);
  void logPause();
  void logPauseToBuffer();

 private:
  struct FreeMessage {
    void operator()(VslMessage* message) const { vsl_free(message); }
  };
  using Message = std::unique_ptr<VslMessage, FreeMessage>;
  struct RateSample {
    std::int32_t time;  // seconds
    std::int64_t rate;
  };
  struct SlotSample {
    float seconds = 0;
    std::int64_t needed = 0, expected = 0;
  };

  Message newMessage(const char* domain) const;
  void log(VslMessage* message, const char* signature, const char* text) const;
  void logSample(const SlotSample& sample) const;
  void logSummary(const char* domain) const;
  void keepRate(std::int64_t rate);

  char identifier_[37] = {};
  Message rateMessage_, slotMessage_;
  bool isArrivalLogged_ = false, hasSomethingToTell_ = false;
  std::int32_t prematureStalls_ = 0, jumpStalls_ = 0, slowStalls_ = 0, otherStalls_ = 0;
  std::int32_t estimates_ = 0, plays_ = 0, pauses_ = 0;

  bool playsThrough_ = false;
  std::array<RateSample, 10> rates_{};
  std::size_t firstRate_ = 0, rateCount_ = 1;
  std::int64_t tolerance_ = 100000;  // a rate that differs by less is not kept
  std::int64_t rate_ = 0, rateWhenGood_ = 0, rateWhenBad_ = 0;

  float durationSeconds_ = 0, movieSeconds_ = 0, farthestGoodSeconds_ = 0;
  std::int64_t fileSize_ = -1, availableAtStart_ = -1;
  bool isNextSlotFirst_ = false;
  SlotSample firstSlot_, lastSlot_;
  std::int32_t levelAtPlay_ = 0;
  float secondsAtPlay_ = 0;
};
