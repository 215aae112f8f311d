#pragma once

#include <host/files.h>
#include <kinemo/types.h>

#include <string>

#include "easy.h"

// Makes a file with a short movie.
OSErr makeMovie(const FSSpec& file);

// Tells what the library finds out about a file, or about the data at an address.
OSErr describe(const easy::File& file);

// Opens a movie and plays it in a window, and saves a few pictures of that in the folder. When something is
// missing the rest plays, if there is any, and the answer says what it was.
OSErr play(const easy::File& file, const std::string& folder);
