// A copy of a whole movie: its tracks with what they play, and its settings.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "moviefile/flattening/source_tracks.h"
#include "moviefile/flattening/track_copies.h"

class MovieCopy {
 public:
  // All data goes to the default data reference of the new movie. With a place nothing is written: it is
  // only found out where the data would lie from there on.
  MovieCopy(Movie source, const SourceTracks& tracks, Movie target, std::int64_t* place)
      : source_(source), tracks_(tracks), target_(target), place_(place) {}

  // These follow each other.
  [[nodiscard]] OSErr addTracks(Handle dataRef, OSType dataRefType);
  [[nodiscard]] OSErr copyMedia(const CopySettings& settings);
  [[nodiscard]] OSErr copySettings();

  // In the order of the source tracks.
  std::vector<TrackCopy>& tracks() { return copies_; }

 private:
  // What a track of the source plays.
  struct Contents {
    Track track;
    Media media;
    std::string edits;
    Contents(Track track);
  };

  [[nodiscard]] OSErr copyReferences();
  [[nodiscard]] OSErr nameChaptersFirst(Track chapters);
  // A client who hears of the progress may have changed it. Half of each is no movie.
  [[nodiscard]] static OSErr checkContents(const std::vector<Contents>& before);

  const Movie source_;
  const SourceTracks& tracks_;
  const Movie target_;
  std::int64_t* const place_;
  std::vector<TrackCopy> copies_;
};

// Media data of one's own goes in by references to itself.
[[nodiscard]] OSErr pointToItself(Movie movie);
