// Sound in 4 bits a sample, as WAVE files have it: each number is a step up or down, and says how large the
// next ones are. A block begins anew, with a sample and a size for each channel.
#include <algorithm>
#include <array>
#include <cstdint>

#include "host/sound_codecs.h"

namespace {

// Turns blocks of 4-bit numbers into interleaved float samples. An instance keeps only the channel
// count, which initialize must set before decode accepts a block. For each channel decode builds a
// Channel from the four-byte head and feeds it that channel's numbers in stored order. Nothing is
// carried from one block to the next, so reset has nothing to undo.
constexpr std::array<std::int16_t, 89> steps{
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};

class Channel {
 public:
  // The level is signed, low byte first. The third byte is an index into steps and may hold up to
  // 255, so it is limited to 88, the last entry; the fourth byte is not read.
  explicit Channel(const std::uint8_t* head)
      : level_(static_cast<std::int16_t>(head[0] | head[1] << 8)), size_(std::min<int>(head[2], last)) {}

  float level() const { return static_cast<float>(level_) * 0x1p-15f; }
  void move(unsigned number) {
    // Numbers whose lower three bits are 0 to 3 shrink the step, 4 to 7 enlarge it. From level 0
    // and size 0, number 7 moves by 15 * 7 / 8 = 13 and leaves size 8, a step of 16; number 15
    // moves by -13 instead.
    constexpr std::int8_t changes[] = {-1, -1, -1, -1, 2, 4, 6, 8};
    // The middle of what the number stands for, in quarters of the step.
    const int distance = static_cast<int>(2 * (number & 7) + 1) * steps[static_cast<std::size_t>(size_)] / 8;
    level_ = std::clamp(number & 8 ? level_ - distance : level_ + distance, INT16_MIN, INT16_MAX);
    size_ = std::clamp(size_ + changes[number & 7], 0, last);
  }

 private:
  static constexpr int last = steps.size() - 1;
  int level_, size_;
};

constexpr std::int32_t damagedPacket = 'bada';
constexpr std::uint32_t word = 4;  // the head of a channel, and eight numbers of it

struct Decoder {
  std::uint32_t channels = 0;
};

OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Decoder);
  return noErr;
}
OSErr close(Decoder* decoder, ComponentInstance) {
  delete decoder;
  return noErr;
}
std::int32_t initialize(Decoder* decoder, const AudioStreamBasicDescription* from, Word) {
  decoder->channels = from->channelsPerFrame;
  return 0;
}

std::int32_t decode(Decoder* decoder, const std::uint8_t* block, std::uint32_t blockSize, float* samples,
                    std::uint32_t* size) {
  const std::uint32_t channels = decoder->channels, row = word * channels, room = *size;
  *size = 0;
  if (channels == 0 || blockSize < row) return damagedPacket;
  // The head's row counts for one frame and each later row for eight. A stereo block of 2048 bytes
  // has rows of 8, so 255 words and 2041 frames; bytes that fill no whole row are ignored.
  const std::uint32_t words = blockSize / row - 1, frames = 8 * words + 1;
  if (std::uint64_t{frames} * channels * sizeof(float) > room) return damagedPacket;
  for (std::uint32_t i = 0; i < channels; ++i) {
    Channel channel(block + std::size_t{i} * word);
    float* to = samples + i;
    *to = channel.level();
    for (std::uint32_t at = 1; at <= words; ++at) {
      const std::uint8_t* const numbers = block + std::size_t{at} * row + std::size_t{i} * word;
      for (unsigned n = 0; n < 2 * word; ++n) {
        // The lower half of a byte comes first. Stepping by the channel count leaves the places
        // between for the other channels.
        channel.move(numbers[n / 2] >> 4 * (n % 2) & 0xF);
        *(to += channels) = channel.level();
      }
    }
  }
  *size = static_cast<std::uint32_t>(std::size_t{frames} * channels * sizeof(float));
  return 0;
}
std::int32_t reset(Decoder*) { return 0; }

constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {closeComponentSelector, receiveCall<close>},
                                             {audioCodecInitializeSelector, receiveCall<initialize>},
                                             {audioCodecDecodeSelector, receiveCall<decode>},
                                             {audioCodecResetSelector, receiveCall<reset>}};

const ComponentRegistration registrations[] = {
    {{'adec', 0x6D730011, 'vlmr', componentIsThreadSafe}, 1, "IMA sound in blocks", operations},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
