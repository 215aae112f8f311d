// Work that several processors share.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <future>
#include <system_error>
#include <thread>
#include <vector>

// Calls `work` for each number below `count`, on this thread and as many others as are of use. What one of them
// throws comes to the caller, when all have ended.
template <typename Work>
void sideBySide(std::size_t count, const Work& work) {
  std::atomic<std::size_t> next = 0;
  const auto takeSome = [&] {
    for (std::size_t i = next++; i < count; i = next++) work(i);
  };
  std::vector<std::future<void>> helpers;
  helpers.reserve(count);
  const std::size_t most = std::min<std::size_t>(count, std::thread::hardware_concurrency());
  try {
    while (helpers.size() + 1 < most) helpers.push_back(std::async(std::launch::async, takeSome));
  } catch (const std::system_error&) {
    // The system has no more threads: those that there are do it.
  }
  takeSome();
  for (auto& each : helpers) each.get();
}
