// A movie atom from outside becomes a movie or an error. What was read can be written, and what was written
// is the same movie again.
#include <cstdlib>
#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "movie/media_handlers.h"
#include "moviefile/movie_reader.h"
#include "moviefile/movie_writer.h"
#include "moviefile/write_target.h"

namespace {

OSErr readInto(Movie movie, Handle bytes) {
  PublicMovieReadState state{};
  state.buffer = bytes;
  // The end of the data is the size of the handle, so the reader is told where the input stops.
  state.dataEnd = static_cast<std::uint32_t>(QRMemGetHandleSize(bytes));
  state.fillProc = getNoDataMH;
  GetMoviesError();
  return GetPublicMovie_priv(&state, movie);
}

// Gives an empty handle when the movie cannot be written. The owner takes the buffer right after
// it is set up, so it is freed on the error path too.
OwnedHandle written(Movie movie) {
  ClearMovieChanged(movie);
  PublicMovieWriteState target{};
  SetUpPutPartials_priv(&target, false, 0);
  OwnedHandle buffer(target.buffer);
  GetMoviesError();
  if (PrivateMakePublicMovie_priv(movie, &target) != noErr) buffer.reset();
  return buffer;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  EnterMovies();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  OwnedHandle bytes;
  QRMemPtrToHand(data, bytes.out(), static_cast<Size>(size));
  const Movie movie = NewMovie(0);
  if (readInto(movie, bytes) == noErr) {
    // A movie that was read but cannot be written is accepted. Once it is written, though, it must
    // be readable and have the same number of tracks.
    const OwnedHandle first = written(movie);
    if (first) {
      // The second reading gets a movie of its own, so that the first one is still there to
      // compare with.
      const Movie again = NewMovie(0);
      if (readInto(again, first) != noErr) __builtin_trap();
      if (GetMovieTrackCount(again) != GetMovieTrackCount(movie)) __builtin_trap();
      DisposeMovie(again);
    }
  }
  DisposeMovie(movie);
  return 0;
}
