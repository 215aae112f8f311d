// Bytes that are to go into a handle. Clients also take them from that very handle, which moves when it grows: such
// bytes are copied before.
#pragma once

#include <functional>
#include <string>

#include "host/memory.h"

class GivenBytes {
 public:
  GivenBytes(Handle target, const void* bytes, Size size) : bytes_(static_cast<const char*>(bytes)) {
    const char* const start = target ? *target : nullptr;
    const std::less<const char*> before;
    if (size <= 0 || !start || before(bytes_, start) || !before(bytes_, start + QRMemGetHandleSize(target)))
      return;
    copy_.assign(bytes_, static_cast<std::size_t>(size));
    bytes_ = copy_.data();
  }
  GivenBytes(const GivenBytes&) = delete;
  GivenBytes& operator=(const GivenBytes&) = delete;

  const char* get() const { return bytes_; }

 private:
  const char* bytes_;
  std::string copy_;
};
