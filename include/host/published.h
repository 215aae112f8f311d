// What one thread reads without ever waiting, while others replace it.
#pragma once

#include <atomic>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "host/errors.h"
#include "host/mutex.h"

template <typename T>
class Published {
 public:
  Published() = default;
  explicit Published(std::unique_ptr<const T> value) : value_(value.release()) {}
  Published(const Published&) = delete;
  Published& operator=(const Published&) = delete;
  ~Published() { delete value_.load(); }

  // What the reading thread sees, as long as this lives; may be NULL. One at a time.
  class Reading {
   public:
    explicit Reading(Published& owner) : owner_(owner) {
      owner.reader_ = std::this_thread::get_id();
      do {
        value_ = owner.value_;
        owner.read_ = value_;
      } while (owner.value_ != value_);
    }
    ~Reading() { owner_.read_ = nullptr; }
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;
    const T* operator->() const { return value_; }
    const T& operator*() const { return *value_; }
    explicit operator bool() const { return value_ != nullptr; }

   private:
    Published& owner_;
    const T* value_;
  };

  // When this returns, nobody reads the old value any more. Only the reading thread itself may go on with it.
  void replace(std::unique_ptr<const T> value) {
    const Lock lock(writing_);
    std::unique_ptr<const T> old(value_.exchange(value.release()));
    while (old && read_ == old.get()) {
      if (reader_ == std::this_thread::get_id()) {
        // Rather lost than read when it is gone.
        const bool isKept = withoutExceptions([&] {
          writing_.isHeld();
          retired_.push_back(std::move(old));
          return true;
        });
        if (!isKept) static_cast<void>(old.release());
        return;
      }
      std::this_thread::yield();
    }
    if (!read_) retired_.clear();
  }

 private:
  std::atomic<const T*> value_ = nullptr, read_ = nullptr;
  std::atomic<std::thread::id> reader_;
  Mutex writing_;
  std::vector<std::unique_ptr<const T>> retired_ GUARDED_BY(writing_);
};
