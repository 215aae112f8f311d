// What the parts of this plug-in share.
#pragma once

#include <host/components.h>
#include <kinemo/errors.h>

#include <memory>
#include <span>

extern "C" {
#include <libavcodec/avcodec.h>
}

template <auto destroy>
struct Destroy {
  void operator()(auto* object) const { destroy(&object); }
};
using Frame = std::unique_ptr<AVFrame, Destroy<av_frame_free>>;
using Packet = std::unique_ptr<AVPacket, Destroy<av_packet_free>>;

// Fills a packet with data. False: memory is short.
bool fill(AVPacket* packet, const void* data, int size);

// A decoder with the settings of a film. Where these lie in an MPEG-4 descriptor, they are taken out.
class Decoder {
 public:
  Decoder() : packet_(av_packet_alloc()), frame_(av_frame_alloc()) {}

  OSErr open(AVCodecID codec, std::span<const std::uint8_t> settings, void (*prepare)(AVCodecContext*, void*),
             void* refCon);
  bool isOpen() const { return context_ != nullptr; }
  AVCodecContext* context() const { return context_.get(); }
  // Hands over a packet, and each frame that comes of it to `take`.
  template <typename Take>
  OSErr decode(const void* data, int size, Take take) {
    return fill(packet_.get(), data, size) ? decode(packet_.get(), take) : OSErr{memFullErr};
  }
  // NULL: there are no more, and the frames that are left come.
  template <typename Take>
  OSErr decode(const AVPacket* packet, Take take);

 private:
  std::unique_ptr<AVCodecContext, Destroy<avcodec_free_context>> context_;
  Packet packet_;
  Frame frame_;
};

template <typename Take>
OSErr Decoder::decode(const AVPacket* packet, Take take) {
  if (!context_) return paramErr;
  // An error can be that of an earlier packet, and frames of others may follow it.
  const int sent = avcodec_send_packet(context_.get(), packet);
  for (int damaged = 0; damaged <= context_->thread_count;) {
    const int received = avcodec_receive_frame(context_.get(), frame_.get());
    if (received == AVERROR(EAGAIN) || received == AVERROR_EOF) break;
    if (received < 0) {
      ++damaged;
    } else {
      take(*frame_);
    }
  }
  if (sent == AVERROR(ENOMEM)) return memFullErr;
  return sent < 0 ? damagedFrame : noErr;
}

// What a film names its pictures, and where its description has the settings of their decoder.
struct VideoFormat {
  OSType type;
  const char* name;
  AVCodecID codec;
  OSType settings;         // an extension; 0: none are needed
  std::size_t headerSize;  // before them
};
std::span<const VideoFormat> videoFormats();

// The same for sounds, whose settings lie in an atom among others.
struct SoundFormat {
  OSType type;
  const char* name;
  AVCodecID codec;
  OSType settings;  // 0: they are not in an atom
};
std::span<const SoundFormat> soundFormats();

std::span<const ComponentOperation> videoOperations();
std::span<const ComponentOperation> soundOperations();
