#pragma once

#include <kinemo/easy.h>

#include <string>

// Makes a file with a short movie.
void makeMovie(const std::string& path);

// Tells what the library finds out about a file, or about the data at an address.
OSErr describe(const easy::File& file);

// Opens a movie and plays it in a window, and saves a few pictures of that in the folder. When something is
// missing the rest plays, if there is any, and the answer says what it was.
OSErr play(const easy::File& file, const std::string& title, const std::string& folder);
