// Exports to the library's own movie files, with all data in them.

#include "exporter.h"
#include "kinemo/movie_parts.h"
#include "shared/storage.h"

namespace {

// Flattening reports to the movie's own procedure.
OSErr flatten(const Exporter& exporter, Movie movie, Handle dataRef, OSType type) {
  // The movie is the caller's, so its own procedure is kept here and put back at the end, whether
  // flattening worked or not.
  MovieProgressUPP progress = nullptr;
  Word refCon;
  GetMovieProgressProc(movie, &progress, &refCon);
  SetMovieProgressProc(movie, exporter.progress, exporter.progressRefCon);
  const Movie flat =
      FlattenMovieDataToDataRef(movie, flattenAddMovieToDataFork | flattenForceMovieResourceBeforeMovieData,
                                dataRef, type, 0, 0, createMovieFileDontCreateResFile);
  // Read at once, because the library remembers only the error of its latest call, and disposing
  // of the flat movie or setting the procedure would replace it.
  const OSErr error = GetMoviesError();
  if (flat) DisposeMovie(flat);
  SetMovieProgressProc(movie, progress, refCon);
  return error;
}

// A whole movie is flattened as it is. Anything less is first copied into a temporary movie, which
// is flattened instead and disposed of here. In a movie of 6000 units, start 0 and duration 6000
// without a track need no copy, while start 600, duration 3000 or a single track do.
OSErr exportToDataRef(Exporter* exporter, Handle dataRef, OSType type, Movie movie, Track onlyTrack,
                      TimeValue start, TimeValue duration) {
  const Kept<Exporter> held(exporter);
  const bool isWhole = !onlyTrack && start == 0 && duration == GetMovieDuration(movie);
  Movie part = nullptr;
  OSErr error = checkPlace(dataRef, type);
  if (error == noErr && !isWhole) error = KMCopyMoviePart(movie, onlyTrack, start, duration, &part);
  if (error == noErr) error = flatten(*exporter, part ? part : movie, dataRef, type);
  if (part) DisposeMovie(part);
  return error;
}

// The answer depends only on there being a movie, not on what kinds of tracks it has.
OSErr validate(Exporter*, Movie movie, Word, std::uint8_t* isValid) {
  if (!isValid) return paramErr;
  *isValid = movie != nullptr;
  return noErr;
}
// A single track answers with the type of its media. For a whole movie the type stays 0, as it may
// mix several kinds.
OSErr getSourceMediaType(Exporter* exporter, OSType* type) {
  if (!type) return paramErr;
  *type = 0;
  return exporter->onlyTrack
             ? GetMediaHandlerDescription(GetTrackMedia(exporter->onlyTrack), type, nullptr, nullptr)
             : OSErr{noErr};
}
OSErr getExtension(Exporter*, OSType* extension) {
  if (!extension) return paramErr;
  *extension = 'mov ';
  return noErr;
}

// There is nothing to set, but whoever keeps settings keeps these.
OSErr getSettings(Exporter*, KMAtomContainer* settings) {
  return settings ? KMNewAtomContainer(settings) : OSErr{paramErr};
}
// Takes any container and ignores it, so the one from getSettings can be handed back without an
// error.
OSErr setSettings(Exporter*, KMAtomContainer) { return noErr; }

// Opening and closing must name the same record type, and it must be the one that the functions
// below take as their first parameter.
constexpr ComponentOperation movieFileCalls[] = {
    {openComponentSelector, receiveCall<makeKeptStorage<Exporter>>},
    {closeComponentSelector, receiveCall<letGoOfStorage<Exporter>>},
    {KMSetComponentPropertySelector, receiveCall<setExporterProperty>},
    {MovieExportSetProgressProcSelector, receiveCall<setExporterProgress>},
    {MovieExportToDataRefSelector, receiveCall<exportToDataRef>},
    {MovieExportValidateSelector, receiveCall<validate>},
    {MovieExportGetSourceMediaTypeSelector, receiveCall<getSourceMediaType>},
    {MovieExportGetFileNameExtensionSelector, receiveCall<getExtension>},
    {MovieExportGetSettingsAsAtomContainerSelector, receiveCall<getSettings>},
    {MovieExportSetSettingsFromAtomContainerSelector, receiveCall<setSettings>},
};

}  // namespace

ComponentRegistration movieFileExporter() {
  constexpr std::uint32_t isForMovieFiles = 0x8000;  // by which the export dialog knows it
  return {
      {'spit', 'MooV', 'vlmr',
       exportsMovies | exporterValidates | exporterNamesMediaType | isForMovieFiles | componentIsThreadSafe},
      1,
      "Kinemo Movie",
      movieFileCalls,
      {}};
}
