/*
 * Public entry points that set and read where a movie draws, either a port with its device or a
 * visual context. Each forwards to its _priv counterpart through enter.
 */
#include "kinemo/movie_port.h"

#include "entry/enter.h"
#include "output/visual_context.h"

// The port calls return nothing, whereas the visual context calls report an error code.
void SetMovieGWorld(Movie movie, CGrafPtr port, GDHandle device) {
  enter(SetMovieGWorld_priv, movie, port, device);
}
void GetMovieGWorld(Movie movie, CGrafPtr* port, GDHandle* device) {
  enter(GetMovieGWorld_priv, movie, port, device);
}

OSErr SetMovieVisualContext(Movie movie, KMVisualContext context) {
  return enter(SetMovieVisualContext_priv, movie, context);
}
OSErr GetMovieVisualContext(Movie movie, KMVisualContext* context) {
  return enter(GetMovieVisualContext_priv, movie, context);
}
