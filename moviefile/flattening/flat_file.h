// A file that holds a movie with all its data:
//
//   ftyp   what kind of file it is
//   moov   the movie, when room was kept for it; what it does not need is a free atom
//   wide   room for a long size of the next atom
//   mdat   the samples of all tracks
//   moov   the movie, when no room was kept
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

class FlatFile {
 public:
  // The data reference stays the caller's.
  FlatFile(Handle dataRef, OSType type) : dataRef_(dataRef), dataRefType_(type) {}
  FlatFile(const FlatFile&) = delete;
  FlatFile& operator=(const FlatFile&) = delete;

  // Makes the file, or goes on behind what it has, and keeps so many bytes for the movie. The atom `ftyp` may
  // be NULL.
  [[nodiscard]] OSErr create(OSType creator, std::uint32_t creationFlags, Handle fileType,
                             std::int64_t reserve);
  // All samples are written. Puts the movie into the file, if it is to be there. movieNeedsMore: its size in
  // `needed`, and nothing was written.
  [[nodiscard]] OSErr finish(Movie movie, bool withMovie, bool compressed, std::int64_t* needed);
  // Takes away what was written; `ftyp` stays unless the file is about to be made again.
  void cutBack(bool isMadeAgain);

  static constexpr OSErr movieNeedsMore = 1;

 private:
  [[nodiscard]] OSErr writeRest(Movie movie, bool withMovie, bool compressed, std::int64_t* needed);
  [[nodiscard]] OSErr writeDataHead(std::int64_t place, std::int64_t size);
  [[nodiscard]] OSErr fillReserve(std::int64_t movieSize, std::int64_t dataSize);

  const Handle dataRef_;
  const OSType dataRefType_;
  OwnedInstance handler_;
  std::int64_t start_ = 0;    // what was there before
  std::int64_t base_ = 0;     // behind the atom `ftyp`
  std::int64_t reserve_ = 0;  // for the movie
  bool isMade_ = false;
};
