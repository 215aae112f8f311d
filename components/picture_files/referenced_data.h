// The data behind a data reference.
#pragma once

#include "host/components.h"
#include "host/memory.h"

// Where the data is: a reference of its own, which may be to a handle.
struct DataPlace {
  OwnedHandle reference;
  OSType type = 0;
};
[[nodiscard]] OSErr copyPlace(Handle reference, OSType type, DataPlace* place);
[[nodiscard]] OSErr placeOfHandle(Handle data, DataPlace* place);

class DataReader {
 public:
  [[nodiscard]] OSErr open(const DataPlace& place);
  std::int64_t size() const { return size_; }
  // All of the bytes, or an error.
  [[nodiscard]] OSErr read(std::int64_t from, void* to, std::int64_t count);

 private:
  OwnedInstance handler_;
  std::int64_t size_ = 0;
};

// Makes a file with these bytes, `zeros` bytes of 0 before them.
[[nodiscard]] OSErr writeAll(const DataPlace& place, OSType fileType, std::int64_t zeros, Handle bytes);
