#include "editing/turned_films.h"

#include <algorithm>

#include "editing/conversion/exporters.h"
#include "host/fixed.h"
#include "kinemo/matrices.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

std::vector<Track> picturesOf(Movie movie) {
  std::vector<Track> all;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if ((*track)->width > 0 && (*track)->height > 0) all.push_back(track);
  }
  return all;
}

// Where a film's pictures begin: at the origin, unless the first one was turned about it and not moved back.
// Subtitles may come before the film that they lie on.
FixedPoint cornerOf(const std::vector<Track>& pictures) {
  if (pictures.empty()) return {};
  const auto video = std::find_if(pictures.begin(), pictures.end(),
                                  [](Track track) { return mediaTypeOf(track) == 'vide'; });
  const TrackType& first = **(video == pictures.end() ? pictures.front() : *video);
  FixedRect place{0, 0, first.width, first.height};
  TransformFixedRect(&first.matrix, &place, nullptr);
  constexpr Fixed rounded = fixedOne / 2;  // turning by an angle is not exact
  const bool isBeside = place.right < rounded || place.bottom < rounded;
  return isBeside && first.matrix.tx == 0 && first.matrix.ty == 0 ? FixedPoint{place.left, place.top}
                                                                  : FixedPoint{};
}

// Damaged films can have any numbers.
Fixed difference(Fixed a, Fixed b) {
  return static_cast<Fixed>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
}

void move(const std::vector<Track>& tracks, FixedPoint from, FixedPoint to) {
  for (const Track track : tracks) {
    if (!isTrack(track)) continue;
    MatrixRecord& matrix = (*track)->matrix;
    matrix.tx = difference(matrix.tx, difference(from.x, to.x));
    matrix.ty = difference(matrix.ty, difference(from.y, to.y));
  }
}

}  // namespace

PicturesInPlace::PicturesInPlace(Movie from, Movie to) {
  const std::vector<Track> there = picturesOf(to);
  if (from == to || there.empty()) return;
  moved_ = picturesOf(from);
  corner_ = cornerOf(moved_);
  goal_ = cornerOf(there);
  move(moved_, corner_, goal_);
}
PicturesInPlace::~PicturesInPlace() { move(moved_, goal_, corner_); }
