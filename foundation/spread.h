// What many threads use at once, each mostly for records of its own.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr std::size_t cacheLineSize = 64;  // who writes into one waits for all others who do

// Several locks in the place of a single one, for which each thread would wait for all others:
//
//   constinit Spread<Mutex, 256> locks;
//   const Lock lock(locks.of(record));
template <typename Kind, std::size_t count>
class Spread {
 public:
  // The one for what lies at an address. The heaps of threads lie far apart, and alike: so the upper digits count as
  // well. A page shares one, since what lies there was mostly made by one thread.
  Kind& of(const void* address) {
    static_assert(count <= 256);
    constexpr std::size_t pageSize = 4096;
    constexpr std::uint32_t factor = 0x9E3779B1;
    const auto page = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(address) / pageSize);
    return places_[(page * factor >> 24) % count].kind;
  }

 private:
  struct alignas(cacheLineSize) Place {
    Kind kind{};
  };
  Place places_[count]{};
};
