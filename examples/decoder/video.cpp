// Decompresses frames. The library hands them over in the order in which they are stored, and wants the
// picture of each at once; libavcodec gives pictures back when they are to be shown. So this one draws from
// the buffer that the decoder asked for last.
#include <host/grevel.h>
#include <host/memory.h>
#include <kinemo/calls/image_codec.h>
#include <kinemo/codec_parameters.h>
#include <kinemo/image_descriptions.h>
#include <kinemo/image_properties.h>
#include <kinemo/offscreen_worlds.h>

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "decoder.h"

extern "C" {
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace {

constexpr VideoFormat formats[] = {
    {'avc1', "H.264", AV_CODEC_ID_H264, 'avcC', 0},         {'avc3', "H.264", AV_CODEC_ID_H264, 'avcC', 0},
    {'hvc1', "H.265", AV_CODEC_ID_HEVC, 'hvcC', 0},         {'hev1', "H.265", AV_CODEC_ID_HEVC, 'hvcC', 0},
    {'mp4v', "MPEG-4 Video", AV_CODEC_ID_MPEG4, 'esds', 4},  // behind version and flags
    {'jpeg', "Motion JPEG", AV_CODEC_ID_MJPEG, 0, 0},
};

class Video {
 public:
  ~Video() { sws_freeContext(scaler_); }

  OSErr draw(const CodecDecompressParams& parameters) {
    if (!decoder_.isOpen()) {
      if (const OSErr error = open(parameters.description)) return error;
    }
    hasOwnBuffer_ = false;
    const OSErr error = decoder_.decode(parameters.data, parameters.dataSize, [](const AVFrame&) {});
    if (error != noErr) return error;
    // One that says "as before" may stand behind one that nobody has seen.
    if (parameters.frameFlags & frameOnlyLeadsOn || isShown_ || !picture_->buf[0]) return noErr;
    isShown_ = true;
    return show(parameters);
  }

 private:
  OSErr open(ImageDescriptionHandle description) {
    ColorParameters colors;
    if (ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) == noErr)
      matrixOfFilm_ = colors.matrix;
    isFilmOfFullRange_ = usesFullRange(description);
    const auto format = std::find_if(std::begin(formats), std::end(formats), [&](const VideoFormat& each) {
      return each.type == (*description)->codec;
    });
    if (format == std::end(formats)) return paramErr;
    OwnedHandle settings;
    if (format->settings == 0) return decoder_.open(format->codec, {}, prepare, this);
    const OSErr error = GetImageDescriptionExtension(description, settings.out(), format->settings, 1);
    if (error != noErr) return error;
    const std::span all(reinterpret_cast<const std::uint8_t*>(*Handle{settings}),
                        static_cast<std::size_t>(QRMemGetHandleSize(settings)));
    return decoder_.open(format->codec, all.subspan(std::min(format->headerSize, all.size())), prepare, this);
  }

  // MP4 films say it in the last byte of their colours.
  static bool usesFullRange(ImageDescriptionHandle description) {
    Handle colors = nullptr;
    if (GetImageDescriptionExtension(description, &colors, 'colr', 1) != noErr) return false;
    const OwnedHandle owned(colors);
    constexpr Size size = sizeof(ColorParameters) + 1;
    return QRMemGetHandleSize(colors) == size && std::string_view(*colors, 4) == "nclx" &&
           (*colors)[size - 1] & 0x80;
  }

  // Threads for whole frames would finish them later.
  static void prepare(AVCodecContext* context, void* video) {
    context->opaque = video;
    context->get_buffer2 = getBuffer;
    context->thread_type = FF_THREAD_SLICE;
    context->thread_count = 0;
  }
  static int getBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
    const int result = avcodec_default_get_buffer2(context, frame, flags);
    Video& video = *static_cast<Video*>(context->opaque);
    // H.265 asks for the frame's own buffer first, and then for pictures that it refers to and that were cut off.
    if (context->codec_id == AV_CODEC_ID_HEVC && std::exchange(video.hasOwnBuffer_, true)) return result;
    AVFrame* const picture = video.picture_.get();
    av_frame_unref(picture);
    video.isShown_ = false;
    return result < 0 ? result : av_frame_ref(picture, frame);
  }

  // As most films have them: by two pixels next to each other.
  static bool hasSharedColors(const AVFrame& frame) {
    const AVPixFmtDescriptor* const format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
    return format && format->log2_chroma_w == 1;
  }

  OSErr show(const CodecDecompressParams& parameters) {
    const AVFrame& from = *picture_;  // of whole blocks: it may be larger than what is seen
    const AVCodecContext& seen = *decoder_.context();
    const Rect& to = parameters.destinationRect;
    const int width = to.right - to.left, height = to.bottom - to.top;
    // Its quickest way writes pixels in pairs, and leaves out the last column of an odd width.
    const int how = width % 2 ? SWS_BICUBIC | SWS_ACCURATE_RND : SWS_BICUBIC;
    scaler_ = sws_getCachedContext(scaler_, seen.width, seen.height, static_cast<AVPixelFormat>(from.format),
                                   width, height, AV_PIX_FMT_ARGB, how, nullptr, nullptr, nullptr);
    if (!scaler_) return memFullErr;
    // HD films mix their colours otherwise than older ones, also where neither the frame nor the film says so.
    int colors = from.colorspace == AVCOL_SPC_UNSPECIFIED ? matrixOfFilm_ : from.colorspace;
    constexpr int mostOldLines = 576;
    if (colors == AVCOL_SPC_UNSPECIFIED && seen.height > mostOldLines) colors = AVCOL_SPC_BT709;
    const int* const matrix = sws_getCoefficients(colors);
    const bool isFullRange = from.color_range == AVCOL_RANGE_UNSPECIFIED
                                 ? isFilmOfFullRange_
                                 : from.color_range == AVCOL_RANGE_JPEG;
    // The quickest way also drops fractions of limited range, which makes white grey. So the picture gets a little
    // brighter first, in parts of 1/256.
    const bool isQuickest = width % 2 == 0 && hasSharedColors(from);
    const int dropped = isQuickest && !isFullRange ? 448 : 0;
    constexpr int one = 1 << 16;
    sws_setColorspaceDetails(scaler_, matrix, isFullRange, matrix, true, dropped, one, one);
    const PixMap& pixels = parameters.destination;
    const int rowBytes = KMGetPixMapPtrRowBytes(&pixels);
    std::uint8_t* const rows[] = {reinterpret_cast<std::uint8_t*>(pixels.baseAddr) +
                                  std::ptrdiff_t{rowBytes} * (to.top - pixels.bounds.top) +
                                  4 * (to.left - pixels.bounds.left)};
    sws_scale(scaler_, from.data, from.linesize, 0, seen.height, rows, &rowBytes);
    return noErr;
  }

  Decoder decoder_;
  Frame picture_{av_frame_alloc()};
  bool isShown_ = false;
  bool hasOwnBuffer_ = false;  // the frame that is being decoded
  SwsContext* scaler_ = nullptr;
  int matrixOfFilm_ = AVCOL_SPC_UNSPECIFIED;
  bool isFilmOfFullRange_ = false;
};

OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new (std::nothrow) Video);
  return noErr;
}
OSErr close(Video* video, ComponentInstance) {
  delete video;
  return noErr;
}

// Before the first picture: what the codec draws into.
OSErr prepareToDraw(Video*, CodecDecompressParams* parameters) {
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}
OSErr draw(Video* video, CodecDecompressParams* parameters) {
  return video ? video->draw(*parameters) : memFullErr;
}

constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {closeComponentSelector, receiveCall<close>},
                                             {ImageCodecPreDecompressSelector, receiveCall<prepareToDraw>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};

}  // namespace

std::span<const VideoFormat> videoFormats() { return formats; }
std::span<const ComponentOperation> videoOperations() { return operations; }
