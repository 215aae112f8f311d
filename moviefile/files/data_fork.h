#pragma once

#include <utility>

#include "foundation/aliases.h"
#include "host/memory.h"
#include "moviefile/files/open_files.h"
#include "moviefile/movie_files.h"

// The data fork of an open file, whichever of its forks is open.
class DataFork {
 public:
  explicit DataFork(std::int16_t reference, std::uint32_t permission = openForReadingAndWriting)
      : reference_(reference) {
    if (IsDataFile_priv(reference)) return;
    OwnedHandle alias;
    error = PiltAliasFromOpenFile_priv(reference, alias.out());
    if (error == noErr) error = DKOpen_priv(alias, permission, &opened_, nullptr);
    reference_ = opened_;
  }
  ~DataFork() { close(); }
  DataFork(const DataFork&) = delete;
  DataFork& operator=(const DataFork&) = delete;

  std::int16_t reference() const { return reference_; }
  // Closing writes what waits, so it can fail.
  OSErr close() { return DKClose_priv(std::exchange(opened_, std::int16_t{0})); }
  OSErr error = noErr;

 private:
  std::int16_t reference_, opened_ = 0;
};
