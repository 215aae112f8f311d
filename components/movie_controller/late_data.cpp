#include "late_data.h"

#include "host/mirel/owned.h"
#include "kinemo/arriving_movies.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"

Supply supplyOf(Movie movie) {
  Owned<KMMovieStatus> status;
  Supply supply = Supply::enough;
  if (KMGetMovieProperty(movie, 'moov', 'stat', sizeof(KMMovieStatus), status.out(), nullptr) == noErr)
    KMMovieStatusGetProperty(status, 'moov', 'supl', sizeof supply, &supply, nullptr);
  return supply;
}

void goBackToData(Movie movie) {
  TimeValue end = 0;
  const TimeValue time = GetMovieTime(movie, nullptr);
  if (GetMaxLoadedTimeInMovie(movie, &end) == noErr && time > end &&
      std::int64_t{time} - end < GetMovieTimeScale(movie))
    SetMovieTimeValue(movie, end);
}
