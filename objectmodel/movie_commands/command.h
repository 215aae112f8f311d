// The commands that movies obey.
#pragma once

#include <span>

#include "objectmodel/movies/movie_object.h"

// Pairs a command's code with its handler, which gets the code again because several codes may
// share one.
struct MovieCommand {
  OSType id;
  OSErr (*carryOut)(KMOMovieObject& object, OSType id, ComponentMessage message);
};

extern const std::span<const MovieCommand> playingCommands, editingCommands, fileCommands, textCommands,
    panoramaCommands;
