#include <new>

#include "host/sonivar/format_service.h"
#include "host/sound_codecs.h"

struct AudioConverter {
  OwnedInstance codec;
};

namespace {

std::int32_t resultOf(ComponentResult result) {
  return notImplemented(result) ? std::int32_t{unsupportedAudioProperty} : static_cast<std::int32_t>(result);
}

}  // namespace

std::int32_t AudioConverterNew(const AudioStreamBasicDescription* from, const AudioStreamBasicDescription* to,
                               AudioConverter** converter) {
  *converter = nullptr;
  const bool encodes = from->format == 'lpcm';
  OwnedInstance codec(OpenDefaultComponent(encodes ? 'aenc' : 'adec', encodes ? to->format : from->format));
  if (!codec) return unknownAudioFormat;
  const std::int32_t error =
      resultOf(callComponent<audioCodecInitializeSelector, Word, Word>(codec, from, to));
  if (error == 0) *converter = new AudioConverter{std::move(codec)};
  return error;
}

void AudioConverterDispose(AudioConverter* converter) { delete converter; }

std::int32_t AudioConverterGetProperty(AudioConverter* converter, OSType property, std::uint32_t* size,
                                       void* value) {
  return resultOf(callComponent<audioCodecGetPropertySelector, Word, Word, Word>(converter->codec, property,
                                                                                 size, value));
}

std::int32_t AudioConverterSetProperty(AudioConverter* converter, OSType property, std::uint32_t size,
                                       const void* value) {
  return resultOf(callComponent<audioCodecSetPropertySelector, Word, Word, Word>(converter->codec, property,
                                                                                 size, value));
}
