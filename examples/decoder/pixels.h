// The library's pixels, out of decoded frames.
#pragma once

#include <kinemo/image_descriptions.h>

#include "decoder.h"

extern "C" {
#include <libswscale/swscale.h>
}

class PixelMaker {
 public:
  PixelMaker() = default;
  ~PixelMaker() { sws_freeContext(scaler_); }
  PixelMaker(const PixelMaker&) = delete;
  PixelMaker& operator=(const PixelMaker&) = delete;

  // The description says of the colours what frames leave open.
  void begin(ImageDescriptionHandle description);

  // Pixels of 32 bits.
  struct Place {
    std::uint8_t* first;
    int rowBytes, width, height;
  };
  // The frame may have more pixels than are seen.
  OSErr draw(const AVFrame& from, int seenWidth, int seenHeight, const Place& to);

 private:
  SwsContext* scaler_ = nullptr;
  int matrixOfFilm_ = AVCOL_SPC_UNSPECIFIED;
  bool isFilmOfFullRange_ = false;
};
