// The files that media read: which they are, and that they stay the same whatever becomes of their names.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/types.h"

// The fork (kinemo/files.h) of a file that a media reads; 0 when it reads none, or cannot find it.
std::int16_t dataForkOf(ComponentInstance media, std::int16_t index);
// Lets the media read from that fork. Its data reference stays as it is.
OSErr readFromFork(ComponentInstance media, std::int16_t index, std::int16_t fork);

// The files of a movie that was stored by their names. They stay open for those who read what was stored, so
// that these find what was there at that time.
class HeldFiles {
 public:
  explicit HeldFiles(Movie movie);
  ~HeldFiles();
  HeldFiles(const HeldFiles&) = delete;
  HeldFiles& operator=(const HeldFiles&) = delete;

  // Lets a media of the movie that is being read have its file. False when there is none for it.
  bool giveTo(Media media, std::int16_t index) const;

 private:
  struct File {
    std::int32_t trackID;
    std::int16_t index, fork;
    OwnedHandle dataRef;
    OSType type;
  };
  std::vector<File> files_;
};
