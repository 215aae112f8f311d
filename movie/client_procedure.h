// A procedure that the program has set for a movie or a track, with what it is called with.
#pragma once

#include <atomic>

#include "foundation/workplace.h"
#include "host/word.h"

// Threads that share their movies may serve one while another one sets its procedures. So nobody reads the fields one by
// one, or a new procedure could be called with what belongs to the old one. In records it is zero at first.
template <typename Procedure>
struct ClientProcedure {
  Procedure procedure;
  Word refCon;
  std::uint32_t flags;

  bool isSet() const {
    return std::atomic_ref(const_cast<Procedure&>(procedure)).load(std::memory_order_relaxed);
  }
  ClientProcedure get() const {
    if (!isSet()) return {};  // threads with movies of their own do not wait for each other
    const Lock lock(workplaces);
    return *this;
  }
  void set(Procedure newProcedure, Word newRefCon, std::uint32_t newFlags = 0) {
    const Lock lock(workplaces);
    std::atomic_ref(procedure).store(newProcedure, std::memory_order_relaxed);
    refCon = newRefCon;
    flags = newFlags;
  }
  void forget() { set(nullptr, {}); }
};
