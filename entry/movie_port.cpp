/*
 * Publishes the setting and reading of a movie's graphics port and device, which travel together
 * as a pair through enter.
 */
#include "kinemo/movie_port.h"

#include "entry/enter.h"
#include "output/visual_context.h"

void SetMovieGWorld(Movie movie, CGrafPtr port, GDHandle device) {
  enter(SetMovieGWorld_priv, movie, port, device);
}
void GetMovieGWorld(Movie movie, CGrafPtr* port, GDHandle* device) {
  enter(GetMovieGWorld_priv, movie, port, device);
}
