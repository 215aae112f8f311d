// Memory of records that programs may hold on to after they were disposed of. Its addresses come back late,
// so that a reference to a window that is gone does not name the next one.
#pragma once

#include <algorithm>
#include <cstddef>
#include <new>

template <typename Record>
struct ReusedLate {
  // Not inline: the compiler would compare it with the one below and find two kinds of memory.
  [[gnu::noinline]] static void* operator new(std::size_t size) {
    return ::operator new(std::max(size, sizeof(Gone)));
  }
  static void operator delete(void* record) {
    constexpr int most = 10'000;
    // The oldest first. For the main thread.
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

 private:
  // A record that is gone, within its own memory.
  struct Gone {
    Gone* next;
  };
};
