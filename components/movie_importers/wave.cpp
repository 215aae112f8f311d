// WAVE files with plain samples, or with blocks of packed ones, which the movie plays from where they are.
#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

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
  Little<std::uint16_t> more;
  Little<std::uint16_t> validBits;  // or how many frames there are in a block
  // Of the extensible kind only:
  Little<std::uint32_t> loudspeakers;
  Little<std::uint16_t> realKind;
};
constexpr std::size_t plainFormatSize = 16;
enum Kind : std::uint16_t {
  wholeNumbers = 1,
  floats = 3,
  aLaw = 6,
  muLaw = 7,
  ima = 0x11,
  extensible = 0xFFFE
};

constexpr OSType imaInBlocks = 0x6D730011;  // their number behind two letters

struct Wave {
  Format format{};
  std::int64_t start = 0, size = 0;  // of the samples

  std::uint16_t kind() const { return format.kind == extensible ? format.realKind : format.kind; }
  // What a sample takes of plain sound. One of 12 or 20 bits is filled up with zeros.
  std::uint32_t wholeBits() const { return (std::uint32_t{format.bits} + 7) / 8 * 8; }
  // What lies together: a block, or else a frame.
  std::uint32_t framesInBlock() const {
    constexpr std::uint32_t headOfChannel = 4;
    if (kind() != ima || format.channels == 0) return 1;
    const std::uint32_t bytes = std::uint32_t{format.bytesPerFrame} / std::uint32_t{format.channels};
    return bytes > headOfChannel ? 2 * (bytes - headOfChannel) + 1 : 1;  // the head holds a frame
  }
  bool isKnown() const {
    const std::uint16_t bits = format.bits, frame = format.bytesPerFrame, channels = format.channels;
    if (channels == 0 || format.rate == 0 || format.rate > INT32_MAX) return false;
    switch (kind()) {
      case wholeNumbers:
        return bits >= 8 && bits <= 32 && frame == channels * (wholeBits() / 8);
      case floats:
        return (bits == 32 || bits == 64) && frame == channels * (bits / 8);
      case aLaw:
      case muLaw:
        return bits == 8 && frame == channels;
      case ima:
        return bits == 4 && frame % (4 * channels) == 0 && framesInBlock() > 1;
      default:
        return false;
    }
  }
};

// A file that is still being written may not know its size yet. A recorder that was interrupted leaves zeros,
// in the head of the file too.
bool isUnfinished(const Input& input, std::uint32_t dataSize) {
  Chunk file;
  return dataSize == UINT32_MAX || (dataSize == 0 && input.read(0, &file) && file.size == 0);
}

// Files of 4 GB and more have another name, and a first chunk that tells their sizes.
bool isWave(const Input& input) {
  Big<OSType> head[3];
  return input.read(0, &head) && (head[0] == 'RIFF' || head[0] == 'RF64') && head[2] == 'WAVE';
}
struct LongSizes {
  Little<std::uint64_t> file, data;
};

OSErr findSamples(Input& input, Wave* wave) {
  constexpr std::int64_t firstChunk = 12;
  Chunk chunk;
  LongSizes sizes{};
  for (std::int64_t place = firstChunk; input.read(place, &chunk);) {
    const std::int64_t data = place + std::int64_t{sizeof chunk}, size = chunk.size;
    if (chunk.type == 'fmt ') {
      const std::int64_t known = std::min<std::int64_t>(size, sizeof wave->format);
      if (size < std::int64_t{plainFormatSize} || !input.read(data, &wave->format, known))
        return noMovieFound;
    } else if (chunk.type == 'ds64') {
      if (!input.read(data, &sizes)) return noMovieFound;
    } else if (chunk.type == 'data') {
      constexpr std::int64_t longest = std::int64_t{1} << 40;
      const bool isLong = chunk.size == UINT32_MAX && sizes.data > 0;
      const bool goesToTheEnd = !isLong && isUnfinished(input, chunk.size);
      std::int64_t told = goesToTheEnd ? longest : size;
      if (isLong) told = static_cast<std::int64_t>(std::min<std::uint64_t>(sizes.data, longest));
      const std::int64_t end = goesToTheEnd ? input.sizeWithin(data + longest) : input.size();
      *wave = {wave->format, data, std::min(told, end - data)};
      return wave->isKnown() ? noErr : noMovieFound;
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

OSType formatOf(std::uint16_t kind) {
  if (kind == muLaw) return 'ulaw';
  if (kind == aLaw) return 'alaw';
  return kind == ima ? imaInBlocks : OSType{'lpcm'};
}

OSErr describe(const Wave& wave, OwnedHandle* description) {
  const std::uint32_t frame = wave.format.bytesPerFrame;
  AudioStreamBasicDescription format{static_cast<double>(std::uint32_t{wave.format.rate}),
                                     formatOf(wave.kind()),
                                     0,
                                     frame,
                                     wave.framesInBlock(),
                                     0,
                                     wave.format.channels,
                                     0,
                                     0};
  if (format.format == 'lpcm') {
    format.formatFlags = audioIsPacked;
    if (wave.kind() == floats) format.formatFlags |= audioIsFloat;
    if (wave.kind() == wholeNumbers && wave.format.bits > 8) format.formatFlags |= audioIsSigned;
    format.bytesPerFrame = frame;
    format.bitsPerChannel = wave.wholeBits();
  }
  // Mono and stereo need no layout.
  const AudioChannelLayout layout{audioLayoutByBitmap, loudspeakersOf(wave.format), 0};
  const bool hasLayout = wave.format.channels > 2 && layout.bitmap != 0;
  SoundDescriptionHandle made = nullptr;
  const OSErr error = KMSoundDescriptionCreate(&format, hasLayout ? &layout : nullptr,
                                               hasLayout ? sizeof layout : 0, nullptr, 0, 'mvlo', &made);
  description->reset(reinterpret_cast<Handle>(made));
  return error;
}

// The movie gets its first sound: so that no frame is lost to rounding it counts them, or as many at once as a long one
// needs.
void chooseScale(Movie movie, std::int64_t frames, TimeScale rate) {
  TimeScale scale = rate;
  while (scale > 1 && frames / rate >= INT32_MAX / scale) scale /= 2;
  SetMovieTimeScale(movie, scale);
}

// A part of the blocks becomes a track.
OSErr addTrack(const ImportCall& call, const Wave& wave, Handle description, std::int64_t firstBlock,
               std::int64_t blocks) {
  constexpr std::int16_t fullVolume = 0x100;
  const Track track = NewMovieTrack(call.movie, 0, 0, fullVolume);
  if (!track) return GetMoviesError();
  const Media media = NewTrackMedia(track, 'soun', static_cast<TimeScale>(std::uint32_t{wave.format.rate}),
                                    call.dataRef, call.dataRefType);
  if (!media) return finishTrack(call, track, GetMoviesError());
  // Each run has less than 4 GB.
  constexpr std::int64_t longestRun = 1 << 30;
  const std::int64_t blockSize = wave.format.bytesPerFrame, blocksInRun = longestRun / blockSize;
  OSErr error = noErr;
  for (std::int64_t done = 0; done < blocks && error == noErr; done += blocksInRun) {
    const std::int64_t count = std::min(blocks - done, blocksInRun);
    SampleRefRecord samples{};
    samples.dataOffset = wave.start + (firstBlock + done) * blockSize;
    samples.dataSize = static_cast<std::uint32_t>(count * blockSize);
    samples.durationPerSample = 1;
    samples.numberOfSamples = static_cast<std::uint32_t>(count * wave.framesInBlock());
    error = AddMediaSampleReferences64(media, reinterpret_cast<SampleDescriptionHandle>(description), 1,
                                       &samples, nullptr);
  }
  return finishTrack(call, track, error);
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
  const std::int64_t inBlock = wave.framesInBlock(), blocks = wave.size / wave.format.bytesPerFrame;
  const auto rate = static_cast<TimeScale>(std::uint32_t{wave.format.rate});
  if (blocks == 0) return noMovieFound;
  if (GetMovieTrackCount(call.movie) == 0) chooseScale(call.movie, blocks * inBlock, rate);

  // Media count their frames with 31 bits. What is longer goes on in another track, after whole seconds.
  const std::int64_t blocksInTrack = inBlock == 1 ? INT32_MAX / rate * rate : INT32_MAX / inBlock;
  std::vector<Track> tracks;
  TimeValue added = 0;
  for (std::int64_t first = 0; first < blocks && error == noErr; first += blocksInTrack) {
    const std::int64_t before = first * inBlock * GetMovieTimeScale(call.movie) / rate;
    if (before > INT32_MAX - call.start) break;  // the movie can be no longer
    Track track = nullptr;
    ImportCall part = call;
    part.start += static_cast<TimeValue>(before);
    part.usedTrack = &track;
    part.added = &added;
    error = addTrack(part, wave, description, first, std::min(blocks - first, blocksInTrack));
    added += static_cast<TimeValue>(before);
    if (track) tracks.push_back(track);
  }
  if (error != noErr) {
    for (const Track track : tracks) DisposeMovieTrack(track);
    return error;
  }
  if (call.usedTrack) *call.usedTrack = tracks.front();
  if (call.added) *call.added = added;
  return noErr;
}
