#include "kinemo/errors.h"
#include "movie/ac3.h"
#include "movie/activation.h"
#include "movie/audio_devices.h"
#include "movie/chapters.h"
#include "movie/data_size.h"
#include "movie/flash_control.h"
#include "movie/load_state.h"
#include "movie/movie_settings.h"
#include "movie/time_base.h"

void SetMovieActiveSegment_priv(Movie movie, TimeValue start, TimeValue duration) {
  (*movie)->activeSegment = {start, start + duration};
  const bool isAll = start < 0;
  const TimeRecord from{isAll ? 0 : start, (*movie)->timeScale, nullptr};
  const TimeRecord to{isAll ? (*movie)->duration : start + duration, (*movie)->timeScale, nullptr};
  SetTimeBaseStartTime_priv((*movie)->timeBase, &from);
  SetTimeBaseStopTime_priv((*movie)->timeBase, &to);
}

MRStringRef copyDefaultOutputDeviceUID() { return nullptr; }
OSErr setAC3Property(Movie, OSType, const void*) { return 0; }
OSErr GetMovieChapterList(Movie, MRArrayRef* chapters) {
  *chapters = nullptr;
  return noSuchProperty;
}
std::int32_t GetMovieLoadState_priv(Movie) { return 100000; }
std::int32_t KMGetMoviePlayabilityState_priv(Movie) { return 100000; }

OSErr GetMovieDataSize64_priv(Movie, TimeValue, TimeValue, std::int64_t* size) {
  *size = 0;
  return 0;
}
OSErr GetMovieDataSize64WithFlags(Movie movie, TimeValue start, TimeValue duration, std::int64_t* size,
                                  std::uint32_t) {
  return GetMovieDataSize64_priv(movie, start, duration, size);
}
OSErr CopyMovieSettings_priv(Movie, Movie) { return 0; }
OSErr initializeFlashSecurityControlState(Movie) { return 0; }
OSErr updateFlashSecurityControlState(Movie, bool) { return 0; }
