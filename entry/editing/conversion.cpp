/*
 * Public calls that convert files, data references and movies, or copy a part of a movie. Each
 * forwards its arguments in the same order through enter to its _priv counterpart. Some return an
 * OSErr and others nothing, so a caller cannot check all of them in the same way.
 */
#include "editing/conversion.h"

#include "editing/copy_as_it_is.h"
#include "entry/enter.h"
#include "kinemo/movie_parts.h"

OSErr ConvertFileToMovieFile(const FSSpec* input, const FSSpec* output, OSType creator, std::int16_t script,
                             std::int16_t* id, std::uint32_t flags, ComponentInstance importer,
                             MovieProgressUPP progress, Word refCon) {
  return enter(ConvertFileToMovieFile_priv, input, output, creator, script, id, flags, importer, progress,
               refCon);
}
void ConvertDataRefToMovieDataRef(Handle input, OSType inputType, Handle output, OSType outputType,
                                  OSType creator, std::uint32_t flags, ComponentInstance importer,
                                  MovieProgressUPP progress, Word refCon) {
  enter(ConvertDataRefToMovieDataRef_priv, input, inputType, output, outputType, creator, flags, importer,
        progress, refCon);
}
// Unlike the conversion to a data reference below, this returns no error. The output is not const,
// so the conversion may change the FSSpec of the caller.
void ConvertMovieToFile(Movie movie, Track onlyTrack, FSSpec* output, OSType fileType, OSType creator,
                        std::int16_t script, std::int16_t* id, std::uint32_t flags,
                        ComponentInstance exporter) {
  enter(ConvertMovieToFile_priv, movie, onlyTrack, output, fileType, creator, script, id, flags, exporter);
}
OSErr ConvertMovieToDataRef(Movie movie, Track onlyTrack, Handle output, OSType outputType, OSType fileType,
                            OSType creator, std::uint32_t flags, ComponentInstance exporter) {
  return enter(ConvertMovieToDataRef_priv, movie, onlyTrack, output, outputType, fileType, creator, flags,
               exporter);
}
// Takes a start and a duration, where the two conversions above have no range of time.
void PutMovieIntoTypedHandle(Movie movie, Track track, OSType type, Handle data, TimeValue start,
                             TimeValue duration, std::uint32_t flags, ComponentInstance exporter) {
  enter(PutMovieIntoTypedHandle_priv, movie, track, type, data, start, duration, flags, exporter);
}

// The new movie comes back through part, as the result is the error.
OSErr KMCopyMoviePart(Movie movie, Track onlyTrack, TimeValue start, TimeValue duration, Movie* part) {
  return enter(KMCopyMoviePart_priv, movie, onlyTrack, start, duration, part);
}
