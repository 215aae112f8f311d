// What an audio context needs to mix 32 stereo tracks, beside the sum of their samples alone.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "host/components.h"
#include "host/mirel/object.h"
#include "host/sound_samples.h"
#include "kinemo/audio_engine.h"
#include "kinemo/calls/audio_context.h"
#include "kinemo/messages.h"

namespace {

// Pulls blocks of 512 frames out of a tree of audio contexts: 32 tracks under a movie, and the
// movie under an output. Each track gets a Source as its supplier, and the output is asked for the
// supplier that delivers the mix. Calling that one in the loop makes the contexts fetch and add
// the tracks' samples. SumTracks adds equal samples directly, without contexts.
constexpr std::uint32_t trackCount = 32, channels = 2, frames = 512;

struct Source {
  Source() : samples(std::size_t{channels} * frames, 0.01f) {}
  static std::int32_t supply(Word self, std::uint32_t*, const AudioTimeStamp*, std::uint32_t, std::uint32_t,
                             AudioBufferList* buffers) {
    // The reference given with the supplier comes back as self. Channels lie one after the other,
    // so the second starts at sample 512.
    const float* const from = self.to<Source*>()->samples.data();
    for (std::uint32_t i = 0; i < channels; ++i)
      std::copy_n(from + i * frames, frames, static_cast<float*>(buffers->buffers[i].data));
    return 0;
  }
  std::vector<float> samples;
};

void exchangeSupplier(ComponentInstance context, std::uint32_t flags, AudioSupplier* supplier) {
  const void* element = nullptr;
  // One message serves both directions: the flags say whether the supplier behind the last
  // parameter is set or fetched.
  const ComponentMsgParam parameters[] = {{audioMessageFlags, 'ui32', sizeof flags, 0, &flags},
                                          {audioMessageElement, 'opaq', sizeof element, 0, &element},
                                          {audioMessageData, 'opaq', sizeof supplier, 0, &supplier}};
  ComponentMessage message = nullptr;
  CreateComponentMessage(&message, 0, nullptr, 'aelp', 'supp', parameters, 3, 0);
  SendComponentMessage(context, message, 0, nullptr, 0);
  MRRelease(message);
}

void MixTracks(benchmark::State& state) {
  const ComponentDescription channel{'acca', 'chnl', 'vlmr', 0, 0};
  const ComponentInstance output = OpenDefaultComponent('acca', 'chnl');
  ComponentInstance movie = nullptr;
  AudioContextCreateChildContext(output, &channel, &movie);
  // Given its full size at once, because the suppliers keep pointers to the elements, which
  // growing would break.
  std::vector<Source> sources(trackCount);
  std::vector<ComponentInstance> tracks(trackCount);
  for (std::uint32_t i = 0; i < trackCount; ++i) {
    AudioContextCreateChildContext(movie, &channel, &tracks[i]);
    AudioSupplier supplier{sizeof supplier, 0, Source::supply, &sources[i]};
    exchangeSupplier(tracks[i], setsAudioValue, &supplier);
  }
  AudioSupplier mix{};
  exchangeSupplier(output, getsAudioValue, &mix);
  std::vector<float> left(frames), right(frames);
  // AudioBufferList declares room for one buffer. The second follows it directly in the struct, so
  // that buffers[1] of the list lands on right.
  struct {
    AudioBufferList list{2, {{1, 4 * frames, nullptr}}};
    AudioBuffer right{1, 4 * frames, nullptr};
  } buffers;
  buffers.list.buffers[0].data = left.data();
  buffers.right.data = right.data();
  AudioTimeStamp time{};
  std::uint32_t flags = 0;
  for (auto _ : state) {
    mix.procedure(mix.refCon, &flags, &time, 0, frames, &buffers.list);
    // Moves on by 512 each time, so each block follows on the one before.
    time.sampleTime += frames;
    benchmark::ClobberMemory();
  }
  // 32 tracks of 0.01 add up to about 0.32, so a value below 0.3 means that tracks are missing.
  if (left[7] < 0.3f || right[7] < 0.3f) state.SkipWithError("nothing was mixed");
  // Children go before the contexts they were created in.
  for (ComponentInstance each : tracks) AudioContextRelease(each, nullptr);
  AudioContextRelease(movie, nullptr);
  AudioContextRelease(output, nullptr);
}
BENCHMARK(MixTracks);

void SumTracks(benchmark::State& state) {
  const std::vector<Source> sources(trackCount);
  std::vector<float> sum(std::size_t{channels} * frames);
  for (auto _ : state) {
    // The samples are added to what is there, so without this the sum would grow from pass to
    // pass.
    std::fill(sum.begin(), sum.end(), 0.0f);
    for (const Source& each : sources) AudioAddSamples(sum.data(), each.samples.data(), channels * frames, 1);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(SumTracks);

}  // namespace
