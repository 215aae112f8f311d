// Movies that an XML file describes. Its first lines name the MIME type of what it is:
//
//   <?xml version="1.0"?>
//   <?kinemo type="application/x-kinemo-media-link"?>
#pragma once

#include "movie/movie.h"

// Whether XML may begin with these 8 bytes.
bool isStartOfXML(const void* bytes);

// Takes the importer for the MIME type. -1 when the file names none, noMovieFound when it names that of
// movies themselves, noHandlerFound when there is no importer for it.
[[nodiscard]] OSErr NewXMLMovieFromDataRef(Movie* movie, std::uint32_t flags, Handle dataRef,
                                           OSType dataRefType, const MovieCreationOptions* options);
