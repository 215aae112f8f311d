// A film from outside is edited and saved in its file. It opens again as it was left, or as it was before when
// saving failed. The input is the film and then the steps, of 4 bytes each: what is done, where, with how much, and
// with which film or track. The last byte says how many steps there are.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <string>
#include <vector>

#include "film_files.h"
#include "kinemo/kinemo.h"

namespace {

constexpr std::size_t stepSize = 4, mostSteps = 15;

std::string path;
GWorldPtr world = nullptr;

Movie open() {
  // Stays null when the file cannot be opened as a film, which callers take as the sign of
  // failure.
  Movie movie = nullptr;
  NewMovieFromDataRef(&movie, newMovieActive, nullptr, referenceTo(path), 'alis');
  return movie;
}

// What must be the same when the film is opened again, but for what its time scale rounds.
struct Content {
  // Durations are kept in seconds, so that films with different time scales can be compared: 1200
  // units at a scale of 600 are 2 seconds, and the unit is 1/600.
  explicit Content(Movie movie)
      : tracks(GetMovieTrackCount(movie)),
        unit(1.0 / GetMovieTimeScale(movie)),
        duration(GetMovieDuration(movie) * unit) {}
  bool isLike(const Content& other) const {
    // A difference of one unit of the coarser scale is allowed. Between scales of 600 and 100 that
    // is 0.01 seconds.
    return tracks == other.tracks && std::abs(duration - other.duration) <= std::max(unit, other.unit);
  }
  std::int32_t tracks;
  double unit, duration;
};

class Editor {
 public:
  // The state is taken before the first step, so that a later step can go back to the film as it
  // was opened.
  explicit Editor(Movie movie) : movie_(movie), before_(NewMovieEditState(movie)) {}
  ~Editor() {
    DisposeMovieEditState(before_);
    for (Movie clip : clips_) DisposeMovie(clip);
  }
  Editor(const Editor&) = delete;
  Editor& operator=(const Editor&) = delete;

  void take(const std::uint8_t* step) {
    // Bytes are shares of the whole duration: in a film of 1000 units, 51 means 200 and 255 the
    // very end.
    const TimeValue whole = GetMovieDuration(movie_), time = part(whole, step[1]),
                    length = part(whole, step[2]);
    // Until something has been cut or copied, the film itself is the other one, so it is also
    // pasted and inserted into itself.
    const Movie other = clips_.empty() ? movie_ : clips_[step[3] % clips_.size()];
    const std::int32_t count = GetMovieTrackCount(movie_);
    // Tracks are numbered from 1. A film without tracks gives null, which the track steps below
    // pass on.
    const Track track = count > 0 ? GetMovieIndTrack(movie_, step[3] % count + 1) : nullptr;
    // The selection ends with the film: at 800 of 1000 units, a length of 500 becomes 200. The
    // steps that take the length directly get it uncut.
    SetMovieSelection(movie_, time, std::min(length, whole - time));
    switch (step[0] % 14) {
      case 0:
        return keep(CutMovieSelection(movie_));
      case 1:
        return keep(CopyMovieSelection(movie_));
      case 2:
        return PasteMovieSelection(movie_, other);
      case 3:
        return ClearMovieSelection(movie_);
      case 4:
        AddMovieSelection(movie_, other);
        return;
      case 5:
        InsertMovieSegment(other, movie_, 0, length, time);
        return;
      case 6:
        InsertEmptyMovieSegment(movie_, time, length);
        return;
      case 7:
        ScaleMovieSegment(movie_, time, length, step[3] * 10);
        return;
      case 8:
        DeleteTrackSegment(track, time, length);
        return;
      case 9:
        SetTrackOffset(track, length);
        return;
      case 10:
        UseMovieEditState(movie_, before_);
        return;
      case 11:
        // The added 1 keeps the scale above zero, with 25501 as the largest.
        SetMovieTimeScale(movie_, 1 + step[1] * 100);
        return;
      case 12:
        DisposeMovieTrack(track);
        return;
      case 13:
        SetMovieTimeValue(movie_, time);
        UpdateMovie(movie_);
        MoviesTask(movie_, 0);
        return;
    }
  }

 private:
  static TimeValue part(TimeValue whole, std::uint8_t share) {
    // Multiplied in 64 bits, since a long duration times 255 does not fit in 32.
    return static_cast<TimeValue>(std::int64_t{whole} * share / 255);
  }
  void keep(Movie clip) {
    // Null is not kept, so whatever is picked from the list is a film.
    if (clip) clips_.push_back(clip);
  }

  const Movie movie_;
  const MovieEditState before_;
  std::vector<Movie> clips_;
};

OSErr save(Movie movie) {
  ComponentInstance storage = nullptr;
  constexpr std::uint32_t readAndWrite = 1 | 8;
  OSErr error = OpenMovieStorage(referenceTo(path), 'alis', readAndWrite, &storage);
  if (error != noErr) return error;
  // The storage is closed even when this fails, and the first error is the one returned.
  error = UpdateMovieInStorage(movie, storage);
  const OSErr closing = CloseMovieStorage(storage);
  return error == noErr ? closing : error;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  path = newFolder("editing") / "film.mov";
  if (EnterMovies() != noErr) std::abort();
  constexpr Rect bounds{0, 0, 32, 32};
  return KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // At most 15 steps. In an input of 100 bytes that ends with 18, there are 2 steps of 8 bytes
  // together, and the film is the first 91.
  const std::size_t steps = size > 0 ? data[size - 1] % (mostSteps + 1) : 0;
  if (size < steps * stepSize + 1) return 0;
  const std::size_t filmSize = size - 1 - steps * stepSize;
  writeFile(path, data, filmSize);
  if (const Movie movie = open()) {
    Content left(movie);
    SetMovieGWorld(movie, world, nullptr);
    {
      // The inner block ends the editor before saving, so its state and clips are gone while the
      // film they came from still exists.
      Editor editor(movie);
      for (std::size_t i = 0; i < steps; ++i) editor.take(data + filmSize + i * stepSize);
    }
    // Only a successful save changes what is expected. After a failed one the file must still open
    // with the content it had at first.
    if (save(movie) == noErr) left = Content(movie);
    DisposeMovie(movie);
    const Movie again = open();
    if (!again || !Content(again).isLike(left)) std::abort();
    DisposeMovie(again);
  }
  unlink(path.c_str());
  return 0;
}
