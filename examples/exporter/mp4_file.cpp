/*
 * Encodes pictures as H.264 and sound as AAC with libavcodec and lets libavformat interleave them
 * into an MP4 that leaves through put() and seek(). Tracks, texts, chapters and a cover are added
 * first, then begin() writes the header, both write() functions take frames, and finish() drains
 * the encoders and writes the trailer. A track encodes its frame on another thread, and its
 * packets are fetched when the next frame comes, so only the caller's thread writes to the muxer.
 * Results of libav go through check(), which prefers the error that the output gave.
 */
#include "mp4_file.h"

#include <algorithm>
#include <utility>

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/opt.h>
}

namespace {

// The size of the pool's buffers and the layout of the planes in them must both use this value, or
// the planes could reach past a buffer.
constexpr int alignment = 64;  // of the rows of pictures, for the quickest instructions

}  // namespace

MP4File::MP4File(Output& output) : output_(output) {
  AVFormatContext* file = nullptr;
  check(avformat_alloc_output_context2(&file, nullptr, "mp4", nullptr));
  file_.reset(file);
  constexpr int size = 1 << 16;
  file->pb =
      avio_alloc_context(static_cast<unsigned char*>(av_malloc(size)), size, 1, this, nullptr, put, seek);
  if (!file->pb) check(AVERROR(ENOMEM));
}

// avio_context_free leaves the buffer alone, and libavformat may have replaced the one it was
// given, so it is freed through pb. Freeing file_ afterwards doesn't touch a pb that the caller
// made.
MP4File::~MP4File() {
  av_freep(&file_->pb->buffer);
  avio_context_free(&file_->pb);
}

// --- Where libavformat writes

template <typename Byte>
int MP4File::put(void* file, Byte* bytes, int size) {
  auto& own = *static_cast<MP4File*>(file);
  // libavformat passes bytes without a place, so place_ keeps it between calls. The error is kept
  // too, since libavformat learns no more than EIO.
  own.error_ = own.output_.write(bytes, static_cast<std::size_t>(size), own.place_);
  own.place_ += size;
  return own.error_ == noErr ? size : AVERROR(EIO);
}

std::int64_t MP4File::seek(void* file, std::int64_t place, int from) {
  // The muxer goes back to fill in sizes it learns later. Other requests, such as the one for the
  // size of the file, are refused.
  if (from != SEEK_SET) return AVERROR(ENOSYS);
  return static_cast<MP4File*>(file)->place_ = place;
}

void MP4File::check(int result) const {
  // libav answers errors as negative numbers; others can be counts and pass.
  if (result >= 0) return;
  throw easy::Error(error_ != noErr ? error_ : result == AVERROR(ENOMEM) ? memFullErr : paramErr, "");
}

// --- Tracks

void MP4File::addPictures(const Pictures& pictures, TimeScale scale, TimeValue end) {
  end_ = end;
  // Two pixels share a colour, so the last column and row of odd sizes are left out.
  const int width = std::max(pictures.width() / 2 * 2, 2), height = std::max(pictures.height() / 2 * 2, 2);
  // Players that don't read how colours are mixed go by the size.
  constexpr int mostOldLines = 576;
  // 576 lines still count as old, 578 don't. The scaler below must mix colours by the same choice,
  // or they would be shown wrongly.
  const bool isOld = height <= mostOldLines;
  open(&pictures_, AV_CODEC_ID_H264, [&](AVCodecContext* encoder) {
    encoder->width = width;
    encoder->height = height;
    encoder->pix_fmt = AV_PIX_FMT_YUV420P;
    // Times of the film serve as time stamps unchanged: with a scale of 120000, pictures at 30 a
    // second are 4000 apart.
    encoder->time_base = {1, scale};
    encoder->framerate = {30, 1};  // about: each picture has its own time
    // Pictures that are decoded in another order have each other's durations, and the film would seem to end elsewhere.
    encoder->max_b_frames = 0;
    encoder->color_range = AVCOL_RANGE_MPEG;
    encoder->colorspace = isOld ? AVCOL_SPC_SMPTE170M : AVCOL_SPC_BT709;
    encoder->color_primaries = isOld ? AVCOL_PRI_SMPTE170M : AVCOL_PRI_BT709;
    encoder->color_trc = AVCOL_TRC_BT709;
  });
  // New memory for each picture would take longer than the picture.
  room_.reset(av_buffer_pool_init(
      static_cast<std::size_t>(av_image_get_buffer_size(AV_PIX_FMT_YUV420P, width, height, alignment)),
      nullptr));
  if (!room_) check(AVERROR(ENOMEM));
  // On several threads, since the next picture waits for it.
  scaler_.reset(sws_alloc_context());
  // An odd width of 853 is read as 852, which crops a column instead of blurring all of them. A
  // width of 1 is read as 1 and stretched to 2.
  const std::pair<const char*, std::int64_t> settings[] = {{"srcw", std::min(pictures.width(), width)},
                                                           {"srch", std::min(pictures.height(), height)},
                                                           {"src_format", AV_PIX_FMT_ARGB},
                                                           {"dstw", width},
                                                           {"dsth", height},
                                                           {"dst_format", AV_PIX_FMT_YUV420P},
                                                           {"sws_flags", SWS_BICUBIC},
                                                           {"threads", 0}};
  for (const auto& [name, value] : settings) check(av_opt_set_int(scaler_.get(), name, value, 0));
  check(sws_init_context(scaler_.get(), nullptr, nullptr));
  const int* const matrix = sws_getCoefficients(isOld ? SWS_CS_ITU601 : SWS_CS_ITU709);
  constexpr int one = 1 << 16;
  // The 1 says that the source uses the full range of values, the 0 that the result uses the
  // narrower one, as color_range tells players. Brightness, contrast and saturation stay as they
  // are.
  sws_setColorspaceDetails(scaler_.get(), matrix, 1, matrix, 0, 0, one, one);
}

void MP4File::addSound(int rate) {
  open(&sound_, AV_CODEC_ID_AAC, [&](AVCodecContext* encoder) {
    encoder->sample_fmt = AV_SAMPLE_FMT_FLTP;
    encoder->sample_rate = rate;
    // One unit is one sample, so samples_ can be the time stamp.
    encoder->time_base = {1, rate};
    av_channel_layout_default(&encoder->ch_layout, 2);
  });
}

template <typename Set>
void MP4File::open(Track* track, AVCodecID codec, Set setFormat) {
  const AVCodec* const found = avcodec_find_encoder(codec);
  if (!found) throw easy::Error(noCodec, "");
  AVCodecContext* const encoder = avcodec_alloc_context3(found);
  track->encoder.reset(encoder);
  track->stream = avformat_new_stream(file_.get(), nullptr);
  if (!encoder || !track->stream) check(AVERROR(ENOMEM));
  // The format has to be set before avcodec_open2, which fixes it.
  setFormat(encoder);
  // MP4 keeps the encoder's parameters in its header instead of in the packets. The encoder makes
  // them when it is opened, so they are copied to the stream only after that.
  encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
  check(avcodec_open2(encoder, found, nullptr));
  // This is only a wish: writing the header may choose another unit, hence the conversion in
  // writePackets().
  track->stream->time_base = encoder->time_base;
  check(avcodec_parameters_from_context(track->stream->codecpar, encoder));
}

// --- What is said about the film

void MP4File::addText(const char* name, const std::string& text) {
  check(av_dict_set(&file_->metadata, name, text.c_str(), 0));
}

void MP4File::addChapter(const easy::Chapter& chapter, TimeScale scale) {
  auto* const added = static_cast<AVChapter*>(av_mallocz(sizeof(AVChapter)));
  int count = static_cast<int>(file_->nb_chapters);
  if (!added) check(AVERROR(ENOMEM));
  *added = {count, {1, scale}, chapter.start, chapter.end, nullptr};
  // If the list can't grow it stays as it was, and the chapter is still ours to free. Once it is
  // in the list, the context frees it, even if setting the title fails.
  const int result = av_dynarray_add_nofree(&file_->chapters, &count, added);
  if (result < 0) av_free(added);
  check(result);
  file_->nb_chapters = static_cast<unsigned>(count);
  check(av_dict_set(&added->metadata, "title", chapter.name.c_str(), 0));
}

// Call this after the tracks are added, since begin() takes the last stream for the cover. A
// picture of another kind, or an empty one, is left out without an error. The bytes are kept until
// begin(), as packets can only follow the header.
void MP4File::addCover(const std::string& picture) {
  const bool isPNG = picture.starts_with("\x89PNG");
  if (!isPNG && !picture.starts_with("\xFF\xD8")) return;  // players know no others
  cover_ = picture;
  AVStream* const stream = avformat_new_stream(file_.get(), nullptr);
  if (!stream) check(AVERROR(ENOMEM));
  stream->disposition = AV_DISPOSITION_ATTACHED_PIC;
  stream->codecpar->codec_type = AVMEDIA_TYPE_VIDEO;
  stream->codecpar->codec_id = isPNG ? AV_CODEC_ID_PNG : AV_CODEC_ID_MJPEG;
  stream->codecpar->width = stream->codecpar->height = 1;  // wanted, and written nowhere
}

void MP4File::begin() {
  check(avformat_write_header(file_.get(), nullptr));
  if (cover_.empty()) return;
  AVPacket* const packet = packet_.get();
  check(av_new_packet(packet, static_cast<int>(cover_.size())));
  std::copy(cover_.begin(), cover_.end(), packet->data);
  // With pictures and sound before it, the cover is stream 2.
  packet->stream_index = static_cast<int>(file_->nb_streams) - 1;
  packet->pts = packet->dts = 0;
  packet->flags = AV_PKT_FLAG_KEY;
  // This takes over the packet's data and leaves the packet blank, so writePackets() can use the
  // same one.
  check(av_interleaved_write_frame(file_.get(), packet));
}

// --- Pictures and sound

FramePointer MP4File::newFrame() const {
  FramePointer frame(av_frame_alloc());
  if (!frame) check(AVERROR(ENOMEM));
  return frame;
}

void MP4File::write(const Pictures& picture, TimeValue time) {
  // The pixels stay where they are.
  const FramePointer from = newFrame();
  from->format = AV_PIX_FMT_ARGB;
  from->width = std::min(picture.width(), pictures_.encoder->width);
  from->height = std::min(picture.height(), pictures_.encoder->height);
  // Rows can be further apart than their pixels need, so the step is measured.
  from->linesize[0] = static_cast<int>(picture.row(1) - picture.row(0));
  from->data[0] = reinterpret_cast<std::uint8_t*>(const_cast<char*>(picture.row(0)));
  const auto keep = [](void*, std::uint8_t*) {};
  // Without a buffer, a new reference to this frame would copy the pixels. They belong to the
  // Pictures, so releasing the buffer does nothing. Scaling ends before this function returns, and
  // the next picture may then be drawn over them.
  from->buf[0] = av_buffer_create(from->data[0], static_cast<std::size_t>(from->linesize[0]) * from->height,
                                  keep, nullptr, AV_BUFFER_FLAG_READONLY);
  FramePointer frame = newFrame();
  frame->format = pictures_.encoder->pix_fmt;
  frame->width = pictures_.encoder->width;
  frame->height = pictures_.encoder->height;
  // The buffer returns to the pool when its last reference goes, which may be long after this call
  // if the encoder holds it.
  frame->buf[0] = av_buffer_pool_get(room_.get());
  if (!frame->buf[0]) check(AVERROR(ENOMEM));
  check(av_image_fill_arrays(frame->data, frame->linesize, frame->buf[0]->data, pictures_.encoder->pix_fmt,
                             frame->width, frame->height, alignment));
  check(sws_scale_frame(scaler_.get(), frame.get(), from.get()));
  frame->pts = time;
  encode(&pictures_, std::move(frame));
}

void MP4File::write(const float* samples, int count) {
  FramePointer frame = newFrame();
  frame->format = sound_.encoder->sample_fmt;
  frame->nb_samples = count;
  check(av_channel_layout_copy(&frame->ch_layout, &sound_.encoder->ch_layout));
  check(av_frame_get_buffer(frame.get(), 0));
  // The encoder wants each channel in a plane of its own: samples[4] becomes the third on the
  // left, samples[5] the third on the right.
  for (int i = 0; i < 2 * count; ++i) reinterpret_cast<float*>(frame->data[i % 2])[i / 2] = samples[i];
  frame->pts = samples_;
  samples_ += count;
  encode(&sound_, std::move(frame));
}

// Without a frame the encoder gives what it still has.
void MP4File::encode(Track* track, FramePointer frame) {
  // This waits for the frame before, since two threads must not use one encoder at once. Fetching
  // its packets also makes room for the new frame.
  writePackets(track);
  track->encoding =
      std::async(std::launch::async, [encoder = track->encoder.get(), frame = std::move(frame)] {
        return avcodec_send_frame(encoder, frame.get());
      });
}

void MP4File::writePackets(Track* track) {
  if (!track->encoding.valid()) return;
  // An error in encoding a frame shows up here, one call later. get() also empties the future, so
  // a second call returns at once.
  check(track->encoding.get());
  AVPacket* const packet = packet_.get();
  for (;;) {
    const int result = avcodec_receive_packet(track->encoder.get(), packet);
    // The encoder wants another frame first, or has given everything after the empty one.
    if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
    check(result);
    packet->stream_index = track->stream->index;
    // The duration is in the encoder's units, so it is set before the conversion: with an end of
    // 300000, a picture at 296000 gets 4000.
    if (track == &pictures_) packet->duration = end_ - packet->pts;  // only that of the last one counts
    av_packet_rescale_ts(packet, track->encoder->time_base, track->stream->time_base);
    check(av_interleaved_write_frame(file_.get(), packet));
  }
}

void MP4File::finish() {
  for (Track* const track : {&pictures_, &sound_}) {
    if (!track->encoder) continue;
    // This writes the packets of the last real frame and then sends the empty one; the next call
    // waits for that and writes the rest.
    encode(track, nullptr);
    writePackets(track);
  }
  check(av_write_trailer(file_.get()));
  avio_flush(file_->pb);
  // Writing through pb returns no result, so a failure of the last bytes is only seen here, after
  // the flush.
  check(file_->pb->error);
}
