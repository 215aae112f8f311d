#include "objectmodel/movies/movie_lookups.h"

#include <algorithm>
#include <random>

#include "host/clock.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "metadata/user_data.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "objectmodel/names.h"

namespace {

template <typename T>
T askAboutMovie(OSType selector, Movie movie) {
  const MoviePrivateRequest request{selector, movie};
  T answer{};
  return KMGetMoviePrivateInfo_priv('omgr', &request, &answer) == noErr ? answer : T{};
}

}  // namespace

bool ValidateMovie(Movie movie) { return askAboutMovie<bool>('vlid', movie); }
Movie FindNextMovie(Movie movie) { return askAboutMovie<Movie>('next', movie); }
ComponentInstance GetMovieController(Movie movie) { return askAboutMovie<ComponentInstance>('cont', movie); }

std::int32_t resolveIndex(std::int32_t index, std::int32_t count) {
  switch (index) {
    case 'firs':
      return 1;
    case 'last':
      return count;
    case 'midd':
      return (count + 1) / 2;
    case 'any ':
      return static_cast<std::int32_t>(RangedRandom(static_cast<std::uint32_t>(count)));
    default:
      return index;
  }
}

std::uint32_t RangedRandom(std::uint32_t count) {
  static thread_local std::minstd_rand random(TickCount());
  return count == 0 ? 0 : static_cast<std::uint32_t>(random()) % count + 1;
}

std::int32_t GetTrackIndex(Movie movie, Track track) {
  const std::int32_t count = GetMovieTrackCount_priv(movie);
  for (std::int32_t i = 1; i <= count; ++i) {
    if (GetMovieIndTrack_priv(movie, i) == track) return i;
  }
  return count + 1;
}

Owned<MRStringRef> GetMovieTrackName(Track track) {
  OwnedHandle text(QRMemNewEmptyHandle());
  if (!text || GetUserData_priv(GetTrackUserData_priv(track), text, 'name', 1) != noErr)
    return nameFromStored({});
  const HandleLock lock(text);
  return nameFromStored(bytesIn(text));
}

std::optional<std::int16_t> GetMovieLanguage(Movie movie) {
  const std::int32_t count = GetMovieTrackCount_priv(movie);
  for (std::int32_t i = 1; i <= count; ++i) {
    Track track = GetMovieIndTrack_priv(movie, i);
    const std::int16_t group = (*track)->alternateGroup;
    if (group == 0 || !GetTrackEnabled_priv(track)) continue;
    for (std::int32_t j = 1; j <= count; ++j) {
      Track other = GetMovieIndTrack_priv(movie, j);
      if (other != track && (*other)->alternateGroup == group)
        return GetMediaLanguage_priv(GetTrackMedia_priv(track));
    }
  }
  return std::nullopt;
}

TimeRecord timeOfMovie(Movie movie, TimeValue value) {
  return {value, movie ? GetMovieTimeScale_priv(movie) : 600, nullptr};
}

Stretch selectionOf(Movie movie) {
  Stretch selection{};
  GetMovieSelection_priv(movie, &selection.start, &selection.duration);
  return selection;
}
