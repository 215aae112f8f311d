// Which records of a kind are alive. Clients keep references to them for longer than they should: look there
// before reading anything behind one.
//
//   constinit LiveSet<SharedLog> logs;
//   const Kept<SharedLog> log = logs.find(reference);
//   if (!log) return paramErr;
#pragma once

#include <unordered_set>

#include "foundation/spread.h"
#include "host/errors.h"
#include "host/kept.h"
#include "host/mutex.h"

// Safe to use from all threads. It has no destructor, because others use it while the process ends. A record
// may be removed just after it was freed: a new one that has its address by then stays.
template <typename Record>
class LiveSet {
 public:
  constexpr LiveSet() = default;
  LiveSet(const LiveSet&) = delete;
  LiveSet& operator=(const LiveSet&) = delete;

  // False: memory is short.
  bool add(Record* record) {
    Part& part = parts_.of(record);
    const Lock lock(part.mutex);
    return withoutExceptions([&] {
      part.mutex.isHeld();
      if (!part.records) part.records = new std::unordered_multiset<const Record*>;
      part.records->insert(record);
      return true;
    });
  }
  // False: it was not there. Of several threads that dispose of a record, one is told true.
  bool remove(const Record* record) {
    Part& part = parts_.of(record);
    const Lock lock(part.mutex);
    if (!part.records) return false;
    const auto found = part.records->find(record);
    if (found == part.records->end()) return false;
    part.records->erase(found);
    return true;
  }
  bool has(const Record* record) const {
    Part& part = parts_.of(record);
    const Lock lock(part.mutex);
    return part.records && part.records->contains(record);
  }
  // Holds the record, so that it stays when another thread disposes of it. Nothing for one that is gone.
  Kept<Record> find(Record* record) const {
    Part& part = parts_.of(record);
    const Lock lock(part.mutex);
    return Kept<Record>(part.records && part.records->contains(record) ? record : nullptr);
  }

 private:
  struct Part {
    Mutex mutex;
    std::unordered_multiset<const Record*>* records GUARDED_BY(mutex) = nullptr;
  };

  mutable Spread<Part, 16> parts_;
};
