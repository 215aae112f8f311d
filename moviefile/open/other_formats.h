// Files that belong to other programs: a movie plays from them, and nothing is written into them.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

// Before media data goes into the file behind a data handler: noMovieFound where an importer reads that, and any other
// error when nobody can tell. Files of no importer, also those that are no movies, can take it.
[[nodiscard]] OSErr checkIsNotImported(ComponentInstance dataHandler);

// Before samples of a media go behind a data reference that only a stored film has named: noMovieFound where that is another
// film, or one that the stored film does not know. See kinemo/own_plug_ins/named_files.h.
[[nodiscard]] OSErr checkIsForMedia(Media media, std::int16_t dataRefIndex, ComponentInstance dataHandler);

// Before a new movie goes behind what lies at the reference already, or only its data: noMovieFound where that
// is no movie file, dupFNErr where there is a movie, which readers would find in place of the new one.
[[nodiscard]] OSErr checkRoomForMovie(Handle dataRef, OSType type, bool isWithMovie);
