// The headers of movies, tracks and media as they are stored: the atoms 'mvhd', 'tkhd' and 'mdhd' without
// their heads. Dates are seconds since 1904 in universal time.
#pragma once

#include "kinemo/types.h"

struct StoredMatrix {
  Big<std::int32_t> cells[9];
};

struct MovieHeader {
  Big<std::uint32_t> versionFlags, creationTime, modificationTime;
  Big<TimeScale> timeScale;
  Big<TimeValue> duration;
  Big<Fixed> preferredRate;
  Big<std::int16_t> preferredVolume;
  std::uint8_t reserved[10];
  StoredMatrix matrix;
  Big<TimeValue> previewTime, previewDuration, posterTime, selectionTime, selectionDuration, currentTime;
  Big<std::int32_t> nextTrackID;
};
static_assert(sizeof(MovieHeader) == 100);

struct TrackHeader {
  Big<std::uint32_t> versionFlags, creationTime, modificationTime;
  Big<std::int32_t> trackID;
  Big<TimeScale> timeScale;  // of the edits; 0: the movie's
  Big<TimeValue> duration;
  Big<TimeValue> timeOffset;  // only with a time scale
  std::uint8_t reserved1[4];
  Big<std::int16_t> layer, alternateGroup, volume;
  std::uint8_t reserved2[2];
  StoredMatrix matrix;
  Big<Fixed> width, height;  // in the classic aperture mode
};
static_assert(sizeof(TrackHeader) == 84);

struct MediaHeader {
  Big<std::uint32_t> versionFlags;
  Big<std::int32_t> creationTime, modificationTime;
  Big<TimeScale> timeScale;
  Big<std::uint32_t> duration;
  Big<std::int16_t> language, quality;
};
static_assert(sizeof(MediaHeader) == 24);

// From the record to what is stored, and back. The matrix that a movie has can be that of the place where it
// is seen, so the one to store is told.
MovieHeader headerOf(const MovieType& movie, const MatrixRecord& matrix);
TrackHeader headerOf(const TrackType& track);
MediaHeader headerOf(const MediaType& media);
void setHeader(MovieType& movie, const MovieHeader& header);
void setHeader(TrackType& track, const TrackHeader& header);
void setHeader(MediaType& media, const MediaHeader& header);
