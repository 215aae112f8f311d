// Conversion inside the library. The calls that clients have too are described in kinemo/conversion.h.
#pragma once

#include "kinemo/conversion.h"

// Declares conversions between files, data references, typed handles and movies. The calls that
// start from a file or data reference take an importer and a progress procedure with its refCon;
// those that write out a movie take an exporter and no progress procedure, and can be given a
// single track. Some return an OSErr that must not be ignored, while the void ones tell nothing of
// a failure in their result. ConvertMovieToFile_priv takes its output without const, so callers
// have to expect it changed.
[[nodiscard]] OSErr ConvertFileToMovieFile_priv(const FSSpec* input, const FSSpec* output, OSType creator,
                                                std::int16_t script, std::int16_t* id, std::uint32_t flags,
                                                ComponentInstance importer, MovieProgressUPP progress,
                                                Word refCon);
void ConvertDataRefToMovieDataRef_priv(Handle input, OSType inputType, Handle output, OSType outputType,
                                       OSType creator, std::uint32_t flags, ComponentInstance importer,
                                       MovieProgressUPP progress, Word refCon);
void ConvertMovieToFile_priv(Movie movie, Track onlyTrack, FSSpec* output, OSType fileType, OSType creator,
                             std::int16_t script, std::int16_t* id, std::uint32_t flags,
                             ComponentInstance exporter);
[[nodiscard]] OSErr ConvertMovieToDataRef_priv(Movie movie, Track onlyTrack, Handle output, OSType outputType,
                                               OSType fileType, OSType creator, std::uint32_t flags,
                                               ComponentInstance exporter);
void PutMovieIntoTypedHandle_priv(Movie movie, Track track, OSType type, Handle data, TimeValue start,
                                  TimeValue duration, std::uint32_t flags, ComponentInstance exporter);

// A movie with only that track, which is on, and refers to the same data.
[[nodiscard]] OSErr CopyMovieOnlyOneTrack_priv(Track track, Movie movie, Movie* copy);
