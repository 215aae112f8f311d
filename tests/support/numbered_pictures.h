// Pictures that are known by their pixels.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"

// Adds a track of square pictures, whose data lies in memory. Each byte of the first one is `step`, of the second one
// twice that, and so on.
inline void addNumberedPictures(Movie movie, std::int16_t side, TimeValue duration, int count, int step) {
  OwnedHandle reference, description;
  const Handle data = NewHandle(0);
  PtrToHand(&data, reference.out(), sizeof data);
  const Track track = NewMovieTrack(movie, side << 16, side << 16, 0);
  const Media media = NewTrackMedia(track, 'vide', 600, reference, 'hndl');
  ImageDescription image{};
  image.size = sizeof image;
  image.codec = 'raw ';
  image.width = image.height = side;
  image.depth = 32;
  PtrToHand(&image, description.out(), sizeof image);
  BeginMediaEdits(media);
  for (int i = 1; i <= count; ++i) {
    const std::string pixels(std::size_t{4} * side * side, static_cast<char>(i * step));
    EXPECT_EQ(AddMediaSample2(media, pixels.data(), static_cast<Size>(pixels.size()), duration, 0,
                              reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr),
              noErr);
  }
  EndMediaEdits(media);
  InsertMediaIntoTrack(track, 0, 0, count * duration, 0x10000);
}
