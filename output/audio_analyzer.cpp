/*
 * Measures how strong a sound is in each of a number of frequency bands, for an audio context or
 * for the media handler of a track. For a context, an insert is sent whose callbacks feed one
 * FFTProcessor per channel, and levels are read from those. A media handler is only told the band
 * edges and asked for levels. The list of edges is the shared state: its size is the number of
 * bands, and empty means that nothing is measured. The processors must be ready before the insert
 * is sent and may go only after it is taken back, because the context calls on its own thread.
 */
#include "output/audio_analyzer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "host/errors.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "output/audio_engine.h"
#include "output/channel_layouts.h"
#include "output/fft_processor.h"

struct AudioAnalyzer {
  // Decides the way taken throughout: NULL means that mediaHandler is used instead.
  KMAudioContext context = nullptr;
  ComponentInstance mediaHandler = nullptr;
  // The caller's bytes, copied; AudioAnalyzerListensTo compares them as they are.
  std::vector<std::uint8_t> layout;
  std::uint32_t channelCount = 0;
  bool isOfMovie = false;
  // Read from the context when bands are added; for a track it stays at this value.
  double sampleRate = 44100;
  // The upper edge of each band, rising.
  std::vector<float> bandEdges;  // in hertz
  std::vector<std::unique_ptr<FFTProcessor>> processors;
};

namespace {

// Also the size of the buffer into which the media writes its levels, so the limit in
// AudioAnalyzerSetNumBands protects that buffer.
constexpr std::uint32_t mostBands = 128;

// --- Called by the context, on its own thread

std::int32_t analyzerDataCallback(Word analyzer, std::uint32_t*, const AudioTimeStamp*, std::uint32_t frames,
                                  AudioBufferList* input, AudioBufferList*) {
  const auto& processors = analyzer.to<AudioAnalyzer*>()->processors;
  for (std::size_t i = 0; input && i < input->count && i < processors.size(); ++i) {
    const AudioBuffer& buffer = input->buffers[i];
    // Only buffers of a single channel are taken. A skipped one keeps its index, so buffer i still
    // belongs to processor i.
    if (!buffer.data || buffer.channels != 1) continue;
    // Never reads past the buffer: for 512 frames but only 1024 bytes, 256 samples are taken.
    const std::size_t count = std::min<std::size_t>(frames, buffer.size / sizeof(float));
    processors[i]->append({static_cast<const float*>(buffer.data), count});
  }
  return 0;
}

std::int32_t analyzerResetCallback(Word analyzer, double sampleRate, std::uint32_t, double*, double*) {
  for (const auto& processor : analyzer.to<AudioAnalyzer*>()->processors) processor->restart(sampleRate);
  return 0;
}

// --- Bands

int log2SizeFor(std::uint32_t bands) { return bands <= 4 ? 9 : bands <= 15 ? 10 : 11; }

// From 20 to 16,000 Hz each band is wider than the one before by the same factor, but none is narrower than
// what the spectrum can tell apart.
std::vector<float> chooseEdges(std::uint32_t bands, double step) {
  constexpr double lowest = 20, highest = 16000;
  std::vector<float> edges;
  double factor = std::pow(highest / lowest, 1.0 / bands), edge = lowest * factor;
  edges.push_back(static_cast<float>(edge));
  for (std::uint32_t left = bands - 1; left > 0; --left) {
    const double wider = edge * factor;
    // For 16 bands and a step of 21.5 Hz, the first edge is 30.4. The next would be 46.1, which is
    // too close, so it becomes 51.9. The factor is then worked out anew for the 14 bands left, so
    // that they still end at 16,000. The last band has none after it, and the exponent would
    // divide by zero.
    if (wider - edge < step) {
      edge += step;
      if (left > 1) factor = std::pow(highest / edge, 1.0 / (left - 1));
    } else {
      edge = wider;
    }
    edges.push_back(static_cast<float>(edge));
  }
  return edges;
}

// --- Talking to the context or the media

OSErr send(const AudioAnalyzer& analyzer, OSType message, std::uint32_t flags, void* data) {
  constexpr AudioContextElement ofMovie{sizeof ofMovie, 0, 2, 0};
  return KMAudioContextSendMessage(analyzer.context, audioSettings, message, flags, nullptr,
                                   analyzer.isOfMovie ? &ofMovie : nullptr, data);
}

// The edges go out as fixed-point numbers, 100 Hz as 6,553,600. With no edges the count is 0 and
// the pointer NULL, which is how removeBands calls it.
OSErr tellMedia(const AudioAnalyzer& analyzer) {
  std::vector<std::uint32_t> frequencies;  // 16.16
  for (float edge : analyzer.bandEdges) frequencies.push_back(static_cast<std::uint32_t>(edge * 65536));
  // Packed, so that the pointer follows the 16-bit count without padding.
  const struct __attribute__((packed, aligned(2))) {
    std::uint16_t count;
    const std::uint32_t* frequencies;
  } bands{static_cast<std::uint16_t>(frequencies.size()), frequencies.empty() ? nullptr : frequencies.data()};
  return static_cast<OSErr>(MediaSetSoundEqualizerBands(analyzer.mediaHandler, &bands));
}

OSErr removeBands(AudioAnalyzer& analyzer) {
  if (analyzer.bandEdges.empty()) return noErr;
  // Emptied before the message, because tellMedia sends whatever is in bandEdges. If the message
  // fails the old edges return, so the number of bands reported stays true.
  const std::vector<float> old = std::exchange(analyzer.bandEdges, {});
  const OSErr error =
      analyzer.context ? send(analyzer, audioAnalyzer, setsAudioValue, nullptr) : tellMedia(analyzer);
  if (error != noErr) {
    analyzer.bandEdges = old;
    return error;
  }
  analyzer.processors.clear();  // the context does not call any more
  return noErr;
}

OSErr addBands(AudioAnalyzer& analyzer, std::uint32_t channels, std::uint32_t bands) {
  if (analyzer.context) {
    AudioStreamBasicDescription format{};
    const OSErr error = send(analyzer, audioStreamFormat, getsAudioValue, &format);
    if (error != noErr) return error;
    analyzer.sampleRate = format.sampleRate;
  }
  const double sampleRate = analyzer.sampleRate;
  const int log2Size = log2SizeFor(bands);
  analyzer.bandEdges = chooseEdges(bands, sampleRate / (1 << log2Size));
  if (!analyzer.context) return tellMedia(analyzer);
  for (std::uint32_t i = 0; i < channels; ++i) {
    analyzer.processors.push_back(std::make_unique<FFTProcessor>(log2Size, analyzer.bandEdges, sampleRate));
  }
  AudioInsert insert{};
  // The insert points at the analyzer itself and its layout bytes, so the analyzer must stay at
  // its address while the insert is in place.
  insert.refCon = &analyzer;
  insert.inputLayoutSize = static_cast<std::uint32_t>(analyzer.layout.size());
  insert.inputLayout = reinterpret_cast<const AudioChannelLayout*>(analyzer.layout.data());
  insert.process = analyzerDataCallback;
  insert.reset = analyzerResetCallback;
  return send(analyzer, audioAnalyzer, setsAudioValue, &insert);
}

// -20 decibels and less are 0, 40 and more are 1.
float levelOf(float magnitude) {
  // A magnitude of 1 is 0 decibels and gives 20 / 60, about 0.33; 10 gives 0.67. Zero has no
  // finite logarithm and is sorted out first.
  return magnitude > 0 ? std::clamp((20 * std::log10(magnitude) + 20) / 60, 0.0f, 1.0f) : 0;
}

}  // namespace

OSErr AudioAnalyzerCreate(KMAudioContext context, const AudioChannelLayout* layout, std::uint32_t layoutSize,
                          std::uint32_t flags, AudioAnalyzer** analyzer) {
  if (!analyzer) return paramErr;
  *analyzer = nullptr;
  if (flags & ~1u) return paramErr;
  if (!ValidateAudioChannelLayout(layout, layoutSize)) return badPropertySize;
  return withoutExceptions([&]() -> OSErr {
    auto made = std::make_unique<AudioAnalyzer>();
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(layout);
    made->layout.assign(bytes, bytes + layoutSize);
    made->channelCount = GetAudioChannelCountFromLayout(layout);
    made->isOfMovie = flags & 1;
    // The hold is taken last, when nothing that follows can fail; AudioAnalyzerDispose gives it
    // back.
    made->context = KMAudioContextRetain(context);
    *analyzer = made.release();
    return noErr;
  });
}

// The media handler is only borrowed. It must still be open at AudioAnalyzerDispose, which sends
// it a last message if bands are set.
OSErr AudioAnalyzerCreateForTrack(ComponentInstance mediaHandler, AudioAnalyzer** analyzer) {
  return withoutExceptions([&]() -> OSErr {
    if (!analyzer) return paramErr;
    *analyzer = nullptr;
    if (!mediaHandler) return paramErr;
    *analyzer = new AudioAnalyzer;
    (*analyzer)->mediaHandler = mediaHandler;
    return noErr;
  });
}

OSErr AudioAnalyzerDispose(AudioAnalyzer* analyzer) {
  return withoutExceptions([&]() -> OSErr {
    std::unique_ptr<AudioAnalyzer> owner(analyzer);
    if (!analyzer) return noErr;
    // Must come before the release, since the message goes through the context.
    const OSErr error = removeBands(*analyzer);
    KMAudioContextRelease(analyzer->context);
    // A context that did not take the message may still call.
    if (error != noErr && analyzer->context) static_cast<void>(owner.release());
    return noErr;
  });
}

// On return *bands holds the number in force, at most 128, and 0 if the new bands could not be
// set. Asking for the present number changes nothing, even with another channel count. A channel
// count of 0, or one too large, means all channels.
OSErr AudioAnalyzerSetNumBands(AudioAnalyzer* analyzer, std::uint32_t channels, std::uint32_t* bands) {
  return withoutExceptions([&]() -> OSErr {
    if (!analyzer || !bands) return paramErr;
    *bands = std::min(*bands, mostBands);
    if (*bands == AudioAnalyzerGetNumBands(analyzer)) return noErr;
    if (channels == 0 || channels > analyzer->channelCount) channels = analyzer->channelCount;
    OSErr error = removeBands(*analyzer);
    if (error != noErr) *bands = AudioAnalyzerGetNumBands(analyzer);
    if (error != noErr || *bands == 0) return error;
    error = addBands(*analyzer, channels, *bands);
    if (error != noErr) {
      removeBands(*analyzer);
      analyzer->bandEdges.clear();
      analyzer->processors.clear();
      *bands = 0;
    }
    return error;
  });
}

// Tells whether the analyzer still fits: same layout bytes, and a context that still runs at the
// rate for which the bands were chosen. One made for a track never does.
bool AudioAnalyzerListensTo(const AudioAnalyzer* analyzer, const std::vector<std::uint8_t>& layout) {
  AudioStreamBasicDescription format{};
  return analyzer && analyzer->context && analyzer->layout == layout &&
         send(*analyzer, audioStreamFormat, getsAudioValue, &format) == noErr &&
         format.sampleRate == analyzer->sampleRate;
}

std::uint32_t AudioAnalyzerGetNumBands(const AudioAnalyzer* analyzer) {
  return analyzer ? static_cast<std::uint32_t>(analyzer->bandEdges.size()) : 0;
}

// Gives the middle of each band, the first one starting at 0: edges of 100 and 300 give 50 and
// 200. There must be room for as many values as there are bands.
OSErr AudioAnalyzerGetBandFreqs(const AudioAnalyzer* analyzer, float* frequencies) {
  if (!analyzer || !frequencies) return paramErr;
  if (analyzer->bandEdges.empty()) return notPossibleNow;
  float lower = 0;
  for (float upper : analyzer->bandEdges) {
    *frequencies++ = (lower + upper) / 2;
    lower = upper;
  }
  return noErr;
}

OSErr AudioAnalyzerGetFreqLevels(const AudioAnalyzer* analyzer, AudioFrequencyLevels* levels) {
  const std::uint32_t bands = AudioAnalyzerGetNumBands(analyzer);
  if (!analyzer || !levels || levels->bands != bands) return paramErr;
  const std::size_t processors = std::min<std::size_t>(levels->channels, analyzer->processors.size());
  for (std::size_t i = 0; i < processors; ++i) {
    const std::vector<float> magnitudes = analyzer->processors[i]->readBandLevels();
    // Levels lie channel after channel: with 8 bands, band 2 of channel 1 is at index 10. Channels
    // without a processor are left as they were.
    std::transform(magnitudes.begin(), magnitudes.end(), levels->levels + i * bands, levelOf);
  }
  if (analyzer->context) return noErr;
  std::uint8_t bytes[mostBands] = {};
  const auto error = static_cast<OSErr>(MediaGetSoundEqualizerBandLevels(analyzer->mediaHandler, bytes));
  if (error != noErr) return error;
  // The media gives one set of levels, which is repeated for each channel; a byte of 51 becomes
  // 0.2.
  for (std::size_t i = 0; i < levels->channels; ++i) {
    std::transform(bytes, bytes + bands, levels->levels + i * bands,
                   [](std::uint8_t level) { return static_cast<float>(level) / 255; });
  }
  return noErr;
}
