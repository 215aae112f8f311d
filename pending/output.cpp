#include "pending/output.h"

#include <cstdlib>
#include <new>

#include "kinemo/errors.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/port_state.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"
#include "output/channel_layouts.h"
#include "output/metering.h"
#include "output/movie_sound.h"
#include "output/visual_context.h"

OutputAnswers outputAnswers;

void AudioEngineRelease(AudioEngine*, std::uint32_t*) {}

OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef, MRStringRef, const void*, KMAudioContext* context) {
  *context = nullptr;
  return noSuchProperty;
}
KMAudioContext KMAudioContextRetain(KMAudioContext context) { return context; }
OSErr KMAudioContextCreateMovieSubContext(MRAllocatorRef, KMAudioContext parent, KMAudioContext* context) {
  *context = parent;
  return 0;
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
  stopListeningToAudioDevice(movie);
  (*movie)->audioContext = context;
  listenToAudioDevice(movie);
  return 0;
}
void PrivateDetachAudioExtraction(Movie) {}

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
OSErr KMAudioContextStartRootContext(KMAudioContext) { return outputAnswers.rootStart; }
OSErr KMAudioContextStopRootContext(KMAudioContext) { return 0; }
OSErr KMAudioContextTaskRootContext(KMAudioContext) {
  outputAnswers.sound.push_back({'task', 0});
  return 0;
}
OSErr KMAudioContextSendMessage(KMAudioContext context, OSType messageClass, OSType message, Word flags, Word,
                                const void*, void* value) {
  if (!context) return paramErr;
  if (message == 'drun') {
    *static_cast<std::uint8_t*>(value) = outputAnswers.deviceRuns;
    return outputAnswers.deviceError;
  }
  if (message == 'adov') *static_cast<std::uint32_t*>(value) = outputAnswers.overloads;
  if (flags.to<std::uint32_t>() & setsAudioValue) {
    const bool isFloat = messageClass == 'aelc';
    outputAnswers.sound.push_back(
        {message ? message : OSType{'rate'}, isFloat ? *static_cast<float*>(value) : 0});
    return outputAnswers.messageError;
  }
  return message == 'aepc' ? OSErr{noSuchProperty} : OSErr{0};
}
OSErr KMAudioContextCreateSubContext(MRAllocatorRef, KMAudioContext parent, const ComponentDescription*,
                                     KMAudioContext* context) {
  *context = parent;
  return 0;
}
OSErr KMAudioContextSetClientID(KMAudioContext, Word) { return 0; }
OSErr KMAudioContextAddProcessor(KMAudioContext, std::uint32_t, const AudioProcessorDescription* processors) {
  outputAnswers.sound.push_back({processors->subtype, 1});
  return outputAnswers.messageError;
}
OSErr KMAudioContextRemoveProcessor(KMAudioContext, std::uint32_t,
                                    const AudioProcessorDescription* processors) {
  outputAnswers.sound.push_back({processors->subtype, -1});
  return 0;
}

// A stereo device.
OSErr KMAudioContextGetParentContextFormat_priv(KMAudioContext, AudioStreamBasicDescription* format,
                                                AudioChannelLayout** layout, std::uint32_t* layoutSize) {
  if (format) *format = {48000, 'lpcm', 0, 8, 1, 8, 2, 32, 0};
  if (layout) *layout = new (std::malloc(sizeof(AudioChannelLayout))) AudioChannelLayout{0x650002, 0, 0};
  if (layoutSize) *layoutSize = sizeof(AudioChannelLayout);
  return 0;
}
OSErr PrivateUpdateMovieAudioSummaryInfo(Movie) { return 0; }

OSErr GetMovieAudioGain_priv(Movie movie, float* gain, std::uint32_t) {
  *gain = (*movie)->sound.preferredVolumeGain;
  return 0;
}
OSErr SetMovieAudioGain_priv(Movie movie, float gain, std::uint32_t) {
  (*movie)->sound.preferredVolumeGain = gain;
  return notifyMovieListeners(movie, 'audi', 'gain');
}
OSErr GetMovieAudioMute_priv(Movie movie, bool* isMute, std::uint32_t) {
  *isMute = (*movie)->sound.mute;
  return 0;
}
OSErr SetMovieAudioMute_priv(Movie movie, bool isMute, std::uint32_t) {
  (*movie)->sound.mute = isMute;
  return notifyMovieListeners(movie, 'audi', 'mute');
}
OSErr GetMovieAudioBalance_priv(Movie, float* balance, std::uint32_t) {
  *balance = 0;
  return 0;
}
OSErr SetMovieAudioBalance_priv(Movie movie, float, std::uint32_t) {
  return notifyMovieListeners(movie, 'audi', 'bala');
}
OSErr GetMovieSoundCheck(Movie, float* decibels, std::uint32_t) {
  *decibels = 0;
  return 0;
}
OSErr SetMovieSoundCheck(Movie movie, float, std::uint32_t) {
  return notifyMovieListeners(movie, 'audi', 'schk');
}
OSErr TrackVolumeChanged(Track, std::int16_t) { return 0; }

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
void GetMovieGWorld_priv(Movie movie, CGrafPtr* port, GDHandle* device) {
  if (port) *port = (*movie)->port;
  if (device) *device = (*movie)->gdevice;
}
OSErr GetMovieVisualContext_priv(Movie, KMVisualContext* context) {
  *context = nullptr;
  return 0;
}
OSErr SetMovieVisualContext_priv(Movie, KMVisualContext) { return 0; }
void movieVisualContextBeginDelayRecalc(Movie, bool) {}
void movieVisualContextEndDelayRecalc(Movie) {}
void movieVisualContextMovieUserDataChanged(Movie) {}
OSErr movieVisualContextRecalc(Movie) { return 0; }
void movieVisualContextBeginSpatialChanges(Movie) {}
OSErr movieVisualContextEndSpatialChanges(Movie) { return 0; }
void movieVisualContextBeginUse(Movie) {}
void movieVisualContextEndUse(Movie) {}
void movieVisualContextPostRender(Movie, bool) {}
void movieVisualContextDisplayBoundsRgnChanged(Movie) {}
void trackVisualContextUpdateActiveState(Track, Fixed, TimeValue) {}
OSErr movieVisualContextGetLastMovieTime(Movie, TimeRecord* time) {
  *time = outputAnswers.lastShownTime;
  return 0;
}

OSErr movieVisualContextGetPropertyInfo(Movie, OSType, OSType, OSType*, std::uint32_t*, std::uint32_t*) {
  return noSuchProperty;
}
OSErr movieVisualContextGetProperty(Movie, OSType, OSType, std::uint32_t, void*, std::uint32_t*) {
  return noSuchProperty;
}
OSErr movieVisualContextSetProperty(Movie, OSType, OSType, std::uint32_t, const void*) {
  return noSuchProperty;
}
OSErr trackVisualContextGetPropertyInfo(Track, OSType, OSType, OSType*, std::uint32_t*, std::uint32_t*) {
  return noSuchProperty;
}
OSErr trackVisualContextGetProperty(Track, OSType, OSType, std::uint32_t, void*, std::uint32_t*) {
  return noSuchProperty;
}
OSErr trackVisualContextSetProperty(Track, OSType, OSType, std::uint32_t, const void*) {
  return noSuchProperty;
}
OSErr GetMovieVisualBrightness(Movie, float*, std::uint32_t) { return 0; }
OSErr GetMovieVisualContrast(Movie, float*, std::uint32_t) { return 0; }
OSErr GetMovieVisualSaturation(Movie, float*, std::uint32_t) { return 0; }
OSErr GetMovieVisualHue(Movie, float*, std::uint32_t) { return 0; }

// One volume, which is the preferred one too.
std::int16_t GetMovieVolume_priv(Movie movie) {
  return static_cast<std::int16_t>((*movie)->sound.preferredVolumeGain * 256);
}
void SetMovieVolume_priv(Movie movie, std::int16_t volume) {
  (*movie)->sound.preferredVolumeGain = static_cast<float>(volume) / 256;
}
std::int16_t GetMoviePreferredVolume_priv(Movie movie) { return GetMovieVolume_priv(movie); }
void SetMoviePreferredVolume_priv(Movie movie, std::int16_t volume) { SetMovieVolume_priv(movie, volume); }
