// On displays of small pixels a codec that makes frames smaller draws more of them than a window's own pixels show.
#pragma once

#include "host/grevel/pixels.h"
#include "host/matrix.h"
#include "kinemo/codec_parameters.h"

class FineFrame {
 public:
  // Gives the codec the fine pixels, when it draws the whole frame into the window at once.
  FineFrame(const PixMap& window, CodecDecompressParams* parameters);
  // Gives back what the parameters were, and makes the window's own pixels.
  ~FineFrame();
  FineFrame(const FineFrame&) = delete;
  FineFrame& operator=(const FineFrame&) = delete;
  // False: the codec draws into the window's own.
  explicit operator bool() const { return scale_ > 1; }

 private:
  const PixMap& window_;
  CodecDecompressParams& parameters_;
  const CodecDecompressParams before_;
  MatrixRecord matrix_{};
  PixMap fine_{};
  int scale_ = 1;
};
