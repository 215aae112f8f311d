// Files and other data to movie files.
#include "editing/conversion.h"
#include "editing/conversion/exporters.h"
#include "editing/conversion/importer_search.h"
#include "editing/conversion/output.h"
#include "editing/progress.h"
#include "foundation/aliases.h"
#include "foundation/data_references.h"
#include "host/aliases.h"
#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/error_numbers.h"
#include "kinemo/importers.h"
#include "movie/ask_handler.h"
#include "movie/movie.h"
#include "moviefile/flattening/movie_copy.h"
#include "moviefile/movie_files.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/other_formats.h"
#include "moviefile/opening.h"

namespace {

// What importers draw meanwhile is seen by nobody.
class ScratchPort {
 public:
  // before_ is declared ahead of port_ and so is initialized first: it holds the port and device
  // that were current before CreateNewPort() was called.
  ScratchPort() : port_(CreateNewPort()) {
    if (port_) SetPort(port_);
  }
  ~ScratchPort() {
    // The old port comes back first, so that the one being disposed of is not the current one.
    SetGWorld(before_.port, before_.device);
    if (port_) DisposePort(port_);
  }
  // A copy would dispose of the same port twice.
  ScratchPort(const ScratchPort&) = delete;
  ScratchPort& operator=(const ScratchPort&) = delete;
  explicit operator bool() const { return port_; }

 private:
  struct World {
    World() { GetGWorld(&port, &device); }
    CGrafPtr port = nullptr;
    GDHandle device = nullptr;
  } before_;
  CGrafPtr port_;
};

struct MovieFileSettings {
  OSType creator;
  std::uint32_t flags;
  bool isForFiles;  // made by the calls for files, which know resources
  // movieInDataForkResID stands for the data fork, another number for a resource. With NULL the
  // data fork is tried first.
  std::int16_t* id;
};

// One conversion of one source. The source is held by reference and the target as a plain handle,
// so the caller keeps both until run() returns.
class Import {
 public:
  Import(const ImportSource& source, Handle target, OSType targetType, const MovieFileSettings& settings,
         MovieProgressUPP progress, Word refCon)
      : source_(source),
        target_(target),
        targetType_(targetType),
        settings_(settings),
        progress_(progress),
        refCon_(refCon) {}

  OSErr run(ComponentInstance given) {
    if (has(conversionShowsDialog) && QRGetComponentsThreadMode() != 0) return componentNotThreadSafeErr;
    // The source is still to be read while the output is made, so it cannot be the very thing that
    // is replaced.
    if (has(conversionReplacesFile) &&
        isSameData(source_.dataRef, source_.dataRefType, target_, targetType_)) {
      return paramErr;
    }
    // An importer that the caller names is the only one tried; its failure is the answer.
    if (given) return runGiven(given);
    ImporterSearch search(source_);
    for (;;) {
      // Declared inside the loop, so a failed importer is closed before the next one is opened.
      OwnedInstance importer;
      bool isMovie = false;
      OSErr error = search.next(&importer, &isMovie);
      if (error != noErr) return error;
      importFailed_ = false;
      error = convert(importer);
      // Only a failure of the import itself leads to another importer. If the user cancels the
      // importer's dialog, importFailed_ is still false and userCanceledErr goes straight back. A
      // stop through the progress procedure does set it, and is therefore tested by itself.
      if (!importFailed_ || isMovie || error == stoppedByProgress) return error;
      // If no other importer is found, next() returns this error instead of noHandlerFound.
      search.note(error);
    }
  }

 private:
  bool has(std::uint32_t flag) const { return settings_.flags & flag; }
  bool isInData() const { return !settings_.id || *settings_.id == movieInDataForkResID; }

  OSErr runGiven(ComponentInstance given) {
    ComponentDescription description{};
    OSErr error = GetComponentInfo(given, &description, nullptr);
    if (error != noErr) return handlerNotOpened;
    // A component for the extension 'MOV ' means that the data is a movie already, so it is opened
    // as one. An open instance is used as it is.
    if (description.subtype == 'MOV ' && description.flags & subtypeIsExtension && !isOpenInstance(given))
      return convert(nullptr);
    // Owns the instance only if it is opened here; one that came open stays the caller's.
    OwnedInstance opened;
    error = openGiven(given, &opened, &given);
    return error != noErr ? handlerNotOpened : convert(given);
  }

  // Without an importer the data is a movie, and the new one refers to it.
  OSErr convert(ComponentInstance importer) {
    // Lives until the method returns, so that the dialog, the import and the closing of the output
    // all run with this port.
    const ScratchPort port;
    if (!port) return memFullErr;
    // Others may save their films while the user thinks, so what is there is looked at afterwards.
    OSErr error = importer && has(conversionShowsDialog) ? askUser(importer) : OSErr{noErr};
    ConversionOutput output;
    if (error == noErr) error = output.begin(target_, targetType_, has(conversionReplacesFile));
    // Matters only when the movie is added to the data of something that stays.
    if (error == noErr && !has(conversionReplacesFile) && isInData())
      error = checkRoomForMovie(target_, targetType_, true);
    if (error == noErr)
      error = settings_.isForFiles ? makeFile(importer, &output) : makeStorage(importer, &output);
    // Comes after makeFile() or makeStorage(), which have closed the output by then.
    if (error == noErr) error = setFileType(importer, &output);
    // Reached with noErr only when all steps have succeeded; otherwise the output is not kept.
    return error == noErr ? output.keep(nullptr) : error;
  }

  OSErr askUser(ComponentInstance importer) {
    bool isCancelled = false;
    const ComponentResult result =
        settings_.isForFiles
            ? MovieImportDoUserDialog(importer, &source_.file, nullptr, &isCancelled)
            : MovieImportDoUserDialogDataRef(importer, source_.dataRef, source_.dataRefType, &isCancelled);
    // An importer without a dialog is no failure: the import goes on with its own settings.
    if (notImplemented(result)) return noErr;
    return isCancelled ? OSErr{userCanceledErr} : static_cast<OSErr>(result);
  }

  OSErr makeStorage(ComponentInstance importer, ConversionOutput* output) {
    constexpr std::int16_t systemScript = -2;
    OwnMovie movie;
    Movie made = nullptr;
    ComponentInstance storage = nullptr;
    OSErr error =
        CreateMovieStorage_priv(output->dataRef(), output->type(), settings_.creator, systemScript,
                                output->creationFlags() | createMovieFileDontCreateResFile, &storage, &made);
    // Taken before the error is looked at, so that a movie made in spite of an error has an owner
    // too.
    movie.take(made);
    if (error != noErr) return error;
    error = fill(&movie, importer);
    if (error == noErr) error = AddMovieToStorage_priv(movie, storage);
    // Closed even when filling or adding has failed. The earlier error is the one returned, and an
    // error in closing counts only if there was none.
    const OSErr closed = CloseMovieStorage_priv(storage);
    return error == noErr ? closed : error;
  }

  OSErr makeFile(ComponentInstance importer, ConversionOutput* output) {
    OwnMovie movie;
    Movie made = nullptr;
    std::int16_t fork = 0;
    // By its alias: what is not there yet may have a name that is too long for an FSSpec.
    OSErr error = PrivateCreateMovieAlias_priv(
        output->dataRef(), settings_.creator,
        output->creationFlags() | (isInData() ? createMovieFileDontCreateResFile : 0), &fork, &made);
    movie.take(made);
    if (error == noErr) error = fill(&movie, importer);
    if (error == noErr) error = addToFile(movie, fork);
    // A fork of 0 means that none was opened, so there is nothing to close.
    const OSErr closed = fork ? CloseMovieFile_priv(fork) : OSErr{noErr};
    return error == noErr ? closed : error;
  }

  OSErr addToFile(Movie movie, std::int16_t fork) {
    // Resources are left alone on a thread whose components mode is not 0; the data fork can be
    // used on any.
    const bool mayUseResources = QRGetComponentsThreadMode() == 0;
    // A caller who gives an id has decided on the place, so there is one try and no other place.
    if (settings_.id) {
      return isInData() || mayUseResources ? AddMovieResource_priv(movie, fork, settings_.id, nullptr)
                                           : componentNotThreadSafeErr;
    }
    MoviesErrorScope steps;
    std::int16_t id = movieInDataForkResID;
    OSErr error = AddMovieResource_priv(movie, fork, &id, nullptr);
    if (error == noErr || !mayUseResources) return error;
    // The data fork did not take the movie, so it is tried as a resource. If that works, forget()
    // clears away the first failure.
    id = 0;
    error = AddMovieResource_priv(movie, fork, &id, nullptr);
    if (error == noErr) steps.forget();
    return error;
  }

  OSErr fill(OwnMovie* movie, ComponentInstance importer) {
    if (!importer) {
      // The empty movie that came with the new file is not needed. keep() gives up ownership
      // first, so it is disposed of once, and the opened movie takes its place.
      DisposeMovie_priv(movie->keep());
      Movie opened = nullptr;
      const OSErr error = NewMovieFromDataRef_priv(&opened, 0, nullptr, source_.dataRef, source_.dataRefType);
      movie->take(opened);
      return error;
    }
    // Stays in place until fill() returns, and so covers finish() as well.
    const ComponentProgress progress(MovieImportSetProgressProc, importer, nullptr, progress_, refCon_);
    Track used = nullptr;
    TimeValue added = 0;
    std::uint32_t did = 0;
    const auto fromDataRef = [&] {
      return MovieImportDataRef(importer, source_.dataRef, source_.dataRefType, movie->movie(), nullptr,
                                &used, 0, &added, 0, &did);
    };
    const auto fromFile = [&] {
      return MovieImportFile(importer, &source_.file, movie->movie(), nullptr, &used, 0, &added, 0, &did);
    };
    // Not every importer knows both forms.
    ComponentResult result = settings_.isForFiles ? fromFile() : fromDataRef();
    // The other form is tried only when the importer lacks the first; a real failure is not
    // repeated. Without a file, source_.file is empty and fromFile() would have nothing to read.
    if (notImplemented(result) && source_.isFile) result = settings_.isForFiles ? fromDataRef() : fromFile();
    if (result == noErr && did & importGoesOn) result = finish(importer, movie->movie());
    // Tells run() that another importer may do better. The way without an importer returns above
    // and leaves it false.
    importFailed_ = result != noErr;
    if (!isMovie(movie->movie())) {
      movie->keep();  // whoever heard of the progress has disposed of it
      return invalidMovie;
    }
    return static_cast<OSErr>(result);
  }

  // For importers that read bit by bit, also when nobody has asked for that.
  static ComponentResult finish(ComponentInstance importer, Movie movie) {
    std::uint32_t did = 0;
    ComponentResult result = noErr;
    // If the movie goes away in between, the loop ends with noErr, and fill() finds that out and
    // returns invalidMovie.
    while (result == noErr && !(did & importHasFinished) && isMovie(movie)) {
      result = MovieImportIdle(importer, 0, &did);
    }
    return result;
  }

  OSErr setFileType(ComponentInstance importer, ConversionOutput* output) {
    OSType type = 0;
    // Only files have a type to set, and an importer that names none is no error: the file stays
    // as it was made.
    if (!importer || MovieImportGetFileType(importer, &type) != noErr || type == 0 ||
        output->type() != 'alis')
      return noErr;
    FSSpec file;
    FilewellInfo info;
    OSErr error = output->getFile(&file);
    // Read first, so that the fields not set below keep their values.
    if (error == noErr) error = FSpGetFInfo(&file, &info);
    if (error != noErr) return error;
    info.type = type;
    info.creator = settings_.creator;
    return FSpSetFInfo(&file, &info);
  }

  const ImportSource& source_;
  const Handle target_;
  const OSType targetType_;
  const MovieFileSettings settings_;
  const MovieProgressUPP progress_;
  const Word refCon_;
  bool importFailed_ = false;
};

OSErr convertFile(const FSSpec* input, const FSSpec* output, MovieFileSettings settings,
                  ComponentInstance importer, MovieProgressUPP progress, Word refCon) {
  if (!input || !output) return paramErr;
  FilewellInfo info;
  OSErr error = FSpGetFInfo(input, &info);
  if (error != noErr) return error;
  ImportSource source{nullptr, 'alis', *input, true, info.type, 0};
  // The new file belongs to what the input belonged to, unless the caller says otherwise.
  // `settings` is a copy, so the caller's stays as it is.
  if (settings.creator == 0) settings.creator = info.creator;
  KMGetFileNameExtension(input->name, info.type, &source.extension);
  OwnedHandle from, to;
  error = KMNewAlias_priv(input, from.out(), false);
  if (error == noErr) error = KMNewAlias_priv(output, to.out(), false);
  if (error != noErr) return error;
  // Both aliases are owned by this function and last until run() is done with them.
  source.dataRef = from;
  return Import(source, to, 'alis', settings, progress, refCon).run(importer);
}

OSErr convertDataRef(Handle input, OSType inputType, Handle output, OSType outputType,
                     const MovieFileSettings& settings, ComponentInstance importer, MovieProgressUPP progress,
                     Word refCon) {
  if (!input || !output) return paramErr;
  ImportSource source{input, inputType, {}, false, 0, 0};
  FilewellInfo info;
  // An alias that cannot be resolved is no error. The source then counts as plain data, and
  // importers are given the data reference only.
  source.isFile = inputType == 'alis' && ResolveAlias(nullptr, input, &source.file, nullptr) == noErr;
  if (source.isFile && FSpGetFInfo(&source.file, &info) == noErr) source.fileType = info.type;
  // Comes after the file type, which it needs. With an extension of 0 the search goes by the file
  // type.
  dropError("it has none then",
            KMGetDataReferenceTargetNameExtension(input, inputType, source.fileType, &source.extension));
  return Import(source, output, outputType, settings, progress, refCon).run(importer);
}

}  // namespace

OSErr ConvertFileToMovieFile_priv(const FSSpec* input, const FSSpec* output, OSType creator, std::int16_t,
                                  std::int16_t* id, std::uint32_t flags, ComponentInstance importer,
                                  MovieProgressUPP progress, Word refCon) {
  // The script is accepted but not used, so it has no name above.
  return recorded(convertFile(input, output, {creator, flags, true, id}, importer, progress, refCon));
}

void ConvertDataRefToMovieDataRef_priv(Handle input, OSType inputType, Handle output, OSType outputType,
                                       OSType creator, std::uint32_t flags, ComponentInstance importer,
                                       MovieProgressUPP progress, Word refCon) {
  // With no id the movie is meant for the data fork, and convert() checks for room there unless
  // the output is replaced.
  recorded(convertDataRef(input, inputType, output, outputType, {creator, flags, false, nullptr}, importer,
                          progress, refCon));
}
