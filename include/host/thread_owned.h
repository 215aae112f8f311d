// What each thread has of its own. Per-thread objects with destructors go in an order that nobody plans,
// while others still use them: so they are plain data here, and what is needed again is made again.
#pragma once

#include <utility>

// Calls the procedure when the calling thread ends; what was asked for last comes first. False: that is past
// already, or memory is short.
bool AtThreadEnd(void (*procedure)(void* data), void* data);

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
    if (!object_) [[unlikely]]
      make([] { return new T; });
    return *object_;
  }
  template <typename Make>
  T& get(Make create) {
    if (!object_) [[unlikely]]
      make([&] { return new T(create()); });
    return *object_;
  }

 private:
  template <typename Make>
  void make(Make create) {
    object_ = create();
    AtThreadEnd([](void* place) { delete std::exchange(*static_cast<T**>(place), nullptr); }, &object_);
  }

  T* object_ = nullptr;
};
