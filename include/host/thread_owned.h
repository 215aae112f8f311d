// What each thread has of its own. Per-thread objects with destructors go in an order that nobody plans,
// while others still use them: so they are plain data here, and what is needed again is made again. None of
// this asks for memory.
#pragma once

#include <new>
#include <utility>

// What a thread does when it ends. Lies in the thread's own data.
struct ThreadEndCall {
  void (*procedure)(void* data);
  void* data = nullptr;
  ThreadEndCall* next = nullptr;
};

// Makes the call when the calling thread ends; what was asked for last comes first. It can be asked for again
// once it was made. False: the end is past already.
bool AtThreadEnd(ThreadEndCall& call);

//   constinit thread_local ThreadOwned<SpanList> scratch;
//   scratch.get().clear();
template <typename T>
class ThreadOwned {
 public:
  constexpr ThreadOwned() = default;
  ThreadOwned(const ThreadOwned&) = delete;
  ThreadOwned& operator=(const ThreadOwned&) = delete;

  // Made by the first question.
  T& get() {
    return get([] { return T(); });
  }
  template <typename Make>
  T& get(Make create) {
    if (!isThere_) [[unlikely]] {
      new (place_) T(create());
      isThere_ = true;
      atEnd_.data = this;
      AtThreadEnd(atEnd_);
    }
    return object();
  }

 private:
  T& object() { return *std::launder(reinterpret_cast<T*>(place_)); }

  static void end(void* data) {
    auto& own = *static_cast<ThreadOwned*>(data);
    // Who asks while the object goes gets a new one.
    const T last = std::move(own.object());
    own.object().~T();
    own.isThere_ = false;
  }

  alignas(T) unsigned char place_[sizeof(T)]{};
  bool isThere_ = false;
  ThreadEndCall atEnd_{end};
};
