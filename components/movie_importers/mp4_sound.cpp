// The sound descriptions of other programs. Those of version 0 end with atoms in which the library does not
// look, such as
//
//   esds   the stream's kind and the settings of its decoder, as MPEG-4 has them
//   chan   where the channels are heard
//
// In version 1 settings lie in the extension 'wave', which begins with the format ('frma') and ends with an
// atom without a type. Version 2 has room for rates above 65,535 Hz.
#include <bit>

#include "atoms.h"
#include "mp4_movie_atom.h"

namespace {

// Places in a description behind its size and format.
constexpr std::size_t versionPlace = 8, channelsPlace = 16, compressionPlace = 20, ratePlace = 24,
                      plainSize = 28;

// Descriptions of AC-3 and E-AC-3 always tell of two channels. How many there are, an atom of their own says: 3 bits
// for the loudspeakers, and one for that of low frequencies.
std::uint32_t channelsOfAC3(std::uint64_t bits) {
  constexpr std::uint8_t channels[] = {2, 1, 2, 3, 3, 4, 4, 5};
  return channels[bits >> 1 & 7] + static_cast<std::uint32_t>(bits & 1);
}

// Of one sample; 0 for sound that is compressed.
std::uint32_t bytesPerSample(OSType format, std::uint32_t bits) {
  switch (format) {
    case 0:
    case 'NONE':
    case 'raw ':
    case 'twos':
    case 'sowt':
      return bits / 8;
    case 'in24':
      return 3;
    case 'in32':
    case 'fl32':
      return 4;
    case 'fl64':
      return 8;
    default:
      return 0;
  }
}

// Frames in a packet, bytes in one of a channel and of all channels, bytes in a sample.
std::string packetFields(OSType format, std::uint32_t frames, std::string_view plain) {
  Fields fields(plain.substr(channelsPlace));
  const auto channels = static_cast<std::uint32_t>(fields.next(2));
  const std::uint32_t size = bytesPerSample(format, static_cast<std::uint32_t>(fields.next(2)));
  return size ? bytesOf(1) + bytesOf(size) + bytesOf(size * channels) + bytesOf(size)
              : bytesOf(frames) + bytesOf(0) + bytesOf(0) + bytesOf(2);
}

// The fixed part of version 2, whose first fields have the same values in every description.
std::string withHighRate(std::string_view plain, std::uint32_t rate, std::uint32_t frames) {
  constexpr std::uint32_t fixedSize = 72, always7F000000 = 0x7F000000;
  const std::uint64_t channels = Fields(plain.substr(channelsPlace)).next(2);
  return std::string(plain.substr(0, versionPlace)) + bytesOf(2, 2) +
         std::string(plain.substr(versionPlace + 2, channelsPlace - versionPlace - 2)) + bytesOf(3, 2) +
         bytesOf(16, 2) + bytesOf(0xFFFE, 2) + bytesOf(0, 2) + bytesOf(0x10000) + bytesOf(fixedSize) +
         bytesOf(std::bit_cast<std::uint64_t>(static_cast<double>(rate)), 8) + bytesOf(channels) +
         bytesOf(always7F000000) + bytesOf(0, 8) + bytesOf(0) + bytesOf(frames);
}

std::string convertDescription(OSType format, std::string_view contents, std::uint32_t highRate) {
  constexpr std::uint64_t mpeg2Layers = 0x69, mpeg1Layers = 0x6B;
  const std::string_view plain = contents.substr(0, plainSize);
  if (contents.size() < plainSize + atomHeadSize ||
      plain.substr(versionPlace, 2) != std::string_view("\0\0", 2))
    return makeAtom(format, contents);
  std::string settings, others, made(plain);
  std::uint64_t objectType = 0;
  const bool isPlain = bytesPerSample(format, 16) > 0;
  forEachAtom(contents.substr(plainSize), [&](OSType type, std::string_view atom) {
    if (type == 'esds') objectType = objectTypeOf(atom);
    if (type == 'dac3') made.replace(channelsPlace, 2, bytesOf(channelsOfAC3(Fields(atom).next(3) >> 10), 2));
    if (type == 'dec3') made.replace(channelsPlace, 2, bytesOf(channelsOfAC3(Fields(atom).next(4)), 2));
    (isPlain || type == 'chan' || type == 'wave' ? others : settings) += makeAtom(type, atom);
    return true;
  });
  std::uint32_t frames = 0;
  if (objectType == mpeg2Layers || objectType == mpeg1Layers) {
    format = '.mp3';
    frames = objectType == mpeg1Layers ? 1152 : 576;
    settings.clear();
  }
  if (!settings.empty()) {
    const std::string name = format == 'mp4a' ? makeAtom('mp4a', bytesOf(0)) : "";
    others = makeAtom('wave', makeAtom('frma', bytesOf(format)) + name + settings + makeAtom(0, "")) + others;
  }
  if (highRate > 0 && !isPlain && Fields(plain.substr(ratePlace)).next(2) == 0)
    return makeAtom(format, withHighRate(made, highRate, frames) + others);
  made.replace(versionPlace, 2, bytesOf(1, 2));
  if (!isPlain) made.replace(compressionPlace, 2, bytesOf(0xFFFE, 2));  // packets of different sizes
  return makeAtom(format, made + packetFields(format, frames, plain) + others);
}

}  // namespace

std::uint64_t objectTypeOf(std::string_view esds) {
  constexpr std::uint64_t streamTag = 3, decoderTag = 4;
  Fields fields(esds);
  fields.next();
  const auto begins = [&](std::uint64_t tag) {
    const bool isIt = fields.next(1) == tag;
    while (fields.next(1) & 0x80) continue;  // its size, 7 bits in each byte
    return isIt;
  };
  if (!begins(streamTag)) return 0;
  fields.next(2);
  const std::uint64_t flags = fields.next(1);
  if (flags & 0x80) fields.next(2);               // the stream that it needs
  if (flags & 0x40) fields.next(fields.next(1));  // where it is
  if (flags & 0x20) fields.next(2);               // its clock
  return begins(decoderTag) ? fields.next(1) : 0;
}

std::string convertSoundDescriptions(std::string_view contents, std::uint32_t highRate) {
  constexpr std::size_t headSize = 8;
  std::string made(contents.substr(0, headSize));
  if (contents.size() < headSize) return made;
  forEachAtom(contents.substr(headSize), [&](OSType format, std::string_view description) {
    made += convertDescription(format, description, highRate);
    return true;
  });
  return made;
}
