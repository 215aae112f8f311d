#include <algorithm>
#include <memory>
#include <utility>

#include "host/sonivar/format_service.h"
#include "host/sonivar/sample_converter.h"
#include "host/sound_codecs.h"

struct AudioConverter {
  OwnedInstance codec;
  // Between uncompressed formats there is no codec.
  std::unique_ptr<SampleConverter> samples;
  AudioStreamBasicDescription to{};
};

namespace {

std::int32_t resultOf(ComponentResult result) {
  return notImplemented(result) ? std::int32_t{unsupportedAudioProperty} : static_cast<std::int32_t>(result);
}

// The layouts of what goes in and comes out; NULL for another property.
std::vector<std::uint8_t>* layoutOf(AudioConverter* converter, OSType property) {
  if (property == 'icl ') return &converter->samples->layouts[0];
  return property == 'ocl ' ? &converter->samples->layouts[1] : nullptr;
}

}  // namespace

std::int32_t AudioConverterNew(const AudioStreamBasicDescription* from, const AudioStreamBasicDescription* to,
                               AudioConverter** converter) {
  return withoutExceptions([&]() -> std::int32_t {
    *converter = nullptr;
    if (from->format == 'lpcm' && to->format == 'lpcm') {
      if (!AudioSamplesAreReadable(*from) || !AudioSamplesAreReadable(*to) || !(from->sampleRate > 0) ||
          !(to->sampleRate > 0)) {
        return unknownAudioFormat;
      }
      *converter = new AudioConverter{{}, std::make_unique<SampleConverter>(*from, *to), *to};
      return 0;
    }
    const bool encodes = from->format == 'lpcm';
    OwnedInstance codec(OpenDefaultComponent(encodes ? 'aenc' : 'adec', encodes ? to->format : from->format));
    if (!codec) return unknownAudioFormat;
    const std::int32_t error =
        resultOf(callComponent<audioCodecInitializeSelector, Word, Word>(codec, from, to));
    if (error == 0) *converter = new AudioConverter{std::move(codec), nullptr, *to};
    return error;
  });
}

void AudioConverterDispose(AudioConverter* converter) { delete converter; }

std::int32_t AudioConverterReset(AudioConverter* converter) {
  return withoutExceptions([&] {
    if (converter->samples) converter->samples->reset();
    return 0;
  });
}

std::int32_t AudioConverterFillComplexBuffer(AudioConverter* converter, AudioConverterInputProcedure input,
                                             Word refCon, std::uint32_t* packets, AudioBufferList* output,
                                             AudioStreamPacketDescription*) {
  return withoutExceptions([&]() -> std::int32_t {
    const AudioStreamBasicDescription& to = converter->to;
    const std::uint32_t wanted = std::exchange(*packets, 0);
    if (!converter->samples) return unknownAudioFormat;
    const std::uint32_t buffers = to.formatFlags & audioIsNonInterleaved ? to.channelsPerFrame : 1;
    if (output->count != buffers) return badAudioSpecifierSize;
    std::uint32_t room = UINT32_MAX;
    for (std::uint32_t i = 0; i < buffers; ++i)
      room = std::min(room, output->buffers[i].size / to.bytesPerFrame);
    *packets = std::min(wanted, room);
    return converter->samples->fill(
        [&](std::uint32_t* frames, AudioBufferList* data) {
          return input(converter, frames, data, nullptr, refCon);
        },
        packets, output);
  });
}

std::int32_t AudioConverterGetProperty(AudioConverter* converter, OSType property, std::uint32_t* size,
                                       void* value) {
  if (!converter->samples) {
    return resultOf(callComponent<audioCodecGetPropertySelector, Word, Word, Word>(converter->codec, property,
                                                                                   size, value));
  }
  const auto* const layout = layoutOf(converter, property);
  if (!layout || layout->empty()) return unsupportedAudioProperty;
  if (*size < layout->size()) return badAudioSpecifierSize;
  std::memcpy(value, layout->data(), layout->size());
  *size = static_cast<std::uint32_t>(layout->size());
  return 0;
}

std::int32_t AudioConverterSetProperty(AudioConverter* converter, OSType property, std::uint32_t size,
                                       const void* value) {
  return withoutExceptions([&]() -> std::int32_t {
    if (!converter->samples) {
      return resultOf(callComponent<audioCodecSetPropertySelector, Word, Word, Word>(converter->codec,
                                                                                     property, size, value));
    }
    auto* const layout = layoutOf(converter, property);
    if (!layout) return unsupportedAudioProperty;
    if (size < sizeof(AudioChannelLayout)) return badAudioSpecifierSize;
    AudioChannelLayout header;
    std::memcpy(&header, value, sizeof header);
    if (header.tag == audioLayoutByDescriptions && size < audioChannelLayoutSize(header.count))
      return badAudioSpecifierSize;
    const auto* const bytes = static_cast<const std::uint8_t*>(value);
    std::vector<std::uint8_t> other(bytes, bytes + size);
    layout->swap(other);
    const auto error = withoutExceptions([&] {
      converter->samples->layoutsChanged();
      return std::int32_t{0};
    });
    if (error != 0) layout->swap(other);
    return error;
  });
}
