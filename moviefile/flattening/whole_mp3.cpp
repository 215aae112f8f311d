/*
 * Reads the header and settings of one MP3 packet, and can rebuild it so that it no longer needs
 * bytes from the packets before it. The constructor takes the packet apart once; withAll then
 * joins the borrowed bytes with the packet's own data and looks for the lowest bitrate at which a
 * packet has room for them. What cannot be read or does not fit gives an empty string.
 */
#include "moviefile/flattening/whole_mp3.h"

#include <array>
#include <cstdint>
#include <utility>

namespace {

constexpr std::size_t headerSize = 4;
constexpr std::array<std::array<unsigned, 15>, 2> kilobits = {
    {{0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
     {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320}}};
constexpr std::array<unsigned, 3> rates = {44100, 48000, 32000};  // and halves and quarters of them

}  // namespace

// Counts from the highest bit of the first byte. The caller keeps the place inside the packet.
unsigned PacketOfMP3::bitsAt(std::size_t place, int count) const {
  unsigned value = 0;
  for (; count > 0; --count, ++place)
    value = value << 1 | (static_cast<std::uint8_t>(bytes_[place / 8]) >> (7 - place % 8) & 1U);
  return value;
}

PacketOfMP3::PacketOfMP3(std::string bytes) : bytes_(std::move(bytes)) {
  constexpr std::size_t mostBefore = headerSize + 2 + 32;
  // The longest header, sum and settings take 4 + 2 + 32 = 38 bytes, so no later read leaves the
  // packet. One that is shorter or not layer III keeps missing_ at 0 and has no data.
  if (bytes_.size() < mostBefore || bitsAt(0, 11) != 0x7FF || bitsAt(13, 2) != 1) {
    dataPlace_ = bytes_.size();
    return;
  }
  isWholeRate_ = bitsAt(11, 2) == 3;
  isMono_ = bitsAt(24, 2) == 3;
  const std::size_t channels = isMono_ ? 1 : 2, settings = headerSize + (bitsAt(15, 1) ? 0 : 2);
  dataPlace_ = settings + (isWholeRate_ ? (isMono_ ? 17 : 32) : (isMono_ ? 9 : 17));
  missing_ = bitsAt(8 * settings, isWholeRate_ ? 9 : 8);
  // How long the data of each channel is comes first in its settings.
  const std::size_t first = isWholeRate_ ? (isMono_ ? 9 + 5 + 4 : 9 + 3 + 8) : (isMono_ ? 8 + 1 : 8 + 2);
  // In whole-rate stereo the four lengths start at bits 20, 79, 138 and 197 of the settings.
  const std::size_t size = isWholeRate_ ? 59 : 63, count = isWholeRate_ ? 2 * channels : channels;
  std::size_t bits = 0;
  for (std::size_t i = 0; i < count; ++i) bits += bitsAt(8 * settings + first + i * size, 12);
  own_ = (bits + 7) / 8;
}

std::string PacketOfMP3::withAll(const std::string& before) const {
  if (missing_ == 0 || before.size() < missing_) return "";
  const unsigned rate = bitsAt(20, 2);
  if (rate >= rates.size()) return "";
  const std::string data = before.substr(before.size() - missing_) + bytes_.substr(dataPlace_);
  if (own_ > data.size()) return "";
  const std::size_t settings = headerSize + (bitsAt(15, 1) ? 0 : 2),
                    dataPlace = headerSize + dataPlace_ - settings;
  const unsigned version = isWholeRate_ ? 0 : bitsAt(11, 2) == 2 ? 1 : 2;
  // Where it has no room for all, it is silent, and the next ones are whole.
  for (const std::string& own : {data.substr(0, own_), std::string()}) {
    for (std::size_t index = 1; index < kilobits[0].size(); ++index) {
      // With 500 bytes to hold at a rate of 44100, 128 kilobits give 417 bytes and 160 give 522,
      // so index 10 is taken and 22 zeros fill the gap.
      const std::size_t size =
          (isWholeRate_ ? 144000 : 72000) * kilobits[isWholeRate_][index] / (rates[rate] >> version);
      const std::size_t used = dataPlace + own.size() + data.size() - own_;
      if (size < used) continue;
      std::string whole =
          bytes_.substr(0, headerSize) + (own.empty() ? std::string(dataPlace - headerSize, '\0')
                                                      : bytes_.substr(settings, dataPlace - headerSize));
      whole[1] = static_cast<char>(whole[1] | 1);  // without a sum
      // The padding bit is cleared, as size is worked out without the extra byte.
      whole[2] = static_cast<char>(index << 4 | rate << 2 | (whole[2] & 1));
      whole[headerSize] = 0;
      if (isWholeRate_) whole[headerSize + 1] = static_cast<char>(whole[headerSize + 1] & 0x7F);
      // The next packets count from its end.
      return whole + own + std::string(size - used, '\0') + data.substr(own_);
    }
  }
  return "";
}
