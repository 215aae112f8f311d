// A program as small as any, which opens a film from a server and plays a sound.
#include <cstring>

#include "tests/support/sound_movie.h"

int main() {
  EnterMovies();
  const char address[] = "http://127.0.0.1:1/film.mov";
  Handle dataRef = nullptr;
  PtrToHand(address, &dataRef, sizeof address);
  Movie film = nullptr;
  NewMovieFromDataRef(&film, newMovieDontAskUnresolvedDataRefs, nullptr, dataRef, 'url ');

  const Movie movie = NewMovie(newMovieActive);
  addSoundTrack(movie, 48000, 2, 48000, tone(440, 48000));
  StartMovie(movie);
  const bool plays = GetMovieRate(movie) != 0;
  DisposeMovie(movie);
  ExitMovies();
  return plays ? 0 : 1;
}
