#pragma once

#include <utility>

#include "foundation/open_forks.h"
#include "host/drop_error.h"
#include "moviefile/files/open_files.h"
#include "moviefile/movie_files.h"

// The data fork of an open file, whichever of its forks is open.
class DataFork {
 public:
  explicit DataFork(std::int16_t reference, std::uint32_t permission = openForReadingAndWriting)
      : reference_(reference) {
    if (IsDataFile_priv(reference)) return;
    FSRef file;
    error = PiltFSRefFromOpenFile_priv(reference, &file);
    if (error == noErr) {
      error = DKOpenUnicodeWithFlags_priv(nullptr, permission, &opened_, nullptr, nullptr, &file, 0, nullptr,
                                          nullptr, 0);
    }
    reference_ = opened_;
  }
  ~DataFork() { dropError("whoever writes closes it himself", close()); }
  DataFork(const DataFork&) = delete;
  DataFork& operator=(const DataFork&) = delete;

  std::int16_t reference() const { return reference_; }
  // Closing writes what waits, so it can fail.
  [[nodiscard]] OSErr close() { return DKClose_priv(std::exchange(opened_, std::int16_t{0})); }
  OSErr error = noErr;

 private:
  std::int16_t reference_, opened_ = 0;
};
