// Movies as atoms in memory.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "movie/media_handlers.h"
#include "moviefile/movie_reader.h"
#include "moviefile/movie_writer.h"
#include "moviefile/write_target.h"
#include "tests/support/bytes.h"

// Ties EnterMovies and ExitMovies to a scope. Declare it first in a test, so that it is destroyed
// after the other locals there.
struct Library {
  Library() { EnterMovies(); }
  ~Library() { ExitMovies(); }
};

// A state over bytes that are all there.
class Stored {
 public:
  // The state borrows the handle, which belongs to this object, so it must not be used after the
  // object is gone.
  explicit Stored(const std::string& bytes) : handle_(handleOf(bytes)) {
    state.buffer = handle_;
    state.dataEnd = static_cast<std::uint32_t>(bytes.size());
    state.fillProc = getNoDataMH;
  }
  PublicMovieReadState state{};

 private:
  OwnedHandle handle_;
};

// Big-endian, four bytes.
inline std::string number(std::uint32_t value) {
  // Highest byte first: 0x01020304 becomes 01 02 03 04.
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

// The set-up makes the buffer, which is taken over before anything is written into it. It is read
// after the clean-up.
inline std::string written(Movie movie) {
  PublicMovieWriteState target{};
  EXPECT_EQ(SetUpPutPartials_priv(&target, false, 0), noErr);
  const OwnedHandle buffer(target.buffer);
  EXPECT_EQ(PrivateMakePublicMovie_priv(movie, &target), noErr);
  EXPECT_EQ(CleanupPutPartials_priv(&target), noErr);
  return contentsOf(buffer);
}

// One with a video track.
inline std::string storedMovie() {
  Movie movie = NewMovie(0);
  NewTrackMedia(NewMovieTrack(movie, 320 << 16, 240 << 16, 0), 'vide', 600, nullptr, 0);
  const std::string bytes = written(movie);
  DisposeMovie(movie);
  return bytes;
}

// Reads into a new movie, which belongs to the caller.
inline Movie read(const std::string& bytes, OSErr* error) {
  Movie movie = NewMovie(0);
  Stored stored(bytes);
  // The results of both GetMoviesError calls are dropped. Only what GetPublicMovie_priv itself
  // returns gets into error.
  GetMoviesError();
  *error = GetPublicMovie_priv(&stored.state, movie);
  GetMoviesError();
  return movie;
}
