#pragma once

#include "kinemo/calls/media_handler.h"
#include "movie/movie.h"
#include "movie/records.h"

// Shows all data references of a movie: `see(media, index)`.
template <typename See>
void forEachDataRef(Movie movie, See see) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Media media = (*(*movie)->tracks[i])->media;
    std::int16_t count = 0;
    if (media) MediaGetDataRefBlobCount((*media)->handler, &count);
    for (std::int16_t index = 1; index <= count; ++index) see(media, index);
  }
}
