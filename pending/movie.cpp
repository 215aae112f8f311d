#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "movie/activation.h"
#include "movie/audio_devices.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/loading.h"
#include "movie/media_handlers.h"
#include "movie/movie_properties.h"
#include "movie/tasking.h"
#include "movie/track_sound.h"

OSErr TaskMovie_priv(Movie, std::uint32_t, std::uint32_t*) { return 0; }
void setupNextTaskMovieTime_priv(Movie) {}

void SetMovieActive_priv(Movie movie, bool active) { (*movie)->active = active; }
void SetMovieActiveSegment_priv(Movie movie, TimeValue start, TimeValue duration) {
  (*movie)->activeSegment = {start, start + duration};
}
OSErr PrerollMovie_priv(Movie, TimeValue, Fixed) { return 0; }
OSErr PrivatePrerollMovie_priv(Movie, TimeValue, Fixed) { return 0; }

void PrivateSetTrackMatrix_priv(Track track, const MatrixRecord* matrix) {
  if (matrix) {
    (*track)->matrix = *matrix;
  } else {
    SetIdentityMatrix(&(*track)->matrix);
  }
}
void TrackMatrixChanged_priv(Track) {}
void MovieLayeringChanged_priv(Movie) {}
void CoverageRateChanged_priv(Movie, Fixed) {}

bool trackWantsAudioContext(Track) { return false; }
MRStringRef copyDefaultOutputDeviceUID() { return nullptr; }
OSErr KMSetMovieProperty_priv(Movie, OSType, OSType, std::uint32_t, const void*) { return 0; }

OSErr PrivateChangeMediaType_priv(Media media, OSType type, Handle dataRef, OSType dataRefType,
                                  const HandlerDescription*) {
  (*media)->handlerDesc.subType = type;
  ComponentInstance handler = OpenDefaultComponent('mhlr', type);
  if (!handler) return -2003;
  (*media)->handler = handler;
  return static_cast<OSErr>(MediaHandlerInit(handler, media, dataRef, dataRefType));
}
OSErr CallMediaGetMovieComplete(Media, std::uint32_t) { return 0; }
OSErr sendAudioContextToMediaHandler(Movie, Track, Media) { return 0; }
OSErr PrivateLoadTrackIntoRam_priv(Track, TimeValue, TimeValue, std::uint32_t) { return 0; }
OSErr LoadMediaIntoRamComplete_priv(Media) { return 0; }
