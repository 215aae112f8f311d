// Media data in memory is gone when the program ends. A movie that is saved takes a copy into its file.
#pragma once

#include <vector>

#include "host/files.h"
#include "kinemo/types.h"

// As long as it lives, the movie is stored as if that data lay in the file. In memory nothing changes.
class MediaCopies {
 public:
  MediaCopies() = default;
  ~MediaCopies();
  MediaCopies(const MediaCopies&) = delete;
  MediaCopies& operator=(const MediaCopies&) = delete;

  // Puts the data behind what the file has.
  OSErr putInto(const FSRef& file, Movie movie);

 private:
  struct Copy {
    Media media;
    std::int16_t index;
  };
  OSErr copy(Media media, std::int16_t index, std::int16_t fork);
  std::vector<Copy> copies_;
};
