// A copy of a whole movie: its tracks with what they play, and its settings.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "moviefile/flattening/track_copies.h"

// A movie that goes again unless it is kept.
class OwnMovie {
 public:
  OwnMovie() = default;
  ~OwnMovie();
  OwnMovie(const OwnMovie&) = delete;
  OwnMovie& operator=(const OwnMovie&) = delete;
  bool make();
  operator Movie() const { return movie_; }
  Movie movie() const { return movie_; }
  Movie keep() { return std::exchange(movie_, nullptr); }
  void take(Movie movie) { movie_ = movie; }

 private:
  Movie movie_ = nullptr;
};

class MovieCopy {
 public:
  // All data goes to the default data reference of the new movie. With a place nothing is written: it is
  // only found out where the data would lie from there on.
  MovieCopy(Movie source, Movie target, std::int64_t* place)
      : source_(source), target_(target), place_(place) {}

  // These follow each other.
  [[nodiscard]] OSErr addTracks(Handle dataRef, OSType dataRefType, bool onlyEnabled);
  [[nodiscard]] OSErr copyMedia(const CopySettings& settings);
  [[nodiscard]] OSErr copySettings();

  // In the order of the source.
  std::vector<TrackCopy>& tracks() { return copies_; }

 private:
  // What a track of the source plays.
  struct Contents {
    Media media;
    std::string edits;
    explicit Contents(Track track);
  };

  [[nodiscard]] OSErr copyReferences();
  // A client who hears of the progress may have changed it. Half of each is no movie.
  [[nodiscard]] OSErr checkContents(const std::vector<Contents>& before) const;

  const Movie source_, target_;
  std::int64_t* const place_;
  std::vector<TrackCopy> copies_;
};

// Media data of one's own goes in by references to itself.
[[nodiscard]] OSErr pointToItself(Movie movie);
