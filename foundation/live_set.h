// Which records of a kind are alive. Clients keep references to them for longer than they should: look there
// before reading anything behind one.
//
//   constinit LiveSet<SharedLog> logs;
//   const Kept<SharedLog> log = logs.find(reference);
//   if (!log) return paramErr;
#pragma once

#include <unordered_set>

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
    const Lock lock(mutex_);
    return withoutExceptions([&] {
      mutex_.isHeld();
      if (!records_) records_ = new std::unordered_multiset<const Record*>;
      records_->insert(record);
      return true;
    });
  }
  // False: it was not there. Of several threads that dispose of a record, one is told true.
  bool remove(const Record* record) {
    const Lock lock(mutex_);
    if (!records_) return false;
    const auto found = records_->find(record);
    if (found == records_->end()) return false;
    records_->erase(found);
    return true;
  }
  bool has(const Record* record) const {
    const Lock lock(mutex_);
    return records_ && records_->contains(record);
  }
  // Holds the record, so that it stays when another thread disposes of it. Nothing for one that is gone.
  Kept<Record> find(Record* record) const {
    const Lock lock(mutex_);
    return Kept<Record>(records_ && records_->contains(record) ? record : nullptr);
  }

 private:
  mutable Mutex mutex_;
  std::unordered_multiset<const Record*>* records_ GUARDED_BY(mutex_) = nullptr;
};
