// Sound from a file: a description, and behind it the compressed packets, which are decoded and mixed. The last byte
// says how many bytes a sample is taken to have.
#include <algorithm>
#include <cstring>
#include <vector>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

void extract(Movie movie) {
  MovieAudioExtraction extraction = nullptr;
  if (MovieAudioExtractionBegin(movie, 0, &extraction) != noErr) return;
  AudioStreamBasicDescription format{};
  // The limit on channels bounds the memory: 1024 frames of 64 channels are 65536 floats.
  constexpr std::uint32_t most = 1024, mostChannels = 64;
  if (MovieAudioExtractionGetProperty(extraction, 'xaud', 'asbd', sizeof format, &format, nullptr) == noErr &&
      format.channelsPerFrame <= mostChannels) {
    const std::uint32_t channels = format.channelsPerFrame;
    std::vector<float> samples(std::size_t{most} * channels);
    // The buffers lie directly behind the head of the list, one for each channel, so both are made
    // as plain bytes of the right size.
    std::vector<char> list(sizeof(AudioBufferList) + channels * sizeof(AudioBuffer));
    auto& buffers = *reinterpret_cast<AudioBufferList*>(list.data());
    for (int block = 0; block < 8; ++block) {
      // Filled in anew for each block, because the call gets the list and the number of frames to
      // write to.
      buffers.count = channels;
      // Every channel has its own stretch of samples: with i = 2 it starts at float 2048.
      for (std::uint32_t i = 0; i < channels; ++i)
        buffers.buffers[i] = {1, most * sizeof(float), samples.data() + std::size_t{most} * i};
      std::uint32_t frames = most;
      if (MovieAudioExtractionFillBuffer(extraction, &frames, &buffers, nullptr) != noErr || frames == 0)
        break;
    }
  }
  MovieAudioExtractionEnd(extraction);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) { return EnterMovies(); }

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // There must be a description, at least one byte of packets, and the last byte.
  if (size < sizeof(SoundDescription) + 2) return 0;
  Big<std::int32_t> stated;
  std::memcpy(&stated, data, sizeof stated);
  const auto most = static_cast<std::int32_t>(size) - 2;
  // The input states the length of its description, and the clamp keeps that inside the input.
  // With 100 bytes and a stated 60, most is 98, the description takes bytes 0 to 59, and the 39
  // bytes up to 98 are packets.
  const std::int32_t length = std::clamp(+stated, std::int32_t{sizeof(SoundDescription)}, most);
  // For those 39 bytes a last byte of 1 gives 39 / 2 = 19 samples. A last byte of 255 would give
  // 0, so at least one is taken.
  const std::int32_t packets = most + 1 - length, samples = std::max(packets / (data[size - 1] + 1), 1);
  OwnedHandle description, dataRef;
  const OwnedHandle storage(QRMemNewHandle(0));
  // The data reference holds the handle itself, not what is in it. The storage must outlive the
  // movie, and its owner frees it only on return.
  const Handle reference = storage;
  if (QRMemPtrToHand(data, description.out(), length) != noErr ||
      QRMemPtrToHand(&reference, dataRef.out(), sizeof reference) != noErr)
    return 0;
  const Movie movie = NewMovie(newMovieActive);
  const Media media = NewTrackMedia(NewMovieTrack(movie, 0, 0, 256), 'soun', 8000, dataRef, 'hndl');
  BeginMediaEdits(media);
  // All packets are added as one piece of data that counts as many samples, each with a duration
  // of 1.
  AddMediaSample2(media, data + length, packets, 1, 0,
                  reinterpret_cast<SampleDescriptionHandle>(Handle{description}), samples, 0, nullptr);
  EndMediaEdits(media);
  InsertMediaIntoTrack(GetMediaTrack(media), 0, 0, GetMediaDuration(media), 1 << 16);
  extract(movie);
  DisposeMovie(movie);
  return 0;
}
