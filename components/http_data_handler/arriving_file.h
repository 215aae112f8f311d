// A file without a name that takes what arrives. It goes with its last user.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "host/errors.h"

class ArrivingFile {
 public:
  static OSErr make(std::shared_ptr<ArrivingFile>* made);
  ~ArrivingFile();
  ArrivingFile(const ArrivingFile&) = delete;
  ArrivingFile& operator=(const ArrivingFile&) = delete;

  // Leaves a tenth of the room that was free at first to others: dskFulErr.
  OSErr write(std::int64_t offset, const char* bytes, std::int64_t count);
  OSErr read(std::int64_t offset, void* bytes, std::int64_t count) const;
  // How many more bytes it could take now.
  std::int64_t room() const;
  // See dataHandlerSource in kinemo/own_plug_ins/data_sources.h.
  std::int32_t number() const { return number_; }

  // Whether the address has had something else since.
  mutable std::atomic<bool> isReplaced = false;

 private:
  explicit ArrivingFile(int file);
  std::int64_t freeRoom() const;

  const int file_;
  const std::int32_t number_;
  const std::int64_t reserve_;
};
