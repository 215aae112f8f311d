// WAVE files with plain samples, which the movie plays from where they are.
#include <algorithm>
#include <bit>
#include <cstring>

#include "importer.h"
#include "shared/loudspeakers.h"

namespace {

template <typename T>
struct Little {
  unsigned char bytes[sizeof(T)];
  operator T() const {
    T value = 0;
    for (std::size_t i = sizeof value; i-- > 0;) value = static_cast<T>(value << 8 | bytes[i]);
    return value;
  }
};

struct Chunk {
  Big<OSType> type;
  Little<std::uint32_t> size;
};
struct Format {
  Little<std::uint16_t> kind, channels;
  Little<std::uint32_t> rate, bytesPerSecond;
  Little<std::uint16_t> bytesPerFrame, bits;
  // Of the extensible kind only:
  Little<std::uint16_t> more, validBits;
  Little<std::uint32_t> loudspeakers;
  Little<std::uint16_t> realKind;
};
constexpr std::size_t plainFormatSize = 16;
enum Kind : std::uint16_t { wholeNumbers = 1, floats = 3, extensible = 0xFFFE };

struct Wave {
  Format format{};
  std::int64_t start = 0, size = 0;  // of the samples

  std::uint16_t kind() const { return format.kind == extensible ? format.realKind : format.kind; }
  bool isPlain() const {
    const std::uint16_t bits = format.bits, frame = format.bytesPerFrame, channels = format.channels;
    const bool isKnown = kind() == wholeNumbers ? bits == 8 || bits == 16 || bits == 24 || bits == 32
                                                : kind() == floats && (bits == 32 || bits == 64);
    return isKnown && channels > 0 && frame == channels * (bits / 8) && format.rate > 0 &&
           format.rate <= INT32_MAX;
  }
};

// A file that is still being written may not know its size yet. A recorder that was interrupted leaves zeros,
// in the head of the file too.
bool isUnfinished(const Input& input, std::uint32_t dataSize) {
  Chunk file;
  return dataSize == UINT32_MAX || (dataSize == 0 && input.read(0, &file) && file.size == 0);
}

bool isWave(const Input& input) {
  Big<OSType> head[3];
  return input.read(0, &head) && head[0] == 'RIFF' && head[2] == 'WAVE';
}

OSErr findSamples(Input& input, Wave* wave) {
  constexpr std::int64_t firstChunk = 12;
  Chunk chunk;
  for (std::int64_t place = firstChunk; input.read(place, &chunk);) {
    const std::int64_t data = place + std::int64_t{sizeof chunk}, size = chunk.size;
    if (chunk.type == 'fmt ') {
      const std::int64_t known = std::min<std::int64_t>(size, sizeof wave->format);
      if (size < std::int64_t{plainFormatSize} || !input.read(data, &wave->format, known))
        return noMovieFound;
    } else if (chunk.type == 'data') {
      constexpr std::int64_t longest = UINT32_MAX;
      const bool goesToTheEnd = isUnfinished(input, chunk.size);
      const std::int64_t end = goesToTheEnd ? input.sizeWithin(data + longest) : input.size();
      *wave = {wave->format, data, std::min(goesToTheEnd ? longest : size, end - data)};
      return wave->isPlain() ? noErr : noMovieFound;
    }
    place = data + size + size % 2;
  }
  return noMovieFound;
}

// Bits of the loudspeakers, in the order in which their channels come. What a file says of other than its
// channels does not count.
std::uint32_t loudspeakersOf(const Format& format) {
  const std::uint16_t channels = format.channels;
  const std::uint32_t named = format.kind == extensible ? std::uint32_t{format.loudspeakers} : 0u;
  return std::popcount(named) == channels ? named : usualLayout(channels).bitmap;
}

OSErr describe(const Wave& wave, OwnedHandle* description) {
  const std::uint32_t frame = wave.format.bytesPerFrame;
  std::uint32_t flags = audioIsPacked;
  if (wave.kind() == floats) flags |= audioIsFloat;
  if (wave.kind() == wholeNumbers && wave.format.bits > 8) flags |= audioIsSigned;
  const AudioStreamBasicDescription format{static_cast<double>(std::uint32_t{wave.format.rate}),
                                           'lpcm',
                                           flags,
                                           frame,
                                           1,
                                           frame,
                                           wave.format.channels,
                                           wave.format.bits,
                                           0};
  // Mono and stereo need no layout.
  const AudioChannelLayout layout{audioLayoutByBitmap, loudspeakersOf(wave.format), 0};
  const bool hasLayout = wave.format.channels > 2 && layout.bitmap != 0;
  SoundDescriptionHandle made = nullptr;
  const OSErr error = KMSoundDescriptionCreate(&format, hasLayout ? &layout : nullptr,
                                               hasLayout ? sizeof layout : 0, nullptr, 0, 'mvlo', &made);
  description->reset(reinterpret_cast<Handle>(made));
  return error;
}

}  // namespace

std::uint8_t validateWave(Input& input) {
  constexpr std::uint8_t sure = 200;
  Wave wave;
  return isWave(input) && findSamples(input, &wave) == noErr ? sure : std::uint8_t{0};
}

OSErr importWave(const ImportCall& call) {
  Input input(call.dataRef, call.dataRefType, call.waits);
  Wave wave;
  OwnedHandle description;
  OSErr error = input.open();
  if (error == noErr && !isWave(input)) error = noMovieFound;
  if (error == noErr) error = findSamples(input, &wave);
  if (error == noErr) error = describe(wave, &description);
  if (input.isLate()) error = dataStillArriving;
  if (error != noErr) return error;
  const std::int64_t frames = std::min<std::int64_t>(wave.size / wave.format.bytesPerFrame, INT32_MAX);
  if (frames == 0) return noMovieFound;

  // So that no frame is lost to rounding.
  if (GetMovieTrackCount(call.movie) == 0)
    SetMovieTimeScale(call.movie, static_cast<TimeScale>(std::uint32_t{wave.format.rate}));
  constexpr std::int16_t fullVolume = 0x100;
  const Track track = NewMovieTrack(call.movie, 0, 0, fullVolume);
  if (!track) return GetMoviesError();
  const Media media = NewTrackMedia(track, 'soun', static_cast<TimeScale>(std::uint32_t{wave.format.rate}),
                                    call.dataRef, call.dataRefType);
  if (media) {
    SampleRefRecord samples{};
    samples.dataOffset = wave.start;
    samples.dataSize = static_cast<std::uint32_t>(frames * wave.format.bytesPerFrame);
    samples.durationPerSample = 1;
    samples.numberOfSamples = static_cast<std::uint32_t>(frames);
    error = AddMediaSampleReferences64(media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                                       1, &samples, nullptr);
  } else {
    error = GetMoviesError();
  }
  return finishTrack(call, track, error);
}
