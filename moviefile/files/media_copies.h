// Where the data of a movie lies when it is saved: who opens it later finds files by their names. What nobody
// could find again, because it is in memory or its file was deleted or replaced, is copied into the movie's
// own file.
#pragma once

#include <functional>
#include <vector>

#include "host/file_identity.h"
#include "host/files.h"
#include "kinemo/own_plug_ins/media_copies.h"
#include "kinemo/types.h"

// Returns when the disk has the data of all media, such as clips from a film that is still being recorded:
// the saved movie is nothing without them.
[[nodiscard]] OSErr flushMediaData(Movie movie);

// As long as it lives, the movie can be stored with names that lead elsewhere. Who reads that must take such
// data from the movie itself; all other names lead to the very files that the movie has.
class AnyNames {
 public:
  explicit AnyNames(Movie movie);
  ~AnyNames();
  AnyNames(const AnyNames&) = delete;
  AnyNames& operator=(const AnyNames&) = delete;

 private:
  const Movie movie_;
};

// As long as it lives, the movie is stored as if that data lay in the file. The open movie goes on with the
// data that it has.
class MediaCopies {
 public:
  MediaCopies() = default;
  ~MediaCopies();
  MediaCopies(const MediaCopies&) = delete;
  MediaCopies& operator=(const MediaCopies&) = delete;

  // Puts what the samples use behind what the file has, unless it is there from an earlier save, and lets the
  // movie be stored then: anew for whatever was replaced meanwhile.
  [[nodiscard]] OSErr putInto(const FSRef& file, Movie movie, const std::function<OSErr()>& store);

 private:
  struct Place {
    Media media;
    std::int16_t index;
    bool operator==(const Place&) const = default;
  };
  std::vector<Place> missing(Movie movie) const;
  [[nodiscard]] OSErr assureCopied(const std::vector<Place>& places, const FSRef& file);
  [[nodiscard]] OSErr assureCopied(const Place& place, std::int16_t fork);

  std::uint64_t file_ = 0;
  std::vector<Place> places_;
};
