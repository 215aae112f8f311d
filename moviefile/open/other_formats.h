// Files that belong to other programs: a movie plays from them, and nothing is written into them.
#pragma once

#include "host/components.h"

// Whether it is an importer that reads the file behind a data handler. Other files, also those that are no
// movies, can take media data.
bool isReadByImporter(ComponentInstance dataHandler);

// Before a new movie goes behind what lies at the reference already, or only its data: noMovieFound where that
// is no movie file, dupFNErr where there is a movie, which readers would find in place of the new one.
[[nodiscard]] OSErr checkRoomForMovie(Handle dataRef, OSType type, bool isWithMovie);
