// Reading and writing uncompressed samples.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "host/sound_samples.h"

namespace {

// How one number lies in memory.
struct Form {
  // The two differ for 24 bits in 4 bytes, for example; `isHigh` then says whether the bits lie at
  // the top of the container. `swaps` is relative to the order of this machine.
  std::uint32_t container, bits;  // bytes that it takes, bits that count
  bool isFloat, isSigned, swaps, isHigh;
  std::uint32_t step;                              // bytes from one frame to the next
  const std::array<float, 256>* levels = nullptr;  // of each byte, where they do not grow evenly
};

// µ-law and A-law: a sign, the power of two, and where between that and the next one.
constexpr float levelInMuLaw(unsigned byte) {
  // The bias is in the sum before the shift and is taken off after it, so that the steps join
  // without a gap. Byte 0xFF gives 132 - 132 = 0, and byte 0x00 gives 132 - (252 << 7) = -32124,
  // before the division by 32768.
  constexpr int bias = 0x84;
  const unsigned inverted = ~byte;
  const int level = static_cast<int>(((inverted & 0xF) << 3) + bias) << (inverted >> 4 & 7);
  return static_cast<float>(inverted & 0x80 ? bias - level : level - bias) * 0x1p-15f;
}
constexpr float levelInALaw(unsigned byte) {
  // Every second bit is stored inverted. Byte 0xD5 becomes 0x80, which has power 0 and step 8, and
  // gives +8; 0x55 becomes 0 and gives -8. No byte gives exactly zero.
  const unsigned even = byte ^ 0x55, power = even >> 4 & 7;
  const int step = static_cast<int>((even & 0xF) << 4) + 8;
  const int level = power == 0 ? step : (step + 0x100) << (power - 1);
  return static_cast<float>(even & 0x80 ? level : -level) * 0x1p-15f;
}
// A table of 256 levels for each law, computed at compile time, so that reading a sample is one
// access to memory.
template <float level(unsigned)>
constexpr auto levels = [] {
  std::array<float, 256> all{};
  for (unsigned byte = 0; byte < all.size(); ++byte) all[byte] = level(byte);
  return all;
}();
const std::array<float, 256>* levelsOf(OSType format) {
  if (format == 'ulaw') return &levels<levelInMuLaw>;
  return format == 'alaw' ? &levels<levelInALaw> : nullptr;
}

Form formOf(const AudioStreamBasicDescription& format) {
  const bool isInterleaved = !(format.formatFlags & audioIsNonInterleaved);
  // A buffer that holds a single channel counts as one, whatever the format says about the others.
  // At least 1 also keeps the division below valid.
  const std::uint32_t channels = std::max(isInterleaved ? format.channelsPerFrame : 1u, 1u);
  // Their descriptions need not say how long a frame is.
  if (const auto* const levels = levelsOf(format.format))
    return {1, 8, false, false, false, true, channels, levels};
  // This is exact only if the frame divides evenly among the channels, which
  // `AudioSamplesAreReadable` checks before it comes here.
  const std::uint32_t container = format.bytesPerFrame / channels;
  const bool isBig = format.formatFlags & audioIsBigEndian;
  // Bits that fill their container count as high, whether or not the flag is set; there is nothing
  // to move in either case.
  return {container,
          format.bitsPerChannel,
          (format.formatFlags & audioIsFloat) != 0,
          (format.formatFlags & audioIsSigned) != 0,
          isBig != (std::endian::native == std::endian::big),
          (format.formatFlags & audioIsAlignedHigh) != 0 || format.bitsPerChannel == 8 * container,
          format.bytesPerFrame};
}

// Goes through bytes because a sample may begin at any address, where reading a `T` directly would
// not be allowed.
template <typename T>
T load(const std::uint8_t* from, bool swaps) {
  std::uint8_t bytes[sizeof(T)];
  std::memcpy(bytes, from, sizeof bytes);
  if (swaps) std::reverse(bytes, bytes + sizeof bytes);
  return std::bit_cast<T>(bytes);
}
template <typename T>
void save(std::uint8_t* to, T value, bool swaps) {
  auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof(T)>>(value);
  if (swaps) std::reverse(bytes.begin(), bytes.end());
  std::memcpy(to, bytes.data(), sizeof bytes);
}

// 3 bytes in the machine's order or the other.
std::uint32_t load24(const std::uint8_t* from, bool swaps) {
  // Swapping on a little-endian machine means big-endian data, and the other way round. The result
  // lies in the lower 24 bits, and `readChannel` moves it up.
  const bool isBig = swaps != (std::endian::native == std::endian::big);
  return isBig ? from[0] << 16 | from[1] << 8 | from[2] : from[2] << 16 | from[1] << 8 | from[0];
}
void save24(std::uint8_t* to, std::uint32_t value, bool swaps) {
  const bool isBig = swaps != (std::endian::native == std::endian::big);
  // Takes the lowest byte first and puts it last for big-endian data. The highest byte of `value`
  // is dropped.
  for (int i = 0; i < 3; ++i) to[isBig ? 2 - i : i] = static_cast<std::uint8_t>(value >> 8 * i);
}

// Several numbers at once, on every machine.
using FourFloats = float __attribute__((vector_size(16)));
using FourNumbers = std::int32_t __attribute__((vector_size(16)));
using FourShorts = std::int16_t __attribute__((vector_size(8)));
using EightShorts = std::uint16_t __attribute__((vector_size(16)));

// Sound of nearly all films and devices: 16 bits, or floats of the machine.
bool isOfShorts(const Form& form) {
  // `bits` and `container` agree here, so no shift is needed; the order of bytes may still be
  // either one.
  return !form.isFloat && form.container == 2 && form.bits == 16 && form.isSigned;
}
bool isOfFloats(const Form& form) { return form.isFloat && form.container == sizeof(float) && !form.swaps; }

void putInOrder(EightShorts* numbers, bool swaps) {
  // The elements have no sign, so the shift to the right brings in zeroes and the two halves can
  // simply be joined.
  if (swaps) *numbers = *numbers << 8 | *numbers >> 8;
}

template <typename Load>
void readEach(const std::uint8_t* from, std::uint32_t step, std::uint32_t count, float* to, Load loadOne) {
  for (std::uint32_t i = 0; i < count; ++i) to[i] = static_cast<float>(loadOne(from + std::size_t{i} * step));
}

// Two channels side by side. Answers how many frames that were.
std::uint32_t readStereo(const Form& form, const std::uint8_t* from, std::uint32_t frames,
                         float* const* channels) {
  // Goes in steps of four frames and leaves up to three to `readChannel`: of 10 frames it does 8.
  // Forms other than the two usual ones give 0, and everything is left. The frames must lie
  // without gaps, which `forAllChannels` makes sure of.
  std::uint32_t done = 0;
  const auto readFour = [&](auto load) {
    for (; done + 4 <= frames; done += 4) {
      FourFloats left, right;
      load(from + std::size_t{done} * form.step, &left, &right);
      std::memcpy(channels[0] + done, &left, sizeof left);
      std::memcpy(channels[1] + done, &right, sizeof right);
    }
  };
  if (isOfFloats(form)) {
    readFour([](const auto* at, FourFloats* left, FourFloats* right) {
      FourFloats two[2];
      // Four frames are eight floats in turn, left and right. The even ones go to the left channel
      // and the odd ones to the right.
      std::memcpy(two, at, sizeof two);
      *left = __builtin_shufflevector(two[0], two[1], 0, 2, 4, 6);
      *right = __builtin_shufflevector(two[0], two[1], 1, 3, 5, 7);
    });
  } else if (isOfShorts(form)) {
    readFour([&](const auto* at, FourFloats* left, FourFloats* right) {
      EightShorts numbers;
      std::memcpy(&numbers, at, sizeof numbers);
      // Each pair is a number of 32 bits, and the half that counts moves to its top.
      putInOrder(&numbers, form.swaps);
      // The bytes are put in order first, since the halves of a pair can be told apart only when
      // each number is right.
      const auto pairs = std::bit_cast<FourNumbers>(numbers);
      // One half is shifted up and the other stays where it is, with the lower half cleared. A
      // sample of 0x4000 becomes 0x40000000, and times 2^-31 that is 0.5. On a little-endian
      // machine the low half is the left channel.
      const FourNumbers low = pairs << 16, high = pairs & -0x10000;
      constexpr bool isBig = std::endian::native == std::endian::big;
      *left = __builtin_convertvector(isBig ? high : low, FourFloats) * 0x1p-31f;
      *right = __builtin_convertvector(isBig ? low : high, FourFloats) * 0x1p-31f;
    });
  }
  return done;
}

// Picks one loop for the whole channel, so the form is not tested again for each sample. The
// levels come first, as their forms leave the other fields without use.
void readChannel(const Form& form, const std::uint8_t* from, std::uint32_t count, float* to) {
  const auto read = [&](auto loadOne) { readEach(from, form.step, count, to, loadOne); };
  const bool swaps = form.swaps;
  if (form.levels) return read([&](const auto* at) { return (*form.levels)[*at]; });
  if (form.isFloat && form.container == 8)
    return read([&](const auto* at) { return load<double>(at, swaps); });
  // The mix itself: nothing is to be converted.
  if (form.isFloat && !swaps && form.step == sizeof(float))
    return void(std::memcpy(to, from, count * sizeof(float)));
  if (form.isFloat && !swaps) return read([](const auto* at) { return load<float>(at, false); });
  if (form.isFloat) return read([](const auto* at) { return load<float>(at, true); });
  // The number moves to the top of 32 bits; without a sign its middle is silence.
  const std::uint32_t shift = 32 - (form.isHigh ? 8 * form.container : form.bits);
  // Flipping the top bit turns a number without a sign into one with it: 0x80 in one byte moves to
  // 0x80000000 and becomes 0.
  const std::uint32_t middle = form.isSigned ? 0 : 0x80000000;
  // Moving the number up puts its sign at the top and pushes out whatever lies above it in the
  // container. With 24 low bits in 4 bytes the shift is 8; with 20 high bits in 3 bytes it is also
  // 8, the distance from the container to 32.
  const auto level = [=](std::uint32_t number) {
    return static_cast<float>(static_cast<std::int32_t>(number << shift ^ middle)) * 0x1p-31f;
  };
  switch (form.container) {
    case 1:
      return read([&](const auto* at) { return level(*at); });
    case 2:
      return swaps ? read([&](const auto* at) { return level(load<std::uint16_t>(at, true)); })
                   : read([&](const auto* at) { return level(load<std::uint16_t>(at, false)); });
    case 3:
      return read([&](const auto* at) { return level(load24(at, swaps)); });
    // Four bytes are left, as `AudioSamplesAreReadable` admits no larger container for whole
    // numbers.
    default:
      return read([&](const auto* at) { return level(load<std::uint32_t>(at, swaps)); });
  }
}

template <typename Save>
void writeEach(const float* from, std::uint32_t step, std::uint32_t count, std::uint8_t* to, Save saveOne) {
  for (std::uint32_t i = 0; i < count; ++i) saveOne(to + std::size_t{i} * step, from[i]);
}

// As numbers of 16 bits, rounded and limited.
void readNumbers(const float* from, FourNumbers* numbers) {
  constexpr float full = 0x1p15f;
  // The highest is 32767 and the lowest -32768, so a sample of 1.0 ends one step below full scale,
  // and the later conversion to 16 bits loses nothing.
  const FourFloats highest = FourFloats{} + (full - 1), lowest = FourFloats{} - full;
  // With the float below a half no sum is rounded up to the next number.
  const auto half = std::bit_cast<FourNumbers>(FourFloats{} + 0x1.fffffep-2f);
  constexpr std::int32_t signBit = INT32_MIN;
  FourFloats level;
  std::memcpy(&level, from, sizeof level);
  level *= full;
  // The lower limit has to come first. A comparison with what is no number is false, so it becomes
  // -32768 here; the upper limit alone would make it 32767.
  level = level > lowest ? level : lowest;  // also what is no number
  level = level < highest ? level : highest;
  // The half takes the sign of the level, and the conversion cuts towards zero. So 2.3 becomes 2,
  // and -2.7 becomes -3.2 and then -3.
  const auto rounding = std::bit_cast<FourFloats>(half | (std::bit_cast<FourNumbers>(level) & signBit));
  *numbers = __builtin_convertvector(level + rounding, FourNumbers);
}

// In the machine's order. Answers how many samples that were.
std::uint32_t writeShorts(const float* from, std::uint32_t step, std::uint32_t count, std::uint8_t* to) {
  // Like the stereo functions, this leaves up to three samples to the caller.
  std::uint32_t done = 0;
  for (; done + 4 <= count; done += 4) {
    FourNumbers four;
    readNumbers(from + done, &four);
    const FourShorts numbers = __builtin_convertvector(four, FourShorts);
    // Numbers that lie side by side are stored at once. With other channels between them each is
    // put in its own place, and the bytes between are not touched.
    if (step == sizeof numbers[0]) {
      std::memcpy(to + std::size_t{done} * step, &numbers, sizeof numbers);
    } else {
      for (std::uint32_t i = 0; i < 4; ++i) save(to + std::size_t{done + i} * step, numbers[i], false);
    }
  }
  return done;
}
std::uint32_t writeStereo(const Form& form, const float* const* channels, std::uint32_t frames,
                          std::uint8_t* to) {
  std::uint32_t done = 0;
  // A form is floats or shorts, so at most one of the two loops runs, and both can count in
  // `done`.
  for (; isOfFloats(form) && done + 4 <= frames; done += 4) {
    FourFloats left, right;
    std::memcpy(&left, channels[0] + done, sizeof left);
    std::memcpy(&right, channels[1] + done, sizeof right);
    // The numbers 0 to 3 choose from the left channel and 4 to 7 from the right, which gives left,
    // right, left, right for two frames in each vector.
    const FourFloats pairs[] = {__builtin_shufflevector(left, right, 0, 4, 1, 5),
                                __builtin_shufflevector(left, right, 2, 6, 3, 7)};
    std::memcpy(to + std::size_t{done} * form.step, pairs, sizeof pairs);
  }
  for (; isOfShorts(form) && done + 4 <= frames; done += 4) {
    FourNumbers left, right;
    readNumbers(channels[0] + done, &left);
    readNumbers(channels[1] + done, &right);
    constexpr bool isBig = std::endian::native == std::endian::big;
    // The mask removes the upper half of a negative number: -1 is 0xFFFFFFFF and would otherwise
    // overwrite its neighbour. The half that comes first in memory is the left channel, on either
    // kind of machine.
    const FourNumbers pairs = ((isBig ? right : left) & 0xFFFF) | ((isBig ? left : right) << 16);
    auto numbers = std::bit_cast<EightShorts>(pairs);
    putInOrder(&numbers, form.swaps);
    std::memcpy(to + std::size_t{done} * form.step, &numbers, sizeof numbers);
  }
  return done;
}

void writeChannel(const Form& form, const float* from, std::uint32_t count, std::uint8_t* to) {
  // Holds `from`, `to` and `count` by reference, so after `writeShorts` has moved them on, it
  // writes just the samples that are left.
  const auto write = [&](auto saveOne) { writeEach(from, form.step, count, to, saveOne); };
  const bool swaps = form.swaps;
  if (form.isFloat && form.container == 8)
    return write([&](auto* at, float value) { save<double>(at, value, swaps); });
  if (form.isFloat && !swaps && form.step == sizeof(float))
    return void(std::memcpy(to, from, count * sizeof(float)));
  if (form.isFloat && !swaps) return write([](auto* at, float value) { save(at, value, false); });
  if (form.isFloat) return write([](auto* at, float value) { save(at, value, true); });
  if (isOfShorts(form) && !swaps) {
    const std::uint32_t done = writeShorts(from, form.step, count, to);
    from += done;
    to += std::size_t{done} * form.step;
    count -= done;
  }
  // For 24 bits this is 8388608. The sums are done in double, since a float cannot hold the
  // highest number of 32 bits exactly.
  const double full = std::ldexp(1.0, static_cast<int>(form.bits) - 1);
  // High bits move to the top of the container, so 20 bits in 3 bytes go up by 4. Low bits stay
  // where they are.
  const std::uint32_t shift = form.isHigh ? 8 * form.container - form.bits : 0;
  // Flipping the highest bit that counts moves silence to the middle: with 8 bits, -128 becomes 0,
  // 0 becomes 128 and 127 becomes 255.
  const std::uint32_t middle = form.isSigned ? 0 : 1u << (form.bits - 1);
  const auto number = [=](float value) {
    const double level = value * full;
    const double limited = level >= full - 1 ? full - 1
                           : level > -full   ? level
                                             : -full;  // also what is no number
    // Halves are rounded away from zero. At 32 bits the limits still hold, because 2147483647.5
    // and -2147483648.5 are cut to numbers that fit. The conversion goes through a signed number
    // since a negative double has no defined value without a sign.
    return (static_cast<std::uint32_t>(static_cast<std::int32_t>(limited + (limited < 0 ? -0.5 : 0.5))) ^
            middle)
           << shift;
  };
  switch (form.container) {
    case 1:
      return write([&](auto* at, float value) { *at = static_cast<std::uint8_t>(number(value)); });
    case 2:
      return write(
          [&](auto* at, float value) { save(at, static_cast<std::uint16_t>(number(value)), swaps); });
    case 3:
      return write([&](auto* at, float value) { save24(at, number(value), swaps); });
    default:
      return write([&](auto* at, float value) { save(at, number(value), swaps); });
  }
}

// Stereo comes first, as far as it is of a usual form. The rest goes channel by channel, each from where it begins.
template <typename Data, typename Stereo, typename Channel>
void forAllChannels(const AudioStreamBasicDescription& format, Data* const* data, Stereo goThroughStereo,
                    Channel goThroughChannel) {
  using Byte = std::conditional_t<std::is_const_v<Data>, const std::uint8_t, std::uint8_t>;
  const Form form = formOf(format);
  const bool isInterleaved = !(format.formatFlags & audioIsNonInterleaved);
  // The frame must consist of the two samples and nothing else; with padding between frames the
  // vectors would read or write the wrong bytes.
  const bool isStereo = isInterleaved && format.channelsPerFrame == 2 && form.step == 2 * form.container;
  const std::uint32_t done = isStereo ? goThroughStereo(form, static_cast<Byte*>(data[0])) : 0;
  for (std::uint32_t i = 0; i < format.channelsPerFrame; ++i) {
    // Interleaved channels share the first buffer, and others have one each. With 16 bits in
    // stereo and 8 frames done, the left channel goes on at byte 32 and the right one at 34.
    auto* const first = static_cast<Byte*>(data[isInterleaved ? 0 : i]) + std::size_t{done} * form.step;
    goThroughChannel(form, i, done, first + (isInterleaved ? i * form.container : 0));
  }
}

}  // namespace

// The functions below rely on this test having succeeded: it keeps divisions exact, shifts below
// 32 and containers within the sizes that are handled. Callers have to ask before they read.
bool AudioSamplesAreReadable(const AudioStreamBasicDescription& format) {
  const bool isInterleaved = !(format.formatFlags & audioIsNonInterleaved);
  if (format.channelsPerFrame == 0 || format.channelsPerFrame > 1024) return false;
  // For µ-law and A-law the sizes in the description are ignored, as `formOf` supplies its own.
  if (levelsOf(format.format)) return true;
  if (format.format != 'lpcm' || (isInterleaved && format.bytesPerFrame % format.channelsPerFrame != 0))
    return false;
  const Form form = formOf(format);
  // Floats must fill their container, in 4 or 8 bytes. Whole numbers may be shorter than theirs,
  // down to a single bit.
  if (form.isFloat) return form.bits == 8 * form.container && (form.bits == 32 || form.bits == 64);
  return form.container >= 1 && form.container <= 4 && form.bits >= 1 && form.bits <= 8 * form.container;
}

// µ-law and A-law can be read but not written, and `writeChannel` does not look at their levels.
bool AudioSamplesAreWritable(const AudioStreamBasicDescription& format) {
  return format.format == 'lpcm' && AudioSamplesAreReadable(format);
}

// `data` has one address for interleaved samples, otherwise one for each channel. `channels` needs
// an address for each channel, with room for `frames` floats.
void AudioReadSamples(const AudioStreamBasicDescription& format, const void* const* data,
                      std::uint32_t frames, float* const* channels) {
  forAllChannels(
      format, data,
      [&](const Form& form, const std::uint8_t* from) { return readStereo(form, from, frames, channels); },
      [&](const Form& form, std::uint32_t channel, std::uint32_t done, const std::uint8_t* from) {
        readChannel(form, from, frames - done, channels[channel] + done);
      });
}

// Samples beyond full scale are limited when they become whole numbers, but pass unchanged into
// floats.
void AudioWriteSamples(const AudioStreamBasicDescription& format, const float* const* channels,
                       std::uint32_t frames, void* const* data) {
  forAllChannels(
      format, data,
      [&](const Form& form, std::uint8_t* to) { return writeStereo(form, channels, frames, to); },
      [&](const Form& form, std::uint32_t channel, std::uint32_t done, std::uint8_t* to) {
        writeChannel(form, channels[channel] + done, frames - done, to);
      });
}
