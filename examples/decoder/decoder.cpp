// A plug-in for films as phones, cameras and the web have them, which the system's libavcodec decodes. Which formats these
// are, the tables in video.cpp and sound.cpp say. As a shared object in ~/.local/lib/halden/Components it serves every
// program of this user.
#include "decoder.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// The part of a descriptor with this tag, or all of it when it is none. Each part begins with a tag and a
// size of up to four bytes, seven bits in each.
std::span<const std::uint8_t> findSettings(std::span<const std::uint8_t> bytes) {
  constexpr std::uint8_t stream = 3, decoder = 4, settings = 5;
  if (bytes.empty() || bytes[0] != stream) return bytes;
  while (bytes.size() > 2) {
    const std::uint8_t tag = bytes[0];
    std::size_t size = 0, at = 1;
    do size = size << 7 | (bytes[at] & 0x7F);
    while (bytes[at++] & 0x80 && at < std::min<std::size_t>(bytes.size(), 5));
    bytes = bytes.subspan(at);
    if (tag == settings) return bytes.first(std::min(size, bytes.size()));
    const std::size_t header = tag == stream ? 3 : tag == decoder ? 13 : size;
    bytes = bytes.subspan(std::min(header, bytes.size()));
  }
  return {};
}

}  // namespace

bool fill(AVPacket* packet, const void* data, int size) {
  av_packet_unref(packet);
  if (av_new_packet(packet, size) < 0) return false;
  std::memcpy(packet->data, data, static_cast<std::size_t>(size));
  return true;
}

OSErr Decoder::open(AVCodecID codec, std::span<const std::uint8_t> settings,
                    void (*prepare)(AVCodecContext*, void*), void* refCon) {
  const AVCodec* const found = avcodec_find_decoder(codec);
  context_.reset(found ? avcodec_alloc_context3(found) : nullptr);
  if (!context_ || !packet_ || !frame_) return memFullErr;
  settings = findSettings(settings);
  if (!settings.empty()) {
    const std::size_t size = settings.size() + AV_INPUT_BUFFER_PADDING_SIZE;
    context_->extradata = static_cast<std::uint8_t*>(av_mallocz(size));
    if (!context_->extradata) return memFullErr;
    std::copy(settings.begin(), settings.end(), context_->extradata);
    context_->extradata_size = static_cast<int>(settings.size());
  }
  if (prepare) prepare(context_.get(), refCon);
  if (avcodec_open2(context_.get(), found, nullptr) >= 0) return noErr;
  context_.reset();
  return paramErr;
}

const ComponentRegistration* haldenComponents(std::size_t* count) {
  av_log_set_level(AV_LOG_QUIET);
  static const auto& all = *new std::vector<ComponentRegistration>([] {  // for as long as the program runs
    std::vector<ComponentRegistration> made;
    const auto add = [&](OSType type, const auto& format, std::span<const ComponentOperation> operations) {
      // A system can lack the decoder.
      if (avcodec_find_decoder(format.codec))
        made.push_back(
            {{type, format.type, 'demo', componentIsThreadSafe, 0}, 1, format.name, operations, {}});
    };
    for (const VideoFormat& format : videoFormats()) add('imdc', format, videoOperations());
    for (const SoundFormat& format : soundFormats()) add('adec', format, soundOperations());
    return made;
  }());
  *count = all.size();
  return all.data();
}
