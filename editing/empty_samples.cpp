/*
 * Builds encoded samples of silence and of black pictures that fit a given sound or image
 * description. For sound, a packet of AAC or MP3 is written bit by bit, and other formats get one
 * frame filled with the byte that stands for zero. Pictures are made from the H.264 or H.265
 * settings in the description, from plain zero bytes, or by running a black offscreen world
 * through the codec. An empty result means that no such sample can be made.
 */
#include "editing/empty_samples.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "editing/black_h264.h"
#include "editing/black_h265.h"
#include "host/grevel.h"
#include "host/grevel/owned_world.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/single_images.h"
#include "kinemo/sound_descriptions.h"

namespace {

// A packet of AAC in which the bands of all channels are empty: they come one by one (s), in pairs (p), or with
// low tones only (l).
std::string silentPacket(std::uint32_t channels) {
  // The index is the channel count. Counts of 0 and 7 have no elements and give no packet, like
  // those above 8.
  constexpr std::array<std::string_view, 9> usualElements = {"",    "s",    "p", "sp",   "sps",
                                                             "spp", "sppl", "",  "spppl"};
  std::string bits;
  const auto add = [&](std::uint64_t value, int count) {
    // Highest bit first. The value has 64 bits because a pair asks for 35 zeros at once, and
    // shifting a 32-bit type that far is undefined.
    for (int i = count - 1; i >= 0; --i) bits += value >> i & 1 ? '1' : '0';
  };
  enum : unsigned { single = 0, pair = 1, low = 3, end = 7 };
  unsigned singles = 0, pairs = 0;
  if (channels >= usualElements.size() || usualElements[channels].empty()) return "";
  constexpr int headBits = 11, channelBits = 8 + 3;  // how the bands lie, and how loud the channel is
  for (const char element : usualElements[channels]) {
    const bool isPair = element == 'p';
    add(isPair ? pair : element == 'l' ? low : single, 3);
    // Elements of one kind are told apart by number: with four channels, "sps", the second s gets
    // 1.
    add(isPair ? pairs++ : element == 'l' ? 0 : singles++, 4);
    if (isPair) add(1, 1);  // both have their bands alike
    add(0, isPair ? headBits + 2 + 2 * channelBits : headBits + channelBits);
  }
  // Two channels make 3 + 4 + 1 + 35 + 3 = 46 bits, filled up to 48: in hexadecimal 21 00 00 00 00
  // 1C.
  add(end, 3);
  while (bits.size() % 8 != 0) bits += '0';
  std::string packet;
  for (std::size_t i = 0; i < bits.size(); i += 8)
    packet += static_cast<char>(std::stoi(bits.substr(i, 8), nullptr, 2));
  return packet;
}

// A packet of MP3 that has no bits for its bands.
SilentSample silentMP3(std::uint32_t rate, std::uint32_t channels) {
  constexpr std::array<std::uint32_t, 3> rates = {44100, 48000, 32000};  // and halves and quarters of them
  constexpr std::array<unsigned, 3> versions = {3, 2, 0};
  constexpr std::uint32_t bitRate = 32000;
  for (std::size_t version = 0; version < versions.size(); ++version) {
    for (std::size_t i = 0; i < rates.size(); ++i) {
      // 22050 is found as 44100 shifted by 1. A rate of 0 matches nothing, so the division below
      // cannot be by zero.
      if (rates[i] >> version != rate || channels < 1 || channels > 2) continue;
      const bool isWhole = version == 0;
      const std::uint32_t frames = isWhole ? 1152 : 576;
      // Rounded down, as the header's padding bit stays 0: at 44100, 144 * 32000 / 44100 gives 104
      // bytes.
      std::string bytes(frames / 8 * bitRate / rate, '\0');
      bytes[0] = '\xFF';
      bytes[1] = static_cast<char>(0xE3 | versions[version] << 3);
      // The same bit rate has index 1 in MPEG-1, but 4 in the versions for lower rates.
      bytes[2] = static_cast<char>((isWhole ? 1 : 4) << 4 | i << 2);
      bytes[3] = static_cast<char>(channels == 1 ? 0xC0 : 0);
      return {bytes, frames};
    }
  }
  return {};
}

}  // namespace

SilentSample silenceOf(SoundDescriptionHandle sound, TimeScale scale) {
  AudioStreamBasicDescription format{};
  // The frame counts answered below are also times in this scale only if one unit is one frame.
  if (KMSoundDescriptionGetProperty(sound, 'sdes', 'asbd', sizeof format, &format, nullptr) != noErr ||
      format.sampleRate != scale)
    return {};
  constexpr std::uint32_t framesOfAAC = 1024;
  if (format.format == 'aac ' && format.framesPerPacket == framesOfAAC) {
    const std::string packet = silentPacket(format.channelsPerFrame);
    return {packet, packet.empty() ? 0 : framesOfAAC};
  }
  if (format.format == '.mp3') return silentMP3(static_cast<std::uint32_t>(scale), format.channelsPerFrame);
  // Compressed formats usually have 0 here, so AAC and MP3 must come before this test.
  if (format.bytesPerFrame == 0) return {};
  const auto all = [&](int byte) {
    return SilentSample{std::string(format.bytesPerFrame, static_cast<char>(byte)), 1};
  };
  if (format.format == 'ulaw') return all(0xFF);
  if (format.format == 'alaw') return all(0xD5);
  if (format.format != 'lpcm') return {};
  if (format.formatFlags & (audioIsSigned | audioIsFloat)) return all(0);
  // Unsigned samples have their zero in the middle of the range. With 8 bits that is 0x80, but
  // with 16 it is 0x8000, which no repeated byte can make.
  return format.bitsPerChannel == 8 ? all(0x80) : SilentSample{};
}

std::string blackPictureOf(ImageDescriptionHandle image, std::size_t usualSize) {
  const bool isH264 = (*image)->codec == 'avc1';
  if (isH264 || (*image)->codec == 'hvc1' || (*image)->codec == 'hev1') {
    OwnedHandle settings;
    if (GetImageDescriptionExtension(image, settings.out(), isH264 ? 'avcC' : 'hvcC', 1) != noErr) return "";
    return isH264 ? blackPictureOfH264(bytesIn(settings)) : blackPictureOfH265(bytesIn(settings));
  }
  constexpr int leastDepth = 16, mostDepth = 32;  // others have colours of their own
  const std::int16_t depth = (*image)->depth;
  if (depth < leastDepth || depth > mostDepth || (*image)->width <= 0 || (*image)->height <= 0) return "";
  if ((*image)->codec == 'raw ') return std::string(usualSize, '\0');
  const Rect bounds{0, 0, (*image)->height, (*image)->width};
  const OSType codec = (*image)->codec;
  GWorldPtr made = nullptr;
  if (NewGWorld(&made, 32, &bounds, nullptr, nullptr, 0) != noErr) return "";
  const OwnedWorld world(made);
  const PixMapHandle pixels = GetPortPixMap(made);
  LockPixels(pixels);
  // Rows can be longer than the width needs, so the size is taken from the row bytes.
  std::memset(
      GetPixBaseAddr(pixels), 0,
      static_cast<std::size_t>(KMGetPixMapHandleRowBytes(pixels)) * static_cast<std::size_t>(bounds.bottom));
  constexpr std::uint32_t quality = 0x300;
  std::int32_t size = 0;
  const OwnedHandle owned(QRMemNewHandleClear(sizeof(ImageDescription)));
  if (!owned || GetMaxCompressionSize(pixels, &bounds, depth, quality, codec, anyCodec, &size) != noErr)
    return "";
  // Room for the largest result, since the call below is not told where the buffer ends. The
  // description then holds the true length, to which the string is cut.
  std::string bytes(static_cast<std::size_t>(size), '\0');
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
  const OSErr error = FCompressImage(pixels, &bounds, depth, quality, codec, anyCodec, nullptr, 0, 0, nullptr,
                                     nullptr, description, bytes.data());
  // Data of another depth would not fit the description that the picture is made for.
  if (error != noErr || (*description)->depth != depth) return "";
  bytes.resize(static_cast<std::size_t>(+(*description)->dataSize));
  return bytes;
}
