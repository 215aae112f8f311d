// Taking samples out of an extraction.
#include <algorithm>

#include "foundation/log.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "movie/activation.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "output/extraction/record.h"
#include "output/stream_formats.h"

namespace {

// Renders a movie's sound into the client's buffers on request.
// MovieAudioExtractionFillBuffer_priv prepares the extraction if needed, applies a pending start
// time and lets fill() drive the audio converter, which in turn calls pull() for each piece of the
// mix. Three counters in the record tie this together, all in frames at the output rate: rendered
// is how far the mix was asked for, discarded is what is still to be thrown away, and position is
// where the client is. After a new start time, applyStart() has to set them before the converter
// is asked for anything.
TimeScale scaleOf(const MovieAudioExtractionRecord& extraction) {
  return static_cast<TimeScale>(std::clamp(extraction.format.sampleRate, 1.0, 2e9));
}

// Every buffer has to have room for what is wanted.
bool fits(const AudioStreamBasicDescription& format, const AudioBufferList& buffers, std::uint32_t frames) {
  // An interleaved format has one buffer with all channels in it, any other has one buffer per
  // channel, and bytesPerFrame counts accordingly. For 1024 frames of stereo floats that is one
  // buffer of 8192 bytes or two of 4096.
  const bool isInterleaved = !(format.formatFlags & audioIsNonInterleaved);
  if (buffers.count != (isInterleaved ? 1 : format.channelsPerFrame)) return false;
  if (isInterleaved && buffers.buffers[0].channels != format.channelsPerFrame) return false;
  for (std::uint32_t i = 0; i < buffers.count; ++i) {
    const AudioBuffer& buffer = buffers.buffers[i];
    if (buffer.size < std::uint64_t{frames} * format.bytesPerFrame || (frames > 0 && !buffer.data))
      return false;
  }
  return true;
}

// Begins at the time that was set; codecs that need it get a run-up, which is thrown away.
void applyStart(MovieAudioExtraction extraction) {
  const std::int64_t wanted = startInFrames(*extraction);
  extraction->position = wanted;
  // The run-up cannot reach back before the start of the movie. With 400 priming frames, a start
  // at 1000 renders from 600 and discards 400, while a start at 100 renders from 0 and discards
  // 100.
  extraction->discarded = std::min(wanted, extraction->primingFrames);
  extraction->rendered = wanted - extraction->discarded;
  // From here on the start is counted in output frames, which is why reading the time property can
  // put position into it.
  extraction->start = {extraction->rendered, scaleOf(*extraction), nullptr};
  const Movie clone = extraction->clone;
  const TimeRecord applied[2] = {extraction->start, extraction->start};
  for (std::int32_t i = 0; i < (*clone)->trackCount; ++i) {
    const Track track = (*clone)->tracks[i];
    ComponentInstance const handler = GetTrackMediaComponent_priv(track);
    if (!handler || !GetTrackEnabled_priv(track) || !(*track)->sound.hasSubContext) continue;
    KMSetComponentProperty(handler, 'audi', soundExtractionTime, sizeof applied[0], applied);
    KMSetComponentProperty(handler, 'audi', soundGoesOn, sizeof applied, applied);
  }
  // The converter has to forget what it still holds from the old place, and that an earlier pull
  // may have told it the sound was over.
  AudioConverterReset(extraction->converter.get());
  extraction->startIsPending = extraction->isComplete = false;
  AudioTimeStamp start{};
  start.sampleTime = static_cast<double>(extraction->rendered);
  start.flags = sampleTimeIsValid;
  KMAudioContextReset(extraction->context, &start, 0x70);
  // The clone runs in its own time scale: frame 44100 at 44100 Hz becomes 600 in a movie with 600
  // units a second.
  TimeRecord inMovie = extraction->start;
  ConvertTimeScale_priv(&inMovie, (*clone)->timeScale);
  const auto time = static_cast<TimeValue>(inMovie.value);
  dropError("it plays all the same, a little later",
            PrePrerollMovie_priv(clone, time, fixedOne, nullptr, {}));
  dropError("it plays all the same, a little later", PrerollMovie_priv(clone, time, fixedOne));
}

// The converter asks for the next piece of the mix.
std::int32_t pull(AudioConverter*, std::uint32_t* packets, AudioBufferList* list,
                  AudioStreamPacketDescription**, Word reference) {
  auto& extraction = *reference.to<MovieAudioExtraction>();
  // Zeroed first, so that each early return below hands the converter no packets.
  const std::uint32_t wanted = std::exchange(*packets, 0);
  if (extraction.isEnded) return paramErr;
  // No packets without an error is how the converter learns that its input has ended. isComplete
  // lets the caller tell this from a call that merely made nothing.
  if (extraction.rendered >= extraction.totalFrames) {
    extraction.isComplete = true;
    return 0;
  }
  // Tweens follow the clone's time, so the clone is moved to the frame about to be rendered before
  // each piece.
  if (extraction.followsTweens) {
    const TimeRecord time{extraction.rendered, scaleOf(extraction), nullptr};
    constexpr std::uint32_t onlyOnce = 0x200;
    std::uint32_t flags = 0;
    SetMovieTime_priv(extraction.clone, &time);
    TaskMovie_priv(extraction.clone, onlyOnce, &flags);
  }
  // A piece never exceeds framesPerPull, the length of the mixed buffers, nor runs past the end of
  // the sound.
  const auto frames = static_cast<std::uint32_t>(
      std::min<std::int64_t>({framesPerPull, wanted, extraction.totalFrames - extraction.rendered}));
  extraction.isComplete = false;
  if (list->count != extraction.mixed.size()) {
    logTrouble("MovieAudioExtractionPullContextDataProc invalid pull buffer list?!");
    return paramErr;
  }
  // One float buffer per channel, owned by the extraction, because the converter reads the data
  // after this function has returned.
  for (std::uint32_t i = 0; i < list->count; ++i) {
    list->buffers[i] = {1, static_cast<std::uint32_t>(frames * sizeof(float)), extraction.mixed[i].data()};
  }
  AudioTimeStamp time{};
  time.sampleTime = static_cast<double>(extraction.rendered);
  time.flags = sampleTimeIsValid;
  std::uint32_t flags = 0;
  extraction.rendered += frames;
  *packets = frames;
  const std::int32_t error =
      extraction.supplier.procedure(extraction.supplier.refCon, &flags, &time, 0, frames, list);
  // The tracks have waited for their data, so what is late will never come.
  return error == 0 && flags & audioIsLate ? std::int32_t{ioErr} : error;
}

// The client's buffers from a frame on, whose list stays as it is.
class Window {
 public:
  Window(const AudioBufferList& buffers, std::uint32_t bytesPerFrame)
      : client_(buffers),
        frameSize_(bytesPerFrame),
        bytes_(sizeof buffers + buffers.count * sizeof(AudioBuffer)) {}
  // Each call builds the list anew in the same storage, which ends the use of the one before. In a
  // non-interleaved format frameSize_ is that of one channel, so the same offset suits every
  // buffer.
  AudioBufferList* from(std::uint32_t frame, std::uint32_t frames) {
    auto* const list = new (bytes_.data()) AudioBufferList;
    list->count = client_.count;
    for (std::uint32_t i = 0; i < client_.count; ++i) {
      char* const data = static_cast<char*>(client_.buffers[i].data) + std::size_t{frame} * frameSize_;
      list->buffers[i] = {client_.buffers[i].channels, frames * frameSize_, data};
    }
    return list;
  }

 private:
  const AudioBufferList& client_;
  std::uint32_t frameSize_;
  std::vector<std::uint8_t> bytes_;
};

OSErr fill(MovieAudioExtraction extraction, std::uint32_t wanted, AudioBufferList* buffers,
           std::uint32_t* came, bool* isAtEnd) {
  Window window(*buffers, extraction->format.bytesPerFrame);
  const auto convert = [&](std::uint32_t at, std::uint32_t frames, std::uint32_t* made) {
    *made = frames;
    return AudioConverterFillComplexBuffer(extraction->converter.get(), pull, extraction, made,
                                           window.from(at, frames), nullptr);
  };
  std::uint32_t made = 0;
  // The run-up goes to the start of the client's buffers and is overwritten later. With 2500
  // frames to discard and 1024 wanted, full rounds ask for 1024, 1024 and 452.
  while (extraction->discarded > 0 && wanted > 0) {
    const std::int32_t status =
        convert(0, static_cast<std::uint32_t>(std::min<std::int64_t>(wanted, extraction->discarded)), &made);
    extraction->discarded -= made;
    if (status != 0) {
      logTrouble("MovieAudioExtractionFillBuffer err %ld during priming", static_cast<long>(status));
      return static_cast<OSErr>(SonivarErrToHaldenErr(status));
    }
    *isAtEnd = made == 0;
    if (*isAtEnd) return noErr;
  }
  std::uint32_t done = 0;
  while (done < wanted) {
    const std::int32_t status = convert(done, wanted - done, &made);
    extraction->position += made;
    if (status != 0) {
      logTrouble("MovieAudioExtractionFillBuffer err %ld in AudioConverterFillComplexBuffer",
                 static_cast<long>(status));
      return static_cast<OSErr>(SonivarErrToHaldenErr(status));
    }
    done += made;
    *isAtEnd = made == 0;
    if (*isAtEnd) break;
  }
  *came = done;
  return noErr;
}

// Meanwhile the client's inserts are called, which must not ask for samples themselves.
class Filling {
 public:
  explicit Filling(MovieAudioExtraction extraction) : extraction_(extraction) {
    extraction->isFilling = true;
  }
  ~Filling() { extraction_->isFilling = false; }
  Filling(const Filling&) = delete;
  Filling& operator=(const Filling&) = delete;

 private:
  MovieAudioExtraction extraction_;
};

}  // namespace

OSErr MovieAudioExtractionFillBuffer_priv(MovieAudioExtraction reference, std::uint32_t* frames,
                                          AudioBufferList* buffers, std::uint32_t* flags) {
  return withoutExceptions([&]() -> OSErr {
    const auto held = findExtraction(reference);
    if (!held || !frames || !buffers || held->isFilling) return paramErr;
    if (!held->movie) return invalidMovie;
    MovieAudioExtraction const extraction = held.get();
    const Filling filling(extraction);
    const std::uint32_t wanted = *frames;
    const AudioStreamBasicDescription& format = extraction->format;
    // No channels or no rate means there is nothing to convert to, which counts as an empty result
    // and not as an error.
    if (!extraction->isReady && (format.channelsPerFrame == 0 || format.sampleRate == 0)) {
      *frames = 0;
      if (flags) *flags = 0;
      return noErr;
    }
    if (!extraction->isReady) {
      const OSErr error = prepare(extraction);
      if (error != noErr) return error;
      if (extraction->isEnded) return paramErr;
    }
    // Checked before the start is applied, so a refused call leaves a pending start pending.
    if (!fits(format, *buffers, wanted)) return paramErr;
    if (extraction->startIsPending) applyStart(extraction);
    *frames = 0;
    bool isAtEnd = false;
    const OSErr error = fill(extraction, wanted, buffers, frames, &isAtEnd);
    for (std::uint32_t i = 0; error == noErr && i < buffers->count; ++i)
      buffers->buffers[i].size = *frames * format.bytesPerFrame;
    // If exactly 1000 frames are left and 1000 are wanted, they come without the flag, and the
    // next call gives 0 frames with it.
    if (flags) *flags = isAtEnd && extraction->isComplete ? std::uint32_t{movieAudioExtractionComplete} : 0;
    return error;
  });
}
