/*
 * Finds the readable name of an audio format by looking up the code from a stream description in a
 * fixed table. The value handed back is the pointer to a new string object, not its text.
 */
#include "host/sonivar/format_service.h"
#include "host/text.h"

namespace {

constexpr struct {
  OSType format;
  const char* name;
} names[] = {
    {'lpcm', "Linear PCM"},
    {'ima4', "IMA 4:1"},
    {'ulaw', "\xC2\xB5Law 2:1"},
    {'alaw', "aLaw 2:1"},
    {'aac ', "AAC"},
    {'aach', "High-Efficiency AAC"},
    {'aacp', "High-Efficiency AAC v2"},
    {'aacl', "Low-Delay AAC"},
    {'mp4a', "MPEG-4 Audio"},
    {'celp', "MPEG-4 CELP"},
    {'ac-3', "AC-3"},
    {'flac', "FLAC"},
    {'.mp1', "MPEG Layer 1"},
    {'.mp2', "MPEG Layer 2"},
    {'.mp3', "MPEG Layer 3"},
    {'samr', "AMR Narrowband"},
};

}  // namespace

std::int32_t nameFormat(const AudioBytes& specifier, AudioBytes* value) {
  AudioStreamBasicDescription description;
  // A longer specifier is accepted, and only its beginning is read.
  if (specifier.size() < sizeof description) return badAudioSpecifierSize;
  std::memcpy(&description, specifier.data(), sizeof description);
  for (const auto& each : names) {
    if (each.format != description.format) continue;
    *value = bytesOf(MRStringCreateWithCString(nullptr, each.name, encodingUTF8));
    return 0;
  }
  // Reached when no entry matches; value is then left untouched.
  return unknownAudioFormat;
}
