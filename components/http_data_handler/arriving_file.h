// A file without a name that takes what arrives. It goes with its last user.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "host/errors.h"
#include "host/mutex.h"

class ArrivingFile {
 public:
  ArrivingFile();
  ArrivingFile(const ArrivingFile&) = delete;
  ArrivingFile& operator=(const ArrivingFile&) = delete;

  // --- For the thread that writes. The file is made with the first bytes, in a folder that has room.

  void expect(std::int64_t size) { expected_ = size; }
  // Leaves a tenth of the room that was free at first to others: dskFulErr.
  [[nodiscard]] OSErr write(std::int64_t offset, const char* bytes, std::int64_t count);
  // All is there. From now on it takes no open file, of which a program can have few.
  void finish(std::int64_t size);

  // --- For everybody

  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, std::int64_t count) const;
  // Whether so many more bytes could be taken now.
  bool hasRoomFor(std::int64_t count) const;
  // See dataHandlerSource in kinemo/own_plug_ins/data_sources.h.
  std::int32_t number() const { return number_; }

  // Whether the address has had something else since.
  mutable std::atomic<bool> isReplaced = false;

 private:
  struct Place;
  std::shared_ptr<const Place> place() const;
  void setPlace(std::shared_ptr<const Place> place);
  [[nodiscard]] OSErr findRoom(std::int64_t size);

  const std::int32_t number_;
  std::int64_t expected_ = 0;
  std::atomic<std::int64_t> taken_ = 0;
  bool staysInMemory_ = false;  // since there is no room elsewhere

  mutable Mutex lock_;
  std::shared_ptr<const Place> place_ GUARDED_BY(lock_);  // where the bytes lie now
};
