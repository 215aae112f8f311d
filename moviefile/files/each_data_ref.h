/*
 * Walks through the tracks in order and asks each media's handler how many data references it has.
 */
#pragma once

#include "host/counting.h"
#include "kinemo/calls/media_handler.h"
#include "movie/movie.h"
#include "movie/records.h"

// Shows all data references of a movie: `see(media, index)`.
template <typename See>
void forEachDataRef(Movie movie, See see) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    // Stays 0 for a track without media, which is then passed over.
    std::int16_t count = 0;
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (const std::int16_t index : upTo(count)) see(media, index);
  }
}
