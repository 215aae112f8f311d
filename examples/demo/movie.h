// The part of ./demo that makes a movie and plays it.
#pragma once

// Saves pictures of what the screen shows in the folder, and answers the exit code.
int playMovie(const char* folder);
