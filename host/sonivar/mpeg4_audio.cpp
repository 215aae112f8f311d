// MPEG-4 sound: its elementary stream descriptor (ISO/IEC 14496-1) holds the settings of the decoder
// (ISO/IEC 14496-3), which say what the stream looks like.
#include <algorithm>
#include <optional>

#include "host/sonivar/format_service.h"
#include "host/stream_descriptors.h"

namespace {

// Kinds of MPEG-4 sound. The second and third add high frequencies, and stereo, to plain AAC.
enum : std::uint32_t { lowComplexity = 2, bandReplication = 5, lowDelay = 23, parametricStereo = 29 };

// Reads what is there; behind the end there are zeroes, and `isComplete` is false.
class BitReader {
 public:
  // Bits are taken from the highest of each byte to the lowest. The bytes 0x12 0x10 give 00010,
  // 0100, 0010 and 0: object type 2, rate number 4 (44100), arrangement 2 (stereo) and long
  // frames.
  explicit BitReader(DescriptorBytes bytes) : bytes_(bytes) {}
  std::uint32_t take(int count) {
    std::uint32_t value = 0;
    for (; count > 0; --count, ++at_) {
      // The position moves on behind the end too, so that callers can take a whole group of fields
      // and ask `isComplete` once afterwards.
      const std::uint32_t bit = at_ / 8 < bytes_.size() ? bytes_[at_ / 8] >> (7 - at_ % 8) & 1 : 0;
      value = value << 1 | bit;
    }
    return value;
  }
  bool isComplete() const { return at_ <= bytes_.size() * 8; }

 private:
  DescriptorBytes bytes_;
  std::size_t at_ = 0;
};

std::uint32_t takeObjectType(BitReader& bits) {
  const std::uint32_t type = bits.take(5);
  // The value 31 says that the type is too large for 5 bits; 6 more bits follow, and a 2 in them
  // means type 34.
  return type == 31 ? 32 + bits.take(6) : type;
}

std::uint32_t takeSampleRate(BitReader& bits) {
  static constexpr std::uint32_t rates[16] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                              22050, 16000, 12000, 11025, 8000,  7350};
  // The numbers 13 and 14 have no rate and give 0, which `readAudioSettings` refuses. With 15 the
  // rate itself follows.
  const std::uint32_t index = bits.take(4);
  return index == 15 ? bits.take(24) : rates[index];
}

struct AudioSettings {
  // The core values are what a decoder of the plain stream yields. `rate` differs from `coreRate`
  // only where the stream says that high frequencies are added.
  std::uint32_t objectType, coreObjectType, coreRate, rate, channels, coreFrames;
  std::uint32_t layoutTag;  // the order of the channels in packets; 0: not known
};

// Streams whose channels have no number of their own, such as those with loudspeakers at the sides, list
// them: one or two for each element.
std::uint32_t countListedChannels(BitReader& bits) {
  // The reader must stand right behind the bit for short frames, which `readAudioSettings` has
  // taken. Skipped fields have to be taken in full, or the counts after them would be wrong.
  if (bits.take(1)) bits.take(14);  // the delay of a core coder
  bits.take(1 + 4 + 2 + 4);         // an extension, then the list's number, kind and rate
  // The order in which the two calls run is not fixed, but their sum is the same either way.
  std::uint32_t elements = bits.take(4) + bits.take(4);
  elements += bits.take(4);
  const std::uint32_t lowFrequencies = bits.take(2);
  bits.take(3 + 4);  // other data
  for (const int size : {4, 4, 3}) {
    if (bits.take(1)) bits.take(size);  // how to mix it down
  }
  // One channel is counted for each element, and the loop adds another where its bit marks a pair.
  // With a single element, two pairs and one channel of low frequencies that is 3 + 1 + 2 = 6.
  std::uint32_t channels = elements + lowFrequencies;
  for (; elements > 0; --elements) {
    channels += bits.take(1);
    bits.take(4);
  }
  // Zero stands for not known; `listFormats` then takes the number from the description it was
  // given.
  return bits.isComplete() ? channels : 0;
}

std::optional<AudioSettings> readAudioSettings(DescriptorBytes bytes) {
  // The index is the arrangement of 4 bits. Zero means that the channels are listed in the stream,
  // or that the arrangement has no entry here.
  static constexpr std::uint8_t channels[16] = {0, 1, 2, 3, 4, 5, 6, 8, 0, 0, 0, 7, 8, 24, 8};
  // Programs do not agree on those with more.
  static constexpr std::uint32_t layouts[16] = {
      0, audioLayoutMono, audioLayoutStereo, 114 << 16 | 3, 116 << 16 | 4, 120 << 16 | 5, 124 << 16 | 6};
  BitReader bits(bytes);
  AudioSettings settings{};
  settings.objectType = settings.coreObjectType = takeObjectType(bits);
  settings.coreRate = settings.rate = takeSampleRate(bits);
  const std::uint32_t arrangement = bits.take(4);
  settings.channels = channels[arrangement];
  settings.layoutTag = layouts[arrangement];
  // Such a stream names its outer type first, then the rate of the core, and only behind the
  // arrangement the full rate and the type of the core. A stream of type 5 may so have 22050 as
  // `coreRate` and 44100 as `rate`.
  if (settings.objectType == bandReplication || settings.objectType == parametricStereo) {
    settings.rate = takeSampleRate(bits);
    settings.coreObjectType = takeObjectType(bits);
  }
  const bool hasShortFrames = bits.take(1) != 0;
  settings.coreFrames =
      settings.coreObjectType == lowDelay ? (hasShortFrames ? 480 : 512) : (hasShortFrames ? 960 : 1024);
  // This comes before the list of channels, so a list that is cut short costs only the number of
  // channels and not all settings. A `coreRate` of zero must not get through, as `describeAs`
  // divides by it.
  if (!bits.isComplete() || settings.coreRate == 0 || settings.rate == 0) return std::nullopt;
  if (arrangement == 0) settings.channels = countListedChannels(bits);
  return settings;
}

std::optional<AudioSettings> readElementaryStream(DescriptorBytes bytes) {
  const std::optional<DescriptorBytes> settings = findDecoderSettings(bytes);
  return settings ? readAudioSettings(*settings) : std::nullopt;
}

AudioFormatListItem describeAs(OSType format, const AudioSettings& settings) {
  const bool isCore = format != 'aach' && format != 'aacp';
  AudioFormatListItem item{};
  AudioStreamBasicDescription& description = item.description;
  description.format = format;
  description.sampleRate = isCore ? settings.coreRate : settings.rate;
  // A packet lasts equally long at either rate: 1024 frames at 22050 become 2048 at 44100. The
  // product is taken in 64 bits, because a rate of 24 bits times 1024 does not fit into 32.
  description.framesPerPacket = isCore ? settings.coreFrames
                                       : static_cast<std::uint32_t>(std::uint64_t{settings.coreFrames} *
                                                                    settings.rate / settings.coreRate);
  // Parametric stereo makes two channels even where the settings say one.
  description.channelsPerFrame = format == 'aacp' ? 2 : settings.channels;
  item.layoutTag = settings.layoutTag;
  // One and two channels have one usual order each, so these tags also serve when the number came
  // from a list or from the caller.
  if (description.channelsPerFrame == 1) item.layoutTag = audioLayoutMono;
  if (description.channelsPerFrame == 2) item.layoutTag = audioLayoutStereo;
  return item;
}

// All that decoders can make of a stream, the best first.
std::vector<AudioFormatListItem> describeAll(const AudioSettings& settings) {
  std::vector<AudioFormatListItem> items;
  if (settings.objectType == parametricStereo) items.push_back(describeAs('aacp', settings));
  // The types are compared as well as the rates, since a stream may name band replication and give
  // the same rate twice.
  if (settings.rate != settings.coreRate || settings.objectType != settings.coreObjectType) {
    items.push_back(describeAs('aach', settings));
  }
  items.push_back(describeAs(settings.coreObjectType == lowDelay ? 'aacl' : 'aac ', settings));
  return items;
}

AudioBytes bytesOf(const std::vector<AudioFormatListItem>& items) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(items.data());
  return AudioBytes(bytes, bytes + items.size() * sizeof items[0]);
}

}  // namespace

// Describes the core of the stream as 'aac ', whatever is added to it; the outer object type is
// left in the flags. On failure `value` is not touched.
std::int32_t describeElementaryStream(const AudioBytes& specifier, AudioBytes* value) {
  const std::optional<AudioSettings> settings = readElementaryStream(specifier);
  if (!settings) return badAudioData;
  AudioStreamBasicDescription description = describeAs('aac ', *settings).description;
  description.formatFlags = settings->objectType;
  *value = ::bytesOf(description);
  return 0;
}

std::int32_t findBitRate(const AudioBytes& specifier, AudioBytes* value) {
  const std::optional<DescriptorBytes> rates = skipInDescriptor(findDecoderOfStream(specifier), 5);
  if (!rates) return badAudioData;
  BitReader bits(*rates);
  // The two are initialized from left to right, so the greatest rate is taken from the stream
  // before the average.
  const std::uint32_t most = bits.take(32), average = bits.take(32);
  const std::uint32_t rate = average != 0 ? average : most;  // some writers know only one of them
  if (!bits.isComplete() || rate == 0) return badAudioData;
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&rate);
  value->assign(bytes, bytes + sizeof rate);
  return 0;
}

// Lists the forms in which the stream can be decoded, ending with the one that was asked for.
// Without a cookie, or with one that cannot be read, the answer is the caller's own description.
std::int32_t listFormats(const AudioBytes& specifier, AudioBytes* value) {
  AudioFormatInfo info;
  if (specifier.size() < sizeof info) return badAudioSpecifierSize;
  // The bytes are copied because nothing says that they are aligned for the structure. The cookie
  // itself is not among them; `info` holds its address, which must be valid during the call.
  std::memcpy(&info, specifier.data(), sizeof info);
  const OSType format = info.description.format;
  std::vector<AudioFormatListItem> items;
  if (info.magicCookie) {
    const DescriptorBytes cookie{static_cast<const std::uint8_t*>(info.magicCookie), info.magicCookieSize};
    if (std::optional<AudioSettings> settings = readElementaryStream(cookie)) {
      if (settings->channels == 0) settings->channels = info.description.channelsPerFrame;
      items = describeAll(*settings);
      const auto asked = std::find_if(items.begin(), items.end(), [&](const AudioFormatListItem& each) {
        return each.description.format == format;
      });
      // For a stream with parametric stereo, 'aach' leaves 'aacp' and 'aach', and 'aac ' leaves
      // all three. A format that the stream cannot have empties the list, and the description is
      // taken as it came.
      if (asked == items.end()) {
        items.clear();
      } else {
        items.erase(asked + 1, items.end());
      }
    }
  }
  if (items.empty()) items.push_back({info.description, 0});
  *value = bytesOf(items);
  return 0;
}
