/*
 * Registering and unregistering the movie view succeed and do nothing.
 */
#include "ui/movie_views.h"

OSErr UXMovieViewRegister() { return 0; }
OSErr UXMovieViewUnregister() { return 0; }
