// While stored movies cannot be read, a test can say what is in one.
#pragma once

#include <functional>

#include "kinemo/stored_movies.h"

extern std::function<OSErr(PublicMovieReadState* state, Movie movie)> storedMovie;
