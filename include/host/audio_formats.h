// What a stream of sound looks like, which loudspeaker each of its channels is for, and what the host's audio
// format service knows about both.
#pragma once

#include <bit>

#include "host/mirel/string.h"
#include "host/types.h"

// Sizes are in bytes; 0 stands for one that varies or is not known.
struct AudioStreamBasicDescription {
  double sampleRate;
  OSType format;
  std::uint32_t formatFlags, bytesPerPacket, framesPerPacket, bytesPerFrame, channelsPerFrame, bitsPerChannel,
      reserved;
  constexpr bool operator==(const AudioStreamBasicDescription&) const = default;
};
static_assert(sizeof(AudioStreamBasicDescription) == 40);

// Of the format 'lpcm'. Other formats give their flags meanings of their own.
enum AudioFormatFlags : std::uint32_t {
  audioIsFloat = 0x1,
  audioIsBigEndian = 0x2,
  audioIsSigned = 0x4,
  audioIsPacked = 0x8,
  audioIsAlignedHigh = 0x10,
  audioIsNonInterleaved = 0x20,  // a buffer for each channel; the sizes are those of one channel
  audioIsNonMixable = 0x40,
  audioFlagsAreClear = 0x80000000,  // stands for "no flags" where 0 would mean "not said"
  audioIsNativeEndian = std::endian::native == std::endian::big ? audioIsBigEndian : 0,
};

struct AudioChannelDescription {
  std::uint32_t label, flags;
  float coordinates[3];
  constexpr bool operator==(const AudioChannelDescription&) const = default;
};
static_assert(sizeof(AudioChannelDescription) == 20);

enum AudioChannelLabel : std::uint32_t {
  audioChannelUnused = 0,
  audioChannelLeft = 1,
  audioChannelRight = 2,
  audioChannelCenter = 3,
  audioChannelMono = 42,
  audioChannelUsesCoordinates = 100,
  audioChannelDiscrete = 0x10000,  // and all labels with these upper bits: the channel of that number
};

// The tag says what the channels are: `count` descriptions that follow, the bits of the bitmap (bit 0 is
// label 1), or a known layout, whose number of channels its lower 16 bits tell.
struct AudioChannelLayout {
  std::uint32_t tag, bitmap, count;

  AudioChannelDescription* descriptions() { return reinterpret_cast<AudioChannelDescription*>(this + 1); }
  const AudioChannelDescription* descriptions() const {
    return reinterpret_cast<const AudioChannelDescription*>(this + 1);
  }
};
static_assert(sizeof(AudioChannelLayout) == 12);
constexpr std::uint64_t audioChannelLayoutSize(std::uint64_t channels) {
  return sizeof(AudioChannelLayout) + channels * sizeof(AudioChannelDescription);
}

enum AudioChannelLayoutTag : std::uint32_t {
  audioLayoutByDescriptions = 0,
  audioLayoutByBitmap = 0x10000,
  audioLayoutMono = 0x640001,
  audioLayoutStereo = 0x650002,
};

// A format with the settings of its codec, as the property 'flst' wants it.
struct AudioFormatInfo {
  AudioStreamBasicDescription description;
  const void* magicCookie;
  std::uint32_t magicCookieSize;
};
struct AudioFormatListItem {
  AudioStreamBasicDescription description;
  std::uint32_t layoutTag;
};

// Answers a question about a format. What each property takes as its specifier, and what it answers:
//   'cmpl'  the tag of a layout                        an AudioChannelLayout with descriptions
//   'cmpb'  the bitmap of a layout                     the same
//   'cmpt'  an AudioChannelLayout                      its tag
//   'lonm'  an AudioChannelLayout                      its name, a new string
//   'fnam'  an AudioStreamBasicDescription             the name of its format, a new string
//   'essd'  the elementary stream descriptor of        an AudioStreamBasicDescription
//           MPEG-4 sound
//   'esbr'  the same                                   its bits a second, a std::uint32_t
//   'flst'  an AudioFormatInfo                         AudioFormatListItems: the format, and before it richer
//                                                      ones that a better decoder makes of the same data
// `size` is the room for the value and receives its size. The result is 0 or a four-character code: 'prop'
// for an unknown property, '!siz' for a wrong size, '!dat' or 'fmt?' for what the service does not know.
std::int32_t AudioFormatGetProperty(OSType property, std::uint32_t specifierSize, const void* specifier,
                                    std::uint32_t* size, void* value);
std::int32_t AudioFormatGetPropertyInfo(OSType property, std::uint32_t specifierSize, const void* specifier,
                                        std::uint32_t* size);
