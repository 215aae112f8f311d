#include "moviefile/atoms/headers.h"

#include <algorithm>
#include <array>
#include <bit>

#include "movie/records.h"

namespace {

using Cells = std::array<std::int32_t, 9>;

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

// Whoever works with times divides by it.
TimeScale soundScale(TimeScale stored) {
  constexpr TimeScale usual = 600;
  return stored > 0 ? stored : usual;
}

}  // namespace

MovieHeader headerOf(const MovieType& movie, const MatrixRecord& matrix) {
  return {
      .versionFlags = movie.versionFlags,
      .creationTime = movie.creationTime,
      .modificationTime = movie.modificationTime,
      .timeScale = movie.timeScale,
      .duration = movie.duration,
      .preferredRate = movie.preferredRate,
      .preferredVolume = movie.preferredVolume,
      .reserved = {},
      .matrix = stored(matrix),
      .previewTime = movie.previewTime,
      .previewDuration = movie.previewDuration,
      .posterTime = movie.posterTime,
      .selectionTime = movie.selectionTime,
      .selectionDuration = movie.selectionDuration,
      .currentTime = movie.currentTime,
      .nextTrackID = movie.nextTrackID,
  };
}

void setHeader(MovieType& movie, const MovieHeader& header) {
  movie.versionFlags = header.versionFlags;
  movie.creationTime = header.creationTime;
  movie.modificationTime = header.modificationTime;
  movie.timeScale = soundScale(header.timeScale);
  movie.duration = header.duration;
  movie.preferredRate = header.preferredRate;
  movie.preferredVolume = header.preferredVolume;
  movie.matrix = matrixOf(header.matrix);
  movie.previewTime = header.previewTime;
  movie.previewDuration = header.previewDuration;
  movie.posterTime = header.posterTime;
  movie.selectionTime = header.selectionTime;
  movie.selectionDuration = header.selectionDuration;
  movie.currentTime = header.currentTime;
  movie.nextTrackID = header.nextTrackID;
}

TrackHeader headerOf(const TrackType& track) {
  return {
      .versionFlags = track.versionFlags | (track.stateFlags & trackWasSwitchedOff ? trackEnabled : 0),
      .creationTime = track.creationTime,
      .modificationTime = track.modificationTime,
      .trackID = track.trackID,
      .timeScale = 0,
      .duration = track.duration,
      .timeOffset = 0,
      .reserved1 = {},
      .layer = track.layer,
      .alternateGroup = track.alternateGroup,
      .volume = track.volume,
      .reserved2 = {},
      .matrix = stored(track.matrix),
      .width = track.apertures.classicWidth,
      .height = track.apertures.classicHeight,
  };
}

void setHeader(TrackType& track, const TrackHeader& header) {
  track.versionFlags = header.versionFlags;
  track.creationTime = header.creationTime;
  track.modificationTime = header.modificationTime;
  track.trackID = header.trackID;
  track.timeScale = header.timeScale;
  track.duration = header.duration;
  track.timeOffset = header.timeOffset;
  track.layer = header.layer;
  track.alternateGroup = header.alternateGroup;
  track.volume = header.volume;
  track.matrix = matrixOf(header.matrix);
  track.width = track.apertures.classicWidth = header.width;
  track.height = track.apertures.classicHeight = header.height;
}

MediaHeader headerOf(const MediaType& media) {
  return {
      .versionFlags = media.versionFlags,
      .creationTime = static_cast<std::int32_t>(media.creationTime),
      .modificationTime = static_cast<std::int32_t>(media.modificationTime),
      .timeScale = media.timeScale,
      .duration = static_cast<std::uint32_t>(std::clamp<TimeValue64>(media.duration, 0, UINT32_MAX)),
      .language = media.language,
      .quality = media.quality,
  };
}

void setHeader(MediaType& media, const MediaHeader& header) {
  media.versionFlags = header.versionFlags;
  media.creationTime = header.creationTime;
  media.modificationTime = header.modificationTime;
  media.timeScale = soundScale(header.timeScale);
  media.duration = media.decodeDuration = media.displayEndTime = header.duration;
  media.displayStartTime = media.advanceDecodeTime = 0;
  media.hasDisplayOffsets = false;
  media.language = header.language;
  media.quality = header.quality;
}
