// A file beside another one, for what is to take that one's place. Where the user may not write beside it, it
// lies in the folder of his caches.
#pragma once

#include "host/files.h"

class TemporaryFile {
 public:
  TemporaryFile() = default;
  // Closes it and deletes it, unless it was kept.
  ~TemporaryFile();
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  [[nodiscard]] OSErr make(std::int16_t openFile);
  [[nodiscard]] OSErr write(std::int64_t offset, const void* bytes, std::int64_t size) const;
  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, std::int64_t size) const;

  // Puts the file's bytes into the place of those of an open file. They are on the disk before, and so is the
  // room that they need. When the copy fails all the same, this file stays: it is the only whole one.
  [[nodiscard]] OSErr replaceContents(std::int16_t openFile);

 private:
  [[nodiscard]] OSErr create(const FSSpec& other);

  std::int16_t reference_ = 0;
  FSSpec file_{};
  bool isMade_ = false, isKept_ = false;
};
