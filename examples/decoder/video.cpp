// Decompresses frames. The library hands them over in the order in which they are stored, and wants the
// picture of each at once; libavcodec gives pictures back when they are to be shown. So this one draws from
// the buffer that the decoder asked for last.
#include "video.h"

#include <host/grevel.h>
#include <host/memory.h>
#include <kinemo/calls/image_codec.h>
#include <kinemo/calls/standard.h>
#include <kinemo/codec_parameters.h>
#include <kinemo/decoding_ahead.h>
#include <kinemo/errors.h>
#include <kinemo/offscreen_worlds.h>

#include <algorithm>
#include <iterator>
#include <memory>
#include <new>
#include <utility>

#include "ahead.h"

namespace {

constexpr VideoFormat formats[] = {
    {'avc1', "H.264", AV_CODEC_ID_H264, 'avcC', 0},
    {'avc3', "H.264", AV_CODEC_ID_H264, 'avcC', 0},
    {'hvc1', "H.265", AV_CODEC_ID_HEVC, 'hvcC', 0},
    {'hev1', "H.265", AV_CODEC_ID_HEVC, 'hvcC', 0},
    {'mp4v', "MPEG-4 Video", AV_CODEC_ID_MPEG4, 'esds', 4},  // behind version and flags
    {'jpeg', "Motion JPEG", AV_CODEC_ID_MJPEG, 0, 0},
    {'av01', "AV1", AV_CODEC_ID_AV1, 'av1C', 0},
    {'vp09', "VP9", AV_CODEC_ID_VP9, 0, 0},
    {'h263', "H.263", AV_CODEC_ID_H263, 0, 0},
    {'s263', "H.263", AV_CODEC_ID_H263, 0, 0},
    {'mp2v', "MPEG-2", AV_CODEC_ID_MPEG2VIDEO, 0, 0},
    {'m2v1', "MPEG-2", AV_CODEC_ID_MPEG2VIDEO, 0, 0},
    {'apco', "ProRes", AV_CODEC_ID_PRORES, 0, 0},
    {'apcs', "ProRes", AV_CODEC_ID_PRORES, 0, 0},
    {'apcn', "ProRes", AV_CODEC_ID_PRORES, 0, 0},
    {'apch', "ProRes", AV_CODEC_ID_PRORES, 0, 0},
    {'ap4h', "ProRes", AV_CODEC_ID_PRORES, 0, 0},
    {'ap4x', "ProRes", AV_CODEC_ID_PRORES, 0, 0},
};

// These can show an old picture again, for which they ask for no buffer. They give each back at once.
bool givesBackAtOnce(AVCodecID codec) { return codec == AV_CODEC_ID_AV1 || codec == AV_CODEC_ID_VP9; }

class Video {
 public:
  Video() = default;
  ~Video() {
    if (ahead_) ahead_->end();
  }
  Video(const Video&) = delete;
  Video& operator=(const Video&) = delete;

  OSErr draw(const CodecDecompressParams& parameters) {
    if (ahead_) return withoutExceptions([&] { return ahead_->add(parameters); });
    if (!decoder_.isOpen()) {
      if (const OSErr error = openVideo(&decoder_, parameters.description, prepare, this)) return error;
      pixels_.begin(parameters.description);
    }
    hasOwnBuffer_ = false;
    const OSErr error = decoder_.decode(parameters.data, parameters.dataSize, [this](const AVFrame& frame) {
      if (givesBackAtOnce(decoder_.context()->codec_id)) keep(frame);
    });
    if (error != noErr) return error;
    // One that says "as before" may stand behind one that nobody has seen.
    if (parameters.frameFlags & frameOnlyLeadsOn || isShown_ || !picture_->buf[0]) return noErr;
    isShown_ = true;
    return show(parameters);
  }

  OSErr decodeAhead() {
    if (!decoder_.isOpen() && !ahead_) ahead_ = FramesAhead::make();
    return ahead_ ? noErr : codecCannotDoIt;
  }
  FramesAhead* ahead() const { return ahead_.get(); }

  OSErr finish() {
    if (ahead_) {
      ahead_->finish();
      return noErr;
    }
    // H.265 numbers its pictures, and the decoder refuses one whose number is that of a picture which nobody took out. In
    // other formats the next frames may build on earlier ones, though the film calls the first of them a key frame.
    if (!decoder_.isOpen() || decoder_.context()->codec_id != AV_CODEC_ID_HEVC) return noSuchProperty;
    avcodec_flush_buffers(decoder_.context());
    return noErr;
  }

 private:
  // Threads for whole frames would finish them later.
  static void prepare(AVCodecContext* context, void* video) {
    context->opaque = video;
    context->get_buffer2 = getBuffer;
    context->thread_type = FF_THREAD_SLICE;
    context->thread_count = 0;
    if (context->codec_id == AV_CODEC_ID_AV1) context->flags |= AV_CODEC_FLAG_LOW_DELAY;
  }
  static int getBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
    const int result = avcodec_default_get_buffer2(context, frame, flags);
    Video& video = *static_cast<Video*>(context->opaque);
    // H.265 asks for the frame's own buffer first, and then for pictures that it refers to and that were cut off.
    if (context->codec_id == AV_CODEC_ID_HEVC && std::exchange(video.hasOwnBuffer_, true)) return result;
    return result < 0 ? result : video.keep(*frame);
  }
  int keep(const AVFrame& frame) {
    av_frame_unref(picture_.get());
    isShown_ = false;
    return av_frame_ref(picture_.get(), &frame);
  }

  OSErr show(const CodecDecompressParams& parameters) {
    const AVCodecContext& seen = *decoder_.context();
    const Rect& to = parameters.destinationRect;
    const PixMap& pixels = parameters.destination;
    const int rowBytes = KMGetPixMapPtrRowBytes(&pixels);
    std::uint8_t* const first = reinterpret_cast<std::uint8_t*>(pixels.baseAddr) +
                                std::ptrdiff_t{rowBytes} * (to.top - pixels.bounds.top) +
                                4 * (to.left - pixels.bounds.left);
    // The picture is of whole blocks.
    return pixels_.draw(*picture_, seen.width, seen.height,
                        {first, rowBytes, to.right - to.left, to.bottom - to.top});
  }

  Decoder decoder_;
  Frame picture_{av_frame_alloc()};
  bool isShown_ = false;
  bool hasOwnBuffer_ = false;  // the frame that is being decoded
  PixelMaker pixels_;
  std::shared_ptr<FramesAhead> ahead_;  // in place of all others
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
OSErr prepareToDraw(Video* video, CodecDecompressParams* parameters) {
  if (video && video->ahead()) {
    static constexpr Big<OSType> ownBuffers[] = {'glop', 0};
    parameters->capabilities->flags = codecCompletesItself;
    parameters->wantedPixelFormats = ownBuffers;
  } else {
    parameters->capabilities->wantedPixelSize = 32;
  }
  return noErr;
}
OSErr draw(Video* video, CodecDecompressParams* parameters) {
  return video ? video->draw(*parameters) : memFullErr;
}
OSErr flush(Video* video) {
  if (video && video->ahead()) video->ahead()->drop();
  return noErr;
}
OSErr setProperty(Video* video, OSType propertyClass, OSType property, Size size, const std::uint8_t* value) {
  if (!video || propertyClass != decodingAhead) return noSuchProperty;
  if (property == sizeOfPictures && video->ahead()) {
    if (size != sizeof(Rect)) return badPropertySize;
    video->ahead()->setSize(*reinterpret_cast<const Rect*>(value));
    return noErr;
  }
  if (property == pictureMadeLarger && video->ahead()) {
    if (size != sizeof(LargerPicture)) return badPropertySize;
    return video->ahead()->makeLarger(*reinterpret_cast<const LargerPicture*>(value));
  }
  if (size != 1 || !*value) return badPropertySize;
  if (property == decodesAhead) return video->decodeAhead();
  return property == nothingFollowsFrames ? video->finish() : OSErr{noSuchProperty};
}

constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {closeComponentSelector, receiveCall<close>},
                                             {ImageCodecPreDecompressSelector, receiveCall<prepareToDraw>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>},
                                             {ImageCodecFlushSelector, receiveCall<flush>},
                                             {KMSetComponentPropertySelector, receiveCall<setProperty>}};

}  // namespace

OSErr openVideo(Decoder* decoder, ImageDescriptionHandle description, void (*prepare)(AVCodecContext*, void*),
                void* refCon) {
  const auto format = std::find_if(std::begin(formats), std::end(formats), [&](const VideoFormat& each) {
    return each.type == (*description)->codec;
  });
  if (format == std::end(formats)) return paramErr;
  OwnedHandle settings;
  if (format->settings == 0) return decoder->open(format->codec, {}, prepare, refCon);
  const OSErr error = GetImageDescriptionExtension(description, settings.out(), format->settings, 1);
  if (error != noErr) return error;
  const std::span all(reinterpret_cast<const std::uint8_t*>(*Handle{settings}),
                      static_cast<std::size_t>(QRMemGetHandleSize(settings)));
  return decoder->open(format->codec, all.subspan(std::min(format->headerSize, all.size())), prepare, refCon);
}

std::span<const VideoFormat> videoFormats() { return formats; }
std::span<const ComponentOperation> videoOperations() { return operations; }
