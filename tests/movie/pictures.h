// Movies whose tracks show pictures that a test describes, and what of them can be seen.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "host/components.h"
#include "kinemo/kinemo.h"
#include "tests/movie/edit_lists.h"

// What the media handler of a track answers, and what it was told last.
struct Scene {
  Media media = nullptr;
  std::uint8_t opacity = 1;  // 1 hides what lies behind, 3 leaves it alone all the same
  TimeValue nextChange = -1;
  Rect area{-100, -100, 100, 100};
  std::uint32_t matrixSeed = 0;  // 0: it has no matrix
  MatrixRecord matrix = identityMatrix;
  bool asksBack = false;  // for the movie's box, while it is asked

  // Its turns: gets the flags and the movie time, and answers MediaTaskResult. None: it does nothing.
  std::function<std::uint32_t(std::uint32_t flags, TimeValue time)> task;
  std::string* log = nullptr;  // what else it was told, a word each
  OSErr prerollError = noErr;
  std::uint32_t flagsForMovieInside = 0;

  int questions = 0;  // how often it was asked whether it is opaque
  int places = 0;     // how often it was told where to draw
  CGrafPtr port = nullptr;
  Rect box{};
  OSType apertureMode = 0;
  Rect updated{};  // the bounds of what it was told to draw again
};

// A movie of 100 units that draws on the screen. It registers the media handler for its pictures.
class PictureMovie {
 public:
  PictureMovie();
  ~PictureMovie();
  PictureMovie(const PictureMovie&) = delete;
  PictureMovie& operator=(const PictureMovie&) = delete;
  operator Movie() const { return movie; }

  // A track that plays all the time, at a place in the movie.
  Track add(const Rect& rect, std::uint8_t opacity = 1, std::int16_t layer = 0) const;
  Scene& scene(Track track) const;
  // The top left corner of the display, a letter for each pixel: 'a' for the first track, and so on. A
  // capital lets another track shine through.
  std::string seen(int width, int height) const;

  Movie movie = nullptr;
  CGrafPtr port = nullptr;

 private:
  Component component_ = nullptr;
};
