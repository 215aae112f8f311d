// What a film lacks since it was cut off, as by half a download or a full disk.
#pragma once

#include "kinemo/types.h"
#include "moviefile/files/storage.h"

// Before something is written behind the end of a file, and stays there: samples of the movie whose data is missing in
// this file would be what comes to lie there. From now on they lie where nothing ever does. permErr as long as somebody
// still writes the file: the rest may come. `changed`, which may be NULL: whether there were any.
[[nodiscard]] OSErr moveMissingData(Movie movie, MovieStorage& storage, bool* changed);

// The same for data that is about to be added to a media.
[[nodiscard]] OSErr moveMissingData(Media media, std::int16_t dataRef);
