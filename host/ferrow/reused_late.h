// Memory of records that programs may hold on to after they were disposed of. Its addresses come back late,
// so that a reference to a window that is gone does not name the next one.
#pragma once

#include <cstddef>
#include <new>

template <typename Record>
struct ReusedLate {
  // Not inline: the compiler would compare it with the one below and find two kinds of memory.
  [[gnu::noinline]] static void* operator new(std::size_t size) { return ::operator new(size); }
  static void operator delete(void* record) {
    constexpr int most = 10'000;
    // The oldest first, each within its own memory. For the main thread.
    struct Gone {
      Gone* next;
    };
    static Gone *oldest, *newest;
    static int count;
    Gone* const gone = new (record) Gone{nullptr};
    (oldest ? newest->next : oldest) = gone;
    newest = gone;
    if (++count <= most) return;
    --count;
    Gone* const last = oldest;
    oldest = last->next;
    ::operator delete(last);
  }
};
