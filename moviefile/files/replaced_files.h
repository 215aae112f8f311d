// Files that are open here while another program has put something else in their place.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "kinemo/types.h"

// Whether what the data handler has open is not what its data reference leads to any more.
bool isReplaced(ComponentInstance dataHandler);

// The file that a data handler's reference leads to; false when it is none.
bool findFileOf(ComponentInstance dataHandler, FSRef* file);
// memFullErr when that cannot be told.
[[nodiscard]] OSErr findFileOf(ComponentInstance dataHandler, FSRef* file, bool* isFile);
// The one that it reads or writes. Nobody can tell from a reference alone where it leads, which can be by a way from the film.
bool findOpenFileOf(ComponentInstance dataHandler, FSRef* file);

// Whether the movie plays from one that had the name of this file before.
bool playsFromFormerFile(Movie movie, const FSRef& file);
