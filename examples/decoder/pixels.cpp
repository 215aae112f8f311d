#include "pixels.h"

#include <host/fast_loop.h>
#include <host/memory.h>
#include <kinemo/image_properties.h>

#include <new>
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

FAST_LOOP void join(const std::uint16_t* __restrict red, const std::uint16_t* __restrict green,
                    const std::uint16_t* __restrict blue, int count, std::uint8_t* __restrict to) {
  for (int i = 0; i < count; ++i) {
    to[4 * i] = 255;
    to[4 * i + 1] = static_cast<std::uint8_t>(red[i] >> 2);
    to[4 * i + 2] = static_cast<std::uint8_t>(green[i] >> 2);
    to[4 * i + 3] = static_cast<std::uint8_t>(blue[i] >> 2);
  }
}

}  // namespace

void PixelMaker::begin(ImageDescriptionHandle description) {
  ColorParameters colors;
  if (ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) == noErr) {
    matrixOfFilm_ = colors.matrix;
    transferOfFilm_ = colors.transferFunction;
    primariesOfFilm_ = colors.primaries;
  }
  isFilmOfFullRange_ = usesFullRange(description);
}

bool PixelMaker::isFullRange(const AVFrame& frame) const {
  return frame.color_range == AVCOL_RANGE_UNSPECIFIED ? isFilmOfFullRange_
                                                      : frame.color_range == AVCOL_RANGE_JPEG;
}

OSErr PixelMaker::draw(const AVFrame& from, int seenWidth, int seenHeight, const Place& to) {
  const int transfer = from.color_trc == AVCOL_TRC_UNSPECIFIED ? transferOfFilm_ : from.color_trc;
  const int primaries =
      from.color_primaries == AVCOL_PRI_UNSPECIFIED ? primariesOfFilm_ : from.color_primaries;
  if (!HighRange::isUsedBy(transfer)) {
    highRange_.reset();
  } else if (!highRange_ || !highRange_->isFor(transfer, primaries)) {
    highRange_.reset(new (std::nothrow) HighRange(transfer, primaries));
    if (!highRange_) return memFullErr;
  }
  if (highRange_ || to.width != seenWidth || to.height != seenHeight)
    return drawFromTenBits(from, seenWidth, seenHeight, to);
  // Its quickest way writes pixels in pairs, and leaves out the last column of an odd width.
  const int how = to.width % 2 ? SWS_BICUBIC | SWS_ACCURATE_RND : SWS_BICUBIC;
  // That way also drops fractions of limited range, which makes white grey. So the picture gets a little brighter first.
  const bool isQuickest = to.width % 2 == 0 && hasSharedColors(from);
  const int dropped = isQuickest && !isFullRange(from) ? 448 : 0;
  return scale(from, seenWidth, seenHeight, to, AV_PIX_FMT_ARGB, how, dropped, &to.first, &to.rowBytes);
}

OSErr PixelMaker::scale(const AVFrame& from, int seenWidth, int seenHeight, const Place& to,
                        AVPixelFormat format, int how, int brighter, std::uint8_t* const* planes,
                        const int* rowBytes) {
  scaler_ = sws_getCachedContext(scaler_, seenWidth, seenHeight, static_cast<AVPixelFormat>(from.format),
                                 to.width, to.height, format, how, nullptr, nullptr, nullptr);
  if (!scaler_) return memFullErr;
  // HD films mix their colours otherwise than older ones, also where neither the frame nor the film says so.
  int colors = from.colorspace == AVCOL_SPC_UNSPECIFIED ? matrixOfFilm_ : from.colorspace;
  constexpr int mostOldLines = 576;
  if (colors == AVCOL_SPC_UNSPECIFIED && highRange_) colors = AVCOL_SPC_BT2020_NCL;
  if (colors == AVCOL_SPC_UNSPECIFIED && seenHeight > mostOldLines) colors = AVCOL_SPC_BT709;
  const int* const matrix = sws_getCoefficients(colors);
  constexpr int one = 1 << 16;
  sws_setColorspaceDetails(scaler_, matrix, isFullRange(from), matrix, true, brighter, one, one);
  sws_scale(scaler_, from.data, from.linesize, 0, seenHeight, planes, rowBytes);
  return noErr;
}

// Films of high dynamic range need all that they have to become brighter. Others are scaled so in half of the time.
OSErr PixelMaker::drawFromTenBits(const AVFrame& from, int seenWidth, int seenHeight, const Place& to) {
  if (!tenBits_ || tenBits_->width != to.width || tenBits_->height != to.height) {
    tenBits_.reset(av_frame_alloc());
    if (!tenBits_) return memFullErr;
    tenBits_->format = AV_PIX_FMT_GBRP10;
    tenBits_->width = to.width;
    tenBits_->height = to.height;
    if (av_frame_get_buffer(tenBits_.get(), 0) < 0) {
      tenBits_.reset();
      return memFullErr;
    }
  }
  const OSErr error = scale(from, seenWidth, seenHeight, to, AV_PIX_FMT_GBRP10, SWS_BICUBIC, 0,
                            tenBits_->data, tenBits_->linesize);
  if (error != noErr) return error;
  for (std::ptrdiff_t y = 0; y < to.height; ++y) {
    const auto row = [&](int plane) {
      return reinterpret_cast<const std::uint16_t*>(tenBits_->data[plane] + y * tenBits_->linesize[plane]);
    };
    const std::uint16_t *const green = row(0), *const blue = row(1), *const red = row(2);
    std::uint8_t* const pixels = to.first + y * to.rowBytes;
    if (highRange_) {
      highRange_->draw(red, green, blue, to.width, pixels);
    } else {
      join(red, green, blue, to.width, pixels);
    }
  }
  return noErr;
}
