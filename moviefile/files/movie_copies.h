// The first 'moov' resource of a movie file has a copy in the data fork: other programs copy and move that
// alone. Where the two differ, the data fork's movie is the newer one, since it is always written first.
//
// All of it works on the file that is open as the current resource file.
#pragma once

#include "host/resources.h"
#include "moviefile/files/storage.h"

bool isFirstMovie(Handle resource);

// Films that were made before there were such copies have none. Their movie is put into the data fork as it
// is, where that has none.
[[nodiscard]] OSErr copyFromFirstResource(MovieStorage& storage);
// The same for a film whose resource fork is open for writing. It can do without.
void copyFirstResource(std::int16_t resourceFork);

// Before a resource is written, or taken out. Other resources than the first have no copy, and a data fork
// that does not belong to a movie file is left alone.
[[nodiscard]] OSErr copyToDataFork(Movie movie, std::int16_t resourceFork, Handle resource);
[[nodiscard]] OSErr removeFromDataFork(std::int16_t resourceFork, Handle resource);

// After that, and before the resource is written: so it is not taken for the movie of a file of another format
// that comes in the place of this one.
[[nodiscard]] OSErr noteKindOfData(std::int16_t resourceFork, Handle resource);

// Whether the resource is what the data fork has, too, or all there is.
bool isUpToDate(std::int16_t resourceFork, Handle resource);

// After a movie was saved in a data fork. When this fails, the resource is the older of the two.
void copyToFirstResource(MovieStorage& storage, Handle atom);
