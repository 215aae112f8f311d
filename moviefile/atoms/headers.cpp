/*
 * Converts the headers of movies, tracks and media between the records in memory and the
 * big-endian form in a file. For each kind one function lists the matching fields, and the functor
 * passed to it decides the direction: Store fills the header, Load fills the record. So a field
 * added to a list is both written and read. What can't be copied one to one is set after the list
 * has run, and these later steps overwrite or correct what it left.
 */
#include "moviefile/atoms/headers.h"

#include <algorithm>
#include <array>
#include <bit>

#include "movie/records.h"

namespace {

using Cells = std::array<std::int32_t, 9>;

// The record is seen as nine 32-bit numbers in the order they have in memory, which is also the
// stored order. bit_cast compiles only while both have the same size.
StoredMatrix stored(const MatrixRecord& matrix) {
  StoredMatrix result;
  Big<std::int32_t>* cell = result.cells;
  for (const std::int32_t value : std::bit_cast<Cells>(matrix)) *cell++ = value;
  return result;
}

MatrixRecord matrixOf(const StoredMatrix& matrix) {
  Cells cells;
  for (std::size_t i = 0; i < cells.size(); ++i) cells[i] = matrix.cells[i];
  return std::bit_cast<MatrixRecord>(cells);
}

// The record's field becomes the stored one.
struct Store {
  template <typename T>
  void operator()(Big<T>& to, const auto& from) const {
    // The cast narrows without a check where the stored field is smaller than the record's.
    to = static_cast<T>(from);
  }
  void operator()(StoredMatrix& to, const MatrixRecord& from) const { to = stored(from); }
};
// And the other way round.
struct Load {
  // A matrix fits this overload too, but the one below is no template and so wins for it.
  void operator()(const auto& from, auto& to) const { to = from; }
  void operator()(const StoredMatrix& from, MatrixRecord& to) const { to = matrixOf(from); }
};

// Each field of a header beside that of the record. What differs between the two is below.
void pairFields(auto& header, auto& record, auto pair) {
  pair(header.versionFlags, record.versionFlags);
  pair(header.creationTime, record.creationTime);
  pair(header.modificationTime, record.modificationTime);
}
void pairMovie(auto& header, auto& movie, auto pair) {
  pairFields(header, movie, pair);
  pair(header.timeScale, movie.timeScale);
  pair(header.duration, movie.duration);
  pair(header.preferredRate, movie.preferredRate);
  pair(header.preferredVolume, movie.preferredVolume);
  pair(header.matrix, movie.matrix);
  pair(header.previewTime, movie.previewTime);
  pair(header.previewDuration, movie.previewDuration);
  pair(header.posterTime, movie.posterTime);
  pair(header.selectionTime, movie.selectionTime);
  pair(header.selectionDuration, movie.selectionDuration);
  pair(header.currentTime, movie.currentTime);
  pair(header.nextTrackID, movie.nextTrackID);
}
void pairTrack(auto& header, auto& track, auto pair) {
  pairFields(header, track, pair);
  pair(header.trackID, track.trackID);
  pair(header.duration, track.duration);
  pair(header.layer, track.layer);
  pair(header.alternateGroup, track.alternateGroup);
  pair(header.volume, track.volume);
  pair(header.matrix, track.matrix);
  pair(header.width, track.apertures.classicWidth);
  pair(header.height, track.apertures.classicHeight);
}
void pairMedia(auto& header, auto& media, auto pair) {
  pairFields(header, media, pair);
  pair(header.timeScale, media.timeScale);
  pair(header.language, media.language);
  pair(header.quality, media.quality);
}

// Whoever works with times divides by it.
void correctScale(TimeScale* scale) {
  // A stored scale of 0 or -1 becomes 600, while 1 stays.
  constexpr TimeScale usual = 600;
  if (*scale <= 0) *scale = usual;
}

}  // namespace

MovieHeader headerOf(const MovieType& movie, const MatrixRecord& matrix) {
  MovieHeader header{};
  pairMovie(header, movie, Store{});
  // Must follow the pairing, which has just stored the movie's own matrix here.
  header.matrix = stored(matrix);
  return header;
}

void setHeader(MovieType& movie, const MovieHeader& header) {
  pairMovie(header, movie, Load{});
  correctScale(&movie.timeScale);
}

TrackHeader headerOf(const TrackType& track) {
  // Starts as zeros, so the reserved bytes are zero. The time scale and offset are not in the list
  // and stay 0 too, which stands for the movie's scale.
  TrackHeader header{};
  pairTrack(header, track, Store{});
  return header;
}

void setHeader(TrackType& track, const TrackHeader& header) {
  pairTrack(header, track, Load{});
  track.timeScale = header.timeScale;
  track.timeOffset = header.timeOffset;
  // The list has put the same size into the classic aperture; the track's current size starts out
  // equal to it.
  track.width = header.width;
  track.height = header.height;
}

MediaHeader headerOf(const MediaType& media) {
  MediaHeader header{};
  pairMedia(header, media, Store{});
  // The field has 32 bits without a sign: 5,000,000,000 is stored as 4,294,967,295, and a negative
  // duration as 0.
  header.duration = static_cast<std::uint32_t>(std::clamp<TimeValue64>(media.duration, 0, UINT32_MAX));
  return header;
}

void setHeader(MediaType& media, const MediaHeader& header) {
  pairMedia(header, media, Load{});
  correctScale(&media.timeScale);
  // The header knows a single length, so the media is taken to start at 0 and to be decoded and
  // shown over the same span, without display offsets.
  media.duration = media.decodeDuration = media.displayEndTime = header.duration;
  media.displayStartTime = media.advanceDecodeTime = 0;
  media.hasDisplayOffsets = false;
}
