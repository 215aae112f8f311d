#include "kinemo/errors.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"

void AudioEngineRelease(AudioEngine*, std::uint32_t*) {}

OSErr KMAudioContextCreateForAudioDevice(MRAllocatorRef, MRStringRef, const void*, KMAudioContext* context) {
  *context = nullptr;
  return noSuchProperty;
}
void KMAudioContextRelease(KMAudioContext) {}
OSErr GetMovieAudioContext_priv(Movie, KMAudioContext* context) {
  *context = nullptr;
  return 0;
}
OSErr SetMovieAudioContext_priv(Movie, KMAudioContext) { return 0; }
