// What a film shows, one picture after the other.
#pragma once

#include <host/grevel.h>

#include "exporter.h"

class Pictures {
 public:
  // They are as large as the film, or have so many pixels on their longer side.
  explicit Pictures(Movie film, int longestSide = INT16_MAX) : film_(film) {
    Rect box;
    GetMovieBox(film, &box);
    int width = box.right - box.left, height = box.bottom - box.top;
    if (const int longer = std::max(width, height); longer > longestSide) {
      width = std::max(width * longestSide / longer, 1);
      height = std::max(height * longestSide / longer, 1);
    }
    box = rectOf(0, 0, height, width);
    easy::check(NewGWorld(&world_, 32, &box, nullptr, nullptr, 0));
    // Where the film shows nothing it is black, as in a window.
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
    GetGWorld(&port, &device);
    SetGWorld(world_, nullptr);
    const RGBColor black{};
    RGBBackColor(&black);
    EraseRect(&box);
    SetMovieGWorld(film, world_, nullptr);
    SetMovieBox(film, &box);
    SetGWorld(port, device);
  }
  ~Pictures() {
    SetMovieGWorld(film_, nullptr, nullptr);
    DisposeGWorld(world_);
  }
  Pictures(const Pictures&) = delete;
  Pictures& operator=(const Pictures&) = delete;

  int width() const { return (*GetPortPixMap(world_))->bounds.right; }
  int height() const { return (*GetPortPixMap(world_))->bounds.bottom; }
  // The pixels of a row: alpha, red, green and blue, a byte each.
  const char* row(int y) const {
    const PixMapHandle pixels = GetPortPixMap(world_);
    return GetPixBaseAddr(pixels) + y * KMGetPixMapHandleRowBytes(pixels);
  }

  // Draws what is seen from a time on, and answers until when.
  TimeValue draw(TimeValue time) {
    TimeValue end = endOf(time);
    // A clip can begin with the last moment of a picture, which nobody sees.
    if (end - time < GetMovieTimeScale(film_) / 500) end = endOf(time = end);
    SetMovieTimeValue(film_, time);
    std::uint32_t hasDrawn = 0;
    TaskMovie(film_, 0, &hasDrawn);
    easy::check(GetMoviesError());
    // Only where a new one was due, since a film of many clips takes long to answer.
    if (!hasDrawn && end != end_) easy::checkIsStillThere(film_);
    return end_ = end;
  }

 private:
  TimeValue endOf(TimeValue time) const {
    constexpr OSType seen = 'eyes';
    TimeValue end = GetMovieDuration(film_);
    // A pause begins with no picture of its own.
    for (const std::int16_t kind : {nextTimeMediaSample, nextTimeTrackEdit}) {
      TimeValue next = 0;
      GetMovieNextInterestingTime(film_, kind, 1, &seen, time, fixedOne, &next, nullptr);
      if (next >= 0) end = std::min(end, next);
    }
    return end;
  }

  const Movie film_;
  GWorldPtr world_ = nullptr;
  TimeValue end_ = 0;  // of the picture that is there
};
