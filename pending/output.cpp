#include "pending/output.h"

#include "kinemo/errors.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/port_state.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"
#include "output/metering.h"
#include "output/visual_context.h"

OutputAnswers outputAnswers;

void AudioEngineRelease(AudioEngine*, std::uint32_t*) {}

OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef, MRStringRef, const void*, KMAudioContext* context) {
  *context = nullptr;
  return noSuchProperty;
}
void KMAudioContextRelease(KMAudioContext) {}
OSErr GetMovieAudioContext_priv(Movie movie, KMAudioContext* context) {
  *context = (*movie)->audioContext;
  return 0;
}
OSErr SetMovieAudioContext_priv(Movie movie, KMAudioContext context) {
  return PrivateSetMovieAudioContext_priv(movie, context, 0);
}
OSErr PrivateSetMovieAudioContext_priv(Movie movie, KMAudioContext context, std::uint32_t) {
  (*movie)->audioContext = context;
  return 0;
}
void PrivateDetachAudioExtraction(Movie) {}
OSErr ChannelLayoutAccumulatorDispose(AudioChannelLayoutAccumulator*) { return 0; }

OSErr KMAudioContextStart(KMAudioContext, const AudioStartTime* start, std::uint32_t, std::uint32_t) {
  outputAnswers.sound.push_back({'strt', start->time});
  return 0;
}
OSErr KMAudioContextStop(KMAudioContext, std::uint32_t, std::uint32_t) {
  outputAnswers.sound.push_back({'stop', 0});
  return 0;
}
OSErr KMAudioContextReset(KMAudioContext, const AudioStartTime* start, std::uint32_t) {
  outputAnswers.sound.push_back({'rset', start->time});
  return 0;
}
OSErr KMAudioContextStopRootContext(KMAudioContext) { return 0; }
OSErr KMAudioContextSendMessage(KMAudioContext, OSType messageClass, OSType message, Word, Word, const void*,
                                void* value) {
  if (message == 'adov') *static_cast<std::uint32_t*>(value) = outputAnswers.overloads;
  if (messageClass == 'aelc') outputAnswers.sound.push_back({'rate', *static_cast<float*>(value)});
  return message == 'aepc' ? OSErr{noSuchProperty} : OSErr{0};
}

OSErr GetMovieAudioFrequencyMeteringNumBands_priv(Movie, OSType, std::uint32_t*) { return 0; }
OSErr SetMovieAudioFrequencyMeteringNumBands_priv(Movie, OSType, std::uint32_t*) { return 0; }
OSErr GetMovieAudioVolumeMeteringEnabled_priv(Movie, OSType, bool*) { return 0; }
OSErr SetMovieAudioVolumeMeteringEnabled_priv(Movie, OSType, bool) { return 0; }

OSErr movieVisualContextAllocateState(Movie) { return 0; }
void movieVisualContextRelease(Movie) {}
void trackVisualContextRelease(Track) {}
// Without a port the current one is taken. Its colours are what the movie erases with.
void SetMovieGWorld_priv(Movie movie, CGrafPtr port, GDHandle device) {
  const SavedWorld saved;
  if (port) {
    SetGWorld(port, device);
  } else {
    GetGWorld(&port, &device);
  }
  MovieType::Coverage& coverage = (*movie)->coverage;
  (*movie)->port = port;
  (*movie)->gdevice = device;
  GetForeColor(&coverage.eraseForeColor);
  GetBackColor(&coverage.eraseBackColor);
  if (!coverage.eraseBackPixPat) coverage.eraseBackPixPat = NewPixPat();
  if (coverage.eraseBackPixPat) GetPortBackPixPat(port, coverage.eraseBackPixPat);
  DisposeCompositeBuffer_priv(movie, false);
  coverage.dirty = true;
  ForEachMedia_priv(movie, CallMediaGWorldChanged, movie);
}
OSErr SetMovieVisualContext_priv(Movie, KMVisualContext) { return 0; }
void movieVisualContextBeginDelayRecalc(Movie, bool) {}
void movieVisualContextEndDelayRecalc(Movie) {}
OSErr movieVisualContextRecalc(Movie) { return 0; }
void movieVisualContextBeginSpatialChanges(Movie) {}
OSErr movieVisualContextEndSpatialChanges(Movie) { return 0; }
void movieVisualContextDisplayBoundsRgnChanged(Movie) {}
void trackVisualContextUpdateActiveState(Track, Fixed, TimeValue) {}
OSErr movieVisualContextGetLastMovieTime(Movie, TimeRecord* time) {
  *time = outputAnswers.lastShownTime;
  return 0;
}
