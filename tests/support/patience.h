// How long tests wait: long enough for a busy machine, and only when something is wrong.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "tests/support/server.h"

// Asks again and again until it is so. False: it is not within a minute.
template <typename Condition>
bool comesTrue(Condition isSo) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!isSo()) {
    if (std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

// Lets a server that stands still go on when a call waits for it.
class Patience {
 public:
  explicit Patience(Server& server)
      : thread_([this, &server] {
          std::unique_lock hold(lock_);
          if (changed_.wait_for(hold, std::chrono::seconds(10), [this] { return isOver_; })) return;
          hasEnded_ = true;
          server.goOn();
        }) {}
  ~Patience() {
    if (thread_.joinable()) isKept();
  }
  Patience(const Patience&) = delete;
  Patience& operator=(const Patience&) = delete;

  // Whether the call came back in time. Asked once, behind it.
  bool isKept() {
    {
      const std::lock_guard hold(lock_);
      isOver_ = true;
    }
    changed_.notify_all();
    thread_.join();
    return !hasEnded_;
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  bool isOver_ = false, hasEnded_ = false;
  std::thread thread_;
};
