// `enter` for calls in the middle of which clients are called, for example by a callback that runs at once.
// They may dispose of the movie and its tracks, which stay until the call returns.
#pragma once

#include <optional>

#include "entry/enter.h"
#include "movie/in_use.h"
#include "movie/records.h"

// One argument of a call.
class KeptInUse {
 public:
  explicit KeptInUse(Movie movie) {
    if (isMovie(movie)) inUse_.emplace(movie);
  }
  explicit KeptInUse(Track track) { keep(track); }
  explicit KeptInUse(Media media) {
    if (isMedia(media)) keep((*media)->track);
  }
  template <typename Other>
  explicit KeptInUse(const Other&) {}

 private:
  void keep(Track track) {
    if (isTrack(track) && isMovie((*track)->movie)) inUse_.emplace(track);
  }
  std::optional<MovieInUse> inUse_;
};

template <typename Result, typename... Parameters, typename... Arguments>
inline Result enterMovie(Result (*operation)(Parameters...), Arguments&&... arguments) {
  ZeroOutMoviesError();
  return withoutExceptions(
      [&]() -> Result {
        const KeptInUse inUse[] = {KeptInUse(arguments)...};
        return operation(std::forward<Arguments>(arguments)...);
      },
      [] { RSetMoviesError_priv(memFullErr); });
}
