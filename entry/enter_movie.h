// `enter` for calls in the middle of which clients are called, for example by a callback that runs at once.
// They may dispose of the movie and its tracks, which stay until the call returns.
#pragma once

#include <optional>

#include "entry/enter.h"
#include "movie/in_use.h"
#include "movie/records.h"

inline void keepInUse(Movie movie, std::optional<MovieInUse>* inUse) {
  if (isMovie(movie)) inUse->emplace(movie);
}
inline void keepInUse(Track track, std::optional<MovieInUse>* inUse) {
  if (isTrack(track) && isMovie((*track)->movie)) inUse->emplace(track);
}
inline void keepInUse(Media media, std::optional<MovieInUse>* inUse) {
  if (isMedia(media)) keepInUse((*media)->track, inUse);
}

template <typename Result, typename Reference, typename... Parameters, typename... Arguments>
inline Result enterMovie(Result (*operation)(Reference, Parameters...), Reference reference,
                         Arguments&&... arguments) {
  ZeroOutMoviesError();
  return withoutExceptions(
      [&]() -> Result {
        std::optional<MovieInUse> inUse;
        keepInUse(reference, &inUse);
        return operation(reference, std::forward<Arguments>(arguments)...);
      },
      [] { RSetMoviesError_priv(memFullErr); });
}
