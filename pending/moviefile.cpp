#include "pending/moviefile.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "movie/records.h"
#include "moviefile/atoms/mattes.h"
#include "moviefile/atoms/movie_parts.h"
#include "moviefile/file_preview.h"
#include "moviefile/movie_status.h"
#include "moviefile/opening.h"
#include "pending/dialogs.h"

void StandardGetFilePreview(FileFilter filter, std::int16_t, const OSType*, StandardFileReply* reply) {
  reply->good = dialogAnswers.open && dialogAnswers.open(filter, &reply->file);
}

void invalidateMovieTimeTableValidityInfo(Movie) {}
void disposeDataRefTimeTables_priv(Handle, Handle, std::int32_t) {}
void notifyTimeTablesOfRateOrTimeChange(Movie) {}
void reevaluatePlayabilityIfNecessaryFromTaskMovie(Movie) {}
void mvReleaseMovieStatusObject(Movie) {}
KMMovieStatus mvCopyMovieStatusObject(Movie) { return nullptr; }
OSErr KMMovieStatusGetProperty_priv(KMMovieStatus, OSType, OSType, std::uint32_t, void* value,
                                    std::uint32_t*) {
  if (arrivingMovie.status < 0) return noSuchProperty;
  *static_cast<std::int32_t*>(value) = arrivingMovie.status;
  return 0;
}

ArrivingMovie arrivingMovie;
OSErr KMMovieNeedsTimeTable_priv(Movie, bool* needs) {
  *needs = arrivingMovie.needsTimeTable;
  return 0;
}
OSErr KMMovieNeedsTimeToExtentTable_priv(Movie, bool* needs) {
  *needs = arrivingMovie.needsExtentTable;
  return 0;
}
OSErr GetMaxLoadedTimeInMovie_priv(Movie, TimeValue* time) {
  *time = arrivingMovie.loadedTime;
  return 0;
}
OSErr KMCanMoviePlayThrough_priv(Movie, const TimeValue*, bool* canPlayThrough) {
  *canPlayThrough = arrivingMovie.playsThrough;
  return 0;
}

OSErr DeCompressMatte_priv(PixMapHandle* matte, ImageDescriptionHandle, Handle) {
  *matte = nullptr;
  return 0;
}
OSErr CompressMatte_priv(PixMapHandle, ImageDescriptionHandle* description, Handle* data) {
  *description = nullptr;
  *data = nullptr;
  return 0;
}
