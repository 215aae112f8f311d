// Taking the mix of two stereo tracks out of a movie, and beside that the sum of their samples alone.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

// Extracts a 20-second mix of two stereo tracks as floats, in pieces of 4096 frames, and does the
// same addition by hand for comparison. makeSamples provides both with equal input, once with seed
// 0 and once with 7. For the extraction, addTrack stores it as 16-bit big-endian sound in a movie
// held in memory. Both report how many seconds of sound they produce per second.
constexpr std::uint32_t rate = 44100, seconds = 20, frameCount = rate * seconds, channels = 2;
constexpr std::uint32_t pieceSize = 4096;
using Samples = std::vector<Big<std::int16_t>>;

Samples makeSamples(std::uint32_t seed) {
  Samples samples;
  for (std::uint32_t i = 0; i < frameCount * channels; ++i) {
    // The product wraps at 32 bits and the shift leaves its upper 14, so values run from 0 to
    // 16383. Two of them add up to at most 32766, which stays within full scale. For i + seed = 1
    // the result is 10125.
    samples.push_back(static_cast<std::int16_t>((i + seed) * 2654435761u >> 18));
  }
  return samples;
}

void addTrack(Movie movie, const Samples& samples) {
  const AudioStreamBasicDescription format{
      rate, 'lpcm', audioIsSigned | audioIsPacked | audioIsBigEndian, 4, 1, 4, channels, 16, 0};
  SoundDescriptionHandle description = nullptr;
  KMSoundDescriptionCreate(&format, nullptr, 0, nullptr, 0, 'mvlo', &description);
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  const Handle data = QRMemNewHandle(0);
  OwnedHandle reference;
  // The reference holds the value of the handle itself, not the bytes it leads to: that is the
  // form 'hndl' expects.
  QRMemPtrToHand(&data, reference.out(), sizeof data);
  const Track track = NewMovieTrack(movie, 0, 0, 0x100);
  const Media media = NewTrackMedia(track, 'soun', rate, reference, 'hndl');
  // Samples can be added to a media only between these two calls.
  BeginMediaEdits(media);
  // One frame counts as one sample lasting one unit of the media's time scale, which is the rate;
  // hence frameCount samples of duration 1.
  AddMediaSample2(media, samples.data(), static_cast<Size>(2 * samples.size()), 1, 0,
                  reinterpret_cast<SampleDescriptionHandle>(description), frameCount, 0, nullptr);
  EndMediaEdits(media);
  InsertMediaIntoTrack(track, 0, 0, frameCount, 0x10000);
}

void countSeconds(benchmark::State& state) {
  state.counters["times real time"] =
      benchmark::Counter(static_cast<double>(state.iterations()) * seconds, benchmark::Counter::kIsRate);
}

void Extraction(benchmark::State& state) {
  EnterMovies();
  Movie movie = NewMovie(newMovieActive);
  // With the rate as time scale, a unit of the movie is one frame.
  SetMovieTimeScale(movie, rate);
  addTrack(movie, makeSamples(0));
  addTrack(movie, makeSamples(7));
  MovieAudioExtraction extraction = nullptr;
  MovieAudioExtractionBegin(movie, 0, &extraction);
  const AudioStreamBasicDescription format{
      rate, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, 8, 1, 8, channels, 32, 0};
  MovieAudioExtractionSetProperty(extraction, 'xaud', 'asbd', sizeof format, &format);
  std::vector<float> piece(std::size_t{pieceSize} * channels);
  for (auto _ : state) {
    const TimeRecord start{0, rate, nullptr};
    // Goes back to the start, since the pass before left the extraction at the end.
    MovieAudioExtractionSetProperty(extraction, 'xmov', 'time', sizeof start, &start);
    std::uint32_t total = 0, frames = pieceSize;
    // Each call takes the wanted number of frames and returns the number that came; 0 ends the
    // loop. The 882,000 frames come as 215 full pieces and 1360 more. An error also counts as 0,
    // and then shows up as a wrong total.
    for (; frames > 0; total += frames) {
      AudioBufferList list{1, {{channels, static_cast<std::uint32_t>(4 * piece.size()), piece.data()}}};
      frames = pieceSize;
      if (MovieAudioExtractionFillBuffer(extraction, &frames, &list, nullptr) != noErr) frames = 0;
    }
    if (total != frameCount) state.SkipWithError("not all samples came");
  }
  countSeconds(state);
  MovieAudioExtractionEnd(extraction);
  DisposeMovie(movie);
  ExitMovies();
}
BENCHMARK(Extraction)->Unit(benchmark::kMillisecond);

void PlainSum(benchmark::State& state) {
  const Samples first = makeSamples(0), second = makeSamples(7);
  std::vector<float> piece(std::size_t{pieceSize} * channels);
  for (auto _ : state) {
    for (std::size_t at = 0; at < first.size(); at += piece.size()) {
      // The samples are no multiple of the piece: 2720 are left for the last round.
      const std::size_t count = std::min(piece.size(), first.size() - at);
      for (std::size_t i = 0; i < count; ++i) {
        piece[i] = static_cast<float>(first[at + i]) / 32768 + static_cast<float>(second[at + i]) / 32768;
      }
      benchmark::DoNotOptimize(piece.data());
      benchmark::ClobberMemory();
    }
  }
  countSeconds(state);
}
BENCHMARK(PlainSum)->Unit(benchmark::kMillisecond);

}  // namespace
