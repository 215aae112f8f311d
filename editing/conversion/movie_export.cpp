/*
 * Exports a movie, or one track of it, into a file or other data reference. runMovieExport checks
 * the request and brings the movie to a state in which its tracks and duration can be relied on,
 * then hands over to a Run. That chooses the place through ConversionOutput, decides whether
 * resources are needed, writes, sets the file type and has the output kept at the end. Writing
 * goes one of three ways: an exporter component, a reference movie added to a new storage, or a
 * flattened copy. An error on the way returns before keep, so the output's destructor can take
 * back what was begun.
 */
#include "editing/conversion/movie_export.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "editing/conversion.h"
#include "editing/conversion/exporters.h"
#include "editing/conversion/output.h"
#include "editing/copy_as_it_is.h"
#include "editing/progress.h"
#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/movie_exporter.h"
#include "kinemo/calls/standard.h"
#include "movie/in_use.h"
#include "movie/load_state.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/flattening/flattening.h"
#include "moviefile/flattening/movie_copy.h"
#include "moviefile/movie_files.h"

namespace {

constexpr std::uint32_t storageForBoth = 9;

class Run {
 public:
  // Takes down the tracks up front, so that the check for an empty film and the later look at
  // their media speak of the same list. A request for one track narrows it to that one.
  explicit Run(MovieExport* request) : request_(*request) {
    const MovieType& movie = **request_.movie;
    tracks_.assign(movie.tracks, movie.tracks + movie.trackCount);
    if (request_.onlyTrack) tracks_ = {request_.onlyTrack};
  }

  // The order matters: the refusals come before findResources and write, while the target is still
  // untouched. The file type is set before keep, so that it is already on the new file when that
  // takes the old one's place.
  OSErr run() {
    const bool replaces = request_.flags & conversionReplacesFile;
    OSErr error = output_.begin(request_.target, request_.targetType, replaces);
    if (error != noErr) return error;
    // A reference movie holds no media of its own, and an output that loses the old file first has
    // nothing left to read from. In both cases a target on which the source movie depends must not
    // be replaced.
    const bool losesData = request_.exporter == exportAsReferenceMovie || output_.losesOldFirst();
    if (replaces && losesData && keepsDataOf(request_.movie, request_.target, request_.targetType))
      return paramErr;
    // An old file with content is not given up for an empty film. Where there is no such file, an
    // empty film is written like others.
    if (isNothing() && output_.losesOldData()) return noSuchSample;
    error = findResources();
    if (error == noErr) error = write();
    if (error == noErr) error = setFileType();
    if (error != noErr) return error;
    return output_.keep(request_.movie);
  }

 private:
  // An empty film would still make a file.
  bool isNothing() const {
    // True for a movie without tracks as well, since all_of holds for an empty list.
    return std::ranges::all_of(tracks_, [](Track track) { return (*track)->duration == 0; });
  }

  // A file that has resources goes on having some.
  OSErr findResources() {
    FSRef file;
    FSCatalogInfo info;
    // Three things can ask for resources: the exporter's flags, a resource fork that the existing
    // file already has, and a resource ID other than that of the data fork for a reference movie.
    // One is enough.
    hasResources_ =
        isExporter(request_.exporter) && exporterFlags(request_.exporter) & exporterWantsResources;
    if (request_.isForFiles && FSResolveAlias(nullptr, request_.target, &file, nullptr) == noErr &&
        FSGetCatalogInfo(&file, 0, &info, nullptr, nullptr, nullptr) == noErr && info.resourceSize > 0) {
      hasResources_ = true;
    }
    if (request_.exporter == exportAsReferenceMovie && request_.id && *request_.id != movieInDataForkResID)
      hasResources_ = true;
    // Resources are refused with an error where the thread mode is not zero, before a file is
    // made.
    return hasResources_ && QRGetComponentsThreadMode() != 0 ? componentNotThreadSafeErr : OSErr{noErr};
  }

  // An exporter instance does it all itself. Otherwise the source is the movie, or for a single
  // track a temporary copy, which this function owns until the writing is over.
  OSErr write() {
    if (isExporter(request_.exporter)) return runExporter();
    Movie source = request_.movie;
    OwnMovie copy;
    if (request_.onlyTrack) {
      const OSErr error = CopyMovieOnlyOneTrack_priv(request_.onlyTrack, request_.movie, &source);
      // Taken before the error is looked at, so that a copy is owned on each way out. The source
      // is NULL when copying failed.
      copy.take(source);
      if (error != noErr) return error;
    }
    const bool isReference = request_.exporter == exportAsReferenceMovie;
    // A reference movie with resources can go into an existing file that is not to be replaced,
    // because it is added there as a resource. What goes into the data fork needs a place that is
    // free.
    const bool goesIntoData = !isReference || !hasResources_;
    if (goesIntoData && output_.isTaken()) return dupFNErr;  // a movie behind another one is never seen
    return isReference ? addMovie(source) : flatten(source);
  }

  OSErr create() {
    // Makes the empty file for addMovie and runExporter. The flag against a resource file is left
    // out when findResources found a need for one.
    return CreateMovieStorage_priv(
        output_.dataRef(), output_.type(), request_.creator, request_.script,
        output_.creationFlags() | (hasResources_ ? 0 : createMovieFileDontCreateResFile), nullptr, nullptr);
  }

  OSErr addMovie(Movie source) {
    OSErr error = create();
    if (error != noErr) return error;
    // With resources the movie goes through the calls for files instead of a storage.
    if (hasResources_) return addResource(source);
    ComponentInstance storage = nullptr;
    error = OpenMovieStorage_priv(output_.dataRef(), output_.type(), storageForBoth, &storage);
    if (error != noErr) return error;
    error = AddMovieToStorage_priv(source, storage);
    // Closed even if adding failed. The first error is the one reported, and a failure to close
    // counts only when adding went well.
    const OSErr closed = CloseMovieStorage_priv(storage);
    return error == noErr ? closed : error;
  }

  OSErr addResource(Movie source) {
    FSSpec file;
    std::int16_t fork = 0;
    OSErr error = output_.getFile(&file);
    if (error == noErr) error = OpenMovieFile_priv(&file, &fork, openForReadingAndWriting);
    if (error != noErr) return error;
    error = AddMovieResource_priv(source, fork, request_.id, nullptr);
    const OSErr closed = CloseMovieFile_priv(fork);
    return error == noErr ? closed : error;
  }

  // Does without create(), since the flattener makes the file itself and is given the creation
  // flags for it.
  OSErr flatten(Movie source) {
    constexpr std::int16_t anyScript = -1;
    std::optional<MovieProgressFor> progress;
    // Needs the source and the request's movie, which differ when only one track is written: then
    // the source is the temporary copy.
    if (request_.progress)
      progress.emplace(source, request_.movie, request_.progress, request_.progressRefCon);
    // The flattener returns a movie and no error, so what went wrong is gathered by this scope.
    // The returned movie is owned by flat and goes at the end.
    const MoviesErrorScope steps;
    OwnMovie flat;
    flat.take(FlattenMovieDataToDataRef_priv(source, flattenAddMovieToDataFork, output_.dataRef(),
                                             output_.type(), request_.creator, anyScript,
                                             output_.creationFlags() | createMovieFileDontCreateResFile));
    return steps.error();
  }

  // A client who hears of the progress may take them away: exporters then write silence, or nothing.
  std::vector<Media> mediaOfTracks() const {
    std::vector<Media> all;
    for (const Track track : tracks_) all.push_back((*track)->media);
    return all;
  }

  OSErr runExporter() {
    const ComponentInstance exporter = request_.exporter;
    // The file is made first, as the exporter is handed a place that exists by then.
    OSErr error = create();
    if (error != noErr) return error;
    tellExporter(exporter, request_.movie, request_.onlyTrack);
    // A negative duration means the rest after the start: with a movie of 3000 units and a start
    // of 600 it becomes 2400.
    const TimeValue duration =
        request_.duration >= 0 ? request_.duration : GetMovieDuration_priv(request_.movie) - request_.start;
    const ComponentProgress progress(MovieExportSetProgressProc, exporter, request_.movie, request_.progress,
                                     request_.progressRefCon);
    // Remembered before the exporter runs and compared afterwards. A difference means that a
    // client changed the tracks' media during the progress calls, and the result is then refused
    // with invalidMedia.
    const std::vector<Media> media = mediaOfTracks();
    const auto toDataRef = [&] {
      return MovieExportToDataRef(exporter, output_.dataRef(), output_.type(), request_.movie,
                                  request_.onlyTrack, request_.start, duration);
    };
    const auto toFile = [&]() -> ComponentResult {
      FSSpec file;
      const OSErr found = output_.getFile(&file);
      return found != noErr ? found
                            : MovieExportToFile(exporter, &file, request_.movie, request_.onlyTrack,
                                                request_.start, duration);
    };
    // Not every exporter knows both forms.
    ComponentResult result = request_.isForFiles ? toFile() : toDataRef();
    // The other form is tried once, and just for aliases, because toFile needs a target that leads
    // to a file. Other errors than a missing call are final.
    if (notImplemented(result) && output_.type() == 'alis')
      result = request_.isForFiles ? toDataRef() : toFile();
    error = static_cast<OSErr>(result);
    if (error == noErr && mediaOfTracks() != media) error = invalidMedia;
    // An exporter may report success and write no data. If that would replace a file with content,
    // it counts as a failure and the old one stays. With resources an empty data fork says
    // nothing, as the content may lie in the other fork.
    if (error == noErr && !hasResources_ && output_.losesOldForNothing()) error = noSuchSample;
    OSType written = 0;
    // An exporter that names a nonzero type overrides the requested one. The request is changed
    // too, so the caller learns of it and setFileType uses it.
    if (error == noErr &&
        KMGetComponentProperty(exporter, 'spit', 'macf', sizeof written, &written, nullptr) == noErr &&
        written != 0) {
      request_.fileType = written;
    }
    return error;
  }

  // Movie files have theirs.
  OSErr setFileType() {
    // Zero means that no type was asked for, and then nothing is opened.
    if (request_.fileType == 0 || request_.fileType == 'MooV') return noErr;
    OwnedInstance handler;
    const OSErr error = OpenADataHandler_priv(output_.dataRef(), output_.type(), nullptr, 0, nullptr,
                                              dataRefCanRead | dataRefCanWrite, handler.out());
    // Only a failure to open the handler is reported; whether it could set the type is not asked.
    if (error == noErr) DataHSetHaldenOSFileType(handler, request_.fileType);
    return error;
  }

  MovieExport& request_;
  std::vector<Track> tracks_;  // in use for as long as this lives
  ConversionOutput output_;
  bool hasResources_ = false;
};

}  // namespace

OSErr runMovieExport(MovieExport* request) {
  if (!isMovie(request->movie)) return invalidMovie;
  if (request->onlyTrack && !isTrack(request->onlyTrack)) return invalidTrack;
  // Held until the export has returned, because the progress calls may have the movie disposed of
  // meanwhile.
  const MovieInUse inUse(request->movie);
  // Comes before Run is made, whose constructor copies the track list.
  if (const OSErr error = finishImport(request->movie)) return error;
  lookForMissingData(request->movie);
  return Run(request).run();
}

// A part that spans the whole duration, with the other tracks left out. The copy is set to NULL
// first, so callers may take ownership of it without looking at the error.
OSErr CopyMovieOnlyOneTrack_priv(Track track, Movie movie, Movie* copy) {
  *copy = nullptr;
  if (!isMovie(movie)) return invalidMovie;
  if (!isTrack(track)) return invalidTrack;
  return KMCopyMoviePart_priv(movie, track, 0, GetMovieDuration_priv(movie), copy);
}
