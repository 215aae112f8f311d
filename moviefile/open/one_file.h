// A movie is opened in several steps, and another program can put a new file in the place of its own meanwhile.
#pragma once

#include "host/files.h"
#include "kinemo/opening.h"
#include "movie/movie.h"

// Holds a file, and knows whether its name still leads to it.
class FileWatch {
 public:
  FileWatch() = default;
  ~FileWatch() {
    if (fork_) FSCloseFork(fork_);
  }
  FileWatch(const FileWatch&) = delete;
  FileWatch& operator=(const FileWatch&) = delete;

  void begin(const FSRef& file) {
    file_ = file;
    if (FSOpenFork(&file, openForReading, &fork_) != noErr) fork_ = 0;
  }
  bool isReplaced() const { return fork_ && !IsOpenFileAt(fork_, &file_); }

 private:
  FSRef file_{};
  std::int16_t fork_ = 0;
};

// Opens again when the file was replaced: what was read of both would play one by the tables of the other.
template <typename Open>
[[nodiscard]] OSErr openFromOneFile(Movie* movie, std::uint32_t flags, Open open) {
  constexpr int most = 20;
  for (int tries = 1;; ++tries) {
    bool isReplaced = false;
    const OSErr error = open(&isReplaced);
    const bool isKept = flags & newMovieInPlaceOfThis && error != fnfErr;
    if (!isReplaced || isKept) return error;
    if (error == noErr) {
      DisposeMovie_priv(*movie);
      *movie = nullptr;
    }
    if (tries == most) return fnfErr;
  }
}
