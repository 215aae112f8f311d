#include "moviefile/open/from_data_ref.h"

#include <string_view>

#include "editing/editing.h"
#include "foundation/data_handlers.h"
#include "foundation/debug_keys.h"
#include "foundation/movies_error.h"
#include "host/contents_lock.h"
#include "host/text.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/work_context.h"
#include "movie/ask_handler.h"
#include "movie/movie_settings.h"
#include "movie/movie_time.h"
#include "movie/process_properties.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/open/arriving_data.h"
#include "moviefile/open/from_bytes.h"
#include "moviefile/open/from_file.h"
#include "moviefile/open/importer_choice.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/importing.h"
#include "moviefile/open/movie_handler.h"
#include "moviefile/open/movie_search.h"
#include "moviefile/open/opened_movie.h"
#include "moviefile/open/xml_movies.h"
#include "moviefile/opening.h"
#include "moviefile/security_policy.h"

namespace {

constexpr OSErr importsNoData = -32766;

bool processHas(OSType property) {
  bool value = false;
  KMGetProcessProperty_priv('kges', property, sizeof value, &value, nullptr);
  return value;
}

// Lets a data handler load what comes next before it is asked for, while the atoms are looked through.
class ReadAhead {
 public:
  explicit ReadAhead(ComponentInstance handler) : handler_(handler) {
    isKnown_ = KMGetComponentProperty(handler, 'inet', 'apra', sizeof before_, &before_, nullptr) == noErr;
    if (!isKnown_) return;
    bool obeysProcess = false;
    KMDebugKeysGetBoolean_priv("kms_http_recon_obey_gestalt", &obeysProcess, false, nullptr,
                               usualDebugKeyMode);
    set(!obeysProcess || processHas('apra'));
  }
  ~ReadAhead() {
    if (isKnown_) set(before_);
  }
  ReadAhead(const ReadAhead&) = delete;
  ReadAhead& operator=(const ReadAhead&) = delete;

 private:
  void set(bool value) { KMSetComponentProperty(handler_, 'inet', 'apra', sizeof value, &value); }
  const ComponentInstance handler_;
  bool isKnown_, before_ = false;
};

// Each step answers notAMovieFile when the next one is to be tried.
class Opening {
 public:
  Opening(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef, OSType dataRefType,
          const MovieCreationOptions* options)
      : movie_(movie),
        flags_(flags),
        id_(id),
        dataRef_(dataRef),
        dataRefType_(dataRefType),
        options_(options) {}

  OSErr run() {
    OSErr error =
        openMovieHandler(dataRef_, dataRefType_, options_, isInPlace() ? *movie_ : nullptr, &handler_);
    if (error == noErr) error = takeMovieOfHandler();
    if (error == notAMovieFile && dataRefType_ == 'alis') return openFile();
    if (error == notAMovieFile) error = openData();
    if (error == noErr && id_) *id_ = 0;
    if (error == noErr && dataRefType_ == 'url ' && processHas('aupd')) {
      (**movie_)->info.updateCheckAllowed = true;
    }
    if (error == noErr && !isImported_) {
      error = importFragments(movie_, dataRef_, dataRefType_, flags_, options_);
    }
    return error == notAMovieFile ? noMovieFound : error;
  }

 private:
  bool isInPlace() const { return flags_ & newMovieInPlaceOfThis; }
  bool mayArriveLate() const { return flags_ & newMovieAsyncOK; }

  // A handler for something that is no file may make the movie itself.
  OSErr takeMovieOfHandler() {
    Movie made = isInPlace() ? *movie_ : nullptr;
    std::int16_t id = id_ ? *id_ : std::int16_t{0};
    ComponentResult result = DataHGetMovieWithFlags(handler_, &made, &id, static_cast<std::int16_t>(flags_));
    if (notImplemented(result)) result = DataHGetMovie(handler_, &made, &id);
    if (notImplemented(result)) return notAMovieFile;
    if (result != noErr) return static_cast<OSErr>(result);
    if (!made) return notAMovieFile;
    if (isInPlace() && made != *movie_) {
      moveInto(*movie_, made);
      installMovieStructureAvailableCallbackIfNecessary(*movie_, options_);
    } else {
      *movie_ = made;
    }
    ClearMovieChanged_priv(*movie_);
    return noErr;
  }

  static void moveInto(Movie movie, Movie from) {
    const TimeValue time = GetMovieTime_priv(from, nullptr);
    TimeValue selection = 0, duration = 0;
    GetMovieSelection_priv(from, &selection, &duration);
    SetMovieTimeScale_priv(movie, GetMovieTimeScale_priv(from));
    SetMovieSelection_priv(from, 0, 0);
    AddMovieSelection_priv(movie, from);
    CopyMovieSettings_priv(from, movie);
    SetMovieSelection_priv(movie, selection, duration);
    SetMovieTimeValue_priv(movie, time);
    DisposeMovie_priv(from);
  }

  OSErr openFile() {
    std::int16_t fork = 0;
    OSErr error = openResourcesOrData(dataRef_, openForReading, &fork);
    if (error != noErr) return error;
    error = NewMovieFromFilePriv(movie_, fork, id_, nullptr, flags_, nullptr, options_);
    recorded(DKClose_priv(fork));
    return error;
  }

  OSErr openData() {
    bool firstFailed = false, isIncomplete = false;
    OSErr error = askFirstImporters(&firstFailed);
    if (error == notAMovieFile && mayArriveLate()) error = importWhatArrived(&isIncomplete);
    if (error != notAMovieFile) return error;

    bool isMovieFile = false;
    bool lacksData = false;  // so that it could not be told what it is, or by whom it is read
    error = classify(&isMovieFile, &lacksData);
    if (error == notAMovieFile && isMovieFile) {
      const bool triesAgain =
          flags_ & newMovieNoPartialImport ? !(flags_ & newMovieNoBrandImport) : !isIncomplete;
      error = openAtoms(!firstFailed || triesAgain, &lacksData);
    }
    if (error != notAMovieFile) return error;
    error = askAllImporters();
    return lacksData && error == noMovieFound ? OSErr{notEnoughData} : error;
  }

  OSErr import(Component importer) {
    const OSErr error =
        newMovieFromDataRefFromComponent(movie_, importer, dataRef_, dataRefType_, flags_, options_);
    if (error != noErr) return error == importsNoData ? noMovieFound : error;
    isImported_ = true;
    return noErr;
  }

  // Some importers want data before the library looks at it.
  OSErr askFirstImporters(bool* failed) {
    constexpr std::uint32_t wanted = importsInPlace | importsFirst;
    if (!hasImporter(0, wanted, wanted)) return notAMovieFile;
    Component importer = nullptr;
    OSErr error = GetMovieImporterForDataRef_priv(
        dataRefType_, dataRef_, choiceOfFirst | (mayArriveLate() ? choiceDoesNotBlock : 0u), &importer);
    if (error == notEnoughData && mayArriveLate() && flags_ & newMovieNoPartialImport) return error;
    if (error == noErr) {
      error = import(importer);
      if (error == noErr) return error;
      *failed = true;
    }
    return error == componentNotThreadSafeErr ? error : OSErr{notAMovieFile};
  }

  // Whether the data is worth looking through; answers notAMovieFile or why it cannot be read.
  OSErr classify(bool* isMovieFile, bool* lacksData) {
    *isMovieFile = true;
    OSType type = 0;
    if (DataHGetHaldenOSFileType(handler_, &type) == noErr && type == 'MooV') return notAMovieFile;
    if (extension() == 'MOV ' || extension() == 'KML ') return notAMovieFile;
    if (hasMIMETypeOfMovies()) return notAMovieFile;
    Big<OSType> start[2];
    const OSErr error = HandlerStorage(handler_).read(0, start, sizeof start);
    *lacksData = error == notEnoughData && mayArriveLate();
    *isMovieFile = error == noErr && isStartOfMovieFile(start);
    const bool canBeRead = error == noErr || error == notEnoughData || error == eofErr;
    return canBeRead || mayArriveLate() ? OSErr{notAMovieFile} : error;
  }
  bool hasMIMETypeOfMovies() {
    Str255 type = {};
    ComponentResult result = noErr;
    if (mayArriveLate()) result = DataHGetMIMETypeAsync(handler_, type, nullptr, 0);
    if (!mayArriveLate() || notImplemented(result)) result = DataHGetMIMEType(handler_, type);
    UpperString(type, false);
    const std::string_view text(reinterpret_cast<const char*>(type + 1), type[0]);
    return result == noErr && text.find("KINEMO") != text.npos;
  }
  static bool isStartOfMovieFile(const Big<OSType>* start) {
    return isFirstInMovieFile(start[1]) || isStartOfXML(start);
  }

  OSType extension() {
    OSType extension = 0;
    KMGetDataHandlerTargetNameExtension(handler_, 'TEXT', &extension);
    return extension;
  }

  // Data that is not all there can become a movie that grows.
  OSErr importWhatArrived(bool* isIncomplete) {
    std::int64_t size = 0, available = 0;
    const ComponentResult result = DataHGetFileSizeAsync(handler_, &size, nullptr, 0);
    if (result == notEnoughData) {
      *isIncomplete = true;
    } else if (result == noErr) {
      *isIncomplete = getAvailableFileSize(handler_, &available) == noErr && available < size;
    } else if (notImplemented(result)) {
      constexpr std::uint32_t loadsLater = 0x10;
      std::uint32_t info = 0;
      *isIncomplete = DataHGetInfoFlags(handler_, &info) == noErr && info & loadsLater && processHas('alht');
    } else {
      return static_cast<OSErr>(result);
    }
    if (!*isIncomplete || flags_ & newMovieNoPartialImport) return notAMovieFile;
    const ComponentDescription wanted{'idlr', 'hmov', 0, 0, 0};
    const Component importer = FindNextComponent(nullptr, &wanted);
    if (!importer) return notAMovieFile;
    const OSErr error =
        newMovieFromDataRefFromComponent(movie_, importer, dataRef_, dataRefType_, flags_, options_);
    return error == noErr ? error : OSErr{notAMovieFile};
  }

  // `takesBrands`: the importers for related formats have a chance.
  OSErr openAtoms(bool takesBrands, bool* lacksData) {
    const ReadAhead readsAhead(handler_);
    ContentsLock reading;  // or another program could save while half of the movie is read
    FSRef file;
    const bool isFile = findFileOf(handler_, &file);
    if (isFile) {
      DataHOpenForRead(handler_);
      reading.takeForReading(file);
      if (isReplaced(handler_)) return fnfErr;  // then the lock is that of the other file
    }
    ArrivingStorage storage(handler_, !mayArriveLate());
    std::int64_t end = 0;
    if (const OSErr error = storage.getSize(&end)) return error;
    char start[8];
    if (end >= std::int64_t{sizeof start}) {
      OSErr error = storage.read(0, start, sizeof start);
      if (error != noErr) return error == eofErr ? OSErr{notAMovieFile} : error;
      if (isStartOfXML(start)) {
        error = NewXMLMovieFromDataRef(movie_, flags_, dataRef_, dataRefType_, options_);
        if (error == noErr || error == componentNotThreadSafeErr) return error;
      }
    }
    FoundAtom found{};
    const OSErr error = findMovieAtom(storage, &found);
    if (error != noErr) return error == unsuitableAtom ? OSErr{notAMovieFile} : error;
    if (found.atom.type == 'text') {
      if (end == openSize) {
        if (const OSErr failed = HandlerStorage(handler_).getSize(&end)) return failed;
      }
      return importText(movie_, found.subtype, found.atom.start + 8, end, dataRef_, dataRefType_, flags_,
                        options_);
    }
    if (found.atom.headSize > 8 || found.atom.size > UINT32_MAX) return notAMovieFile;
    if (!found.fileType && extension() == 'MP4 ') return noMovieFound;
    if (found.fileType && !isOwnFileType(found.fileType)) {
      return takesBrands ? importByBrands(storage, found, lacksData) : OSErr{notAMovieFile};
    }
    const auto size = found.atom.isOpen ? static_cast<std::uint32_t>(found.atom.size) : 0u;
    FilmVersion version(storage);
    if (isFile) version.read(storage, found.atom);
    const StoragePlace place{handler_, found.atom.start, size};
    const OSErr opened = NewMovieFromUserProcPriv(movie_, flags_, nullptr, newMovieFromDataRef64GetProc,
                                                  &place, dataRef_, dataRefType_, options_);
    if (opened != noErr || !isFile) return opened;
    rememberVersion(*movie_, version);
    if (isInPlace() || !isReplaced(handler_)) return opened;
    // The media may have found the data of the new file, which the movie is not about.
    DisposeMovie_priv(*movie_);
    *movie_ = nullptr;
    return fnfErr;
  }

  // The file is of a related format, whose importers know more of it than the movie atom says.
  OSErr importByBrands(const ArrivingStorage& storage, const FoundAtom& found, bool* lacksData) {
    if (mayArriveLate() && storage.lacks(found.atom.start + found.atom.size)) {
      *lacksData = true;
      return notAMovieFile;
    }
    const OSErr error =
        NewMovieFromDataRefWithFileTypeAtom(movie_, flags_, dataRef_, dataRefType_, found.fileType, options_);
    return error == noErr || error == componentNotThreadSafeErr ? error : OSErr{notAMovieFile};
  }

  OSErr askAllImporters() {
    Component importer = nullptr;
    OSErr error = GetMovieImporterForDataRef_priv(dataRefType_, dataRef_,
                                                  mayArriveLate() ? choiceDoesNotBlock : 0u, &importer);
    const bool isFinal = error == componentNotThreadSafeErr || (error == notEnoughData && mayArriveLate());
    if (error == noErr) {
      error = import(importer);
    } else if (!isFinal) {
      error = noMovieFound;
    }
    return error;
  }

  Movie* const movie_;
  const std::uint32_t flags_;
  std::int16_t* const id_;
  const Handle dataRef_;
  const OSType dataRefType_;
  const MovieCreationOptions* const options_;
  OwnedInstance handler_;
  bool isImported_ = false;
};

}  // namespace

OSErr NewMovieFromDataRefPriv_priv(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                                   OSType dataRefType, const MovieCreationOptions* options) {
  const OpenedMovie opened(movie, flags, options);
  OSErr error = dataRef && dataRefType != 0 ? opened.check() : OSErr{paramErr};
  if (error != noErr) return recorded(error);
  if (flags & newMovieInPlaceOfThis) installMovieStructureAvailableCallbackIfNecessary(*movie, options);
  error = Opening(movie, flags, id, dataRef, dataRefType, options).run();
  return recorded(error);
}

OSErr NewMovieFromDataRef_priv(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                               OSType dataRefType) {
  return NewMovieFromDataRefPriv_priv(movie, flags, id, dataRef, dataRefType, nullptr);
}
