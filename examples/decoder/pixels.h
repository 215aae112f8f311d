// The library's pixels, out of decoded frames.
#pragma once

#include <kinemo/image_descriptions.h>

#include <memory>

#include "decoder.h"
#include "high_range.h"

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
  OSErr drawFromTenBits(const AVFrame& from, int seenWidth, int seenHeight, const Place& to);
  // `brighter` is in parts of 1/256.
  OSErr scale(const AVFrame& from, int seenWidth, int seenHeight, const Place& to, AVPixelFormat format,
              int how, int brighter, std::uint8_t* const* planes, const int* rowBytes);
  bool isFullRange(const AVFrame& frame) const;

  SwsContext* scaler_ = nullptr;
  Frame tenBits_;
  std::unique_ptr<HighRange> highRange_;  // only for films that have it
  int matrixOfFilm_ = AVCOL_SPC_UNSPECIFIED, transferOfFilm_ = AVCOL_TRC_UNSPECIFIED,
      primariesOfFilm_ = AVCOL_PRI_UNSPECIFIED;
  bool isFilmOfFullRange_ = false;
};
