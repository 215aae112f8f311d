// Memory of records that programs may hold on to after they were disposed of. Its addresses come back late,
// so that a reference to a window that is gone does not name the next one.
#pragma once

#include <cstddef>
#include <deque>
#include <new>

template <typename Record>
struct ReusedLate {
  // Not inline: the compiler would compare it with the one below and find two kinds of memory.
  [[gnu::noinline]] static void* operator new(std::size_t size) { return ::operator new(size); }
  static void operator delete(void* record) {
    constexpr std::size_t most = 10'000;
    static auto* gone = new std::deque<void*>;  // the oldest first; for the main thread
    gone->push_back(record);
    if (gone->size() <= most) return;
    ::operator delete(gone->front());
    gone->pop_front();
  }
};
