// The bytes behind a data reference. What lies in memory is not copied, but locked.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "host/memory.h"

class ReferencedBytes {
 public:
  [[nodiscard]] OSErr open(Handle reference, OSType type);
  std::string_view all() const { return all_; }

 private:
  [[nodiscard]] OSErr openMemory(Handle reference);
  [[nodiscard]] OSErr read(Handle reference, OSType type);

  std::optional<HandleLock> lock_;
  std::string read_;
  std::string_view all_;
};
