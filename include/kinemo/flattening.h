// Movies in one piece: a copy with all its media data in one file.
#pragma once

#include "host/files.h"
#include "kinemo/types.h"

enum FlattenFlags : std::uint32_t {
  flattenAddMovieToDataFork = 0x1,  // else the file has only the media data
  flattenActiveTracksOnly = 0x4,
  flattenDontInterleaveFlatten = 0x8,  // one track after the other, instead of what plays together
  flattenFSSpecPtrIsDataRefRecordPtr = 0x10,
  flattenCompressMovieResource = 0x20,
  flattenForceMovieResourceBeforeMovieData = 0x40,  // so that the file can be played while it arrives
  flattenDontLoadTracks = 0x80,
};

// A target that is no file, with flattenFSSpecPtrIsDataRefRecordPtr.
struct DataReferenceRecord {
  OSType type;
  Handle dataRef;
};

extern "C" {

// Answer a new movie that plays from the file, or NULL; the movies error tells why. The creation flags are
// those of CreateMovieFile: a file that is there is gone on with, or replaced. The top byte of the flags
// multiplies how long one track is copied before the next, which is half a second. After a failure the file
// has no data.
Movie FlattenMovieData(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                       std::int16_t script, std::uint32_t creationFlags);
Movie FlattenMovieDataToDataRef(Movie movie, std::uint32_t flags, Handle dataRef, OSType dataRefType,
                                OSType creator, std::int16_t script, std::uint32_t creationFlags);
// Stores the movie as a resource of the file as well; see AddMovieResource for the ID and the name.
void FlattenMovie(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator, std::int16_t script,
                  std::uint32_t creationFlags, std::int16_t* id, ConstStr255Param name);

}  // extern "C"
