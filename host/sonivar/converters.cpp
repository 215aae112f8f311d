/*
 * Converts audio between formats with a SampleConverter, a codec component or both.
 * AudioConverterNew settles which: samples to samples need no codec, an encoder has only the
 * codec, and a decoder has the codec with a SampleConverter behind it where one can be made. When
 * the client asks for output, the SampleConverter pulls its input either straight from the
 * client's procedure or through takeDecoded, which fetches packets and decodes them. What is left
 * of a packet stays in decoded and taken until the next fill, or until a reset drops it.
 */
#include <algorithm>
#include <memory>
#include <utility>

#include "host/sonivar/format_service.h"
#include "host/sonivar/sample_converter.h"
#include "host/sound_codecs.h"

// Without samples there are no layouts, so properties go to the codec, and
// AudioConverterFillComplexBuffer refuses.
struct AudioConverter {
  OwnedInstance codec;  // none between uncompressed formats
  // From samples to the form that the client wants; none for an encoder.
  std::unique_ptr<SampleConverter> samples;
  AudioStreamBasicDescription from{}, to{};
  // What the decoder made of the last packet, and how many floats of it have been taken.
  std::vector<float> decoded;
  // Must not exceed decoded.size(), since takeDecoded subtracts the two unsigned; where decoded is
  // made anew or cleared, it goes back to 0.
  std::size_t taken = 0;
};

namespace {

// A codec that does not know the call at all counts as one that does not have the property.
std::int32_t resultOf(ComponentResult result) {
  return notImplemented(result) ? std::int32_t{unsupportedAudioProperty} : static_cast<std::int32_t>(result);
}

// The layouts of what goes in and comes out; NULL for another property.
std::vector<std::uint8_t>* layoutOf(AudioConverter* converter, OSType property) {
  if (!converter->samples) return nullptr;
  if (property == 'icl ') return &converter->samples->layouts[0];
  return property == 'ocl ' ? &converter->samples->layouts[1] : nullptr;
}

bool isUsable(const AudioStreamBasicDescription& samples) {
  // The comparison also turns away a rate that is not a number.
  return AudioSamplesAreWritable(samples) && samples.sampleRate > 0;
}

// What a decoder makes of this format.
AudioStreamBasicDescription decodedForm(const AudioStreamBasicDescription& format) {
  // For two channels a frame is 2 * 4 = 8 bytes, and a packet is one frame.
  const std::uint32_t frame = format.channelsPerFrame * std::uint32_t{sizeof(float)};
  return {format.sampleRate,
          'lpcm',
          audioIsFloat | audioIsPacked | audioIsNativeEndian,
          frame,
          1,
          frame,
          format.channelsPerFrame,
          32,
          0};
}

std::unique_ptr<SampleConverter> makeSampleConverter(const AudioStreamBasicDescription& from,
                                                     const AudioStreamBasicDescription& to) {
  // decode sizes its buffer by the channels: 65536 frames of 1024 channels are 256 MB of floats, a
  // byte count that still fits its 32 bits.
  constexpr std::uint32_t mostChannels = 1024;
  // For compressed input the SampleConverter begins where the decoder ends.
  const AudioStreamBasicDescription samples = from.format == 'lpcm' ? from : decodedForm(from);
  if (from.channelsPerFrame > mostChannels || !isUsable(samples) || !isUsable(to)) return nullptr;
  return std::make_unique<SampleConverter>(samples, to);
}

// Several makers can have a codec for the format, and one of them may take a form of it that others refuse.
std::int32_t openCodec(OSType type, OSType format, const AudioStreamBasicDescription& from,
                       const AudioStreamBasicDescription& to, OwnedInstance* codec) {
  // Tries the codec that *codec holds at the moment, which is none when it could not be opened.
  const auto initialize = [&]() -> std::int32_t {
    if (!*codec) return unknownAudioFormat;
    const ComponentResult result =
        callComponent<audioCodecInitializeSelector, Word, Word>(*codec, &from, &to);
    // One that has nothing to prepare takes every form of its format.
    return notImplemented(result) ? 0 : static_cast<std::int32_t>(result);
  };
  codec->reset(OpenDefaultComponent(type, format));
  const std::int32_t refusal = initialize();
  if (refusal == 0) return 0;
  const ComponentDescription wanted{type, format, 0, 0, componentIsMissingSoftware};
  // The first one that accepts the formats stays open in *codec.
  for (Component each = nullptr; (each = FindNextComponent(each, &wanted)) != nullptr;) {
    codec->reset(OpenComponent(each));
    if (initialize() == 0) return 0;
  }
  // The default codec's reason, not that of the last one tried.
  return refusal;
}

std::int32_t decode(AudioConverter* converter, const AudioBuffer& data,
                    const AudioStreamPacketDescription* packet) {
  constexpr std::uint32_t usualFrames = 8192, mostFrames = usualFrames * 8;
  const AudioStreamBasicDescription& from = converter->from;
  // Without a description the whole buffer is one packet.
  const std::int64_t start = packet ? packet->start : 0, size = packet ? packet->size : data.size;
  // Subtracts rather than adds, so that no sum can overflow: of 100 bytes with start 60, size may
  // be 40 at most.
  if (!data.data || start < 0 || start > data.size || size > data.size - start) return badAudioSpecifierSize;
  // Formats that do not tell their frames get the most room, 65536. Others get at least 8192, so a
  // packet of 1024 still has a buffer of 8192.
  const std::uint32_t frames =
      from.framesPerPacket == 0 ? mostFrames : std::clamp(from.framesPerPacket, usualFrames, mostFrames);
  converter->decoded.resize(std::size_t{frames} * from.channelsPerFrame);
  const auto room = static_cast<std::uint32_t>(converter->decoded.size() * sizeof(float));
  // Counts bytes both ways: the room goes in, what the codec made comes out.
  std::uint32_t made = room;
  const ComponentResult result = callComponent<audioCodecDecodeSelector, Word, Word, Word, Word>(
      converter->codec, static_cast<const char*>(data.data) + start, size, converter->decoded.data(), &made);
  // Cut to the room, whatever the codec says, and turned into floats: 4096 bytes are 1024 of them.
  // After an error nothing is left to take.
  converter->decoded.resize(result == 0 ? std::min(made, room) / sizeof(float) : 0);
  converter->taken = 0;
  return notImplemented(result) ? std::int32_t{unknownAudioFormat} : static_cast<std::int32_t>(result);
}

// Hands on what is left of the last packet, and fetches the next one when that is nothing.
std::int32_t takeDecoded(AudioConverter* converter, AudioConverterInputProcedure input, Word refCon,
                         std::uint32_t* frames, AudioBufferList* data) {
  const std::uint32_t channels = converter->from.channelsPerFrame;
  // Goes round again when a packet yields less than one whole frame, as a decoder may swallow its
  // first packets.
  while (converter->decoded.size() - converter->taken < channels) {
    std::uint32_t packets = 1;
    AudioBufferList source{1, {{channels, 0, nullptr}}};
    AudioStreamPacketDescription* descriptions = nullptr;
    const std::int32_t error = input(converter, &packets, &source, &descriptions, refCon);
    // No packets and no error is the end of the input: 0 frames, and 0 as the result.
    if (error != 0 || packets == 0) return *frames = 0, error;
    if (const std::int32_t failure = decode(converter, source.buffers[0], descriptions)) return failure;
  }
  // In whole frames: 1024 floats in two channels are 512. If 500 are asked for, taken rises by
  // 1000 and 12 frames wait for the next call.
  const auto left = static_cast<std::uint32_t>((converter->decoded.size() - converter->taken) / channels);
  *frames = std::min(*frames, left);
  data->buffers[0] = {channels, *frames * channels * std::uint32_t{sizeof(float)},
                      converter->decoded.data() + converter->taken};
  converter->taken += std::size_t{*frames} * channels;
  return 0;
}

}  // namespace

std::int32_t AudioConverterNew(const AudioStreamBasicDescription* from, const AudioStreamBasicDescription* to,
                               AudioConverter** converter) {
  return withoutExceptions([&]() -> std::int32_t {
    *converter = nullptr;
    const bool encodes = from->format == 'lpcm' && to->format != 'lpcm';
    auto made = std::make_unique<AudioConverter>();
    made->from = *from;
    made->to = *to;
    // For a decoder a null here is no failure yet: the codec is still opened and its properties
    // can be asked, but filling is refused.
    if (!encodes) made->samples = makeSampleConverter(*from, *to);
    if (from->format == 'lpcm' && to->format == 'lpcm') {
      if (!made->samples) return unknownAudioFormat;
    } else {
      // An encoder is looked up by the format it makes, a decoder by the one it reads.
      const std::int32_t error =
          openCodec(encodes ? 'aenc' : 'adec', encodes ? to->format : from->format, *from, *to, &made->codec);
      if (error != 0) return error;
    }
    *converter = made.release();
    return 0;
  });
}

void AudioConverterDispose(AudioConverter* converter) { delete converter; }

std::int32_t AudioConverterReset(AudioConverter* converter) {
  return withoutExceptions([&] {
    if (converter->samples) converter->samples->reset();
    // What is left of the last packet belongs to the place before the reset and must not be heard
    // after it.
    converter->decoded.clear();
    converter->taken = 0;
    if (converter->codec) callComponent<audioCodecResetSelector>(converter->codec);
    return 0;
  });
}

std::int32_t AudioConverterFillComplexBuffer(AudioConverter* converter, AudioConverterInputProcedure input,
                                             Word refCon, std::uint32_t* packets, AudioBufferList* output,
                                             AudioStreamPacketDescription*) {
  return withoutExceptions([&]() -> std::int32_t {
    const AudioStreamBasicDescription& to = converter->to;
    // Set to 0 at once, so that after an early return the client does not take its own wish for a
    // result.
    const std::uint32_t wanted = std::exchange(*packets, 0);
    if (!converter->samples) return unknownAudioFormat;
    // Non-interleaved output has a buffer for each channel, interleaved output a single one.
    const std::uint32_t buffers = to.formatFlags & audioIsNonInterleaved ? to.channelsPerFrame : 1;
    if (output->count != buffers) return badAudioSpecifierSize;
    std::uint32_t room = UINT32_MAX;
    // The smallest buffer decides: 4096 bytes at 8 a frame hold 512 frames, even if more were
    // wanted.
    for (std::uint32_t i = 0; i < buffers; ++i)
      room = std::min(room, output->buffers[i].size / to.bytesPerFrame);
    *packets = std::min(wanted, room);
    return converter->samples->fill(
        [&](std::uint32_t* frames, AudioBufferList* data) {
          // The client's procedure delivers plain samples itself when there is no codec, so it
          // gets no place for packet descriptions.
          return converter->codec ? takeDecoded(converter, input, refCon, frames, data)
                                  : input(converter, frames, data, nullptr, refCon);
        },
        packets, output);
  });
}

std::int32_t AudioConverterGetProperty(AudioConverter* converter, OSType property, std::uint32_t* size,
                                       void* value) {
  const auto* const layout = layoutOf(converter, property);
  // The two layouts are answered here even with a codec; only other properties, or a converter
  // without samples, go on to it.
  if (!layout && converter->codec) {
    return resultOf(callComponent<audioCodecGetPropertySelector, Word, Word, Word>(converter->codec, property,
                                                                                   size, value));
  }
  // An empty layout was never set, so there is nothing to tell.
  if (!layout || layout->empty()) return unsupportedAudioProperty;
  if (*size < layout->size()) return badAudioSpecifierSize;
  std::memcpy(value, layout->data(), layout->size());
  *size = static_cast<std::uint32_t>(layout->size());
  return 0;
}

std::int32_t AudioConverterSetProperty(AudioConverter* converter, OSType property, std::uint32_t size,
                                       const void* value) {
  return withoutExceptions([&]() -> std::int32_t {
    auto* const layout = layoutOf(converter, property);
    if (!layout && converter->codec) {
      return resultOf(callComponent<audioCodecSetPropertySelector, Word, Word, Word>(converter->codec,
                                                                                     property, size, value));
    }
    if (!layout) return unsupportedAudioProperty;
    if (size < sizeof(AudioChannelLayout)) return badAudioSpecifierSize;
    AudioChannelLayout header;
    std::memcpy(&header, value, sizeof header);
    // The count in the header must fit the bytes that came with it, since the layout is kept as
    // raw bytes.
    if (header.tag == audioLayoutByDescriptions && size < audioChannelLayoutSize(header.count))
      return badAudioSpecifierSize;
    const auto* const bytes = static_cast<const std::uint8_t*>(value);
    std::vector<std::uint8_t> other(bytes, bytes + size);
    // The new layout goes in first, as layoutsChanged takes no argument and has to find it in the
    // converter. If that throws, the second swap puts the old one back.
    layout->swap(other);
    const auto error = withoutExceptions([&] {
      converter->samples->layoutsChanged();
      return std::int32_t{0};
    });
    if (error != 0) layout->swap(other);
    return error;
  });
}
