/*
 * Lets movies and tracks run without visual contexts. Set-up, recalculation and the begin and end
 * calls do nothing and keep no state, so their order and pairing are not checked here. Property
 * calls fail with noSuchProperty. The one answer that can vary is the last shown time, which is
 * read from outputAnswers.
 */
#include "pending/output.h"

#include <cstdlib>
#include <new>

#include "kinemo/errors.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"
#include "output/channel_layouts.h"
#include "output/metering.h"
#include "output/movie_sound.h"
#include "output/visual_context.h"

OutputAnswers outputAnswers;

OSErr movieVisualContextAllocateState(Movie) { return 0; }
void movieVisualContextRelease(Movie) {}
void trackVisualContextRelease(Track) {}
// Success with null means that the movie has no context. SetMovieVisualContext_priv keeps nothing,
// so the answer is null even after a context was set.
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

// This and the five property calls below leave their outputs unwritten; the error is the whole
// answer.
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
// These four return 0 without writing the float, so the caller finds there whatever it put in
// before.
OSErr GetMovieVisualBrightness(Movie, float*, std::uint32_t) { return 0; }
OSErr GetMovieVisualContrast(Movie, float*, std::uint32_t) { return 0; }
OSErr GetMovieVisualSaturation(Movie, float*, std::uint32_t) { return 0; }
OSErr GetMovieVisualHue(Movie, float*, std::uint32_t) { return 0; }
