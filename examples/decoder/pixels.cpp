#include "pixels.h"

#include <host/memory.h>
#include <kinemo/image_properties.h>

#include <string_view>

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace {

// MP4 films say it in the last byte of their colours.
bool usesFullRange(ImageDescriptionHandle description) {
  Handle colors = nullptr;
  if (GetImageDescriptionExtension(description, &colors, 'colr', 1) != noErr) return false;
  const OwnedHandle owned(colors);
  constexpr Size size = sizeof(ColorParameters) + 1;
  return QRMemGetHandleSize(colors) == size && std::string_view(*colors, 4) == "nclx" &&
         (*colors)[size - 1] & 0x80;
}

// As most films have them: by two pixels next to each other.
bool hasSharedColors(const AVFrame& frame) {
  const AVPixFmtDescriptor* const format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
  return format && format->log2_chroma_w == 1;
}

}  // namespace

void PixelMaker::begin(ImageDescriptionHandle description) {
  ColorParameters colors;
  if (ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) == noErr)
    matrixOfFilm_ = colors.matrix;
  isFilmOfFullRange_ = usesFullRange(description);
}

OSErr PixelMaker::draw(const AVFrame& from, int seenWidth, int seenHeight, const Place& to) {
  // Its quickest way writes pixels in pairs, and leaves out the last column of an odd width.
  const int how = to.width % 2 ? SWS_BICUBIC | SWS_ACCURATE_RND : SWS_BICUBIC;
  scaler_ = sws_getCachedContext(scaler_, seenWidth, seenHeight, static_cast<AVPixelFormat>(from.format),
                                 to.width, to.height, AV_PIX_FMT_ARGB, how, nullptr, nullptr, nullptr);
  if (!scaler_) return memFullErr;
  // HD films mix their colours otherwise than older ones, also where neither the frame nor the film says so.
  int colors = from.colorspace == AVCOL_SPC_UNSPECIFIED ? matrixOfFilm_ : from.colorspace;
  constexpr int mostOldLines = 576;
  if (colors == AVCOL_SPC_UNSPECIFIED && seenHeight > mostOldLines) colors = AVCOL_SPC_BT709;
  const int* const matrix = sws_getCoefficients(colors);
  const bool isFullRange =
      from.color_range == AVCOL_RANGE_UNSPECIFIED ? isFilmOfFullRange_ : from.color_range == AVCOL_RANGE_JPEG;
  // The quickest way also drops fractions of limited range, which makes white grey. So the picture gets a little
  // brighter first, in parts of 1/256.
  const bool isQuickest = to.width % 2 == 0 && hasSharedColors(from);
  const int dropped = isQuickest && !isFullRange ? 448 : 0;
  constexpr int one = 1 << 16;
  sws_setColorspaceDetails(scaler_, matrix, isFullRange, matrix, true, dropped, one, one);
  std::uint8_t* const rows[] = {to.first};
  sws_scale(scaler_, from.data, from.linesize, 0, seenHeight, rows, &to.rowBytes);
  return noErr;
}
