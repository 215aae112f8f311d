// The sizes of packets, which only the decompressor of a format knows. What it said is kept, because asking
// it means opening it.
#include <algorithm>
#include <cstring>

#include "foundation/app_globals.h"
#include "foundation/mutexes.h"
#include "host/errors.h"
#include "host/memory.h"
#include "host/sound_codecs.h"
#include "output/sound_descriptions.h"

namespace {

// Fills in how many frames and bytes a packet of a sound format has. Some formats are answered by
// arithmetic; for the others a table in the app globals is searched, and only then is a codec
// opened and its answer added. The table is a handle with a count beside it, and both are used
// only while audioPacketMutex is held.
constexpr OSErr isNotCompressed = -2171;
static_assert(sizeof(AudioPacketInfoEntry::format) == sizeof(SoundBasicProperties));

// Two NULL handles are equal, but NULL and an empty handle are not.
bool hasSameBytes(Handle a, Handle b) {
  if (!a || !b) return a == b;
  const Size size = QRMemGetHandleSize(a);
  return size == QRMemGetHandleSize(b) &&
         (size == 0 || std::memcmp(*a, *b, static_cast<std::size_t>(size)) == 0);
}

bool findEntry(const AppGlobals& globals, SoundBasicProperties* properties, Handle settings) {
  if (!globals.audioPacketInfo) return false;
  const auto* const entries = reinterpret_cast<const AudioPacketInfoEntry*>(*globals.audioPacketInfo);
  // Goes from the newest entry to the oldest; testing before the decrement keeps the unsigned
  // index from wrapping at 0.
  for (std::uint32_t i = globals.audioPacketInfoCount; i-- > 0;) {
    SoundBasicProperties known;
    std::memcpy(&known, entries[i].format, sizeof known);
    // The two packet fields are not compared, as they are the answer.
    if (known.format == properties->format && known.sampleRate == properties->sampleRate &&
        known.channelCount == properties->channelCount &&
        known.bitsPerChannel == properties->bitsPerChannel && known.formatFlags == properties->formatFlags &&
        hasSameBytes(entries[i].data, settings)) {
      properties->bytesPerPacket = known.bytesPerPacket;
      properties->framesPerPacket = known.framesPerPacket;
      return true;
    }
  }
  return false;
}

// Without memory the entry is left out.
void addEntry(AppGlobals& globals, const SoundBasicProperties& properties, Handle settings) {
  constexpr std::uint32_t spare = 5;
  // The entry needs settings of its own, since the caller keeps his handle. Until the release
  // below, each early return disposes of this copy.
  OwnedHandle copy;
  if (settings) {
    Handle made = settings;
    if (QRMemHandToHand(&made) != noErr) return;
    copy.reset(made);
  }
  Handle& list = globals.audioPacketInfo;
  const Size needed = Size{sizeof(AudioPacketInfoEntry)} * (globals.audioPacketInfoCount + 1);
  if (!list) list = QRMemNewHandle(0);
  if (!list) return;
  // Grows by several entries at once: an empty list gets room for 5, and the sixth entry makes it
  // 10.
  if (QRMemGetHandleSize(list) < needed &&
      QRMemSetHandleSize(list, needed + Size{sizeof(AudioPacketInfoEntry)} * (spare - 1)) != noErr) {
    return;
  }
  AudioPacketInfoEntry entry{};
  std::memcpy(entry.format, &properties, sizeof properties);
  entry.data = copy.release();
  reinterpret_cast<AudioPacketInfoEntry*>(*list)[globals.audioPacketInfoCount++] = entry;
}

bool askDecompressor(SoundBasicProperties* properties, Handle settings) {
  const OwnedInstance codec(OpenDefaultComponent('sdec', properties->format));
  if (!codec) return false;
  if (settings) {
    const HandleLock lock(settings);
    SoundComponentSetInfo(codec, soundInfoSettings, *settings);
  }
  // The rate goes out as unsigned 16.16 fixed point, rounded: 44100 Hz becomes 2890137600. From
  // 65536 Hz on it stays at the largest value.
  const double rate = std::clamp(properties->sampleRate * 65536 + 0.5, 0.0, 4294967295.0);
  SoundComponentSetInfo(codec, soundInfoRate, static_cast<std::uint32_t>(rate));
  SoundComponentSetInfo(codec, soundInfoChannels, static_cast<std::uint16_t>(properties->channelCount));
  SoundCompressionInfo info{};
  if (SoundComponentGetInfo(codec, soundInfoCompression, &info) != noErr) return false;
  constexpr std::int16_t sizesVary = -2;
  properties->framesPerPacket = info.samplesPerPacket;
  // The codec counts bytes for one channel, so 34 with two channels gives 68. Packets of varying
  // size are reported as 0.
  properties->bytesPerPacket =
      info.compressionID == sizesVary ? 0 : info.bytesPerPacket * properties->channelCount;
  return true;
}

}  // namespace

OSErr KMGetAudioPacketInfo_priv(SoundBasicProperties* properties, Handle settings) {
  if (!properties) return paramErr;
  SoundBasicProperties& p = *properties;
  const auto answer = [&](std::uint32_t frames, std::uint32_t bytes) {
    p.framesPerPacket = frames;
    p.bytesPerPacket = bytes;
    return OSErr{noErr};
  };
  // One frame is one packet: 16 bits in two channels make 4 bytes.
  if (p.format == 'lpcm') return answer(1, p.bitsPerChannel / 8 * p.channelCount);
  if (isUncompressedSound(p.format)) return isNotCompressed;
  if (p.format == 'HLD6') return answer(6, p.channelCount);
  if (p.format == 'HLD3') return answer(6, 2 * p.channelCount);

  AppGlobals* const globals = GetAppGlobals_priv();
  // Held from the search to the adding, so that two threads cannot both miss and add the same
  // entry.
  const MutexHold hold(globals ? globals->audioPacketMutex : nullptr);
  if (globals && findEntry(*globals, properties, settings)) return noErr;
  // Without an answer from a codec the result is still noErr, and the packet fields keep what the
  // caller had in them.
  if (askDecompressor(properties, settings) && globals) addEntry(*globals, p, settings);
  return noErr;
}
