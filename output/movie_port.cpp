// The port and device that a movie draws into.
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/port_state.h"
#include "movie/valid.h"
#include "output/visual_context.h"

// Ties a movie to the port and device it draws into, and reports them back. A change also takes
// over the port's colours and background pattern for erasing, drops the composite buffer and marks
// the coverage dirty before the media hear of it.
void SetMovieGWorld_priv(Movie movie, CGrafPtr port, GDHandle device) {
  if (!isValid(movie)) return;
  const SavedWorld saved;
  if (port) {
    // GetForeColor and GetBackColor read the current port, so the movie's port has to be made
    // current before them.
    SetGWorld(port, device);
  } else {
    GetGWorld(&port, &device);
  }
  MovieType::Coverage& coverage = (*movie)->coverage;
  (*movie)->port = port;
  (*movie)->gdevice = device;
  GetForeColor(&coverage.eraseForeColor);
  GetBackColor(&coverage.eraseBackColor);
  if (!coverage.eraseBackPixPat) coverage.eraseBackPixPat = NewPixPat();
  if (coverage.eraseBackPixPat) GetPortBackPixPat(port, coverage.eraseBackPixPat);
  DisposeCompositeBuffer_priv(movie, false);
  coverage.dirty = true;
  ForEachMedia_priv(movie, CallMediaGWorldChanged, movie);
}

void GetMovieGWorld_priv(Movie movie, CGrafPtr* port, GDHandle* device) {
  if (!isValid(movie)) return;
  if (port) *port = (*movie)->port;
  if (device) *device = (*movie)->gdevice;
}
